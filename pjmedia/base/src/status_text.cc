/// Finds texts in the table of a room.

#include "status_text.h"

#include <algorithm>
#include <cstdio>

#include <pj/status.h>

// Looks the status up in the caller's table and formats its text, or one with the room and the
// number, into the caller's buffer.
pj_str_t write_status_text(std::span<const status_text> texts, const char* room, pj_status_t status, char* buffer,
                           size_t size)
{
    if (!buffer || size == 0) {
        pj_invalid_arg();
        return {};
    }
    const auto known = std::ranges::find(texts, status, &status_text::status);
    const int length = known != texts.end() ? std::snprintf(buffer, size, "%s", known->text)
                                            : std::snprintf(buffer, size, "Unknown %s error %d", room, status);
    // snprintf() returns the uncut length: 50 characters for a buffer of 20 must become 19.
    return {buffer, std::min<int64_t>(length, static_cast<int64_t>(size) - 1)};
}
