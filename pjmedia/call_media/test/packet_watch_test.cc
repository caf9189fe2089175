/// When a participant counts as gone.

#include <pjmedia/packet_watch.h>

#include "sound_call.h"

using std::chrono::seconds;

TEST_F(SoundOfACall, WhoseSoundStopsIsMissedAndThenGivenUp)
{
    call_.params->srtp_decryption_failure_timeout_ms = 20'000;
    simulated_participant& peer = add("200@@", 1);
    ASSERT_EQ(start(), PJ_SUCCESS);
    join(1).voice = audio_.microphone = simulated_tone(440, 8000);
    const standing_clock clock;
    // The clock stands still between calls, so silences add up until somebody talks: 4 s and then
    // 2 s make 6 s without a packet.
    const auto flow_after = [this](seconds silence, uint16_t pid) {
        const ko_stream_mutex_guard lock;
        let_time_pass(silence);
        return watch_packets(&call_.context, snapshot(pid)).flow;
    };
    const auto all_is_well = [&] {
        talk(10);
        return flow_after(seconds(0), 0) == kPacketsFlow && flow_after(seconds(0), 1) == kPacketsFlow &&
               !fails_to_decrypt(&call_.context, {});
    };
    // Nothing has been received from the peer yet, and that must not count as a loss.
    EXPECT_EQ(flow_after(seconds(0), 1), kPacketsNotDue);
    EXPECT_TRUE(all_is_well());
    EXPECT_EQ(flow_after(seconds(4), 1), kPacketsFlow);
    EXPECT_EQ(flow_after(seconds(2), 1), kPacketsStopped);
    EXPECT_TRUE(all_is_well()) << "again";
    call_.media.sound_health.is_stopped = true;
    EXPECT_EQ(flow_after(seconds(29), 0), kPacketsFlow) << "the application wants it so";
    call_.media.sound_health.is_stopped = false;
    EXPECT_EQ(flow_after(seconds(29), 0), kPacketsTimedOut);
    EXPECT_EQ(flow_after(seconds(2), 1), kPacketsTimedOut);
    // By now 29 + 29 + 2 = 60 s have gone by since the last packet, well over the 20 s set above.
    EXPECT_TRUE(fails_to_decrypt(&call_.context, {}));

    peer.seen.is_interrupted = true;
    EXPECT_EQ(flow_after(seconds(31), 1), kPacketsNotDue);
    peer.seen.is_interrupted = false;
    // The last packet is 92 s old here, but the end of the interruption starts the count afresh,
    // so one second later nothing is missed.
    EXPECT_EQ(flow_after(seconds(1), 1), kPacketsFlow) << "there is time to come back";
}
