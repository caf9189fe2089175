/*
 * Finds the text for a video device status in a table generated from the list of codes, and writes
 * it, or a line with the number, to the caller's buffer.
 */
#include <pjmedia/videodev.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

struct status_text {
    pj_status_t status;
    const char* text;
};

constexpr status_text TEXTS[] = {
#define PJMEDIA_STATUS(code, name, text) {code, text},
#include <pjmedia/videodev_status_codes.def>
#undef PJMEDIA_STATUS
};

}  // namespace

pj_str_t pjmedia_videodev_strerror(pj_status_t status, char* buffer, size_t size)
{
    const auto* known = std::ranges::find(TEXTS, status, &status_text::status);
    const int length = known != std::end(TEXTS)
                           ? std::snprintf(buffer, size, "%s", known->text)
                           : std::snprintf(buffer, size, "Unknown pjmedia-videodev error %d", status);
    // snprintf returns the uncut length: 25 characters in a buffer of 10 leave 9 and the
    // terminator.
    return {buffer, std::min<int64_t>(length, static_cast<int64_t>(size) - 1)};
}
