/// The stack of frames to which a reader returns when it fails.

#include <pj/exception.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <iterator>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>

namespace {

/// Guarded by the library-wide mutex. Id 0 is never given out.
const char* id_names[16];

// Counted per thread because a throw unwinds only the stack of its own thread: a frame on another
// thread could not catch it.
thread_local int frame_count = 0;

// Ties the mutex to a scope, so that the early returns below release it too.
struct critical_section {
    critical_section() { pj_enter_critical_section(); }
    ~critical_section() { pj_leave_critical_section(); }
};

}  // namespace

pj_exception_frame::pj_exception_frame()
{
    ++frame_count;
}

pj_exception_frame::~pj_exception_frame()
{
    --frame_count;
}

void pj_throw_exception(int id)
{
    if (frame_count == 0) {
        PJ_LOG(1, "except", "!!!FATAL: unhandled exception %s!\n", pj_exception_id_name(id));
        std::abort();
    }
    throw pj_exception{id};
}

pj_status_t pj_exception_id_alloc(const char* name, int* id)
{
    if (!name || !id)
        return pj_invalid_arg();

    const critical_section guard;
    // The search skips element 0, which leaves ids 1 to 15, and takes the first null name. Only
    // the pointer is stored, so the text must stay valid as long as the id is in use.
    const auto free_name = std::find(std::begin(id_names) + 1, std::end(id_names), nullptr);
    if (free_name == std::end(id_names))
        return PJ_ETOOMANY;
    *free_name = name;
    *id = static_cast<int>(free_name - std::begin(id_names));
    return PJ_SUCCESS;
}

const char* pj_exception_id_name(int id)
{
    if (id < 1 || id >= static_cast<int>(std::size(id_names))) {
        pj_invalid_arg();
        return "<Invalid ID>";
    }

    const critical_section guard;
    if (id_names[id])
        return id_names[id];
    // One buffer per thread, so the text holds only until the same thread next asks for an id
    // without a name.
    thread_local char text[32];
    std::snprintf(text, sizeof text, "exception %d", id);
    return text;
}
