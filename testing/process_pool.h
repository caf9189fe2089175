#pragma once

/// A pool for what the first test makes and all later ones of the process use: tables of formats, converters and
/// codecs.

#include "testing/test_pool.h"

inline pj_pool_t* process_pool()
{
    static const test_pool& pool = *new test_pool;
    return pool;
}
