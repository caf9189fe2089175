#pragma once

/// Views of bytes that live elsewhere.

#include <pj/types.h>

struct ko_buffer {
    const uint8_t* data = nullptr;
    uint64_t length = 0;
};

/// The part of the view, or an empty view when it does not lie inside.
ko_buffer ko_buffer_slice(const ko_buffer& view, uint64_t offset, uint64_t length);
bool ko_buffer_equal(const ko_buffer& a, const ko_buffer& b);
/// PJ_EINVAL when the view has no data.
pj_status_t ko_buffer_get(const ko_buffer& view, const uint8_t** data, uint64_t* length);
