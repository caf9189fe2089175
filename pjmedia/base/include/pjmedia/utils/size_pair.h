#pragma once

/// The two sides of a picture or screen.

#include <cstdint>

struct size_pair {
    uint32_t width = 0;
    uint32_t height = 0;
};

/// Makes the larger side the width.
void size_pair_order(size_pair* size);

/// True when both sides are known.
bool size_pair_valid(const size_pair* size);
