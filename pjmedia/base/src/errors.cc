/// The texts of the status codes of media.

#include <pjmedia/errors.h>

#include <pjmedia/utils/srtp_error.h>

#include "status_text.h"

namespace {

/// So many statuses are kept for the SRTP library.
constexpr int SRTP_STATUS_COUNT = 199;

constexpr status_text TEXTS[] = {
#define PJMEDIA_STATUS(code, name, text) {code, text},
#include <pjmedia/status_codes.def>
#undef PJMEDIA_STATUS
};

}  // namespace

pj_str_t pjmedia_strerror(pj_status_t status, char* buffer, size_t size)
{
    if (status < PJMEDIA_SRTP_ERRNO_START || status >= PJMEDIA_SRTP_ERRNO_START + SRTP_STATUS_COUNT)
        return write_status_text(TEXTS, "pjmedia", status, buffer, size);
    const status_text from_srtp = {status, pjmedia_srtp_strerror(status - PJMEDIA_SRTP_ERRNO_START)};
    return write_status_text({&from_srtp, 1}, "pjmedia", status, buffer, size);
}
