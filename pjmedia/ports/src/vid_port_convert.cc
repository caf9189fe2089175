/// Video ports: the formats of both sides, and the way from one to the other.

#include "vid_port_state.h"

#include <algorithm>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/time.h>
#include <pjmedia/errors.h>

namespace {

// Keeps the formats of the client and the device and turns pictures of one into the other.
// vid_port_set_formats stores a pair and rebuilds the converter when needed; vid_port_convert runs
// each picture through it. Both work under conversion.lock, so no picture meets a half-changed
// pair. No converter can mean two things, and is_missing tells them apart: either none is needed
// and pictures pass unchanged, or one is needed but could not be made and pictures are discarded.
constexpr char SENDER[] = "vid_port.c";

// Coded pictures of the same id pass whatever their sizes, as there are no pixels here to scale.
bool needs_converter(const pjmedia_format& source, const pjmedia_format& destination)
{
    return source.id != destination.id || (!is_coded(source.id) && !has_same_pictures(source, destination));
}

void log_growth(const pjmedia_vid_port* port, const char* reason, const pjmedia_format& old, const pjmedia_format& now)
{
    // An id of 0 means that no format was set before, so the first one is not reported as growth.
    const int32_t before = old.id ? pjmedia_format_get_video_frame_size(&old) : 0;
    const int32_t after = pjmedia_format_get_video_frame_size(&now);
    if (before > 0 && after > before)
        PJ_LOG(3, port->label, "%s %s : increase frame buffer size from %d to %d ", port->device_name, reason, before,
               after);
}

// Leaves either a working converter, or none with is_missing telling why.
pj_status_t create_converter(vid_port_conversion& conversion, bool captures, const char* label)
    PJ_UNDER(conversion.lock)
{
    if (conversion.converter)
        pjmedia_converter_destroy(conversion.converter);
    // Cleared before anything can fail, so that no pointer to the destroyed converter is left. The
    // reset of the pool must also wait until then, because the converter was made from it.
    conversion.converter = nullptr;
    pj_pool_reset(conversion.pool);

    // Capture goes from device to client and may crop; rendering goes from client to device
    // without cropping.
    const pjmedia_conversion_param param = {.src = captures ? conversion.device_format : conversion.client_format,
                                            .dst = captures ? conversion.client_format : conversion.device_format,
                                            .crop = captures,
                                            .filter_mode = conversion.filter_mode};
    conversion.is_missing = needs_converter(param.src, param.dst);
    if (!conversion.is_missing)
        return PJ_SUCCESS;

    char source[160];
    char destination[160];
    PJ_LOG(4, SENDER, "%s create converter. SRC %s, DST %s", label,
           pjmedia_format_dump(&param.src, source, sizeof source),
           pjmedia_format_dump(&param.dst, destination, sizeof destination));
    const pj_status_t status = pjmedia_converter_create(nullptr, conversion.pool, &param, &conversion.converter);
    if (status != PJ_SUCCESS)
        PJ_PERROR(4, SENDER, status, "Error creating converter");
    // Stays set after a failure, so the next vid_port_set_formats tries again even if the pictures
    // are the same.
    conversion.is_missing = status != PJ_SUCCESS;
    return status;
}

/// A picture from before a change of format may still be on its way.
bool fits(const pjmedia_frame& frame, const pjmedia_format& format)
{
    // The size of coded pictures varies, so there is nothing to compare.
    if (is_coded(format.id))
        return true;
    const bool has_size = frame.width && frame.height;
    // Too many bytes are fine, too few are not: I420 at 640x480 needs at least 460800. A frame
    // without width or height is judged by its bytes alone.
    return std::cmp_greater_equal(frame.size, pjmedia_format_get_video_frame_size(&format)) &&
           (!has_size || (frame.width == format.vid.width && frame.height == format.vid.height));
}

pj_status_t run_converter(pjmedia_vid_port* port, vid_port_conversion& conversion, const pjmedia_frame& source,
                          const pjmedia_format& format, pjmedia_frame* out) PJ_UNDER(conversion.lock)
{
    const pj_timestamp start = pj_now();
    const pj_status_t status = pjmedia_converter_convert(conversion.converter, &source, out);
    const pj_timestamp end = pj_now();
    {
        // Taken only after the conversion, so readers of the figures do not wait for it. A failed
        // conversion is counted too.
        const std::lock_guard lock(port->figures.lock);
        port->figures.stat.converted++;
        port->figures.stat.conversion_usec += pj_elapsed_usec(&start, &end);
    }
    // The time, rotation bits and type belong to the picture and not to its pixels, so they are
    // carried over by hand. The id and size are the target's.
    out->type = source.type;
    out->timestamp = source.timestamp;
    out->bit_info = source.bit_info;
    out->not_new_picture = source.not_new_picture;
    out->format_id = format.id;
    out->width = static_cast<uint16_t>(format.vid.width);
    out->height = static_cast<uint16_t>(format.vid.height);
    return status;
}

}  // namespace

// A format that passes has a positive frame rate, which frame_usec relies on for its division.
bool is_usable(const pjmedia_format& format)
{
    return format.type == PJMEDIA_TYPE_VIDEO && pjmedia_format_get_video_frame_size(&format) > 0 &&
           format.vid.fps.num > 0 && format.vid.fps.den > 0;
}

// For 30000/1001 fps it gives 1001 * 1000000 / 30000 = 33366. The product needs 64 bits once the
// denominator reaches 2148. The lower bound of 1 matters to pull_pictures, whose credit would
// never grow with 0.
uint32_t frame_usec(const pjmedia_format& format)
{
    const int64_t usec = int64_t{format.vid.fps.den} * 1'000'000 / format.vid.fps.num;
    return static_cast<uint32_t>(std::clamp<int64_t>(usec, 1, UINT32_MAX));
}

// Returns copies made under one lock, so both formats belong to the same change. They may be out
// of date as soon as the lock is released.
vid_port_formats vid_port_get_formats(pjmedia_vid_port* port)
{
    const std::lock_guard lock(port->conversion.lock);
    return {.client = port->conversion.client_format, .device = port->conversion.device_format};
}

pj_status_t vid_port_set_formats(pjmedia_vid_port* port, const vid_port_formats& formats, const char* reason)
{
    // Both are checked before anything is stored, so a refused pair leaves the old formats and
    // converter working.
    if (!is_usable(formats.client) || !is_usable(formats.device))
        return PJMEDIA_EBADFMT;
    vid_port_conversion& conversion = port->conversion;
    const std::lock_guard lock(conversion.lock);
    // Has to be worked out before the new formats replace the old ones.
    const bool are_pictures_same = has_same_pictures(formats.client, conversion.client_format) &&
                                   has_same_pictures(formats.device, conversion.device_format);
    // The side that pictures come from is the one reported: the device when capturing, the client
    // when rendering.
    if (port->dir == PJMEDIA_DIR_CAPTURE)
        log_growth(port, reason, conversion.device_format, formats.device);
    else
        log_growth(port, reason, conversion.client_format, formats.client);
    conversion.client_format = formats.client;
    conversion.device_format = formats.device;
    // Keeps the converter if the pictures stay the same and none is missing. Otherwise the new
    // pair is already stored, and a failure to build leaves it in place.
    return are_pictures_same && !conversion.is_missing
               ? PJ_SUCCESS
               : create_converter(conversion, port->dir == PJMEDIA_DIR_CAPTURE, port->label);
}

// Returns the source itself, the port's result picture, or null. The result is reused, so it holds
// only until the next conversion. The lock is kept throughout, because from, to and the converter
// must not change meanwhile.
picture* vid_port_convert(pjmedia_vid_port* port, picture* source)
{
    vid_port_conversion& conversion = port->conversion;
    const std::lock_guard lock(conversion.lock);
    const bool captures = port->dir == PJMEDIA_DIR_CAPTURE;
    const pjmedia_format& from = captures ? conversion.device_format : conversion.client_format;
    const pjmedia_format& to = captures ? conversion.client_format : conversion.device_format;
    const pjmedia_frame& frame = source->frame;
    picture* out = &conversion.result;

    const bool is_whole = frame.buf && frame.size && fits(frame, from);
    if (is_whole && !conversion.converter && !conversion.is_missing)
        return source;
    // The order counts: room for a whole target picture is made before the converter writes into
    // it.
    if (is_whole && conversion.converter &&
        make_room(out, static_cast<size_t>(pjmedia_format_get_video_frame_size(&to))) &&
        run_converter(port, conversion, frame, to, &out->frame) == PJ_SUCCESS)
        return out;
    // Reached by an empty or ill-fitting picture, a missing converter, a lack of memory and a
    // failed conversion alike.
    PJ_LOG(1, SENDER, "discarding frame during conversion, src: buf:%p, size:%zu, dst: buf:%p, size:%zu", frame.buf,
           frame.size, out->frame.buf, out->frame.size);
    return nullptr;
}
