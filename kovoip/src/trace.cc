/// What the add-on prints, and the trace of its entry points.

#include "trace.h"

#include <algorithm>
#include <mutex>
#include <string>

#include <pj/output.h>

namespace {

/// Keeps the text of one thread until it is flushed.
class output_buffer : public std::streambuf {
    std::streamsize xsputn(const char* text, std::streamsize length) override
    {
        text_.append(text, static_cast<size_t>(length));
        return length;
    }
    int overflow(int c) override
    {
        text_.push_back(static_cast<char>(c));
        return c;
    }
    int sync() override
    {
        pj_write_stdout(text_);
        text_.clear();
        return 0;
    }

    std::string text_;
};

// Each line is one write: the log and other threads print too.
std::mutex trace_mutex;
int trace_depth = 0;  // guarded by trace_mutex, as are the lines

/// With trace_mutex held.
void print_line(const std::string& line)
{
    trace_output() << std::string(2 * trace_depth, ' ') + line + "\n" << std::flush;
}

}  // namespace

std::ostream& trace_output()
{
    static thread_local output_buffer buffer;
    static thread_local std::ostream output(&buffer);
    return output;
}

std::string one_line(std::string_view text)
{
    std::string line(text);
    std::ranges::replace_if(
        line, [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
    return line;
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
