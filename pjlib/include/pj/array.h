#pragma once

/// Plain arrays whose owner keeps the count.

#include <cstring>

#include <pj/types.h>

/// Moves what follows `position` down by one element. The caller lowers its count.
inline void pj_array_erase(void* array, size_t element_size, size_t count, size_t position)
{
    if (count == 0 || position >= count - 1)
        return;
    char* hole = static_cast<char*>(array) + position * element_size;
    std::memmove(hole, hole + element_size, (count - position - 1) * element_size);
}
