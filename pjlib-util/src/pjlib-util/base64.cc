/// Encodes and decodes Base64.

#include <pjlib-util/base64.h>

#include <pj/status.h>

// Turns Base64 text into bytes. The decoder asks the character lookup for six bits at a time and
// gathers them in a small accumulator; characters without a value add nothing to it.
int pj_base64_char_value(char character)
{
    if (character >= 'A' && character <= 'Z')
        return character - 'A';
    if (character >= 'a' && character <= 'z')
        return character - 'a' + 26;
    if (character >= '0' && character <= '9')
        return character - '0' + 52;
    if (character == '+')
        return 62;
    if (character == '/')
        return 63;
    return -1;
}

pj_status_t pj_base64_decode(const pj_str_t* input, uint8_t* output, size_t* length)
{
    if (!input || !output || !length)
        return pj_invalid_arg();

    std::string_view text = pj_str_view(*input);
    while (text.ends_with('='))
        text.remove_suffix(1);
    // Skipped characters count here too, so the check may ask for more room than is used, never
    // for less. "TQ==" is down to "TQ" by now and needs 2 * 3 / 4 = 1 byte.
    if (*length < text.size() * 3 / 4)
        return pj_invalid_arg(PJ_ETOOSMALL);

    // Six bits come in with each character, and a byte leaves as soon as there are eight.
    uint32_t bits = 0;
    int bit_count = 0;
    uint8_t* out = output;
    for (const char character : text) {
        const int value = pj_base64_char_value(character);
        if (value < 0)
            continue;
        bits = bits << 6 | static_cast<uint32_t>(value);
        bit_count += 6;
        if (bit_count >= 8) {
            // "TQ" brings 19 and 16, which are 12 bits: the upper eight give 77, and the last four
            // are dropped.
            bit_count -= 8;
            *out++ = static_cast<uint8_t>(bits >> bit_count);
        }
    }
    *length = static_cast<size_t>(out - output);
    return PJ_SUCCESS;
}
