/// When the packets of a pacer go out as probes.

#include "shaping/bitrate_prober.h"

#include <algorithm>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>

namespace {

constexpr char SENDER[] = "bitrate_prober";
constexpr size_t MIN_PACKET = 200;  ///< smaller ones tell nothing about a path
constexpr int64_t MAX_PAUSE_MS = 5000;
constexpr int64_t MAX_DELAY_MS = 3;  ///< by which a probe may be late

}  // namespace

void bitrate_prober::set_enabled(bool on)
{
    if (!on) {
        state_ = state::DISABLED;
        PJ_LOG(3, SENDER, "Bandwidth probing disabled");
    } else if (state_ == state::DISABLED) {
        state_ = state::INACTIVE;
        PJ_LOG(3, SENDER, "Bandwidth probing enabled, set to inactive");
    }
}

void bitrate_prober::create_probe_cluster(int32_t bits_per_second, int32_t packets)
{
    if (bits_per_second <= 0 || packets <= 0 || cluster_count_ == MAX_CLUSTERS) {
        pj_invalid_arg();
        return;
    }
    clusters_[cluster_count_++] = {.packets = packets, .bits_per_second = bits_per_second, .id = next_id_++};
    PJ_LOG(3, SENDER, "Probe cluster (bitrate:probes): (%d:%d) ", bits_per_second, packets);
    if (state_ != state::ACTIVE)
        state_ = state::INACTIVE;
}

void bitrate_prober::on_incoming_packet(size_t bytes)
{
    if (state_ == state::INACTIVE && cluster_count_ > 0 && bytes >= MIN_PACKET)
        state_ = state::ACTIVE;
}

void bitrate_prober::restart_clusters()
{
    last_sent_ms_ = -1;
    last_size_ = 0;
    state_ = state::INACTIVE;
    for (size_t left = std::exchange(cluster_count_, 0), i = 0; i < left; ++i)
        create_probe_cluster(clusters_[i].bits_per_second, clusters_[i].packets);
}

int64_t bitrate_prober::time_until_next_probe(int64_t now_ms)
{
    if (!is_probing())
        return -1;
    const int64_t pause = last_sent_ms_ < 0 ? 0 : now_ms - last_sent_ms_;
    if (pause > MAX_PAUSE_MS) {
        restart_clusters();
        return -1;
    }
    if (last_size_ == 0)
        return 0;
    const int64_t distance = static_cast<int64_t>(last_size_) * 8000 / clusters_[0].bits_per_second;
    if (distance > 0 && distance - pause >= -MAX_DELAY_MS)
        return std::max<int64_t>(distance - pause, 0);
    state_ = state::SUSPENDED;
    PJ_LOG(3, SENDER, "Delta too small or missed probing accurately, suspend");
    return 0;
}

void bitrate_prober::probe_sent(int64_t now_ms, size_t bytes)
{
    last_size_ = bytes;
    last_sent_ms_ = now_ms;
    if (cluster_count_ > 0 && ++clusters_[0].sent >= clusters_[0].packets) {
        std::shift_left(clusters_, clusters_ + cluster_count_, 1);
        --cluster_count_;
    }
    if (cluster_count_ == 0)
        state_ = state::SUSPENDED;
}
