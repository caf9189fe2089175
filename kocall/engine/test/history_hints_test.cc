/// What a call learns from earlier ones, and leaves to later ones.

#include <filesystem>

#include <ko/voip_params.h>
#include <pjmedia/call_history.h>
#include <pjmedia/history_hints.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/sender_estimators.h>
#include <pjmedia/transport_p2p.h>

#include "engine_fixture.h"
#include "signaling/transport_setup.h"
#include "state/audio_video_switch.h"
#include "state/call_outcome.h"
#include "state/call_state.h"
#include "state/group_call.h"

namespace {

// Fixture for calls that share a history on disk. Each test gets a directory that is removed
// afterwards, so calls inside one test can learn from each other while nothing carries over to the
// next test.
class HistoryHints : public engine_fixture {
protected:
    // The directory has to be in the settings before begin_call, because the history is set up
    // there.
    HistoryHints()
    {
        std::filesystem::create_directory(directory_);
        set_text(settings.media_log_directory, directory_);
    }
    ~HistoryHints() override
    {
        // Calls end while their directory still exists; only then is it deleted.
        end_calls();
        std::filesystem::remove_all(directory_);
    }

    // Starts a call and switches its history on. A failed ASSERT_EQ leaves only this function, not
    // the test that called it.
    static void begin_call(const std::vector<const char*>& peers = {PEER})
    {
        ASSERT_EQ(start_call("A", peers), PJ_SUCCESS);
        const ko_stream_mutex_guard lock;
        ko_history_storage_params& params = ctx()->voip_params->media.history_storage;
        params.enabled = params.enable_redial_metric = params.enable_call_participant_record_saving = true;
        params.detailed_call_transport_record_enable = true;
        ctx()->voip_params->history_based_bwe = {.enabled = true, .enable_history_based_min_rtt = true};
        // Run by hand once the parameters above are set, since they can only be changed after
        // start_call has made the context.
        init_voip_history(&ctx()->context, describe_participants(ctx()));
        set_call_result(ctx(), kCallResultConnected);
    }

private:
    // The process id keeps test processes running side by side out of each other's history.
    const std::string directory_ = testing::TempDir() + "history_" + std::to_string(getpid());
};

TEST_F(HistoryHints, ARedialIsRecognised)
{
    // Makes one whole call and returns the status it had while running. It is read before
    // ko_call_end, and the checks are EXPECT_EQ because ASSERT_EQ cannot be used where a value is
    // returned.
    const auto redial_status = [](const std::vector<const char*>& peers) {
        begin_call(peers);
        const int32_t status = ctx()->media.histories.redial_status;
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
        return status;
    };
    EXPECT_EQ(redial_status({"200@@"}), KO_REDIAL_UNKNOWN);
    EXPECT_EQ(redial_status({"200@@"}), KO_REDIAL);
    // The last report belongs to the second call, so the status must reach the report as well as
    // the context.
    EXPECT_EQ(reports().back().row.value(fs_column::ko_voip_history_call_redial_status), KO_REDIAL);
    EXPECT_EQ(redial_status({"300@@"}), KO_NO_REDIAL);
    let_time_pass(std::chrono::minutes(2));
    // The peer is the same as in the call before, so only the two minutes in between can keep this
    // from being a redial.
    EXPECT_EQ(redial_status({"300@@"}), KO_NO_REDIAL);
}

/// Its rates would say little about the network.
TEST_F(HistoryHints, ACallInWhichThePeersCameraWasOffIsNoExample)
{
    begin_call();
    {
        // The lock covers the direct changes to call state and is released at the end of this
        // block, before ko_call_end.
        const ko_stream_mutex_guard lock;
        change_call_state(ctx(), kCallStateCallActive);
        ctx()->video.is_enabled = ctx()->video.was_enabled_at_start = true;
        for (ko_call_participant* participant : ko_participants(ctx()->group_call)) {
            participant->info.state = kParticipantStateConnected;
            participant->info.video_state = kVideoStateEnabled;
            participant->info.is_audio_video_switch_enabled = true;
            participant->info.is_audio_video_switch_supported = true;
        }
        // The peer's video stops in an active call where both sides had video enabled and
        // supported switching.
        EXPECT_EQ(handle_peer_video_stopped(ctx(), call_get_peer_participant(ctx())), PJ_SUCCESS);
    }
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    EXPECT_EQ(reports().back().row.value(fs_column::ko_voip_history_save_call_record_condition_check_status),
              KO_HISTORY_PEER_CAMERA_OFF);
}

TEST_F(HistoryHints, WithoutADirectoryThereIsNoHistory)
{
    // Cleared before begin_call, which still enables every history parameter, so the absent
    // directory alone leaves the history null.
    settings.media_log_directory[0] = '\0';
    begin_call();
    EXPECT_EQ(ctx()->media.histories.calls, nullptr);
    EXPECT_EQ(maybe_process_history_based_bwe(&ctx()->context), PJ_EIGNORED);
}

/// Its estimator begins where the last call between the same networks was.
TEST_F(HistoryHints, VideoBeginsWithWhatTheLastCallReached)
{
    begin_call();
    const ko_stream_mutex_guard lock;
    ASSERT_EQ(create_p2p_transport(ctx()), PJ_SUCCESS);
    // Created with 100'000, so the 700'000 expected at the end can only come from the record.
    ASSERT_EQ(
        tfrc_sender_bwe_create(ctx()->pool, &ctx()->voip_params->media.vid_rc, 100'000, &ctx()->media.sender_bwe[0]),
        PJ_SUCCESS);
    // PJ_ENOTFOUND means there is a history but no match; without a history the result is
    // PJ_EIGNORED.
    EXPECT_EQ(maybe_process_history_based_bwe(&ctx()->context), PJ_ENOTFOUND) << "no addresses yet";

    const auto address = [](const char* text) {
        pj_sockaddr made;
        EXPECT_EQ(pj_sockaddr_init(PJ_AF_INET, &made, text, 5000), PJ_SUCCESS);
        return made;
    };
    ko_transport_set_rte_address(ctx()->media.transport, address("198.51.100.1"));
    const ko_candidate peer = {.address = address("203.0.113.7")};
    ASSERT_EQ(ko_transport_p2p_add_remote_candidates(ctx()->media.transport, &peer, 1), PJ_SUCCESS);
    EXPECT_EQ(maybe_process_history_based_bwe(&ctx()->context), PJ_ENOTFOUND) << "no such call";

    ko_detailed_transport_record record;
    // The hashes are taken from the same address texts the transport was given, without the port,
    // which is how the record matches this call.
    record.self_ip_hash = ko_history_hash("198.51.100.1");
    record.peer_ip_hash = ko_history_hash("203.0.113.7");
    record.video_tx_bitrate = 700'000;
    record.min_rtt = 42;
    // The same record goes into both stores, the call history and the detailed one, before the
    // lookups are tried again.
    ASSERT_EQ(ko_voip_history_add_transport(ctx()->media.histories.calls, record, 9), PJ_SUCCESS);
    ASSERT_EQ(ko_calling_history_add(ctx()->media.histories.detailed, record), PJ_SUCCESS);
    EXPECT_EQ(maybe_process_history_based_bwe(&ctx()->context), PJ_SUCCESS);
    EXPECT_EQ(maybe_process_history_based_min_rtt(&ctx()->context), PJ_SUCCESS);
    history_based_bwe_state learnt;
    EXPECT_EQ(sender_bwe_get_hbwe_state(ctx()->media.sender_bwe[0], &learnt), PJ_SUCCESS);
    EXPECT_EQ(learnt.avg_video_tx_bitrate, 700'000);
}

}  // namespace
