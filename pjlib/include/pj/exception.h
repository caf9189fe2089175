#pragma once

/// Leaves deeply nested readers with the id of what went wrong.
///
///     try {
///         const pj_exception_frame frame;
///         read_everything();
///     } catch (const pj_exception& exception) {
///         ... exception.id ...
///     }

#include <pj/types.h>

/// What pj_throw_exception() throws.
struct pj_exception {
    int id;
};

/// Tells that the calling thread catches pj_exception. Lives on the stack inside the try block.
class pj_exception_frame {
public:
    pj_exception_frame();
    ~pj_exception_frame();
    pj_exception_frame(const pj_exception_frame&) = delete;
    pj_exception_frame& operator=(const pj_exception_frame&) = delete;
};

/// Hands over to the catch block of the innermost frame. Without a frame on the calling thread the process ends.
[[noreturn]] void pj_throw_exception(int id);

/// Reserves an id from 1 to 15 under a name, which must live as long as the process. PJ_ETOOMANY when none is free.
pj_status_t pj_exception_id_alloc(const char* name, int* id);
/// Valid until the calling thread asks again.
const char* pj_exception_id_name(int id);
