/// Cuts and compares views of bytes.

#include <ko/buffer.h>

#include <cstring>

#include <pj/status.h>

// Cuts, compares and hands out views of bytes without copying them. A view without data can't be
// cut or fetched.
ko_buffer ko_buffer_slice(const ko_buffer& view, uint64_t offset, uint64_t length)
{
    // Tests against the room left after the offset, because offset + length could wrap around: of
    // 10 bytes, an offset of 8 leaves 2.
    if (!view.data || offset > view.length || length > view.length - offset)
        return {};
    return {view.data + offset, length};
}

bool ko_buffer_equal(const ko_buffer& a, const ko_buffer& b)
{
    if (a.length != b.length)
        return false;
    if (a.length == 0 || a.data == b.data)
        return true;
    return a.data && b.data && std::memcmp(a.data, b.data, a.length) == 0;
}

pj_status_t ko_buffer_get(const ko_buffer& view, const uint8_t** data, uint64_t* length)
{
    if (!view.data || !data || !length)
        return pj_invalid_arg();
    *data = view.data;
    *length = view.length;
    return PJ_SUCCESS;
}
