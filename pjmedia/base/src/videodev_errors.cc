/// The texts of the status codes of video devices.

#include <pjmedia/videodev.h>

#include "status_text.h"

pj_str_t pjmedia_videodev_strerror(pj_status_t status, char* buffer, size_t size)
{
    static constexpr status_text TEXTS[] = {
#define PJMEDIA_STATUS(code, name, text) {code, text},
#include <pjmedia/videodev_status_codes.def>
#undef PJMEDIA_STATUS
    };
    return write_status_text(TEXTS, "pjmedia-videodev", status, buffer, size);
}
