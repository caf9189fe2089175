/// Two clients measure the way between them.

#include <gtest/gtest.h>

#include <ko/params/init_bwe.h>
#include <ko/params/vid_rc.h>
#include <pj/status.h>
#include <testing/test_pool.h>

#include "probing/initial_bwe.h"
#include "simulated_way.h"

using std::chrono::milliseconds;

namespace {

// Added to each packet's size on the simulated way and reported through overhead(), so both reckon
// with the same bytes.
constexpr size_t OVERHEAD = 28;
// The relay's time differs from the client's by this much, so an estimate must rest on differences
// between times and not on the times themselves.
constexpr int64_t RELAY_CLOCK_AHEAD_MS = 5'000;

/// A client that probes through a relay. The relay is near the other one.
class client final : public probe_link {
public:
    explicit client(simulated_network* network) : network_(network)
    {
        pj_mutex_create_simple(pool_, "bwe", &bwe.mutex);
        bwe.is_enabled = true;
        configure({});
    }
    ~client() { pj_mutex_destroy(bwe.mutex); }

    // The size of the bursts and their bitrate are kept apart from the parameters, so they are set
    // again here; otherwise a new run would start from what the last one left.
    void configure(const ko_init_bwe_params& params)
    {
        bwe.params = params;
        bwe.burst_bytes = params.max_bytes;
        bwe.max_bitrate = params.max_bitrate;
    }

    // Plays the part of the thread that drives the estimator: nothing happens until the wait that
    // the last step asked for is over.
    void step()
    {
        if (clock_us() < next_step_us_)
            return;
        // Holds unless initial_bwe_step() asks for another wait.
        uint32_t wait_ms = 100;
        // An estimate of 0 means that there is none yet, so told contains real ones only.
        if (const int32_t estimate = initial_bwe_take_estimate(&bwe, *this))
            told.push_back(estimate);
        initial_bwe_step(&bwe, *this, &wait_ms);
        next_step_us_ = clock_us() + wait_ms * 1000;
    }

    bool is_group_call() override { return is_group; }
    int32_t elected_relay() override { return relay; }
    bool is_usable(int32_t index) override { return index == relay; }
    size_t overhead(int32_t) override { return OVERHEAD; }

    pj_status_t send_probe(int32_t, std::span<const uint8_t> bytes) override
    {
        sent++;
        // The packet arrives later, when the caller's buffer may be gone, so the closure carries a
        // copy. The way is charged for the overhead, but the peer is told the size without it.
        network_->at(way.send(bytes.size() + OVERHEAD), [this, packet = std::vector(bytes.begin(), bytes.end())] {
            probe_packet read;
            ASSERT_TRUE(is_probe_packet(packet));
            ASSERT_EQ(read_probe_packet(packet, &read), PJ_SUCCESS);
            pj_initial_bwe_on_probe_packet(&peer->bwe, *peer, peer->relay, read, packet.size());
        });
        return PJ_SUCCESS;
    }
    pj_status_t send_bind(int32_t, ko_transaction_id* id) override
    {
        *id = ko_stun_next_tid(&last_id_);
        const int64_t arrival_us = way.send(100 + OVERHEAD);
        // The relay's clock at the moment of arrival: now, plus the time on the way, plus the
        // lead. A packet that takes 30 ms is stamped 5,030 ms after the present time here.
        const int64_t relay_ms = (pj_gettimeofday_usec() + arrival_us - clock_us()) / 1000 + RELAY_CLOCK_AHEAD_MS;
        // The answer takes 20 ms to come back and brings the time of arrival, so its own way
        // doesn't enter into that time.
        network_->at(arrival_us + 20'000,
                     [this, id = *id, relay_ms] { pj_initial_bwe_estimate_from_rott(&bwe, relay, id, relay_ms); });
        return PJ_SUCCESS;
    }

    // Not for this estimator.

    int32_t any_relay() override { return relay; }
    pj_status_t send_large_ping(int32_t, uint32_t, ko_transaction_id*) override { return PJ_EINVALIDOP; }
    pj_status_t send_ping_for_large_answer(int32_t, uint32_t, ko_transaction_id*) override { return PJ_EINVALIDOP; }
    void tell_bitrates(int32_t, uint32_t, uint32_t) override {}
    pj_status_t find_earlier_bitrate(uint32_t*) override { return PJ_ENOTFOUND; }

    pj_initial_bwe bwe;
    // One direction only. What the peer sends is limited by the peer's own way.
    simulated_way way;  ///< to the peer
    client* peer = nullptr;
    int32_t relay = 2;
    bool is_group = false;
    int sent = 0;
    std::vector<int32_t> told;

private:
    test_pool pool_;
    simulated_network* network_;
    ko_transaction_id last_id_ = {};
    int64_t next_step_us_ = 0;
};

class InitialBwe : public testing::Test {
protected:
    // The two point at each other, so what one sends is handed to the estimator of the other.
    InitialBwe()
    {
        caller.peer = &callee;
        callee.peer = &caller;
        // Bursts of 800 ms: what a busy machine adds to them doesn't count.
        params.max_bitrate = 80'000;
    }

    void probe(milliseconds time)
    {
        caller.configure(params);
        callee.configure(params);
        // Only the caller is started. The callee has to begin by itself when the first probes
        // reach it.
        pj_initial_bwe_start_probing(&caller.bwe, caller);
        network.run(time, [this] {
            caller.step();
            callee.step();
        });
    }

    simulated_network network;
    client caller{&network};
    client callee{&network};
    ko_init_bwe_params params;
};

void expect_near(double value, double expected)
{
    // Within 15 percent: for 40,000 anything from 34,000 to 46,000 passes.
    EXPECT_NEAR(value, expected, expected * 0.15);
}

TEST_F(InitialBwe, EachSideLearnsWhatItsWayCarries)
{
    // Only the way from caller to callee is narrow. The caller's sending rate and the callee's
    // receiving rate are the same quantity, seen from both ends.
    caller.way.bitrate = 40'000;
    probe(milliseconds(4000));
    expect_near(caller.bwe.tx_bitrate, 40'000);
    expect_near(caller.bwe.relay_bitrate, 40'000);
    expect_near(callee.bwe.rx_bitrate, 40'000);
    // The callee began by itself when it was probed. More than it sent it can't know.
    expect_near(callee.bwe.tx_bitrate, 80'000);
    for (const client* side : {&caller, &callee}) {
        // Told once and not again at each step, although the steps go on after the result is
        // known.
        ASSERT_EQ(side->told.size(), 1U);
        expect_near(side->told[0], side->bwe.tx_bitrate);
    }
}

TEST_F(InitialBwe, AWideWayIsProbedWithLargerBursts)
{
    params.max_iterations = 3;
    params.max_tx_rott_based_bitrate = 0;
    callee.way.bitrate = 100'000;
    probe(milliseconds(8000));
    // Each burst that gets through raises the rate by 1.6: 80,000, then 128,000, then 204,800.
    // Rounds count from 0, so 2 is the third and last one allowed.
    expect_near(caller.bwe.tx_bitrate, 80'000 * 1.6 * 1.6);
    EXPECT_EQ(caller.bwe.round, 2);
    // Its second burst was too much, so there was no third.
    expect_near(callee.bwe.tx_bitrate, 100'000);
    EXPECT_EQ(callee.bwe.round, 1);
}

TEST_F(InitialBwe, WithoutTheRelaysConsentNothingIsSent)
{
    // In each case one condition alone forbids probing: switched off, a group call, or no relay
    // elected.
    struct {
        bool is_enabled;
        bool is_group;
        int32_t relay;
    } cases[] = {{false, false, 0}, {true, true, 0}, {true, false, -1}};
    for (const auto& c : cases) {
        caller.bwe.is_enabled = c.is_enabled;
        caller.is_group = c.is_group;
        caller.relay = c.relay;
        probe(milliseconds(200));
        EXPECT_EQ(caller.sent, 0) << &c - cases;
    }
    // It can begin as soon as there is a relay.
    caller.relay = 0;
    // The last case left the estimator enabled and outside a group call, so the relay was all that
    // was missing.
    probe(milliseconds(200));
    EXPECT_GT(caller.sent, 0);
}

TEST_F(InitialBwe, ReportsAreNotBelievedBlindly)
{
    // Real probing comes first, since a report is judged by what was sent before.
    probe(milliseconds(1000));
    caller.bwe.tx_bitrate = 0;
    const probe_report honest = {.duration_us = 400'000, .bytes = 7'000, .last_index = 15, .count = 16};
    const auto bitrate_after = [this](probe_report report) {
        // Cleared before each report, so that 0 afterwards means it was refused.
        caller.bwe.tx_bitrate = 0;
        pj_initial_bwe_on_probe_packet(&caller.bwe, caller, 2, {.report = report}, PROBE_HEADER_SIZE);
        return caller.bwe.tx_bitrate;
    };
    EXPECT_GT(bitrate_after(honest), 0U);

    probe_report report = honest;
    report.bytes = 1'000'000;
    EXPECT_EQ(bitrate_after(report), 0U) << "more than was sent";
    report = honest;
    // No rate can be worked out from no time at all.
    report.duration_us = 0;
    EXPECT_EQ(bitrate_after(report), 0U);
    report = honest;
    report.last_index = 255;
    EXPECT_EQ(bitrate_after(report), 0U) << "of a request that was never sent";
    report = honest;
    report.duration_us = 1;
    // A burst in one microsecond would mean an absurd rate. The report is accepted, but the result
    // is held at the 80,000 that were probed.
    expect_near(bitrate_after(report), 80'000);
}

TEST_F(InitialBwe, VideoBeginsWithWhatIsKnown)
{
    constexpr int32_t none = 0;
    using last_call = ko_earlier_bitrates::video;
    // Read each row as inputs and the expected choice. A negative init counts by its size, so
    // -90,000 gives 90,000. A peer's report outweighs what came in, but without one the 70,000
    // received win over an estimate of 128,000.
    struct {
        const char* name;
        int32_t init, estimate, peer_rx, rx;
        initial_bwe_source source;
        ko_earlier_bitrates earlier;
        int32_t expected;
    } cases[] = {
        {"settings", -90'000, none, none, none, kBweSourceNone, {}, 90'000},
        {"settings within bounds", 5'000, none, none, none, kBweSourceNone, {}, 25'000},
        {"no more than was probed", 90'000, 800'000, 800'000, none, kBweSourcePeerReport, {}, 350'000},
        {"no less than probing allows", 90'000, 30'000, 30'000, none, kBweSourcePeerReport, {}, 60'000},
        {"without a report what came in", 90'000, 128'000, none, 70'000, kBweSourceRelay, {}, 70'000},
        {"with a report that doesn't count", 90'000, 128'000, 128'000, 70'000, kBweSourcePeerReport, {}, 128'000},
        {"last call, half",
         90'000,
         none,
         none,
         none,
         kBweSourceNone,
         {.last_call = last_call{120'000, 10'000}},
         60'000},
        {"last call, own side", 90'000, none, none, none, kBweSourceNone, {.last_call = last_call{0, 80'000}}, 40'000},
        {"what is measured is newer",
         90'000,
         128'000,
         128'000,
         none,
         kBweSourcePeerReport,
         {.last_call = last_call{60'000, 0}, .last_probing = pj_initial_bwe_result{50'000, 50'000, 50'000}},
         128'000},
        {"but for the way to the relay",
         90'000,
         128'000,
         none,
         none,
         kBweSourceRelay,
         {.last_probing = pj_initial_bwe_result{90'000, 100'000, 80'000}},
         80'000},
    };
    for (const auto& c : cases) {
        // A new client for each row, because the choice sticks to the estimator once it is made.
        client side(&network);
        // The multiplier turns the last call's 120,000 into 60,000. When the first value is 0 the
        // second is used: 80,000 becomes 40,000.
        side.configure({.his_enable = true, .his_bitrate_multiplier = 0.5, .his_use_recent_probing = true});
        // The floor for the row with 30,000, which is lifted to 60,000. It doesn't bind what comes
        // from the last call, as the 40,000 shows.
        side.bwe.params.min_bitrate = 60'000;
        side.bwe.tx_bitrate = static_cast<uint32_t>(c.estimate);
        side.bwe.peer_rx_bitrate = c.peer_rx;
        side.bwe.rx_bitrate = c.rx;
        side.bwe.source = c.source;
        ko_vid_rc_params video;
        video.init_bitrate = c.init;
        EXPECT_EQ(pj_initial_bwe_choose_bitrate(&side.bwe, video, c.earlier), c.expected) << c.name;
        // It stays with that, whatever comes later.
        side.bwe.tx_bitrate = 0;
        // The estimate and the earlier bitrates are gone by now, so the same answer can only come
        // from the choice that was kept.
        EXPECT_EQ(pj_initial_bwe_choose_bitrate(&side.bwe, video, {}), c.expected) << c.name;
    }
}

TEST(ProbePacket, KeepsToItsForm)
{
    const probe_packet packet = {
        .request =
            probe_request{.send_offset_us = 0x01020304, .bytes_before = 500, .index = 1, .count = 16, .round = 2},
        .report = probe_report{.duration_us = 0x0A0B0C0D, .bytes = 400, .last_index = 7, .count = 6},
    };
    uint8_t bytes[472];
    // A packet with a request fills the whole buffer that it is given, since its size is what
    // loads the way. One with a report alone takes just 20 bytes.
    ASSERT_EQ(write_probe_packet(packet, bytes), sizeof bytes);
    // Numbers go out with the high byte first: 500 is 0x01F4 and 400 is 0x0190. The request's
    // fields come before those of the report.
    const uint8_t expected[] = {0x80, 0xC7, 0, 7, 1,  2,  3,  4,  0, 0, 0x01, 0xF4, 1, 16, 2, 0,
                                0,    0,    0, 0, 10, 11, 12, 13, 0, 0, 0x01, 0x90, 7, 6,  3, 0};
    EXPECT_TRUE(std::ranges::equal(expected, std::span(bytes).first(sizeof expected)));

    ASSERT_EQ(write_probe_packet({.report = packet.report}, bytes), 20U);
    const uint8_t reply[] = {0x80, 0xC7, 0, 2, 10, 11, 12, 13, 0, 0, 0x01, 0x90, 7, 6, 3, 0, 0, 0, 0, 0};
    EXPECT_TRUE(std::ranges::equal(reply, std::span(bytes).first(sizeof reply)));

    probe_packet read;
    // The first 32 bytes are enough to read both parts, the filling behind them isn't looked at.
    // With one byte less the packet is refused, and so is a reply of 19.
    EXPECT_EQ(read_probe_packet({expected, 32}, &read), PJ_SUCCESS);
    EXPECT_EQ(read.report->duration_us, 0x0A0B0C0DU);
    EXPECT_NE(read_probe_packet({expected, 31}, &read), PJ_SUCCESS);
    EXPECT_NE(read_probe_packet({reply, 19}, &read), PJ_SUCCESS);
}

}  // namespace
