// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pjmedia/vid_codecs.h>

// clang-format off


// vid_codecs.h
pj_status_t ko_vpx_factory_init(pjmedia_vid_codec_mgr*, pj_pool_factory*) { return PJ_SUCCESS; }
