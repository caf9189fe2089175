/// How packets become pictures again, and what follows when they don't.

#include <algorithm>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/errors.h>

#include "video/video_stream.h"

namespace {

// Turns the packets waiting in the jitter buffer into pictures for the renderer, and asks the peer
// for a fresh start when the decoder fails. The renderer's call takes the receiver mutex and holds
// it throughout. Under it, decode_next gathers the packets of one picture, counts them, decodes
// them and then drops them from the buffer. A failure may skip ahead to a later key frame and send
// the loop round again. The receiver keeps the last reference, the error state and the times, and
// these steer the next request and the notices of a pause.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;

/// One picture for the codec.
struct picture_packets {
    // A view into receiver->packets, with no storage of its own: the next take_packets overwrites
    // what it shows.
    std::span<pjmedia_frame> packets;
    uint32_t bytes = 0;
    uint16_t first_seq = 0;
    bool is_key = false;
    // Not set together with is_key: take_packets lets the key frame win.
    bool is_ltrp = false;
};

// ---- before decoding ----

picture_packets take_packets(pjmedia_vid_stream* stream, uint32_t count) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    const pjmedia_vid_jbuf* jbuf = receiver->jbuf;
    // count must lie between 1 and packets.size(): first(count) needs that many entries, and
    // packets[0] is read below. decode_next rules out both other cases before it calls.
    picture_packets picture = {.packets = receiver->packets.first(count), .first_seq = jbuf->head_seq};
    for (uint32_t i = 0; i < count; i++) {
        pjmedia_frame& packet = picture.packets[i];
        packet = *jbuf->peek(i);
        picture.bytes += static_cast<uint32_t>(packet.size);
        // One marked packet makes the whole picture a key frame, while is_ltrp below goes by the
        // first packet alone.
        picture.is_key |= (packet.bit_info & PJMEDIA_VIDEO_FRAME_KEY) != 0;
    }
    picture.is_ltrp = !picture.is_key && picture.packets[0].is_ltrp;
    return picture;
}

/// The peer told which of the own references it has.
void tell_acknowledged_reference(pjmedia_vid_stream* stream, const pjmedia_frame& packet) PJ_UNDER(video_receiver_mutex)
{
    video_ltr& told = stream->receiver->references.last_told_ack;
    // The same acknowledgement can come with picture after picture, so an rtp_id that was told
    // last time is not published again. The index plays no part in that comparison.
    if (!packet.has_ext_value8 || !packet.has_ext_value16 || !video_uses_ltr(stream) ||
        (told.is_set && told.rtp_id == packet.ext_value16))
        return;
    told = {.is_set = true, .index = packet.ext_value8, .rtp_id = packet.ext_value16};
    video_stream_publish<PJMEDIA_EVENT_LTR_ACK>(stream, {.ltr_index = told.index, .ltr_rtp_id = told.rtp_id});
}

void note_key_frame(pjmedia_vid_stream* stream, const picture_packets& picture) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    video_layers& layers = receiver->layers;
    receiver->references.key_frame_packets = static_cast<uint32_t>(picture.packets.size());
    // Zero says that no reference picture has come since this key frame.
    receiver->references.ltrp_packets = 0;
    // The exchange ends the wait, so a switch of layers is measured up to its first key frame and
    // later ones add nothing.
    if (std::exchange(layers.waits_for_key_frame, false)) {
        layers.switch_window.window_end = pj_now();
        running_stat_add(&receiver->stat.switches.wait_ms,
                         static_cast<int32_t>(pj_elapsed_msec(&layers.switched_at, &layers.switch_window.window_end)));
    }
    PJ_LOG(4, SENDER, "%s %uth key frame received, %zu packets, first seq %d", stream->name,
           receiver->stat.key_frames.count, picture.packets.size(), picture.first_seq);
    vid_stream_log_stream_event_now(stream, VIDEO_TS_KEY_FRAME_RECEIVED);
    // Taken while the receiver mutex is held. Code that already holds this one must therefore not
    // go on to take the receiver mutex, or the two threads could wait for each other.
    const std::lock_guard lock(video_rtcp_mutex());
    if (stream->retxr)
        ko_rtcp_pkt_retxr_stop_feedback(stream->retxr);  // here is what it asks for
}

/// How long it took until a picture came that a kept reference suffices for.
void note_reference_picture(video_receiver* receiver, const picture_packets& picture) PJ_UNDER(video_receiver_mutex)
{
    // A zero requested_at means that no request is open. A delta picture leaves an open one as it
    // is.
    if (receiver->references.requested_at.u64 == 0 || (!picture.is_ltrp && !picture.is_key))
        return;
    // Cleared on the first picture that suffices, so one request gives one result: a delay if a
    // reference picture came, a plain count if a key frame was faster.
    const pj_timestamp asked = std::exchange(receiver->references.requested_at, {});
    if (picture.is_key)
        receiver->stat.key_frames_before_ltrp++;
    else
        running_stat_add(&receiver->stat.ltrp_delay_ms, static_cast<int32_t>(pj_msec_since(asked)));
}

// Runs before decoding, so a picture that the decoder then refuses is counted as well. The count
// has to go up before note_key_frame, whose log line prints it.
void note_picture(pjmedia_vid_stream* stream, const picture_packets& picture) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    pjmedia_vid_dec_stat& stat = receiver->stat;
    pjmedia_vid_picture_count& kind = picture.is_key    ? stat.key_frames
                                      : picture.is_ltrp ? stat.ltrp_frames
                                                        : stat.delta_frames;
    kind.count++;
    kind.bytes += picture.bytes;
    running_stat_add(&kind.packets, static_cast<int32_t>(picture.packets.size()));
    note_reference_picture(receiver, picture);
    const pjmedia_frame& first = picture.packets[0];
    const uint32_t last_format = receiver->dec_fmt_id.exchange(first.format_id);
    // Adds 0 or 1. A last_format of 0 means there was no earlier picture, so the first format does
    // not count as a switch.
    stat.codec_switches += last_format != 0 && last_format != first.format_id;
    const pjmedia_vid_codec_frame_info& info = first.codec_info;
    // tl0picidx numbers the pictures of the base layer, so it is noted with its first packet only
    // when this picture belongs to temporal layer 0.
    if (first.format_id == PJMEDIA_FORMAT_VP8 && info.flags & PJMEDIA_VPX_FRAME_HAS_TL0PICIDX &&
        info.temporal_layer == 0) {
        receiver->base_layer.picture = info.tl0picidx;
        receiver->base_layer.first_seq = picture.first_seq;
    }
    if (picture.is_key) {
        note_key_frame(stream, picture);
    } else if (picture.is_ltrp) {
        receiver->references.ltrp_packets = static_cast<uint32_t>(picture.packets.size());
        vid_stream_log_stream_event_now(stream, VIDEO_TS_LTRP_RECEIVED);
    }
    tell_acknowledged_reference(stream, first);
    receiver->rate.add_picture(static_cast<uint32_t>(first.timestamp.u64));
}

// ---- after decoding ----

void tell_kept_reference(pjmedia_vid_stream* stream, const pjmedia_frame& picture) PJ_UNDER(video_receiver_mutex)
{
    if (!picture.ltr_info_valid)
        return;
    // This is the reference that go_on_with_key_frame names to the peer after a later error.
    stream->receiver->references.last = {.is_set = true, .index = picture.ltr_index, .rtp_id = picture.ltr_rtp_id};
    video_stream_publish<PJMEDIA_EVENT_LTR_RECEIVED>(
        stream, {.ltr_index = picture.ltr_index, .ltr_rtp_id = picture.ltr_rtp_id});
}

// Runs whenever the decoder reports success, even if it gave out no bytes. decode_next tells those
// two cases apart afterwards.
void note_success(pjmedia_vid_stream* stream, const pjmedia_frame& picture) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    pjmedia_vid_dec_stat& stat = receiver->stat;
    // Ends a run of errors: the next one counts as a new run in error_runs.
    receiver->is_in_error = false;
    receiver->has_told_fatal_error = false;
    stat.decoded.count++;
    vid_stat_update_frame_rate(&stat.decoded);
    receiver->decoding.last_picture = pj_now();
    // Zero until the first success, which keeps the start event from being repeated with later
    // pictures.
    if (stat.decode_started_at.u64 == 0) {
        stat.decode_started_at = receiver->decoding.last_picture;
        PJ_LOG(3, SENDER, "%s decode_frame: Video decode started", stream->name);
        video_stream_publish<PJMEDIA_EVENT_VIDEO_DECODE_STARTED>(stream, PJMEDIA_DIR_DECODING);
    }
    tell_kept_reference(stream, picture);
}

// ---- errors ----

enum class decode_result { PICTURE, NOTHING, AGAIN };

/// Either a later key frame is here, or the peer is asked for one.
decode_result go_on_with_key_frame(pjmedia_vid_stream* stream, bool is_urgent) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    const int32_t offset = video_find_key_frame(receiver->jbuf);
    // The offset counts the packets in front of the key frame. With 12, twelve packets go, the key
    // frame becomes the head, and AGAIN decodes it at once without troubling the peer.
    if (offset >= 0) {
        PJ_LOG(4, SENDER, "decode_frame: decoder need a new key frame, skip %d packets to the next complete key frame",
               offset);
        pjmedia_vid_jbuf_remove(receiver->jbuf, static_cast<uint32_t>(offset), true);
        return decode_result::AGAIN;
    }
    // Naming a reference that this side holds lets the peer go on without a whole key frame. The
    // errors that clear references.last never get here, so they end in a FIR or a PLI.
    if (video_uses_ltr(stream) && receiver->references.last.is_set && !receiver->references.peer_uses_all_ltrp) {
        if (send_rtcp_rpsi(stream, receiver->references.last) == PJ_ENOTFOUND)
            send_rtcp_fir(stream);
    } else if (receiver->decoding.last_picture.u64 == 0) {
        // The peer began before this side was ready. Only this gets a second key frame so soon after the first.
        send_rtcp_fir(stream);
    } else {
        send_rtcp_pli(stream, is_urgent);
    }
    return decode_result::NOTHING;
}

decode_result vid_handle_decode_error(pjmedia_vid_stream* stream, pj_status_t status, bool was_key)
    PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    pjmedia_vid_dec_stat& stat = receiver->stat;
    const ko_vid_stream_params& params = stream->info.tuning.strm_param;
    const bool is_urgent = was_key && params.imm_pli_after_kf_err;
    switch (status) {
        // Nothing is counted and nothing is asked for: the decoder just had no picture to give.
        case PJMEDIA_CODEC_ENOOUTPUT:
            return decode_result::NOTHING;
        case PJMEDIA_CODEC_EKEYFRAMENEEDED:
        case PJMEDIA_CODEC_EDECLOST:
        case PJMEDIA_CODEC_EDECSTARTING:
        case PJMEDIA_CODEC_SWITCH_KF_NEEDED:
            stat.codec_switch_errors += status == PJMEDIA_CODEC_SWITCH_KF_NEEDED;
            // Must come before the call: otherwise the peer would be told to go on from a
            // reference that this decoder can no longer be expected to use.
            receiver->references.last = {};
            return go_on_with_key_frame(stream, is_urgent);
        case PJMEDIA_CODEC_EFAILEDLTRP:
            stat.ltrp_errors++;
            // The buffer is not searched for a key frame here; the request goes out straight away.
            send_rtcp_fir(stream);
            return decode_result::NOTHING;
        case PJMEDIA_CODEC_EDECCREATE:
        case PJMEDIA_CODEC_EDECFATAL:
            stat.fatal_errors++;
            vid_stream_post_fatal_error(stream);
            return decode_result::NOTHING;
        default:
            PJ_LOG(3, SENDER, "decode_frame: error %d", status);
            stat.errors++;
            // A format without an index still counts in errors, but has no place in codec_errors.
            if (const int32_t codec = vid_codec_fourcc_to_index(receiver->dec_fmt_id); codec >= 0)
                stat.codec_errors[codec]++;
            // Adds 1 only for the first error since a success: three failures in a row raise
            // errors by 3 and error_runs by 1.
            stat.error_runs += !std::exchange(receiver->is_in_error, true);
    }
    const bool is_mismatch = status == PJMEDIA_CODEC_EHASHMISMATCH;
    stat.hash_mismatches += is_mismatch;
    // With only enable_pli_for_crc_mismatch set, a hash mismatch looks for a key frame, while
    // another error of this kind just waits for the next picture.
    return params.enable_pli_for_dec_err || (is_mismatch && params.enable_pli_for_crc_mismatch)
               ? go_on_with_key_frame(stream, is_urgent)
               : decode_result::NOTHING;
}

// ---- one picture ----

decode_result decode_next(pjmedia_vid_stream* stream, pjmedia_frame* out) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    pjmedia_vid_jbuf* jbuf = receiver->jbuf;
    const uint32_t count = video_find_picture(stream);
    if (count == 0)
        return decode_result::NOTHING;
    // Such a picture can't be handed over whole, so its packets go undecoded and the loop tries
    // the next one.
    if (count > receiver->packets.size()) {
        PJ_LOG(1, SENDER, "%s decode_frame: Discarding %u frames because array is full!", stream->name, count);
        pjmedia_vid_jbuf_remove(jbuf, count, true);
        return decode_result::AGAIN;
    }
    const picture_packets picture = take_packets(stream, count);
    note_picture(stream, picture);
    const pj_status_t status = stream->codec->op->decode(stream->codec, count, picture.packets.data(), 0, out);
    // The packets stay in the buffer until the decoder is through, then go whatever the status: a
    // picture that fails would otherwise be found again in the next round. The last argument is
    // false here and true where packets are thrown away undecoded.
    pjmedia_vid_jbuf_remove(jbuf, count, false);
    jbuf->gets += count;
    // Read after the removal, when head_seq is already that of the next picture. The cast handles
    // the wrap: a head of 0 gives 65535.
    receiver->last_seq = static_cast<uint16_t>(jbuf->head_seq - 1);
    receiver->has_decoded = true;
    if (status != PJ_SUCCESS) {
        *out = {};
        return vid_handle_decode_error(stream, status, picture.is_key);
    }
    note_success(stream, *out);
    return out->size > 0 ? decode_result::PICTURE : decode_result::NOTHING;
}

// ---- the port ----

/// The renderer follows the size and the rate of the pictures.
void update_format(pjmedia_vid_stream* stream, const pjmedia_frame& picture) PJ_UNDER(video_receiver_mutex)
{
    video_receiver* receiver = stream->receiver;
    pjmedia_format& format = receiver->port.info.fmt;
    // Called on its own line so that it runs for every picture; inside the condition below, a new
    // size could have skipped it.
    const bool has_new_rate = receiver->rate.update();
    // A width of 0 means that the picture names no size, and the old one stays.
    const bool has_new_size =
        picture.width && (picture.width != format.vid.width || picture.height != format.vid.height);
    if (!has_new_rate && !has_new_size)
        return;
    if (has_new_size) {
        format.vid.width = picture.width;
        format.vid.height = picture.height;
    }
    format.vid.fps = video_render_rate(receiver->rate.fps());
    stream->info.codec_param.dec_fmt = format;
    pjmedia_event event;
    pjmedia_event_init_with_name(&event, PJMEDIA_EVENT_FMT_CHANGED, stream->info.peer_name, nullptr, &receiver->port);
    pjmedia_event_set_data<PJMEDIA_EVENT_FMT_CHANGED>(&event, {PJMEDIA_DIR_DECODING, format});
    pjmedia_event_publish(nullptr, &receiver->port, &event, PJMEDIA_EVENT_PUBLISH_POST);
}

/// Tells when pictures have stayed away for long, and when they come again.
void watch_decoding(pjmedia_vid_stream* stream, bool has_picture) PJ_UNDER(video_receiver_mutex)
{
    constexpr uint32_t PAUSE_MS = 4999;
    video_receiver* receiver = stream->receiver;
    video_decoding& decoding = receiver->decoding;
    const pj_timestamp now = pj_now();
    if (decoding.is_paused) {
        if (!has_picture)
            return;
        decoding.is_paused = false;
        // Counted from paused_at, the moment the pause was noticed, so the five seconds before it
        // are not included.
        running_stat_add(&receiver->stat.decode_pause_ms,
                         static_cast<int32_t>(pj_elapsed_msec(&decoding.paused_at, &now)));
        PJ_LOG(3, SENDER, "Video decode resumed");
        video_stream_publish<PJMEDIA_EVENT_VIDEO_DECODE_RESUMED>(stream, PJMEDIA_DIR_DECODING);
        return;
    }
    const bool has_started = decoding.last_picture.u64 != 0;
    // The later of the two times counts. If the last picture is 60 seconds old but the stream was
    // resumed one second ago, only that one second has been waited.
    const pj_timestamp awaited_since = {.u64 = std::max(decoding.last_picture.u64, decoding.resumed_at.u64)};
    // No pause is told before the first picture or while is_unseen is set. At 4999 ms this still
    // returns; at 5000 ms the pause begins.
    if (has_picture || !has_started || decoding.is_unseen || pj_elapsed_msec(&awaited_since, &now) <= PAUSE_MS)
        return;
    decoding.is_paused = true;
    decoding.paused_at = now;
    receiver->stat.decode_pauses++;
    PJ_LOG(3, SENDER, "Video decode paused");
    video_stream_publish<PJMEDIA_EVENT_VIDEO_DECODE_PAUSED>(stream, PJMEDIA_DIR_DECODING);
}

/// What piled up would stay as delay: then one picture is left out. But pictures after `unhurried` wait for their
/// sound.
bool take_picture(pjmedia_vid_stream* stream, pj_timestamp unhurried, pjmedia_frame* out) PJ_UNDER(video_receiver_mutex)
{
    constexpr uint32_t MOST_WAITING = 2;
    video_receiver* receiver = stream->receiver;
    // An early frame is handed out once, ahead of anything still in the buffer.
    bool has_picture = std::exchange(receiver->has_early_frame, false);
    if (has_picture)
        *out = receiver->early_frame;
    else
        has_picture = vid_stream_decoder_decode_frames(stream, out) == PJ_SUCCESS;
    // The difference is cut to 32 signed bits so that it survives the wrap of the RTP time: 5
    // against 4294967291 gives 10, which is later. Zero means that the renderer named no time.
    const bool is_unhurried = unhurried.u64 && static_cast<int32_t>(out->timestamp.u64 - unhurried.u64) > 0;
    // Counted after the first picture is out. With three whole frames still waiting one more is
    // taken, with two none is.
    if (!has_picture || is_unhurried || video_count_whole_frames(receiver->jbuf) <= MOST_WAITING)
        return has_picture;
    pjmedia_frame later;
    // The picture left out has still been through the decoder, so later ones can refer to it. If
    // the second try gives nothing, out keeps the first.
    if (vid_stream_decoder_decode_frames(stream, &later) == PJ_SUCCESS)
        *out = later;
    return true;
}

}  // namespace

// Takes no lock itself: the caller must hold the receiver mutex, as take_picture does.
pj_status_t vid_stream_decoder_decode_frames(pjmedia_vid_stream* stream, pjmedia_frame* out)
{
    decode_result result = decode_result::AGAIN;
    // Ends because AGAIN is only returned after packets have left the buffer; an empty one gives
    // NOTHING.
    while (result == decode_result::AGAIN)
        result = decode_next(stream, out);
    return result == decode_result::PICTURE ? PJ_SUCCESS : PJ_ENOTFOUND;
}

/// The renderer may put a time into the frame: it is in no hurry for pictures after that.
pj_status_t vid_stream_decoder_get_frame(pjmedia_port* port, pjmedia_frame* frame)
{
    auto* stream = static_cast<pjmedia_vid_stream*>(port->owner);
    video_receiver* receiver = stream->receiver;
    const pj_mutex_guard lock(receiver->mutex());
    // Set first, so that each early return below hands back an empty frame with PJ_SUCCESS. The
    // timestamp is left alone because take_picture still needs it as input.
    frame->type = PJMEDIA_FRAME_NONE;
    frame->size = 0;
    if (stream->destroying || vid_stream_check_auto_resume(stream) || video_peer_count(stream) == 0)
        return PJ_SUCCESS;
    pjmedia_frame picture;
    const bool has_picture = take_picture(stream, frame->timestamp, &picture);
    watch_decoding(stream, has_picture);
    if (!has_picture) {
        receiver->jbuf->empty++;
        return PJ_SUCCESS;
    }
    *frame = picture;
    update_format(stream, picture);
    return PJ_SUCCESS;
}
