#pragma once

/// The video codecs. Each joins a manager once in the life of the process; a second call does nothing. No manager means
/// the one of the process, and PJ_EINVAL when there is none.

#include <pjmedia/vid_codec.h>

pj_status_t ko_openh264_encoder_init(pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory);
pj_status_t ko_openh264_decoder_init(pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory);
/// VP8. VP9 is listed too, but can't be opened.
pj_status_t ko_vpx_factory_init(pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory);
/// Switches between the others while a stream runs.
pj_status_t ko_hybrid_codec_factory_init(pjmedia_vid_codec_mgr* mgr, pj_pool_factory* pool_factory);
