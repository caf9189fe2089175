/// How the pictures of each format lie in memory.

#include <pjmedia/format.h>

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <limits>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

// Keeps tables of video formats sorted by id and uses them to work out where a picture's planes
// lie, how big a frame is and how many bits per second it takes. Creating a manager registers the
// built-in formats that have a layout, and the first manager created serves the whole process
// wherever a null manager is passed. Size and bitrate queries look the format up there and call
// its layout function, which checks the sides and then fills in strides, plane pointers and byte
// counts. Until a manager exists, those queries fail or give 0.
struct pjmedia_video_format_mgr {
    uint32_t capacity = 0;
    uint32_t count = 0;
    const pjmedia_video_format_info** infos = nullptr;  ///< ascending ids
};

namespace {

constexpr char SENDER[] = "format.c";

/// Frames tell their sides in 16 bits. So no stride leaves an int, which is what libraries take.
constexpr uint32_t MAX_PICTURE_SIDE = std::numeric_limits<uint16_t>::max();

// Set by the first successful create and never replaced. It points into that manager's pool, so
// the pool must live as long as lookups with a null manager are made.
pjmedia_video_format_mgr* process_mgr = nullptr;

// ---- layouts ----

struct plane_size {
    uint32_t stride;
    size_t bytes;
};

/// Lays the planes out one behind the other.
pj_status_t lay_out(pjmedia_video_apply_fmt_param* param, std::initializer_list<plane_size> planes)
{
    param->frame_bytes = 0;
    // Every slot is cleared first, so a param reused after a format with more planes keeps no
    // stale strides or pointers.
    std::fill_n(param->strides, PJMEDIA_MAX_VIDEO_PLANES, 0u);
    std::fill_n(param->planes, PJMEDIA_MAX_VIDEO_PLANES, nullptr);
    std::fill_n(param->plane_bytes, PJMEDIA_MAX_VIDEO_PLANES, size_t{0});

    for (int i = 0; const plane_size& plane : planes) {
        param->strides[i] = plane.stride;
        // At this point frame_bytes is the sum of the planes before this one, hence this plane's
        // offset. Without a buffer the pointers stay null and only the sizes are worked out, which
        // is all the size and bitrate helpers need.
        param->planes[i] = param->buffer ? param->buffer + param->frame_bytes : nullptr;
        param->plane_bytes[i] = plane.bytes;
        param->frame_bytes += plane.bytes;
        i++;
    }
    return PJ_SUCCESS;
}

pj_status_t apply_packed(const pjmedia_video_format_info* info, pjmedia_video_apply_fmt_param* param)
{
    // Turns the bits of one row into whole bytes: 640 pixels at 16 bits are 10240 bits, a stride
    // of 1280.
    const uint32_t stride = static_cast<uint32_t>(uint64_t{param->width} * info->bpp >> 3);
    return lay_out(param, {{stride, size_t{stride} * param->height}});
}

pj_status_t apply_planar_420(const pjmedia_video_format_info*, pjmedia_video_apply_fmt_param* param)
{
    const uint32_t w = param->width, h = param->height;
    // Both sides round up, so an odd last column or row still has chroma: 5 x 3 gives 15 bytes of
    // luma and two planes of 3 x 2 = 6, 27 in all.
    const plane_size chroma = {(w + 1) / 2, size_t{(w + 1) / 2} * ((h + 1) / 2)};
    return lay_out(param, {{w, size_t{w} * h}, chroma, chroma});
}

/// V lies before U, but the planes are still told as Y, U, V.
pj_status_t apply_planar_420_v_first(const pjmedia_video_format_info* info, pjmedia_video_apply_fmt_param* param)
{
    const pj_status_t status = apply_planar_420(info, param);
    // Swapping the pointers is enough, because both chroma planes have the same stride and size.
    // planes[1] then lies at the higher address.
    std::swap(param->planes[1], param->planes[2]);
    return status;
}

pj_status_t apply_semi_planar_420(const pjmedia_video_format_info*, pjmedia_video_apply_fmt_param* param)
{
    const uint32_t w = param->width, h = param->height;
    // U and V alternate within a row, so the stride is the width rounded up to an even number: 5
    // gives (5 + 1) & ~1 = 6.
    const uint32_t chroma_stride = (w + 1) & ~1u;
    return lay_out(param, {{w, size_t{w} * h}, {chroma_stride, size_t{chroma_stride} * ((h + 1) / 2)}});
}

pj_status_t apply_planar_422(const pjmedia_video_format_info*, pjmedia_video_apply_fmt_param* param)
{
    const size_t luma = size_t{param->width} * param->height;
    const plane_size chroma = {param->width / 2, luma / 2};
    lay_out(param, {{param->width, luma}, chroma, chroma});
    // Replaces the sum made by lay_out, which falls one byte short when the luma size is odd: 3 x
    // 3 gives 9 + 4 + 4 = 17, while the frame is told as 18.
    param->frame_bytes = 2 * luma;
    return PJ_SUCCESS;
}

pj_status_t apply_planar_444(const pjmedia_video_format_info*, pjmedia_video_apply_fmt_param* param)
{
    const plane_size plane = {param->width, size_t{param->width} * param->height};
    return lay_out(param, {plane, plane, plane});
}

using apply_func = decltype(pjmedia_video_format_info::apply_fmt);

/// Every layout counts on sides that are not absurd.
template <apply_func apply>
pj_status_t apply_checked(const pjmedia_video_format_info* info, pjmedia_video_apply_fmt_param* param)
{
    // Runs before the layout itself, so the layout functions use param and its sides unchecked. A
    // side of 0 passes and yields an empty frame.
    if (!info || !param || std::max(param->width, param->height) > MAX_PICTURE_SIDE)
        return pj_invalid_arg();
    return apply(info, param);
}

// Marks a format without a layout. It still has a capability bit, but no manager registers it.
constexpr apply_func LAYOUT_NONE = nullptr;
constexpr apply_func LAYOUT_PACKED = apply_checked<apply_packed>;
constexpr apply_func LAYOUT_PLANAR_420 = apply_checked<apply_planar_420>;
constexpr apply_func LAYOUT_PLANAR_420_V_FIRST = apply_checked<apply_planar_420_v_first>;
constexpr apply_func LAYOUT_SEMI_PLANAR_420 = apply_checked<apply_semi_planar_420>;
constexpr apply_func LAYOUT_PLANAR_422 = apply_checked<apply_planar_422>;
constexpr apply_func LAYOUT_PLANAR_444 = apply_checked<apply_planar_444>;

constexpr pjmedia_video_format_info KNOWN_FORMATS[] = {
#define PJMEDIA_VIDEO_FORMAT(constant, id, name, color_model, bpp, planes, layout) \
    {PJMEDIA_FORMAT_##constant, name, PJMEDIA_COLOR_MODEL_##color_model, bpp, planes, LAYOUT_##layout},
#include <pjmedia/video_format.def>
#undef PJMEDIA_VIDEO_FORMAT
};

// Gives the first entry whose id is not below the wanted one, or the end of the filled part, so
// callers must still compare the id. The binary search relies on registration keeping the ids
// ascending.
const pjmedia_video_format_info** lower_bound(const pjmedia_video_format_mgr* mgr, uint32_t id)
{
    return std::lower_bound(mgr->infos, mgr->infos + mgr->count, id,
                            [](const pjmedia_video_format_info* info, uint32_t wanted) { return info->id < wanted; });
}

/// Bits per second of uncompressed pictures; 0 for a format or a rate that nobody knows.
uint32_t uncompressed_bps(uint32_t id, const pjmedia_video_format_detail& vid)
{
    const pjmedia_video_format_info* info = pjmedia_get_video_format_info(nullptr, id);
    pjmedia_video_apply_fmt_param param = {.width = vid.width, .height = vid.height};
    // Rates of zero or less are refused here, before den is used as a divisor.
    if (!info || vid.fps.num <= 0 || vid.fps.den <= 0 || info->apply_fmt(info, &param) != PJ_SUCCESS)
        return 0;
    const double bps = static_cast<double>(param.frame_bytes) * 8 * vid.fps.num / vid.fps.den;
    // Capped instead of wrapped. Planar 4:2:0 at 640 x 480 and 30/1 gives 460800 * 8 * 30 =
    // 110592000, but 3840 x 2160 at 60/1 would need 5971968000 and becomes 4294967295.
    return static_cast<uint32_t>(std::min<double>(bps, std::numeric_limits<uint32_t>::max()));
}

}  // namespace

// ---- formats ----

pjmedia_audio_format_detail* pjmedia_format_get_audio_format_detail(pjmedia_format* format, bool must_exist)
{
    if (format && format->detail_type == PJMEDIA_TYPE_AUDIO)
        return &format->aud;
    // A format of another type is reported as an error only if must_exist is set, a null format in
    // either case. The caller gets null both ways.
    if (!format || must_exist)
        pj_invalid_arg();
    return nullptr;
}

pjmedia_video_format_detail* pjmedia_format_get_video_format_detail(pjmedia_format* format, bool must_exist)
{
    if (format && format->detail_type == PJMEDIA_TYPE_VIDEO)
        return &format->vid;
    if (!format || must_exist)
        pj_invalid_arg();
    return nullptr;
}

void pjmedia_format_copy(pjmedia_format* dst, const pjmedia_format* src)
{
    *dst = *src;
}

// Fields not set here, such as profile, level and key frame interval, keep what they held before.
void pjmedia_format_init_video(pjmedia_format* format, uint32_t id, uint32_t width, uint32_t height, int32_t fps_num,
                               int32_t fps_den)
{
    format->id = id;
    format->type = format->detail_type = PJMEDIA_TYPE_VIDEO;
    format->vid.width = width;
    format->vid.height = height;
    format->vid.fps = {fps_num, fps_den};
    // Must come last, as the helper reads the sides and the rate just stored. Both bitrates become
    // 0 if the process-wide manager does not know the id.
    format->vid.avg_bps = format->vid.max_bps = uncompressed_bps(id, format->vid);
}

int32_t pjmedia_format_get_video_frame_size(const pjmedia_format* format)
{
    const pjmedia_video_format_info* info = pjmedia_get_video_format_info(nullptr, format->id);
    if (!info) {
        PJ_LOG(3, SENDER, "pjmedia_format_get_video_frame_size  failed to get video format info for %d",
               static_cast<int32_t>(format->id));
        return -1;
    }
    pjmedia_video_apply_fmt_param param = {.width = format->vid.width, .height = format->vid.height};
    // Sides that pass the layout's check can still make a frame too big for the return type: 40000
    // x 40000 in planar 4:4:4 takes 4800000000 bytes.
    if (info->apply_fmt(info, &param) != PJ_SUCCESS || param.frame_bytes > std::numeric_limits<int32_t>::max()) {
        PJ_LOG(3, SENDER, "pjmedia_format_get_video_frame_size  failed to apply_fmt for %d",
               static_cast<int32_t>(format->id));
        return -1;
    }
    return static_cast<int32_t>(param.frame_bytes);
}

// The bit is the entry's position in KNOWN_FORMATS, so the third entry gives 1u << 2 = 4 and an
// unknown id gives 0. Reordering the .def list or inserting into it moves the bits of other
// formats. No manager is needed.
uint32_t pjmedia_format_id_to_cap_bit(uint32_t id)
{
    const auto* known = std::ranges::find(KNOWN_FORMATS, id, &pjmedia_video_format_info::id);
    return known == std::end(KNOWN_FORMATS) ? 0 : 1u << (known - KNOWN_FORMATS);
}

const char* pjmedia_format_dump(const pjmedia_format* format, char* buffer, size_t size)
{
    if (!format || !buffer || size == 0) {
        pj_invalid_arg();
        return buffer;
    }

    const pjmedia_video_format_detail& vid = format->vid;
    int length = 0;
    // Leaves an empty string for a type that no case below handles.
    buffer[0] = '\0';
    switch (format->type) {
        case PJMEDIA_TYPE_NONE:
            length = std::snprintf(buffer, size, "NONE format");
            break;
        case PJMEDIA_TYPE_AUDIO:
            length = std::snprintf(buffer, size, "AUDIO format");
            break;
        case PJMEDIA_TYPE_APPLICATION:
            length = std::snprintf(buffer, size, "Application format");
            break;
        case PJMEDIA_TYPE_UNKNOWN:
            length = std::snprintf(buffer, size, "UNKNOWN format");
            break;
        case PJMEDIA_TYPE_VIDEO:
            length = std::snprintf(buffer, size,
                                   "VIDEO format = %s, size = %d x %d, avg %dkb, @%d:%d fps, key frame interval: %d "
                                   "sec, profile(level): %d(%d)",
                                   pjmedia_fourcc_text(format->id).text, vid.width, vid.height, vid.avg_bps / 1000,
                                   vid.fps.num, vid.fps.den, vid.key_frame_interval, vid.profile, vid.level);
            break;
    }
    // snprintf returns the length of the whole text without its terminator, so a length equal to
    // size already means that the text was cut.
    if (length >= static_cast<int64_t>(size))
        PJ_LOG(2, SENDER, "Insufficient buffer size for logging");
    return buffer;
}

// ---- the table ----

pj_status_t pjmedia_video_format_mgr_create(pj_pool_t* pool, uint32_t capacity, uint32_t options,
                                            pjmedia_video_format_mgr** out)
{
    if (!pool || capacity == 0 || options != 0 || !out)
        return pj_invalid_arg();

    auto* mgr = pj_pool_new<pjmedia_video_format_mgr>(pool, capacity);
    auto* infos = pj_pool_calloc(pool, capacity, sizeof(pjmedia_video_format_info*));
    if (!mgr || !infos)
        return PJ_ENOMEM;
    mgr->infos = static_cast<const pjmedia_video_format_info**>(infos);

    for (const pjmedia_video_format_info& info : KNOWN_FORMATS) {
        if (info.apply_fmt == LAYOUT_NONE)
            continue;
        // A capacity smaller than the number of formats with a layout ends here with PJ_ETOOMANY,
        // before *out or process_mgr is set.
        if (const pj_status_t status = pjmedia_register_video_format_info(mgr, &info))
            return status;
    }

    // Later managers do not take over, so they have to be passed explicitly.
    if (!process_mgr)
        process_mgr = mgr;
    *out = mgr;
    return PJ_SUCCESS;
}

pjmedia_video_format_mgr* pjmedia_video_format_mgr_instance()
{
    return process_mgr;
}

// Stores the pointer and not a copy, so info must outlive the manager. An id that is already
// present gets its entry replaced, and count stays as it is.
pj_status_t pjmedia_register_video_format_info(pjmedia_video_format_mgr* mgr, const pjmedia_video_format_info* info)
{
    if (!mgr)
        mgr = process_mgr;
    if (!mgr)
        return PJ_EINVALIDOP;
    if (!info || !info->apply_fmt)
        return pj_invalid_arg();
    // Guarantees the free slot behind the last entry that the shift below writes to.
    if (mgr->count >= mgr->capacity)
        return PJ_ETOOMANY;

    const pjmedia_video_format_info** place = lower_bound(mgr, info->id);
    const pjmedia_video_format_info** end = mgr->infos + mgr->count;
    if (place == end || (*place)->id != info->id) {
        // The ranges overlap, so the copy runs from the back. Adding id 20 to 10 and 30 moves 30
        // up one slot and leaves its old slot for 20.
        std::copy_backward(place, end, end + 1);
        mgr->count++;
    }
    *place = info;
    return PJ_SUCCESS;
}

const pjmedia_video_format_info* pjmedia_get_video_format_info(pjmedia_video_format_mgr* mgr, uint32_t id)
{
    if (!mgr)
        mgr = process_mgr;
    if (!mgr)
        return nullptr;
    const pjmedia_video_format_info** place = lower_bound(mgr, id);
    // The end must be ruled out first, since no entry may be read there.
    return place != mgr->infos + mgr->count && (*place)->id == id ? *place : nullptr;
}
