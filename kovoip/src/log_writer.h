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
/// The file that lines go to from the next opening on.
void set_log_file_path(std::string path);
/// Empties the file and opens it at the path that is set now.
void restart_log_file();
