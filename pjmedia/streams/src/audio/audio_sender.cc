/// The half of an audio stream that sends: its making, its header extensions and its clock.

#include <algorithm>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/random.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/codec.h>
#include <pjmedia/rtp_extenders.h>

#include "audio_stream.h"

namespace {

constexpr uint32_t DEFAULT_CACHE_ENTRIES = 63;

// Each session resumes from its own slot in last_tx_seq: 0 for media, 1 for FEC, 2 for NACK. Keep
// these indexes in step with whatever fills the array.
pj_status_t setup_sessions(audio_sender* sender, const pjmedia_stream_info& info)
{
    pjmedia_rtp_session_setup(&sender->rtp.media, info.tx_pt.media, info.tx_ssrc.media, info.last_tx_seq[0],
                              &info.pt_remap);
    pjmedia_rtp_session_setup(&sender->rtp.fec, info.tx_pt.fec, info.tx_ssrc.fec, info.last_tx_seq[1], &info.pt_remap);
    return pjmedia_rtp_session_setup(&sender->rtp.nack, info.tx_pt.nack, info.tx_ssrc.nack, info.last_tx_seq[2],
                                     &info.pt_remap);
}

pj_status_t create_caches(audio_sender* sender, pj_pool_t* pool, const pjmedia_stream_info& info)
{
    if (const pj_status_t status =
            ko_stream_cache_create(pool, DEFAULT_CACHE_ENTRIES, AUDIO_MAX_PACKET, &sender->cache))
        return status;
    // The second cache is optional. With FEC off or a size of 0 this still returns success and
    // fec_cache stays as it was, so users of it must allow for there being none.
    const uint32_t fec_entries = info.tuning.fec.opus_fec_cache_size;
    return info.tuning.fec.fec_mode != PJMEDIA_STREAM_FEC_OFF && fec_entries
               ? ko_stream_cache_create(pool, fec_entries, AUDIO_MAX_PACKET, &sender->fec_cache)
               : PJ_SUCCESS;
}

pjmedia_rtp_fec_setting fec_setting(const pjmedia_stream_info& info)
{
    const pjmedia_stream_tuning& tuning = info.tuning;
    return {.fec_ratio = tuning.fec.audio_oob_fec_ratio,
            .block_max_frames = tuning.fec.audio_oob_fec_max_pkts,
            .min_fec_packets = tuning.fec.audio_oob_fec_min_pkts,
            .fec_mode = tuning.fec.enable_audio_oob_fec_feature ? PJMEDIA_RTP_FEC_RANDOM : PJMEDIA_RTP_FEC_OFF,
            .fec_ssrc = info.tx_ssrc.fec,
            .media_ssrc = info.tx_ssrc.media};
}

// ---- header extensions ----

pj_status_t create_rtp_extender(const pjmedia_stream* stream, uint8_t id, pjmedia_rtp_extenders* kinds,
                                pjmedia_rtp_extender** out)
{
    const pjmedia_stream_info& info = stream->info;
    const pjmedia_stream_tuning& tuning = info.tuning;
    pj_pool_t* pool = stream->pool;
    // The factory call is an argument, so it has run and filled *out before this body copies the
    // pointer into its slot in kinds. The status passes through unchanged.
    const auto create = [out](pjmedia_rtp_extender** kind, pj_status_t status) {
        *kind = *out;
        return status;
    };
    switch (id) {
        case PJMEDIA_RTP_EXT_AUDIO_LEVEL:
            return create(&kinds->audio_level, audio_level_extender_create(pool, out));
        case PJMEDIA_RTP_EXT_FRAME_INFO:
            return create(&kinds->frame_info, media_frame_info_extender_create(pool, out));
        case PJMEDIA_RTP_EXT_INITIAL_BANDWIDTH:
            return create(&kinds->initial_bandwidth,
                          initial_bandwidth_extender_create(pool, info.initial_uplink, info.initial_downlink,
                                                            info.tells_initial_bandwidth, out));
        // This kind has no slot in kinds, so audio_stream_update_extenders cannot retune it later.
        // The clock is passed in Hz: 48 kHz becomes 48000.
        case PJMEDIA_RTP_EXT_SHORT_OFFSET:
            return short_offset_extender_create(pool, info.rtp_clock_khz * 1000, 0, &info.call_ref,
                                                tuning.short_offset_precise, tuning.enable_short_offset_build, out);
        case PJMEDIA_RTP_EXT_FAST_RAMP:
            return create(&kinds->fast_ramp, fast_ramp_extender_create(pool, tuning.enable_fr_build_ext, out));
        case PJMEDIA_RTP_EXT_LOSS_INFO:
            return create(&kinds->loss_info, loss_info_extender_create(pool, tuning.loss_info_ext_int_msec, out));
        case PJMEDIA_RTP_EXT_FAST_REMB: {
            const pj_status_t status =
                fast_remb_extender_create(pool, tuning.fast_remb_params.fast_remb_send_interval_ms, false, out);
            // Only a successful creation leaves an extender in *out to set a bit rate on.
            if (status == PJ_SUCCESS)
                fast_remb_extender_set_bitrate(*out, RTP_EXT_NO_BITRATE, false);  // until there is an estimate
            return create(&kinds->fast_remb, status);
        }
        case PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION:
            return create(
                &kinds->stream_subscription,
                stream_subscription_extender_create(pool, tuning.send_rtp_hdr_ext_stream_subscription_timeout_ms, out));
        // The caller logs this status as a failure, leaves the type's flag clear and goes on to
        // the next id.
        default:
            PJ_LOG(3, AUDIO_STREAM_SENDER, "Unrecognized RTP extension type %d in create_rtp_extender", id);
            return PJ_EIGNORED;
    }
}

// Bit id - 1 of types stands for extension id, so 0b101 asks for ids 1 and 3. One that fails does
// not stop the rest.
void create_rtp_extenders_of_types(const pjmedia_stream* stream, pjmedia_rtp_session* rtp, uint32_t types)
{
    // This comes before the loop and does not depend on types, so a call with an empty mask still
    // sets up zero rate.
    if (!rtp->remap.enabled && stream->info.tuning.zero_rate_sig == 1)
        pjmedia_rtp_session_use_zero_rate(rtp, stream->pool);
    for (uint8_t id = 1; id <= PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION; id++) {
        if (!(types & 1U << (id - 1)))
            continue;
        pjmedia_rtp_extender* extender = nullptr;
        pj_status_t status = create_rtp_extender(stream, id, &rtp->kinds, &extender);
        if (status == PJ_SUCCESS)
            status = pjmedia_rtp_session_add_extender(rtp, extender, stream->pool);
        if (status == PJ_SUCCESS) {
            // Only extenders that were both created and added are flagged.
            // audio_stream_update_extenders relies on this to skip those present and to try failed
            // ones again.
            rtp->ext_flags |= 1U << (id - 1);
            PJ_LOG(3, AUDIO_STREAM_SENDER, "Enabling RTP extension type %d on encode", id);
        } else {
            PJ_LOG(2, AUDIO_STREAM_SENDER, "Failed to create RTP extension (%d) type %d on encode", status, id);
        }
    }
}

}  // namespace

// Builds the sender from the stream's pool. The order matters: the MTU and timestamp helpers reach
// the sender through stream->sender, and the timestamp helper reads the media session's header, so
// both must follow the assignment and setup_sessions. If an allocation or a cache fails,
// stream->sender is not set.
pj_status_t audio_sender_create(pjmedia_stream* stream)
{
    const pjmedia_stream_info& info = stream->info;
    auto* sender = pj_pool_new<audio_sender>(stream->pool);
    // Zeroed 16-bit samples are silence, and one frame of them is enough to be reused.
    void* silence = pj_pool_calloc(stream->pool, stream->samples_per_frame, sizeof(int16_t));
    if (!sender || !silence)
        return PJ_ENOMEM;
    sender->silence = static_cast<const int16_t*>(silence);
    if (const pj_status_t status = create_caches(sender, stream->pool, info))
        return status;
    stream->sender = sender;
    setup_sessions(sender, info);
    sender->zero_rate = first_zero_rate_state(info.tuning.zero_rate_sig);
    constexpr uint32_t LEAST_REPORT_MS = 4500, SPREAD_MS = 1000;
    // The interval is a random 4500 to 5499 ms in RTP units, which at 48 kHz is 216000 to 263952.
    // The spread keeps streams that start together from reporting in step.
    sender->reporting.interval = info.rtp_clock_khz * (LEAST_REPORT_MS + pj_rand() % SPREAD_MS);
    sender->start = pj_now();
    audio_stream_change_encode_mtu(stream);
    // An empty time means now, and force skips the tolerance check, so the first timestamp already
    // matches the time elapsed since call_ref.
    update_rtp_session_ts(stream, {}, true);
    return pjmedia_rtp_fec_sender_create(stream->pool, fec_setting(info), &sender->fec);
}

void audio_sender_destroy(pjmedia_stream* stream)
{
    audio_sender* sender = stream->sender;
    // At least 1 ms, so that a stream destroyed at once does not divide by zero. Bits per
    // millisecond equal kbps: 60000 bytes in 10000 ms give 48.
    const uint32_t msec = std::max(pj_msec_since(sender->start), 1U);
    PJ_LOG(3, AUDIO_STREAM_SENDER, "pjmedia_stream_destroy: Estimated audio bit rate in kbps = %f",
           sender->counters.rtp_bytes * 8.0 / msec);
    ko_stream_cache_destroy(sender->cache);
    ko_stream_cache_destroy(sender->fec_cache);
}

// Runs once per sender. The flag is set before the work, so a later call does not retry extensions
// that failed here.
void create_rtp_extenders(pjmedia_stream* stream)
{
    audio_sender* sender = stream->sender;
    if (sender->has_extenders)
        return;
    sender->has_extenders = true;
    create_rtp_extenders_of_types(stream, &sender->rtp.media, stream->info.rtp_ext_mask);
    if (sender->fec)
        create_rtp_extenders_of_types(stream, &sender->rtp.fec, stream->info.rtp_ext_mask);
    // The empty mask gives the NACK session no extensions, only the zero rate setup.
    if (stream->info.tuning.nack.oob_nack & 1)
        create_rtp_extenders_of_types(stream, &sender->rtp.nack, 0);
    // The extender this switches on or off exists only from here on.
    audio_stream_update_fast_remb(stream);
}

// Only loss info and fast REMB can be added to a running stream; other wanted bits are dropped.
// The mask is stored before the early return so that create_rtp_extenders finds the new bits
// later.
void audio_stream_update_extenders(pjmedia_stream* stream, uint32_t wanted_mask)
{
    constexpr uint32_t MASK = 1U << (PJMEDIA_RTP_EXT_LOSS_INFO - 1) | 1U << (PJMEDIA_RTP_EXT_FAST_REMB - 1);
    audio_sender* sender = stream->sender;
    stream->info.rtp_ext_mask |= wanted_mask & MASK;
    if (!sender->has_extenders)
        return;  // they come with the first peer
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    for (pjmedia_rtp_session* rtp : {&sender->rtp.media, &sender->rtp.fec}) {
        if (rtp == &sender->rtp.fec && !sender->fec)
            continue;
        // Types already flagged are masked out, so none is added twice. If both are wanted and
        // loss info is present, only fast REMB is created.
        create_rtp_extenders_of_types(stream, rtp, wanted_mask & MASK & ~rtp->ext_flags);
        const pjmedia_rtp_extenders& kinds = rtp->kinds;
        if (kinds.loss_info) {
            kinds.loss_info->enabled = tuning.enable_loss_info_ext;
            kinds.loss_info->interval_ms = tuning.loss_info_ext_int_msec;
        }
        // Only the interval is set here; audio_stream_update_fast_remb decides whether it is
        // enabled, and does so for the media session alone.
        if (kinds.fast_remb)
            kinds.fast_remb->interval_ms = tuning.fast_remb_params.fast_remb_send_interval_ms;
        if (kinds.stream_subscription)
            kinds.stream_subscription->interval_ms = tuning.send_rtp_hdr_ext_stream_subscription_timeout_ms;
    }
}

void audio_stream_update_fast_remb(pjmedia_stream* stream)
{
    const pjmedia_stream_info& info = stream->info;
    pjmedia_rtp_extender* extender = stream->sender->rtp.media.kinds.fast_remb;
    if (!extender)
        return;
    // All peers get the header, and it tells what one of them may send.
    const bool enable = info.tuning.enable_fast_remb && !info.tuning.video_has_remb && !info.is_sfu &&
                        stream->peer_count == 1 &&
                        (!info.subscribes_to_streams || info.tuning.fast_remb_params.parallel_remb);
    const bool was_enabled = rtp_extender_get_enabled(extender);
    if (enable == was_enabled)
        return;
    fast_remb_extender_set_enable(extender, enable);
    PJ_LOG(4, "rtp_ext", "EXT_HDR: setting fast REMB enable from %d to %d, stream: %s", was_enabled, enable,
           stream->name);
}

void audio_stream_change_encode_mtu(pjmedia_stream* stream)
{
    constexpr uint32_t LEAST_MTU = 101;
    constexpr uint32_t IP6_ADDED = 20;
    const bool is_known = stream->info.mtu != 0;
    // An unknown MTU counts as IPv6, whose header is 20 bytes longer than that of IPv4, so the
    // result fits either family. This must look at the stored MTU, before the replacement below
    // hides a 0.
    const bool is_ip6 = !is_known || stream->info.address_family == PJ_AF_INET6;
    uint32_t mtu = stream->info.mtu;
    // Values of 100 or less, 0 included, are replaced by the maximum and not raised to the
    // minimum. The upper limit is also the size of the sender's packet buffers.
    if (mtu < LEAST_MTU || mtu > AUDIO_MAX_PACKET)
        mtu = AUDIO_MAX_PACKET;
    stream->sender->encode_mtu = mtu - AUDIO_BELOW_RTP - (is_ip6 ? IP6_ADDED : 0);
    PJ_LOG(4, AUDIO_STREAM_SENDER, "change_encode_mtu = %u, subtracted IP and UDP header", stream->sender->encode_mtu);
}

// Moves the media session's RTP clock to the time elapsed since call_ref, unless it is already
// near enough. Needs a nonzero clock rate and frame length, as both are divisors.
void update_rtp_session_ts(pjmedia_stream* stream, pj_timestamp recorded, bool force)
{
    const uint32_t clock_khz = stream->info.rtp_clock_khz;
    const uint32_t packet = stream->rtp_per_frame();
    if (recorded.u64 == 0)
        recorded = pj_now();
    const uint64_t elapsed_ms = pj_elapsed_msec64(&stream->info.call_ref, &recorded);
    // Rounds down to a whole frame: 1000 ms at 48 kHz with 2880 units per frame is 48000, which
    // gives 16 frames or 46080. The 64-bit product is cut to 32 bits only at the end, as RTP
    // timestamps wrap.
    const auto expected = static_cast<uint32_t>(elapsed_ms * clock_khz / packet * packet);

    pjmedia_rtp_session& rtp = stream->sender->rtp.media;
    const uint32_t current = pjmedia_rtp_timestamp(&rtp.next.header);
    // Read as signed, the wrapped difference tells direction: 4294966336 becomes -960, one
    // 960-unit frame behind.
    const auto distance = static_cast<int32_t>(current / packet * packet - expected);
    // In 64 bits the product cannot wrap, nor can the absolute value of the lowest 32-bit distance
    // overflow below. 100 ms at 48 kHz allows 4800 units.
    const int64_t tolerance = int64_t{clock_khz} * stream->info.tuning.max_audio_ts_jitter_ms;
    if (!force && std::abs(int64_t{distance}) <= tolerance)
        return;
    PJ_LOG(4, AUDIO_STREAM_SENDER, "update_rtp_session_ts enc_t %u ms => elapsed %u ms", current / clock_khz,
           static_cast<uint32_t>(elapsed_ms));
    // Uses the unrounded current value so that the sum lands exactly on expected. Unsigned
    // wrapping also allows a step back: from 50000 to 46080 it adds 4294963376, which is -3920.
    pjmedia_rtp_session_add_ts(&rtp, expected - current);
}
