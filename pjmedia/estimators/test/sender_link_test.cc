/// The estimators of both sides together, on links that change.

#include <deque>
#include <vector>

#include <ko/params/bwe.h>
#include <pjmedia/bwe.h>
#include <pjmedia/receive_estimators.h>

#include "sender_side.h"

namespace {

/// A link with a queue of one second. Both sides estimate, and the sender sends what the target says.
class simulated_link {
public:
    // Video goes in packets of 1000 bytes and voice in packets of 200, so one packet occupies a
    // video link of 300,000 bps or a voice link of 60,000 bps for 26.7 ms.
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

    // Has to be set before run(), because send() divides by it. A change counts for packets sent
    // from then on; those already queued keep their arrival times.
    uint32_t capacity = 0;  ///< bps
    uint32_t lost_of_100 = 0;
    uint32_t used_of_100 = 100;  ///< of the target

    // The clock moves first, so that sending, arrivals and the report all see the time of the same
    // step. A step of 5 ms divides 1000, so now_ms_ meets every full second exactly and a report
    // goes out once per simulated second, also across several calls.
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
        // At a target of 128,000 bps a step earns 80 bytes: a voice packet of 200 leaves in the
        // third step, and the 40 bytes left over count towards the next.
        for (credit_ += target() / 8000.0 * used_of_100 / 100 * STEP.count(); credit_ >= packet_; credit_ -= packet_) {
            const uint32_t number = ++sent_;
            // 37 and 100 share no factor, so a hundred numbers in a row give each remainder once:
            // with 2 of 100, numbers 73 and 100 are lost, the same in every run. Lost packets use
            // up their number too, which leaves the gap in `seq`.
            if (queue_ms() > 1000 || number * 37 % 100 < lost_of_100) {
                lost_++;
                continue;
            }
            // A packet starts when the one before is through, or now if the link is idle. This
            // time never goes back, so on_their_way_ is sorted by arrival and receive() need only
            // look at its front.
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
        // The floor of 1 gives a loss of 0 for a second without packets, instead of 0 / 0.
        report.loss = static_cast<float>(lost_) / static_cast<float>(std::max(received_ + lost_, 1u));
        // Reports are a second apart, so the bits since the last one are already a rate: 30
        // packets of 1000 bytes make 240,000 bps.
        report.peer_video_rx_rate = report.peer_audio_rx_rate = received_ * packet_ * 8;
        report.peer_video_rx_time = report.last_rtcp_time = pj_now();
        // In microseconds: 60 ms for the path both ways plus the wait in the queue, so a queue of
        // 100 ms gives 160,000.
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

struct phase {
    uint32_t capacity;
    std::chrono::seconds time;  ///< within which the target has to fit
};

// All phases run on one link, so the queue and the estimates of one carry over into the next. The
// queue has to be short after 8 s, the target has to fit only at the end; a phase must therefore
// last longer than 8 s.
void follow(simulated_link& link, const std::vector<phase>& phases)
{
    for (const phase& p : phases) {
        link.capacity = p.capacity;
        link.run(8s);
        EXPECT_LT(link.queue_ms(), 300) << "at " << p.capacity;
        link.run(p.time - 8s);
        EXPECT_GT(link.target(), 0.8 * p.capacity);
        EXPECT_LT(link.target(), 1.2 * p.capacity);
    }
}

TEST(SenderLink, VideoFollowsTheLink)
{
    simulated_link link(RC_REPORT_VIDEO);
    follow(link, {{300'000, 20s}, {1'000'000, 30s}, {300'000, 20s}, {500'000, 20s}});
}

TEST(SenderLink, VoiceFollowsTheLink)
{
    simulated_link link(RC_REPORT_AUDIO);
    follow(link, {{60'000, 20s}, {140'000, 30s}, {30'000, 20s}, {60'000, 20s}});
}

TEST(SenderLink, AnEstimateThatIsBehindFindsTheLimit)
{
    simulated_link link(RC_REPORT_VIDEO);
    link.capacity = 600'000;
    // With 85 % used, the sender fills the link only once the target passes about 706,000 bps.
    link.used_of_100 = 85;
    int64_t longest_ms = 0;
    for (int second = 0; second < 60; second++) {
        link.run(1s);
        longest_ms = std::max(longest_ms, link.queue_ms());
    }
    EXPECT_LT(longest_ms, 300);
}

TEST(SenderLink, AFewLossesAtRandomLeaveTheRateAlone)
{
    simulated_link link(RC_REPORT_VIDEO);
    link.lost_of_100 = 2;
    follow(link, {{300'000, 30s}});
    link.lost_of_100 = 25;
    link.run(60s);
    EXPECT_LT(link.target(), 50'000);
}

}  // namespace
