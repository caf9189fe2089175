#pragma once

#include <pj/types.h>

/// Gathers pieces of text and logs them as one line. What one line doesn't hold goes out as numbered parts, each behind
/// the same header. Takes no memory.
class buffered_log_writer {
public:
    explicit buffered_log_writer(int level = 4) : level_(level) {}
    ~buffered_log_writer() { flush(); }
    buffered_log_writer(const buffered_log_writer&) = delete;
    buffered_log_writer& operator=(const buffered_log_writer&) = delete;

    [[gnu::format(printf, 2, 3)]] void set_header(const char* format, ...);
    /// A piece is never torn, but cut when it is longer than a part.
    [[gnu::format(printf, 2, 3)]] void append(const char* format, ...);
    /// Logs what was gathered. The next piece begins a new line.
    void flush();

private:
    void log_part(bool goes_on);

    const int level_;
    int part_ = 1;
    size_t length_ = 0;
    char text_[460];
    char header_[512] = {};
};
