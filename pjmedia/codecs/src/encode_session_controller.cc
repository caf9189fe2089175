/// What a stream's encoding has to remember while its encoders come and go.

#include "encode_session_controller.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/vid_codec_ids.h>

namespace {

// Keeps a stream's frame rate, key frame interval and open requests in a controller that can
// outlive the single encoder. Codecs register in a fixed table of places, one for each supported
// format or implementation, and a place's controllers go when its last codec has left. For each
// picture the encoder asks need_key_frame, encodes, and then calls frame_encoded, which settles
// just what it was told before. The table has its own mutex, and each controller has another for
// its state. The quality score at the end is a calculation that uses none of this.
constexpr char SENDER[] = "vid_encode_session";
constexpr int32_t MAX_STREAMS = 2;

/// Something that is asked for again and again. What was reported is settled alone.
struct repeated_request {
    // Counters rather than a flag, so that a request which arrives during encoding isn't lost.
    // With asked 1, report sets reported to 1; a further ask makes asked 2; settle then sets
    // settled to 1, and the request is still pending.
    uint32_t asked = 0;
    uint32_t reported = 0;
    uint32_t settled = 0;

    void ask() { asked++; }
    // Compares for inequality, so that it also holds after the counter wraps around to 0.
    bool is_pending() const { return asked != settled; }
    bool report()
    {
        // Noted even when nothing is pending, so that the next settle covers exactly what the
        // encoder has seen.
        reported = asked;
        return is_pending();
    }
    void settle() { settled = reported; }
};

}  // namespace

// Lies in the pool that it points to, so releasing the pool frees the controller too. fmt_id and
// impl are written once, at creation, and read under the registration mutex; the fields marked as
// guarded need the controller's own.
struct vid_encode_session_controller {
    pj_pool_t* pool = nullptr;
    uint32_t fmt_id = 0;  ///< of its place, as the next one
    uint32_t impl = 0;

    pj_mutex_t* mutex = nullptr;
    uint32_t fps PJ_GUARDED_BY(mutex) = 0;
    float key_frame_interval PJ_GUARDED_BY(mutex) = 0;  ///< s
    // Remembers that the interval was given as a number of frames, which a change of the frame
    // rate then has to preserve.
    bool interval_is_in_frames PJ_GUARDED_BY(mutex) = false;
    // Counts from the last key frame that was due and includes it, so it is 1 right after that
    // one.
    int32_t frames_since_key PJ_GUARDED_BY(mutex) = 0;
    repeated_request key_frame PJ_GUARDED_BY(mutex);
    int32_t reason PJ_GUARDED_BY(mutex) = 0;             ///< of the key frame that is asked for
    bool key_frame_is_due PJ_GUARDED_BY(mutex) = false;  ///< as need_key_frame last told
    repeated_request golden_refresh PJ_GUARDED_BY(mutex);

    // One request sets both flags. Taking the request clears both, taking the mark clears only the
    // mark.
    bool ltrp_requested PJ_GUARDED_BY(mutex) = false;
    bool ltrp_marked PJ_GUARDED_BY(mutex) = false;
    uint8_t ltr_index PJ_GUARDED_BY(mutex) = 0;
    uint16_t ltr_id PJ_GUARDED_BY(mutex) = 0;
};

namespace {

/// Who encodes and decodes with one implementation of a format.
struct codec_place {
    uint32_t fmt_id;
    uint32_t impl;  ///< 0: any
    // A controller and an encoder for each stream, but a single decoder for the whole place.
    vid_encode_session_controller* controllers[MAX_STREAMS] = {};
    const void* encoders[MAX_STREAMS] = {};
    const void* decoder = nullptr;

    bool is_free() const
    {
        return !decoder && std::ranges::all_of(encoders, [](const void* e) { return !e; });
    }
};

std::mutex registration_mutex;  // guards the places
codec_place places[] = {
    {PJMEDIA_FORMAT_VP8, 0},
    {PJMEDIA_FORMAT_VP9, 0},
    {PJMEDIA_FORMAT_H264, VID_CODEC_IMPL_SW},
    {PJMEDIA_FORMAT_H264, VID_CODEC_IMPL_SW2},
    {PJMEDIA_FORMAT_H264, VID_CODEC_IMPL_HW},
    {PJMEDIA_FORMAT_H265, 0},
};

codec_place* find_place(uint32_t fmt_id, uint32_t impl)
{
    // An entry with implementation 0 takes whatever the caller passes, so VP8 is found with any
    // value. The entries for H.264 tell their implementations apart.
    for (codec_place& place : places)
        if (place.fmt_id == fmt_id && (place.impl == 0 || place.impl == impl))
            return &place;
    return nullptr;
}

void destroy_controller(vid_encode_session_controller* controller)
{
    // Read first, because the controller itself lies in this pool and is gone after the release.
    // The mutex may be null when its creation failed.
    pj_pool_t* pool = controller->pool;
    if (controller->mutex)
        pj_mutex_destroy(controller->mutex);
    pj_pool_release(pool);
}

pj_status_t create_controller(pj_pool_factory* pool_factory, uint32_t fps, float key_frame_interval,
                              vid_encode_session_controller** out) PJ_UNCHECKED
{
    pj_pool_t* pool = pj_pool_create(pool_factory, "encode_session_controller_pool", 1000, 1000);
    auto* controller = pool ? pj_pool_new<vid_encode_session_controller>(pool) : nullptr;
    if (!controller) {
        PJ_LOG(1, SENDER, "Can not create memory pool");
        // Reached without a pool as well as with a pool that had no room, hence the release that
        // accepts null.
        pj_pool_safe_release(&pool);
        return PJ_ENOMEM;
    }
    controller->pool = pool;
    controller->fps = fps;
    controller->key_frame_interval = key_frame_interval;
    // On failure out stays untouched, so the caller's slot in the place remains null and a later
    // registration can try again.
    if (const pj_status_t status =
            pj_mutex_create_recursive(pool, "encode_session_controller_lock", &controller->mutex)) {
        destroy_controller(controller);
        return status;
    }
    PJ_LOG(4, SENDER, "Created encode session controller %p (FPS %u, key frame interval %f)",
           static_cast<void*>(controller), fps, static_cast<double>(key_frame_interval));
    *out = controller;
    return PJ_SUCCESS;
}

/// Controllers of both streams go together, when nobody is left.
void destroy_controllers_without_codecs(codec_place& place)
{
    // Looks at the whole place: the controller of stream 0 stays as long as stream 1 has an
    // encoder or the decoder is there. An encoder that comes back meanwhile finds its stream's
    // interval and open requests as they were.
    if (!place.is_free())
        return;
    for (int32_t i = 0; i < MAX_STREAMS; i++) {
        if (!place.controllers[i])
            continue;
        PJ_LOG(4, SENDER, "Destroyed encode session controller at idx %d ptr %p", i,
               static_cast<void*>(place.controllers[i]));
        destroy_controller(place.controllers[i]);
        place.controllers[i] = nullptr;
    }
}

float frames_to_seconds(float frames, uint32_t fps)
{
    // The rate must not be 0; both callers refuse that beforehand. 30 frames at 15 per second give
    // 2 s.
    return frames / static_cast<float>(fps);
}

}  // namespace

pj_status_t pjmedia_vid_encode_session_controller_register(uint32_t fmt_id, uint32_t impl, int32_t stream_id,
                                                           pjmedia_dir dir, const void* codec, uint32_t fps,
                                                           float key_frame_interval,
                                                           vid_encode_session_controller** out,
                                                           pj_pool_factory* pool_factory)
{
    if (!codec || !out || !pool_factory || stream_id < 0 || stream_id >= MAX_STREAMS)
        return pj_invalid_arg();
    PJ_LOG(
        4, SENDER,
        "pjmedia_vid_encode_session_controller_register video stream id %d, codec id %u, impl %u, dir %d, context %p",
        stream_id, fmt_id, impl, dir, codec);

    // Held from the search to the last entry, so that two codecs can't both find the same slot
    // empty.
    const std::lock_guard lock(registration_mutex);
    codec_place* place = find_place(fmt_id, impl);
    if (!place) {
        PJ_LOG(1, SENDER, "Codec ID %u/impl %u not supported", fmt_id, impl);
        return PJ_EINVAL;
    }
    // dir is a mask and may name both directions. Both conflicts are checked before anything is
    // written, so a refused registration leaves the place as it was.
    if (dir & PJMEDIA_DIR_ENCODING && place->encoders[stream_id]) {
        PJ_LOG(1, SENDER, "Encoder already registered for codec %u/impl %u at stream id %d", fmt_id, impl, stream_id);
        return PJ_EEXISTS;
    }
    if (dir & PJMEDIA_DIR_DECODING && place->decoder) {
        PJ_LOG(1, SENDER, "Decoder already registered for codec %u/impl %u", fmt_id, impl);
        return PJ_EEXISTS;
    }

    // A reference to the slot, so that create_controller fills the table directly.
    vid_encode_session_controller*& controller = place->controllers[stream_id];
    // A controller that is already there keeps its frame rate and interval, and the ones passed
    // here are ignored. An encoder that replaces another and wants 30 instead of 15 frames per
    // second has to call update_fps.
    if (!controller) {
        if (const pj_status_t status = create_controller(pool_factory, fps, key_frame_interval, &controller)) {
            PJ_LOG(1, SENDER, "Failed to create encode session controller for codec %u/impl %u at stream_id %d", fmt_id,
                   impl, stream_id);
            return status;
        }
        // The caller's values, with which deregistration finds the same place again.
        controller->fmt_id = fmt_id;
        controller->impl = impl;
    }
    if (dir & PJMEDIA_DIR_ENCODING) {
        place->encoders[stream_id] = codec;
        PJ_LOG(4, SENDER, "Encoder registered for codec %u/impl %u at stream id %d", fmt_id, impl, stream_id);
    }
    if (dir & PJMEDIA_DIR_DECODING) {
        place->decoder = codec;
        PJ_LOG(4, SENDER, "Decoder registered for codec %u/impl %u", fmt_id, impl);
    }
    *out = controller;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_encode_session_controller_deregister(int32_t stream_id, pjmedia_dir dir, const void* codec,
                                                             vid_encode_session_controller** controller)
{
    if (!codec || !controller || stream_id < 0 || stream_id >= MAX_STREAMS)
        return pj_invalid_arg();
    // Deregistration sets the caller's pointer to null, so a second call with it ends here and
    // does no harm.
    if (!*controller) {
        PJ_LOG(4, SENDER,
               "pjmedia_vid_encode_session_controller_deregister do nothing, controller is NULL. streamd id %d dir %d "
               "context %p",
               stream_id, dir, codec);
        return PJ_SUCCESS;
    }

    const std::lock_guard lock(registration_mutex);
    // Copied now, because the pointer is cleared below and the controller may be destroyed at the
    // end.
    const uint32_t fmt_id = (*controller)->fmt_id;
    const uint32_t impl = (*controller)->impl;
    PJ_LOG(4, SENDER,
           "pjmedia_vid_encode_session_controller_deregister video stream id %d, codec id %u, impl %u, dir %d, context "
           "%p, controller %p",
           stream_id, fmt_id, impl, dir, codec, static_cast<void*>(*controller));
    *controller = nullptr;

    // Can't be null: the registration that made the controller found a place with the same two
    // values.
    codec_place& place = *find_place(fmt_id, impl);
    // Compared with the codec, so that one which isn't entered here can't remove another's entry.
    if (dir & PJMEDIA_DIR_ENCODING && place.encoders[stream_id] == codec) {
        place.encoders[stream_id] = nullptr;
        PJ_LOG(4, SENDER, "Encoder deregistered for codec %u/impl %u at stream id %d", fmt_id, impl, stream_id);
    }
    if (dir & PJMEDIA_DIR_DECODING && place.decoder == codec) {
        place.decoder = nullptr;
        PJ_LOG(4, SENDER, "Decoder deregistered for codec %u/impl %u", fmt_id, impl);
    }
    // Only after the entries are cleared, since it destroys the controllers when it finds none
    // left.
    destroy_controllers_without_codecs(place);
    return PJ_SUCCESS;
}

// ---- key frames ----

pj_status_t pjmedia_vid_encode_session_controller_set_key_frame_request(vid_encode_session_controller* controller,
                                                                        int32_t reason)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    // Has to precede ask, after which a request is pending in any case. The first reason stands
    // until the request is settled, except that 0 replaces it: 1 followed by 0 gives 0, and a
    // further 1 changes nothing.
    if (!controller->key_frame.is_pending() || reason == 0)
        controller->reason = reason;
    controller->key_frame.ask();
    PJ_LOG(4, SENDER, "Set key frame request (reason %d)", reason);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_encode_session_controller_request_golden_refresh(vid_encode_session_controller* controller)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    // Several requests before the next picture are settled together by that one picture.
    controller->golden_refresh.ask();
    return PJ_SUCCESS;
}

vid_key_frame_need pjmedia_vid_encode_session_controller_need_key_frame(vid_encode_session_controller* controller,
                                                                        bool* refresh_golden)
{
    if (!controller || !refresh_golden) {
        pj_invalid_arg();
        return VID_KEY_FRAME_NOT_NEEDED;
    }
    const pj_mutex_guard lock(controller->mutex);
    *refresh_golden = controller->golden_refresh.report();
    // Asked even if the interval alone would call for a key frame, so that frame_encoded settles
    // the request too.
    const bool is_asked_for = controller->key_frame.report();
    // 15 frames per second and 2 s give 30: the next key frame is due once 30 pictures are
    // counted, the last key frame included. A rate or interval of 0 makes one due at every
    // picture.
    const float interval_frames = static_cast<float>(controller->fps) * controller->key_frame_interval;
    controller->key_frame_is_due = is_asked_for || static_cast<float>(controller->frames_since_key) >= interval_frames;
    if (!controller->key_frame_is_due)
        return VID_KEY_FRAME_NOT_NEEDED;
    // Only a request with reason 1 can be met by a picture from a long-term reference, even if the
    // interval has run out as well. The interval alone asks for a key frame.
    return is_asked_for && controller->reason == 1 ? VID_KEY_FRAME_OR_LTRP_NEEDED : VID_KEY_FRAME_NEEDED;
}

void pjmedia_vid_encode_session_controller_frame_encoded(vid_encode_session_controller* controller)
{
    if (!controller) {
        pj_invalid_arg();
        return;
    }
    const pj_mutex_guard lock(controller->mutex);
    // The reset comes before the increment, so that the picture just encoded counts as the first
    // of the new interval.
    if (controller->key_frame_is_due)
        controller->frames_since_key = 0;
    controller->key_frame_is_due = false;
    controller->frames_since_key++;
    // Requests that came after need_key_frame stay pending. If a picture is dropped and this isn't
    // called, the next need_key_frame reports the same ones again.
    controller->key_frame.settle();
    controller->golden_refresh.settle();
}

pj_status_t pjmedia_vid_encode_session_controller_update_fps(vid_encode_session_controller* controller, uint32_t fps)
{
    if (!controller || fps == 0)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    if (fps == controller->fps)
        return PJ_SUCCESS;
    // An interval of 30 frames is 2 s at 15 frames per second and becomes 1 s at 30. One given in
    // seconds stays, so 2 s then mean 60 frames instead of 30.
    if (controller->interval_is_in_frames) {
        // Needs the old rate, so it has to come before the new one is stored.
        const float frames = static_cast<float>(controller->fps) * controller->key_frame_interval;
        controller->key_frame_interval = frames_to_seconds(frames, fps);
        PJ_LOG(4, SENDER, "Updated key frame interval to %f seconds",
               static_cast<double>(controller->key_frame_interval));
    }
    PJ_LOG(4, SENDER, "Updated FPS %u -> %u", controller->fps, fps);
    controller->fps = fps;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_encode_session_controller_update_key_frame_interval(vid_encode_session_controller* controller,
                                                                            float interval)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    // A negative interval is a number of frames: -30 at 15 frames per second is stored as 2 s.
    const bool is_in_frames = interval < 0;
    // Without a rate, frames can't be turned into seconds. The old interval and its mode stay.
    if (is_in_frames && controller->fps == 0)
        return PJ_EINVALIDOP;
    const float seconds = is_in_frames ? frames_to_seconds(-interval, controller->fps) : interval;
    // Decides on the log line only. The mode is stored in any case, because -30 at 15 frames per
    // second and 2.0 give the same seconds but react differently to a new rate.
    if (seconds != controller->key_frame_interval)
        PJ_LOG(4, SENDER, "Updated key frame interval %f sec -> %f sec (in frame interval mode %d)",
               static_cast<double>(controller->key_frame_interval), static_cast<double>(seconds), is_in_frames);
    controller->key_frame_interval = seconds;
    controller->interval_is_in_frames = is_in_frames;
    return PJ_SUCCESS;
}

// ---- pictures from long-term references ----

pj_status_t pjmedia_vid_encode_session_controller_set_ltrp_request(vid_encode_session_controller* controller,
                                                                   uint8_t ltr_index, uint16_t ltr_id, bool log)
{
    if (!controller)
        return pj_invalid_arg();
    const pj_mutex_guard lock(controller->mutex);
    // A later request replaces the index and id of one that wasn't taken yet; there is no queue.
    controller->ltr_index = ltr_index;
    controller->ltr_id = ltr_id;
    controller->ltrp_requested = true;
    controller->ltrp_marked = true;
    if (log)
        PJ_LOG(3, SENDER, "Set ltrp frame request");
    return PJ_SUCCESS;
}

void pjmedia_vid_encode_session_controller_take_ltrp_request(vid_encode_session_controller* controller, bool* pending,
                                                             uint8_t* ltr_index, uint16_t* ltr_id)
{
    if (!controller || !pending || !ltr_index || !ltr_id) {
        pj_invalid_arg();
        return;
    }
    const pj_mutex_guard lock(controller->mutex);
    *pending = std::exchange(controller->ltrp_requested, false);
    // Whoever takes the request needs no mark any more. Index and id are handed out even if
    // nothing is pending, and are then those of the last request, or 0 before the first.
    controller->ltrp_marked = false;
    *ltr_index = controller->ltr_index;
    *ltr_id = controller->ltr_id;
}

void pjmedia_vid_encode_session_controller_take_ltrp_mark(vid_encode_session_controller* controller, bool* pending,
                                                          uint8_t* ltr_index, uint16_t* ltr_id)
{
    if (!controller || !pending || !ltr_index || !ltr_id) {
        pj_invalid_arg();
        return;
    }
    // Leaves ltrp_requested alone, so the request itself can still be taken afterwards.
    const pj_mutex_guard lock(controller->mutex);
    *pending = std::exchange(controller->ltrp_marked, false);
    *ltr_index = controller->ltr_index;
    *ltr_id = controller->ltr_id;
}

// ---- quality ----

float vid_encode_quality_score(int32_t qp, int32_t max_qp, int32_t min_qp, uint32_t reference_pixels,
                               uint32_t reference_unit, uint32_t width, uint32_t height, float weight)
{
    // In 64 bits, as the product of two 32-bit sizes may not fit into 32.
    const uint64_t pixels = uint64_t{width} * height;
    // What passes here keeps the divisors below above 0 and the size range at 0 or more.
    if (pixels == 0 || reference_unit == 0 || reference_pixels < reference_unit || max_qp <= min_qp) {
        pj_invalid_arg();
        return 0;
    }
    // A size step of two counts as much as six steps of the quantiser.
    const float size_range = std::log2(static_cast<float>(reference_pixels / reference_unit));
    // Whole-number division: 921,600 reference pixels against 640 x 360 give 4, so the gap is 2.
    // For a larger picture the quotient is 0 and its logarithm minus infinity, which the clamp
    // turns into no loss.
    const float size_gap = std::log2(static_cast<float>(reference_pixels / pixels));  // below 0 for larger pictures
    const float size_loss = 6 * std::clamp(size_gap, 0.0f, size_range);

    const int32_t qp_range = max_qp - min_qp;
    // Limited above only: a qp below min_qp gives a negative loss and raises the score.
    const int32_t qp_loss = std::min(qp - min_qp, qp_range);
    // The greatest loss, about: for qp 12 to 51 and a size range of 4 it is 39 + 24 = 63.
    const float base = static_cast<float>(qp_range) + std::floor(6 * size_range);

    // With that base, qp 30 loses 18 and a size gap of 2 loses 12, which leaves 33 of 63, or 52.4.
    const float plain_score = (base - static_cast<float>(qp_loss) - size_loss) * 100 / base;
    // A weight from 1 upwards draws the score towards 100, which itself stays 100: weight 100
    // turns 52.4 into 76.2.
    const float score = weight < 1 ? plain_score : 100 / (weight + 100) * (weight + plain_score);
    // The base is rounded down but the loss isn't, so the worst case can end slightly below 0.
    return std::max(score, 0.0f);
}
