/// The hybrid codec: encodes with the codec that the stream wants, and decodes with the one that the sender uses.

#include <optional>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/errors.h>
#include <pjmedia/vid_codecs.h>

#include "hybrid/implementations.h"
#include "video_plugin.h"

namespace {

// Acts as one video codec in front of several: an encoder works with the implementation that its
// parameters name, a decoder with the one for the format of the arriving packets. Of the
// implementations, `current` is in use and `opened` came with the open call; hybrid_modify,
// choose_decoder and hybrid_switch_param can change `current`. After a change has_switched stays
// set until the new codec has delivered, and last_output keeps older pictures from coming out
// behind newer ones. A recursive mutex guards the choice of the codec, while the encoding and
// decoding calls run outside it.
constexpr char SENDER[] = "hybrid_codec.c";

hybrid_codec* state_of(pjmedia_vid_codec* codec)
{
    return static_cast<hybrid_codec*>(codec->codec_data);
}

/// Hands an operation on to the codec that is in use. `if_none` is the answer while there is none.
template <class... Parameters, class... Args>
pj_status_t forward(pjmedia_vid_codec* codec, pj_status_t if_none,
                    pj_status_t (*pjmedia_vid_codec_op::*operation)(pjmedia_vid_codec*, Parameters...), Args... args)
{
    hybrid_codec* hybrid = state_of(codec);
    // Held during the whole operation, so that no other thread closes or replaces the codec in the
    // middle of it. Operations that come through here therefore shouldn't take long.
    const pj_mutex_guard lock(hybrid->mutex);
    return hybrid->current ? call_codec(operation, hybrid->current->codec, args...) : if_none;
}

// ---- open and close ----

pj_status_t hybrid_init(pjmedia_vid_codec*, pj_pool_t*)
{
    PJ_LOG(4, SENDER, "ko_hybrid_codec_init");
    return PJ_SUCCESS;
}

pj_status_t hybrid_close(pjmedia_vid_codec* codec)
{
    PJ_LOG(4, SENDER, "ko_hybrid_codec_close");
    hybrid_codec* hybrid = state_of(codec);
    const pj_mutex_guard lock(hybrid->mutex);
    // Implementations are closed here but not freed; that happens when the codec is deallocated.
    // This also cleans up after an open that failed halfway, so entries may be in either state.
    for (hybrid_codec_impl* entry : hybrid->implementations)
        if (entry && entry->is_opened())
            close_implementation(entry);
        else if (entry)
            allow_another_try(entry);
    // From here on `forward` gives its `if_none` answer.
    hybrid->current = nullptr;
    return PJ_SUCCESS;
}

pj_status_t open_first(hybrid_codec* hybrid, pjmedia_vid_codec_param* param)
{
    const uint32_t fmt_id = param->enc_fmt.id;
    // Only an encoder can ask for a certain implementation. For a decoder 0 is passed, here as in
    // choose_decoder.
    const uint32_t impl = hybrid->dir == PJMEDIA_DIR_ENCODING ? param->enc_fmt.vid.codec_impl : 0;
    const pj_mutex_guard lock(hybrid->mutex);
    hybrid->param = *param;
    // Settings that were copied before this open must not reach the decoders of the new stream.
    hybrid->has_settings = false;

    hybrid_codec_impl* entry = nullptr;
    if (const pj_status_t status = make_implementation(hybrid, fmt_id, impl, false, &entry)) {
        PJ_LOG(1, SENDER, "Codec open for format %d and impl %d failed due to lazy_init failure", fmt_id, impl);
        return status;
    }
    if (const pj_status_t status = open_implementation(entry, param)) {
        PJ_LOG(1, SENDER, "ko_hybrid_codec_open failed to open codec %s", pjmedia_fourcc_text(fmt_id).text);
        return status;
    }
    entry->param = *param;
    hybrid->opened = entry;
    // A decoder has no current codec yet, since only the first packets tell their format. Until
    // then hybrid_get_param answers from `opened`.
    hybrid->current = hybrid->dir == PJMEDIA_DIR_ENCODING ? entry : nullptr;
    hybrid->raw_fmt_id = param->raw_fmt_id;
    hybrid->has_switched = false;
    // Times of an earlier stream would otherwise make the first pictures of this one look old.
    hybrid->has_output = false;
    return PJ_SUCCESS;
}

pj_status_t hybrid_open(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* param)
{
    PJ_LOG(4, SENDER, "ko_hybrid_codec_open Enter");
    if (!param)
        return pj_invalid_arg();
    if (const pj_status_t status = open_first(state_of(codec), param)) {
        PJ_LOG(1, SENDER, "ko_hybrid_codec_open failed with error %d", status);
        // Closes whatever was opened before the failure, so that the caller finds a closed codec.
        hybrid_close(codec);
        return status;
    }
    PJ_LOG(4, SENDER, "ko_hybrid_codec_open Exit");
    return PJ_SUCCESS;
}

// ---- settings ----

pj_status_t hybrid_get_param(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* out)
{
    hybrid_codec* hybrid = state_of(codec);
    const pj_mutex_guard lock(hybrid->mutex);
    // The second choice serves a decoder that has not had packets yet.
    const hybrid_codec_impl* entry = hybrid->current ? hybrid->current : hybrid->opened;
    return entry ? call_codec(&pjmedia_vid_codec_op::get_param, entry->codec, out) : PJ_EBUG;
}

/// Gives an encoder its new settings; one that isn't open yet is opened with them.
pj_status_t apply_param(const hybrid_codec* hybrid, hybrid_codec_impl* entry, pjmedia_vid_codec_param* param)
{
    // The raw format belongs to the implementation, so it is saved across the copy and put back.
    // hybrid_modify later passes it on as the format that pictures must have.
    const uint32_t raw_fmt_id = entry->param.raw_fmt_id;
    pjmedia_vid_codec_param_copy(&entry->param, param);
    entry->param.raw_fmt_id = raw_fmt_id;
    // An implementation that was closed or has just been made has nothing to modify. It is opened
    // with the new parameters, and its status is returned as that of the change.
    if (!entry->is_opened()) {
        allow_another_try(entry);
        return open_implementation(entry, param);
    }

    const pj_status_t status = call_codec(&pjmedia_vid_codec_op::modify, entry->codec, &entry->param);
    // An encoder that comes back into use may have had these settings before.
    return status == PJ_EIGNORED && entry != hybrid->current ? PJ_SUCCESS : status;
}

pj_status_t hybrid_modify(pjmedia_vid_codec* codec, pjmedia_vid_codec_param* param)
{
    hybrid_codec* hybrid = state_of(codec);
    // A decoder can't be modified: it follows the format of its packets.
    if (!param || param->dir != hybrid->dir || hybrid->dir != PJMEDIA_DIR_ENCODING)
        return pj_invalid_arg();

    const uint32_t fmt_id = param->enc_fmt.id;
    const uint32_t impl = param->enc_fmt.vid.codec_impl;
    const pj_mutex_guard lock(hybrid->mutex);
    hybrid_codec_impl* entry = nullptr;
    if (const pj_status_t status = make_implementation(hybrid, fmt_id, impl, true, &entry)) {
        PJ_LOG(1, SENDER, "Codec modify failed due to lazy init failure of format %d and codec_impl: %d", fmt_id, impl);
        return status;
    }
    const pj_status_t status = apply_param(hybrid, entry, param);
    if (entry != hybrid->current)
        PJ_LOG(3, SENDER, "ko_hybrid_codec_modify switching encode codec to %s, status %d",
               pjmedia_fourcc_text(fmt_id).text, status);
    // On failure `current` hasn't been touched, so encoding goes on with the former encoder.
    // PJ_EIGNORED is passed on without a message.
    if (status != PJ_SUCCESS) {
        if (status != PJ_EIGNORED)
            PJ_LOG(3, SENDER, "ko_hybrid_codec_modify Exit with status %d", status);
        return status;
    }

    // Only added to, never cleared here. If a second change with the same encoder comes before its
    // first output, the key frame that the switch needs is still due.
    hybrid->has_switched |= entry != hybrid->current;
    hybrid->current = entry;
    // The encoder may have settled on other values than it was asked for.
    pjmedia_vid_codec_param settled = entry->param;
    // The status needs no check, because `settled` already starts with the values that were asked
    // for.
    call_codec(&pjmedia_vid_codec_op::get_param, entry->codec, &settled);
    video_plugin_take_param(&entry->param, settled);
    // The caller's parameters are updated too, so it sees what the encoder really uses.
    video_plugin_take_param(param, settled);
    // hybrid_encode_begin refuses pictures in another format, so this has to follow each change of
    // encoder.
    hybrid->raw_fmt_id = entry->param.raw_fmt_id;
    return PJ_SUCCESS;
}

pj_status_t hybrid_copy_settings(pjmedia_vid_codec* codec, const pjmedia_vid_codec_param* param)
{
    hybrid_codec* hybrid = state_of(codec);
    if (!param || param->dir != hybrid->dir)
        return pj_invalid_arg();
    const pj_mutex_guard lock(hybrid->mutex);
    pjmedia_vid_codec_param_copy_settings(&hybrid->param, param);
    // Decoders that come into use later get these settings from hybrid->param, in choose_decoder
    // or hybrid_get_frame_info.
    hybrid->has_settings = true;
    // Takes the mutex a second time, which works because it is recursive.
    return forward(codec, PJ_SUCCESS, &pjmedia_vid_codec_op::copy_settings, param);
}

// ---- encoding; the lock would hold up requests for a whole picture ----

/// Times of pictures are those of their capture.
bool is_old_output(const hybrid_codec* hybrid, const pjmedia_frame& out)
{
    // An equal time isn't old, so several outputs of one picture pass. Example: after 2000, an
    // output of 1980 is old and one of 2000 is not.
    return hybrid->has_output && out.timestamp.u64 < hybrid->last_output.u64;
}

void remember_output(hybrid_codec* hybrid, const pjmedia_frame& out)
{
    hybrid->has_output = true;
    hybrid->last_output = out.timestamp;
}

/// Nothing comes out when it is older than what came before: another codec made that.
pj_status_t give_output(hybrid_codec* hybrid, bool is_old, const char* operation, pjmedia_frame* out)
{
    if (is_old) {
        PJ_LOG(3, SENDER, "ko_hybrid_codec_%s ignore old packets %llu", operation,
               static_cast<unsigned long long>(out->timestamp.u64));
        // The size is cleared along with the status, so the dropped data can't be taken for
        // output. last_output stays at the newer time.
        out->size = 0;
        return PJMEDIA_CODEC_ENOOUTPUT;
    }
    remember_output(hybrid, *out);
    return PJ_SUCCESS;
}

pj_status_t encode_picture(hybrid_codec* hybrid, const vpx_encode_opt& options, const pjmedia_frame* picture,
                           size_t capacity, pjmedia_frame* out, bool* has_more)
{
    // Happens before a successful open and after a close.
    if (!hybrid->current)
        return PJ_EBUG;
    pjmedia_vid_codec* encoder = hybrid->current->codec;
    if (const pj_status_t status =
            call_codec(&pjmedia_vid_codec_op::encode_begin, encoder, &options, picture, capacity, out, has_more))
        return status;
    if (!is_old_output(hybrid, *out)) {
        remember_output(hybrid, *out);
        return PJ_SUCCESS;
    }
    PJ_LOG(3, SENDER, "ko_hybrid_codec_encode_begin ignore old packets %llu, has more %d",
           static_cast<unsigned long long>(out->timestamp.u64), *has_more);
    // Takes the remaining pieces of the old output out of the encoder and drops them. Left inside,
    // they would come out with the next call. An error ends the loop as well.
    while (*has_more && call_codec(&pjmedia_vid_codec_op::encode_more, encoder, capacity, out, has_more) == PJ_SUCCESS)
        ;
    *has_more = false;
    out->size = 0;
    // Tells is_switch_complete that the new encoder did produce something, although it was too old
    // to be passed on.
    out->switch_stale_output = hybrid->has_switched;
    return PJMEDIA_CODEC_ENOOUTPUT;
}

/// Whether the new encoder has taken over: from then on it makes key frames only when they are due.
bool is_switch_complete(const hybrid_codec* hybrid, pj_status_t status, const pjmedia_frame& out)
{
    if (status == PJ_SUCCESS)
        return true;
    pjmedia_vid_codec_param param;
    // With enable_kf_switch_fix a plain "no output" doesn't end the switch. An encoder that takes
    // its first picture without giving anything back is asked for a key frame again with the next
    // one, until output comes, even if it is old. Without the setting, "no output" ends the switch
    // at once. Other errors leave it open in both cases.
    const bool waits_for_output =
        hybrid->current && call_codec(&pjmedia_vid_codec_op::get_param, hybrid->current->codec, &param) == PJ_SUCCESS &&
        param.encoder_param.enable_kf_switch_fix;
    return waits_for_output ? out.switch_stale_output : status == PJMEDIA_CODEC_ENOOUTPUT;
}

pj_status_t hybrid_encode_begin(pjmedia_vid_codec* codec, const vpx_encode_opt* options, const pjmedia_frame* picture,
                                size_t capacity, pjmedia_frame* out, bool* has_more)
{
    hybrid_codec* hybrid = state_of(codec);
    if (!picture || !out || !has_more)
        return pj_invalid_arg();
    if (hybrid->dir != PJMEDIA_DIR_ENCODING)
        return PJ_EBUG;
    // After a change of encoder, pictures in the former raw format can still arrive. They are
    // skipped instead of being read with the wrong layout.
    if (picture->format_id != hybrid->raw_fmt_id) {
        PJ_LOG(2, SENDER, "ko_hybrid_codec_encode_begin, input format id 0x%X not match expected id 0x%X",
               picture->format_id, hybrid->raw_fmt_id);
        return PJ_EIGNORED;
    }

    // A copy, so that the forced key frame doesn't end up in the caller's options.
    vpx_encode_opt own_options = options ? *options : vpx_encode_opt();
    if (hybrid->has_switched && hybrid->current) {
        // The receiver's decoder for the new format has no earlier picture to build on.
        own_options.force_key_frame = true;
        PJ_LOG(3, SENDER, "ko_hybrid_codec_encode_begin: generating a new key frame after switching encoder codec");
    }
    // Both flags are cleared first, because encode_picture sets only one of them, and only when it
    // drops old output.
    out->switch_stale_output = false;
    out->switch_no_output = false;
    const pj_status_t status = encode_picture(hybrid, own_options, picture, capacity, out, has_more);
    if (hybrid->has_switched) {
        // Done before the flag for missing output is set, but that one still belongs to this
        // picture, even if the switch has just ended.
        hybrid->has_switched = !is_switch_complete(hybrid, status, *out);
        // Tells apart an encoder that gave nothing from one whose output was dropped as too old.
        out->switch_no_output = status == PJMEDIA_CODEC_ENOOUTPUT && !out->switch_stale_output;
    }
    return status;
}

pj_status_t hybrid_encode_more(pjmedia_vid_codec* codec, size_t capacity, pjmedia_frame* out, bool* has_more)
{
    hybrid_codec* hybrid = state_of(codec);
    if (hybrid->dir != PJMEDIA_DIR_ENCODING || !hybrid->current)
        return PJ_EBUG;
    if (const pj_status_t status =
            call_codec(&pjmedia_vid_codec_op::encode_more, hybrid->current->codec, capacity, out, has_more))
        return status;
    // The same rule of age as for the first piece, but nothing is drained here: has_more stays as
    // the encoder set it.
    return give_output(hybrid, is_old_output(hybrid, *out), "encode_more", out);
}

// ---- decoding ----

/// Times of received pictures are those of RTP, which wrap. A key frame also comes from a peer that starts anew.
bool is_old_picture(const hybrid_codec* hybrid, const pjmedia_frame& out)
{
    // The difference is taken in 32 bits with a sign, so it survives the wrap. After 0xFFFFFF00 a
    // time of 0x100 gives a step of 512 and is new, while 0xFFFFFE00 gives -256 and is old.
    const auto step = static_cast<int32_t>(static_cast<uint32_t>(out.timestamp.u64 - hybrid->last_output.u64));
    return hybrid->has_output && step < 0 && !(out.bit_info & PJMEDIA_VIDEO_FRAME_KEY);
}

void publish_format(pjmedia_vid_codec* codec, pjmedia_vid_codec* decoder)
{
    pjmedia_vid_codec_param param;
    // The values are the decoder's, but they are published for the outer codec, the one that users
    // of this plug-in hold. If the decoder can't tell them, nothing is published.
    if (call_codec(&pjmedia_vid_codec_op::get_param, decoder, &param) == PJ_SUCCESS)
        video_plugin_publish_format(codec, param, nullptr);
}

/// Opens the decoder for these packets and makes it the current one.
pj_status_t choose_decoder(pjmedia_vid_codec* codec, const pjmedia_frame& first, hybrid_codec_impl** out)
{
    hybrid_codec* hybrid = state_of(codec);
    {
        // Covers the choice, the opening and the settings, so that requests from other threads
        // never meet a half-prepared decoder. It ends before the format is published.
        const pj_mutex_guard lock(hybrid->mutex);
        if (const pj_status_t status = make_implementation(hybrid, first.format_id, 0, true, out)) {
            PJ_LOG(1, SENDER, "Codec open on decode packet failed for format %d due to lazy_init failure",
                   first.format_id);
            return status;
        }
        hybrid_codec_impl* entry = *out;
        if (!entry->is_opened())
            PJ_LOG(4, SENDER, "ko_hybrid_codec_decode opening %s codec for input stream",
                   pjmedia_fourcc_text(first.format_id).text);
        // Whatever went wrong becomes PJMEDIA_CODEC_EDECCREATE, the status by which hybrid_decode
        // decides on a second try in software.
        if (open_implementation(entry, &entry->param) != PJ_SUCCESS)
            return PJMEDIA_CODEC_EDECCREATE;
        // The usual case: the format is the same as before, and neither settings nor format have
        // to be passed on again.
        if (entry == hybrid->current)
            return PJ_SUCCESS;

        PJ_LOG(3, SENDER, "ko_hybrid_codec_decode switching to %s codec", pjmedia_fourcc_text(first.format_id).text);
        hybrid->current = entry;
        // Settings that were copied while another decoder was in use, or none, reach this one
        // here.
        if (hybrid->has_settings)
            call_codec(&pjmedia_vid_codec_op::copy_settings, entry->codec, &hybrid->param);
    }
    // Also set for the very first decoder of a stream. It stays until a picture has been decoded.
    hybrid->has_switched = true;
    publish_format(codec, (*out)->codec);
    return PJ_SUCCESS;
}

pj_status_t decode_picture(pjmedia_vid_codec* codec, size_t count, const pjmedia_frame* packets, size_t capacity,
                           pjmedia_frame* out, hybrid_codec_impl** entry)
{
    // The first packet's format decides for all of them, so one call must not mix formats.
    if (const pj_status_t status = choose_decoder(codec, packets[0], entry))
        return status;

    hybrid_codec* hybrid = state_of(codec);
    const pj_status_t status =
        call_codec(&pjmedia_vid_codec_op::decode, (*entry)->codec, count, packets, capacity, out);
    if (status != PJ_SUCCESS) {
        const bool needs_key_frame = status == PJMEDIA_CODEC_EKEYFRAMENEEDED || status == PJMEDIA_CODEC_EDECSTARTING;
        // Right after a switch a missing key frame is expected, and the caller gets a status of
        // its own for it. Later the decoder's own status is passed on.
        return hybrid->has_switched && needs_key_frame ? PJMEDIA_CODEC_SWITCH_KF_NEEDED : status;
    }
    // The decoder has proved to work, even if its picture is then dropped as too old.
    hybrid->has_switched = false;
    return give_output(hybrid, is_old_picture(hybrid, *out), "decode", out);
}

pj_status_t hybrid_decode(pjmedia_vid_codec* codec, size_t count, const pjmedia_frame* packets, size_t capacity,
                          pjmedia_frame* out)
{
    hybrid_codec* hybrid = state_of(codec);
    if (hybrid->dir != PJMEDIA_DIR_DECODING)
        return PJ_EBUG;
    if (count == 0)
        return PJMEDIA_CODEC_ENOOUTPUT;
    if (!packets || !out)
        return pj_invalid_arg();

    // Stays null when no implementation could be made, which is why the check for hardware below
    // tests it first.
    hybrid_codec_impl* entry = nullptr;
    const pj_status_t status = decode_picture(codec, count, packets, capacity, out, &entry);
    // Only failures that the same decoder can't get over count. A missing key frame, for example,
    // doesn't lead to software.
    const bool can_not_go_on = status == PJMEDIA_CODEC_EDECCREATE || status == PJMEDIA_CODEC_EDECFATAL;
    const bool is_hardware = entry && entry->fmt_id == PJMEDIA_FORMAT_H264 && entry->impl == VID_CODEC_IMPL_HW;
    if (!can_not_go_on || !is_hardware)
        return status;
    {
        const pj_mutex_guard lock(hybrid->mutex);
        // Has to be set before the second try, which chooses the implementation anew.
        hybrid->h264_software_only = true;
    }
    // The same packets go through the whole path again, and this time the result is final,
    // whatever it is.
    return decode_picture(codec, count, packets, capacity, out, &entry);
}

std::optional<uint32_t> format_of(uint32_t pt)
{
    switch (pt) {
        case PJMEDIA_PT_H264:
            return PJMEDIA_FORMAT_H264;
        case PJMEDIA_PT_H265:
            return PJMEDIA_FORMAT_H265;
        case PJMEDIA_PT_VP8:
            return PJMEDIA_FORMAT_VP8;
        case PJMEDIA_PT_VP9:
            return PJMEDIA_FORMAT_VP9;
        default:
            // Other payload types make hybrid_get_frame_info return PJ_EBUG.
            return std::nullopt;
    }
}

pj_status_t hybrid_get_frame_info(pjmedia_vid_codec* codec, uint32_t pt, const void* payload, size_t size,
                                  pjmedia_vid_codec_frame_info* out)
{
    hybrid_codec* hybrid = state_of(codec);
    const std::optional<uint32_t> fmt_id = format_of(pt);
    if (hybrid->dir != PJMEDIA_DIR_DECODING || !fmt_id)
        return PJ_EBUG;

    const pj_mutex_guard lock(hybrid->mutex);
    hybrid_codec_impl* entry = nullptr;
    // Makes and opens the decoder if need be but leaves `current` alone: asking about a packet
    // must not switch the stream. That happens only when packets are decoded.
    if (const pj_status_t status = make_implementation(hybrid, *fmt_id, 0, true, &entry)) {
        PJ_LOG(1, SENDER, "Lazy init in ko_hybrid_codec_get_frame_info failed with status %d", status);
        return status;
    }
    if (const pj_status_t status = open_implementation(entry, &entry->param))
        return status;
    // The current decoder has the settings already; another one may have been opened just now.
    if (hybrid->has_settings && entry != hybrid->current)
        call_codec(&pjmedia_vid_codec_op::copy_settings, entry->codec, &hybrid->param);
    return call_codec(&pjmedia_vid_codec_op::get_frame_info, entry->codec, pt, payload, size, out);
}

// ---- statistics ----

pj_status_t hybrid_get_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_stats* out)
{
    if (!out)
        return pj_invalid_arg();
    if (dir != state_of(codec)->dir)
        return PJ_EBUG;
    (dir == PJMEDIA_DIR_ENCODING ? out->enc : out->dec) = {};
    // Only the half for the asked direction was cleared. Without a current codec these zeros are
    // the answer, and the other half keeps what the caller had in it.
    return forward(codec, PJ_SUCCESS, &pjmedia_vid_codec_op::get_stat, dir, out);
}

pj_status_t hybrid_get_stat_for_format(pjmedia_vid_codec* codec, pjmedia_dir dir, uint32_t fmt_id, uint32_t impl,
                                       pjmedia_vid_codec_stats* out)
{
    hybrid_codec* hybrid = state_of(codec);
    if (!out)
        return pj_invalid_arg();
    if (dir != hybrid->dir)
        return PJ_EBUG;
    const pj_mutex_guard lock(hybrid->mutex);
    hybrid_codec_impl* entry = nullptr;
    // Searches without making anything, so a question about statistics never creates a codec. On
    // failure `out` stays as it was.
    if (const pj_status_t status = find_implementation(hybrid, fmt_id, impl, &entry))
        return status;
    (dir == PJMEDIA_DIR_ENCODING ? out->enc : out->dec) = {};
    // `current` only tells whether anything is in use. The numbers come from the entry that was
    // asked for, which may be another one.
    return hybrid->current ? call_codec(&pjmedia_vid_codec_op::get_stat, entry->codec, dir, out) : PJ_SUCCESS;
}

pj_status_t hybrid_snapshot_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, uint32_t fmt_id,
                                 pjmedia_vid_codec_stats* out)
{
    hybrid_codec* hybrid = state_of(codec);
    // Held across the inner call, which locks again, so that the implementation number and the
    // statistics belong together.
    const pj_mutex_guard lock(hybrid->mutex);
    const uint32_t impl = dir == PJMEDIA_DIR_ENCODING ? hybrid->param.enc_fmt.vid.codec_impl : 0;
    return hybrid_get_stat_for_format(codec, dir, fmt_id, impl, out);
}

pj_status_t hybrid_get_enc_param_stat(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_enc_param_stat* out)
{
    if (!out)
        return pj_invalid_arg();
    *out = {};
    return forward(codec, PJ_SUCCESS, &pjmedia_vid_codec_op::get_enc_param_stat, dir, out);
}

pj_status_t hybrid_reset_stat(pjmedia_vid_codec* codec)
{
    hybrid_codec* hybrid = state_of(codec);
    const pj_mutex_guard lock(hybrid->mutex);
    pj_status_t result = PJ_SUCCESS;
    // A failure doesn't stop the loop, so the others are still reset. The last failure is
    // returned, and an implementation that isn't open counts as one.
    for (const hybrid_codec_impl* entry : hybrid->implementations) {
        if (!entry)
            continue;
        const pj_status_t status =
            entry->is_opened() ? call_codec(&pjmedia_vid_codec_op::reset_stat, entry->codec) : PJMEDIA_CODEC_EFAILED;
        if (status != PJ_SUCCESS)
            result = status;
    }
    return result;
}

// ---- key frames and long-term references ----

pj_status_t hybrid_request_key_frame(pjmedia_vid_codec* codec, int32_t reason)
{
    // Having no codec yet is no error here, unlike for the requests about references and regions
    // that follow.
    return forward(codec, PJ_SUCCESS, &pjmedia_vid_codec_op::request_key_frame, reason);
}

pj_status_t hybrid_request_ltrp(pjmedia_vid_codec* codec, pjmedia_dir dir, uint8_t ltr_index, uint16_t ltr_id)
{
    return forward(codec, PJ_EBUG, &pjmedia_vid_codec_op::request_ltrp, dir, ltr_index, ltr_id);
}

pj_status_t hybrid_set_roi(pjmedia_vid_codec* codec, const pjmedia_vid_codec_param* param,
                           const vpx_roi_region* regions, uint32_t count)
{
    return forward(codec, PJ_EBUG, &pjmedia_vid_codec_op::set_roi, param, regions, count);
}

pj_status_t hybrid_hold_ltr_frame(pjmedia_vid_codec* codec, uint8_t ltr_index, uint16_t* ltr_id)
{
    return forward(codec, PJ_EBUG, &pjmedia_vid_codec_op::hold_ltr_frame, ltr_index, ltr_id);
}

void hybrid_take_ltrp_request(pjmedia_vid_codec* codec, bool* pending, uint8_t* ltr_index, uint16_t* ltr_id,
                              bool* usable)
{
    const hybrid_codec* hybrid = state_of(codec);
    const pj_mutex_guard lock(hybrid->mutex);
    *pending = false;
    *usable = false;
    // This operation returns nothing, so it can't go through `forward`. Without a codec, or with
    // one that lacks the operation, `pending` and `usable` stay false, and index and id are left
    // untouched.
    if (hybrid->current && hybrid->current->codec->op->take_ltrp_request)
        hybrid->current->codec->op->take_ltrp_request(hybrid->current->codec, pending, ltr_index, ltr_id, usable);
}

void hybrid_take_ltrp_mark(pjmedia_vid_codec* codec, bool* pending, uint8_t* ltr_index, uint16_t* ltr_id)
{
    const hybrid_codec* hybrid = state_of(codec);
    const pj_mutex_guard lock(hybrid->mutex);
    *pending = false;
    // As with requests, index and id mean something only when `pending` comes back true.
    if (hybrid->current && hybrid->current->codec->op->take_ltrp_mark)
        hybrid->current->codec->op->take_ltrp_mark(hybrid->current->codec, pending, ltr_index, ltr_id);
}

bool hybrid_can_use_ltr(pjmedia_vid_codec* codec, uint8_t ltr_index, uint16_t ltr_id)
{
    const hybrid_codec* hybrid = state_of(codec);
    const pj_mutex_guard lock(hybrid->mutex);
    // A codec without this operation can't use any reference, so the answer is false rather than
    // an error.
    return hybrid->current && hybrid->current->codec->op->can_use_ltr &&
           hybrid->current->codec->op->can_use_ltr(hybrid->current->codec, ltr_index, ltr_id);
}

// ---- implementations that are switchable themselves ----

bool is_switchable(const hybrid_codec_impl& entry)
{
    // A codec that lacks the operation counts as not switchable.
    return entry.codec->op->is_switchable && entry.codec->op->is_switchable(entry.codec);
}

pj_status_t hybrid_switch_param(pjmedia_vid_codec* codec, pjmedia_dir dir, pjmedia_vid_codec_param* param)
{
    if (!param)
        return pj_invalid_arg();
    if (dir != PJMEDIA_DIR_ENCODING)
        return PJ_SUCCESS;
    hybrid_codec* hybrid = state_of(codec);
    const pj_mutex_guard lock(hybrid->mutex);
    hybrid_codec_impl* entry = nullptr;
    // Unlike hybrid_modify this only finds implementations that exist already, and fails for the
    // others.
    if (const pj_status_t status =
            find_implementation(hybrid, param->enc_fmt.id, param->enc_fmt.vid.codec_impl, &entry))
        return status;
    // Others are left as they are, and PJ_SUCCESS doesn't mean that `current` has changed.
    if (!is_switchable(*entry))
        return PJ_SUCCESS;
    // Opened before it becomes current, so a failure leaves the former encoder in use.
    if (const pj_status_t status = open_implementation(entry, param))
        return status;
    hybrid->current = entry;
    entry->param = *param;
    return PJ_SUCCESS;
}

pj_status_t hybrid_deactivate(pjmedia_vid_codec* codec)
{
    hybrid_codec* hybrid = state_of(codec);
    const pj_mutex_guard lock(hybrid->mutex);
    for (hybrid_codec_impl* entry : hybrid->implementations) {
        if (!entry || !entry->is_opened() || !is_switchable(*entry))
            continue;
        // A failure is only logged, so that the remaining ones are still closed. The entries stay
        // in the list, where hybrid_switch_param can find and open them again.
        if (close_implementation(entry) != PJ_SUCCESS)
            PJ_LOG(2, SENDER, "ko_hybrid_codec_deactivate failed to deactivate %s",
                   pjmedia_fourcc_text(entry->fmt_id).text);
    }
    return PJ_SUCCESS;
}

// Encoders and decoders share this table, so operations that make sense in one direction only have
// to check `dir` themselves.
constexpr pjmedia_vid_codec_op CODEC_OPERATIONS = {
    .init = hybrid_init,
    .open = hybrid_open,
    .close = hybrid_close,
    .modify = hybrid_modify,
    .get_param = hybrid_get_param,
    .encode_begin = hybrid_encode_begin,
    .encode_more = hybrid_encode_more,
    .decode = hybrid_decode,
    .get_stat = hybrid_get_stat,
    .get_stat_for_format = hybrid_get_stat_for_format,
    .snapshot_stat = hybrid_snapshot_stat,
    .get_enc_param_stat = hybrid_get_enc_param_stat,
    .request_key_frame = hybrid_request_key_frame,
    .get_frame_info = hybrid_get_frame_info,
    .request_ltrp = hybrid_request_ltrp,
    .set_roi = hybrid_set_roi,
    .hold_ltr_frame = hybrid_hold_ltr_frame,
    .take_ltrp_request = hybrid_take_ltrp_request,
    .can_use_ltr = hybrid_can_use_ltr,
    .switch_param = hybrid_switch_param,
    .deactivate = hybrid_deactivate,
    .is_switchable = [](pjmedia_vid_codec*) { return true; },
    .copy_settings = hybrid_copy_settings,
    .reset_stat = hybrid_reset_stat,
    .take_ltrp_mark = hybrid_take_ltrp_mark,
};

// ---- the factory ----

extern const pjmedia_vid_codec_factory_op FACTORY_OPERATIONS;

bool is_valid(const pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info)
{
    // The comparison of the operations proves that the factory is a hybrid_factory, which the cast
    // in alloc_codec relies on.
    return factory && factory->op == &FACTORY_OPERATIONS && info &&
           (info->dir == PJMEDIA_DIR_ENCODING || info->dir == PJMEDIA_DIR_DECODING);
}

pj_status_t make_codec(hybrid_factory* factory, pjmedia_dir dir, pjmedia_vid_codec** out)
{
    // Each codec has a pool of its own that holds the codec, its state and the mutex. Deallocating
    // releases it as a whole.
    pj_pool_t* pool = pj_pool_create(factory->pool_factory, "hybrid_codec", 512, 512);
    if (!pool)
        return PJ_ENOMEM;
    auto* codec = pj_pool_new<pjmedia_vid_codec>(pool);
    auto* hybrid = pj_pool_new<hybrid_codec>(pool);
    // The mutex comes last, so on failure there is only the pool to give back. It has to be
    // recursive, because hybrid_copy_settings and hybrid_snapshot_stat call functions that lock it
    // again.
    if (!codec || !hybrid || pj_mutex_create_recursive(pool, "codec-lock", &hybrid->mutex) != PJ_SUCCESS) {
        pj_pool_release(pool);
        return PJ_ENOMEM;
    }
    hybrid->self = codec;
    hybrid->mgr = factory->mgr;
    hybrid->pool = pool;
    hybrid->dir = dir;
    codec->codec_data = hybrid;
    codec->factory = factory;
    codec->op = &CODEC_OPERATIONS;
    *out = codec;
    return PJ_SUCCESS;
}

const pjmedia_vid_codec_factory_op FACTORY_OPERATIONS = {
    .test_alloc = [](pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info) -> pj_status_t {
        if (!is_valid(factory, info))
            return pj_invalid_arg();
        // Real formats such as H.264 are refused here, though the codec can carry them: it is
        // found under the hybrid format alone.
        return info->fmt_id == PJMEDIA_FORMAT_HYBRID ? PJ_SUCCESS : PJMEDIA_CODEC_EUNSUP;
    },
    // It has no settings of its own: they come from the codec that is opened first.
    .default_attr = [](pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info,
                       pjmedia_vid_codec_param*) { return is_valid(factory, info) ? PJ_EBUG : pj_invalid_arg(); },
    // No search finds it: whoever wants it asks for its format.
    .enum_info =
        [](pjmedia_vid_codec_factory*, uint32_t* count, pjmedia_vid_codec_info*) {
            *count = 0;
            return pj_status_t{PJ_SUCCESS};
        },
    .alloc_codec = [](pjmedia_vid_codec_factory* factory, const pjmedia_vid_codec_info* info,
                      pjmedia_vid_codec** out) -> pj_status_t {
        if (!is_valid(factory, info) || !out)
            return pj_invalid_arg();
        PJ_LOG(4, SENDER, "ko_hybrid_codec_alloc_codec Enter");
        if (const pj_status_t status = make_codec(static_cast<hybrid_factory*>(factory), info->dir, out)) {
            PJ_LOG(3, SENDER, "ko_hybrid_codec_alloc_codec Exit with status %d", status);
            return status;
        }
        PJ_LOG(4, SENDER, "ko_hybrid_codec_alloc_codec Exit");
        return PJ_SUCCESS;
    },
    .dealloc_codec = [](pjmedia_vid_codec_factory*, pjmedia_vid_codec* codec) -> pj_status_t {
        PJ_LOG(4, SENDER, "ko_hybrid_codec_dealloc_codec");
        hybrid_codec* hybrid = state_of(codec);
        // The order matters: closing needs the mutex and the implementations, and the state itself
        // lies in the pool, which therefore goes last.
        hybrid_close(codec);
        free_implementations(hybrid);
        pj_mutex_destroy(hybrid->mutex);
        pj_pool_release(hybrid->pool);
        return PJ_SUCCESS;
    },
};

}  // namespace

pj_status_t register_hybrid_factory(hybrid_factory* factory, pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory)
{
    // The fields are filled before registering, because the manager may use the factory as soon as
    // it knows it.
    factory->op = &FACTORY_OPERATIONS;
    factory->mgr = mgr;
    factory->pool_factory = pool_factory;
    return pjmedia_vid_codec_mgr_register_factory(mgr, factory);
}

pj_status_t ko_hybrid_codec_factory_init(pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory)
{
    // Static, because the manager goes on using the factory after this function has returned.
    static hybrid_factory factory;
    static bool is_registered = false;
    // Registers once for the whole process. A later call succeeds without looking at its
    // arguments, even if it names another manager.
    if (is_registered)
        return PJ_SUCCESS;
    if (!pool_factory)
        return pj_invalid_arg();
    if (const pj_status_t status = register_hybrid_factory(&factory, mgr, pool_factory))
        return status;
    // Set only after success, so a failed registration can be tried again.
    is_registered = true;
    PJ_LOG(4, SENDER, "Hybrid codec initialized");
    return PJ_SUCCESS;
}
