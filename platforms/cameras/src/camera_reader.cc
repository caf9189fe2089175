/// Brings a camera's pictures into the format and size that a driver wants.

#include "camera_reader.h"

#include <algorithm>
#include <utility>

#include <pj/pool.h>

#include "media_format.h"

namespace {

/// Never destroyed: cameras may run until the process is gone.
pj_pool_factory* converter_pools()
{
    static pj_caching_pool* const pools = [] {
        auto* created = new pj_caching_pool;
        pj_caching_pool_init(created, PJ_POOL_POLICY_MALLOC, 0);
        return created;
    }();
    return pools;
}

// The rate is left out: the converter changes the size and the layout of a picture, not how many
// there are.
bool has_same_pictures(const video_capability& a, const video_capability& b)
{
    return a.width == b.width && a.height == b.height && a.format == b.format;
}

}  // namespace

camera_reader::~camera_reader()
{
    drop_converter();
}

void camera_reader::drop_converter()
{
    // The converter goes before the pool, which holds its memory.
    if (converter_)
        pjmedia_converter_destroy(std::exchange(converter_, nullptr));
    pj_pool_safe_release(&pool_);
}

bool camera_reader::set_source(const video_capability& format)
{
    const std::lock_guard lock(in_callback_);
    drop_converter();
    // With no converter, convert() passes the camera's own bytes on without a copy.
    if (has_same_pictures(format, wanted_))
        return true;

    const pjmedia_conversion_param param = {
        .src = to_media_format(format), .dst = to_media_format(wanted_), .crop = true, .filter_mode = 2};
    // A negative size must not reach resize(), where it would turn into a huge one. It becomes 0,
    // and the empty buffer counts as a failure below.
    converted_.resize(std::max(pjmedia_format_get_video_frame_size(&param.dst), 0));
    pool_ = pj_pool_create(converter_pools(), "camera converter", 4000, 4000);
    // Only ever set, not cleared: once a needed converter is missing, this reader hands over
    // nothing more, even after another change of format.
    is_over_ |=
        !pool_ || converted_.empty() || pjmedia_converter_create(nullptr, pool_, &param, &converter_) != PJ_SUCCESS;
    return !is_over_;
}

std::span<const uint8_t> camera_reader::convert(std::span<const uint8_t> picture)
{
    if (!converter_)
        return picture;
    pjmedia_frame from, to;
    from.buf = const_cast<uint8_t*>(picture.data());
    from.size = from.capacity = picture.size();
    to.buf = converted_.data();
    to.capacity = converted_.size();
    // An empty result makes hand_over() skip this one picture; the next one is tried again.
    if (pjmedia_converter_convert(converter_, &from, &to) != PJ_SUCCESS)
        return {};
    return {converted_.data(), to.size};
}

void camera_reader::hand_over(std::span<const uint8_t> picture)
{
    // Held during the callback as well, which is how end() waits for one that runs. A callback
    // that called end() itself would therefore block forever.
    const std::lock_guard lock(in_callback_);
    if (is_over_)
        return;
    const std::span<const uint8_t> wanted = convert(picture);
    if (!wanted.empty())
        callback_(wanted, wanted_);
}

void camera_reader::end()
{
    const std::lock_guard lock(in_callback_);
    is_over_ = true;
}
