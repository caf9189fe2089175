/// The rate control of the own voice: its parameters, its target, and how much of it goes into a packet.

#include <pjmedia/audio_rate_control.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string_view>
#include <utility>

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/ts_logger.h>
#include <pjmedia/vid_rate_control.h>
#include <pjmedia/vid_stream.h>

#include "audio_control_state.h"

namespace {

// Turns what peers report about the own voice into a bitrate, a number of frames per packet and
// settings against loss. The state is one ko_rate_control per call, which aud_rc_of() makes at
// first need. aud_rc_smooth_loss() leaves loss and round-trip time there, aud_rc_update() the
// parameters after their rules and the cost of repeated frames, target_bitrate_for_aud_stream()
// the available bitrate, and aud_bitrate_allocate() reads these and hands the codec its settings.
// In another order a step would work with values of the round before.
constexpr char SENDER[] = "ko_rate_control";
// What a repeated frame costs when each packet holds one frame; aud_rc_update_fec() divides it by
// the frames per packet.
constexpr int32_t FEC_FRAME_BPS = 4500;

// Rounds down: 15,999 becomes 15,000, and whatever is below 1000 becomes 0, so callers put a lower
// bound under the result.
uint32_t whole_thousands(uint32_t bitrate)
{
    return bitrate / 1000 * 1000;
}

// An end of zero counts as past, so a hold that never began doesn't hold anything back.
bool is_before(const pj_timestamp& end)
{
    return pj_now().u64 < end.u64;
}

pj_timestamp msec_from_now(uint32_t msec)
{
    pj_timestamp time = pj_now();
    pj_timestamp_add_msec(&time, msec);
    return time;
}

/// The user wants to save data, and the network is one that costs.
bool saves_data(ko_system_context* context, const ko_rc_params& params)
{
    // Whatever isn't Wi-Fi counts as a network that costs, also a medium that isn't known.
    return params.low_data_usage && ko_system_context_get_network_medium(context) != kNetworkMediumWifi;
}

// Zero or less means that no rate was chosen. The result is never 0, which update_own_stream()
// passes when there is no limit.
uint32_t data_saving_bitrate(const ko_rc_params& params)
{
    constexpr uint32_t DEFAULT = 16'000;
    return params.low_data_usage_bitrate > 0 ? static_cast<uint32_t>(params.low_data_usage_bitrate) : DEFAULT;
}

bool own_pictures_run(ko_system_context* context)
{
    const pjmedia_vid_stream* stream = ko_system_context_get_self_video_stream(context);
    return stream && pjmedia_vid_stream_is_running(stream);
}

/// The texts must live as long as the settings.
void set_encoder_setting(pjmedia_codec_param* codec, std::string_view name, const char* value)
{
    pjmedia_codec_fmtp& settings = codec->setting.enc_fmtp;
    // Changes only settings that the codec lists already; a name that isn't among them is not
    // added.
    for (auto& each : std::span(settings.param).first(settings.cnt)) {
        if (std::string_view(each.name.ptr, static_cast<size_t>(each.name.slen)) == name)
            each.val = pj_str_of(value);
    }
}

// ---- frames in a packet ----

struct packet_bounds {
    // Both are at least 1 and `least` is never above `most`; get_packet_bounds() sees to that.
    uint32_t least = 1;
    uint32_t most = 1;
};

uint32_t frame_length_ms(const ko_media_params& params)
{
    return pjmedia_codec_opus_usable_frame_length(params.encode.frame_length_ms);
}

uint32_t ko_rate_control_max_fpp(const ko_media_params& params, const ko_rc_params& rc)
{
    constexpr uint32_t MOST = 48, LONGEST_PACKET_MS = 120;
    // The tightest of three limits: with frames of 20 ms a packet of 120 ms has room for 6, so a
    // parameter of 8 gives 6 and one of 3 gives 3.
    uint32_t most =
        std::min({uint32_t{params.encode.max_frames_per_packet}, MOST, LONGEST_PACKET_MS / frame_length_ms(params)});
    // The rate control's own limit can only lower the count; 0 or less means that there is none.
    if (rc.max_frames_per_packet >= 1)
        most = std::min(most, static_cast<uint32_t>(rc.max_frames_per_packet));
    // A parameter of 0 or a frame longer than 120 ms would give 0, and std::clamp() in
    // get_packet_bounds() must not get an upper bound below its lower one.
    return std::max(most, 1U);
}

packet_bounds get_packet_bounds(const ko_media_params& params, const ko_rc_params& rc)
{
    const uint32_t most = ko_rate_control_max_fpp(params, rc);
    // The signed maximum comes before the cast, or a negative parameter would turn into a huge
    // count and end up as `most`. A minimum of 3 with a `most` of 2 gives 2 for both.
    return {
        .least = std::clamp<uint32_t>(static_cast<uint32_t>(std::max<int32_t>(rc.min_frames_per_packet, 1)), 1, most),
        .most = most};
}

/// On a poor network fewer packets carry more frames each.
uint32_t choose_frames_per_packet(const ko_rate_control& control, const packet_bounds& bounds, uint32_t estimate)
{
    constexpr int32_t DEFAULT_BOUND = 45'000;
    const ko_rc_params& rc = control.params;
    const int32_t bound = rc.pkt_size_thresh_bitrate < 1 ? DEFAULT_BOUND : rc.pkt_size_thresh_bitrate;
    const bool is_slow = rc.ratecontrol_maxrtt > 0 && control.rtt_ms >= static_cast<uint32_t>(rc.ratecontrol_maxrtt);
    // The bound itself counts as fast: with the default, 44,000 gives the most frames and 45,000
    // the least, unless the round-trip time has reached its limit.
    return estimate < static_cast<uint32_t>(bound) || is_slow ? bounds.most : bounds.least;
}

bool holds_long_packets(const ko_rate_control& control)
{
    // Counts from the moment when packets became as long as allowed. Without a duration, or when
    // that moment never came, nothing is held.
    const int32_t hold_ms = control.params.max_frames_per_packet_duration;
    return hold_ms > 0 && control.long_packets_since.u64 &&
           pj_msec_since(control.long_packets_since) < static_cast<uint32_t>(hold_ms);
}

}  // namespace

void aud_rc_apply_bandwidth(const ko_rc_params& params, pjmedia_codec_param* codec)
{
    codec->application = params.app_mode;
    codec->max_bandwidth = static_cast<int32_t>(params.opus_max_bandwidth);
    // Only switches the correction off, never on. That is why aud_bitrate_allocate() calls this
    // after choose_inband_fec(), whose choice would otherwise override the parameter.
    if (params.audio_fec_disable_encoding)
        codec->setting.enc_fec = false;
}

// Saving data comes first and takes the longest packets, then a fixed count from the parameters,
// then the choice by estimate. With the rate control off and no data to save, the count stays as
// it was within the bounds.
void update_fpp(ko_system_context* context, uint32_t estimate, pjmedia_codec_param* codec)
{
    ko_rate_control* control = aud_rc_of(context);
    if (!control)
        return;
    const ko_rc_params& rc = control->params;
    const ko_media_params& params = params_of(context);
    const packet_bounds bounds = get_packet_bounds(params, rc);
    // A reference, so each assignment below changes what the control keeps for the next step.
    uint32_t& current = control->frames_per_packet;
    // No count yet stands for the most. A kept count may exceed bounds that have shrunk since: 6
    // with a `most` of 3 becomes 3, and this alone doesn't count as a change below.
    const uint32_t before = current ? std::min(current, bounds.most) : bounds.most;

    current = before;
    if (saves_data(context, rc)) {
        current = bounds.most;
    } else if (rc.enable_rate_control) {
        // A fixed count is taken even when it is below `least`, but one above `most` is passed
        // over and the estimate decides. Without an estimate, or while long packets are held, the
        // count stays.
        if (rc.frames_per_packet >= 1 && static_cast<uint32_t>(rc.frames_per_packet) <= bounds.most)
            current = static_cast<uint32_t>(rc.frames_per_packet);
        else if (estimate && !(before == bounds.most && holds_long_packets(*control)))
            current = choose_frames_per_packet(*control, bounds, estimate);
    }
    codec->setting.frm_per_pkt = static_cast<uint8_t>(current);
    if (current == before)
        return;
    PJ_LOG(3, SENDER, "Updating fpp to %d (frame_length_ms: %d, min_fpp: %d, max_fpp: %d, pkt_size_thresh: %d)\n",
           current, frame_length_ms(params), bounds.least, bounds.most, rc.pkt_size_thresh_bitrate);
    // Reached only when the count has just risen to the most, so the hold starts once and isn't
    // prolonged by later steps that keep the count.
    if (current == bounds.most) {
        control->long_packets_since = pj_now();
        send_bwe_reset(ko_system_context_get_self_audio_stream(context));
    }
}

void opus_bitrate_fec_correct(ko_system_context* context, pjmedia_codec_param* codec)
{
    const ko_rate_control* control = aud_rc_of(context);
    if (!control || control->fec_bitrate == 0)
        return;
    const uint32_t total = control->last_estimate, fec = control->fec_bitrate;
    // Both are unsigned, so without the comparison a cost above the estimate would wrap round to a
    // huge bitrate.
    const uint32_t left = total > fec ? whole_thousands(total - fec) : 0;
    // Lowers the average but not below the codec's minimum. With 32,000 available, 9000 for
    // repeated frames and an average of 30,000, the encoder gets 23,000.
    const uint32_t corrected = std::max(codec->info.min_bps, std::min(left, codec->info.avg_bps));
    if (corrected != codec->info.avg_bps)
        PJ_LOG(3, SENDER, "Opus bitrate corrected %u -> %u (fec br %u, total est %u)", codec->info.avg_bps, corrected,
               fec, total);
    codec->info.avg_bps = corrected;
}

// ---- its life ----

ko_rate_control* aud_rc_of(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!media)
        return nullptr;
    // Made by whichever step comes first in a call, and from the call's pool, so nothing here
    // frees it. Until the rules have run it holds the plain parameters.
    if (!media->audio_rate_control) {
        auto* control = pj_pool_new<ko_rate_control>(ko_system_context_get_call_pool(context));
        if (!control)
            return nullptr;
        control->params = params_of(context).rc;
        media->audio_rate_control = control;
        // From now on get_effective_rc_params() reads this copy. Later steps overwrite it in
        // place, so the pointer stays good.
        media->rc_params = &control->params;
    }
    return media->audio_rate_control;
}

void aud_rc_apply_params(ko_system_context* context)
{
    ko_rate_control* control = aud_rc_of(context);
    if (!control)
        return;
    control->params = params_of(context).rc;
    // Zeroed memory means never evaluated, so even a permanent rule that had matched must match
    // again. Targets, holds and the count of frames are kept.
    std::ranges::fill(control->rules, rc_dyn_rule_state{});
}

uint32_t aud_rc_get_init_bitrate(const ko_rc_params& params, const pjmedia_codec_param& codec)
{
    // Without a set value it is the middle: an average of 30,000 and a minimum of 6000 give
    // 18,000.
    return params.init_bitrate > 0 ? static_cast<uint32_t>(params.init_bitrate)
                                   : (codec.info.avg_bps + codec.info.min_bps) / 2;
}

void ko_rate_control_init(ko_system_context* context, pjmedia_stream* stream, bool for_webrtc)
{
    ko_rate_control* control = aud_rc_of(context);
    const ko_media_params& params = params_of(context);
    if (!control || !stream)
        return;
    // Stored before the rate control is asked for, so it is known also in calls where that is off.
    ko_system_context_get_call_media(context)->follows_peer_video = for_webrtc;
    if (!params.rc.enable_rate_control)
        return;

    // A copy, so the stream sees none of the changes before pjmedia_stream_modify_codec() gets
    // them all together.
    pjmedia_codec_param codec = *pjmedia_stream_get_codec_param(stream);
    codec.info.avg_bps = aud_rc_get_init_bitrate(params.rc, codec);
    const packet_bounds bounds = get_packet_bounds(params, control->params);
    const uint32_t wanted = std::max(bounds.least, static_cast<uint32_t>(std::max<int32_t>(params.initial_fpp, 0)));
    // An initial count of 0 means the most. With bounds of 2 and 6, a wish of 1 gives 2, 4 gives
    // 4, and 8 gives 6.
    const uint32_t frames = params.initial_fpp && wanted < bounds.most ? wanted : bounds.most;
    codec.setting.frm_per_pkt = static_cast<uint8_t>(frames);
    aud_rc_apply_bandwidth(control->params, &codec);
    // update_fpp() compares with this count, so it must be the one that the codec gets here.
    control->frames_per_packet = frames;
    PJ_LOG(3, SENDER, "Init rate control: bitrate: %d, fpp: %d, min_fpp: %d, max_fpp: %d", codec.info.avg_bps, frames,
           bounds.least, bounds.most);
    pjmedia_stream_modify_codec(stream, codec);
}

void aud_bitrate_controller_set_ts_logger(ko_system_context* context, ko_ts_logger* logger)
{
    ko_rate_control* control = aud_rc_of(context);
    if (!control || !logger) {
        pj_invalid_arg();
        return;
    }
    if (control->logger)
        return;
    control->logger = logger;
    ko_ts_logger_register_event(logger, KO_TS_AUDIO_TARGET_KBPS, 0, &control->ts_register);
    PJ_LOG(4, SENDER, "TS logger injected into audio bitrate controller");
}

uint32_t aud_rc_get_last_target(const call_media_state& media)
{
    // Only reads: without a rate control the answer is 0, and none is made as aud_rc_of() would
    // do.
    return media.audio_rate_control ? media.audio_rate_control->last_target : 0;
}

void aud_rc_set_video_reserve(call_media_state& media, int32_t bitrate)
{
    // What is told before the rate control exists is dropped, so it has to be told again later.
    if (media.audio_rate_control)
        media.audio_rate_control->video_reserve = bitrate;
}

// ---- losses ----

void aud_rc_smooth_loss(ko_system_context* context, const rc_combined_stats& stats, uint32_t loss_percent,
                        uint32_t rtt_ms)
{
    enum { SLOW = 0, TWO_SPEEDS = 1 };
    ko_rate_control* control = aud_rc_of(context);
    if (!control)
        return;
    const ko_media_params& params = params_of(context);
    // A time of 0 means that none was measured, and the last known one stays for
    // choose_frames_per_packet().
    if (rtt_ms > 0)
        control->rtt_ms = rtt_ms;
    auto loss = static_cast<float>(loss_percent);
    // Only where the server shares out the bandwidth. The product is cut to whole percents and to
    // 100: 7 percent with a scale of 1.5 gives 10.
    if (const float scale = params.sfu.mcs_params.audio_fec_plr_coeff; shares_bandwidth(params) && scale > 0)
        loss = std::min(100.0F, std::trunc(loss * scale));

    const auto before = static_cast<float>(control->smoothed_loss);
    // With a weight of 1 the new loss replaces the old one; that is what a type other than the two
    // below gets.
    float weight = 1;
    if (params.ko_plr_ema_impl_types == SLOW) {
        const pj_timestamp last = control->last_smoothing;
        control->last_smoothing = pj_now();
        weight = std::pow(0.9999F, static_cast<float>(pj_elapsed_msec(&last, &control->last_smoothing)));
    } else if (params.ko_plr_ema_impl_types == TWO_SPEEDS) {
        // Rising and falling losses have weights of their own. From 12 percent, a rise to 20 with
        // a weight of 0.5 gives 16, and a fall to 0 with a weight of 0.25 gives 9.
        weight = before < loss ? params.tx_pl_perc_attack_ema_alpha : params.tx_pl_perc_release_ema_alpha;
    }
    // A weight above 1 could make the sum negative, and a negative float must not be cast to an
    // unsigned type.
    control->smoothed_loss = static_cast<uint32_t>(std::max((1 - weight) * before + weight * loss, 0.0F));

    // The total divided by the number of samples: 12 over 4 gives a run of 3 packets. Without
    // samples it is 0, which also avoids the division.
    if (control->params.consume_rtp_ext_plr)
        control->average_loss_run =
            stats.burst_samples ? static_cast<float>(stats.burst_total) / static_cast<float>(stats.burst_samples) : 0;
}

// ---- parameters ----

const ko_rc_params& get_effective_rc_params(ko_system_context* context)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    // Needs a call, since its media state is read here. The registry's parameters serve until
    // aud_rc_of() has made the rate control.
    return media->rc_params ? *media->rc_params : ko_system_context_get_voip_params(context)->media.rc;
}

pj_status_t update_audio_piggyback_video_state(ko_system_context* context, participant_media* media, bool is_self,
                                               size_t peers_without_video)
{
    if (!media)
        return pj_invalid_arg();
    const ko_rc_params& rc = get_effective_rc_params(context);
    const call_media_state& call = *ko_system_context_get_call_media(context);
    // One peer without the own video is enough to stop this, since sound that travels behind
    // pictures wouldn't reach him.
    const bool sends = rc.enable_audio_piggyback_feature && rc.enable_audio_pkt_piggyback_for_sender &&
                       !call.sfu_mode && !call.pt_remap.enabled && peers_without_video == 0;
    // For a peer the streams are joined whenever the feature is on, as `sends` speaks only of what
    // this side sends.
    if (rc.enable_audio_piggyback_feature && (sends || !is_self)) {
        for (const participant_vid_stream_slot& slot : media->vid_stream_slot) {
            if (slot.vid_stream)
                pjmedia_vid_stream_set_audio_stream(slot.vid_stream, media->audio_stream);
        }
    }
    if (media->audio_stream)
        pjmedia_stream_piggyback_set_video_enabled(media->audio_stream, ko_system_context_is_video_call(context));
    if (media->audio_stream && is_self)  // the others don't send
        pjmedia_stream_piggyback_set_params(media->audio_stream, sends,
                                            static_cast<uint32_t>(std::max(rc.audio_piggyback_timeout_msec, 0)));
    // The error code only says that the feature is off; the streams have been given their settings
    // all the same.
    return rc.enable_audio_piggyback_feature ? PJ_SUCCESS : PJ_ECANCELLED;
}

namespace {

// The limit of before is a parameter because `control` already has the new parameters; the stream
// is told only when the two differ.
void update_own_stream(ko_system_context* context, participant_media* self, const ko_rate_control& control,
                       uint32_t max_bwe_before)
{
    const ko_rc_params& rc = control.params;
    pjmedia_stream* stream = self->audio_stream;
    pjmedia_stream_enable_sending_fec(stream, rc.enable_audio_oob_fec_for_sender);
    const bool is_limited = !self->vid_stream_slot[0].vid_stream && saves_data(context, rc);
    // Passed at each update, so the limit ends with its reason: 0 follows once the device is on
    // Wi-Fi or has an own video stream.
    pjmedia_stream_set_flow_control_params(stream, is_limited ? data_saving_bitrate(rc) : 0);
    if (rc.enable_audio_oob_fec_for_sender)
        pjmedia_stream_set_fec_params(stream, rc.audio_oob_fec_ratio, static_cast<uint8_t>(rc.audio_oob_fec_min_pkts),
                                      static_cast<uint8_t>(rc.audio_oob_fec_max_pkts));
    update_audio_piggyback_video_state(context, self, true, self->peers_video_disabled);
    if (rc.rx_throttled_kbps != max_bwe_before)
        pjmedia_stream_set_max_bwe_kbps(stream, rc.rx_throttled_kbps);
}

/// Frames that go out once more with later ones: what they cost, and that both sides know of them.
void aud_rc_update_fec(ko_system_context* context, ko_rate_control* control)
{
    enum { BY_FRAMES = 2 };
    const ko_rc_params& rc = control->params;
    if (rc.fec_mode > 1) {
        // Each update with the mode on moves the end further, so the hold runs from the last time
        // that it was wanted.
        if (rc.fec_timeout > 0)
            control->fec_hold_end = msec_from_now(rc.fec_timeout);
        control->fec_bitrate = 0;
        // This is the count of the former step, since update_fpp() runs only later in
        // aud_bitrate_allocate(). A change of it enters the cost at the next update.
        const auto frames = static_cast<int32_t>(control->frames_per_packet);
        // Without a cache the own stream has none to send.
        if (rc.fec_mode == BY_FRAMES && frames > 0 && params_of(context).opus_fec_cache_size > 0) {
            const int32_t by_packets = frames * rc.fec_pkts;
            // When both limits are set the smaller one counts, otherwise the one that is set. With
            // 3 frames in a packet, 2 packets and 4 frames give 4 repeated frames and 6000 bit/s;
            // without the limit of frames it is 6, and 9000.
            const int32_t repeated = rc.fec_frames > 0 && by_packets > 0 ? std::min<int32_t>(rc.fec_frames, by_packets)
                                                                         : std::max<int32_t>(rc.fec_frames, by_packets);
            control->fec_bitrate = static_cast<uint32_t>(repeated * FEC_FRAME_BPS / frames);
        }
    } else if (is_before(control->fec_hold_end)) {
        // The mode is no longer wanted but its hold still runs: the cost and the streams' settings
        // stay as they are.
        return;
    } else {
        control->fec_hold_end = {};
        control->fec_bitrate = 0;
    }
    // The own stream is among them, and they are told at each update, whether or not something
    // changed.
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        if (!participant.is_in_call || !participant.media->audio_stream)
            continue;
        pjmedia_stream_info info;
        pjmedia_stream_copy_info(participant.media->audio_stream, &info);
        info.tuning.fec.fec_mode = rc.fec_mode;
        info.tuning.fec.fec_frames = rc.fec_frames;
        info.tuning.fec.fec_pkts = rc.fec_pkts;
        info.tuning.fec.fec_nack = rc.fec_nack;
        pjmedia_stream_update_info(participant.media->audio_stream, info, PJMEDIA_STREAM_UPDATE_FEC);
    }
}

/// How long sound waits for packets that were asked for again.
void aud_rc_update_nack(ko_rate_control* control)
{
    const ko_rc_params& rc = control->params;
    const int32_t delay = std::max(rc.nack_delay, 0);
    // A longer wait is taken at once, a shorter one only when the hold is over: from 200 ms to 50
    // it stays at 200 until then.
    if (delay < control->nack_delay && is_before(control->nack_hold_end))
        return;
    // An unchanged delay comes here too and renews the hold.
    if (delay >= control->nack_delay && rc.nack_timeout > 0)
        control->nack_hold_end = msec_from_now(static_cast<uint32_t>(rc.nack_timeout));
    control->nack_delay = delay;
}

void update_peer_streams(ko_system_context* context, const ko_rate_control& control)
{
    const ko_rc_params& rc = control.params;
    const bool asks_again = params_of(context).encode.nack != 0;
    for (const ko_participant_snapshot& peer : ko_participants_of(ko_system_context_get_group_call(context))) {
        pjmedia_stream* stream = peer.media->audio_stream;
        if (peer.is_self || !peer.is_connected || !stream)
            continue;
        if (asks_again) {
            // The round-trip time is in microseconds and the buffer wants milliseconds; a negative
            // time becomes 0 before the cast.
            pjmedia_stream_set_jbuf_min_delay(stream, static_cast<uint32_t>(std::max(peer.media->rtt_usec, 0)) / 1000,
                                              static_cast<uint32_t>(control.nack_delay));
            pjmedia_stream_set_nack_params(stream, rc.audio_nack_algo_mask, rc.audio_nack_max_jb_delay,
                                           rc.audio_nack_disable_rtp_retransmit, rc.audio_nack_discarded_frames);
        }
        // Stands outside the condition, as it applies also when no packets are asked for again.
        pjmedia_stream_set_jbuf_discard_pct(stream, rc.jb_discard_count_adjust_pct_rc);
    }
}

/// Where this side tells what it can receive, and reads what it may send. `is_new`: the headers of packets tell it only
/// from now on.
void update_estimate_reports(ko_system_context* context, participant_media* self, const ko_rc_params& rc, bool is_new)
{
    const auto update_voice_headers = ko_system_context_get_call_media(context)->update_voice_headers;
    if (is_new && update_voice_headers)
        update_voice_headers(context);
    const participant_vid_stream_slot& slot = self->vid_stream_slot[0];
    // The order matters: the slot may be without a rate control, and the last call needs one.
    const bool by_video = ko_system_context_is_video_call(context) && own_pictures_run(context) && slot.rate_control &&
                          vrc_is_fast_remb_enabled(slot.rate_control);
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context))) {
        if (participant.is_connected && participant.media->audio_stream)
            pjmedia_stream_set_dtx_params(participant.media->audio_stream, rc.enable_fast_remb,
                                          participant.is_self && by_video, rc.send_audio_level, rc.disable_rtcp_remb);
    }
}

}  // namespace

void aud_rc_update(ko_system_context* context, uint32_t total_target, const rc_combined_stats& stats)
{
    ko_rate_control* control = aud_rc_of(context);
    if (!control)
        return;
    const ko_media_params& params = params_of(context);
    // Each step starts from the plain parameters, so a rule that applies no longer leaves nothing
    // behind.
    ko_rc_params next = params.rc;
    evaluate_aud_rc_dyn_rules(context, total_target, stats, &next);
    // The rules worked on a copy while the old parameters were still in use. The old ones are kept
    // to see what changed.
    const ko_rc_params before = std::exchange(control->params, next);

    const ko_participant_snapshot self = group_call_snapshot_self(ko_system_context_get_group_call(context));
    // The new parameters are in use already at this point; only the streams aren't told of them.
    if (!self.valid) {
        pj_invalid_arg();
        return;
    }
    if (self.media->audio_stream)
        update_own_stream(context, self.media, *control, before.rx_throttled_kbps);
    // Asks the plain parameters and not the outcome of the rules: where the mode is 0 there, a
    // rule alone doesn't start this.
    if (params.rc.fec_mode != 0)
        aud_rc_update_fec(context, control);
    if (params.encode.nack)
        aud_rc_update_nack(control);
    update_peer_streams(context, *control);
    if (self.is_connected && self.media->audio_stream)
        update_estimate_reports(context, self.media, next, next.enable_fast_remb && !before.enable_fast_remb);
}

// ---- the target ----

namespace {

/// What the network seems to give the voice.
uint32_t find_available_bitrate(ko_rate_control* control, uint32_t estimate, const pjmedia_codec_param& codec)
{
    // An estimate never leads to 0, which lower_to() would take for no limit: 800 gives 1000, and
    // 31,900 gives 31,000.
    if (estimate > 0) {
        control->has_had_estimate = true;
        return std::max(whole_thousands(estimate), 1000U);
    }
    // Before the first estimate the call keeps its initial bitrate. Once there was one, its
    // absence leads to the codec's minimum.
    return control->has_had_estimate ? codec.info.min_bps : aud_rc_get_init_bitrate(control->params, codec);
}

/// The receiver's wish. Older ones mean the least that they want.
uint32_t respect_receiver(const ko_media_params& params, uint32_t wish, uint32_t bitrate)
{
    if (wish == 0)
        return bitrate;
    // With 32,000 available and a wish of 20,000, the first reading gives 20,000 and the older one
    // 32,000.
    return params.rtcp.fix_audio_low_data_mode_receiver_device ? std::min(bitrate, wish) : std::max(bitrate, wish);
}

/// Pictures want their share.
uint32_t leave_room_for_video(ko_system_context* context, const ko_rc_params& rc, uint32_t estimate, uint32_t bitrate,
                              uint32_t least)
{
    // Calculated in 64 bits, since a large estimate times the percentage may not fit into 32.
    const auto percent = static_cast<uint64_t>(std::max(rc.vid_max_br_pct, 0));
    const uint64_t share = estimate * percent / 100;
    // An estimate of 100,000 and 20 percent limit a voice of 64,000 to 20,000. While pictures run,
    // an estimate of 0 makes the share 0, so the voice gets the least.
    if (percent == 0 || share >= bitrate || !own_pictures_run(context))
        return bitrate;
    return std::max(least, whole_thousands(static_cast<uint32_t>(share)));
}

/// What pictures leave for the voice, as they told when they ran last; 0: there are none now, or they didn't tell.
uint32_t get_video_reserve(ko_system_context* context, const ko_rate_control& control)
{
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    const bool has_pictures = self && std::ranges::any_of(self->vid_stream_slot, [](const auto& slot) {
                                  return pjmedia_vid_stream_is_running(slot.vid_stream);
                              });
    return has_pictures ? static_cast<uint32_t>(std::max(control.video_reserve, 0)) : 0;
}

/// False when the codec's own bitrate is fine.
bool lower_to(uint32_t available, pjmedia_codec_param* codec)
{
    constexpr uint32_t CBR_BOUND = 10'000;
    // This step never raises a bitrate; one that is equal to the average changes nothing either.
    if (available == 0 || available >= codec->info.avg_bps)
        return false;
    codec->info.avg_bps = std::max(available, codec->info.min_bps);
    // Looks at the bitrate after the lower bound, so a codec whose minimum is 10,000 or more never
    // gets here.
    if (codec->info.avg_bps < CBR_BOUND)
        set_encoder_setting(codec, "cbr", "0");
    return true;
}

void log_target(const ko_media_params& params, ko_rate_control* control, uint32_t target, uint32_t available)
{
    constexpr uint32_t INTERVAL_MS = 1000;
    const pj_timestamp now = pj_now();
    const bool is_new = target != control->last_target || available != control->last_estimate;
    // Where the server shares out the bandwidth, unchanged values are logged once a second at
    // most; elsewhere each step is.
    if (!shares_bandwidth(params) || is_new || pj_elapsed_msec(&control->last_logged, &now) >= INTERVAL_MS) {
        control->last_logged = now;
        PJ_LOG(3, SENDER, "target_bitrate_for_aud_stream: %d bps, tx_bwe_for_aud_stream: %d bps", target, available);
    }
    if (control->logger)
        ko_ts_logger_log_event(control->logger, KO_TS_AUDIO_TARGET_KBPS, control->ts_register, now,
                               static_cast<int32_t>(target / 1000), true);
}

}  // namespace

bool target_bitrate_for_aud_stream(ko_system_context* context, uint32_t estimate, uint32_t flow_control_bitrate,
                                   const running_stat& rtt, pjmedia_codec_param* codec)
{
    constexpr uint32_t RESERVE_OVERHEAD = 5000;
    ko_rate_control* control = aud_rc_of(context);
    if (!control)
        return false;
    const ko_rc_params& rc = control->params;
    const ko_media_params& params = params_of(context);
    // A fixed target is written even when the rate control is off. The maximum is raised with it,
    // so that the average never exceeds it.
    if (rc.target_bitrate > 0) {
        codec->info.avg_bps = static_cast<uint32_t>(rc.target_bitrate);
        codec->info.max_bps = std::max(codec->info.max_bps, codec->info.avg_bps);
    }
    if (!rc.enable_rate_control)
        return false;

    // From here each limit works on the result of the one before, so their order decides which of
    // them wins.
    uint32_t available = find_available_bitrate(control, estimate, *codec);
    // Microseconds become whole milliseconds first: with a limit of 800, a time of 799,999 is
    // still short enough.
    control->is_rtt_too_long = rc.ratecontrol_maxrtt >= 1 && rtt.last / 1000 >= rc.ratecontrol_maxrtt;
    if (control->is_rtt_too_long)
        available = codec->info.min_bps;
    if (saves_data(context, rc))
        available = std::min(available, data_saving_bitrate(rc));
    // Comes after the saving of data, so the wish of a receiver that is read the older way can
    // lift the bitrate above that limit again.
    available = respect_receiver(params, flow_control_bitrate, available);
    available = leave_room_for_video(context, rc, estimate, available, codec->info.min_bps);

    const bool is_changed = lower_to(available, codec);
    codec->setting.dtx = rc.enable_dtx;
    // With a reserve of 25,000 the voice gets 20,000 at most. One of 5000 or less is ignored,
    // which also keeps the unsigned difference from wrapping round.
    if (const uint32_t reserve = get_video_reserve(context, *control); reserve > RESERVE_OVERHEAD)
        codec->info.avg_bps = std::min(codec->info.avg_bps, reserve - RESERVE_OVERHEAD);

    // Must come before the next two assignments, since it compares the new values with the last
    // ones.
    log_target(params, control, codec->info.avg_bps, available);
    control->last_target = codec->info.avg_bps;
    // Keeps the bitrate after all limits and not the raw estimate; opus_bitrate_fec_correct()
    // takes the cost of repeated frames from this one.
    control->last_estimate = available;

    sender_bwe* estimator = ko_system_context_get_call_media(context)->sender_bwe[KO_SENDER_BWE_AUDIO];
    if (params.bwe.enable_audio_sender_bwe && estimator) {
        PJ_LOG(4, SENDER, "Clamping audio bwe, min bps %d, target br %d", codec->info.min_bps, available);
        sender_bwe_clamp_bitrate(estimator, codec->info.min_bps, available);
    }
    // Tells only whether lower_to() lowered the bitrate; a fixed target, silence settings and the
    // reserve of pictures don't count.
    return is_changed;
}

// ---- the codec ----

namespace {

/// The losses that the encoder prepares for, in percent.
uint32_t find_expected_loss(const ko_media_params& params, const ko_rate_control& control,
                            const rc_combined_stats& stats)
{
    uint32_t loss = stats.loss_percent;
    if (shares_bandwidth(params)) {
        loss = stats.aggregated_loss_percent;
        if (const float scale = params.sfu.mcs_params.audio_fec_plr_coeff; scale > 0)
            loss = static_cast<uint32_t>(std::min(static_cast<float>(loss) * scale, 100.0F));
    }
    // Overrides both values above. The smoothed loss has been scaled by aud_rc_smooth_loss()
    // already, so it isn't scaled again.
    if (params.use_ema_plr)
        loss = control.smoothed_loss;
    if (params.enable_webrtc_optimize_packet_loss_rate) {
        constexpr uint32_t STEPS[] = {20, 10, 5, 1, 0};
        // Rounds down to a step: 13 becomes 10 and 4 becomes 1. The 0 at the end fits whatever is
        // left, so the search always finds a step to read.
        loss = *std::ranges::find_if(STEPS, [loss](uint32_t step) { return loss >= step; });
    }
    // The parameter is brought between 0 and 100 before the cast; a negative one makes the encoder
    // expect no loss at all.
    return std::min(loss, static_cast<uint32_t>(std::clamp(control.params.max_plr_to_opus, 0, 100)));
}

/// Packets that go out twice anyway need no correction inside, unless the second comes with the next packet.
void choose_inband_fec(const ko_media_params& params, const ko_rc_params& rc, pjmedia_codec_param* codec)
{
    // A count of 0 is taken as 1, since the length of a packet is a divisor in what follows.
    const uint32_t packet_ms = frame_length_ms(params) * std::max<uint32_t>(codec->setting.frm_per_pkt, 1);
    if (rc.audio_resend_interval_msec)
        codec->setting.enc_fec = rc.audio_resend_interval_msec / packet_ms != 1;
}

}  // namespace

pj_status_t aud_bitrate_allocate(ko_system_context* context, const rc_combined_stats& stats, pjmedia_codec_param* codec)
{
    ko_rate_control* control = aud_rc_of(context);
    pjmedia_stream* stream = ko_system_context_get_self_audio_stream(context);
    if (!control || !stream)
        return PJ_EINVALIDOP;
    const ko_media_params& params = params_of(context);
    // The shaper gets the voice's whole bitrate, before repeated frames take their part of it.
    if (ko_traffic_shaper* shaper = ko_system_context_get_call_media(context)->traffic_shaper)
        ko_traffic_shaper_set_audio_bitrate(shaper, static_cast<int32_t>(codec->info.avg_bps));
    // Comes before choose_inband_fec(), which needs the frames per packet that are set here.
    update_fpp(context, stats.remote_estimate, codec);
    opus_bitrate_fec_correct(context, codec);

    // Room for three digits and the end of the text; the loss is 100 at most.
    char loss[4];
    std::snprintf(loss, sizeof loss, "%u", find_expected_loss(params, *control, stats) % 1000);
    // A copy, because the loss setting will point into the local text, which ends with this
    // function. The caller's settings must not keep that pointer.
    pjmedia_codec_param settled = *codec;
    set_encoder_setting(&settled, "packet_loss_perc", loss);
    pjmedia_stream_set_rtx_resend_interval(stream, control->params.audio_resend_interval_msec);
    choose_inband_fec(params, control->params, &settled);
    aud_rc_apply_bandwidth(control->params, &settled);
    return pjmedia_stream_modify_codec(stream, settled);
}
