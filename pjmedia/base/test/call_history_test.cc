/// The histories of calls, and what becomes of their files.

#include <pjmedia/call_history.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>

#include <sys/wait.h>
#include <unistd.h>

#include <gtest/gtest.h>
#include <pj/file.h>
#include <pj/status.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

using namespace std::chrono_literals;

namespace {

class call_history : public testing::Test {
protected:
    call_history() : directory_(testing::TempDir() + "call_history_" + std::to_string(getpid()))
    {
        std::filesystem::create_directory(directory_);
    }
    ~call_history() override { std::filesystem::remove_all(directory_); }

    ko_voip_history* open()
    {
        ko_voip_history* history = nullptr;
        EXPECT_EQ(ko_voip_history_create(pool_, directory_.c_str(), &history), PJ_SUCCESS);
        return history;
    }
    std::string path() const { return directory_ + "/ko_voip_history.json"; }
    std::string read() const
    {
        std::ostringstream text;
        text << std::ifstream(path()).rdbuf();
        return text.str();
    }

    test_pool pool_;
    std::string directory_;
};

ko_call_transport_record transport(const char* self, const char* peer, uint32_t bitrate)
{
    return {ko_history_hash(self), ko_history_hash(peer), bitrate, 2, 3, 4};
}

TEST_F(call_history, the_next_call_knows_the_last_one)
{
    ko_voip_history* history = open();
    ko_redial_status status;
    uint32_t bitrate = 0;
    EXPECT_EQ(ko_voip_history_get_call_redial_status(history, {7, 2}, 60, &status), PJ_ENOTFOUND);
    EXPECT_EQ(ko_voip_history_get_last_video_tx_bitrate(history, "a", "b", &bitrate), PJ_ENOTFOUND);
    ko_voip_history_add_participants(history, {7, 2}, 1);
    ko_voip_history_add_transport(history, transport("a", "b", 500'000), 9);
    let_time_pass(10ms);
    ko_voip_history_add_transport(history, transport("a", "c", 700'000), 9);
    ASSERT_EQ(ko_voip_history_save(history), PJ_SUCCESS);

    history = open();
    EXPECT_EQ(ko_voip_history_get_stats(history).loaded_count, 3);
    EXPECT_EQ(ko_voip_history_get_last_video_tx_bitrate(history, "a", "b", &bitrate), PJ_SUCCESS);
    EXPECT_EQ(bitrate, 500'000);
    EXPECT_EQ(ko_voip_history_get_last_video_tx_bitrate(history, "a", nullptr, &bitrate), PJ_SUCCESS);
    EXPECT_EQ(bitrate, 700'000);
    EXPECT_EQ(ko_voip_history_get_last_video_tx_bitrate(history, "b", "a", &bitrate), PJ_ENOTFOUND);

    const auto redial = [&](const ko_call_participants_record& participants) {
        ko_voip_history_get_call_redial_status(history, participants, 60, &status);
        return status;
    };
    EXPECT_EQ(redial({7, 2}), KO_REDIAL);
    EXPECT_EQ(redial({7, 3}), KO_NO_REDIAL);
    let_time_pass(61s);
    EXPECT_EQ(redial({7, 2}), KO_NO_REDIAL);
}

TEST_F(call_history, only_the_newest_records_stay)
{
    ko_voip_history* const history = open();
    for (uint32_t i = 0; i < 10'000; ++i) {
        let_time_pass(1ms);
        ko_voip_history_add_transport(history, transport(i < 9'995 ? "old" : "new", "b", i), 9);
    }
    uint32_t bitrate = 0;
    EXPECT_EQ(ko_voip_history_get_last_video_tx_bitrate(history, "new", "b", &bitrate), PJ_SUCCESS);
    EXPECT_EQ(bitrate, 9'999);
    ko_voip_history_get_last_video_tx_bitrate(history, "old", "b", &bitrate);
    EXPECT_EQ(ko_voip_history_get_stats(history).found_by_both_ips_count, 4);
    EXPECT_EQ(ko_voip_history_save(history), PJ_SUCCESS);
    EXPECT_EQ(ko_voip_history_get_stats(open()).loaded_count, 9);
}

TEST_F(call_history, damaged_files_do_no_harm)
{
    ko_voip_history* history = open();
    ko_voip_history_add_participants(history, {7, 2}, 1);
    ko_voip_history_add_transport(history, transport("a", "b", 5), 9);
    ko_voip_history_save(history);
    const std::string good = read();
    const auto count_with = [&](const std::string& text) {
        std::ofstream(path()) << text;
        return ko_voip_history_get_stats(open()).loaded_count;
    };
    EXPECT_EQ(count_with(good), 2);
    for (size_t i = 0; i < good.size(); i += 7) {
        std::string bent = good;
        ++bent[i];
        EXPECT_EQ(count_with(bent), 0) << i;
        EXPECT_EQ(count_with(good.substr(0, i)), 0) << i;
    }
    EXPECT_EQ(count_with(std::string(128'001, ' ')), 0);
    EXPECT_FALSE(std::filesystem::exists(path()));

    // A save that can't be finished leaves the old file.
    EXPECT_EQ(count_with(good), 2);
    std::filesystem::create_directory(path() + "." + std::to_string(getpid()) + ".new");
    EXPECT_NE(ko_voip_history_save(open()), PJ_SUCCESS);
    EXPECT_EQ(read(), good);
}

TEST_F(call_history, a_crash_in_the_middle_of_writing_loses_nothing)
{
    ko_voip_history* const history = open();
    ko_voip_history_add_participants(history, {7, 2}, 1);
    ko_voip_history_save(history);
    const std::string content = read();
    for (int i = 1; i <= 20; i++) {
        const pid_t writer = fork();
        if (writer == 0)
            for (;;)
                pj_file_replace(path().c_str(), content);
        usleep(static_cast<useconds_t>(i) * 500);
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
        EXPECT_EQ(ko_voip_history_get_stats(open()).loaded_count, 1) << i;
    }
}

TEST_F(call_history, a_clock_that_was_ahead_is_forgiven)
{
    ko_voip_history* history = open();
    let_time_pass(24h * 365);
    ko_voip_history_add_participants(history, {7, 2}, 1);
    ko_voip_history_save(history);
    let_time_pass(-24h * 365);
    history = open();
    ko_redial_status status;
    ko_voip_history_get_call_redial_status(history, {7, 2}, 60, &status);
    EXPECT_EQ(status, KO_REDIAL);
}

TEST_F(call_history, round_trip_times_are_known_by_address_and_path)
{
    ko_calling_history* history = nullptr;
    EXPECT_EQ(ko_calling_history_create(pool_, directory_.c_str(), 0, &history), PJ_EINVAL);
    ASSERT_EQ(ko_calling_history_create(pool_, directory_.c_str(), 20, &history), PJ_SUCCESS);
    ko_detailed_transport_record record;
    static_cast<ko_call_transport_record&>(record) = transport("a", "b", 5);
    record.min_rtt = 40;
    ko_calling_history_add(history, record);
    ASSERT_EQ(ko_calling_history_save(history), PJ_SUCCESS);

    ASSERT_EQ(ko_calling_history_create(pool_, directory_.c_str(), 20, &history), PJ_SUCCESS);
    uint32_t min_rtt = 0;
    EXPECT_EQ(ko_calling_history_get_last_min_rtt(history, "a", "b", true, &min_rtt), PJ_ENOTFOUND);
    EXPECT_EQ(ko_calling_history_get_last_min_rtt(history, "a", "b", false, &min_rtt), PJ_SUCCESS);
    EXPECT_EQ(min_rtt, 40);
}

}  // namespace
