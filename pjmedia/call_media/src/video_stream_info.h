#pragma once

/// The settings of a video stream, from the call's parameters and the codecs that its sides have.

#include <span>

#include <ko/system_context.h>

struct call_media_state;
struct ko_participant_snapshot;
struct pjmedia_vid_stream_info;

/// All that a participant's stream is made from. The codecs of the call follow from the peers' wishes.
pj_status_t setup_video_stream_info(ko_system_context* context, const ko_participant_snapshot& participant,
                                    int32_t stream_id, pjmedia_vid_stream_info* out);
/// The part that may change while the stream runs: no codec is chosen.
pj_status_t refresh_video_stream_info(ko_system_context* context, const ko_participant_snapshot& participant,
                                      int32_t stream_id, pjmedia_vid_stream_info* out);
/// Size of packets and what they go over.
void compute_stream_mtu(ko_system_context* context, pjmedia_vid_stream_info* info);

/// Keeps the bits of those whose value is the highest among them.
uint32_t get_max_value_by_mask(uint32_t mask, std::span<const int32_t> values);
/// H.264 is not used again in this call.
void fall_back_to_vp8(call_media_state* media);
