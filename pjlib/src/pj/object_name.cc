/// Makes the names of pools, threads and locks.

#include "pj/object_name.h"

#include <cstdio>
#include <cstring>

// Replaces only the first "%p". The pieces of the name are passed as arguments, never as the
// format, and snprintf cuts and terminates the result.
void pj_format_object_name(char* out, size_t size, const char* name, const char* fallback, const void* address)
{
    const char* text = name ? name : fallback;
    if (const char* mark = std::strstr(text, "%p"))
        std::snprintf(out, size, "%.*s%p%s", static_cast<int>(mark - text), text, address, mark + 2);
    else
        std::snprintf(out, size, "%s", text);
}
