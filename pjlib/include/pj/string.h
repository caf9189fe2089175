#pragma once

/// Counted strings, and the copies and formats that never write past their buffer.
///
/// Comparisons return a negative value, 0 or a positive one.

#include <source_location>

#include <pj/types.h>

// ---- counted strings ----

/// Points `str` at the text. None is an empty text.
void pj_cstr(pj_str_t* str, const char* text);
void pj_strassign(pj_str_t* dst, const pj_str_t* src);

int pj_strcmp(const pj_str_t* s1, const pj_str_t* s2);
int pj_strcmp2(const pj_str_t* str, const char* text);
int pj_stricmp(const pj_str_t* s1, const pj_str_t* s2);
/// Compares at most `n` characters of each, whatever their case.
int pj_strnicmp(const pj_str_t* s1, const pj_str_t* s2, int64_t n);
int pj_strnicmp2(const pj_str_t* str, const char* text, int64_t n);
/// For secrets: the time it takes tells nothing about where two texts of equal length differ.
int pj_strcmp_constant_time(const pj_str_t* s1, const pj_str_t* s2);

/// Pool copies. A pool that is exhausted leaves an empty string ({none, 0}).
void pj_strdup(pj_pool_t* pool, pj_str_t* dst, const pj_str_t* src);
void pj_strdup2(pj_pool_t* pool, pj_str_t* dst, const char* text);
pj_str_t pj_strdup3(pj_pool_t* pool, const char* text);
/// The same, followed by a zero byte that the length does not count. The first is false when the pool is exhausted.
bool pj_strdup_with_null(pj_pool_t* pool, pj_str_t* dst, std::string_view src);
void pj_strdup2_with_null(pj_pool_t* pool, pj_str_t* dst, const char* text);

/// Copies at most `max` - 1 characters into the buffer of `dst` and terminates them. `max` is at least 1.
void pj_strncpy_with_null(pj_str_t* dst, const pj_str_t* src, int64_t max);

/// Decimal value of the leading digits; wraps on overflow.
uint32_t pj_strtoul(const pj_str_t* str);
int32_t pj_strtol(const pj_str_t* str);
/// Bases 2 to 10 and 16. Another base gives 0xFFFFFFFF. `rest` receives what was not read.
uint32_t pj_strtoul2(const pj_str_t* str, pj_str_t* rest, uint32_t base);
/// "[-]digits[.digits]", whatever the process's locale.
float pj_strtof(const pj_str_t* str);

/// Decimal text, terminated: the buffer has room for 11 bytes, or for `min_digits` and one more when that is longer.
/// Returns the number of characters.
int pj_utoa(uint32_t value, char* buffer);
int pj_utoa_pad(uint32_t value, char* buffer, int min_digits, char pad);

// ---- bounded copies ----
//
// Each cuts what does not fit, returns PJ_ETOOSMALL, and logs the caller's place; the caller goes on with the cut data.
// Invalid arguments give PJ_EINVAL.

/// Fills all of `dst` (zeros behind the text) and always terminates it.
pj_status_t pj_strncpy_status(char* dst, size_t size, const char* src,
                              std::source_location caller = std::source_location::current());

pj_status_t pj_memcpy_dst_sized(void* dst, size_t dst_size, const void* src, size_t src_size, size_t count,
                                std::source_location caller = std::source_location::current());
pj_status_t pj_memmove_dst_sized(void* dst, size_t dst_size, const void* src, size_t count,
                                 std::source_location caller = std::source_location::current());
/// The general sized copy; the contract of pj_memmove_dst_sized().
pj_status_t pj_memcpy_checked(void* dst, size_t dst_size, const void* src, size_t count,
                              std::source_location caller = std::source_location::current());

/// Copies a counted string that must fit with its terminator. Otherwise the buffer is emptied: PJ_EINVAL.
pj_status_t pj_copy_pj_str_to_cstr(char* buffer, size_t size, const pj_str_t* str);

/// snprintf that logs the caller's place when the text was cut. Returns the length that the whole text needs.
#define pj_ansi_snprintf(buffer, size, ...) \
    pj_ansi_snprintf_at(std::source_location::current(), buffer, size, __VA_ARGS__)

[[gnu::format(printf, 4, 5)]] int pj_ansi_snprintf_at(const std::source_location& caller, char* buffer, size_t size,
                                                      const char* format, ...);

// ---- others ----

/// "DIRECTORY/NAME" in the pool, or none when a part is longer than 260 characters or the pool is exhausted.
char* pj_str_util_path_join(pj_pool_t* pool, const char* directory, const char* name);

/// Between the narrow texts of the system (UTF-8) and wide ones. They terminate the result and return the output
/// buffer.
wchar_t* pj_ansi_to_unicode(const char* text, int64_t length, wchar_t* wide, size_t capacity);
char* pj_unicode_to_ansi(const wchar_t* wide, int64_t length, char* text, size_t capacity);

/// Fills `count` characters, without a terminator, with random hexadecimal digits.
void pj_create_random_string(char* buffer, size_t count);
