/// The order and the time in which packets leave.

#include "shaping/paced_sender.h"

#include <algorithm>
#include <numeric>
#include <tuple>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/utils/real_time_clock.h>

namespace {

constexpr char SENDER[] = "paced_sender";
constexpr int64_t STEP_MS = 5;
constexpr int64_t MAX_STEP_MS = 30;        ///< that counts for the budget
constexpr int64_t BUDGET_WINDOW_MS = 500;  ///< a debt is never greater than this time brings in
constexpr int64_t MAX_QUEUE_MS = 2000;
constexpr float PACE = 2.5f;  ///< times the estimate

int64_t now_ms()
{
    return real_time_clock_instance()->milliseconds();
}

bool goes_later(const paced_packet& a, const paced_packet& b)
{
    return std::tuple(a.priority, !a.is_retransmission, a.capture_ms, a.order) >
           std::tuple(b.priority, !b.is_retransmission, b.capture_ms, b.order);
}

}  // namespace

// ---- the budget ----

int64_t pacer_interval_budget::most_debt() const
{
    return -BUDGET_WINDOW_MS * kbps_ / 8;
}

void pacer_interval_budget::set_target_rate(int64_t kbps)
{
    kbps_ = kbps;
    bytes_ = std::max(bytes_, most_debt());
}

void pacer_interval_budget::increase(int64_t msec)
{
    bytes_ = kbps_ * msec / 8 + std::min<int64_t>(bytes_, 0);
}

void pacer_interval_budget::use(size_t bytes)
{
    bytes_ = std::max(bytes_ - static_cast<int64_t>(bytes), most_debt());
}

// ---- the pacer ----

paced_sender::paced_sender(const pacer_packet_sender& sender)
    : sender_(sender), last_update_us_(real_time_clock_instance()->microseconds())
{
}

void paced_sender::set_estimated_bitrate(uint32_t bitrate)
{
    if (bitrate == 0)
        PJ_LOG(1, SENDER, "PacedSender is not designed to handle 0 bitrate.");
    pacing_kbps_ = static_cast<uint32_t>(static_cast<float>(bitrate / 1000) * PACE);
}

bool paced_sender::insert_packet(paced_packet packet)
{
    prober_.on_incoming_packet(packet.size);
    packet.order = inserted_++;
    packet.queued_ms = now_ms();
    if (packet.capture_ms < 0)
        packet.capture_ms = packet.queued_ms;
    const auto is_same = [&](const paced_packet& other) {
        return other.ssrc == packet.ssrc && other.seq == packet.seq;
    };
    if (count_ == PACER_MAX_PACKETS || std::any_of(packets_, packets_ + count_, is_same))
        return false;
    push(packet);
    return true;
}

void paced_sender::push(const paced_packet& packet)
{
    packets_[count_++] = packet;
    std::push_heap(packets_, packets_ + count_, goes_later);
}

void paced_sender::remove_packet(uint32_t ssrc, uint16_t seq)
{
    paced_packet* end = packets_ + count_;
    paced_packet* packet =
        std::find_if(packets_, end, [=](const paced_packet& each) { return each.ssrc == ssrc && each.seq == seq; });
    if (packet == end)
        return;
    charge(*packet);
    *packet = packets_[--count_];
    std::make_heap(packets_, packets_ + count_, goes_later);
}

void paced_sender::clear()
{
    count_ = 0;
    budget_ = {};
}

int64_t paced_sender::time_until_next_process()
{
    if (const int64_t probe = prober_.time_until_next_probe(now_ms()); probe >= 0)
        return probe;
    const int64_t elapsed_us = real_time_clock_instance()->microseconds() - last_update_us_;
    return std::max<int64_t>(STEP_MS - (elapsed_us + 500) / 1000, 0);
}

void paced_sender::refill()
{
    const int64_t now_us = real_time_clock_instance()->microseconds();
    const int64_t elapsed_ms = (now_us - last_update_us_ + 500) / 1000;
    last_update_us_ = now_us;
    if (elapsed_ms <= 0)
        return;
    int64_t kbps = pacing_kbps_;
    if (count_ > 0) {
        const int64_t time_left = std::max<int64_t>(MAX_QUEUE_MS - average_queue_time_ms(), 1);
        kbps = std::max(kbps, queued_bytes() * 8 / time_left);
    }
    budget_.set_target_rate(kbps);
    budget_.increase(std::min(elapsed_ms, MAX_STEP_MS));
}

bool paced_sender::may_send(const paced_packet& packet, int32_t cluster_id) const
{
    return packet.priority == 0 || cluster_id >= 0 || !budget_.is_used_up();
}

void paced_sender::charge(const paced_packet& packet)
{
    if (packet.priority != 0)
        budget_.use(packet.size);
}

size_t paced_sender::send_queued(int32_t cluster_id, size_t probe_size)
{
    size_t sent = 0;
    while (count_ > 0 && may_send(packets_[0], cluster_id)) {
        std::pop_heap(packets_, packets_ + count_, goes_later);
        const paced_packet packet = packets_[--count_];
        if (!sender_.send_packet(sender_.user_data, packet, cluster_id)) {
            if (count_ < PACER_MAX_PACKETS)  // others may have come meanwhile
                push(packet);
            break;
        }
        charge(packet);
        sent += packet.size;
        if (cluster_id >= 0 && sent > probe_size)
            break;
    }
    return sent;
}

void paced_sender::process()
{
    refill();
    if (!prober_.is_probing()) {
        send_queued(-1, 0);
        return;
    }
    const int32_t cluster_id = prober_.current_cluster_id();
    const size_t size = prober_.min_probe_size();
    size_t sent = send_queued(cluster_id, size);
    if (count_ == 0 && sent < size) {
        const size_t padding = sender_.send_padding(sender_.user_data, size - sent, cluster_id);
        budget_.use(padding);
        sent += padding;
    }
    if (sent > 0)
        prober_.probe_sent(now_ms(), sent);
}

void paced_sender::set_probing_enabled(bool on)
{
    if (inserted_ > 0)
        pj_invalid_arg();
    else
        prober_.set_enabled(on);
}

void paced_sender::create_probe_cluster(int32_t bits_per_second, int32_t packets)
{
    prober_.create_probe_cluster(bits_per_second, packets);
}

// ---- the queue ----

int64_t paced_sender::queued_bytes() const
{
    return std::accumulate(packets_, packets_ + count_, int64_t{0}, [](int64_t sum, const paced_packet& packet) {
        return sum + static_cast<int64_t>(packet.size);
    });
}

int64_t paced_sender::oldest_packet_age_ms() const
{
    const auto is_older = [](const paced_packet& a, const paced_packet& b) { return a.queued_ms < b.queued_ms; };
    return count_ > 0 ? now_ms() - std::min_element(packets_, packets_ + count_, is_older)->queued_ms : 0;
}

int64_t paced_sender::average_queue_time_ms() const
{
    if (count_ == 0)
        return 0;
    const int64_t now = now_ms();
    const int64_t sum =
        std::accumulate(packets_, packets_ + count_, int64_t{0},
                        [=](int64_t total, const paced_packet& packet) { return total + now - packet.queued_ms; });
    return sum / static_cast<int64_t>(count_);
}

int64_t paced_sender::expected_queue_time_ms() const
{
    return pacing_kbps_ > 0 ? queued_bytes() * 8 / pacing_kbps_ : 0;
}
