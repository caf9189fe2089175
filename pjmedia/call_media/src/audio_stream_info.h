#pragma once

/// The settings of an audio stream, from the call's parameters.

#include <ko/system_context.h>

struct ko_media_params;
struct participant_media;
struct pjmedia_stream_info;

/// All but who the participant is, and what its own estimators and streams before this one tell.
pj_status_t setup_stream_info(ko_system_context* context, const participant_media& media, pjmedia_stream_info* out);

/// Header extensions that a call's streams use for video: bit `id - 1` for each pjmedia_rtp_ext_id. None without video.
uint32_t get_call_rtp_ext_mask(const ko_media_params& params, bool has_remapped_ids, bool is_video_call);
/// Whether the relay asks the participant's device for lost packets, and is asked itself.
bool uses_hbh_nack(ko_system_context* context, const participant_media& media, bool is_video);
