/// The texts of the engine's status codes.

#include <ko/call_status.h>

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>

// Finds the text for a status or setup error in a .def table, copying status texts into the
// caller's buffer. An unknown status is looked up again as KO_ECALL_UNDEFINED, which must stay in
// the table or the recursion wouldn't end. The returned string points into the buffer and lives no
// longer than it.
pj_str_t ko_strerror(pj_status_t status, char* buffer, size_t size)
{
    if (!buffer) {
        pj_invalid_arg();
        return {};
    }
    std::string_view text;
    switch (status) {
#define KO_CALL_STATUS(code, constant, code_text) \
    case code:                                    \
        text = code_text;                         \
        break;
#include <ko/call_status.def>
#undef KO_CALL_STATUS
        default:
            PJ_LOG(4, "ko_call", "ko_strerror invalid error code: %d", status);
            return ko_strerror(KO_ECALL_UNDEFINED, buffer, size);
    }
    // A zero byte follows only if the text is shorter than the buffer: of 10 characters, a buffer
    // of 8 gets 8 and no zero. The returned length is what bounds the text.
    std::memset(buffer, 0, size);
    const size_t length = std::min(text.size(), size);
    std::memcpy(buffer, text.data(), length);
    return {buffer, static_cast<int64_t>(length)};
}

const char* setup_error_type_name(int32_t type)
{
    switch (type) {
// The prefix and `name` are joined by the compiler, so `name` must be a literal.
#define KO_SETUP_ERROR(value, constant, name) \
    case value:                               \
        return "KOM_ENUM_CALL_SETUP_ERROR_TYPE_" name;
#include <ko/setup_errors.def>
#undef KO_SETUP_ERROR
        default:
            return "KOM_ENUM_CALL_SETUP_ERROR_TYPE_UNKNOWN";
    }
}
