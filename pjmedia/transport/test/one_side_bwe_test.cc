/// A client measures the ways to its relay and back.

#include <gmock/gmock.h>

#include <pj/status.h>
#include <testing/test_pool.h>

#include "probing/one_side_bwe.h"
#include "simulated_way.h"

using std::chrono::milliseconds;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Runs the measuring of one client against a simulated network, without sockets. The fixture is
// itself the probe_link that the measuring code calls: pings go through up, answers through down,
// and each answer is handed back to the code as an event of the network. probe() begins a
// measurement and lets the network call its steps while time runs. Results are read from bwe and
// from told, which collects what would go to the peers. The last test sends nothing and looks at
// how known bitrates turn into the one for video.
constexpr size_t OVERHEAD = 28;
// The small half of an exchange: the answer to a large ping, or the ping that asks for a large
// answer.
constexpr size_t ANSWER_SIZE = 80;

struct told_bitrates {
    uint32_t tx = 0;
    uint32_t rx = 0;
};

/// A client with its relay.
class OneSideBwe : public testing::Test, public probe_link {
protected:
    OneSideBwe()
    {
        pj_mutex_create_simple(pool_, "bwe", &bwe.mutex);
        bwe.is_enabled = true;
        // Caps what is measured, as the 10 Mbit/s ways below show. The minimum of 25'000 and the
        // first value of 120'000 come back in the last test.
        bwe.params.max_bitrate = 80'000;
        bwe.min_bitrate = 25'000;
        bwe.max_bitrate = 1'000'000;
        bwe.init_bitrate = 120'000;
    }
    ~OneSideBwe() override { pj_mutex_destroy(bwe.mutex); }

    void probe(milliseconds time)
    {
        // A failure here leaves just this method, so the network isn't run but the test goes on.
        ASSERT_EQ(one_side_bwe_begin(&bwe, *this), PJ_SUCCESS);
        network.run(time, [this] { one_side_bwe_step(&bwe, *this); });
    }

    bool is_group_call() override { return false; }
    // No relay is elected, so the relay to ask comes from any_relay().
    int32_t elected_relay() override { return -1; }
    bool is_usable(int32_t) override { return true; }
    size_t overhead(int32_t) override { return OVERHEAD; }
    int32_t any_relay() override { return relay; }

    pj_status_t send_large_ping(int32_t, uint32_t size, ko_transaction_id* id) override
    {
        // The way up is judged by when pings reach the relay. An arrival at 2'500'000 us is told
        // as 1'002'500 ms, so the relay's clock is 1000 seconds ahead of the simulated one.
        return exchange(size, ANSWER_SIZE, id, [this](const ko_transaction_id& answered, int64_t arrival_us) {
            one_side_bwe_on_uplink_answer(&bwe, *this, answered, static_cast<uint64_t>(arrival_us / 1000 + 1'000'000));
        });
    }
    pj_status_t send_ping_for_large_answer(int32_t, uint32_t size, ko_transaction_id* id) override
    {
        return exchange(ANSWER_SIZE, size, id, [this, size](const ko_transaction_id& answered, int64_t) {
            one_side_bwe_on_downlink_answer(&bwe, *this, answered, size);
        });
    }
    void tell_bitrates(int32_t, uint32_t tx_bitrate, uint32_t rx_bitrate) override
    {
        told.push_back({tx_bitrate, rx_bitrate});
    }
    pj_status_t find_earlier_bitrate(uint32_t* out) override
    {
        *out = earlier_bitrate;
        // Zero stands for a past without a measurement.
        return earlier_bitrate > 0 ? PJ_SUCCESS : PJ_ENOTFOUND;
    }

    pj_status_t send_probe(int32_t, std::span<const uint8_t>) override { return PJ_EINVALIDOP; }
    pj_status_t send_bind(int32_t, ko_transaction_id*) override { return PJ_EINVALIDOP; }

    simulated_network network;
    simulated_way up;
    simulated_way down;
    ko_one_side_bwe bwe;
    int32_t relay = 0;
    std::vector<int> lost;  ///< pings, counted from 1
    int pings = 0;
    pj_status_t send_status = PJ_SUCCESS;
    uint32_t earlier_bitrate = 0;
    std::vector<told_bitrates> told;

private:
    template <class OnAnswer>
    pj_status_t exchange(size_t size, size_t answer_size, ko_transaction_id* id, OnAnswer on_answer)
    {
        *id = ko_stun_next_tid(&last_id_);
        // A refused ping has used up an id, but it puts no load on the way and isn't counted in
        // pings.
        if (send_status != PJ_SUCCESS)
            return send_status;
        const int64_t arrival_us = up.send(size);
        // The ping went into the way before it is dropped, so a lost one still takes its share of
        // the bitrate.
        if (std::ranges::count(lost, ++pings) > 0)
            return PJ_SUCCESS;
        // The id is copied, as the caller's variable may hold a later one when this runs. The
        // answer enters the way down only now, at the moment the ping arrives.
        network.at(arrival_us, [=, this, answered = *id] {
            // Some networks deliver twice.
            const int64_t back_us = down.send(answer_size);
            for (int i = 0; i < 2; i++)
                network.at(back_us, [=] { on_answer(answered, arrival_us); });
        });
        return PJ_SUCCESS;
    }

    test_pool pool_;
    ko_transaction_id last_id_ = {};
};

MATCHER_P2(AreNear, tx, rx, "")
{
    // Up to a fifth off is accepted: 40'000 allows 32'000 to 48'000, and 0 allows only 0. The
    // factor 1.0 makes the difference a double, which can't wrap below zero.
    return std::abs(arg.tx - tx * 1.0) <= tx * 0.2 && std::abs(arg.rx - rx * 1.0) <= rx * 0.2;
}

TEST_F(OneSideBwe, BothWaysAreMeasuredOneAfterTheOther)
{
    up.bitrate = 40'000;
    down.bitrate = 60'000;
    probe(milliseconds(5000));
    // For both ways together, and although each answer comes twice.
    EXPECT_EQ(pings, 32);
    EXPECT_FALSE(bwe.is_probing);
    EXPECT_THAT(told, ElementsAre(AreNear(0, 60'000)));  // peers only want to know what this side receives
    EXPECT_THAT((told_bitrates{bwe.tx_bitrate, bwe.rx_bitrate}), AreNear(40'000, 60'000));

    // Once more, in a better network.
    up.bitrate = down.bitrate = 10'000'000;
    probe(milliseconds(5000));
    EXPECT_THAT((told_bitrates{bwe.tx_bitrate, bwe.rx_bitrate}), AreNear(80'000, 80'000));
}

TEST_F(OneSideBwe, LostAnswersEndItToo)
{
    bwe.params.bwe_probing_mode = 2;
    lost = {5, 6};
    // Two answers are missing, so it is still waiting at 1.5 s; by 3.5 s it must have given up and
    // told its result.
    probe(milliseconds(1500));
    EXPECT_TRUE(bwe.is_probing);
    network.run(milliseconds(2000), [this] { one_side_bwe_step(&bwe, *this); });
    EXPECT_FALSE(bwe.is_probing);
    EXPECT_THAT(told, ElementsAre(AreNear(80'000, 80'000)));
}

TEST_F(OneSideBwe, ProbingThatFailsCanBeginAgain)
{
    relay = -1;
    EXPECT_EQ(one_side_bwe_begin(&bwe, *this), PJ_EIGNORED);
    relay = 0;
    send_status = PJ_EBUSY;
    EXPECT_EQ(one_side_bwe_begin(&bwe, *this), PJ_EBUSY);
    EXPECT_FALSE(bwe.is_probing);

    send_status = PJ_SUCCESS;
    probe(milliseconds(100));
    // Now a ping fails in mid-measurement. That ends it as well, and the half that was measured
    // isn't told.
    send_status = PJ_EBUSY;
    network.run(milliseconds(200), [this] { one_side_bwe_step(&bwe, *this); });
    EXPECT_FALSE(bwe.is_probing);
    EXPECT_THAT(told, IsEmpty());
}

TEST_F(OneSideBwe, VideoBeginsWithWhatTheNarrowestWayCarries)
{
    const auto chosen = [this] { return ko_one_side_get_hibwe_bitrate(&bwe, *this); };
    // A second call with the same text changes the same peer, which is why two peers are counted
    // after three calls.
    const auto add_peer = [this](const char* jid_text, bool is_active, uint32_t rx_bitrate) {
        probing_peer* peer = one_side_bwe_find_peer(&bwe, jid_text);
        peer->is_active = is_active;
        peer->rx_bitrate = rx_bitrate;
    };
    bwe.params.max_bitrate = 350'000;
    EXPECT_EQ(chosen(), 120'000U);  // nothing is known
    bwe.params.enable_hist_based = true;
    EXPECT_EQ(chosen(), 120'000U);
    earlier_bitrate = 90'000;
    EXPECT_EQ(chosen(), 90'000U);

    bwe.tx_bitrate = 900'000;
    add_peer("1:1@", true, 700'000);
    // The lower of 900'000 up and 700'000 at the peer is 700'000, which the cap brings down to
    // 350'000. The earlier 90'000 no longer counts.
    EXPECT_EQ(chosen(), 350'000U);
    bwe.params.cap_estimated_bitrate = false;
    EXPECT_EQ(chosen(), 700'000U);
    add_peer("1:2@", false, 50'000);
    EXPECT_EQ(chosen(), 700'000U);
    add_peer("1:2@", true, 10'000);
    // As an active peer it sets the lowest rate, 10'000, which the minimum raises to 25'000. The
    // choice still notes the 10'000.
    EXPECT_EQ(chosen(), 25'000U);
    EXPECT_EQ(bwe.peer_count, 2U);
    EXPECT_EQ(bwe.last_choice.lowest_peer_rx_bitrate, 10'000U);
}

}  // namespace
