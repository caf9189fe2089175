/// Registers the texts of the foundation's status codes.

#include <ko/errors.h>

#include <algorithm>
#include <cstring>
#include <string_view>

#include <pj/log.h>
#include <pj/status.h>

namespace {

// Registers a lookup for the foundation's range of status codes. The lookup copies a constant text
// into the caller's buffer, cut to its size, and returns it with its length.
std::string_view text_of(pj_status_t status)
{
    switch (status) {
        case KO_ETOOMANYTHREADS:
            return "ERROR: Too many threads";
        default:
            // Only codes without a text are logged; KO_EUNDEFINED enters below and gets the same
            // text silently.
            PJ_LOG(4, "errno", "foundation_strerror invalid error code: %d", status);
            [[fallthrough]];
        case KO_EUNDEFINED:
            return "ERROR: Undefined error";
    }
}

}  // namespace

pj_status_t foundation_register_strerror()
{
    return pj_register_strerror(KO_EUNDEFINED, PJ_ERRNO_SPACE_SIZE, foundation_strerror);
}

pj_str_t foundation_strerror(pj_status_t status, char* buffer, size_t size)
{
    if (!buffer) {
        pj_invalid_arg();
        return {};
    }
    const std::string_view text = text_of(status);
    // A size of 10 keeps "ERROR: Too" and leaves no room for a terminator.
    const size_t length = std::min(text.size(), size);
    std::memset(buffer, 0, size);
    std::memcpy(buffer, text.data(), length);
    return {buffer, static_cast<int64_t>(length)};
}
