/// Puts log lines together and hands them to the writer.

#include <pj/log.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>

#include <pj/output.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/thread.h>
#include <pj/time.h>

#include "pj/log_brake.h"

// Lines pass a check of level, suspension and writer, then the brake, and are built in a buffer on
// the stack before the writer gets them. The settings are atomics that any thread may change while
// others log; suspension belongs to each thread. Status texts ask the brake themselves and then go
// straight to the writing step, as does the notice about lines left out.
std::atomic<int32_t> pj_log_max_level{4};

namespace {

constexpr size_t SENDER_WIDTH = 22;
constexpr size_t THREAD_WIDTH = 12;

// Indexed by level, from 0 to 6. All have six characters, so that what follows lines up.
constexpr std::string_view LEVEL_TEXTS[] = {"FATAL:", "ERROR:", " WARN:", " INFO:", "DEBUG:", "TRACE:", "DETRC:"};
constexpr std::string_view DAY_NAMES[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

// One for each thread: a thread that is silent doesn't silence the others.
thread_local constinit bool suspended = false;

std::atomic<uint32_t> decoration{PJ_DECOR_TIME | PJ_DECOR_MSEC | PJ_DECOR_SENDER | PJ_DECOR_NEWLINE | PJ_DECOR_BLANK |
                                 PJ_DECOR_THREAD_SWITCH | PJ_DECOR_UNUSED};
// Set with release and read with acquire, so whatever a thread prepared before it set the function
// is visible to the threads that call it.
std::atomic<pj_log_func> writer{pj_log_write_stdout};
/// Number of the thread whose line came last.
std::atomic<uint32_t> last_thread{0};
constinit log_brake brake;

/// From 1 in the order of their first lines. The address or system id of a thread that ended soon belongs to another.
uint32_t this_thread_number()
{
    // The first thread gets 1, which leaves 0 to mean "no number yet" here and "no line yet" in
    // last_thread.
    static constinit std::atomic<uint32_t> threads{0};
    thread_local constinit uint32_t number = 0;
    if (number == 0)
        number = ++threads;
    return number;
}

/// Keeps the thread silent while it builds and writes a line. Callers may log between a failed call and the look at its
/// errno, so that survives too.
class silence {
public:
    // Suspension is a flag, not a count. That is enough because write_line checks is_wanted first:
    // no silence begins inside another, and none ends a suspension that a caller asked for.
    silence() : errno_before_(errno) { pj_log_suspend(); }
    ~silence()
    {
        pj_log_resume();
        errno = errno_before_;
    }
    // A copy would resume the thread while the line is still being written.
    silence(const silence&) = delete;
    silence& operator=(const silence&) = delete;

private:
    int errno_before_;
};

/// A line under construction. The prefix takes some 100 bytes at most; only the message needs cutting.
struct log_line {
    char text[4000];
    int length = 0;

    // Nothing here checks for room. The prefix comes first and is short, add_message limits
    // itself, and finish cuts the text before it adds the line end.
    void add(char c) { text[length++] = c; }
    void add(std::string_view part) { length += static_cast<int>(part.copy(text + length, part.size())); }
    // Pads with zeros on the left: 7 with three digits becomes 007. With one digit a number keeps
    // its natural length.
    void add_number(int value, int digits)
    {
        length += pj_utoa_pad(static_cast<uint32_t>(value), text + length, digits, '0');
    }
    /// Right-aligned and cut to the column.
    void add_column(const char* part, size_t width)
    {
        // Stops at the width, so a longer name keeps its beginning, and a name that isn't
        // terminated within the width is not read further. A name of 5 characters in a column of
        // 22 gets 17 spaces before it.
        const size_t part_length = strnlen(part, width);
        std::memset(text + length, ' ', width);
        std::memcpy(text + length + width - part_length, part, part_length);
        length += static_cast<int>(width);
    }
    void separate()
    {
        if (length > 0)
            add(' ');
    }

    void add_prefix(uint32_t flags, int level, const char* sender);
    void add_time(uint32_t flags);
    /// False when the format could not be carried out.
    bool add_message(const char* format, va_list args);
    void finish(uint32_t flags);
};

void log_line::add_prefix(uint32_t flags, int level, const char* sender)
{
    if (flags & PJ_DECOR_LEVEL_NUMBER) {
        add('L');
        add_number(level, 1);
        add(':');
    }
    // Levels above 6 share the last text.
    if (flags & PJ_DECOR_LEVEL_TEXT)
        add(LEVEL_TEXTS[std::min<size_t>(static_cast<size_t>(level), std::size(LEVEL_TEXTS) - 1)]);
    add_time(flags);
    if (flags & PJ_DECOR_SENDER) {
        separate();
        add_column(sender, SENDER_WIDTH);
    }
    if (flags & PJ_DECOR_THREAD_NAME) {
        const pj_thread_t* thread = pj_thread_this();
        add(' ');
        // A thread unknown to the library leaves the column blank, so the message still starts at
        // the same place.
        add_column(thread ? pj_thread_get_name(thread) : "", THREAD_WIDTH);
    }
    if (flags & ~PJ_DECOR_NEWLINE)
        add(' ');
    if (flags & PJ_DECOR_THREAD_SWITCH) {
        const uint32_t thread = this_thread_number();
        // The exchange reads the number of the last line's thread and leaves this one in a single
        // step. An exclamation mark shows that the thread has changed.
        add(last_thread.exchange(thread, std::memory_order_relaxed) == thread ? ' ' : '!');
    } else if (flags & PJ_DECOR_BLANK) {
        add(' ');
    }
}

void log_line::add_time(uint32_t flags)
{
    pj_time_val now;
    pj_parsed_time time;
    pj_gettimeofday(&now);
    pj_time_decode(&now, &time);

    if (flags & PJ_DECOR_WEEKDAY)
        add(DAY_NAMES[time.wday]);
    if (flags & PJ_DECOR_YEAR) {
        separate();
        add_number(time.year, 1);
    }
    if (flags & PJ_DECOR_MONTH) {
        add('-');
        // Months count from 0, so December is 11 and becomes 12.
        add_number(time.mon + 1, 2);
    }
    if (flags & PJ_DECOR_DAY) {
        add('-');
        add_number(time.day, 2);
    }
    if (flags & PJ_DECOR_TIME) {
        separate();
        add_number(time.hour, 2);
        add(':');
        add_number(time.min, 2);
        add(':');
        add_number(time.sec, 2);
    }
    if (flags & PJ_DECOR_MSEC) {
        add('.');
        add_number(time.msec, 3);
    }
}

bool log_line::add_message(const char* format, va_list args)
{
    const int room = static_cast<int>(sizeof(text)) - length;
    const int needed = std::vsnprintf(text + length, static_cast<size_t>(room), format, args);
    // The text so far holds only the prefix, so the notice takes the place of the message.
    if (needed < 0) {
        add("<logging error: msg too long>");
        return false;
    }
    // Texts of others are in it: none may begin a line of its own.
    char* const message = text + length;
    // vsnprintf returns the length the whole message needed, not what it wrote. With room for 3900
    // and 5000 needed, 3899 characters and the terminating zero are there.
    length += std::min(needed, room - 1);
    // The parameter has to be unsigned: as a negative char, each byte of a UTF-8 sequence would
    // count as less than a space and be lost.
    std::replace_if(
        message, text + length, [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
    return true;
}

/// A message that fills the line gives way to the line end.
void log_line::finish(uint32_t flags)
{
    const int end_length = (flags & PJ_DECOR_CARRIAGE_RETURN ? 1 : 0) + (flags & PJ_DECOR_NEWLINE ? 1 : 0);
    // Leaves room for the line end and the zero. With a newline alone the text is cut to 3998, the
    // newline goes to index 3998 and the zero to 3999.
    length = std::min(length, static_cast<int>(sizeof(text)) - 1 - end_length);
    if (flags & PJ_DECOR_CARRIAGE_RETURN)
        add('\r');
    if (flags & PJ_DECOR_NEWLINE)
        add('\n');
    // pj_log_write_stdout passes on the text without its length, so the zero is needed.
    text[length] = 0;
}

bool is_wanted(int level)
{
    return level >= 0 && level <= pj_log_get_level() && !pj_log_is_suspended() && pj_log_get_log_func();
}

void write_line(const char* sender, int level, const char* format, va_list args)
{
    // Read once and kept: is_wanted reads the writer again, and another thread may change it in
    // between. Only this copy is called, so only this one has to be tested.
    const pj_log_func write = pj_log_get_log_func();
    if (!is_wanted(level) || !write)
        return;

    // Lasts until the writer has returned, so a line logged by the writer, or by anything called
    // for the prefix, is dropped instead of recursing.
    const silence silent;
    const uint32_t flags = pj_log_get_decor();
    log_line line;
    line.add_prefix(flags, level, sender);
    // The writer gets a failed format as an error. The prefix was built before and still shows the
    // level asked for.
    if (!line.add_message(format, args))
        level = 1;
    line.finish(flags);
    write(level, line.text, line.length);
}

/// False for a line of a flood.
bool passes_brake(const char* sender, int level, const char* format)
{
    // Comes before the brake, so lines that nobody wants don't use up the allowance of their kind.
    if (!is_wanted(level))
        return false;
    const log_brake::verdict verdict = brake.look_at(sender, format);
    // Goes around the brake, so the notice is neither counted nor held back. During a flood it may
    // be all that is written, as the verdict can carry a number and still refuse the line.
    if (verdict.left_out > 0)
        pj_log_with_level(sender, level, "%u lines like the next one were left out", verdict.left_out);
    return verdict.is_written;
}

}  // namespace

void pj_log_set_level(int32_t level)
{
    pj_log_max_level.store(level, std::memory_order_relaxed);
}

uint32_t pj_log_get_decor()
{
    return decoration.load(std::memory_order_relaxed);
}

void pj_log_set_decor(uint32_t flags)
{
    decoration.store(flags, std::memory_order_relaxed);
}

pj_log_func pj_log_get_log_func()
{
    return writer.load(std::memory_order_acquire);
}

void pj_log_set_log_func(pj_log_func func)
{
    writer.store(func, std::memory_order_release);
}

pj_status_t pj_log_init()
{
    // No thread has number 0, so the next line is marked as a change of thread.
    last_thread.store(0, std::memory_order_relaxed);
    return PJ_SUCCESS;
}

void pj_log_suspend()
{
    suspended = true;
}

void pj_log_resume()
{
    suspended = false;
}

bool pj_log_is_suspended()
{
    return suspended;
}

void pj_log_write_stdout(int, const char* text, int)
{
    pj_write_stdout(text);
}

void pj_log(const char* sender, int level, const char* format, va_list args)
{
    if (passes_brake(sender, level, format))
        write_line(sender, level, format, args);
}

void pj_log_1(const char* sender, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    pj_log(sender, 1, format, args);
    va_end(args);
    // Runs whether or not the line was written, so lines that were suspended or held back are
    // counted too.
    pj_error_counter_hit(PJ_COUNTER_ERROR_LINES, nullptr, -1);
}

void pj_log_2(const char* sender, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    pj_log(sender, 2, format, args);
    va_end(args);
}

void pj_log_3(const char* sender, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    pj_log(sender, 3, format, args);
    va_end(args);
}

void pj_log_4(const char* sender, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    pj_log(sender, 4, format, args);
    va_end(args);
}

// Doesn't ask the brake. Callers in this file have asked it already or are reporting what it left
// out.
void pj_log_with_level(const char* sender, int level, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    write_line(sender, level, format, args);
    va_end(args);
}

// ---- the texts of statuses ----

void pj_perror_imp(int level, const char* sender, pj_status_t status, const char* title_format, va_list args)
{
    // Asks with the title's format. The line below has one format for all statuses, so by that all
    // errors of a sender would be of one kind.
    if (!passes_brake(sender, level, title_format))
        return;
    char title[120];
    const int title_length = std::vsnprintf(title, sizeof(title), title_format, args);
    // A title of 120 characters or more doesn't fit with its zero and is replaced as a whole, not
    // cut.
    if (title_length < 0 || title_length >= static_cast<int>(sizeof(title)))
        std::strcpy(title, "Error");

    // Some rooms' texts are not terminated when they fill the buffer: only their length tells the end.
    char buffer[80];
    const pj_str_t text = pj_strerror(status, buffer, sizeof(buffer));
    pj_log_with_level(sender, level, "%s: %.*s", title, static_cast<int>(text.slen), text.ptr);
}

void pj_perror_3(const char* sender, pj_status_t status, const char* title_format, ...)
{
    va_list args;
    va_start(args, title_format);
    pj_perror_imp(3, sender, status, title_format, args);
    va_end(args);
}

void pj_perror_4(const char* sender, pj_status_t status, const char* title_format, ...)
{
    va_list args;
    va_start(args, title_format);
    pj_perror_imp(4, sender, status, title_format, args);
    va_end(args);
}
