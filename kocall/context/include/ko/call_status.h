#pragma once

/// Status codes of the call engine, and what went wrong while a call was set up.

#include <pj/types.h>

enum : pj_status_t {
#define KO_CALL_STATUS(code, constant, text) constant = code,
#include <ko/call_status.def>
#undef KO_CALL_STATUS
    KO_ECALL_OTHER_SCHEDULED_CALL = 670043,  ///< has no text of its own
};

/// Text of a call-engine code. One that fills the buffer is not terminated: print it with its length.
pj_str_t ko_strerror(pj_status_t status, char* buffer, size_t size);

/// The first failure of a call's set-up, as the application and the statistics get it.
enum ko_call_setup_error_type : int32_t {
#define KO_SETUP_ERROR(value, constant, name) constant = value,
#include <ko/setup_errors.def>
#undef KO_SETUP_ERROR
};

/// "KOM_ENUM_CALL_SETUP_ERROR_TYPE_" and the name; UNKNOWN for those without one.
const char* setup_error_type_name(int32_t type);
