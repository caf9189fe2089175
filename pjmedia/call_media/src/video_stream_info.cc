/// Works out the settings of video streams, and which codecs a call has.

#include "video_stream_info.h"

#include <algorithm>
#include <string>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/media_context.h>
#include <pjmedia/participant_bwe.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/rtp_ext.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_stream_info.h>

#include "audio_stream_info.h"
#include "stream_steps.h"

namespace {

// Builds the description from which a video stream is created or updated. setup_video_stream_info
// narrows the call's codec masks, has refresh_video_stream_info fill in the codec-free part, then
// picks the codec and adds extensions and bandwidth knowledge. The order matters, because the
// refresh blanks the whole struct and the codec choice reads the narrowed masks. The masks, the
// scheme and the priorities live in call_media_state, so what one stream's setup narrows is what
// the next one finds.
constexpr char SENDER[] = "media_api";

// ---- codecs ----

/// Where no peer has a wish, all codecs are equal.
void set_priorities(ko_system_context* context, call_media_state* media)
{
    // One value other than INT32_MIN is enough to leave the array alone. An INT32_MIN beside it
    // then loses: with priorities {INT32_MIN, 0} and both bits set, get_max_value_by_mask drops
    // bit 0.
    if (!std::ranges::all_of(media->dec_priority, [](int32_t priority) { return priority == INT32_MIN; }))
        return;
    const ko_call_info_view call = call_info_of(context);
    PJ_LOG(3, SENDER, "Setting dec priority to 0 %d", call.is_group_call);
    std::ranges::fill(media->dec_priority, 0);
}

void log_codecs(uint32_t mask)
{
    std::string names;
    // Walks single bits upwards and ends with the H.265 bit, so a higher bit in the mask would not
    // be named in the log.
    for (uint32_t codec = 1; codec <= KO_VIDEO_CODEC_H265; codec <<= 1) {
        if (mask & codec)
            names.append(names.empty() ? "" : ",").append(vid_codec_bit_to_name(codec));
    }
    PJ_LOG(3, SENDER, "Outgoing common codec capability:%s", names.c_str());
}

// Runs before every full setup and works on its own earlier result: bits removed from the masks
// here are not put back here.
void update_common_codec_capability(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    const ko_vid_rc_params& params = params_of(context).vid_rc;
    set_priorities(context, &media);
    const auto unless = [](bool is_allowed, uint32_t codec) { return is_allowed ? 0 : codec; };
    // Read before the scheme is reset below. VPX is the mark that fall_back_to_vp8 leaves, and it
    // has to outlast later setups, while other schemes are cleared to none.
    const bool has_fallen_back = media.codec_scheme == kVideoCodecSchemeVPX;
    if (!has_fallen_back)
        media.codec_scheme = kVideoCodecSchemeNone;
    // The lambda gives the bit to clear when a codec is not allowed and 0 when it is, so the
    // results can be joined with | and removed in one step.
    const uint32_t vp9 = unless(params.common_param.enable_vp9, KO_VIDEO_CODEC_VP9);
    // H.264 has to go before the priorities are compared. With H.264 at 2 and VP8 at 1 in the
    // mask, the comparison would otherwise keep H.264 and drop VP8, the one codec that a call in
    // fallback needs.
    media.codec_mask &= ~(unless(!has_fallen_back, KO_VIDEO_CODEC_H264));
    media.codec_mask = get_max_value_by_mask(media.codec_mask, media.dec_priority);
    media.codec_mask &= ~(vp9 | unless(params.encoder_param.enable_h265_enc, KO_VIDEO_CODEC_H265));
    // What can be received is limited by the switches alone. The priorities narrow just the
    // sending mask, so a peer may still send a codec that lost there.
    media.dec_codec_mask &= ~(vp9 | unless(params.decoder_param.enable_h265_dec, KO_VIDEO_CODEC_H265));
    log_codecs(media.codec_mask);
}

// Formats without a case of their own, H.264 among them, get the H.264 payload type.
uint32_t pt_of(uint32_t fmt_id)
{
    switch (fmt_id) {
        case PJMEDIA_FORMAT_H265:
            return PJMEDIA_PT_H265;
        case PJMEDIA_FORMAT_VP8:
            return PJMEDIA_PT_VP8;
        case PJMEDIA_FORMAT_VP9:
            return PJMEDIA_PT_VP9;
        default:
            return PJMEDIA_PT_H264;
    }
}

// Expects param to hold the codec's defaults already and overwrites parts of them: the encoder
// side for the own stream, the decoder side for a peer's.
void set_codec_param(ko_system_context* context, const ko_participant_snapshot& participant, int32_t stream_id,
                     pjmedia_vid_codec_param* param)
{
    const ko_vid_rc_params& params = params_of(context).vid_rc;
    const uint32_t width = params.encoder_param.group_video_encode_width;
    const uint32_t height = params.encoder_param.group_video_encode_height;
    const ko_call_info_view call = call_info_of(context);
    // Both sizes must be set. With a width of 640 and a height of 0 the default size stays, rather
    // than half of it being replaced.
    if (call.is_group_call && width && height) {
        param->enc_fmt.vid.width = width;
        param->enc_fmt.vid.height = height;
    }
    param->common_param = params.common_param;
    if (participant.is_self) {
        param->encoder_param = params.encoder_param;
        param->encoder_input_content = participant.media->vid_stream_slot[stream_id].is_screen_content;
        // Rate control comes last because it works on param as filled so far. Were encoder_param
        // copied afterwards, it would overwrite whatever had been set in it.
        rc_init_video_encoder_settings(context, stream_id, ko_get_fast_ramp_initial_bitrate(context, stream_id), param);
    } else {
        param->decoder_param = params.decoder_param;
    }
}

/// The codec that a stream begins with. It may change while the stream runs.
pj_status_t set_codec(ko_system_context* context, const ko_participant_snapshot& participant, int32_t stream_id,
                      pjmedia_vid_stream_info* info)
{
    const call_media_state& media = media_of(context);
    // This default is what a peer's stream starts with. For the own stream it is replaced below.
    uint32_t pt = params_of(context).enable_default_h264decoder ? PJMEDIA_PT_H264 : PJMEDIA_PT_VP8;
    uint32_t impl = 0;
    if (participant.is_self) {
        pjmedia_vid_codec_param wanted;
        wanted.enc_fmt.id = media.codec_mask & KO_VIDEO_CODEC_H264 ? PJMEDIA_FORMAT_H264 : PJMEDIA_FORMAT_VP8;
        // A trial run on a local struct: rate control may change the format and the
        // implementation, and the codec lookup needs both. The real parameters don't exist until
        // the lookup is done, so set_codec_param calls rate control again for them.
        rc_init_video_encoder_settings(context, stream_id, ko_get_fast_ramp_initial_bitrate(context, stream_id),
                                       &wanted);
        pt = pt_of(wanted.enc_fmt.id);
        impl = wanted.enc_fmt.vid.codec_impl;
    }
    const std::string_view preferred = params_of(context).vid_rc.decoder_param.decoder_high_priority;
    if (const pj_status_t status = pjmedia_vid_codec_mgr_get_codec_info_by_pt(nullptr, pt, direction_of(participant),
                                                                              impl, preferred, &info->codec_info))
        return status;
    if (const pj_status_t status =
            pjmedia_vid_codec_mgr_get_default_param(nullptr, &info->codec_info, &info->codec_param))
        return status;
    set_codec_param(context, participant, stream_id, &info->codec_param);
    info->pt.media = static_cast<uint8_t>(pt);
    // Must follow the lookup of the defaults, which takes the codec_info of the one codec found.
    // From here on the stream is marked as hybrid, and the two masks say which codecs it may use.
    info->codec_info.fmt_id = PJMEDIA_FORMAT_HYBRID;
    info->codec_scheme = media.codec_scheme;
    info->enc_mask = media.codec_mask;
    info->dec_mask = media.dec_codec_mask;
    return PJ_SUCCESS;
}

// ---- the network ----

pj_status_t setup_vid_stream_ssrc(ko_system_context* context, const ko_participant_snapshot& participant,
                                  int32_t stream_id, pjmedia_vid_stream_info* info)
{
    const ko_participant_snapshot self = self_of(context);
    // A peer's stream sends from the own stream that this peer receives. With rx_stream_index 1
    // its tx_ssrc is that of own stream 1, whatever stream_id is. A negative index is refused
    // below, before it can reach the array.
    const int32_t own_stream = participant.is_self ? stream_id : participant.media->rx_stream_index;
    if (!self.valid || own_stream < 0 || own_stream >= KO_VIDEO_STREAMS)
        return pj_invalid_arg();
    info->tx_ssrc = self.ssrcs->video[own_stream];
    if (!participant.is_self) {
        info->rx_ssrc = participant.ssrcs->video[stream_id];
        std::ranges::copy(participant.ssrcs->video, info->layer_ssrc);
    }
    constexpr uint32_t MOST_LOGGED = 8;
    if (group_call_connected_count(ko_system_context_get_group_call(context)) <= MOST_LOGGED)
        PJ_LOG(4, SENDER,
               "%s: for participant = %d self = %d stream_id = %d dir = %d tx_ssrc = [0x%X, 0x%X, 0x%X], rx_ssrc = "
               "[0x%X, 0x%X, 0x%X]",
               "setup_vid_stream_ssrc", participant.pid, participant.is_self, stream_id, info->dir, info->tx_ssrc.media,
               info->tx_ssrc.fec, info->tx_ssrc.nack, info->rx_ssrc.media, info->rx_ssrc.fec, info->rx_ssrc.nack);
    return PJ_SUCCESS;
}

uint32_t get_ext_mask(ko_system_context* context)
{
    const ko_media_params& params = params_of(context);
    uint32_t mask = get_call_rtp_ext_mask(params, media_of(context).pt_remap.enabled, true);
    // Extension numbers start at 1 and mask bits at 0, so extension 3 would be bit 2, or 0x4. The
    // bit is added only if neither the SFU nor transport sequence numbers are enabled.
    if ((params.vid_rc.enable_fast_remb || params.vid_rc.enable_fast_rr) && !params.sfu.enable_trov_sfu &&
        !params.bwe.enable_transport_seq_num_ext)
        mask |= 1U << (PJMEDIA_RTP_EXT_FAST_REMB - 1);
    return mask;
}

/// What streams that were there before, and estimators, know.
void set_knowledge(ko_system_context* context, const participant_media& media, int32_t stream_id,
                   pjmedia_vid_stream_info* info)
{
    // Must run after refresh_video_stream_info, which would blank these fields again.
    const call_media_state& call = media_of(context);
    if (const vid_stream_carried_stat* carried = media.vid_stream_slot[stream_id].carried_stat)
        info->carried = *carried;
    info->receive_bwe = media.receive_bwe;
    info->video_bwe = call.sender_bwe[stream_id];
    info->fast_ramp = call.fast_ramp;
    info->probing = call.probing;
    const initial_bandwidth bandwidth = find_initial_bandwidth(context);
    info->tells_initial_bandwidth = bandwidth.is_told;
    info->initial_uplink = bandwidth.uplink;
    info->initial_downlink = bandwidth.downlink;
    const ko_media_params& params = params_of(context);
    pj_initial_bwe_result probed;
    // The start bitrate is touched only if a probe gave a positive rate. A probed 400000 with a
    // multiplier of 0.5 starts at 200000, and the fraction is cut off.
    if (params.bwe.webrtc.start_remb_with_init_bwe && call.transport &&
        pj_initial_bwe_get_result(ko_transport_get_initial_bwe(call.transport), &probed) && probed.e2e_rx_bitrate > 0)
        info->bwe_start_bitrate = static_cast<uint32_t>(static_cast<float>(probed.e2e_rx_bitrate) *
                                                        params.bwe.webrtc.start_remb_with_init_bwe_multiplier);
}

}  // namespace

// The first pass finds the highest value among the set bits, the second clears the bits whose
// value differs. Mask 0b1011 with values {5, 7, 9, 7} has 7 as its highest, since bit 2 with its 9
// is not set, and gives 0b1010. Equal winners all stay. Bits past the end of values are left as
// they are.
uint32_t get_max_value_by_mask(uint32_t mask, std::span<const int32_t> values)
{
    int32_t highest = INT32_MIN;
    for (size_t i = 0; i < values.size(); i++) {
        if (mask >> i & 1)
            highest = std::max(highest, values[i]);
    }
    for (size_t i = 0; i < values.size(); i++) {
        if (values[i] != highest)
            mask &= ~(1U << i);
    }
    return mask;
}

// Changes the call's state and no running stream. The scheme makes the change last, as
// update_common_codec_capability keeps removing H.264 while it is VPX.
void fall_back_to_vp8(call_media_state* media)
{
    media->codec_scheme = kVideoCodecSchemeVPX;
    media->codec_mask = KO_VIDEO_CODEC_VP8;
}

// Takes the smaller of the call's and the configured size, each checked first. A call MTU of 1400
// with mtu_size 1200 gives 1200. An unset call MTU counts as 1480, so that a valid mtu_size
// decides.
void compute_stream_mtu(ko_system_context* context, pjmedia_vid_stream_info* info)
{
    constexpr uint32_t LARGEST = 1480;
    constexpr uint32_t LARGEST_PACKET = 1470;
    const auto checked = [](uint32_t value, uint32_t most) {
        if (value > 0 && value <= most)
            return value;
        // Called for its side effect alone: a value of 0 or above the limit is replaced by the
        // limit, and the setup goes on.
        pj_invalid_arg();
        return most;
    };
    const call_media_state& media = media_of(context);
    const uint32_t mtu = checked(static_cast<uint32_t>(std::max(media.mtu, 0)), LARGEST);
    info->mtu = static_cast<uint16_t>(std::min(mtu, checked(params_of(context).mtu_size, LARGEST_PACKET)));
    info->address_family = media.relay_address_family;
}

// Blanks out first, so codec, extension mask and bandwidth fields are not filled afterwards. A
// caller with a running stream must therefore pass on only the parts that are set here.
pj_status_t refresh_video_stream_info(ko_system_context* context, const ko_participant_snapshot& participant,
                                      int32_t stream_id, pjmedia_vid_stream_info* out)
{
    const ko_media_params& params = params_of(context);
    const call_media_state& media = media_of(context);
    *out = {};
    out->stream_id = stream_id;
    out->dir = direction_of(participant);
    pj_strncpy_status(out->peer_name, sizeof out->peer_name, participant.jid_text);
    pj_strncpy_status(out->log_name, sizeof out->log_name, participant.log_text);
    out->participant_id = participant.is_self ? -1 : participant.pid;
    out->pt_remap = media.pt_remap;

    pjmedia_vid_stream_info_set_params(out, params);
    compute_stream_mtu(context, out);
    out->is_sfu = params.sfu.enable_trov_sfu;
    out->approximates_loss = params.sfu.enable_trov_approx_peer_ul_plr;
    // Counts who is connected now, unlike the is_group_call that set_codec_param asks. A group
    // call with two connected is treated as one between two, and the value can change while the
    // stream runs.
    out->is_group_call = group_call_connected_count(ko_system_context_get_group_call(context)) > 2;
    out->hbh_nack = uses_hbh_nack(context, *participant.media, true);
    out->simulcast = !participant.is_self && params.sfu.enable_trov_sfu_simulcast;
    out->ts_logger = media.ts_logger;
    // The one step whose failure is reported. On an error the other fields are filled, but the
    // SSRCs are not.
    return setup_vid_stream_ssrc(context, participant, stream_id, out);
}

pj_status_t setup_video_stream_info(ko_system_context* context, const ko_participant_snapshot& participant,
                                    int32_t stream_id, pjmedia_vid_stream_info* out)
{
    update_common_codec_capability(context);
    // Comes before the codec is chosen, because it clears the struct that set_codec writes to.
    if (const pj_status_t status = refresh_video_stream_info(context, participant, stream_id, out)) {
        PJ_LOG(1, SENDER, "Error setting up video SSRC: %d", status);
        return status;
    }
    if (const pj_status_t status = set_codec(context, participant, stream_id, out)) {
        PJ_LOG(1, SENDER,
               "create_video_stream_for_participant failed to setup video stream info. "
               "ctx->media_context.video_params.video_codec_scheme %s",
               ko_video_codec_scheme_name(media_of(context).codec_scheme));
        return status;
    }
    const ko_call_info_view call = call_info_of(context);
    out->call_ref = call.call_start;
    out->rtp_ext_mask = get_ext_mask(context);
    set_knowledge(context, *participant.media, stream_id, out);
    return PJ_SUCCESS;
}
