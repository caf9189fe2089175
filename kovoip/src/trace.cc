#include "trace.h"

#include <iostream>
#include <mutex>
#include <string>

// Each line is one write: the log and other threads print too.
static std::mutex trace_mutex;
static int trace_depth = 0;  // guarded by trace_mutex, as are the lines

/// With trace_mutex held.
static void print_line(const std::string& line)
{
    std::cout.clear();  // the host's output may be a pipe that was full for a moment
    std::cout << std::string(2 * trace_depth, ' ') + line + "\n" << std::flush;
}

function_trace_scope::function_trace_scope(const char* name) : name_(name)
{
    std::lock_guard lock(trace_mutex);
    print_line(std::string(">> Function [") + name_ + "] entered");
    trace_depth++;
}

function_trace_scope::~function_trace_scope()
{
    std::lock_guard lock(trace_mutex);
    trace_depth--;
    print_line(std::string("<< Function [") + name_ + "] exited");
}
