/// Two transports that reach each other without a relay.

#include <gtest/gtest.h>

#include <array>
#include <mutex>

#include <ko/callbacks.h>
#include <pj/status.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/transport_options.h>
#include <testing/happens.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

#include "packets/sending.h"

namespace {

/// One side of a call between two.
class side {
public:
    // Brings one side as far as it gets alone: options, network and local candidates, with this
    // object as receiver of events and packets. The keys and the start wait for meet().
    explicit side(bool is_caller)
    {
        pjmedia_endpt_create(pool_.factory(), nullptr, 1, &endpoint_);
        const transport_p2p_setting setting = {
            .endpoint = endpoint_, .callback = on_event, .callback_user_data = this, .is_caller = is_caller};
        EXPECT_EQ(ko_transport_p2p_create(setting, &transport), PJ_SUCCESS);
        base = ko_transport_p2p_base(transport);
        // Needs the random source that the fixture has set, as direct paths are not allowed if
        // options are applied without one.
        ko_transport_p2p_apply_options(transport, {});
        ko_transport_set_network_medium(transport, kNetworkMediumWifi, 1400);
        EXPECT_EQ(ko_transport_p2p_gather_local_candidates(transport), PJ_SUCCESS);
        const pjmedia_transport_user user = {
            .user_data = this,
            .rtp_cb = [](void* self, uint8_t*, size_t, uint8_t, uint32_t) { static_cast<side*>(self)->packets++; }};
        base->op->attach(base, &user, 0, 0, nullptr);
    }
    ~side()
    {
        // Stopped first, then detached, so that no event or packet still counts on this object
        // when its fields go. The endpoint is needed until both transport handles are destroyed.
        base->op->media_stop(base);
        base->op->detach(base, this, 0, 0);
        base->op->destroy(base);
        ko_transport_p2p_destroy(transport);
        pjmedia_endpt_destroy(endpoint_);
    }

    /// What signaling tells each side of the other.
    void meet(side& peer, uint8_t own_key, uint8_t peer_key)
    {
        // Only the first byte of each key differs from zero. The two sides fit if they pass
        // mirrored pairs, as (1, 2) and (2, 1).
        const std::array<uint8_t, KO_P2P_KEY_SIZE> keys[] = {{own_key}, {peer_key}};
        ko_transport_set_p2p_peer_key(transport, keys[0].data(), keys[0].size());
        ko_transport_set_p2p_key(transport, keys[1].data(), keys[1].size());
        ko_candidate candidates[KO_MAX_CANDIDATES];
        // The peer collected its candidates in its constructor, so both sides must exist before
        // either of them meets the other.
        const size_t count = ko_transport_p2p_get_local_candidates(peer.transport, candidates, KO_MAX_CANDIDATES);
        EXPECT_EQ(ko_transport_p2p_add_remote_candidates(transport, candidates, count), PJ_SUCCESS);
        EXPECT_EQ(base->op->media_start(base), PJ_SUCCESS);
    }

    pj_status_t send()
    {
        // A minimal RTP packet: version 2, payload type 120, and the rest zero.
        uint8_t packet[40] = {0x80, 120};
        return base->op->send_rtp(base, packet, sizeof packet, 0);
    }

    transport_p2p* transport = nullptr;
    pjmedia_transport* base = nullptr;
    // Counts successes and is no flag, so that a path found a second time can be told from the
    // first.
    std::atomic<int> paths_found{0};
    std::atomic<int> packets{0};

private:
    // Runs on the transport's thread while the test reads, hence the atomic counters.
    static bool on_event(transport_p2p_event event, const void*, void* self)
    {
        if (event == kP2PNegotiationSucceeded)
            static_cast<side*>(self)->paths_found++;
        return true;
    }

    test_pool pool_;
    pjmedia_endpt* endpoint_ = nullptr;
};

class TwoTransports : public testing::Test {
protected:
    TwoTransports()
    {
        // Set before the test body creates its sides, and taken back only after they are gone.
        const foundation_callbacks callbacks = {.random_bytes = [](void*, size_t, void*) { return PJ_SUCCESS; }};
        foundation_set_callbacks(&callbacks);
    }
    ~TwoTransports() override
    {
        const foundation_callbacks none;
        foundation_set_callbacks(&none);
    }
};

TEST_F(TwoTransports, FindEachOtherAndSendDirectly)
{
    side caller(true);
    side callee(false);
    caller.meet(callee, 1, 2);
    callee.meet(caller, 2, 1);
    // The caller starts before the callee has its keys, so early checks may go unanswered; the
    // test waits for both sides.
    ASSERT_TRUE(happens([&] { return caller.paths_found && callee.paths_found; }))
        << caller.paths_found << " and " << callee.paths_found;

    EXPECT_EQ(caller.send(), PJ_SUCCESS);
    EXPECT_EQ(callee.send(), PJ_SUCCESS);
    ASSERT_TRUE(happens([&] { return caller.packets && callee.packets; }))
        << caller.packets << " and " << callee.packets;
    EXPECT_EQ(ko_transport_get_tx_transport_type(caller.transport, false), 1);

    // Nothing comes back any more: packets go to the relay, and the path is looked for anew.
    let_time_pass(std::chrono::seconds(6));
    caller.send();
    // The new search may already have succeeded by now. Only a selected pair together with a count
    // of still 1 means that the silence went unnoticed.
    EXPECT_FALSE(ko_transport_has_selected_pair(caller.transport) && caller.paths_found == 1);
    EXPECT_TRUE(happens([&] { return caller.paths_found == 2; })) << caller.paths_found;
}

TEST_F(TwoTransports, WithOtherKeysTheyStayStrangers)
{
    side caller(true);
    side callee(false);
    caller.meet(callee, 1, 2);
    // The 3 stands where the caller expects a 2, while the 1 fits, so the keys agree in one
    // direction only.
    callee.meet(caller, 3, 1);
    // The callee's checks are good, those of the caller are not: no side gets an answer that it can trust.
    const auto is_checked = [](const side& who) { return who.transport->traffic.tx[kTrafficP2PCheck].packets > 1; };
    // More than one check from each side, so that the first had time to be answered before the
    // count of zero says anything.
    ASSERT_TRUE(happens([&] { return is_checked(caller) && is_checked(callee); }));
    EXPECT_EQ(caller.paths_found, 0);
}

}  // namespace
