/// Converts, crops and scales pictures with libyuv.

#include "converter_libyuv.h"

#include <algorithm>
#include <iterator>
#include <tuple>
#include <utility>

#include <libyuv.h>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/errors.h>

// A conversion is a chain of at most three steps, each one routine of libyuv: to a format that can be scaled, the
// scaling, and from there to the destination's format. Pictures between two steps lie in the converter's pool.

namespace {

// Registers one factory whose converters turn video pictures of one format and size into another.
// Creating a converter first plans the chain of pictures, then looks up a libyuv routine for the
// step between each two neighbours, and last computes the planes and allocates the pictures in
// between. Converting points the two outer pictures at the caller's frames and runs the steps in
// order. The pictures in between are overwritten by each conversion and have no lock, so a
// converter serves one conversion at a time.
constexpr char SENDER[] = "converter_libyuv.c";
constexpr int PRIORITY = 15000;
constexpr int MAX_STEPS = 3;

// Extends the parameter of apply_fmt: width, height and buffer go in, and planes, strides and
// frame_bytes come out in the same object.
struct picture : pjmedia_video_apply_fmt_param {
    const pjmedia_video_format_info* info = nullptr;
};

// Called with a null buffer to learn frame_bytes before there is any memory, and again with the
// real buffer to get usable planes.
pj_status_t lay_out(picture* pic, void* buffer)
{
    pic->buffer = static_cast<uint8_t*>(buffer);
    return pic->info->apply_fmt(pic->info, pic);
}

// ---- the routines of libyuv ----

/// Their value is the number of planes.
enum plane_layout { PACK = 1, SEMI_PLANAR = 2, PLANAR = 3 };

/// Planes and strides in the order in which the routines take them.
template <plane_layout LAYOUT>
auto planes_of(const picture& pic)
{
    // Expands to plane 0, stride 0, plane 1, stride 1 and so on, so SEMI_PLANAR yields a tuple of
    // four values. The strides become int because libyuv takes them so.
    return [&]<size_t... I>(std::index_sequence<I...>)
    {
        return std::tuple_cat(std::make_tuple(pic.planes[I], static_cast<int>(pic.strides[I]))...);
    }
    (std::make_index_sequence<LAYOUT>());
}

auto size_of(const picture& pic)
{
    return std::make_tuple(static_cast<int>(pic.width), static_cast<int>(pic.height));
}

// Builds the argument list from the two layouts while compiling, so a routine whose parameters do
// not fit them is refused by the compiler. NV12ToI420 gets four values for the source, six for the
// destination, then width and height. The size may come from dst because pictures of different
// sizes are scaled, not converted.
template <plane_layout SRC, plane_layout DST, auto ROUTINE>
int convert_with(const picture& src, const picture& dst)
{
    return std::apply(ROUTINE, std::tuple_cat(planes_of<SRC>(src), planes_of<DST>(dst), size_of(dst)));
}

// The scalers of libyuv take the planes of each side followed by that side's size, and the filter
// last. Both sides share one layout, so a scaling cannot change it.
template <plane_layout LAYOUT, auto ROUTINE>
int scale_with(const picture& src, const picture& dst, libyuv::FilterMode filter)
{
    return std::apply(ROUTINE, std::tuple_cat(planes_of<LAYOUT>(src), size_of(src), planes_of<LAYOUT>(dst),
                                              size_of(dst), std::make_tuple(filter)));
}

// A row of the table that find_conversion searches. One routine can serve two rows: swapping the
// two bytes of each colour pair is its own inverse, so NV21ToNV12 works in both directions.
struct conversion_routine {
    uint32_t src;
    uint32_t dst;
    const char* name;
    // Zero means success, as in libyuv itself; run_step hands the value on unchanged.
    int (*convert)(const picture& src, const picture& dst);
};

// The name tells only the layouts, for the log: RGB24 to I420 and YUY2 to I420 both read
// CONV_PACK_TO_PLANAR.
#define CONVERSION(src, dst, src_layout, dst_layout, routine)                               \
    {                                                                                       \
        PJMEDIA_FORMAT_##src, PJMEDIA_FORMAT_##dst, "CONV_" #src_layout "_TO_" #dst_layout, \
            convert_with<src_layout, dst_layout, libyuv::routine>                           \
    }

/// The routines name four bytes from the highest of a little-endian number to the lowest: "ARGB" is our BGRA, "ABGR"
/// our RGBA. I420 also stands for YV12, whose planes are told in the same order.
constexpr conversion_routine CONVERSIONS[] = {
    CONVERSION(NV12, NV21, SEMI_PLANAR, SEMI_PLANAR, NV21ToNV12),
    CONVERSION(NV21, NV12, SEMI_PLANAR, SEMI_PLANAR, NV21ToNV12),

    CONVERSION(RGB24, I420, PACK, PLANAR, RGB24ToI420),
    CONVERSION(RGBA, I420, PACK, PLANAR, ABGRToI420),
    CONVERSION(BGRA, I420, PACK, PLANAR, ARGBToI420),
    CONVERSION(YUY2, I420, PACK, PLANAR, YUY2ToI420),
    CONVERSION(UYVY, I420, PACK, PLANAR, UYVYToI420),
    CONVERSION(I422, I420, PLANAR, PLANAR, I422ToI420),
    CONVERSION(I420, I420, PLANAR, PLANAR, I420Copy),
    CONVERSION(NV21, I420, SEMI_PLANAR, PLANAR, NV21ToI420),
    CONVERSION(NV12, I420, SEMI_PLANAR, PLANAR, NV12ToI420),

    CONVERSION(I420, RGB24, PLANAR, PACK, I420ToRGB24),
    CONVERSION(I420, RGBA, PLANAR, PACK, I420ToABGR),
    CONVERSION(I420, BGRA, PLANAR, PACK, I420ToARGB),
    CONVERSION(I420, YUY2, PLANAR, PACK, I420ToYUY2),
    CONVERSION(I420, UYVY, PLANAR, PACK, I420ToUYVY),
    CONVERSION(I420, I422, PLANAR, PLANAR, I420ToI422),
    CONVERSION(I420, NV21, PLANAR, SEMI_PLANAR, I420ToNV21),
    CONVERSION(I420, NV12, PLANAR, SEMI_PLANAR, I420ToNV12),

    CONVERSION(RGB24, BGRA, PACK, PACK, RGB24ToARGB),
    CONVERSION(RGBA, BGRA, PACK, PACK, ABGRToARGB),
    CONVERSION(YUY2, BGRA, PACK, PACK, YUY2ToARGB),
    CONVERSION(UYVY, BGRA, PACK, PACK, UYVYToARGB),
    CONVERSION(I422, BGRA, PLANAR, PACK, I422ToARGB),
    CONVERSION(NV12, BGRA, SEMI_PLANAR, PACK, NV12ToARGB),
    CONVERSION(NV21, BGRA, SEMI_PLANAR, PACK, NV21ToARGB),

    CONVERSION(BGRA, RGB24, PACK, PACK, ARGBToRGB24),
    CONVERSION(BGRA, RGBA, PACK, PACK, ARGBToABGR),
    CONVERSION(BGRA, YUY2, PACK, PACK, ARGBToYUY2),
    CONVERSION(BGRA, UYVY, PACK, PACK, ARGBToUYVY),
    CONVERSION(BGRA, I422, PACK, PLANAR, ARGBToI422),
    CONVERSION(BGRA, NV12, PACK, SEMI_PLANAR, ARGBToNV12),
    CONVERSION(BGRA, NV21, PACK, SEMI_PLANAR, ARGBToNV21),
};
#undef CONVERSION

// The layout is kept beside the routine because cropping needs it to know how many planes to move
// and by how many bytes.
struct scaling_routine {
    plane_layout layout;
    const char* name;
    int (*scale)(const picture& src, const picture& dst, libyuv::FilterMode filter);
};

// ARGBScale works on pixels of four bytes, and the offset of 4 * x in crop_to_proportions counts
// on that.
constexpr scaling_routine SCALE_PACK = {PACK, "SCALE_PACK", scale_with<PACK, libyuv::ARGBScale>};
constexpr scaling_routine SCALE_PLANAR = {PLANAR, "SCALE_PLANAR", scale_with<PLANAR, libyuv::I420Scale>};
// Serves NV21 as well, because the order of the two colour bytes makes no difference to scaling.
constexpr scaling_routine SCALE_SEMI_PLANAR = {SEMI_PLANAR, "SCALE_SEMI_PLANAR",
                                               scale_with<SEMI_PLANAR, libyuv::NV12Scale>};

// ---- planning ----

bool is_planar_420(uint32_t id)
{
    return id == PJMEDIA_FORMAT_I420 || id == PJMEDIA_FORMAT_YV12;
}

bool is_semi_planar(uint32_t id)
{
    return id == PJMEDIA_FORMAT_NV12 || id == PJMEDIA_FORMAT_NV21;
}

/// Their pixels share colours in pairs, and a last one alone has no place in their layout.
bool needs_even_width(uint32_t id)
{
    return id == PJMEDIA_FORMAT_YUY2 || id == PJMEDIA_FORMAT_UYVY || id == PJMEDIA_FORMAT_I422;
}

const conversion_routine* find_conversion(uint32_t src, uint32_t dst)
{
    // Both sides are mapped, so YV12 to NV12 finds the row from I420 to NV12, and YV12 to I420
    // finds the plain copy.
    const auto planar = [](uint32_t id) { return is_planar_420(id) ? uint32_t{PJMEDIA_FORMAT_I420} : id; };
    const auto* found = std::ranges::find_if(CONVERSIONS, [&](const conversion_routine& each) {
        return each.src == planar(src) && each.dst == planar(dst);
    });
    return found == std::end(CONVERSIONS) ? nullptr : found;
}

const scaling_routine* find_scaling(uint32_t id)
{
    if (is_planar_420(id))
        return &SCALE_PLANAR;
    if (is_semi_planar(id))
        return &SCALE_SEMI_PLANAR;
    // Null for other formats. plan_pictures keeps clear of that by turning them into I420 or BGRA
    // before a scaling.
    return id == PJMEDIA_FORMAT_BGRA ? &SCALE_PACK : nullptr;
}

/// One of the two.
struct step {
    const conversion_routine* conversion = nullptr;
    const scaling_routine* scaling = nullptr;

    bool is_known() const { return conversion || scaling; }
    // Needs is_known(), since with neither pointer set there is no name to read.
    const char* name() const { return conversion ? conversion->name : scaling->name; }
};

struct libyuv_converter : pjmedia_converter {
    bool crop = false;
    // Limits the message about cropping to one for each converter, however many frames pass.
    bool crop_is_logged = false;
    libyuv::FilterMode filter = libyuv::kFilterNone;
    int step_count = 0;
    step steps[MAX_STEPS];
    picture pictures[MAX_STEPS + 1];  ///< step i leads from picture i to the next one

    void add_picture(uint32_t id, const picture& size);
};

/// Behind the last one, as the source of the next step.
void libyuv_converter::add_picture(uint32_t id, const picture& size)
{
    // Counts up before indexing, so picture 0 remains the source: the first call fills picture 1
    // and makes step_count 1. The array has room for MAX_STEPS calls, and plan_pictures makes no
    // more than three.
    picture& next = pictures[++step_count];
    next.info = pjmedia_get_video_format_info(nullptr, id);
    next.width = size.width;
    next.height = size.height;
}

bool differ_in_size(const picture& a, const picture& b)
{
    return a.width != b.width || a.height != b.height;
}

/// Chooses the pictures between source and destination.
void plan_pictures(libyuv_converter* converter, const picture& src, const picture& dst)
{
    const uint32_t from = src.info->id, to = dst.info->id;
    const bool scales = differ_in_size(src, dst);
    // The format of the last picture in the chain so far.
    uint32_t current = from;
    converter->pictures[0] = src;
    // Leaves step_count at 0, which plan_steps answers with PJ_ENOTSUP: a pair equal in format and
    // size gets no converter.
    if (from == to && !scales)
        return;

    // Whether the chain can begin with the source as it is. From I420 and BGRA the table leads to
    // each other format it knows, so one conversion can end the chain. From semi-planar pictures
    // it leads only to each other, I420 and BGRA, so they stay as they are only for a semi-planar
    // destination.
    const bool can_start =
        is_planar_420(from) || from == PJMEDIA_FORMAT_BGRA || (is_semi_planar(from) && is_semi_planar(to));
    // A direct routine spares the picture in between: YUY2 to BGRA of the same size takes one
    // step, while YUY2 to RGB24 has no routine and goes through I420.
    const bool is_one_step = !scales && find_conversion(from, to);
    if (!can_start && !is_one_step) {
        // Stays within the source's colour model, so a change between YUV and RGB waits for the
        // last step. RGB24 at 1280x720 to NV12 at 640x360 needs all three: to BGRA, scaled as
        // BGRA, then to NV12.
        current = src.info->color_model == PJMEDIA_COLOR_MODEL_YUV ? PJMEDIA_FORMAT_I420 : PJMEDIA_FORMAT_BGRA;
        converter->add_picture(current, src);
    }
    if (scales) {
        // I420 and YV12 share a scaling routine, which can therefore write the destination's
        // format at once: I420 to a smaller YV12 takes one step instead of two.
        if (is_planar_420(current) && is_planar_420(to))
            current = to;
        converter->add_picture(current, dst);
    }
    if (current != to)
        converter->add_picture(to, dst);
}

pj_status_t plan_steps(libyuv_converter* converter)
{
    for (int i = 0; i < converter->step_count; i++) {
        const picture &src = converter->pictures[i], &dst = converter->pictures[i + 1];
        step& next = converter->steps[i];
        // The size decides, since no planned step changes both size and format, except between
        // I420 and YV12, where the scaling covers both.
        if (differ_in_size(src, dst))
            next.scaling = find_scaling(src.info->id);
        else
            next.conversion = find_conversion(src.info->id, dst.info->id);

        if (!next.is_known()) {
            PJ_LOG(1, SENDER, "get_converter_map 2 act %d can not convert from %s(%dx%d) to %s(%dx%d)", i,
                   src.info->name, src.width, src.height, dst.info->name, dst.width, dst.height);
            return PJ_ENOTSUP;
        }
        PJ_LOG(4, SENDER, "get_converter_map act %d converting from %s(%dx%d) to %s(%dx%d), act_type: %s", i,
               src.info->name, src.width, src.height, dst.info->name, dst.width, dst.height, next.name());
    }
    return converter->step_count > 0 ? PJ_SUCCESS : PJ_ENOTSUP;
}

/// The pictures at both ends come with each conversion.
pj_status_t lay_out_pictures(libyuv_converter* converter, pj_pool_t* pool)
{
    for (int i = 0; i <= converter->step_count; i++) {
        picture& each = converter->pictures[i];
        // This first pass yields frame_bytes, which is the size to allocate for the pictures in
        // between and, at both ends, the least that convert accepts from the caller's frames.
        if (lay_out(&each, nullptr))
            return PJ_ENOTSUP;
        if (i == 0 || i == converter->step_count)
            continue;
        void* buffer = pj_pool_alloc(pool, each.frame_bytes);
        // Picture i is what step i - 1 writes, hence the number in the log.
        PJ_LOG(4, SENDER, "set_destination_buffer act %d, dst buffer %p size %zu", i - 1, buffer, each.frame_bytes);
        if (!buffer)
            return PJ_ENOMEM;
        // These planes hold for as long as the pool does, so convert lays out only the two ends
        // again.
        lay_out(&each, buffer);
    }
    return PJ_SUCCESS;
}

// ---- converting ----

/// Cuts the source, around its middle, to the destination's proportions.
void crop_to_proportions(libyuv_converter* converter, const scaling_routine& how, const picture& dst, picture* src)
{
    // Compares the proportions by cross-multiplying, so no division rounds, and in 64 bits, so the
    // products cannot overflow. For 1920x1080 to 640x640, wide is 1228800 and high is 691200: the
    // source is too wide.
    const uint64_t wide = uint64_t{src->width} * dst.height, high = uint64_t{dst.width} * src->height;
    if (wide == high)
        return;
    const picture whole = *src;
    // In that example the width becomes 691200 / 640 = 1080 and the height stays. Rounding goes
    // down to a multiple of four, so the cut never reaches outside the picture.
    if (wide > high)
        src->width = static_cast<uint32_t>(high / dst.height) & ~3u;
    else
        src->height = static_cast<uint32_t>(wide / dst.width) & ~3u;
    // Even: colours have one row and column for two of the brightness.
    const size_t x = (whole.width - src->width) / 2 & ~size_t{1}, y = (whole.height - src->height) / 2 & ~size_t{1};

    // Here x is (1920 - 1080) / 2 = 420 and y is 0, so BGRA moves by 1680 bytes and a brightness
    // plane by 420. The strides stay those of the whole picture, which makes each row skip what
    // was cut off.
    src->planes[0] += y * src->strides[0] + (how.layout == PACK ? 4 * x : x);
    // The layout is also the number of planes, so a packed picture skips this loop. With x = 420,
    // each colour plane of I420 moves by 210 bytes, and the shared one of NV12 by 210 pairs, which
    // are 420 bytes.
    for (int i = 1; i < how.layout; i++)
        src->planes[i] += y / 2 * src->strides[i] + (how.layout == SEMI_PLANAR ? x / 2 * 2 : x / 2);

    if (!std::exchange(converter->crop_is_logged, true)) {
        PJ_LOG(4, SENDER, "%s from %dx%d to %dx%d, crop to %dx%d before scaling down.", how.name, whole.width,
               whole.height, dst.width, dst.height, src->width, src->height);
    }
}

/// The box filter of libyuv for pictures that are not planar ends the process when only the width shrinks to a quarter.
/// At other sizes it is no better than the bilinear one. Without a filter it takes wrong colours for semi-planar
/// pictures of half the size.
libyuv::FilterMode choose_filter(const scaling_routine& how, const picture& src, const picture& dst,
                                 libyuv::FilterMode wanted)
{
    if (how.layout == SEMI_PLANAR && wanted < libyuv::kFilterBilinear)
        return libyuv::kFilterBilinear;
    // Looks at the source after cropping. From 1280x720, a BGRA picture keeps the box filter at
    // 320x180 but gets the bilinear one at 320x360.
    const bool is_quarter = src.width == 4 * dst.width && src.height == 4 * dst.height;
    return wanted == libyuv::kFilterBox && how.layout != PLANAR && !is_quarter ? libyuv::kFilterBilinear : wanted;
}

int run_step(libyuv_converter* converter, int index)
{
    const step& how = converter->steps[index];
    // A copy, because cropping moves the planes and shrinks the size, while the converter's own
    // picture must stay whole for the next frame.
    picture src = converter->pictures[index];
    const picture& dst = converter->pictures[index + 1];
    if (how.conversion)
        return how.conversion->convert(src, dst);
    // Only a scaling crops. Where source and destination have the same size there is nothing to
    // cut.
    if (converter->crop)
        crop_to_proportions(converter, *how.scaling, dst, &src);
    return how.scaling->scale(src, dst, choose_filter(*how.scaling, src, dst, converter->filter));
}

pj_status_t convert(pjmedia_converter* base, const pjmedia_frame* src, pjmedia_frame* dst)
{
    auto* converter = static_cast<libyuv_converter*>(base);
    picture& first = converter->pictures[0];
    picture& last = converter->pictures[converter->step_count];
    // Longer frames are accepted; with a shorter one the routines would read beyond its end.
    if (!src->buf || src->size < first.frame_bytes)
        return PJMEDIA_EBADFMT;
    if (!dst->buf || dst->capacity < last.frame_bytes)
        return PJ_ETOOSMALL;
    // The caller may bring other buffers each time, so both ends are laid out anew. Formats and
    // sizes are those that lay_out_pictures has already accepted.
    lay_out(&first, src->buf);
    lay_out(&last, dst->buf);

    for (int i = 0; i < converter->step_count; i++) {
        if (run_step(converter, i) != 0)
            return PJMEDIA_ERROR;
    }
    // Set only after the last step, so a failure leaves the old size, though the buffer may
    // already have been written to.
    dst->size = last.frame_bytes;
    return PJ_SUCCESS;
}

pj_status_t set_filter_mode(pjmedia_converter* converter, int32_t mode)
{
    // A mode outside libyuv's range becomes the nearest one within it: -1 gives kFilterNone, 7
    // gives kFilterBox.
    const auto known = std::clamp<int32_t>(mode, libyuv::kFilterNone, libyuv::kFilterBox);
    static_cast<libyuv_converter*>(converter)->filter = static_cast<libyuv::FilterMode>(known);
    return PJ_SUCCESS;
}

/// Its memory is the pool's.
void destroy(pjmedia_converter*) {}

constexpr pjmedia_converter_op CONVERTER = {convert, set_filter_mode, destroy};

// ---- the factory ----

/// False for a format that no picture can have.
bool read_format(const pjmedia_format& format, picture* out)
{
    if (format.type != PJMEDIA_TYPE_VIDEO || format.detail_type != PJMEDIA_TYPE_VIDEO)
        return false;
    out->info = pjmedia_get_video_format_info(nullptr, format.id);
    out->width = format.vid.width;
    out->height = format.vid.height;
    // An odd width is refused only where pixels come in pairs: 641x480 passes as I420 but not as
    // YUY2. An id without format info is refused too, so later code can use info unchecked.
    return out->info && out->width > 0 && out->height > 0 && !(needs_even_width(format.id) && out->width % 2);
}

pj_status_t create_converter(pjmedia_converter_factory*, pj_pool_t* pool, const pjmedia_conversion_param* param,
                             pjmedia_converter** out)
{
    picture src, dst;
    if (!read_format(param->src, &src) || !read_format(param->dst, &dst))
        return PJ_ENOTSUP;
    PJ_LOG(4, SENDER, "set_converter_act convert from %s %dx%d to %s %dx%d, scale mode %d", src.info->name, src.width,
           src.height, dst.info->name, dst.width, dst.height, param->filter_mode);

    auto* converter = pj_pool_new<libyuv_converter>(pool);
    if (!converter)
        return PJ_ENOMEM;
    converter->op = &CONVERTER;
    converter->crop = param->crop;
    set_filter_mode(converter, param->filter_mode);
    // The order counts: plan_steps reads the pictures and step_count set here, and memory for
    // pictures is taken only once each step has its routine. After a failure the converter is
    // simply left to the pool, and out is not touched.
    plan_pictures(converter, src, dst);
    if (const pj_status_t status = plan_steps(converter))
        return status;
    if (const pj_status_t status = lay_out_pictures(converter, pool))
        return status;
    *out = converter;
    return PJ_SUCCESS;
}

void destroy_factory(pjmedia_converter_factory*) {}

constexpr pjmedia_converter_factory_op FACTORY = {create_converter, destroy_factory};

}  // namespace

pj_status_t register_libyuv_converters(pjmedia_converter_mgr* mgr, pj_pool_t* pool)
{
    // The manager's list links this very object, so the pool must last as long as the list is in
    // use.
    auto* factory = pj_pool_new<pjmedia_converter_factory>(pool);
    if (!factory)
        return PJ_ENOMEM;
    factory->name = "libyuv";
    factory->priority = PRIORITY;
    factory->op = &FACTORY;
    return pjmedia_converter_mgr_register_factory(mgr, factory);
}
