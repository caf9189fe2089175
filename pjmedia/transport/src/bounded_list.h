#pragma once

/// A list with room for a fixed number of entries. Those behind the last one keep what they held.

#include <cstddef>

template <class T, size_t Room>
struct bounded_list {
    T entries[Room];
    size_t count = 0;

    size_t size() const { return count; }
    T* begin() { return entries; }
    T* end() { return entries + count; }
    const T* begin() const { return entries; }
    const T* end() const { return entries + count; }
    T& operator[](size_t index) { return entries[index]; }
    const T& operator[](size_t index) const { return entries[index]; }
};
