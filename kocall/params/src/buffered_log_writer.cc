/// Cuts a long text into numbered log lines.

#include "buffered_log_writer.h"

#include <cstdarg>
#include <cstdio>

#include <pj/log.h>

namespace {

// Formats each piece straight behind the text gathered so far. A piece that doesn't fit sends that
// text out as a part and is formatted again at the start of the buffer; flush() logs the rest and
// starts the numbering anew.
constexpr char SENDER[] = "ko_writers";

}  // namespace

void buffered_log_writer::set_header(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    const int length = std::vsnprintf(header_, sizeof header_, format, args);
    va_end(args);
    if (length >= static_cast<int>(sizeof header_))
        PJ_LOG(4, SENDER, "Header buffer exceeded");
}

void buffered_log_writer::append(const char* format, ...)
{
    if (pj_log_get_level() < level_)
        return;
    const auto write = [&](va_list args) {
        return static_cast<size_t>(std::vsnprintf(text_ + length_, sizeof text_ - length_, format, args));
    };

    va_list args;
    va_start(args, format);
    va_list args_again;
    // Formatting uses up the arguments, and a second try needs them again.
    va_copy(args_again, args);
    size_t length = write(args);
    // With 400 of 460 bytes taken, a piece of 100 goes to the next part. One of 460 or more fits
    // nowhere and is cut below.
    if (length >= sizeof text_ - length_ && length < sizeof text_) {
        // The failed try left a torn piece here; this takes it off the part.
        text_[length_] = 0;
        log_part(true);
        length = write(args_again);
    }
    va_end(args_again);
    va_end(args);

    if (length >= sizeof text_) {
        PJ_LOG(4, SENDER, "Single append exceeds buffer, %zu bytes left", sizeof text_ - length_);
        length = sizeof text_ - length_ - 1;
    }
    length_ += length;
}

void buffered_log_writer::flush()
{
    if (length_ > 0)
        log_part(false);
    part_ = 1;
}

void buffered_log_writer::log_part(bool goes_on)
{
    const char* separator = *header_ ? " " : "";
    if (goes_on || part_ > 1)
        pj_log_with_level(SENDER, level_, "%s%s[part %d] %s%s", header_, separator, part_, text_,
                          goes_on ? " ..." : "");
    else
        pj_log_with_level(SENDER, level_, "%s%s%s", header_, separator, text_);
    part_++;
    length_ = 0;
}
