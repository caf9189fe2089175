/// Headers and start codes of NAL units.

#include "h26x/nal.h"

#include <cstring>

// Writes unit headers and finds start codes; a caller walks through a picture by taking the size
// of the code at one place and searching on from behind it.
void pjmedia_h26x_write_nal_header(const h26x_nal_rules& rules, uint8_t type, uint8_t importance, uint8_t** cursor)
{
    if (!rules.is_h265()) {
        *(*cursor)++ = static_cast<uint8_t>(importance << 5 | type);
        return;
    }
    *(*cursor)++ = static_cast<uint8_t>(type << 1);
    *(*cursor)++ = 1;  // layer 0, lowest temporal layer
}

size_t h26x_find_start_code(const uint8_t* picture, size_t from, size_t end)
{
    // Beginning two bytes in keeps both looks back within the range.
    for (size_t at = from + 2; at < end; ++at) {
        const void* one = std::memchr(picture + at, 1, end - at);
        if (!one)
            break;
        at = static_cast<const uint8_t*>(one) - picture;
        if (picture[at - 1] == 0 && picture[at - 2] == 0)
            return at - 2 > from && picture[at - 3] == 0 ? at - 3 : at - 2;
    }
    return end;
}

size_t h26x_start_code_size(const uint8_t* picture, size_t at, size_t end)
{
    // 00 00 00 01 has three zeros and gives 4; 00 00 01 has two and gives 3.
    const size_t zeros = end - at > 3 && picture[at + 2] == 0 ? 3 : 2;
    if (end - at <= zeros || picture[at] != 0 || picture[at + 1] != 0 || picture[at + zeros] != 1)
        return 0;
    return zeros + 1;
}
