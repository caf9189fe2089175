#include "trace.h"

#include <iostream>
#include <mutex>
#include <string>

// Each line is one write: the log and other threads print too.
static std::mutex trace_mutex;
static int trace_depth = 0;  // guarded by trace_mutex, as are the lines

function_trace_scope::function_trace_scope(const char* name) : name_(name)
{
    std::lock_guard lock(trace_mutex);
    std::cout << std::string(2 * trace_depth, ' ') + ">> Function [" + name_ + "] entered\n" << std::flush;
    trace_depth++;
}

function_trace_scope::~function_trace_scope()
{
    std::lock_guard lock(trace_mutex);
    trace_depth--;
    std::cout << std::string(2 * trace_depth, ' ') + "<< Function [" + name_ + "] exited\n" << std::flush;
}
