#pragma once

#include <ostream>
#include <string>
#include <string_view>

/// In place of std::cout, for the calling thread: what nobody reads is dropped, and makes no one wait. It goes out when
/// it is flushed.
std::ostream& trace_output();
/// A text that somebody else has written, so that it begins no line of its own.
std::string one_line(std::string_view text);

/// Traces the entry and the exit of an entry point on standard output, nested ones indented. Any thread.

class function_trace_scope {
public:
    explicit function_trace_scope(const char* name);
    ~function_trace_scope();
    function_trace_scope(const function_trace_scope&) = delete;
    function_trace_scope& operator=(const function_trace_scope&) = delete;

private:
    const char* name_;
};
