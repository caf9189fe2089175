/// Makes values of parameters from their texts.

#include <algorithm>
#include <ranges>

#include <ko/names.h>
#include <ko/parse.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/string.h>

#include "voip_param_reader.h"

// From the texts of a parameter set to the fields of the record.

namespace {

// Turns one text into the value that its kind asks for and stores it through an untyped pointer.
// convert_voip_param() picks the converter by kind; those for numbers and lists share the parsers
// of ko/parse.h, those for names look up a number. The result tells whether a value was taken, and
// callers rely on that to keep a default or leave out a rule's item. The name serves messages
// only: null keeps the converters quiet.
constexpr char SENDER[] = "ko_voip_param_utils";
constexpr char NAMES_SENDER[] = "ko_voip_param_filler";

template <class T>
using number_parser = bool (*)(T* out, const std::string& text);

// Returns false in any case, so that a converter can end with it.
bool report_failure(const char* name)
{
    if (name)
        PJ_LOG(1, SENDER, "Parameter %s conversion fails", name);
    return false;
}

template <class T>
bool convert_number(number_parser<T> parse, const std::string& text, void* field, const char* name)
{
    // The cast is unchecked: the kind must match the type of the field.
    return parse(static_cast<T*>(field), text) || report_failure(name);
}

bool convert_bool(const std::string& text, void* field, const char* name)
{
    int32_t number = 0;
    // Numbers come first: "2" is stored as true, with a message if there is a name. Words count
    // only in the three spellings below.
    if (ko_parse_int32(&number, text)) {
        if (name && number != 0 && number != 1)
            PJ_LOG(1, "ko_utils", "Parameter %s is converted as boolean but the value %d is not 0 or 1", name, number);
    } else if (text == "true" || text == "True" || text == "TRUE") {
        number = 1;
    } else if (text != "false" && text != "False" && text != "FALSE") {
        return false;
    }
    *static_cast<bool*>(field) = number != 0;
    return true;
}

/// Cuts what is too long.
bool convert_text(const std::string& text, void* field, size_t size)
{
    // The status is dropped on purpose: a cut text still counts as converted.
    pj_strncpy_status(static_cast<char*>(field), size, text.c_str());
    return true;
}

/// Half a text of this kind would be of no use.
bool convert_whole_text(const std::string& text, void* field, size_t size, const char* name)
{
    // The terminator needs a byte, too: 1023 characters fit into 1024 bytes, 1024 don't.
    if (text.size() < size)
        return convert_text(text, field, size);
    if (name)
        PJ_LOG(1, "ko_utils", "Buffer size (%zu) too small for %s", size, name);
    return false;
}

/// "*" and an empty item keep the element in their place. A list that is shorter than the array keeps its end.
template <class T, size_t SIZE>
bool convert_list(number_parser<T> parse, std::string_view text, void* field, const char* name)
{
    // Work is done on a copy, so a bad item leaves the whole field as it was. It starts with the
    // present values, which must therefore be set: {3, 7} becomes {3, 9} with "*,9" and {5, 7}
    // with "5".
    T elements[SIZE];
    std::copy_n(static_cast<const T*>(field), SIZE, elements);

    // Without this, "1,2," would have a third, empty item and be refused for a pair.
    if (text.ends_with(','))
        text.remove_suffix(1);
    size_t count = 0;
    for (const auto item : std::views::split(text, ',')) {
        // An item too many fails the list even if it is empty or "*".
        if (count == SIZE) {
            if (name)
                PJ_LOG(1, SENDER, "Parameter %s conversion fails due to insufficient array size %zu", name, SIZE);
            return false;
        }
        const std::string element(item.begin(), item.end());
        if (!element.empty() && element != "*" && !parse(&elements[count], element))
            return report_failure(name);
        count++;
    }
    std::copy_n(elements, SIZE, static_cast<T*>(field));
    return true;
}

// ---- names that stand for numbers ----

bool convert_codec_type(const std::string& text, void* field, const char* name)
{
    // 0 stands for a name that isn't known, so it can't be stored as a value.
    if (const uint32_t codec = vid_codec_name_parse(text)) {
        *static_cast<uint32_t*>(field) = codec;
        return true;
    }
    if (name)
        PJ_LOG(1, NAMES_SENDER, "Can't convert to codec type from %s", name);
    return false;
}

bool convert_codec_impl(const std::string& text, void* field, const char* name)
{
    if (const uint32_t impl = vid_codec_impl_parse(text)) {
        *static_cast<uint32_t*>(field) = impl;
        return true;
    }
    if (name)
        PJ_LOG(1, NAMES_SENDER, "Can't convert to codec impl from %s", name);
    return false;
}

bool convert_video_bwa(const std::string& text, void* field, const char* name)
{
    const pj_str_t algorithm = pj_str_of(text);
    // The limit is beyond any length here, so whole texts are compared, without regard to case.
    const auto is = [&](const char* known) { return pj_strnicmp2(&algorithm, known, INT64_MAX) == 0; };
    const bool speak_first = is("speak_first") || is("1");
    // Either spelling will do: "speak_first" and "1" store 1, "default" and "0" store 0.
    if (speak_first || is("default") || is("0")) {
        *static_cast<int32_t*>(field) = speak_first;
        return true;
    }
    if (name)
        PJ_LOG(1, NAMES_SENDER, "Can't convert to video bwa algorithm %s for %s", text.c_str(), name);
    return false;
}

/// Numbers may follow the names ("VP8:300"); neither they nor unknown names count.
bool convert_codec_list(std::string_view text, void* field)
{
    // Starts empty, not with the field's value: a list without a known name stores 0 and still
    // succeeds.
    uint32_t codecs = 0;
    for (const auto item : std::views::split(text, ',')) {
        const std::string_view entry(item.begin(), item.end());
        // Without a colon, find() gives npos and the whole entry is the name. With VP8 as 2 and
        // VP9 as 4, "VP8:300,VP9" makes 6.
        codecs |= vid_codec_name_parse(entry.substr(0, entry.find(':')));
    }
    *static_cast<uint32_t*>(field) = codecs;
    return true;
}

}  // namespace

// The field must have the type, size and alignment that ko_param gives the kind; lists also read
// what it holds.
bool convert_voip_param(voip_param_kind kind, const voip_param_node& value, void* field, const char* name)
{
    const std::string& text = value.text();
    // An empty text counts as no value: nothing is stored or logged.
    if (text.empty())
        return false;

    switch (kind) {
        using enum voip_param_kind;
        case INT:
            return convert_number(ko_parse_int32, text, field, name);
        case UNSIGNED:
            return convert_number(ko_parse_uint32, text, field, name);
        case BOOL:
            return convert_bool(text, field, name);
        case CODE:
            return ko_parse_int32(static_cast<int32_t*>(field), text);
        case INT8:
            return convert_number(ko_parse_int8, text, field, name);
        case UINT8:
            return convert_number(ko_parse_uint8, text, field, name);
        case INT16:
            return convert_number(ko_parse_int16, text, field, name);
        case UINT16:
            return convert_number(ko_parse_uint16, text, field, name);
        case FLOAT:
            return convert_number(ko_parse_float, text, field, name);

        case TEXT16:
            // The size comes from the kind, as a void pointer carries none. This one keeps up to
            // 15 characters.
            return convert_text(text, field, sizeof(ko_param::TEXT16));
        case TEXT128:
            return convert_text(text, field, sizeof(ko_param::TEXT128));
        case TEXT512:
            return convert_text(text, field, sizeof(ko_param::TEXT512));
        case TEXT1024:
            return convert_whole_text(text, field, sizeof(ko_param::TEXT1024), name);

        case INT_PAIR:
            return convert_list<int32_t, 2>(ko_parse_int32, text, field, name);
        case FLOAT_PAIR:
            return convert_list<float, 2>(ko_parse_float, text, field, name);
        case UNSIGNED_QUAD:
            return convert_list<uint32_t, 4>(ko_parse_uint32, text, field, name);

        case CODEC_TYPE:
            return convert_codec_type(text, field, name);
        case CODEC_LIST:
            return convert_codec_list(text, field);
        case CODEC_IMPL:
            return convert_codec_impl(text, field, name);
        case VIDEO_BWA:
            return convert_video_bwa(text, field, name);
    }
    // Reached only by a value that is none of the enumerators.
    return false;
}
