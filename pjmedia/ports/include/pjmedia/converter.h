#pragma once

/// Converters turn a picture of one format and size into another.
///
/// They take the letters of a format's id for the order of its bytes in memory: 'BGRA' is blue, green, red, alpha, as
/// renderers expect it, and 'RGBA' starts with red. 'RGB3' is the exception: blue, green, red, as cameras deliver it.

#include <pj/list.h>
#include <pjmedia/format.h>
#include <pjmedia/frame.h>

struct pjmedia_conversion_param {
    pjmedia_format src;
    pjmedia_format dst;
    bool crop = false;        ///< cut the picture to the destination's proportions before it is scaled
    int32_t filter_mode = 0;  ///< of the scaling, 0 (fastest) to 3 (best)
};

struct pjmedia_converter;
struct pjmedia_converter_factory;
struct pjmedia_converter_mgr;

struct pjmedia_converter_op {
    /// Fills the buffer of `dst` and sets its size; whatever else is told about the picture stays the caller's to copy.
    /// PJMEDIA_EBADFMT when `src` is shorter than a picture of the source format, PJ_ETOOSMALL when `dst` has no room
    /// for the result.
    pj_status_t (*convert)(pjmedia_converter* converter, const pjmedia_frame* src, pjmedia_frame* dst) = nullptr;
    pj_status_t (*set_filter_mode)(pjmedia_converter* converter, int32_t mode) = nullptr;
    void (*destroy)(pjmedia_converter* converter) = nullptr;
};

/// A factory's own record begins with it. Used by one thread at a time.
struct pjmedia_converter {
    const pjmedia_converter_op* op = nullptr;
};

struct pjmedia_converter_factory_op {
    /// PJ_ENOTSUP when the factory has no way from one format to the other, or when there is nothing to convert.
    pj_status_t (*create_converter)(pjmedia_converter_factory* factory, pj_pool_t* pool,
                                    const pjmedia_conversion_param* param, pjmedia_converter** out) = nullptr;
    void (*destroy_factory)(pjmedia_converter_factory* factory) = nullptr;
};

struct pjmedia_converter_factory : pj_list {
    const char* name = "";
    int32_t priority = 0;  ///< lower ones are asked first
    const pjmedia_converter_factory_op* op = nullptr;
};

/// The first manager serves the process. `out` may be none.
pj_status_t pjmedia_converter_mgr_create(pj_pool_t* pool, pjmedia_converter_mgr** out);
pjmedia_converter_mgr* pjmedia_converter_mgr_instance();
/// Here and below no manager means the one of the process.
pj_status_t pjmedia_converter_mgr_register_factory(pjmedia_converter_mgr* mgr, pjmedia_converter_factory* factory);

pj_status_t pjmedia_converter_create(pjmedia_converter_mgr* mgr, pj_pool_t* pool, const pjmedia_conversion_param* param,
                                     pjmedia_converter** out);
pj_status_t pjmedia_converter_convert(pjmedia_converter* converter, const pjmedia_frame* src, pjmedia_frame* dst);
void pjmedia_converter_destroy(pjmedia_converter* converter);

/// Pulls the colours of an I420 picture towards grey: all of the way at a ratio of 1, not at all at 0.
void reduce_color_range(pjmedia_frame* frame, uint32_t width, uint32_t height, const pjmedia_fraction& ratio);
