#pragma once

/// The names that pools, threads, mutexes, events and semaphores give themselves.

#include <cstddef>

/// Copies the name, cut to the buffer, and writes the address in the place of its "%p". A name is never a format:
/// every other '%' stays as it is. Without a name the fallback is used.
void pj_format_object_name(char* out, size_t size, const char* name, const char* fallback, const void* address);
