/// Copies frames.

#include <pjmedia/frame.h>

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>

namespace {

// Copies a frame's header fields and payload into another frame's buffer, cutting the payload to
// what fits. Both public functions end here and pass on their own name and their caller's place
// for the log. A missing frame or buffer, or a capacity of 0, leaves the destination untouched.
void copy_payload(pjmedia_frame* dst, const pjmedia_frame* src, size_t offset, const char* function,
                  const std::source_location& caller)
{
    if (!dst || !dst->buf || !src || !src->buf) {
        pj_invalid_arg();
        return;
    }
    if (dst->capacity == 0) {
        PJ_LOG(2, "frame.c", "%s dst_frame->capacity is 0, at %s:%u", function, caller.file_name(), caller.line());
        return;
    }

    // The clamp keeps the subtraction from wrapping when the offset lies past the end. With
    // capacity 1500 and offset 1400, a payload of 200 is cut to 100.
    const size_t room = dst->capacity - std::min(offset, dst->capacity);
    if (src->size > room)
        PJ_LOG(2, "frame.c", "Truncated frame while copying %zu from src to %zu in dst", src->size, room);

    dst->type = src->type;
    dst->format_id = src->format_id;
    dst->timestamp = src->timestamp;
    dst->bit_info = src->bit_info;
    // Counts the payload alone, without the offset.
    dst->size = std::min(src->size, room);
    // Both may lie in one buffer: a payload makes room for another one in front of it.
    std::memmove(static_cast<uint8_t*>(dst->buf) + offset, src->buf, dst->size);
}

}  // namespace

void pjmedia_frame_buf_copy(pjmedia_frame* dst, const pjmedia_frame* src, std::source_location caller)
{
    copy_payload(dst, src, 0, __func__, caller);
}

void pjmedia_frame_buf_copy_with_offset(pjmedia_frame* dst, const pjmedia_frame* src, size_t offset,
                                        std::source_location caller)
{
    copy_payload(dst, src, offset, __func__, caller);
}
