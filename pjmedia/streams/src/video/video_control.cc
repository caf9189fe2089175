/// Video streams: new settings while they run.

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include <ko/params/vid_rc.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/rtp_extenders.h>

#include "rtcp_datagrams.h"
#include "video/video_stream.h"

namespace {

// Changes and reads the settings of a running video stream. A call either changes stream->info
// under settings_guard or leaves orders for the sender under its packet_mutex, beside the settings
// in force. Group updates go through a table that pairs bits with small functions, which count on
// the guard being held. Some receiver parameters also travel as eight numbers in a fixed order,
// the form in which a change is published as an event. Where a function here holds both the
// sessions' lock and packet_mutex, it takes the sessions' lock first.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;
using stream_params = ko_vid_stream_params;

// ---- parameters of the receiver that a rule of the sender may change ----

constexpr size_t DECODER_PARAMS = 8;

// The order is a contract with write_decoder_params and the published event: a new entry needs the
// same index in both functions, and DECODER_PARAMS and the array length in dec_dyn must grow with
// it. The copy takes its length from the local array, so a ninth entry there alone would run past
// values. A double holds 32-bit integers exactly, so they survive the round trip.
void read_decoder_params(const stream_params& params, double (&values)[DECODER_PARAMS])
{
    const auto& retxr = params.rtcp_pkt_retxr_config;
    const double all[] = {double(params.pli_key_frame_pct),
                          double(params.nack_rtt_modifier_low),
                          double(params.nack_rtt_modifier_high),
                          double(params.pli_throttle_time_ms),
                          double{params.pli_rtt_multiplier},
                          double(retxr.enabled_bitmask),
                          double(retxr.num_retx),
                          double(retxr.retx_time_ms)};
    std::ranges::copy(all, values);
}

// Casting to an integer drops the fraction, so 2.9 becomes 2. The numbers must fit their target
// types, because an out-of-range conversion is undefined.
void write_decoder_params(const double (&values)[DECODER_PARAMS], stream_params* params)
{
    auto& retxr = params->rtcp_pkt_retxr_config;
    params->pli_key_frame_pct = static_cast<int32_t>(values[0]);
    params->nack_rtt_modifier_low = static_cast<int32_t>(values[1]);
    params->nack_rtt_modifier_high = static_cast<int32_t>(values[2]);
    params->pli_throttle_time_ms = static_cast<uint32_t>(values[3]);
    params->pli_rtt_multiplier = static_cast<float>(values[4]);
    retxr.enabled_bitmask = static_cast<uint32_t>(values[5]);
    retxr.num_retx = static_cast<int32_t>(values[6]);
    retxr.retx_time_ms = static_cast<uint32_t>(values[7]);
}

/// With the sessions' lock held.
void update_retransmitter(pjmedia_vid_stream* stream)
{
    // The retransmitter is made for the first configuration with a bit set. From then on it stays
    // and is merely reconfigured, even when the bitmask returns to 0.
    const ko_rtcp_pkt_retxr_config& config = stream->info.tuning.strm_param.rtcp_pkt_retxr_config;
    if (stream->retxr)
        ko_rtcp_pkt_retxr_update_config(stream->retxr, config);
    else if (config.enabled_bitmask)
        ko_rtcp_pkt_retxr_create(stream->pool, config, MAX_RTCP_DATAGRAM, &stream->retxr);
}

/// Holds all locks under which settings are read.
class PJ_GUARD_TYPE settings_guard {
public:
    // Calls stream->mutex() at once, so functions that accept a null stream must test for it
    // before they create the guard.
    explicit settings_guard(const pjmedia_vid_stream* stream) PJ_LOCKS(video_receiver_mutex) PJ_UNCHECKED
        : channel_(stream->mutex()),
          sessions_(video_rtcp_mutex())
    {
    }
    ~settings_guard() PJ_UNLOCKS {}

private:
    // Members are locked in the order of their declaration, whatever the initialiser list says,
    // and released in reverse. Swapping these two would swap the lock order for every user of the
    // guard.
    pj_mutex_guard channel_;
    std::lock_guard<std::recursive_mutex> sessions_;
};

void set_resolution(pjmedia_vid_stream* stream, const pjmedia_video_format_detail& video)
{
    constexpr int32_t FIRST_WIDTH_EVENT = 101, OTHER_WIDTH_EVENT = 108;
    if (!stream->sender->sizes.set(video.width, video.height))
        return;
    const size_t bucket = video_size_times::index_of(video.width);
    // The last bucket has no event of its own and maps to 108. The others count up from 101, so
    // bucket 2 gives 103.
    const bool is_known = bucket + 1 < std::size(pjmedia_vid_resolution_stat().msec);
    vid_stream_log_stream_event_now(stream,
                                    is_known ? FIRST_WIDTH_EVENT + static_cast<int32_t>(bucket) : OTHER_WIDTH_EVENT);
    PJ_LOG(4, SENDER, "video encoder format change, new resolution: %ux%u", video.width, video.height);
}

// ---- parts of the settings; the caller holds their locks ----

void update_mtu(pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info)
{
    // vid_stream_change_encode_mtu reads these values from stream->info, so they must be stored
    // before it runs. A receiver just keeps them.
    pjmedia_vid_stream_info& own = stream->info;
    own.tuning.reserve_trov_in_vid_enc_mtu = info.tuning.reserve_trov_in_vid_enc_mtu;
    own.tuning.trov_size = info.tuning.trov_size;
    own.mtu = info.mtu;
    own.address_family = info.address_family;
    if (stream->sender)
        vid_stream_change_encode_mtu(stream);
}

void update_simulcast(pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info)
{
    // Changes stored settings alone. A layer's RTP session gets its probation length from them
    // when video_setup_layer runs.
    stream->info.simulcast = info.simulcast;
    std::ranges::copy(info.layer_ssrc, stream->info.layer_ssrc);
    pjmedia_vid_stream_tuning& tuning = stream->info.tuning;
    tuning.rx_pkt_cache_capacity = info.tuning.rx_pkt_cache_capacity;
    tuning.rx_pkt_cache_stale_threshold_ms = info.tuning.rx_pkt_cache_stale_threshold_ms;
    tuning.probation_min_sequential = info.tuning.probation_min_sequential;
    tuning.min_passive_rx_pkt_to_flip = info.tuning.min_passive_rx_pkt_to_flip;
}

void update_feedback(pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info) PJ_UNDER(video_receiver_mutex)
{
    // The loss helper belongs to the receiver, so a sender returns with its stored loss_config and
    // feedback tuning unchanged.
    if (!stream->receiver)
        return;
    stream->info.loss_config = info.loss_config;
    plrh_set_config(stream->receiver->losses, info.loss_config);
    pjmedia_vid_stream_tuning& tuning = stream->info.tuning;
    tuning.afb_interval = info.tuning.afb_interval;
    tuning.peer_low_bwe = info.tuning.peer_low_bwe;
    tuning.peer_high_bwe = info.tuning.peer_high_bwe;
    video_update_afb_module(stream);
}

void update_requests(pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info)
{
    // Copied field by field, so that the rest of strm_param, such as the retransmission settings,
    // stays as other calls have left it.
    const stream_params& params = info.tuning.strm_param;
    stream_params& own = stream->info.tuning.strm_param;
    own.rtt_based_pli_timer = params.rtt_based_pli_timer;
    own.pli_rtt_multiplier = params.pli_rtt_multiplier;
    own.pli_throttle_time_ms = params.pli_throttle_time_ms;
    own.imm_pli_after_kf_err = params.imm_pli_after_kf_err;
    own.nack_pli_threshold_for_ss = params.nack_pli_threshold_for_ss;
    own.gcall_use_pli_timer = params.gcall_use_pli_timer;
    own.pli_resp_throttle_time_ms = params.pli_resp_throttle_time_ms;
    // No logger given means keeping the present one, and the present one given again is not
    // registered twice. The participant_id changes only together with the logger.
    if (!info.ts_logger || info.ts_logger == stream->info.ts_logger)
        return;
    // Deregistering is handed just the stream, so it runs while stream->info still names the old
    // logger.
    vid_stream_deregister_ts_events(stream);
    stream->info.ts_logger = info.ts_logger;
    stream->info.participant_id = info.participant_id;
    vid_stream_register_ts_events(stream);
}

// Rows run from top to bottom, and a row runs if any of its bits is asked for.
// PJMEDIA_VID_STREAM_UPDATE_SFU therefore sets both is_sfu and hbh_nack, while
// PJMEDIA_VID_STREAM_UPDATE_HBH_NACK sets hbh_nack alone.
constexpr struct {
    uint32_t parts;  ///< any of them
    void (*apply)(pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info);
} UPDATES[] = {
    {PJMEDIA_VID_STREAM_UPDATE_GROUP,
     [](pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info) {
         stream->info.is_group_call = info.is_group_call;
     }},
    {PJMEDIA_VID_STREAM_UPDATE_SFU,
     [](pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info) { stream->info.is_sfu = info.is_sfu; }},
    {PJMEDIA_VID_STREAM_UPDATE_SFU | PJMEDIA_VID_STREAM_UPDATE_HBH_NACK,
     [](pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info) { stream->info.hbh_nack = info.hbh_nack; }},
    {PJMEDIA_VID_STREAM_UPDATE_MTU, update_mtu},
    {PJMEDIA_VID_STREAM_UPDATE_SSRCS,
     [](pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info) {
         stream->info.tx_ssrc = info.tx_ssrc;
         stream->info.rx_ssrc = info.rx_ssrc;
     }},
    {PJMEDIA_VID_STREAM_UPDATE_SIMULCAST, update_simulcast},
    {PJMEDIA_VID_STREAM_UPDATE_FEEDBACK, update_feedback},
    {PJMEDIA_VID_STREAM_UPDATE_REQUESTS, update_requests},
};

}  // namespace

// Three settings are taken over even when parts is 0: approximates_loss, enable_process_afb_async
// and jb_reset_after_pause_ms. The caller must fill them in on each call, whichever bits it
// passes.
pj_status_t pjmedia_vid_stream_update_info(pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info,
                                           uint32_t parts)
{
    if (!stream)
        return pj_invalid_arg();
    const settings_guard lock(stream);
    stream->info.approximates_loss = info.approximates_loss;
    stream->info.tuning.enable_process_afb_async = info.tuning.enable_process_afb_async;
    for (const auto& update : UPDATES) {
        if (parts & update.parts)
            update.apply(stream, info);
    }
    const uint32_t old =
        std::exchange(stream->info.tuning.jb_reset_after_pause_ms, info.tuning.jb_reset_after_pause_ms);
    // Changing from 500 to 0 on a receiver that is not running empties the jitter buffer at once;
    // 500 to 200, or 0 to 0, does not. The test needs the old value, which is why it was exchanged
    // rather than overwritten.
    if (stream->receiver && old > 0 && info.tuning.jb_reset_after_pause_ms == 0 && !stream->is_running())
        video_empty_jitter_buffer(stream);
    return PJ_SUCCESS;
}

void pjmedia_vid_stream_copy_info(const pjmedia_vid_stream* stream, pjmedia_vid_stream_info* out)
{
    // Both locks are held so that the copy cannot contain half of an update. The stream must not
    // be null.
    const settings_guard lock(stream);
    *out = stream->info;
}

void pjmedia_vid_stream_set_ts_logger(pjmedia_vid_stream* stream, ko_ts_logger* logger)
{
    if (!stream || !logger) {
        pj_invalid_arg();
        return;
    }
    const settings_guard lock(stream);
    if (stream->info.ts_logger == logger)
        return;
    // The same order as in update_requests: leave the old logger, swap, join the new one. Here
    // participant_id stays as it is.
    vid_stream_deregister_ts_events(stream);
    stream->info.ts_logger = logger;
    vid_stream_register_ts_events(stream);
}

pj_status_t pjmedia_vid_stream_get_channel_port(pjmedia_vid_stream* stream, pjmedia_dir dir, pjmedia_port** out)
{
    // A stream has a port for its own direction alone, so asking for the other one is an error.
    // The pointer handed out leads into the stream's channel and is good no longer than that.
    if (!stream || !out || dir != stream->info.dir)
        return pj_invalid_arg();
    *out = &stream->channel()->port;
    return PJ_SUCCESS;
}

// ---- the codec ----

pj_status_t pjmedia_vid_stream_set_enc_format(pjmedia_vid_stream* stream, const pjmedia_format& format,
                                              const ko_vid_encoder_params& encoder_param, int32_t bandwidth,
                                              bool shows_screen)
{
    // Leaves an order and does not touch the encoder. While is_format_ahead is set,
    // pjmedia_vid_stream_get_wanted_codec_param reports this format and these parameters in place
    // of those in force. A second call overwrites the first.
    video_sender* sender = stream ? stream->sender : nullptr;
    if (!sender)
        return pj_invalid_arg();
    const pj_mutex_guard lock(sender->packet_mutex);
    video_orders& orders = sender->orders;
    orders.has_format = orders.is_format_ahead = true;
    orders.format = format;
    orders.encoder_param = encoder_param;
    orders.bandwidth = bandwidth;
    orders.shows_screen = shows_screen;
    set_resolution(stream, format.vid);
    return PJ_SUCCESS;
}

// Gives the bandwidth of the latest order, whether or not the encoder has taken it up. 0 also
// stands for a null stream or one without a sender.
int32_t pjmedia_vid_stream_get_info_setting(const pjmedia_vid_stream* stream)
{
    if (!stream || !stream->sender)
        return 0;
    const pj_mutex_guard lock(stream->sender->packet_mutex);
    return stream->sender->orders.bandwidth;
}

void pjmedia_vid_stream_update_codec_masks(pjmedia_vid_stream* stream, uint32_t enc_mask, uint32_t dec_mask)
{
    if (!stream)
        return;
    {
        const settings_guard lock(stream);
        uint32_t& own = stream->sender ? stream->info.enc_mask : stream->info.dec_mask;
        // Codecs are added here and never removed: an own mask of 1 and a given 2 make 3. A given
        // 1 would change nothing, and the function returns before the transport is touched.
        const uint32_t wanted = own | (stream->sender ? enc_mask : dec_mask);
        if (std::exchange(own, wanted) == wanted)
            return;
        PJ_LOG(3, SENDER, "pjmedia_vid_stream_update_codec_masks: updated %s %u",
               stream->sender ? "enc_mask" : "dec_mask", wanted);
    }
    // Runs after the block has released both locks, so the transport is not called with the guard
    // held. Pairs already attached are skipped. For a receiver the new mask matters only under
    // kVideoCodecSchemeNone, as further_codecs shows.
    attach_vid_stream_transport_callbacks(stream);
}

void pjmedia_vid_stream_update_codec_params(pjmedia_vid_stream* stream, const ko_vid_rc_params& params, bool apply)
{
    if (!stream)
        return;
    const settings_guard lock(stream);
    pjmedia_vid_codec_param& param = stream->info.codec_param;
    param.common_param = params.common_param;
    param.encoder_param = params.encoder_param;
    param.decoder_param = params.decoder_param;
    PJ_LOG(3, SENDER, "Updated non-dyn codec params in vid_stream");
    // A codec need not have copy_settings. Without it, or without apply, the parameters are stored
    // and the codec is not told.
    if (apply && stream->codec->op->copy_settings)
        stream->codec->op->copy_settings(stream->codec, &param);
}

// ---- lost packets ----

void pjmedia_vid_stream_update_stream_params(pjmedia_vid_stream* stream, const stream_params& params)
{
    if (!stream)
        return;
    const settings_guard lock(stream);
    // Notes the numbers as told without publishing them, so a following
    // pjmedia_vid_stream_set_dyn_params with the same eight publishes no event.
    read_decoder_params(params, stream->told_decoder_params);
    stream->info.tuning.strm_param = params;
    update_retransmitter(stream);
    PJ_LOG(3, SENDER, "Updated stream params");
}

void pjmedia_vid_stream_set_dyn_params(pjmedia_vid_stream* stream, const stream_params& params)
{
    if (!stream)
        return;
    const settings_guard lock(stream);
    stream->info.tuning.strm_param = params;
    update_retransmitter(stream);
    pjmedia_event_decoder_params event;
    read_decoder_params(params, event.values);
    // An event goes out when it is wanted and a number differs from those last told. With
    // publishing off, told_decoder_params stays as it was, so a later call with publishing on
    // still notices what has changed in between.
    if (!params.publish_dyn_params_to_dec || std::ranges::equal(event.values, stream->told_decoder_params))
        return;
    std::ranges::copy(event.values, stream->told_decoder_params);
    video_stream_publish<PJMEDIA_EVENT_DECODER_PARAMS_CHANGED>(stream, event);
}

// Takes the eight numbers in the order of read_decoder_params, for a receiver alone. Other fields
// of strm_param and told_decoder_params are left as they were.
void dec_dyn(pjmedia_vid_stream* stream, const double (&values)[8])
{
    if (!stream || !stream->receiver)
        return;
    const settings_guard lock(stream);
    write_decoder_params(values, &stream->info.tuning.strm_param);
    update_retransmitter(stream);
    PJ_LOG(3, SENDER, "dec_dyn Params updated");
}

void pjmedia_vid_stream_enable_fec(pjmedia_vid_stream* stream, bool on)
{
    video_sender* sender = stream ? stream->sender : nullptr;
    if (!sender)
        return;
    const pj_mutex_guard lock(sender->packet_mutex);
    // Asking for the present state again returns here, so a repeated call with on does not order
    // another restart.
    if (std::exchange(sender->orders.fec_is_on, on) == on)
        return;
    PJ_LOG(4, SENDER, "pjmedia_vid_stream_enable_fec: %d", on);
    // Turning FEC off also withdraws a restart that is still waiting.
    sender->orders.restarts_fec = on;
}

pj_status_t pjmedia_vid_stream_set_fec_ratio(pjmedia_vid_stream* stream, float ratio, bool protects_key_frames,
                                             int32_t mode)
{
    constexpr float LEAST_SHARE = 16;
    video_sender* sender = stream ? stream->sender : nullptr;
    if (!sender || !sender->fec)
        return PJ_EINVAL;
    const pj_mutex_guard lock(sender->packet_mutex);
    video_orders& orders = sender->orders;
    orders.fec.fec_ratio = ratio;
    // The least number of FEC packets is this share of 16, rounded down: 0.25 gives 4, 0.05 gives
    // 0, and 1.5 is held to 1 and gives 16. The clamp keeps the product within uint8_t, while
    // fec_ratio itself is stored as given.
    orders.fec.min_fec_packets = static_cast<uint8_t>(std::clamp(ratio, 0.0F, 1.0F) * LEAST_SHARE);
    orders.protects_key_frames = protects_key_frames;
    orders.fec.fec_mode = static_cast<pjmedia_rtp_fec_mode>(mode);
    orders.has_protection = true;
    PJ_LOG(4, SENDER, "FEC ratio used: %g, Mode: %d", ratio, mode);
    return PJ_SUCCESS;
}

void pjmedia_vid_stream_get_fec_stat(const pjmedia_vid_stream* stream, pjmedia_rtp_fec_setting* out, bool* is_on)
{
    // A receiver reports the FEC settings of its info and counts as on when its FEC receiver
    // exists. A sender reports its orders, which are the latest asked for and may be ahead of
    // those in use.
    if (!stream->sender) {
        const pj_mutex_guard lock(stream->receiver->mutex());
        *out = stream->info.fec;
        *is_on = stream->receiver->fec.receiver != nullptr;
        return;
    }
    const pj_mutex_guard lock(stream->sender->packet_mutex);
    *out = stream->sender->orders.fec;
    *is_on = stream->sender->orders.fec_is_on;
}

// ---- what the headers tell ----

void pjmedia_vid_stream_set_fast_remb_enabled(pjmedia_vid_stream* stream, bool enabled)
{
    if (!stream || !stream->sender)
        return;
    // This order, shared with pjmedia_vid_stream_set_fast_rr_params, has to stay: two threads
    // taking the locks in opposite orders could block each other for good.
    const std::lock_guard settings(video_rtcp_mutex());
    const pj_mutex_guard lock(stream->sender->packet_mutex);
    stream->info.tuning.enable_fast_remb = enabled;
    video_update_fast_extensions(stream);
}

void pjmedia_vid_stream_set_fast_rr_params(pjmedia_vid_stream* stream, bool enabled, uint32_t interval_ms,
                                           int32_t handling_policy)
{
    if (!stream || !stream->sender)
        return;
    const std::lock_guard settings(video_rtcp_mutex());
    const pj_mutex_guard lock(stream->sender->packet_mutex);
    pjmedia_vid_stream_tuning& tuning = stream->info.tuning;
    tuning.enable_fast_rr = enabled;
    tuning.fast_rr_handling_policy = handling_policy;
    pjmedia_rtp_extender* extender = stream->sender->rtp.media.kinds.fast_rr;
    // The exchange stands before the test of extender, so the new interval is stored even when the
    // media session has no such extender.
    if (std::exchange(tuning.fast_rr_send_interval_ms, interval_ms) != interval_ms && extender)
        fast_rr_extender_set_send_interval(extender, interval_ms);
    // Done even when the interval is unchanged, because enabled may have changed.
    for (const video_rtcp_peer& peer : std::span(stream->peers).first(stream->peer_count))
        peer.session->interval_b = {.enabled = enabled, .length_ms = interval_ms};
    video_update_fast_extensions(stream);
}

void pjmedia_vid_stream_count_vid_pause(pjmedia_vid_stream* stream, uint32_t reports)
{
    video_sender* sender = stream ? stream->sender : nullptr;
    if (!sender) {
        pj_invalid_arg();
        return;
    }
    sender->reporting.vid_pauses++;
    // Replaces what is left from an earlier pause and does not add to it: 2 left and 5 given make
    // 5.
    sender->reporting.pause_reports_left = reports;
}

// ---- plain values ----

void pjmedia_vid_stream_set_codec_sub_type(pjmedia_vid_stream* stream, uint32_t kbps)
{
    // What changes is rx_throttled_kbps in the tuning; no codec setting is touched.
    const std::lock_guard settings(video_rtcp_mutex());
    stream->info.tuning.rx_throttled_kbps = kbps;
}

void pjmedia_vid_stream_mark_codec_switch(pjmedia_vid_stream* stream)
{
    stream->codec_switch_is_pending = true;
}

void pjmedia_vid_stream_set_audio_stream(pjmedia_vid_stream* stream, pjmedia_stream* audio)
{
    stream->audio = audio;
}

pjmedia_dir pjmedia_vid_stream_get_dir(const pjmedia_vid_stream* stream)
{
    return stream ? stream->info.dir : PJMEDIA_DIR_NONE;
}

void pjmedia_vid_stream_get_codec_param(const pjmedia_vid_stream* stream, pjmedia_vid_codec_param* out)
{
    // The sessions' lock is enough for reading, as pjmedia_vid_stream_update_codec_params holds it
    // too while it writes.
    const std::lock_guard lock(video_rtcp_mutex());
    *out = stream->info.codec_param;
}

void pjmedia_vid_stream_get_wanted_codec_param(const pjmedia_vid_stream* stream, pjmedia_vid_codec_param* out)
{
    video_orders orders;
    if (stream->sender) {
        // The orders are copied and packet_mutex is released before
        // pjmedia_vid_stream_get_codec_param takes the sessions' lock. Holding both here would
        // reverse the order used by pjmedia_vid_stream_set_fast_remb_enabled.
        const pj_mutex_guard lock(stream->sender->packet_mutex);
        orders = stream->sender->orders;
    }
    pjmedia_vid_stream_get_codec_param(stream, out);
    // An order still ahead replaces the encoder's format and parameters; the rest, such as the
    // decoder's part, comes from the info.
    if (orders.is_format_ahead) {
        out->enc_fmt = orders.format;
        out->encoder_param = orders.encoder_param;
    }
}

ko_video_codec_scheme pjmedia_vid_stream_get_encoded_scheme(const pjmedia_vid_stream* stream)
{
    if (!stream)
        return kVideoCodecSchemeNone;
    pjmedia_vid_codec_param param;
    // Goes by the stored format, so an order that is still ahead does not show here.
    pjmedia_vid_stream_get_codec_param(stream, &param);
    switch (param.enc_fmt.id) {
        case PJMEDIA_FORMAT_H264:
        case PJMEDIA_FORMAT_H265:
            return kVideoCodecSchemeH26X;
        case PJMEDIA_FORMAT_VP8:
            return kVideoCodecSchemeVPX;
        default:
            return kVideoCodecSchemeNone;
    }
}

uint32_t pjmedia_vid_stream_get_codec_pt(const pjmedia_vid_stream* stream)
{
    // The result is the receiver's dec_fmt_id, read without a mutex, and not an RTP payload type.
    // A null stream or one without a receiver gives 0.
    return stream && stream->receiver ? stream->receiver->dec_fmt_id.load() : 0;
}
