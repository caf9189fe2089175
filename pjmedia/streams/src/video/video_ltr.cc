/// Long-term references of what is sent: which pictures are kept, and which ones are predicted from them.
///
/// The peer tells in its headers which reference it has. When it lost something, the next picture is predicted from
/// that one instead of being a key frame. With "all LTRP" every picture is.

#include <algorithm>
#include <utility>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtp_extenders.h>
#include <pjmedia/vid_codec.h>

#include "video/video_stream.h"

namespace {

constexpr char const* SENDER = VIDEO_STREAM_SENDER;

/// That the peer has told to hold.
video_ltr peer_reference(video_sender* sender)
{
    // The extender is read under the sender's packet lock. When it has nothing to give, is_set is
    // false and callers must not use the index or the id.
    const pj_mutex_guard lock(sender->packet_mutex);
    video_ltr reference;
    reference.is_set = ltr_index_extender_get(sender->ltr_ext, &reference.index, &reference.rtp_id, false);
    return reference;
}

bool can_use(const pjmedia_vid_stream* stream, const video_ltr& reference)
{
    // The codec's operation is optional; without it no reference counts as usable.
    const auto can_use_ltr = stream->codec->op->can_use_ltr;
    return reference.is_set && can_use_ltr && can_use_ltr(stream->codec, reference.index, reference.rtp_id);
}

void predict_from(const video_ltr& reference, pjmedia_frame* picture)
{
    picture->is_ltrp = true;
    picture->ltrp_ref_index = reference.index;
    picture->ltrp_ref_id = reference.rtp_id;
}

/// References are for small pictures that one peer gets.
bool can_sample(const pjmedia_vid_stream* stream)
{
    constexpr uint32_t MOST_WIDTH = 640, MOST_HEIGHT = 480;
    const pjmedia_vid_codec_param& param = stream->info.codec_param;
    // Width and height have separate limits, so an upright picture of 480x640 is refused although
    // 640x480 passes.
    return param.enc_fmt.vid.width <= MOST_WIDTH && param.enc_fmt.vid.height <= MOST_HEIGHT &&
           video_peer_count(stream) == 1;
}

/// A picture is kept about once in each round trip.
bool is_sample_due(pjmedia_vid_stream* stream)
{
    video_sender* sender = stream->sender;
    const uint32_t count = sender->stat.sent.count;
    // Counted in sent pictures, not in time. A true result also sets the next due picture, so this
    // must be asked once per picture.
    if (count < sender->references.next_frame)
        return false;
    const pjmedia_fraction fps = stream->info.codec_param.enc_fmt.vid.fps;
    const auto rate = static_cast<uint32_t>(fps.den > 0 ? fps.num / fps.den : 15);
    const uint32_t rtt_ms = pjmedia_vid_stream_get_peer_times(stream, 0).last_rtt / 1000;
    // At 30 pictures a second and a round trip of 200 ms this adds 1 + 30 * 200 / 1000 = 7: after
    // picture 100 the next is due at 107. With no round trip time known as yet (0), every picture
    // is due.
    sender->references.next_frame = count + 1 + rate * rtt_ms / 1000;
    return true;
}

// Called picture by picture. The time since the last call is added if the mode was on during it,
// so the total grows in small pieces and must be settled before the flag changes.
void note_all_ltrp(video_sender* sender, bool is_active)
{
    const pj_timestamp now = pj_now();
    if (sender->references.uses_all_ltrp)
        sender->stat.all_ltrp_ms += pj_elapsed_msec(&sender->references.all_ltrp_since, &now);
    sender->references.all_ltrp_since = now;
    if (sender->references.uses_all_ltrp != is_active)
        PJ_LOG(3, SENDER, "Detected local %s using all-ltrp", is_active ? "started" : "stopped");
    sender->references.uses_all_ltrp = is_active;
}

/// Returns false while pictures are predicted in the usual way.
bool predict_always(pjmedia_vid_stream* stream, bool is_possible, pjmedia_frame* picture, vpx_encode_opt* options)
{
    video_sender* sender = stream->sender;
    video_sent_references& references = sender->references;
    const bool is_wanted =
        stream->info.tuning.strm_param.start_all_ltrp && stream->info.codec_param.common_param.enable_all_ltrp;
    const video_ltr reference = peer_reference(sender);
    if (!is_wanted || !is_possible || sender->peer.is_paused) {
        note_all_ltrp(sender, false);
        references.all_ltrp_is_paused = true;
        return false;
    }
    if (references.all_ltrp_is_paused) {
        // Still paused: the usual prediction goes on until the peer confirms a usable reference.
        if (!can_use(stream, reference))
            return false;
        references.all_ltrp_is_paused = false;
        PJ_LOG(3, SENDER, "Peer acked eligible LTR to generate LTRP, resuming ALL-LTRP");
    }
    note_all_ltrp(sender, true);
    // Three steps: the peer's current reference, then the last one that worked here, then a key
    // frame. Only the first step renews the fallback.
    if (can_use(stream, reference)) {
        predict_from(reference, picture);
        references.fallback = reference;
    } else if (can_use(stream, references.fallback)) {
        predict_from(references.fallback, picture);
    } else {
        PJ_LOG(3, SENDER, "LAST LTR fallback failed, forcing KF");
        // The result is still true, so the usual way doesn't add a reference of its own to this
        // key frame.
        options->force_key_frame = true;
        references.all_ltrp_is_paused = true;
        sender->stat.ltrp_fallbacks++;
    }
    return true;
}

/// Marks the reference that the peer has got since the last picture.
void acknowledge(pjmedia_vid_stream* stream, pjmedia_frame* picture, vpx_encode_opt* options)
{
    video_sender* sender = stream->sender;
    const auto take_mark = stream->codec->op->take_ltrp_mark;
    video_ltr reference;
    // The codec's own mark goes first; what the peer's header tells is only looked at when there
    // is none.
    if (take_mark)
        take_mark(stream->codec, &reference.is_set, &reference.index, &reference.rtp_id);
    if (!reference.is_set) {
        reference = peer_reference(sender);
        // Already acknowledged, so the encoder isn't told again with each picture.
        if (sender->references.last_acked.is_set && reference.rtp_id == sender->references.last_acked.rtp_id)
            return;
    }
    // A predicted picture already holds its reference in the same two fields that are written
    // below; acknowledging now would overwrite it.
    if (!reference.is_set || picture->is_ltrp)
        return;
    PJ_LOG(4, SENDER, "Requesting Ack based activation of LTR=%d with RTP=%d", reference.index, reference.rtp_id);
    // Periodic prediction takes its reference from here, from the next picture on.
    sender->references.last_acked = reference;
    options->ack_ltr = true;
    picture->ltrp_ref_index = reference.index;
    picture->ltrp_ref_id = reference.rtp_id;
}

/// What the peer asked for; or now and then without being asked, so that losses don't last.
void request_periodic_ltrp(pjmedia_vid_stream* stream, pjmedia_frame* picture)
{
    video_sent_references& references = stream->sender->references;
    video_ltr reference;
    bool is_usable = false;
    if (const auto take_request = stream->codec->op->take_ltrp_request)
        take_request(stream->codec, &reference.is_set, &reference.index, &reference.rtp_id, &is_usable);
    if (reference.is_set) {
        predict_from(reference, picture);  // the encoder makes a key frame when it has the reference no longer
        return;
    }
    const pjmedia_vid_codec_param& param = stream->info.codec_param;
    if (!param.common_param.enable_ltr_ack || !references.last_acked.is_set)
        return;
    // The old count is compared, then raised: with an interval of 10, the first eleven pictures
    // see 0 to 10 and the twelfth, with 11, is due. If the reference can't be used then, the count
    // goes on and the next picture tries again.
    if (std::cmp_greater(references.frames_since_ltrp++, param.encoder_param.periodic_ltrp_interval) &&
        can_use(stream, references.last_acked)) {
        PJ_LOG(4, SENDER, "Requesting periodic LTRP generation referenced on acked LTR=%d with RTP=%d",
               references.last_acked.index, references.last_acked.rtp_id);
        predict_from(references.last_acked, picture);
        references.frames_since_ltrp = 0;
    }
}

}  // namespace

bool video_uses_ltr(const pjmedia_vid_stream* stream)
{
    const auto& param = stream->info.codec_param.common_param;
    return param.enable_ltr_pool || param.enable_oh264_ltr;
}

// Called for each picture before it is encoded. "All LTRP" excludes the other two ways; of these,
// prediction comes before acknowledgement, which steps back when the picture is already predicted
// from a reference.
void video_choose_references(pjmedia_vid_stream* stream, pjmedia_frame* picture, vpx_encode_opt* options)
{
    const bool is_possible = can_sample(stream);
    // When sampling isn't possible, is_sample_due isn't called, so the due picture doesn't move.
    options->save_ltr = is_possible && is_sample_due(stream);
    if (predict_always(stream, is_possible, picture, options))
        return;
    request_periodic_ltrp(stream, picture);
    if (stream->info.codec_param.common_param.enable_ltr_ack)
        acknowledge(stream, picture, options);
}

void video_set_ltr_extension(pjmedia_vid_stream* stream, const pjmedia_frame& packet)
{
    pjmedia_rtp_extender* extender = stream->sender->ltr_ext;
    if (!extender)
        return;
    const auto& param = stream->info.codec_param.common_param;
    const bool is_on = video_uses_ltr(stream);
    // Comes before the return below, so that the extender also learns that references are off.
    ltr_index_extender_set_frame(extender, param.enable_ltr_ack || param.enable_new_ltr_hdr_protocol, is_on,
                                 param.enable_ltr_ack);
    if (!is_on)
        return;
    ltr_index_extender_set_enable(extender, packet.ltr_info_valid);
    ltr_index_extender_set_field_a(extender, packet.ltr_index);
    const bool is_key = packet.bit_info & PJMEDIA_VIDEO_FRAME_KEY;
    // A key frame depends on no earlier picture, so it isn't flagged as predicted even if one was
    // asked for.
    ltr_index_extender_set_flags(extender, packet.is_ltrp && !is_key);
    ltr_index_extender_set_field_b(extender, packet.ltrp_ref_index);
    if (is_key)
        ltr_index_extender_clear(extender, false);  // the peer's references are older
}

bool pjmedia_vid_stream_is_ltr_active(const pjmedia_vid_stream* stream)
{
    const std::lock_guard settings(video_rtcp_mutex());
    return stream && stream->sender && stream->info.tuning.strm_param.start_all_ltrp &&
           !stream->sender->references.all_ltrp_is_paused;
}
