/// Works out the settings of audio streams.

#include "audio_stream_info.h"

#include <algorithm>
#include <charconv>
#include <span>

#include <ko/participant_snapshot.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/media_api.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/rate_control.h>
#include <pjmedia/rtp_ext.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>

namespace {

// Turns the parameters and the state of a call into the pjmedia_stream_info of an audio stream.
// setup_stream_info collects its inputs in call_facts, then sets the codec, bitrates, RTP
// extensions and tuning. The order counts: the codec's defaults are looked up by the format chosen
// before, and the call's values then replace some of them. update_audio_stream_info works
// everything out again for a running stream and lets a mask say which parts to apply. Two of the
// rules, get_call_rtp_ext_mask and uses_hbh_nack, cover video as well.
constexpr char SENDER[] = "media_api";

constexpr uint32_t ext_bit(pjmedia_rtp_ext_id id)
{
    // Ids start at 1, so id 1 is bit 0 and id 5 gives 16. An id must lie between 1 and 32 for the
    // shift to be defined.
    return 1U << (id - 1);
}

/// What the settings follow from.
struct call_facts {
    // These are references into what the context provides, so the facts are meant for use during
    // one computation and not for keeping.
    const ko_media_params& params;
    const ko_rc_params& rc;
    const call_media_state& media;
    ko_call_info_view call = {};
    bool is_video_call = false;
    bool is_two_party = false;
    bool is_downgraded_group = false;  ///< there were more than the two who are left
};

call_facts get_facts(ko_system_context* context)
{
    call_facts facts = {
        .params = params_of(context), .rc = get_effective_rc_params(context), .media = media_of(context)};
    ko_system_context_get_call_info(context, &facts.call);
    facts.is_video_call = ko_system_context_is_video_call(context);
    facts.is_two_party = group_call_is_two_party(ko_system_context_get_group_call(context));
    // Three or more were connected at some time and two are left: max_connected = 4 with two
    // parties gives true, a call that had two from the start gives false.
    facts.is_downgraded_group = facts.is_two_party && facts.call.max_connected >= 3;
    return facts;
}

// ---- codec and payload types ----

struct opus_choice {
    uint32_t clock_rate;
    uint8_t pt;
};

// Takes the highest rate whose bit is set, unless super-wideband is forced. With the bits for
// 24000 and 16000 both set, the result is 24000 with payload type 122; with no known bit it falls
// to 8000 and 121.
opus_choice choose_opus(const ko_media_params& params, uint32_t rates)
{
    if (params.force_swb)
        return {24000, 122};
    if (rates & KO_AUDIO_RATE_48000)
        return {48000, 123};
    if (rates & KO_AUDIO_RATE_24000)
        return {24000, 122};
    return rates & KO_AUDIO_RATE_16000 ? opus_choice{16000, 120} : opus_choice{8000, 121};
}

void set_codec(const call_facts& facts, pjmedia_stream_info* info)
{
    constexpr uint8_t WEBRTC_OPUS_PT = 111;
    constexpr uint32_t WEBRTC_CLOCK_KHZ = 48;
    opus_choice opus = choose_opus(facts.params, facts.call.audio_rates);
    info->rtp_clock_khz = opus.clock_rate / 1000;
    info->pt_remap = facts.media.pt_remap;
    // Remapping changes the payload type and the RTP clock but not the codec's rate. For a call at
    // 16000 Hz it gives type 111 and a clock of 48 kHz, while fmt.clock_rate still follows from
    // 16000.
    if (info->pt_remap.enabled) {
        opus.pt = WEBRTC_OPUS_PT;
        info->rtp_clock_khz = WEBRTC_CLOCK_KHZ;
    }
    info->tx_pt = info->rx_pt = {.media = opus.pt, .nack = opus.pt};

    const uint32_t wanted = facts.params.encode.sampling_rate;
    // A sampling rate outside 8000 to 48000, such as 0 for unset, gives way to the rate chosen
    // above. A valid one changes the codec's rate alone; the payload type and the RTP clock stay.
    const bool is_wanted_valid = wanted >= 8000 && wanted <= 48000;
    info->fmt = {.pt = opus.pt,
                 .encoding_name = pj_str_of("opus"),
                 .clock_rate = is_wanted_valid ? wanted : opus.clock_rate,
                 .channel_cnt = 1,
                 .library = facts.params.encode.opus_version};
}

// ---- the codec's settings ----

/// Codecs take their settings as texts; the texts live in the pool. Settings that the codec doesn't have are left out.
void set_codec_text(pj_pool_t* pool, pjmedia_codec_fmtp* settings, std::string_view name, int32_t value)
{
    // The longest value, -2147483648, takes 11 characters. std::to_chars adds no terminating zero,
    // so the end pointer marks the length.
    char text[12];
    const char* end = std::to_chars(std::begin(text), std::end(text), value).ptr;
    for (auto& setting : std::span(settings->param).first(settings->cnt)) {
        const pj_str_t digits = pj_str_of({text, end});
        // The text is a local array, so it has to be copied into the pool to outlive this call. An
        // equal value isn't copied again, as a pool gives memory back only when it is reset or
        // released.
        if (pj_str_view(setting.name) == name && pj_str_view(setting.val) != pj_str_view(digits))
            pj_strdup(pool, &setting.val, &digits);
    }
}

// A negative bitrate lets the codec choose. One from min_bps to 51000 is fixed, and others change
// nothing: with min_bps = 6000, 20000 is taken, while 3000 and 60000 leave the codec's defaults.
// min_bps must therefore be final before this runs.
void set_bitrate(pj_pool_t* pool, int32_t bitrate, pjmedia_codec_param* param)
{
    constexpr int32_t HIGHEST = 51000;
    if (bitrate < 0) {
        set_codec_text(pool, &param->setting.enc_fmtp, "auto_bitrate", 1);
    } else if (std::cmp_greater_equal(bitrate, param->info.min_bps) && bitrate <= HIGHEST) {
        param->info.avg_bps = static_cast<uint32_t>(bitrate);
        set_codec_text(pool, &param->setting.enc_fmtp, "auto_bitrate", 0);
    }
}

void set_opus_settings(pj_pool_t* pool, const call_facts& facts, pjmedia_codec_param* param)
{
    const ko_audio_encode_params& encode = facts.params.encode;
    const ko_audio_decode_params& decode = facts.params.decode;
    // A complexity outside 1 to 10, including 0, keeps the codec's default.
    if (encode.encoder_complexity >= 1 && encode.encoder_complexity <= 10)
        set_codec_text(pool, &param->setting.enc_fmtp, "encoder_complexity", encode.encoder_complexity);
    set_codec_text(pool, &param->setting.enc_fmtp, "cbr", encode.enable_cbr);
    // Zero means not set, here and for the non-speech bitrate, so the codec's defaults stay.
    if (encode.vad_threshold)
        param->setting.vad_threshold = encode.vad_threshold;
    if (encode.non_speech_bitrate)
        param->setting.non_speech_bitrate = encode.non_speech_bitrate;
    param->setting.enc_fec = encode.enable_fec;
    param->setting.dec_fec = decode.enable_fec;
    if (decode.plc_type == 0 || decode.plc_type == 1)
        param->setting.plc = static_cast<uint8_t>(decode.plc_type);
    param->setting.dtx = facts.rc.enable_dtx;

    // A budget outside 1 to 100 percent is replaced by 10 in a video call, where the pictures need
    // processor time too, and by 30 in a voice call.
    const bool is_budget_valid = encode.max_cpu >= 1 && encode.max_cpu <= 100;
    const int32_t default_budget = facts.is_video_call ? 10 : 30;
    param->max_cpu_pct = is_budget_valid ? static_cast<int32_t>(encode.max_cpu) : default_budget;
    set_bitrate(pool, encode.bitrate, param);
    // A gain of 0 changes nothing and isn't written; values that don't fit into 16 signed bits are
    // ignored.
    if (decode.decoder_gain && decode.decoder_gain >= INT16_MIN && decode.decoder_gain <= INT16_MAX)
        set_codec_text(pool, &param->setting.dec_fmtp, "decoder_gain", decode.decoder_gain);
    param->info.frm_ptime = pjmedia_codec_opus_usable_frame_length(encode.frame_length_ms);
    param->info.max_frames_per_packet = encode.max_frames_per_packet;
    param->application = facts.rc.app_mode;
    param->max_bandwidth = static_cast<int32_t>(facts.rc.opus_max_bandwidth);
}

pj_status_t set_codec_param(pj_pool_t* pool, const call_facts& facts, pjmedia_stream_info* info)
{
    // Finds the defaults by info->fmt, so set_codec has to come first. It fills the whole param,
    // so the call's own values can only be set afterwards.
    const pj_status_t status = pjmedia_codec_mgr_get_default_param(
        pjmedia_endpt_get_codec_mgr(ko_global_media_context_get_endpt()), &info->fmt, &info->param);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "codec_mgr_get_default_param error: %d", status);
        return status;
    }
    // Comes before set_opus_settings because set_bitrate compares the wanted bitrate with min_bps.
    if (facts.params.encode.min_bitrate > 0)
        info->param.info.min_bps = static_cast<uint32_t>(facts.params.encode.min_bitrate);
    set_opus_settings(pool, facts, &info->param);
    return PJ_SUCCESS;
}

// ---- bandwidth ----

uint32_t positive_or(int32_t value, uint32_t otherwise)
{
    // Zero counts as unset, just like a negative value.
    return value > 0 ? static_cast<uint32_t>(value) : otherwise;
}

void set_bitrates(const call_facts& facts, pjmedia_stream_info* info)
{
    info->min_bitrate = positive_or(facts.params.encode.min_bitrate, 6000);
    info->max_bitrate = positive_or(facts.rc.max_bwe, 150'000);
    // Low data usage replaces the upper limit that was just set: with no bitrate of its own
    // configured, 150000 becomes 16000. The rtcp parameter, if set, keeps the normal limit.
    if (facts.rc.low_data_usage && !facts.params.rtcp.fix_audio_low_data_mode_receiver_device)
        info->max_bitrate = positive_or(facts.rc.low_data_usage_bitrate, 16000);
    // Without this parameter init_bitrate keeps the value that clearing the info gave it.
    if (facts.params.respect_initial_bitrate_estimate)
        info->init_bitrate = static_cast<uint32_t>(facts.rc.init_bitrate);
}

bool uses_fast_remb(const call_facts& facts)
{
    const ko_bwe_params& bwe = facts.params.bwe;
    // Any one of these can rule it out: the relay's SFU mode, transport sequence numbers, or a
    // group that shrank to two without the parameter that allows it there.
    return facts.rc.enable_fast_remb && !facts.params.sfu.enable_trov_sfu && !bwe.enable_transport_seq_num_ext &&
           (!facts.is_downgraded_group || bwe.fast_remb_params.enable_in_downgraded_1x1_call);
}

uint32_t get_audio_ext_mask(const call_facts& facts)
{
    constexpr uint32_t SHARED_WITH_VIDEO = ext_bit(PJMEDIA_RTP_EXT_AUDIO_LEVEL) |
                                           ext_bit(PJMEDIA_RTP_EXT_INITIAL_BANDWIDTH) |
                                           ext_bit(PJMEDIA_RTP_EXT_SHORT_OFFSET) | ext_bit(PJMEDIA_RTP_EXT_FAST_RAMP) |
                                           ext_bit(PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION);
    // In a voice call the shared mask is 0, so only what is added below remains. In a video call
    // the mask also holds bits that are for pictures alone, and SHARED_WITH_VIDEO cuts those away.
    uint32_t mask =
        get_call_rtp_ext_mask(facts.params, facts.media.pt_remap.enabled, facts.is_video_call) & SHARED_WITH_VIDEO;
    // Set for voice and video calls alike. The frame info bit has to be added here, because the
    // shared set above doesn't let it through.
    mask |= ext_bit(PJMEDIA_RTP_EXT_AUDIO_LEVEL) | ext_bit(PJMEDIA_RTP_EXT_FRAME_INFO);
    if (facts.params.enable_loss_info_ext)
        mask |= ext_bit(PJMEDIA_RTP_EXT_LOSS_INFO);
    if (uses_fast_remb(facts))
        mask |= ext_bit(PJMEDIA_RTP_EXT_FAST_REMB);
    return mask;
}

// ---- who speaks ----

/// In a group without pictures everybody sees who speaks.
void set_speaker_status(const call_facts& facts, pjmedia_stream_tuning* tuning)
{
    // In a call of two, or one with pictures, the tuning keeps what the parameters gave it.
    if (facts.is_two_party || facts.is_video_call)
        return;
    tuning->voice.speaker_status_events = true;
    tuning->voice.speaker_status_rx = true;
    tuning->voice.compute_rx_audio_level = true;
}

}  // namespace

uint32_t get_call_rtp_ext_mask(const ko_media_params& params, bool has_remapped_ids, bool is_video_call)
{
    // A voice call has none of these extensions; get_audio_ext_mask adds what sound needs by
    // itself.
    if (!is_video_call)
        return 0;
    const ko_vid_rc_params& video = params.vid_rc;
    uint32_t mask = ext_bit(PJMEDIA_RTP_EXT_FRAME_INFO) | ext_bit(PJMEDIA_RTP_EXT_INITIAL_BANDWIDTH) |
                    ext_bit(PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION);
    const auto add = [&mask](bool is_wanted, pjmedia_rtp_ext_id id) { mask |= is_wanted ? ext_bit(id) : 0; };
    add(video.strm_param.video_frame_crc_sample_interval > 0, PJMEDIA_RTP_EXT_CRC);
    // Either kind of long-term reference frames needs the index, but the pool counts only if its
    // ring buffer has room for at least one frame.
    add(video.common_param.enable_oh264_ltr ||
            (video.common_param.enable_ltr_pool && video.encoder_param.ltr_pool_ring_buf_max_frames > 0),
        PJMEDIA_RTP_EXT_LTR_INDEX);
    add(params.rc.enable_audio_piggyback_feature, PJMEDIA_RTP_EXT_AUDIO_PIGGYBACK);
    add(!params.sfu.enable_trov_sfu, PJMEDIA_RTP_EXT_SHORT_OFFSET);
    add(video.enable_bitrate_probing || video.strm_param.fr.enable_fast_ramp_feature, PJMEDIA_RTP_EXT_FAST_RAMP);
    // Needs all three: remapped ids, transport feedback and the sequence number parameter. If one
    // is missing, the bit stays out.
    add(has_remapped_ids && params.enable_transport_feedback && params.bwe.enable_transport_seq_num_ext,
        PJMEDIA_RTP_EXT_TRANSPORT_SEQ_NUM);
    return mask;
}

// Decides for one peer and one kind of media. The parameter is that of the kind asked about, but
// the call's state must have both hbh_nack_audio and hbh_nack_video, whichever kind it is. A peer
// whose medium is 1 gets false, which is why a change of medium has to run this again.
bool uses_hbh_nack(ko_system_context* context, const participant_media& media, bool is_video)
{
    constexpr int32_t NOT_THROUGH_THE_RELAY = 1;
    const call_media_state* state = ko_system_context_get_call_media(context);
    const ko_media_params& params = params_of(context);
    return (is_video ? params.enable_hbh_nack_video : params.enable_hbh_nack_audio) && media.hbh_nack_capable &&
           media.peer_network_medium != NOT_THROUGH_THE_RELAY && state->hbh_nack_audio && state->hbh_nack_video;
}

pj_status_t setup_stream_info(ko_system_context* context, const participant_media& media, pjmedia_stream_info* out)
{
    const call_facts facts = get_facts(context);
    *out = {};
    set_codec(facts, out);
    // On failure the info is left partly filled, so the caller must not use it.
    if (const pj_status_t status = set_codec_param(ko_system_context_get_call_pool(context), facts, out))
        return status;
    set_bitrates(facts, out);
    out->rtp_ext_mask = get_audio_ext_mask(facts);
    out->call_ref = facts.call.call_start;
    out->is_sfu = facts.params.sfu.enable_trov_sfu;
    out->approximates_loss = facts.params.sfu.enable_trov_approx_peer_ul_plr;
    out->is_group_call = facts.call.is_group_call;
    out->subscribes_to_streams = facts.params.enable_video_rtp_hdr_ext_stream_subscription != 0;
    out->hbh_nack = uses_hbh_nack(context, media, false);
    out->ts_logger = facts.media.ts_logger;
    // Otherwise both fields keep their cleared values, and the stream isn't told of the path's
    // MTU.
    if (facts.params.encode.mtu_aware) {
        out->mtu = static_cast<uint16_t>(facts.media.mtu);
        out->address_family = facts.media.relay_address_family;
    }

    pjmedia_stream_info_set_params(out, facts.params);
    // This and the change for voice calls come after the general parameters have been set, so that
    // what they write into the tuning stands.
    set_speaker_status(facts, &out->tuning);
    if (!facts.is_video_call)
        out->tuning.fast_remb_params.prefer_video_rtp = false;
    return PJ_SUCCESS;
}

pj_status_t update_audio_stream_info(ko_system_context* context, participant_media* media, uint32_t parts)
{
    // No media or no stream means that there is nothing to update, which counts as success.
    if (!media || !media->audio_stream)
        return PJ_SUCCESS;
    pjmedia_stream_info info;
    if (const pj_status_t status = setup_stream_info(context, *media, &info))
        return status;
    // The info is complete, but parts limits what the running stream takes from it.
    return pjmedia_stream_update_info(media->audio_stream, info, parts);
}
