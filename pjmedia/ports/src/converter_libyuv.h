#pragma once

/// The converters that use libyuv.

#include <pjmedia/converter.h>

/// Their factory lives in the pool.
pj_status_t register_libyuv_converters(pjmedia_converter_mgr* mgr, pj_pool_t* pool);
