/// The allocation of pictures in a group call.

#include "video_allocation.h"

#include <algorithm>
#include <tuple>

#include <pj/log.h>
#include <pj/status.h>

namespace {

constexpr char SENDER[] = "ko_trov_sfu_bitrate_controller";
constexpr size_t NONE = SIZE_MAX;

/// Rates are in kbit/s.
struct sender {
    uint16_t pid = KO_NO_PID;
    uint32_t available = 0;  ///< what is left of the uplink
    uint32_t streams = 0;
    bool is_excluded = false;  ///< sends nothing, or has been served
    bool is_speaking = false;  ///< and that is known
};

struct receiver {
    uint16_t pid = KO_NO_PID;
    uint32_t available = 0;        ///< what is left of the downlink
    uint32_t to_get = 0;           ///< senders whose pictures are still to come
    uint32_t speakers_to_get = 0;  ///< those among them who speak
    uint64_t served_by = 0;        ///< a bit for each sender
    bool had_hq = false;           ///< got the better one of the own streams so far

    uint32_t share() const { return available / to_get; }
    bool has(size_t sender) const { return served_by >> sender & 1; }
};
static_assert(KO_MAX_TROV_PEERS <= 64);

uint32_t saturated_minus(uint32_t from, uint32_t value)
{
    return from > value ? from - value : 0;
}

/// In kbit/s. One that is set is never 0.
uint32_t to_threshold(uint32_t bitrate)
{
    return bitrate == 0 ? 0 : std::max(bitrate / 1000, 1U);
}

uint32_t percent_used(uint32_t before, uint32_t after)
{
    return before == 0 ? 0 : static_cast<uint32_t>(uint64_t{before - after} * 100 / before);
}

class video_allocator {
public:
    video_allocator(const sfu_allocation_input& input, sfu_allocation* out);
    pj_status_t run();

private:
    void build_senders();
    void build_receivers();
    void build_receiver(size_t index, uint32_t senders, uint32_t speakers);
    bool puts_speakers_first() const;

    size_t find_only_sharer() const;
    pj_status_t serve_screen(size_t sharer);

    size_t pick_receiver() const;
    size_t pick_sender(size_t receiver, uint32_t* kbps) const;
    uint32_t take_from_uplink(size_t index, uint32_t kbps);
    pj_status_t serve(size_t index, uint32_t kbps);
    bool lacks_downlink_for(receiver& to, const sender& from);
    bool should_promote(const sender& from, const receiver& to, uint32_t kbps);
    void mark_served(size_t sender, receiver& to);
    /// What a stream costs: a very slow one as much as a slow one, when there is so much.
    uint32_t cost_of(uint32_t kbps, uint32_t available) const
    {
        return kbps < min_stream_ && available >= min_stream_ ? min_stream_ : kbps;
    }
    pj_status_t add_own_subscriber(uint16_t pid, uint32_t kbps);
    bool is_self(size_t index) const { return senders_[index].pid == input_.participants.self_pid; }

    const sfu_allocation_input& input_;
    const sfu_allocation_params::video_allocation_settings& params_;
    const uint32_t threshold_;  ///< kbit/s that a stream must have; 0: any will do
    const uint32_t min_stream_;
    const size_t count_;
    sfu_allocation* out_;
    bool speakers_first_ = false;
    bool has_limited_receiver_ = false;
    sender senders_[KO_MAX_TROV_PEERS];
    receiver receivers_[KO_MAX_TROV_PEERS];
};

// ---- the tables ----

video_allocator::video_allocator(const sfu_allocation_input& input, sfu_allocation* out)
    : input_(input),
      params_(input.params.video_bwa_params),
      threshold_(to_threshold(params_.video_disabling_params.bwa_bandwidth_threshold_for_video_disabling)),
      min_stream_((input.min_stream_reserve != 0 && !input.params.use_server_bwa ? input.min_stream_reserve
                                                                                 : params_.bwa_min_vid_stream_bitrate) /
                  1000),
      count_(input.participants.count),
      out_(out)
{
    *out_ = {};
    out_->result.stream_count = params_.simulcast_enabled && input.is_simulcast_allowed ? 2 : 1;
    build_senders();
    build_receivers();
    speakers_first_ = puts_speakers_first();
}

void video_allocator::build_senders()
{
    out_->videos.count = count_;
    for (size_t i = 0; i < count_; i++) {
        const sfu_participant& from = input_.participants.list[i];
        const uint32_t available = saturated_minus(from.uplink_kbps, input_.audio.list[i].uplink_kbps);
        const bool is_low = available < threshold_;
        const bool is_disabled = is_low && params_.video_disabling_params.enable_uplink_video_disabling;
        senders_[i] = {.pid = from.pid,
                       .available = available,
                       .is_excluded = from.is_video_paused || is_disabled,
                       .is_speaking = from.has_speaker_detection && from.is_speaking};
        out_->low_uplinks |= uint64_t{is_low} << i;
        out_->videos.list[i] = {from.pid, 0};
    }
}

void video_allocator::build_receivers()
{
    const std::span senders(senders_, count_);
    const auto sending = std::ranges::count(senders, false, &sender::is_excluded);
    const auto speaking =
        std::ranges::count_if(senders, [](const sender& from) { return !from.is_excluded && from.is_speaking; });
    for (size_t i = 0; i < count_; i++)
        build_receiver(i, static_cast<uint32_t>(sending), static_cast<uint32_t>(speaking));
}

void video_allocator::build_receiver(size_t index, uint32_t senders, uint32_t speakers)
{
    const sfu_participant& participant = input_.participants.list[index];
    const sender& self = senders_[index];
    receiver& to = receivers_[index];
    to.pid = participant.pid;
    to.to_get = self.is_excluded ? senders : senders - 1;
    // Those who send and are silent come last, whoever speaks.
    to.speakers_to_get = self.is_excluded ? speakers : self.is_speaking ? speakers - 1 : 0;
    if (to.to_get > 0)
        to.available = saturated_minus(participant.downlink_kbps, input_.audio.list[index].downlink_kbps);
    if (const int32_t hq = input_.previous ? find_hq_stream(*input_.previous) : -1; hq >= 0)
        to.had_hq = has_subscriber(input_.previous->streams[hq], to.pid);

    if (threshold_ == 0)
        return;
    const uint32_t bearable = to.available / threshold_;
    if (bearable >= to.to_get)
        return;
    out_->low_downlinks |= uint64_t{1} << index;
    if (params_.video_disabling_params.enable_downlink_video_disabling) {
        has_limited_receiver_ = true;
        to.to_get = bearable;
        to.speakers_to_get = std::min(to.speakers_to_get, bearable);
    }
}

bool video_allocator::puts_speakers_first() const
{
    constexpr int32_t speak_first = 1;
    return params_.video_bwa_scheme == speak_first && has_limited_receiver_ &&
           std::ranges::all_of(input_.participants.get(), &sfu_participant::has_speaker_detection);
}

// ---- a shared screen comes before all cameras ----

size_t video_allocator::find_only_sharer() const
{
    const std::span all = input_.participants.get();
    const auto sharers = std::ranges::count(all, true, &sfu_participant::shares_screen);
    if (sharers > 1)
        PJ_LOG(2, SENDER, "Multiple screen sharing users. Disable bwa for ss");
    if (sharers != 1)
        return NONE;
    return static_cast<size_t>(std::ranges::find(all, true, &sfu_participant::shares_screen) - all.begin());
}

/// Everybody gets the screen at a rate that leaves him room for the cameras. Receivers of about the same rate share a
/// stream.
pj_status_t video_allocator::serve_screen(size_t sharer)
{
    struct limit {
        uint32_t kbps;
        size_t receiver;
    };
    const auto& priority = params_.video_prioritization_params;
    const uint32_t least = priority.min_target_bitrate_prioritized_user / 1000;
    limit limits[KO_MAX_TROV_PEERS];
    size_t limit_count = 0;
    for (size_t i = 0; i < count_; i++) {
        if (i == sharer)
            continue;
        const uint32_t downlink = input_.participants.list[i].downlink_kbps;
        const uint32_t for_cameras = saturated_minus(receivers_[i].to_get, 1) * min_stream_;
        const auto most = static_cast<uint32_t>(static_cast<float>(downlink) * priority.max_percentage);
        limits[limit_count++] = {std::min(saturated_minus(downlink, for_cameras), most), i};
    }
    std::ranges::sort(limits, limits + limit_count, {}, [](const limit& a) { return std::pair(a.kbps, a.receiver); });

    sender& from = senders_[sharer];
    uint32_t level = 0;
    for (const limit& next : std::span(limits, limit_count)) {
        const uint32_t possible = std::max(std::min(from.available, next.kbps), least);
        const auto next_level = static_cast<float>(level) * params_.min_partition_ratio_to_promote;
        if (level == 0 || (static_cast<float>(possible) >= next_level &&
                           from.streams < static_cast<uint32_t>(out_->result.stream_count))) {
            level = possible;
            from.available = saturated_minus(from.available, level);
            from.streams++;
            out_->videos.list[sharer].kbps += level;
        }
        receiver& to = receivers_[next.receiver];
        if (is_self(sharer))
            if (const pj_status_t status = add_own_subscriber(to.pid, level))
                return status;
        to.available = saturated_minus(to.available, level);
        mark_served(sharer, to);
    }
    from.is_excluded = true;
    return PJ_SUCCESS;
}

// ---- the cameras ----

/// Whoever has the least for each of his senders comes first.
size_t video_allocator::pick_receiver() const
{
    size_t best = NONE;
    const auto rank = [this](const receiver& to) {
        return std::tuple(speakers_first_ && to.speakers_to_get == 0, to.share(), to.pid);
    };
    for (size_t i = 0; i < count_; i++) {
        if (receivers_[i].to_get != 0 && (best == NONE || rank(receivers_[i]) < rank(receivers_[best])))
            best = i;
    }
    return best;
}

/// The one who can send least to the receiver comes first. `kbps` is what he can.
size_t video_allocator::pick_sender(size_t receiver, uint32_t* kbps) const
{
    const auto& to = receivers_[receiver];
    const uint32_t share = to.share();
    size_t best = NONE;
    std::tuple<bool, uint32_t, uint32_t, uint16_t> best_rank;
    for (size_t i = 0; i < count_; i++) {
        const sender& from = senders_[i];
        if (from.is_excluded)
            continue;
        const uint32_t possible = i == receiver || to.has(i) ? from.available : std::min(from.available, share);
        const std::tuple rank(speakers_first_ && !from.is_speaking, possible, from.available, from.pid);
        if (best != NONE && rank >= best_rank)
            continue;
        best = i;
        best_rank = rank;
        *kbps = possible;
    }
    return best;
}

/// Gives the rate at which the stream goes out.
uint32_t video_allocator::take_from_uplink(size_t index, uint32_t kbps)
{
    sender& from = senders_[index];
    if (++from.streams == 2)
        kbps = saturated_minus(kbps, params_.hq_bitrate_reserve / 1000);
    out_->videos.list[index].kbps += kbps;
    from.available -= cost_of(kbps, from.available);
    return kbps;
}

/// A stream of the sender goes to everybody who hasn't one yet, but for those who can have a better one.
pj_status_t video_allocator::serve(size_t index, uint32_t kbps)
{
    sender& from = senders_[index];
    kbps = take_from_uplink(index, kbps);
    for (size_t i = 0; i < count_; i++) {
        receiver& to = receivers_[i];
        if (i == index || to.to_get == 0 || to.has(index) || lacks_downlink_for(to, from))
            continue;
        if (should_promote(from, to, kbps)) {
            from.is_excluded = false;
            continue;
        }
        to.available = saturated_minus(to.available, cost_of(kbps, to.available));
        mark_served(index, to);
        if (is_self(index))
            if (const pj_status_t status = add_own_subscriber(to.pid, kbps))
                return status;
    }
    return PJ_SUCCESS;
}

bool video_allocator::lacks_downlink_for(receiver& to, const sender& from)
{
    if (!params_.video_disabling_params.enable_downlink_video_disabling || to.share() >= threshold_)
        return false;
    PJ_LOG(4, SENDER, "%s: Receiver %u downlink bandwidth of %u is too low to receive video from sender %u",
           "ko_allocate_vid_encode_bitrate_internal", to.pid, to.available, from.pid);
    to.to_get--;
    if (from.is_speaking)
        to.speakers_to_get = saturated_minus(to.speakers_to_get, 1);
    return true;
}

void video_allocator::mark_served(size_t sender, receiver& to)
{
    to.to_get = saturated_minus(to.to_get, 1);
    if (senders_[sender].is_speaking)
        to.speakers_to_get = saturated_minus(to.speakers_to_get, 1);
    to.served_by |= uint64_t{1} << sender;
}

/// Whether a second, better stream is worth it for this receiver. `kbps` is what the first one has.
bool video_allocator::should_promote(const sender& from, const receiver& to, uint32_t kbps)
{
    if (from.streams >= BWA_MAX_STREAMS || !input_.is_simulcast_allowed)
        return false;

    // Who has it keeps it more easily than others get it. Of other senders that isn't known.
    struct {
        float ratio;
        uint32_t bandwidth;
        uint32_t highest_lq;
    } const to_get{params_.min_partition_ratio_to_promote, params_.min_bandwidth_hq_stream_to_promote,
                   params_.max_lq_to_create_hq_stream},
        to_keep{params_.min_partition_ratio_to_stay, params_.min_bandwidth_hq_stream_to_stay,
                params_.max_lq_to_keep_hq_stream},
        between{(to_get.ratio + to_keep.ratio) * 0.5f, (to_get.bandwidth + to_keep.bandwidth) / 2,
                (to_get.highest_lq + to_keep.highest_lq) / 2};
    const bool is_own = from.pid == input_.participants.self_pid;
    const auto& limits = !is_own ? between : to.had_hq ? to_keep : to_get;

    const uint32_t uplink = saturated_minus(from.available * 1000, params_.hq_bitrate_reserve);
    const uint32_t downlink = saturated_minus(to.share() * 1000, params_.hq_bitrate_reserve);
    const float least = static_cast<float>(kbps * 1000) * limits.ratio;
    uint32_t obstacles = 0;
    if (uplink < limits.bandwidth || least >= static_cast<float>(uplink))
        obstacles |= SFU_UPLINK_TOO_LOW;
    if (downlink < limits.bandwidth || least >= static_cast<float>(downlink))
        obstacles |= SFU_DOWNLINK_TOO_LOW;
    if (limits.highest_lq != 0 && kbps * 1000 > limits.highest_lq)
        obstacles |= SFU_LQ_HIGH_ENOUGH;
    if (is_own)
        out_->flags |= obstacles ? obstacles : uint32_t{SFU_TWO_STREAMS};
    return obstacles == 0 && params_.simulcast_enabled;
}

pj_status_t video_allocator::add_own_subscriber(uint16_t pid, uint32_t kbps)
{
    for (ko_bwa_stream& stream : out_->result.get_streams()) {
        if (stream.enabled && stream.kbps != kbps)
            continue;
        stream.enabled = true;
        stream.kbps = kbps;
        add_subscriber(&stream, pid);
        return PJ_SUCCESS;
    }
    return PJ_EINVAL;
}

pj_status_t video_allocator::run()
{
    const sfu_participant* self = input_.participants.find(input_.participants.self_pid);
    const size_t self_index = self ? static_cast<size_t>(self - input_.participants.list) : NONE;
    const uint32_t uplink = self ? senders_[self_index].available : 0;
    const uint32_t downlink = self ? receivers_[self_index].available : 0;

    if (const size_t sharer = params_.enable_screen_share_bwa ? find_only_sharer() : NONE; sharer != NONE)
        if (const pj_status_t status = serve_screen(sharer))
            return status;

    for (size_t to = pick_receiver(); to != NONE; to = pick_receiver()) {
        uint32_t kbps = 0;
        const size_t from = pick_sender(to, &kbps);
        if (from == NONE)
            break;
        senders_[from].is_excluded = true;
        if (params_.video_disabling_params.enable_uplink_video_disabling && senders_[from].available < threshold_)
            continue;
        if (const pj_status_t status = serve(from, kbps))
            return status;
    }

    if (has_two_valid_streams(out_->result))
        out_->flags = SFU_TWO_STREAMS;
    if (self) {
        out_->used_uplink_percent = percent_used(uplink, senders_[self_index].available);
        out_->used_downlink_percent = percent_used(downlink, receivers_[self_index].available);
    }
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t ko_allocate_vid_encode_bitrate(const sfu_allocation_input& input, sfu_allocation* out)
{
    return video_allocator(input, out).run();
}
