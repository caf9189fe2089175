/// What earlier probing told.

#include <pjmedia/probing_history.h>

#include <gtest/gtest.h>
#include <pj/string.h>
#include <pj/time.h>

namespace {

// Checks which figures of an earlier probing survive when remember_probing takes in a later one
// that measured only e2e_peer_rx_bitrate. Both sides come from probing, which sets the time as
// seconds after a fixed start. The earlier figures stay only for the same peer, the same count of
// network changes and an age below the limit; peer, network and time become those of the later
// one.
ko_probing_info probing(const char* peer, uint32_t network_changes, uint32_t sec, int32_t tx, int32_t peer_rx,
                        int32_t rx)
{
    ko_probing_info info = {.time = {1'000'000},
                            .rott_tx_bitrate = tx,
                            .e2e_peer_rx_bitrate = peer_rx,
                            .e2e_rx_bitrate = rx,
                            .network_changes = network_changes};
    pj_timestamp_add_msec(&info.time, sec * 1000);
    pj_strncpy_status(info.peer_jid_text, sizeof info.peer_jid_text, peer);
    return info;
}

/// What the next call, which measures only one of three values, finds of the earlier ones.
TEST(ProbingHistory, KeepsWhatStillHolds)
{
    const struct {
        const char* name;
        ko_probing_info next;
        bool keeps_earlier;
    } cases[] = {
        {"same", probing("A", 1, 59, 0, 5, -1), true},
        {"too old", probing("A", 1, 60, 0, 5, -1), false},
        {"another peer", probing("B", 1, 1, 0, 5, -1), false},
        {"another network", probing("A", 2, 1, 0, 5, -1), false},
    };
    for (const auto& [name, next, keeps_earlier] : cases) {
        SCOPED_TRACE(name);
        ko_probing_info last = probing("A", 1, 0, 100, 200, 300);
        // The limit is in milliseconds and is itself too old: 59 s are 59,000 and keep the
        // figures, 60 s are 60,000 and drop them.
        remember_probing(&last, next, 60'000);
        EXPECT_EQ(last.rott_tx_bitrate, keeps_earlier ? 100 : 0);
        EXPECT_EQ(last.e2e_peer_rx_bitrate, 5);
        // The later probing's -1 is not stored: the field holds the earlier 300 or 0.
        EXPECT_EQ(last.e2e_rx_bitrate, keeps_earlier ? 300 : 0);
        EXPECT_EQ(last.network_changes, next.network_changes);
        EXPECT_STREQ(last.peer_jid_text, next.peer_jid_text);
        EXPECT_EQ(last.time.u64, next.time.u64);
    }
}

}  // namespace
