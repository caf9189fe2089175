/// The network transport.

#include <mutex>
#include <thread>

#include <gtest/gtest.h>

#include <ko/callbacks.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/transport_options.h>
#include <testing/happens.h>
#include <testing/test_pool.h>

#include "paths/checklist.h"
#include "transport_p2p_state.h"
#include "transport_worker_state.h"

namespace {

// Gives each test a new endpoint and transport. The tests read and write the transport's inner
// state directly, through the state headers, and not only its public functions.
class TransportP2P : public testing::Test {
protected:
    TransportP2P()
    {
        // Reports success without filling the buffer, which is enough here. It has to be set
        // before options are applied, since without a source of random bytes direct paths are not
        // allowed.
        set_random_source([](void*, size_t, void*) { return PJ_SUCCESS; });
        pjmedia_endpt_create(pool_.factory(), nullptr, 0, &endpoint_);
        EXPECT_EQ(ko_transport_p2p_create({.endpoint = endpoint_}, &transport_), PJ_SUCCESS);
    }
    ~TransportP2P() override
    {
        // Destroys whichever transport is current, as some tests replace the first one. The
        // endpoint that it was created with goes after it.
        ko_transport_p2p_destroy(transport_);
        pjmedia_endpt_destroy(endpoint_);
        set_random_source(nullptr);
    }

    // Null leaves random_bytes unset, which is how a test takes the source away.
    static void set_random_source(decltype(foundation_callbacks::random_bytes) random_bytes)
    {
        const foundation_callbacks callbacks = {.random_bytes = random_bytes};
        foundation_set_callbacks(&callbacks);
    }

    void add_peer(const char* jid_text, ko_network_medium medium)
    {
        // Takes the next free entry and raises the count in one step, so peers lie in the order in
        // which they were added.
        transport_peer& peer = transport_->peers[transport_->peers.count++];
        pj_strncpy_status(peer.jid_text, sizeof peer.jid_text, jid_text);
        peer.network_medium = medium;
    }

    test_pool pool_;
    pjmedia_endpt* endpoint_ = nullptr;
    transport_p2p* transport_ = nullptr;
};

TEST_F(TransportP2P, TheNextOneFindsThePlacesInTheOrderOfLocksFree)
{
    // The lock is taken on a second transport, created after a first one was destroyed, so
    // anything that the first left behind in the order of locks would show here.
    ko_transport_p2p_destroy(transport_);
    ASSERT_EQ(ko_transport_p2p_create({.endpoint = endpoint_}, &transport_), PJ_SUCCESS);

    const transport_lock_all locks(transport_);
    for (ko_mutex* mutex :
         {transport_->rx_mutex, transport_->list_mutex, transport_->relay_api_mutex, transport_->relay_context_mutex})
        EXPECT_TRUE(ko_mutex_is_held(mutex));
}

/// The call engine starts it with mutexes that the transport's events want.
TEST_F(TransportP2P, StartsAnewWhileSomebodyWaitsForItsOldThread)
{
    static std::mutex engine;
    // Static, like the mutex, so that the callback can reach them without a capture and still
    // convert to a function pointer.
    static std::atomic<int> events;
    events = 0;
    const auto callback = [](transport_p2p_event, const void*, void*) {
        // Counts before it locks; the test can thus see that the worker is inside the callback
        // while the mutex is still out of its reach.
        events++;
        const std::lock_guard lock(engine);
        return true;
    };
    ko_transport_p2p_destroy(transport_);
    ASSERT_EQ(ko_transport_p2p_create({.endpoint = endpoint_, .callback = callback}, &transport_), PJ_SUCCESS);
    pjmedia_transport* base = ko_transport_p2p_base(transport_);

    // Held from before the start, so the first event catches the worker thread in the callback and
    // it cannot end when media_stop wants to join it.
    std::unique_lock lock(engine);
    ASSERT_EQ(base->op->media_start(base), PJ_SUCCESS);
    ASSERT_TRUE(happens([] { return events > 0; }));
    std::thread stopping([base] { base->op->media_stop(base); });
    // Waits until the stop has really reached the join. Without this the second start might come
    // before the stop and prove nothing.
    EXPECT_TRUE(happens([this] {
        const std::lock_guard worker_lock(transport_->worker->mutex);
        return transport_->worker->is_joining;
    }));
    // Has to return although the old thread is stuck. If it waited for that thread, neither would
    // go on, because the mutex is released only afterwards.
    EXPECT_EQ(base->op->media_start(base), PJ_SUCCESS);
    lock.unlock();
    stopping.join();
    // Read once media_stop has returned, so any further event must come from the second start.
    const int before = events;
    EXPECT_TRUE(happens([before] { return events > before; }));
    base->op->media_stop(base);
}

TEST_F(TransportP2P, DirectPathsAreAQuestionOfTheOptions)
{
    // The last two cases differ in the restart option alone: with protocols 3 and a relay
    // transaction id of 1, direct paths are allowed only if that option is set.
    struct {
        bool disabled;
        uint32_t protocols;
        int32_t relay_transaction_id;
        bool restart_after_group_call;
        bool allowed;
    } cases[] = {
        {false, 1, -1, false, true}, {true, 1, -1, false, false}, {false, 2, -1, false, false},
        {false, 3, 1, false, false}, {false, 3, 1, true, true},
    };
    for (const auto& c : cases) {
        transport_p2p_options options;
        options.tp.disable_p2p_transport = c.disabled;
        options.tp.transport_protocol_policy = c.protocols;
        options.tp.restart_p2p_negotiation_upon_group_call_downgrade = c.restart_after_group_call;
        transport_->relay_transaction_id = c.relay_transaction_id;
        ko_transport_p2p_apply_options(transport_, options);
        // The difference of the pointers is the index of the case that failed.
        EXPECT_EQ(transport_->direct_paths->is_allowed, c.allowed) << &c - cases;
    }
}

TEST_F(TransportP2P, WithoutRandomBytesDirectPathsStayAsTheyAre)
{
    set_random_source(nullptr);
    transport_p2p_options options;
    options.tp.port_predicting_range = 250;
    ko_transport_p2p_apply_options(transport_, options);
    // The new range of 250 must not be taken over in part: without random bytes the old value of
    // 100 stays.
    EXPECT_EQ(transport_->options->tp.port_predicting_range, 100);
    EXPECT_FALSE(transport_->direct_paths->is_allowed);
    // The way out on failure has to release the mutex as well.
    EXPECT_FALSE(ko_mutex_is_held(transport_->rx_mutex));
}

TEST_F(TransportP2P, TheSlowestNetworkOfThePeersCounts)
{
    EXPECT_EQ(ko_transport_get_peer_network_medium(transport_, nullptr), kNetworkMediumNone);
    add_peer("wifi", kNetworkMediumWifi);
    add_peer("cellular", kNetworkMediumCellular);
    add_peer("silent", kNetworkMediumNone);
    // Cellular counts as slower than Wi-Fi, and the peer whose medium is unknown is passed over
    // instead of turning the result into none.
    EXPECT_EQ(ko_transport_get_peer_network_medium(transport_, nullptr), kNetworkMediumCellular);
    EXPECT_EQ(ko_transport_get_peer_network_medium(transport_, "wifi"), kNetworkMediumWifi);
    EXPECT_EQ(ko_transport_get_peer_network_medium(transport_, "stranger"), kNetworkMediumNone);
}

TEST_F(TransportP2P, APublicAddressIsPreferred)
{
    // Turns a failure into "none" so that each step can compare plain strings. The flag 0 prints
    // the address without its port.
    const auto public_address = [this] {
        pj_sockaddr address;
        char text[PJ_SOCKADDR_STRLEN] = {};
        const pj_status_t status = ko_transport_get_self_public_addr(transport_, &address);
        return status == PJ_SUCCESS ? std::string(pj_sockaddr_print(&address, text, sizeof text, 0)) : "none";
    };
    const auto add_candidate = [this](const char* text) {
        pj_sockaddr_init(PJ_AF_INET, &transport_->candidates.local[transport_->candidates.local.count++].address, text,
                         4000);
    };
    EXPECT_EQ(public_address(), "none");
    add_candidate("192.168.1.2");
    EXPECT_EQ(public_address(), "192.168.1.2");

    pj_sockaddr rte;
    pj_sockaddr_init(PJ_AF_INET, &rte, "8.8.4.4", 0);
    ko_transport_set_rte_address(transport_, rte);
    // The address set from outside beats a private candidate, but yields to the public candidate
    // added below.
    EXPECT_EQ(public_address(), "8.8.4.4");

    add_candidate("1.2.3.4");
    add_candidate("10.0.0.1");
    EXPECT_EQ(public_address(), "1.2.3.4");
}

}  // namespace
