/// Direct paths to the peer: who may change them, which is taken, and when one is looked for again.

#include <gtest/gtest.h>

#include <numeric>

#include <pj/status.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/transport_options.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

#include "packets/relay_messages.h"
#include "packets/sending.h"
#include "paths/checklist.h"

namespace {

// Takes the port in host order; pj_sockaddr_init() stores it in network order, and selected_port()
// turns it back.
pj_sockaddr address(const char* text, uint16_t port)
{
    pj_sockaddr result;
    pj_sockaddr_init(PJ_AF_INET, &result, text, port);
    return result;
}

// One transport whose peer exists only as calls: receive() builds a message and passes it to the
// handler as if it had come from a port of 10.0.0.2. Tests tell peers apart by port alone.
class DirectPaths : public testing::Test {
protected:
    DirectPaths()
    {
        // No worker threads, so nothing happens between the steps of a test.
        pjmedia_endpt_create(pool_.factory(), nullptr, 0, &endpoint_);
        EXPECT_EQ(ko_transport_p2p_create({.endpoint = endpoint_, .is_caller = true}, &transport_), PJ_SUCCESS);
        transport_->direct_paths->is_allowed = true;
        std::iota(own_key_, own_key_ + sizeof own_key_, uint8_t{1});
        // Own key and peer key are the same, so own_key_ fits requests and responses alike.
        ko_transport_set_p2p_key(transport_, own_key_, sizeof own_key_);
        ko_transport_set_p2p_peer_key(transport_, own_key_, sizeof own_key_);

        // The candidates and pairs are touched under list_mutex throughout this fixture.
        const ko_mutex_guard lock(transport_->list_mutex);
        // The 2 is the local priority that goes into each pair priority expected below.
        transport_->candidates.local[transport_->candidates.local.count++] = {address("10.0.0.1", 4000), 2, false,
                                                                              true};
    }
    ~DirectPaths() override
    {
        ko_transport_p2p_destroy(transport_);
        pjmedia_endpt_destroy(endpoint_);
    }

    pj_status_t add_peer_address(uint16_t port, uint8_t priority)
    {
        const ko_candidate candidate = {address("10.0.0.2", port), priority};
        return ko_transport_p2p_add_remote_candidates(transport_, &candidate, 1);
    }

    /// Of a check that was sent to that port of the peer.
    ko_transaction_id check(uint16_t port)
    {
        // Makes the pair look as if a check were under way, so that a response with the returned
        // id counts as its answer. The pair must exist, because find_pair() gives a negative index
        // for an unknown port.
        const ko_mutex_guard lock(transport_->list_mutex);
        ko_cand_pair& pair = transport_->direct_paths->pairs[find_pair(port)];
        pair.state = kPairInProgress;
        return pair.checks[0] = ko_stun_random_tid();
    }

    // Requests and responses are built by functions of the same type, so one helper sends both. A
    // key other than own_key_ makes the sender a stranger.
    void receive(decltype(build_binding_request) build, const ko_transaction_id& id, uint16_t port,
                 std::span<const uint8_t> key, bool uses_signature = false)
    {
        uint8_t message[64];
        const size_t size = build(id, uses_signature, key, std::span(message));
        const ko_mutex_guard lock(transport_->list_mutex);
        ko_p2p_on_peer_msg(transport_, {message, size}, address("10.0.0.2", port));
    }

    int32_t find_pair(uint16_t port) { return ko_p2p_find_pair(transport_, address("10.0.0.2", port)); }

    /// Port of the peer to which packets go; 0: they go to the relay.
    uint16_t selected_port()
    {
        const transport_route route = transport_get_route(transport_);
        // Checked on each call: the route that senders read must name the same pair as the list
        // does.
        EXPECT_EQ(route.pair, transport_->selected_pair);
        return pj_ntohs(route.peer_address.port);
    }

    test_pool pool_;
    pjmedia_endpt* endpoint_ = nullptr;
    transport_p2p* transport_ = nullptr;
    uint8_t own_key_[KO_P2P_KEY_SIZE];
};

TEST_F(DirectPaths, TheBestPairThatWorksIsTaken)
{
    add_peer_address(5001, 1);
    add_peer_address(5002, 5);
    add_peer_address(5003, 3);
    const std::span<ko_cand_pair> pairs = transport_->direct_paths->list();
    ASSERT_EQ(pairs.size(), 3U);
    // The smaller of both priorities times 256, plus the larger. Local 2 with remote 5 gives 517,
    // with remote 3 gives 515, and with remote 1 gives 1 * 256 + 2 = 258. The list runs from high
    // to low, whatever the order of arrival.
    EXPECT_EQ(pairs[0].priority, 2 * 256 + 5);
    EXPECT_EQ(pairs[1].priority, 2 * 256 + 3);
    EXPECT_EQ(pairs[2].priority, 1 * 256 + 2);

    receive(build_binding_response, check(5003), 5003, own_key_);
    EXPECT_EQ(selected_port(), 5003);
    receive(build_binding_response, check(5001), 5001, own_key_);
    // 5001 works too, but its 258 doesn't beat the 515 of the pair in use.
    EXPECT_EQ(selected_port(), 5003);

    // A better address moves the selected pair in the list, and takes its place only when it has been reached.
    add_peer_address(5004, 9);
    // The new pair has 2 * 256 + 9 = 521 and goes in front, so the index of the selected pair has
    // to move along with it.
    EXPECT_EQ(selected_port(), 5003);
    receive(build_binding_response, check(5004), 5004, own_key_);
    EXPECT_EQ(selected_port(), 5004);

    const ko_mutex_guard lock(transport_->list_mutex);
    ko_p2p_fail_pair(transport_, transport_->selected_pair);
    // The next best is 5003 and not 5002: that one has the higher priority but never answered.
    EXPECT_EQ(selected_port(), 5003);
    ko_p2p_clear_pairs(transport_);
    EXPECT_EQ(selected_port(), 0);
}

TEST_F(DirectPaths, StrangersChangeNothing)
{
    add_peer_address(5001, 1);
    const ko_transaction_id sent = check(5001);
    const uint8_t other_key[KO_P2P_KEY_SIZE] = {7};
    const uint8_t no_key[KO_P2P_KEY_SIZE] = {};

    // Each of these messages has one thing wrong: the key, then an id that was never sent, then an
    // empty id, which mustn't match a pair's unused check slots.
    receive(build_binding_response, sent, 5001, other_key);
    receive(build_binding_response, ko_stun_random_tid(), 5001, own_key_);
    receive(build_binding_response, {}, 5001, own_key_);
    // A request from a new address could add a candidate and switch uses_signature on; with the
    // wrong key it does neither.
    receive(build_binding_request, ko_stun_random_tid(), 5009, other_key, true);
    EXPECT_EQ(selected_port(), 0);
    EXPECT_EQ(transport_->candidates.remote.count, 1U);
    EXPECT_FALSE(transport_->direct_paths->uses_signature);

    // Before the keys are known nobody is the peer.
    std::ranges::fill(transport_->p2p_keys.own, 0);
    // The id still belongs to a running check, so only the missing keys can turn this answer down.
    receive(build_binding_response, sent, 5001, no_key);
    EXPECT_EQ(selected_port(), 0);
}

TEST_F(DirectPaths, APeerIsKnownByItsCheckBeforeItsAddressesCome)
{
    receive(build_binding_request, ko_stun_random_tid(), 5009, own_key_, true);
    ASSERT_GE(find_pair(5009), 0);
    EXPECT_TRUE(transport_->direct_paths->uses_signature);
    // The address that was learnt from the check is recognised: no second candidate appears, and
    // the told priority replaces the old one, 2 * 256 + 4 = 516.
    EXPECT_EQ(add_peer_address(5009, 4), PJ_SUCCESS);
    EXPECT_EQ(transport_->candidates.remote.count, 1U);
    EXPECT_EQ(transport_->direct_paths->pairs[0].priority, 2 * 256 + 4);
}

TEST_F(DirectPaths, OnlyAddressesLearntFromChecksMakeRoomInAFullList)
{
    ko_candidate told[KO_MAX_CANDIDATES];
    for (uint16_t i = 0; i < KO_MAX_CANDIDATES; i++)
        told[i] = {address("10.0.0.2", static_cast<uint16_t>(6000 + i)), 1};
    // Two places stay free: one for 5001, which gets selected, and one for which the 40 ports from
    // 7000 on compete.
    constexpr size_t most = KO_MAX_CANDIDATES - 2;
    ASSERT_EQ(ko_transport_p2p_add_remote_candidates(transport_, told, most), PJ_SUCCESS);
    receive(build_binding_request, ko_stun_random_tid(), 5001, own_key_);
    receive(build_binding_response, check(5001), 5001, own_key_);
    ASSERT_EQ(selected_port(), 5001);
    for (uint16_t port = 7000; port < 7040; port++)
        receive(build_binding_request, ko_stun_random_tid(), port, own_key_);
    // The last to come has pushed out those before it, while 5001 stayed because packets go there.
    EXPECT_GE(find_pair(7039), 0);

    // There is one place, since packets go to the other address that he hasn't told.
    const ko_candidate both[] = {{address("10.0.0.2", 7039), 1}, told[most]};
    // Telling 7039 makes it one to keep, which leaves no place for the other address. The refused
    // call must leave no trace: had it marked 7039 as told, the next call would find no room
    // either.
    EXPECT_EQ(ko_transport_p2p_add_remote_candidates(transport_, both, 2), PJ_ETOOMANY);
    EXPECT_LT(find_pair(6000 + most), 0);
    EXPECT_EQ(ko_transport_p2p_add_remote_candidates(transport_, &told[most], 1), PJ_SUCCESS);
    EXPECT_LT(find_pair(7039), 0);
    // The list is now full of told addresses and the one in use, so this check must displace
    // nobody.
    receive(build_binding_request, ko_stun_random_tid(), 7040, own_key_);
    for (uint16_t port = 6000; port <= 6000 + most; port++)
        EXPECT_GE(find_pair(port), 0);
    EXPECT_EQ(selected_port(), 5001);
}

TEST_F(DirectPaths, APathInUseKeepsItsPort)
{
    transport_->options->tp.enable_port_predicting = true;
    add_peer_address(5001, 1);
    add_peer_address(5002, 1);
    // With port predicting, a new port at the same host takes the place of the old one instead of
    // adding a candidate.
    EXPECT_EQ(transport_->candidates.remote.count, 1U);
    receive(build_binding_response, check(5002), 5002, own_key_);
    add_peer_address(5003, 1);
    EXPECT_EQ(selected_port(), 5002);
    // 5002 carries packets by now, so 5003 gets a pair of its own rather than replacing it.
    EXPECT_GE(find_pair(5003), 0);
}

TEST_F(DirectPaths, ALostPathIsLookedForAgainAsTheParametersSay)
{
    // Mode 0 never stops trying, 1 stops for good, 2 waits for the time, 3 for another network and
    // 4 for whichever comes first.
    const struct {
        int32_t mode;
        bool at_once;
        bool after_network_change;
        bool after_time;
    } cases[] = {{0, true, true, true},
                 {1, false, false, false},
                 {2, false, false, true},
                 {3, false, true, false},
                 {4, false, true, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.mode);
        // Each mode runs twice from a fresh reset, so that the effect of time and that of a
        // network change can't hide one another.
        for (const bool network_changes : {false, true}) {
            transport_->direct_paths->is_given_up = false;
            transport_->options->re.p2p_retry_mode = c.mode;
            transport_->options->re.p2p_retry_timeout = 10'000;
            // Called without list_mutex, whereas ko_p2p_may_try() and ko_p2p_on_network_change()
            // run with it held.
            ko_transport_reset_p2p(transport_);
            const ko_mutex_guard lock(transport_->list_mutex);
            EXPECT_EQ(ko_p2p_may_try(transport_), c.at_once);
            if (network_changes) {
                ko_p2p_on_network_change(transport_);
                EXPECT_EQ(ko_p2p_may_try(transport_), c.after_network_change);
            } else {
                // Ten seconds, the same as the 10'000 ms of p2p_retry_timeout.
                let_time_pass(std::chrono::seconds(10));
                EXPECT_EQ(ko_p2p_may_try(transport_), c.after_time);
            }
        }
    }
}

TEST_F(DirectPaths, AGivenUpPathIsNotTaken)
{
    transport_->options->re.p2p_retry_mode = 1;
    add_peer_address(5001, 1);
    const ko_transaction_id late = check(5001);
    ko_transport_reset_p2p(transport_);
    receive(build_binding_response, late, 5001, own_key_);
    // The key and the id were right, but the reset has forgotten the check, so the late answer
    // leaves the pair waiting.
    EXPECT_EQ(transport_->direct_paths->pairs[0].state, kPairWaiting);
    receive(build_binding_response, check(5001), 5001, own_key_);
    // Even a check made after the reset and answered properly doesn't bring the path back, since
    // mode 1 has given it up.
    EXPECT_EQ(selected_port(), 0);
}

}  // namespace
