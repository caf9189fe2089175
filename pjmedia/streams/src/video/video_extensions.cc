/// The header extensions of the own video.

#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/loss_recovery.h>
#include <pjmedia/probing_controller.h>
#include <pjmedia/rtp_extenders.h>

#include "video/video_stream.h"

namespace {

// Builds the RTP header extensions for the video that is sent and switches some of them on and
// off. video_create_rtp_extenders runs its body once per sender, under the packet mutex, and fills
// the media, FEC and resend sessions according to a mask of types. The extenders that other code
// must reach later are remembered in the kinds of their session or in the sender.
// video_update_fast_extensions then decides from settings, peers and elapsed time whether the
// feedback extensions are active.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;

pj_status_t create_video_rtp_extender(pjmedia_vid_stream* stream, pjmedia_rtp_session* rtp, uint8_t id,
                                      pjmedia_rtp_extender** out)
{
    const pjmedia_vid_stream_info& info = stream->info;
    const pjmedia_vid_stream_tuning& tuning = info.tuning;
    pj_pool_t* pool = stream->pool;
    video_sender* sender = stream->sender;
    const bool is_media = rtp == &sender->rtp.media;
    // The creating call is an argument, so it has run and filled *out before this body copies the
    // pointer. The caller starts with a null pointer, and that is what gets stored if a creator
    // fails without writing one.
    const auto create = [out](pjmedia_rtp_extender** kind, pj_status_t status) {
        *kind = *out;
        return status;
    };
    switch (id) {
        case PJMEDIA_RTP_EXT_FRAME_INFO:
            return create(&rtp->kinds.frame_info, media_frame_info_extender_create(pool, out));
        case PJMEDIA_RTP_EXT_INITIAL_BANDWIDTH:
            return create(&rtp->kinds.initial_bandwidth,
                          initial_bandwidth_extender_create(pool, info.initial_uplink, info.initial_downlink,
                                                            info.tells_initial_bandwidth, out));
        case PJMEDIA_RTP_EXT_SHORT_OFFSET:
            return short_offset_extender_create(pool, VIDEO_CLOCK_KHZ * 1000, 0, &info.call_ref,
                                                tuning.short_offset_precise, tuning.enable_short_offset_build, out);
        case PJMEDIA_RTP_EXT_AUDIO_PIGGYBACK:
            return create(&rtp->kinds.audio_piggyback, audio_piggyback_extender_create(pool, out));
        case PJMEDIA_RTP_EXT_LTR_INDEX:
            // The sender has a single ltr_ext, so a second session would overwrite the one of the
            // media session. The same holds for crc_ext below.
            return is_media ? create(&sender->ltr_ext, ltr_index_extender_create(pool, out)) : PJ_EIGNORED;
        case PJMEDIA_RTP_EXT_FAST_RAMP:
            // Two different extenders share the fast_ramp pointer. Whoever uses it has to check
            // enable_fr_basic first, as video_create_rtp_extenders does for the probing
            // controller.
            if (tuning.strm_param.fr.enable_fr_basic)
                return create(&rtp->kinds.fast_ramp,
                              fast_ramp_extender_create(pool, tuning.strm_param.fr.enable_fr_build_ext, out));
            return create(&rtp->kinds.fast_ramp, probing_extender_create(pool, out));
        case PJMEDIA_RTP_EXT_CRC:
            return is_media ? create(&sender->crc_ext, crc_extender_create(pool, out)) : PJ_EIGNORED;
        case PJMEDIA_RTP_EXT_TRANSPORT_SEQ_NUM:
            // Three extenders compete for this one id, so a session gets at most one: transport
            // numbers first, then fast RR, and fast REMB when neither is enabled.
            if (tuning.enable_transport_seq_num_ext)
                return create(&rtp->kinds.transport_seq_num, transport_seq_num_extender_create(pool, out));
            if (tuning.enable_fast_rr)
                return create(&rtp->kinds.fast_rr,
                              fast_rr_extender_create(pool, tuning.fast_rr_send_interval_ms,
                                                      tuning.fast_rr_params.fast_rr_min_send_interval_ms, out));
            return create(
                &rtp->kinds.fast_remb,
                fast_remb_extender_create(pool, tuning.fast_remb_params.fast_remb_send_interval_ms, true, out));
        case PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION:
            return create(
                &rtp->kinds.stream_subscription,
                stream_subscription_extender_create(pool, tuning.send_rtp_hdr_ext_stream_subscription_timeout_ms, out));
        default:
            PJ_LOG(4, SENDER, "EXT_HDR: Unrecognized RTP extension type %d in create_video_rtp_extender", id);
            return PJ_EIGNORED;
    }
}

// An extension that can't be created or added is logged and passed over; the others still get
// their turn, and ext_flags shows which ones made it.
void create_video_rtp_extenders_of_types(pjmedia_vid_stream* stream, pjmedia_rtp_session* rtp, uint32_t types)
{
    if (!rtp->remap.enabled && stream->info.tuning.zero_rate_sig == 1)
        pjmedia_rtp_session_use_zero_rate(rtp, stream->pool);
    if (rtp->remap.enabled && stream->info.tuning.enable_transport_seq_num_ext)
        pjmedia_rtp_session_use_rfc_bede(rtp, stream->pool);
    // Id 1 is bit 0, so id 3 is asked for with the value 4. The loop ends at
    // PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION, so a type with a higher id would be missed.
    for (uint8_t id = 1; id <= PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION; id++) {
        if (!(types & 1U << (id - 1)))
            continue;
        pjmedia_rtp_extender* extender = nullptr;
        pj_status_t status = create_video_rtp_extender(stream, rtp, id, &extender);
        if (status == PJ_SUCCESS)
            status = pjmedia_rtp_session_add_extender(rtp, extender, stream->pool);
        if (status == PJ_SUCCESS)
            rtp->ext_flags |= 1U << (id - 1);
        else
            PJ_LOG(4, SENDER, "Failed to create RTP extension (%d) type %d on video encode", status, id);
    }
}

}  // namespace

void video_create_rtp_extenders(pjmedia_vid_stream* stream)
{
    video_sender* sender = stream->sender;
    const pj_mutex_guard lock(sender->packet_mutex);
    // Tested and set under the packet mutex, so a second caller can't add the extenders twice.
    if (std::exchange(sender->has_extenders, true))
        return;
    PJ_LOG(4, SENDER, "EXT_HDR:create_video_rtp_extenders_of_types");
    constexpr auto bit = [](uint32_t id) { return 1U << (id - 1); };
    constexpr uint32_t FEC_TYPES = bit(PJMEDIA_RTP_EXT_INITIAL_BANDWIDTH) | bit(PJMEDIA_RTP_EXT_SHORT_OFFSET) |
                                   bit(PJMEDIA_RTP_EXT_AUDIO_PIGGYBACK) | bit(PJMEDIA_RTP_EXT_FAST_RAMP) |
                                   bit(PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION);
    const uint32_t types = stream->info.rtp_ext_mask;
    // The LTR index is added whatever the mask says, because acknowledge_reference writes to it.
    create_video_rtp_extenders_of_types(stream, &sender->rtp.media, types | bit(PJMEDIA_RTP_EXT_LTR_INDEX));
    create_video_rtp_extenders_of_types(stream, &sender->rtp.fec, types & FEC_TYPES);
    // No extensions of its own: resend_apart sends kept packets with the header they already have.
    // The call still settles the header form of the session.
    create_video_rtp_extenders_of_types(stream, &sender->rtp.nack, 0);
    // Only without enable_fr_basic does fast_ramp point to a probing extender, which is the kind
    // the controller is given.
    if (ko_probing_controller* probing = stream->info.probing;
        probing && !stream->info.tuning.strm_param.fr.enable_fr_basic)
        probing->extenders[stream->info.stream_id] = sender->rtp.media.kinds.fast_ramp;
    video_update_fast_extensions(stream);
}

// Creates nothing and sets no timer. An extension held back by a start delay is switched on by the
// first call after the delay has passed.
void video_update_fast_extensions(pjmedia_vid_stream* stream)
{
    const pjmedia_vid_stream_tuning& tuning = stream->info.tuning;
    const pjmedia_rtp_extenders& kinds = stream->sender->rtp.media.kinds;
    const uint32_t elapsed = pj_msec_since(stream->sender->start);
    // They don't name whom they are for.
    const bool is_for_one = !stream->info.is_sfu && !video_has_several_peers(stream);
    if (kinds.fast_remb) {
        // Without delayed_start the delay is 0 and the time test always holds. With a delay of
        // 2000 the extension is off at 1999 ms and on at 2000.
        const uint32_t delay =
            tuning.fast_remb_params.delayed_start ? tuning.fast_remb_params.video_remb_start_delay : 0;
        fast_remb_extender_set_enable(kinds.fast_remb, tuning.enable_fast_remb && is_for_one && elapsed >= delay);
    }
    if (kinds.fast_rr)
        fast_rr_extender_set_enable(
            kinds.fast_rr, tuning.enable_fast_rr && is_for_one && elapsed >= tuning.fast_rr_params.start_delay_ms);
}
