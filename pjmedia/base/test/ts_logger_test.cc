/// The time-series log, as its files tell it.

#include <pjmedia/ts_logger.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include <gtest/gtest.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/event.h>
#include <testing/happens.h>
#include <testing/test_pool.h>

namespace {

// Logs values to a time-series logger and reads back the segment files it writes. A test opens a
// register for an event and a participant, logs through it with times relative to origin_, and
// calls finish(), which also yields the directory that read() and samples() look in. Files are
// completed with the help of the event manager, so that is created before the logger. An update
// can begin a new segment, and the tests check that every segment ends properly.
class ts_logger : public testing::Test {
protected:
    // The process id keeps test processes that run side by side out of each other's files.
    ts_logger() : parent_(testing::TempDir() + "ts_logger_" + std::to_string(getpid()))
    {
        std::filesystem::create_directory(parent_);
        pjmedia_event_mgr_create(pool_, 0, nullptr);
        config_ = {.is_enabled = true,
                   .uuid = "device",
                   .self_pid = 0xFFFF,
                   .connected_count = 2,
                   .call_id = "CALL",
                   .directory = parent_.c_str()};
        EXPECT_EQ(ko_ts_logger_create(pool_, config_, &logger_), PJ_SUCCESS);
    }
    ~ts_logger() override
    {
        // The event thread has to end before the directory is removed, as it may still be writing
        // there.
        pjmedia_event_mgr_destroy(nullptr);
        std::filesystem::remove_all(parent_);
    }

    int32_t open_register(ko_ts_event event, int32_t pid)
    {
        int32_t id = -1;
        EXPECT_EQ(ko_ts_logger_register_event(logger_, event, pid, &id), PJ_SUCCESS);
        return id;
    }
    /// `ms` after the relay's time came.
    pj_status_t log(ko_ts_event event, int32_t id, uint32_t ms, int32_t value, bool ignore_duplicate = false)
    {
        pj_timestamp time = origin_;
        // Added to a copy, so origin_ stays the zero point for all calls.
        pj_timestamp_add_msec(&time, ms);
        return ko_ts_logger_log_event(logger_, event, id, time, value, ignore_duplicate);
    }
    void finish()
    {
        char directory[136];
        ko_ts_logger_finish(logger_, 5000, directory, sizeof directory);
        directory_ = directory;
    }
    std::string read(int segment) const
    {
        std::ostringstream text;
        // A file that doesn't exist reads as empty text, which lets tests poll for it.
        text << std::ifstream(directory_ + "/segment_" + std::to_string(segment)).rdbuf();
        return text.str();
    }
    /// What stands between header and end.
    std::string samples(int segment) const
    {
        // The length is given because the marker contains a zero character, at which a plain
        // literal would end: 1 + 11 + 1 + 1 = 14.
        const std::string text = read(segment), begin{"\nlog_payload\0\n", 14}, end = "field_stats\n";
        const size_t at = text.find(begin);
        // A file still being written lacks the end marker and is reported as incomplete, with its
        // text for the failure message.
        if (at == text.npos || !text.ends_with(end))
            return "incomplete: " + text;
        return text.substr(at + begin.size(), text.size() - at - begin.size() - end.size());
    }

    test_pool pool_;
    std::string parent_, directory_;
    ko_ts_logger_config config_;
    ko_ts_logger* logger_ = nullptr;
    pj_timestamp origin_{1'000'000'000'000};
};

TEST_F(ts_logger, segments_tell_who_logged_what)
{
    ko_ts_logger_set_server_ts(logger_, {1'700'000'000'000, 30, origin_});
    // The first server time counts: the header below still has 1700000000000 and 30.
    ko_ts_logger_set_server_ts(logger_, {5, 5, {}});
    const int32_t loss = open_register(KO_TS_AUDIO_FRAME_LOSS, 3), rate = open_register(KO_TS_SBWE_KBPS, -1);
    log(KO_TS_AUDIO_FRAME_LOSS, loss, 10, 0, true);
    // The same value again is dropped, so the file has times 10 and 30 but not 20.
    log(KO_TS_AUDIO_FRAME_LOSS, loss, 20, 0, true);
    log(KO_TS_AUDIO_FRAME_LOSS, loss, 30, -7, true);
    // One unit before the origin, so this 9 does not get into the file.
    ko_ts_logger_log_event(logger_, KO_TS_AUDIO_FRAME_LOSS, loss, {origin_.u64 - 1}, 9, false);

    config_.uuid = "other";
    ASSERT_EQ(ko_ts_logger_update(logger_, config_, true), PJ_SUCCESS);
    // What is logged before the old file ends may still go into it.
    directory_ = std::filesystem::directory_iterator(parent_)->path();
    ASSERT_TRUE(happens([&] { return read(0).ends_with("field_stats\n"); }));
    // A block takes 20 values. The 21st opens another one with its own "17 -1" line, as expected
    // below.
    for (int i = 0; i < 21; i++)
        log(KO_TS_SBWE_KBPS, rate, 40, i);
    finish();
    // Too late: the file is closed and the value 1 at 50 ms must not show up.
    log(KO_TS_SBWE_KBPS, rate, 50, 1);

    // Event number and participant, then a line of values and a line of their times in
    // milliseconds.
    EXPECT_EQ(samples(0), "13 3\n0 -7\n10 30\n");
    EXPECT_EQ(samples(1),
              "17 -1\n0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19\n"
              "40 40 40 40 40 40 40 40 40 40 40 40 40 40 40 40 40 40 40 40\n17 -1\n20\n40\n");
    const std::string first = read(0), second = read(1);
    // The participant 0xFFFF of the configuration is written as -1.
    EXPECT_TRUE(first.starts_with("version:1\naggregation_data\nglobal_call_id:CALL;uuid:device;segment_num:0;pid:-1;"))
        << first;
    EXPECT_NE(first.find(";server_ts:1700000000000;init_rtt:30;transaction_id:0;num_connected_participants:2;"),
              first.npos);
    EXPECT_NE(first.find("\nevent_mapping\nvid_strm_events:rx,0;vid_enc_kbps:tx,1;"), first.npos);
    EXPECT_NE(first.find("sbwe_ml_video_jitter:tx,40;\n"), first.npos);
    EXPECT_NE(second.find(";uuid:other;segment_num:1;"), second.npos);
}

TEST_F(ts_logger, registers_are_given_back_and_run_out)
{
    int32_t id = -1;
    for (int pid = 0; pid < 32; pid++)
        id = open_register(KO_TS_SBWE_KBPS, pid);
    int32_t none = 0;
    // 32 registers are in use and the next is refused. The id it leaves must be one that logging
    // ignores, though `none` began as 0.
    EXPECT_EQ(ko_ts_logger_register_event(logger_, KO_TS_SBWE_KBPS, 99, &none), PJ_EINVAL);
    EXPECT_EQ(log(KO_TS_SBWE_KBPS, none, 0, 1), PJ_EIGNORED);

    log(KO_TS_SBWE_KBPS, id, 0, 5);
    // Flushing keeps the samples but gives the register back: its id is dead until the next
    // registration gets it.
    ko_ts_logger_flush_event(logger_, KO_TS_SBWE_KBPS, id);
    EXPECT_EQ(log(KO_TS_SBWE_KBPS, id, 0, 6), PJ_EIGNORED);
    EXPECT_EQ(open_register(KO_TS_SBWE_KBPS, 40), id);
    log(KO_TS_SBWE_KBPS, id, 0, 7);
    finish();
    const std::string text = samples(0);
    // Samples keep the participant they were logged for, 31 and 40, although both used the same
    // id.
    EXPECT_NE(text.find("17 31\n5\n"), text.npos) << text;
    EXPECT_NE(text.find("17 40\n7\n"), text.npos) << text;
}

/// A full queue of events loses requests, not the end of the file.
TEST_F(ts_logger, is_complete_however_busy_the_events_are)
{
    static std::atomic<bool> released;  // events come until the fixture is gone
    released = false;
    const pjmedia_event_cb wait = [](const pjmedia_event*, void* flag) -> pj_status_t {
        static_cast<std::atomic<bool>*>(flag)->wait(false);
        return PJ_SUCCESS;
    };
    // Subscribed to its own address as publisher, so only the events posted below block the
    // thread.
    pjmedia_event_subscribe(nullptr, wait, &released, &released);
    const int32_t rate = open_register(KO_TS_SBWE_KBPS, 1);
    log(KO_TS_SBWE_KBPS, rate, 0, 5);
    // More than the queue takes, with the first one stuck in the callback.
    for (int i = 0; i < 60; i++) {
        pjmedia_event event;
        pjmedia_event_init(&event, PJMEDIA_EVENT_DROP_FRAME, nullptr, nullptr);
        pjmedia_event_publish(nullptr, &released, &event, PJMEDIA_EVENT_PUBLISH_POST);
    }
    char directory[136];
    // The short wait runs out while the event thread is blocked, so the file may still be
    // unfinished on return.
    ko_ts_logger_finish(logger_, 1, directory, sizeof directory);
    released = true;
    released.notify_all();
    directory_ = directory;
    // The disk may take longer than the wait above.
    EXPECT_TRUE(happens([&] { return samples(0).starts_with("17 1\n5\n"); })) << samples(0);
}

TEST_F(ts_logger, many_threads_log_while_segments_change)
{
    std::vector<std::jthread> threads;
    for (int pid = 0; pid < 4; pid++)
        threads.emplace_back([this, pid] {
            const int32_t id = open_register(KO_TS_SBWE_KBPS, pid);
            for (int i = 0; i < 2000; i++)
                log(KO_TS_SBWE_KBPS, id, 1, i);
            ko_ts_logger_flush_event(logger_, KO_TS_SBWE_KBPS, id);
        });
    // Segments change while the four threads log. Which file a value goes to is left to chance, so
    // only complete files are checked.
    for (int i = 0; i < 5; i++)
        ko_ts_logger_update(logger_, config_, true);
    // Joins the threads, so that none still uses the logger when it finishes.
    threads.clear();
    // Five updates after segment 0 make six files, 0 to 5.
    finish();
    for (int segment = 0; segment <= 5; segment++)
        EXPECT_FALSE(samples(segment).starts_with("incomplete")) << samples(segment);
}

}  // namespace
