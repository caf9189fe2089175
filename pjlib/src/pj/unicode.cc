/// Wide texts from narrow ones, and back. The narrow ones are UTF-8 whatever the process's locale, which the C
/// library's conversions would follow.

#include <algorithm>
#include <bit>
#include <string_view>

#include <pj/status.h>
#include <pj/string.h>

namespace {

/// Stands for what is no character.
constexpr char32_t REPLACEMENT = 0xFFFD;

bool is_character(char32_t c)
{
    return c < 0xD800 || (c > 0xDFFF && c <= 0x10FFFF);
}

/// Takes one character off the front of a text that is not empty, or a single byte that starts none.
char32_t take_character(std::string_view& text)
{
    const auto byte = [&](size_t i) { return static_cast<unsigned char>(text[i]); };
    const size_t ones = static_cast<size_t>(std::countl_one(byte(0)));
    const size_t length = ones == 0 ? 1 : ones >= 2 && ones <= 4 ? ones : 0;

    char32_t c = length == 1 ? byte(0) : byte(0) & (0x7F >> length);
    size_t read = 1;
    for (; read < std::min(length, text.size()) && (byte(read) & 0xC0) == 0x80; ++read)
        c = c << 6 | (byte(read) & 0x3F);

    // The longer form of a shorter sequence could smuggle a character past a check of the bytes.
    constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
    if (read != length || c < smallest[length] || !is_character(c)) {
        text.remove_prefix(1);
        return REPLACEMENT;
    }
    text.remove_prefix(length);
    return c;
}

/// Writes one character into four bytes at most. Returns their number.
size_t encode_character(char32_t c, char* out)
{
    if (c < 0x80) {
        out[0] = static_cast<char>(c);
        return 1;
    }
    const size_t length = c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
    for (size_t i = length - 1; i > 0; --i, c >>= 6)
        out[i] = static_cast<char>(0x80 | (c & 0x3F));
    out[0] = static_cast<char>(0xF00 >> length | c);
    return length;
}

}  // namespace

wchar_t* pj_ansi_to_unicode(const char* text, int64_t length, wchar_t* wide, size_t capacity)
{
    if (!text || !wide) {
        pj_invalid_arg();
        return nullptr;
    }
    if (capacity == 0)
        return wide;

    std::string_view rest(text, static_cast<size_t>(std::max<int64_t>(length, 0)));
    size_t written = 0;
    while (!rest.empty() && written < capacity - 1)
        wide[written++] = static_cast<wchar_t>(take_character(rest));
    wide[written] = 0;
    return wide;
}

char* pj_unicode_to_ansi(const wchar_t* wide, int64_t length, char* text, size_t capacity)
{
    if (!wide || !text) {
        pj_invalid_arg();
        return nullptr;
    }
    if (capacity == 0)
        return text;

    size_t written = 0;
    for (int64_t i = 0; i < length; ++i) {
        const char32_t c = static_cast<char32_t>(wide[i]);
        char bytes[4];
        const size_t count = encode_character(is_character(c) ? c : REPLACEMENT, bytes);
        if (count > capacity - 1 - written)
            break;  // never half a character
        std::copy_n(bytes, count, text + written);
        written += count;
    }
    text[written] = 0;
    return text;
}
