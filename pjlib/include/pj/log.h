#pragma once

/// Log lines. Levels: 0 fatal, 1 error, 2 warning, 3 information, 4 debug, 5 and 6 trace.
///
///     PJ_LOG(3, "ko_call", "start_call: %d devices", count);
///
/// tests the level first: the arguments of a line that is not written are never evaluated.

#include <atomic>
#include <cstdarg>

#include <pj/types.h>

/// Parts of a line's prefix, and its line end.
enum pj_log_decoration : uint32_t {
    PJ_DECOR_WEEKDAY = 0x0001,
    PJ_DECOR_YEAR = 0x0002,
    PJ_DECOR_MONTH = 0x0004,
    PJ_DECOR_DAY = 0x0008,
    PJ_DECOR_TIME = 0x0010,
    PJ_DECOR_MSEC = 0x0020,
    PJ_DECOR_SENDER = 0x0040,
    PJ_DECOR_NEWLINE = 0x0080,
    PJ_DECOR_CARRIAGE_RETURN = 0x0100,
    PJ_DECOR_BLANK = 0x0200,  ///< in the place of the thread switch
    PJ_DECOR_LEVEL_TEXT = 0x0800,
    PJ_DECOR_THREAD_NAME = 0x1000,
    PJ_DECOR_THREAD_SWITCH = 0x2000,  ///< "!" when another thread wrote the line before
    PJ_DECOR_LEVEL_NUMBER = 0x8000,
    PJ_DECOR_UNUSED = 0x4400,  ///< part of the value at start; nothing is written for it
};

/// Receives each finished line on the thread that logs, so it must be thread-safe. Lines that it logs itself are
/// dropped.
using pj_log_func = void (*)(int level, const char* text, int length);

/// Lines above this level are dropped. Read it through pj_log_get_level().
extern std::atomic<int32_t> pj_log_max_level;

inline int32_t pj_log_get_level()
{
    return pj_log_max_level.load(std::memory_order_relaxed);
}
void pj_log_set_level(int32_t level);

uint32_t pj_log_get_decor();
void pj_log_set_decor(uint32_t flags);

pj_log_func pj_log_get_log_func();
/// Replaces the writer. Without one, lines are dropped.
void pj_log_set_log_func(pj_log_func func);

/// Forgets which thread wrote the last line.
pj_status_t pj_log_init();

/// Makes the calling thread silent until resumed; the log core does so while it builds and writes a line.
void pj_log_suspend();
void pj_log_resume();
bool pj_log_is_suspended();

/// The writer at start: prints to standard output.
void pj_log_write_stdout(int level, const char* text, int length);

/// The log core: builds one line of at most 3,999 bytes without taking a lock or memory. Of a flood of lines with one
/// format most are only counted.
void pj_log(const char* sender, int level, const char* format, va_list args);

[[gnu::format(printf, 2, 3)]] void pj_log_1(const char* sender, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void pj_log_2(const char* sender, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void pj_log_3(const char* sender, const char* format, ...);
[[gnu::format(printf, 2, 3)]] void pj_log_4(const char* sender, const char* format, ...);
/// For tables, of which every line is wanted: it counts none.
[[gnu::format(printf, 3, 4)]] void pj_log_with_level(const char* sender, int level, const char* format, ...);

/// Logs at a level from 1 to 4 that is written as a number.
#define PJ_LOG(level, sender, ...)               \
    do {                                         \
        if (pj_log_get_level() >= (level))       \
            pj_log_##level(sender, __VA_ARGS__); \
    } while (false)

// ---- the texts of statuses ----

/// Writes "TITLE: TEXT OF STATUS". Use PJ_PERROR.
void pj_perror_imp(int level, const char* sender, pj_status_t status, const char* title_format, va_list args);
[[gnu::format(printf, 3, 4)]] void pj_perror_3(const char* sender, pj_status_t status, const char* title_format, ...);
[[gnu::format(printf, 3, 4)]] void pj_perror_4(const char* sender, pj_status_t status, const char* title_format, ...);

/// Logs a status at level 3 or 4: PJ_PERROR(4, "sock", status, "bind to port %d", port).
#define PJ_PERROR(level, sender, status, ...)               \
    do {                                                    \
        if (pj_log_get_level() >= (level))                  \
            pj_perror_##level(sender, status, __VA_ARGS__); \
    } while (false)
