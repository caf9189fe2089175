#include <pjlib-util/errors.h>

#include <algorithm>
#include <cstdio>

#include <pj/string.h>

pj_status_t pjlib_util_init()
{
    return pj_register_strerror(PJLIB_UTIL_ERRNO_START, PJ_ERRNO_SPACE_SIZE, pjlib_util_strerror);
}

pj_str_t pjlib_util_strerror(pj_status_t status, char* buffer, size_t size)
{
    pj_str_t text = {buffer, 0};
    if (status == PJLIB_UTIL_EINJSON) {
        pj_str_t known;
        pj_cstr(&known, "Invalid JSON document (PJLIB_UTIL_EINJSON)");
        pj_strncpy_with_null(&text, &known, static_cast<int64_t>(size));
    } else {
        const int length = std::snprintf(buffer, size, "Unknown pjlib-util error %d", status);
        text.slen = std::min<int64_t>(length, static_cast<int64_t>(size) - 1);
    }
    return text;
}
