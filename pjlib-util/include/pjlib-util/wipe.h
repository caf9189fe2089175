#pragma once

/// Clears secrets where they die.

#include <cstddef>
#include <cstring>

/// Zeroes memory, also when nobody reads it afterwards and the compiler would drop the clearing.
inline void pj_wipe(void* memory, size_t size)
{
    if (size == 0)
        return;
    std::memset(memory, 0, size);
    asm volatile("" : : "r"(memory) : "memory");
}
