#pragma once

/// What a stream's encoding has to remember while its encoders come and go: key frames and pictures from long-term
/// references (LTRP) that were asked for, and when the next key frame is due.
///
/// There is one for each format, implementation and video stream of the process. Each has its own lock, so any thread
/// may ask it.

#include <pjmedia/types.h>

struct vid_encode_session_controller;

/// `codec` is who registers; the controller never looks into it. `impl` is a bit of vid_codec_impl,
/// `key_frame_interval` in seconds. PJ_EEXISTS when another codec has this place.
pj_status_t pjmedia_vid_encode_session_controller_register(uint32_t fmt_id, uint32_t impl, int32_t stream_id,
                                                           pjmedia_dir dir, const void* codec, uint32_t fps,
                                                           float key_frame_interval,
                                                           vid_encode_session_controller** out,
                                                           pj_pool_factory* pool_factory);
/// Takes the controller from its codec, and empties the pointer. Controllers go with the last codec of their format and
/// implementation.
pj_status_t pjmedia_vid_encode_session_controller_deregister(int32_t stream_id, pjmedia_dir dir, const void* codec,
                                                             vid_encode_session_controller** controller);

// ---- key frames ----

/// `reason` 1: a picture was lost; an LTRP does as well. A later request for any other reason replaces it.
pj_status_t pjmedia_vid_encode_session_controller_set_key_frame_request(vid_encode_session_controller* controller,
                                                                        int32_t reason);
/// The next picture is to refresh the golden reference.
pj_status_t pjmedia_vid_encode_session_controller_request_golden_refresh(vid_encode_session_controller* controller);

enum vid_key_frame_need : int32_t {
    VID_KEY_FRAME_NOT_NEEDED = 0,
    VID_KEY_FRAME_NEEDED = 1,
    VID_KEY_FRAME_OR_LTRP_NEEDED = 2,
};
/// What the picture that is encoded next has to be.
vid_key_frame_need pjmedia_vid_encode_session_controller_need_key_frame(vid_encode_session_controller* controller,
                                                                        bool* refresh_golden);
/// A picture came out. That settles what need_key_frame last told, but not what was asked for since.
void pjmedia_vid_encode_session_controller_frame_encoded(vid_encode_session_controller* controller);

pj_status_t pjmedia_vid_encode_session_controller_update_fps(vid_encode_session_controller* controller, uint32_t fps);
/// In seconds; below 0 in pictures.
pj_status_t pjmedia_vid_encode_session_controller_update_key_frame_interval(vid_encode_session_controller* controller,
                                                                            float interval);

// ---- pictures from long-term references ----

/// Leaves both a request and a mark.
pj_status_t pjmedia_vid_encode_session_controller_set_ltrp_request(vid_encode_session_controller* controller,
                                                                   uint8_t ltr_index, uint16_t ltr_id, bool log);
/// Takes the request, and the mark with it.
void pjmedia_vid_encode_session_controller_take_ltrp_request(vid_encode_session_controller* controller, bool* pending,
                                                             uint8_t* ltr_index, uint16_t* ltr_id);
void pjmedia_vid_encode_session_controller_take_ltrp_mark(vid_encode_session_controller* controller, bool* pending,
                                                          uint8_t* ltr_index, uint16_t* ltr_id);

// ---- quality ----

/// How good a picture looks, in percent: more for a lower quantiser, and for a size nearer to the reference.
/// `reference_pixels` divided by `reference_unit` spans the scale of sizes.
float vid_encode_quality_score(int32_t qp, int32_t max_qp, int32_t min_qp, uint32_t reference_pixels,
                               uint32_t reference_unit, uint32_t width, uint32_t height, float weight);
