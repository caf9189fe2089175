#pragma once

/// A text for one log line, built piece by piece without the heap. What doesn't fit is left out.

#include <cstdarg>
#include <cstdio>

#include <pj/types.h>

template <size_t SIZE>
class bounded_text {
public:
    [[gnu::format(printf, 2, 3)]] void add(const char* format, ...)
    {
        va_list arguments;
        va_start(arguments, format);
        const int length = std::vsnprintf(text_ + length_, SIZE - length_, format, arguments);
        va_end(arguments);
        if (length > 0)
            length_ = length_ + static_cast<size_t>(length) < SIZE ? length_ + static_cast<size_t>(length) : SIZE - 1;
    }
    void clear()
    {
        length_ = 0;
        text_[0] = '\0';
    }
    const char* get() const { return text_; }
    size_t length() const { return length_; }

private:
    char text_[SIZE] = {};
    size_t length_ = 0;
};
