/// Copies, compares and formats texts within their buffers.

#include <pj/string.h>

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/random.h>
#include <pj/status.h>

namespace {

// Works on counted strings, which are a pointer and a length and need no terminator, and on plain
// character buffers. Comparing and parsing look at the text in place, while the duplicates all go
// through copy_to_pool and live in the caller's pool. The bounded copies cut what does not fit and
// pass their status through report_copy, which logs failures with the caller's place. Nothing here
// keeps state between calls.
constexpr size_t MAX_PATH_PART = 260;

// Borrows the text without copying it, so it must outlive the result. The const is cast away only
// to fit the type: writing through the pointer to a literal is undefined.
pj_str_t make_str(const char* text)
{
    return {const_cast<char*>(text), text ? static_cast<int64_t>(std::strlen(text)) : 0};
}

// Null counts as empty text, since building a string_view from a null pointer is undefined.
std::string_view view_of(const char* text)
{
    return text ? std::string_view(text) : std::string_view();
}

/// ASCII only: what counts as the same name must not depend on the process's locale.
unsigned char lower(char c)
{
    // The unsigned result makes bytes above 127 sort behind ASCII, whether or not char is signed.
    return static_cast<unsigned char>(c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c);
}

int compare_lengths(std::string_view a, std::string_view b)
{
    // Compares instead of subtracting, because the unsigned difference of 3 and 5 would wrap to a
    // huge number.
    return int{a.size() > b.size()} - int{a.size() < b.size()};
}

/// Pool copy with `extra` zero bytes behind the text.
pj_str_t copy_to_pool(pj_pool_t* pool, std::string_view text, size_t extra)
{
    // Empty text without extra bytes takes nothing from the pool and gives a null pointer, just as
    // an exhausted pool does. With an extra byte, null means only that the pool failed.
    if (text.size() + extra == 0)
        return {};
    char* copy = static_cast<char*>(pj_pool_alloc(pool, text.size() + extra));
    if (!copy)
        return {};
    text.copy(copy, text.size());
    std::memset(copy + text.size(), 0, extra);
    return {copy, static_cast<int64_t>(text.size())};
}

/// Value of a digit of either case, 16 or more for any other character.
uint32_t digit_value(char c)
{
    if (c >= '0' && c <= '9')
        return static_cast<uint32_t>(c - '0');
    const unsigned char letter = lower(c);
    // 16 is not below any base in use, so the single test `digit_value(c) < base` ends a number at
    // any other character.
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10u : 16u;
}

const char* file_name(const std::source_location& place)
{
    const char* slash = std::strrchr(place.file_name(), '/');
    return slash ? slash + 1 : place.file_name();
}

/// Hands the status on. A copy that was cut or refused is a fault of the caller, so the line names its place.
pj_status_t report_copy(pj_status_t status, const char* operation, const std::source_location& caller)
{
    if (status != PJ_SUCCESS)
        PJ_LOG(1, "pj_str_util", "%s error %d, at %s:%u", operation, status, file_name(caller), caller.line());
    return status;
}

}  // namespace

// ---- counted strings ----

void pj_cstr(pj_str_t* str, const char* text)
{
    *str = make_str(text);
}

void pj_strassign(pj_str_t* dst, const pj_str_t* src)
{
    *dst = *src;
}

int pj_strcmp(const pj_str_t* s1, const pj_str_t* s2)
{
    return pj_str_view(*s1).compare(pj_str_view(*s2));
}

int pj_strcmp2(const pj_str_t* str, const char* text)
{
    return pj_str_view(*str).compare(view_of(text));
}

int pj_stricmp(const pj_str_t* s1, const pj_str_t* s2)
{
    const std::string_view a = pj_str_view(*s1);
    const std::string_view b = pj_str_view(*s2);
    const size_t common = std::min(a.size(), b.size());
    for (size_t i = 0; i < common; ++i) {
        if (const int difference = lower(a[i]) - lower(b[i]))
            return difference;
    }
    // With equal common parts the shorter text comes first: "via" against "VIA-x" gives -1.
    return compare_lengths(a, b);
}

int pj_strnicmp(const pj_str_t* s1, const pj_str_t* s2, int64_t n)
{
    // Only the lengths are cut, so "sip:alice" and "SIP:bob" are equal for n = 4. An n beyond a
    // text's length changes nothing.
    const pj_str_t a{s1->ptr, std::min(s1->slen, n)};
    const pj_str_t b{s2->ptr, std::min(s2->slen, n)};
    return pj_stricmp(&a, &b);
}

int pj_strnicmp2(const pj_str_t* str, const char* text, int64_t n)
{
    const pj_str_t other = make_str(text);
    return pj_strnicmp(str, &other, n);
}

int pj_strcmp_constant_time(const pj_str_t* s1, const pj_str_t* s2)
{
    const std::string_view a = pj_str_view(*s1);
    const std::string_view b = pj_str_view(*s2);
    const size_t common = std::min(a.size(), b.size());
    unsigned char difference = 0;
    // No early exit: the time depends on the shorter length, not on where the texts first differ.
    // For differing bytes the result tells only that they differ, not which text comes first.
    for (size_t i = 0; i < common; ++i)
        difference |= static_cast<unsigned char>(a[i] ^ b[i]);
    return difference != 0 ? difference : compare_lengths(a, b);
}

void pj_strdup(pj_pool_t* pool, pj_str_t* dst, const pj_str_t* src)
{
    // With dst and src the same object nothing is copied, and it goes on pointing at its old
    // memory.
    if (dst != src)
        *dst = copy_to_pool(pool, pj_str_view(*src), 0);
}

void pj_strdup2(pj_pool_t* pool, pj_str_t* dst, const char* text)
{
    *dst = copy_to_pool(pool, view_of(text), 0);
}

pj_str_t pj_strdup3(pj_pool_t* pool, const char* text)
{
    return copy_to_pool(pool, view_of(text), 0);
}

bool pj_strdup_with_null(pj_pool_t* pool, pj_str_t* dst, std::string_view src)
{
    *dst = copy_to_pool(pool, src, 1);
    // False only when the pool is exhausted, as even an empty text gets its zero byte. That byte
    // is not part of slen.
    return dst->ptr;
}

void pj_strdup2_with_null(pj_pool_t* pool, pj_str_t* dst, const char* text)
{
    *dst = copy_to_pool(pool, view_of(text), 1);
}

void pj_strncpy_with_null(pj_str_t* dst, const pj_str_t* src, int64_t max)
{
    // `max` counts the terminator and must be at least 1: "hello" with max 5 becomes "hell" with
    // slen 4.
    const size_t length = pj_str_view(*src).copy(dst->ptr, static_cast<size_t>(max - 1));
    dst->ptr[length] = 0;
    dst->slen = static_cast<int64_t>(length);
}

// ---- numbers ----

uint32_t pj_strtoul(const pj_str_t* str)
{
    return pj_strtoul2(str, nullptr, 10);
}

int32_t pj_strtol(const pj_str_t* str)
{
    const std::string_view text = pj_str_view(*str);
    const bool has_sign = text.starts_with('-') || text.starts_with('+');
    const pj_str_t digits{str->ptr + has_sign, str->slen - has_sign};
    const uint32_t value = pj_strtoul(&digits);
    // Negated as unsigned, which is defined for every value: "-5" gives 4294967291, which converts
    // to -5, and "-2147483648" works too.
    return static_cast<int32_t>(text.starts_with('-') ? 0 - value : value);
}

uint32_t pj_strtoul2(const pj_str_t* str, pj_str_t* rest, uint32_t base)
{
    const bool known_base = (base >= 2 && base <= 10) || base == 16;
    if (!known_base) {
        if (rest)
            *rest = *str;
        // For an unsupported base nothing is read, and `rest` is the whole text.
        return UINT32_MAX;
    }

    const std::string_view text = pj_str_view(*str);
    uint32_t value = 0;
    size_t read = 0;
    // "1fz" in base 16 gives 1 * 16 + 15 = 31 and leaves "z". Without any digit the value is 0.
    // Too large numbers wrap around at 32 bits and are not reported.
    for (; read < text.size() && digit_value(text[read]) < base; ++read)
        value = value * base + digit_value(text[read]);
    if (rest)
        *rest = {str->ptr + read, static_cast<int64_t>(text.size() - read)};
    return value;
}

float pj_strtof(const pj_str_t* str)
{
    std::string_view text = pj_str_view(*str);
    const bool negative = text.starts_with('-');
    if (negative || text.starts_with('+'))
        text.remove_prefix(1);

    // Without a point this is the text's length, so the loop over the fraction does not run.
    const size_t point = std::min(text.find('.'), text.size());
    double value = 0;
    for (size_t i = 0; i < point && digit_value(text[i]) < 10; ++i)
        value = value * 10 + digit_value(text[i]);
    double unit = 1;
    for (size_t i = point + 1; i < text.size() && digit_value(text[i]) < 10; ++i) {
        // "2.5" adds 5 * 0.1 to 2. Exponents are not read: "1e3" gives 1.
        unit /= 10;
        value += digit_value(text[i]) * unit;
    }
    return static_cast<float>(negative ? -value : value);
}

int pj_utoa(uint32_t value, char* buffer)
{
    return pj_utoa_pad(value, buffer, 0, ' ');
}

int pj_utoa_pad(uint32_t value, char* buffer, int min_digits, char pad)
{
    // Enough for the longest value, 4294967295. to_chars writes no terminator, so one is added
    // below.
    char digits[10];
    const int count = static_cast<int>(std::to_chars(digits, std::end(digits), value).ptr - digits);
    // 42 with min_digits 5 and pad '0' gets 3 pad characters, "00042", and returns 5. The buffer
    // needs one byte more than the returned length.
    const int padding = std::max(min_digits - count, 0);
    std::memset(buffer, pad, static_cast<size_t>(padding));
    std::memcpy(buffer + padding, digits, static_cast<size_t>(count));
    buffer[padding + count] = 0;
    return padding + count;
}

// ---- bounded copies ----

pj_status_t pj_strncpy_status(char* dst, size_t size, const char* src, std::source_location caller)
{
    if (!dst || !src || size == 0)
        return report_copy(pj_invalid_arg(), __func__, caller);

    // Reads at most `size` bytes of the source. A result equal to `size` means that the text and
    // its terminator do not fit.
    const size_t length = strnlen(src, size);
    const size_t copied = std::min(length, size - 1);
    std::memcpy(dst, src, copied);
    // Clears the whole rest of the buffer, which also terminates the text. "abcd" into 4 bytes
    // leaves "abc" and returns PJ_ETOOSMALL.
    std::memset(dst + copied, 0, size - copied);
    return report_copy(length < size ? PJ_SUCCESS : PJ_ETOOSMALL, __func__, caller);
}

pj_status_t pj_memcpy_dst_sized(void* dst, size_t dst_size, const void* src, size_t src_size, size_t count,
                                std::source_location caller)
{
    // A count of 0 is an error here, whereas pj_memmove_dst_sized accepts it.
    if (!dst || dst_size == 0 || !src || src_size == 0 || count == 0)
        return report_copy(pj_invalid_arg(), __func__, caller);

    // A count of 10 with 8 bytes of room and 6 of source copies 6 and returns PJ_ETOOSMALL.
    const size_t copied = std::min({count, dst_size, src_size});
    std::memmove(dst, src, copied);
    return report_copy(copied == count ? PJ_SUCCESS : PJ_ETOOSMALL, __func__, caller);
}

pj_status_t pj_memmove_dst_sized(void* dst, size_t dst_size, const void* src, size_t count, std::source_location caller)
{
    if (!dst || dst_size == 0 || !src)
        return report_copy(pj_invalid_arg(), __func__, caller);

    const size_t copied = std::min(count, dst_size);
    std::memmove(dst, src, copied);
    return report_copy(copied == count ? PJ_SUCCESS : PJ_ETOOSMALL, __func__, caller);
}

pj_status_t pj_memcpy_checked(void* dst, size_t dst_size, const void* src, size_t count, std::source_location caller)
{
    // Passes `caller` on, so a log line names the place of the outer call, though under the name
    // pj_memmove_dst_sized.
    return pj_memmove_dst_sized(dst, dst_size, src, count, caller);
}

pj_status_t pj_copy_pj_str_to_cstr(char* buffer, size_t size, const pj_str_t* str)
{
    if (!buffer || size == 0)
        return pj_invalid_arg();
    if (!str) {
        buffer[0] = 0;
        return pj_invalid_arg();
    }
    const std::string_view text = pj_str_view(*str);
    // Too long a text is refused and leaves an empty string, unlike the copies above, which cut
    // it. 8 bytes hold at most 7 characters.
    if (text.size() >= size) {
        PJ_LOG(1, "string", "pj_copy_pj_str_to_cstr bad length %zu", text.size());
        buffer[0] = 0;
        return pj_invalid_arg();
    }
    text.copy(buffer, text.size());
    buffer[text.size()] = 0;
    return PJ_SUCCESS;
}

int pj_ansi_snprintf_at(const std::source_location& caller, char* buffer, size_t size, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    const int needed = std::vsnprintf(buffer, size, format, args);
    va_end(args);

    if (needed < 0) {
        PJ_LOG(1, "pj_str_util", "pj_ansi_snprintf error %d, at %s:%u", needed, file_name(caller), caller.line());
    } else if (static_cast<size_t>(needed) >= size) {
        PJ_LOG(1, "pj_str_util", "pj_ansi_snprintf truncated.  buffer %zu too small for %d bytes at %s:%u", size,
               needed, file_name(caller), caller.line());
    }
    // The length the whole text needs, even when it was cut, so it can exceed the buffer and must
    // not be used as an index unchecked.
    return needed;
}

// ---- others ----

char* pj_str_util_path_join(pj_pool_t* pool, const char* directory, const char* name)
{
    const size_t directory_length = std::strlen(directory);
    const size_t name_length = std::strlen(name);
    // The limit applies to each part, not to the joined path. Null is returned for this as well as
    // for an exhausted pool.
    if (directory_length > MAX_PATH_PART || name_length > MAX_PATH_PART)
        return nullptr;

    // Two more bytes, for the slash and the terminator.
    const size_t size = directory_length + name_length + 2;
    char* path = static_cast<char*>(pj_pool_alloc(pool, size));
    if (path)
        pj_ansi_snprintf(path, size, "%s/%s", directory, name);
    return path;
}

void pj_create_random_string(char* buffer, size_t count)
{
    constexpr char digits[] = "0123456789abcdef";
    size_t filled = 0;
    // One random word gives eight digits, highest four bits first: 0x12345678 becomes "12345678".
    // For a count of 10 the last two digits take a pj_rand call each. No terminator is written.
    for (; count - filled >= 8; filled += 8) {
        const uint32_t word = pj_rand();
        for (int i = 0; i < 8; ++i)
            buffer[filled + i] = digits[word >> (28 - 4 * i) & 15];
    }
    for (; filled < count; ++filled)
        buffer[filled] = digits[pj_rand() & 15];
}
