/// Settings of the H.264 encoder as a text.

#include "h26x/openh264_options.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

namespace {

// Reads encoder options from a text of names and values separated by white space, and writes them
// into the library's parameters. The text is split into tokens, each name is looked up in a table,
// and the entry found there converts the value and stores it in its field. Unknown names are
// passed over, and an option given twice keeps the later value. Longer tokens than this are left
// out.
constexpr size_t MAX_TOKEN = 59;

// ---- how the token behind an option is read ----

int number(const std::string& text)
{
    // Text without a number gives 0, and too large a one the nearest limit: 3000000000 becomes
    // 2147483647.
    return static_cast<int>(std::clamp<long>(std::strtol(text.c_str(), nullptr, 10), INT32_MIN, INT32_MAX));
}
// Only numbers count, so "1" is true but "true" reads as 0 and is false.
bool flag(const std::string& text)
{
    return number(text) != 0;
}
float decimal(const std::string& text)
{
    return std::strtof(text.c_str(), nullptr);
}
// Bounded before multiplying, so the product can't overflow: 500 gives 500,000 and 3,000,000 gives
// 2,147,483,000.
int thousands(const std::string& text)
{
    return std::clamp(number(text), INT32_MIN / 1000, INT32_MAX / 1000) * 1000;
}
EParameterSetStrategy parameter_set_ids(const std::string& text)
{
    constexpr int KNOWN[] = {INCREASING_ID, SPS_LISTING, SPS_LISTING_AND_PPS_INCREASING, SPS_PPS_LISTING};
    const int value = number(text);
    return std::ranges::find(KNOWN, value) != std::end(KNOWN) ? static_cast<EParameterSetStrategy>(value) : CONSTANT_ID;
}
SliceModeEnum slice_mode(const std::string& text)
{
    const int value = number(text);
    return value >= SM_SINGLE_SLICE && value < SM_RESERVED ? static_cast<SliceModeEnum>(value) : SM_RESERVED;
}

// ---- the table ----

struct option {
    std::string_view name;
    // Such an option has the layer's number between its name and its value.
    bool is_of_layer;
    void (*set)(SEncParamExt& param, int layer, const std::string& text);
};

// Deduces the field's type, so one macro serves numbers, flags and enumerations.
template <class Field, class Value>
void assign(Field& field, Value value)
{
    field = static_cast<Field>(value);
}

constexpr option OPTIONS[] = {
#define OPTION(name, field, read) \
    {name, false, [](SEncParamExt& param, int, const std::string& text) { assign(param.field, read(text)); }},
#define LAYER_OPTION(name, field, read)                                        \
    {name, true, [](SEncParamExt& param, int layer, const std::string& text) { \
         assign(param.sSpatialLayers[layer].field, read(text));                \
     }},
#include "h26x/openh264_options.def"
#undef OPTION
#undef LAYER_OPTION
};

std::vector<std::string> split(const char* text)
{
    std::vector<std::string> tokens;
    std::istringstream stream(text);
    for (std::string token; stream >> token;) {
        if (token.size() <= MAX_TOKEN)
            tokens.push_back(token);
    }
    return tokens;
}

}  // namespace

void openh264_apply_options(const char* text, SEncParamExt* param)
{
    const std::vector<std::string> tokens = split(text);
    for (size_t at = 0; at < tokens.size(); ++at) {
        const auto found = std::ranges::find(OPTIONS, tokens[at], &option::name);
        const size_t values = found != std::end(OPTIONS) && found->is_of_layer ? 2 : 1;
        // Moves on by one token only, so what follows an unknown name is tried as a name itself.
        if (found == std::end(OPTIONS) || tokens.size() - at - 1 < values)
            continue;
        const int layer = found->is_of_layer ? number(tokens[at + 1]) : 0;
        // Now at the value; the loop's own step leads to the next name.
        at += values;
        // Keeps the index inside the library's array. The tokens of a layer out of range are used
        // up without effect.
        if (layer >= 0 && layer < MAX_SPATIAL_LAYER_NUM)
            found->set(*param, layer, tokens[at]);
    }
}
