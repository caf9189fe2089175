/// Bandwidth is measured over a relay that runs beside the test.

#include <ko/params/media.h>
#include <pj/status.h>
#include <testing/happens.h>

#include "call_over_relays.h"
#include "probing/probing.h"

namespace {

// Connects two transports through a relay process that lets in 100 kbit/s, and waits until they
// have measured this rate. connect() sets up both kinds of measuring, lets the ends meet and
// returns once each has a relay connection. The tests then poll the statistics, as the measuring
// goes on by itself.
class ProbingCall : public testing::Test, protected call_over_relays {
protected:
    /// On a way of 100 kbit/s to the relay.
    void connect(const ko_initial_bwe_switches& initial, const ko_initial_bwe_switches& one_side)
    {
        relay.tell("in rate=100000");
        ko_media_params params;
        params.init_bwe.max_tx_rott_based_bitrate = 0;
        // Set before the ends meet, because the measuring to the relay begins with the connection,
        // without a call from the test.
        for (transport_end* end : {&a, &b}) {
            ko_transport_configure_initial_bwe(end->transport, params, initial);
            ko_transport_configure_one_side_bwe(end->transport, params, one_side);
        }
        a.meet({&relay}, b, 1);
        b.meet({&relay}, a, 2);
        ASSERT_TRUE(
            happens([&] { return a.count(kRelayConnectionCreated) > 0 && b.count(kRelayConnectionCreated) > 0; }));
    }

    // Declared before the ends and so destroyed after them: they have a relay until they are gone.
    relay_process relay;
    transport_end a{endpoint, "a@@", true};
    transport_end b{endpoint, "b@@", false};
};

/// A busy machine makes the way narrower.
void expect_rate_of_relay(uint32_t bitrate)
{
    EXPECT_GT(bitrate, 40'000U);
    EXPECT_LT(bitrate, 130'000U);
}

TEST_F(ProbingCall, BothSidesMeasureTheWayBetweenThem)
{
    connect({.enabled = true, .for_video_call = true}, {});
    // Only one end is told to start, yet both must come to an estimate.
    ko_transport_restart_initial_bwe(a.transport);
    pj_initial_bwe* bwe_a = ko_transport_get_initial_bwe(a.transport);
    pj_initial_bwe* bwe_b = ko_transport_get_initial_bwe(b.transport);
    ASSERT_TRUE(happens([&] {
        return pj_initial_bwe_get_stats(bwe_a).estimate > 0 && pj_initial_bwe_get_stats(bwe_b).estimate > 0;
    })) << relay.tell("counts");
}

TEST_F(ProbingCall, OneSideMeasuresTheWayToTheRelay)
{
    connect({.enabled = true, .for_video_call = true}, {.enabled = true, .for_video_call = true});
    ko_one_side_bwe* bwe = ko_transport_get_one_side_bwe(a.transport);
    ASSERT_TRUE(happens([&] {
        const ko_one_side_bwe_stats stats = ko_one_side_bwe_get_stats(bwe);
        // Rates alone aren't enough: while it is still probing, the new start below would be
        // ignored.
        return stats.tx_bitrate > 0 && stats.rx_bitrate > 0 && !stats.is_probing;
    })) << relay.tell("counts");
    // The relay limits what comes in, so the rate towards it is the one to compare.
    expect_rate_of_relay(ko_one_side_bwe_get_stats(bwe).tx_bitrate);
    transport_relay_latency result;
    ASSERT_TRUE(ko_one_side_bwe_get_result(bwe, &result));
    EXPECT_EQ(pj_sockaddr_get_port(&result.address), relay.udp_port);

    // Again, until the call ends in the middle of it.
    EXPECT_EQ(ko_one_side_bwe_start_probing(bwe, a.transport), PJ_SUCCESS);
    EXPECT_EQ(ko_one_side_bwe_start_probing(bwe, a.transport), PJ_EIGNORED);
}

}  // namespace
