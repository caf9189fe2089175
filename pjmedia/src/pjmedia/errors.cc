/*
 * Writes the text for a media status to the caller's buffer, taking it from the SRTP library's
 * range or from a sorted table, with a line giving the number when neither knows it.
 */
#include <pjmedia/errors.h>

#include <algorithm>
#include <cstdio>
#include <iterator>

#include <pjmedia/utils/srtp_error.h>

namespace {

/// So many statuses are kept for the SRTP library.
constexpr int SRTP_STATUS_COUNT = 199;

struct media_text {
    pj_status_t status;
    const char* text;
};

constexpr media_text TEXTS[] = {
#define PJMEDIA_STATUS(code, name, text) {code, text},
#include <pjmedia/status_codes.def>
#undef PJMEDIA_STATUS
};
// The binary search in text_of relies on this order, so an entry out of place stops the build.
static_assert(std::ranges::is_sorted(TEXTS, {}, &media_text::status));

/// None for a status without a text.
const char* text_of(pj_status_t status)
{
    // SRTP statuses are shifted by the start of their range: start + 7 asks for 7.
    if (status >= PJMEDIA_SRTP_ERRNO_START && status < PJMEDIA_SRTP_ERRNO_START + SRTP_STATUS_COUNT)
        return pjmedia_srtp_strerror(status - PJMEDIA_SRTP_ERRNO_START);
    const auto* found = std::ranges::lower_bound(TEXTS, status, {}, &media_text::status);
    // lower_bound gives the first entry not below the status, which may be a different one.
    return found != std::end(TEXTS) && found->status == status ? found->text : nullptr;
}

}  // namespace

pj_str_t pjmedia_strerror(pj_status_t status, char* buffer, size_t size)
{
    if (!buffer || size == 0) {
        pj_invalid_arg();
        return {};
    }
    const char* text = text_of(status);
    const int length = text ? std::snprintf(buffer, size, "%s", text)
                            : std::snprintf(buffer, size, "Unknown pjmedia error %d", status);
    // A text that was cut counts only the characters that fitted, without the terminator.
    return {buffer, std::min<int64_t>(length, static_cast<int64_t>(size) - 1)};
}
