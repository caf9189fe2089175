/// Reads numbers, whatever the process's locale.

#include <ko/parse.h>

#include <clocale>
#include <cstdlib>
#include <type_traits>

namespace {

/// Out-of-range numbers stop at the 64-bit limits before they are cut to the width.
template <class Int>
bool parse_integer(Int* out, const std::string& text)
{
    if (text.empty())
        return false;

    const char* begin = text.c_str();
    const char* last = begin + text.size() - 1;
    char* end = nullptr;
    if (*last == 'b' || *last == 'B') {
        const auto value =
            std::is_signed_v<Int> ? std::strtoll(begin, &end, 2) : static_cast<int64_t>(std::strtoull(begin, &end, 2));
        if (end != last)
            return false;
        *out = static_cast<Int>(value);
        return true;
    }

    const auto value = std::strtoll(begin, &end, 0);
    if (end == begin)
        return false;
    *out = static_cast<Int>(value);
    return true;
}

}  // namespace

bool ko_parse_int8(int8_t* out, const std::string& text)
{
    return parse_integer(out, text);
}

bool ko_parse_uint8(uint8_t* out, const std::string& text)
{
    return parse_integer(out, text);
}

bool ko_parse_int16(int16_t* out, const std::string& text)
{
    return parse_integer(out, text);
}

bool ko_parse_uint16(uint16_t* out, const std::string& text)
{
    return parse_integer(out, text);
}

bool ko_parse_int32(int32_t* out, const std::string& text)
{
    return parse_integer(out, text);
}

bool ko_parse_uint32(uint32_t* out, const std::string& text)
{
    return parse_integer(out, text);
}

bool ko_parse_uint64(uint64_t* out, const std::string& text)
{
    return parse_integer(out, text);
}

bool ko_parse_float(float* out, const std::string& text)
{
    // The locale of a desktop session may have a decimal comma; numbers in texts never do.
    static const locale_t point_locale = newlocale(LC_NUMERIC_MASK, "C", nullptr);
    char* end = nullptr;
    const double value = strtod_l(text.c_str(), &end, point_locale);
    if (end == text.c_str())
        return false;
    *out = static_cast<float>(value);
    return true;
}
