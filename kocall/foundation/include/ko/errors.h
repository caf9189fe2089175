#pragma once

/// Status codes of the foundation.

#include <pj/types.h>

enum : pj_status_t {
    KO_EUNDEFINED = 570000,
    KO_ETOOMANYTHREADS = 570001,
};

/// Makes the texts known to pj_strerror().
pj_status_t foundation_register_strerror();

/// Text of a foundation code. One that fills the buffer is not terminated: print it with its length.
pj_str_t foundation_strerror(pj_status_t status, char* buffer, size_t size);
