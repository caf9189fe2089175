/// The estimators of what may be sent, with reports as the peer would send them.

#include <deque>
#include <functional>
#include <vector>

#include <gtest/gtest.h>
#include <pj/file.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/rc_rtcp_report.h>
#include <pjmedia/receive_estimators.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/sender_estimators.h>

#include "testing/test_clock.h"
#include "testing/test_pool.h"

namespace {

using namespace std::chrono_literals;

pj_timestamp current_time()
{
    pj_timestamp now;
    pj_get_timestamp(&now);
    return now;
}

/// A link and its estimator.
struct sender_side {
    explicit sender_side(rc_report_kind kind = RC_REPORT_VIDEO, uint32_t bitrate = 100'000)
    {
        report.kind = kind;
        report.segment_start = report.stat_start = current_time();
        report.is_one_to_one = true;
        voice_params.min_target_bitrate = 6000;
        if (kind == RC_REPORT_AUDIO)
            audio_sender_bwe_create(pool, &voice_params, bitrate, &bwe);
        else
            tfrc_sender_bwe_create(pool, &params, bitrate, &bwe);
    }

    /// The peer's next report, a second later.
    pj_status_t tell(int32_t rtt_ms, float loss = 0, sender_bwe_update_source source = UPDATE_BITRATE_FROM_RTCP_RR)
    {
        let_time_pass(1s);
        report.rr_seq++;
        report.loss = loss;
        report.last_rtcp_time = current_time();
        running_stat_add(&report.rtt, rtt_ms * 1000);
        return sender_bwe_update(bwe, &report, source);
    }
    uint32_t estimate() { return sender_bwe_get_sender_bitrate(bwe); }

    test_pool pool;
    ko_vid_rc_params params;
    ko_bwe_params::sender_bwe_settings voice_params;
    rc_rtcp_report report;
    sender_bwe* bwe = nullptr;
};

TEST(SenderBwe, ReportsChangeTheEstimateByTheRules)
{
    struct change {
        const char* what;
        std::function<void(sender_side&)> prepare;
        int32_t rtt_ms;
        float loss;
        uint32_t video;  ///< the estimate after the report
        uint32_t voice;
    };
    const auto nothing = [](sender_side&) {};
    const change changes[] = {
        {"a clean link, the peer's estimate isn't known", nothing, 50, 0, 106'049, 106'049},
        {"and when it is", [](sender_side& side) { sender_bwe_set_remote_bitrate(side.bwe, 300'000); }, 50, 0, 111'100,
         111'100},
        {"some losses", nothing, 50, 0.05f, 100'000, 100'000},
        {"many losses", nothing, 50, 0.2f, 90'000, 90'000},
        {"a long queue", nothing, 400, 0.04f, 95'000, 66'999},
        {"all is lost", nothing, 50, 1, 50'000, 50'000},
        {"the peer receives more than that",
         [](sender_side& side) {
             side.params.use_sbwe_ramp_down_target_lower = true;
             side.report.peer_video_rx_rate = side.report.peer_audio_rx_rate = 100'000;
             side.report.peer_video_rx_time = current_time();
         },
         50, 1, 80'000, 80'000},
    };
    for (const change& c : changes) {
        for (const rc_report_kind kind : {RC_REPORT_VIDEO, RC_REPORT_AUDIO}) {
            sender_side side(kind);
            // The first reports raise nothing, because round-trip times are new.
            side.tell(50);
            side.tell(100);
            sender_bwe_clamp_bitrate(side.bwe, 100'000, 100'000);
            c.prepare(side);
            EXPECT_EQ(side.tell(c.rtt_ms, c.loss), PJ_SUCCESS);
            EXPECT_EQ(side.estimate(), kind == RC_REPORT_VIDEO ? c.video : c.voice) << c.what << ", kind " << kind;
        }
    }
}

// ---- on a link ----

/// A link with a queue of one second. Both sides estimate, and the sender sends what the target says.
class simulated_link {
public:
    explicit simulated_link(rc_report_kind kind) : side_(kind, 128'000), packet_(kind == RC_REPORT_VIDEO ? 1000 : 200)
    {
        ko_bwe_params params;
        params.bwe_impl = 2;
        params.webrtc.bwe_mode = 2;
        receiver_ = webrtc_bwe_create(side_.pool, 96'000, params);
        stream_ = bwe_attach_stream(receiver_, 90'000, kind == RC_REPORT_AUDIO);
        bwe_stream_configure_bitrates(stream_, 6000, 5'000'000);
    }
    ~simulated_link() { bwe_destroy(receiver_); }

    uint32_t capacity = 0;  ///< bps
    uint32_t lost_of_100 = 0;

    void run(std::chrono::seconds time)
    {
        for (auto passed = 0ms; passed < time; passed += STEP) {
            let_time_pass(STEP);
            now_ms_ += STEP.count();
            send();
            receive();
            if (now_ms_ % 1000 == 0)
                report();
        }
    }
    uint32_t target() { return sender_bwe_get_target_bitrate(side_.bwe); }
    int64_t queue_ms() const { return std::max<int64_t>(static_cast<int64_t>(free_ms_) - now_ms_, 0); }

private:
    static constexpr auto STEP = 5ms;
    static constexpr int64_t PATH_MS = 30;

    void send()
    {
        for (credit_ += target() / 8000.0 * STEP.count(); credit_ >= packet_; credit_ -= packet_) {
            const uint32_t number = ++sent_;
            if (queue_ms() > 1000 || number * 37 % 100 < lost_of_100) {
                lost_++;
                continue;
            }
            free_ms_ = std::max(free_ms_, static_cast<double>(now_ms_)) + packet_ * 8000.0 / capacity;
            on_their_way_.push_back({.ssrc = 1,
                                     .seq = static_cast<uint16_t>(number),
                                     .size = packet_,
                                     .send_time_ms = now_ms_,
                                     .arrival_time_ms = static_cast<int64_t>(free_ms_) + PATH_MS});
        }
    }

    void receive()
    {
        while (!on_their_way_.empty() && on_their_way_.front().arrival_time_ms <= now_ms_) {
            bwe_stream_incoming_packet(stream_, &on_their_way_.front());
            bwe_process(receiver_);
            received_++;
            on_their_way_.pop_front();
        }
    }

    void report()
    {
        rc_rtcp_report& report = side_.report;
        report.rr_seq += received_;
        report.loss = static_cast<float>(lost_) / static_cast<float>(std::max(received_ + lost_, 1u));
        report.peer_video_rx_rate = report.peer_audio_rx_rate = received_ * packet_ * 8;
        report.peer_video_rx_time = report.last_rtcp_time = current_time();
        running_stat_add(&report.rtt, static_cast<int32_t>(2 * PATH_MS + queue_ms()) * 1000);
        received_ = lost_ = 0;
        sender_bwe_set_remote_bitrate(side_.bwe, bwe_get_estimate(receiver_));
        sender_bwe_update(side_.bwe, &report, UPDATE_BITRATE_FROM_RTCP_RR);
    }

    sender_side side_;
    uint32_t packet_;  ///< bytes
    rbwe* receiver_ = nullptr;
    rbwe_stream* stream_ = nullptr;
    int64_t now_ms_ = 0;
    double free_ms_ = 0;  ///< when the link is free for the next packet
    double credit_ = 0;   ///< bytes
    std::deque<rbwe_packet_info> on_their_way_;
    uint32_t sent_ = 0;
    uint32_t received_ = 0, lost_ = 0;  ///< since the last report
};

TEST(SenderBwe, TheTargetFollowsTheLink)
{
    simulated_link link(RC_REPORT_VIDEO);
    const auto expect_target = [&](double capacity) {
        EXPECT_GT(link.target(), 0.8 * capacity);
        EXPECT_LT(link.target(), 1.2 * capacity);
    };
    link.capacity = 300'000;
    link.run(20s);
    expect_target(300'000);
    link.capacity = 1'000'000;
    link.run(40s);
    expect_target(1'000'000);
    link.capacity = 300'000;
    link.run(8s);
    EXPECT_LT(link.queue_ms(), 300);
    link.run(10s);
    expect_target(300'000);
}

}  // namespace
