/// What the transport makes of traffic and networks.

#include <gtest/gtest.h>

#include <pj/status.h>
#include <pjmedia/bwe.h>
#include <pjmedia/endpoint.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

#include "packets/sending.h"
#include "paths/alt_network.h"
#include "paths/checklist.h"
#include "paths/network_record.h"

namespace {

using std::chrono::milliseconds;

// Sets single fields of one transport by hand, calls its internal functions and reads back what
// they decide, so that no relay and no second client is needed. The fixture makes the endpoint and
// then the transport on it, and is_receiving() runs the two traffic functions in a row. Time moves
// on through let_time_pass(). Traffic and path changes are handled under list_mutex, health and
// the address family under relay_api_mutex.
class NetworkState : public testing::Test {
protected:
    NetworkState()
    {
        pjmedia_endpt_create(pool_.factory(), nullptr, 0, &endpoint_);
        EXPECT_EQ(ko_transport_p2p_create({.endpoint = endpoint_}, &transport_), PJ_SUCCESS);
    }
    ~NetworkState() override
    {
        // The transport was made on the endpoint, so it goes first. The pool is a member and
        // outlives this body.
        ko_transport_p2p_destroy(transport_);
        pjmedia_endpt_destroy(endpoint_);
    }

    /// Something is sent, and the worker looks whether anything comes in.
    bool is_receiving()
    {
        const ko_mutex_guard lock(transport_->list_mutex);
        transport_check_rx_traffic(transport_);
        transport_watch_rx_traffic(transport_);
        return transport_->network_state->is_receiving;
    }

    test_pool pool_;
    pjmedia_endpt* endpoint_ = nullptr;
    transport_p2p* transport_ = nullptr;
};

TEST_F(NetworkState, SilenceIsToldAfterFiveSeconds)
{
    EXPECT_TRUE(is_receiving());  // from the first packet that is sent
    transport_->received.last.mark();
    let_time_pass(milliseconds(4900));
    EXPECT_TRUE(is_receiving());
    // 4900 + 100 ms: now the full five seconds lie behind the mark, and the next look finds
    // silence.
    let_time_pass(milliseconds(100));
    EXPECT_FALSE(is_receiving());
    transport_->received.last.mark();
    EXPECT_TRUE(is_receiving());

    // Peers who pause are expected to be silent.
    ko_transport_handle_stream_pause_event(transport_, "peer", true);
    let_time_pass(std::chrono::minutes(1));
    EXPECT_TRUE(is_receiving());
}

TEST_F(NetworkState, AGroupIsHeardOnceItsMediaCome)
{
    transport_->relay_transaction_id = 1;
    // With the id above set, this mark isn't enough: the state changes once a media packet has
    // gone through transport_on_packet_received().
    transport_->received.last.mark();
    EXPECT_FALSE(is_receiving());
    const uint8_t rtp[12] = {0x80, 120};
    transport_on_packet_received(transport_, {.data = rtp, .size = sizeof rtp, .source = {}});
    EXPECT_TRUE(is_receiving());
}

TEST_F(NetworkState, HealthFollowsThePingsOfTheElectedRelay)
{
    transport_->network_state->medium = kNetworkMediumWifi;
    transport_->relays.count = 1;
    transport_->elected_relay = 0;
    transport_relay& relay = transport_->relays[0];
    // An estimate of 20'000 gives the best health even with every ping lost and 900 ms. At 10'000
    // the pings decide: 150 ms is good, the same with a loss of 0.1 is average, and a loss of 0.6
    // is very poor in spite of 50 ms. Without an estimate or an allocation it is still measuring.
    const struct {
        uint32_t estimate;
        bool is_allocated;
        float loss;
        float latency;
        network_health health;
    } cases[] = {
        {20'000, false, 0, 50, kNetworkHealthMeasuring}, {0, true, 0, 50, kNetworkHealthMeasuring},
        {20'000, true, 1, 900, kNetworkHealthVeryGood},  {10'000, true, 0, 0, kNetworkHealthVeryGood},
        {10'000, true, 0, 150, kNetworkHealthGood},      {10'000, true, 0.1f, 150, kNetworkHealthAverage},
        {10'000, true, 0.3f, 700, kNetworkHealthPoor},   {10'000, true, 0.6f, 50, kNetworkHealthVeryPoor},
    };
    for (const auto& c : cases) {
        let_time_pass(std::chrono::seconds(3));  // each state stays for a while
        transport_update_route(transport_, [&](transport_route& route) { route.call.send_estimate = c.estimate; });
        relay.is_allocated = c.is_allocated;
        relay.ping_loss = c.loss;
        relay.average_latency = c.latency;
        // Taken after the route is updated and given back at the end of each round, so the next
        // update runs without it.
        const ko_mutex_guard lock(transport_->relay_api_mutex);
        transport_check_network_health(transport_);
        EXPECT_EQ(transport_->network_state->health, c.health) << &c - cases;
    }
}

TEST_F(NetworkState, EstimatorsLearnOfAnotherPath)
{
    // The operation below is a function without captures, so it can reach only a static counter.
    // That one outlives the test and has to be set to zero for a repeated run.
    static int changes;
    changes = 0;
    static constexpr rbwe_op operations = {.transport_changed = [](rbwe*) { changes++; }};
    rbwe estimator = {&operations};
    rbwe* const list[] = {&estimator};
    ko_transport_set_ssrc_list(transport_, list, 1);
    {
        const ko_mutex_guard lock(transport_->list_mutex);
        transport_notify_path_change(transport_);
    }
    // With the list emptied, the second notice reaches nobody and the count stays at 1.
    ko_transport_set_ssrc_list(transport_, nullptr, 0);
    const ko_mutex_guard lock(transport_->list_mutex);
    transport_notify_path_change(transport_);
    EXPECT_EQ(changes, 1);
}

TEST_F(NetworkState, TheOtherAddressFamilyIsTakenWhenOnlyItAnswers)
{
    const ko_mutex_guard lock(transport_->relay_api_mutex);
    transport_->relays.count = 1;
    const uint16_t& family = transport_->families.decided;
    ko_transport_alt_af_controller_init(&transport_->families);
    transport_->relays[0].binds[0].alt_family_answered = true;
    ko_transport_alt_af_controller_step(transport_);
    EXPECT_EQ(family, PJ_AF_UNSPEC);
    // The first step leaves the family open although the other one has answered; it is decided
    // after this wait.
    let_time_pass(milliseconds(2000));
    ko_transport_alt_af_controller_step(transport_);
    EXPECT_EQ(family, PJ_AF_INET6);
    EXPECT_FALSE(ko_transport_alt_af_controller_may_ping(&transport_->families, 0));

    ko_transport_alt_af_controller_init(&transport_->families);
    EXPECT_TRUE(ko_transport_alt_af_controller_may_ping(&transport_->families, 500));
    EXPECT_FALSE(ko_transport_alt_af_controller_may_ping(&transport_->families, 500));
    // An answer in the usual family decides at the first step, without a wait, and nothing here
    // has cleared alt_family_answered.
    transport_->relays[0].binds[0].is_bound = true;
    ko_transport_alt_af_controller_step(transport_);
    EXPECT_EQ(family, PJ_AF_INET);
}

}  // namespace
