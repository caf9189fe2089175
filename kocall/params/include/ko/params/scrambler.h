#pragma once

#include <pj/types.h>

/// The sequence that scrambles datagrams: x becomes x * p1 + p2.
struct ko_scrambler_params {
    uint32_t p1 = 0;
    uint32_t p2 = 0;
    bool enabled = false;
};
