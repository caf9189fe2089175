/// The quick rise of the bitrate at the beginning of a call, between two sides.

#include <pjmedia/fast_ramp.h>

#include <deque>

#include <gtest/gtest.h>
#include <ko/params/fast_ramp.h>
#include <pj/big_endian.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/event.h>
#include <pjmedia/rtp_extenders.h>

#include "testing/test_clock.h"
#include "testing/test_pool.h"

namespace {

using namespace std::chrono_literals;

// Plays a call between two fast-ramp controllers over a simulated link and checks how far each one
// climbs and when it stops. In every tick of 20 ms both sides send a packet whose header extension
// carries what their controller has to say, and packets that are due go to the other side's
// controller. The controllers publish steps and stops as events, which each side collects from its
// own controller. The event manager has to exist before a side is built and outlive it, so it
// belongs to the fixture while sides are locals of a test body.
constexpr uint32_t SSRC = 7;
constexpr uint32_t PACKET = 1000;

/// A packet on its way; of its header only the extension.
struct packet {
    uint16_t seq = 0;
    int64_t arrival_ms = 0;
    uint8_t extension[8] = {};
    // Stays 0 when the extender has nothing to send; receive() then doesn't try to read an
    // extension.
    size_t size = 0;
};

// Gives its own address to the event manager, so a side must stay where it was built and not be
// copied.
class side {
public:
    side(pj_pool_t* pool, const ko_fast_ramp_params& params)
    {
        EXPECT_EQ(fast_ramp_controller_create(pool, &params, &controller), PJ_SUCCESS);
        fast_ramp_extender_create(pool, true, &extender_);
        fast_ramp_controller_set_ssrc(controller, SSRC);
        pjmedia_event_subscribe(nullptr, on_event, this, controller);
    }
    ~side()
    {
        // Must come before the controller is destroyed, and with the arguments of the
        // subscription, or the manager keeps a pointer to a dead side.
        pjmedia_event_unsubscribe(nullptr, on_event, this, controller);
        fast_ramp_controller_destroy(controller);
    }

    packet send(int64_t arrival_ms)
    {
        packet sent = {.seq = ++seq_, .arrival_ms = arrival_ms};
        size_t length = 0;
        fast_ramp_controller_build_ext(controller, extender_);
        fast_ramp_controller_fill_ext(controller, extender_);
        if (extender_->op->get_len(extender_, &length) == PJ_SUCCESS) {
            sent.extension[0] = 'F';
            sent.extension[1] = 'R';
            // The length counts 32-bit words after these first four bytes: 1 means four bytes of
            // content, eight in all, which is just what the array holds.
            write_be16(sent.extension + 2, 1);
            extender_->op->build(extender_, nullptr, sent.extension + 4, length, 0);
            sent.size = sizeof(sent.extension);
        }
        return sent;
    }

    void receive(packet& came)
    {
        pjmedia_rtp_ext_info info;
        info.accept_fast_ramp = true;
        if (came.size > 0) {
            byte_cursor cursor(came.extension, came.size);
            EXPECT_EQ(pjmedia_rtp_ext_read_header(&cursor, &info), PJ_SUCCESS);
        }
        // Runs for packets without an extension too, so that the controller sees the sequence
        // number of each packet that arrives.
        fast_ramp_controller_on_rx_ext(controller, {.ssrc = SSRC, .seq = came.seq, .size = PACKET}, info);
    }

    ko_fast_ramp_controller* controller = nullptr;
    int steps = 0;
    uint64_t stop_bitrate = 0;

private:
    static pj_status_t on_event(const pjmedia_event* event, void* user_data)
    {
        auto* self = static_cast<side*>(user_data);
        // Whatever isn't a step is read as a stop, so another type of event from the controller
        // would need a branch of its own here.
        if (event->type == PJMEDIA_EVENT_FAST_RAMP_STEP)
            self->steps++;
        else
            self->stop_bitrate = pjmedia_event_get_data<PJMEDIA_EVENT_FAST_RAMP_STOP>(event);
        return PJ_SUCCESS;
    }
    pjmedia_rtp_extender* extender_ = nullptr;
    uint16_t seq_ = 0;
};

class FastRamp : public testing::Test {
protected:
    FastRamp()
    {
        rtp_ext_register_fast_ramp();
        pjmedia_event_mgr_create(pool_, 0, nullptr);
        params_.enable_fr_basic = true;
    }
    ~FastRamp() override { pjmedia_event_mgr_destroy(nullptr); }

    /// Both send 50 packets a second. Those to b take `delay_ms`, and each `lost`th of them is lost.
    void run(side& a, side& b, std::chrono::milliseconds time, int64_t delay_ms, uint32_t lost = UINT16_MAX)
    {
        for (auto passed = 0ms; passed < time; passed += 20ms) {
            // The test clock and now_ms_ must move by the same amount, since arrivals are reckoned
            // by now_ms_. It and the queues outlive a run, so the next one takes up the packets
            // still on their way.
            let_time_pass(20ms);
            now_ms_ += 20;
            to_a_.push_back(b.send(now_ms_ + 30));
            const packet sent = a.send(now_ms_ + delay_ms);
            // Numbers begin at 1. With `lost` at 20, packets 20, 40 and so on vanish, 7 of the 150
            // in three seconds; the default is beyond the 400 packets of the longest test here.
            if (sent.seq % lost != 0)
                to_b_.push_back(sent);
            // Delivery follows sending, so what a packet brings can change only what its receiver
            // sends from the next tick on.
            deliver(to_a_, a);
            deliver(to_b_, b);
        }
    }

    test_pool pool_;
    ko_fast_ramp_params params_;

private:
    // Looks only at the front, so packets never overtake each other. One sent at 20 ms with a
    // delay of 30 is due at 50 and handed over in the tick at 60.
    void deliver(std::deque<packet>& packets, side& to)
    {
        for (; !packets.empty() && packets.front().arrival_ms <= now_ms_; packets.pop_front())
            to.receive(packets.front());
    }
    int64_t now_ms_ = 0;
    std::deque<packet> to_a_, to_b_;
};

TEST_F(FastRamp, BothSidesStepUpWhileTheLinkIsClean)
{
    side a(pool_, params_), b(pool_, params_);
    run(a, b, 3s, 30);
    EXPECT_GE(a.steps, 5);
    EXPECT_GE(b.steps, 5);
    int32_t rtt_ms = 0;
    EXPECT_EQ(fast_ramp_controller_get_rtt(a.controller, &rtt_ms), PJ_SUCCESS);
    EXPECT_NEAR(rtt_ms, 60, 32);  // in steps of 16 ms, and packets wait for their turn

    // Now packets to b take longer and longer: a queue builds up.
    const int steps_before = a.steps;
    // The delay goes from 30 to 400 ms in one jump, while the way back to a still takes 30.
    run(a, b, 2s, 400);
    EXPECT_LE(a.steps, steps_before + 1);
    EXPECT_TRUE(fast_ramp_controller_is_stopped(b.controller, FAST_RAMP_INCOMING | FAST_RAMP_OUTGOING));
}

TEST_F(FastRamp, LossesEndTheRampOfWhoeverSendsThem)
{
    side a(pool_, params_), b(pool_, params_);
    run(a, b, 3s, 30, 20);
    // b sees the gaps in what a sends and ends its incoming direction; its own packets all arrive,
    // so its outgoing one goes on.
    EXPECT_TRUE(fast_ramp_controller_is_stopped(b.controller, FAST_RAMP_INCOMING));
    EXPECT_FALSE(fast_ramp_controller_is_stopped(b.controller, FAST_RAMP_OUTGOING));
    EXPECT_GT(b.steps, a.steps);
}

TEST_F(FastRamp, BeginsOnceMoreWhenEarlierCallsSentMore)
{
    side a(pool_, params_), b(pool_, params_);
    fast_ramp_controller_stop(a.controller, FAST_RAMP_INCOMING | FAST_RAMP_OUTGOING);
    fast_ramp_controller_stop(b.controller, FAST_RAMP_INCOMING | FAST_RAMP_OUTGOING);
    run(a, b, 5s, 30);
    EXPECT_EQ(a.steps, 0);
    // Refused while the second rate is above the first; with 300,000 against 1,000,000 the same
    // call is accepted.
    EXPECT_EQ(ko_fast_ramp_controller_hbwe_restart(a.controller, 1'000'000, 1'200'000), PJ_EIGNORED);
    EXPECT_EQ(ko_fast_ramp_controller_hbwe_restart(a.controller, 1'000'000, 300'000), PJ_SUCCESS);
    run(a, b, 1s, 30);  // the peer comes to that a little later
    EXPECT_EQ(ko_fast_ramp_controller_hbwe_restart(b.controller, 1'000'000, 300'000), PJ_SUCCESS);
    run(a, b, 2s, 30);
    EXPECT_GE(a.steps, 3);
    EXPECT_GE(b.steps, 3);
}

}  // namespace
