#pragma once

/// Counts what a thread takes from the heap, while it wants that.

inline thread_local bool counts_allocations = false;
inline thread_local int allocations = 0;
