#pragma once

/// The log on its way to the log file and to script.

#include <string>

#include <uv.h>

struct log_line {
    int level = 0;
    std::string text;
};

/// The runtime's log writer, once script has registered for the log. Any thread; it calls nothing of the engine.
void binding_log_writer(int level, const char* text, int length);
/// JavaScript thread: hands the lines that wait to script.
void flush_log_lines(uv_async_t* handle);
