/// What is known about the pictures of cameras.

#include <ko/video_capability.h>

#include <algorithm>
#include <iterator>

#include <pjmedia/format.h>

namespace {

// Looks up the name and the media framework's format id of a picture type in one table, which is
// generated from video_types.def. A type without a row gets an empty name and the id 0, so the
// lookups need no error case.
struct type_row {
    video_type type;
    const char* name;
    uint32_t format_id;
};

constexpr type_row TYPES[] = {
#define VIDEO_TYPE(code, constant, name, format_id) {constant, name, format_id},
#include <ko/video_types.def>
#undef VIDEO_TYPE
};

const type_row& row_of(video_type type)
{
    static constexpr type_row NONE = {VIDEO_TYPE_UNKNOWN, "", 0};
    const auto* found = std::ranges::find(TYPES, type, &type_row::type);
    return found == std::end(TYPES) ? NONE : *found;
}

}  // namespace

const char* video_type_name(video_type type)
{
    return row_of(type).name;
}

uint32_t video_type_to_format_id(video_type type)
{
    return row_of(type).format_id;
}
