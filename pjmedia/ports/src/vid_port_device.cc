/// Video ports: their devices, and which of a device's formats they use.

#include "vid_port_state.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <span>
#include <vector>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>

namespace {

// Chooses a format the device offers, opens the device with it, and answers questions about the
// device afterwards. The choice takes the pixel format first: the wanted id, else one with the
// same color model, else the first on the list. A capture port then also takes the closest size,
// while a render port keeps the size it asked for. The chosen format is written back into the
// caller's parameters, from which the port learns what its converter has to bridge.
constexpr char SENDER[] = "vid_port.c";
// How many of the nearest widths get as far as the comparison of proportions.
constexpr size_t FORMATS_TO_COMPARE = 3;

// The count comes from the driver, so it is cut to the length of the array before it is used.
std::span<const pjmedia_format> formats_of(const pjmedia_vid_dev_info& device)
{
    return {device.fmt, std::min<size_t>(device.fmt_cnt, PJMEDIA_VID_DEV_MAX_FORMATS)};
}

void log_format(const char* label, const pjmedia_format& format)
{
    char text[160];
    PJ_LOG(4, SENDER, "%s %s", label, pjmedia_format_dump(&format, text, sizeof text));
}

// An id without known format information matches nothing, not even itself.
bool has_same_colors(uint32_t a, uint32_t b)
{
    const pjmedia_video_format_info* first = pjmedia_get_video_format_info(nullptr, a);
    const pjmedia_video_format_info* second = pjmedia_get_video_format_info(nullptr, b);
    return first && second && first->color_model == second->color_model;
}

// 1280x720 gives about 1.78 and 640x480 about 1.33. A height of 0 is taken as 1 to avoid dividing
// by zero.
float proportion(const pjmedia_format& format)
{
    return static_cast<float>(format.vid.width) / static_cast<float>(std::max(format.vid.height, 1U));
}

// The widths are unsigned, so 640 - 1280 would wrap round in 32 bits; in 64 signed bits it gives a
// distance of 640.
int64_t width_distance(const pjmedia_format& a, const pjmedia_format& b)
{
    return std::abs(int64_t{a.vid.width} - int64_t{b.vid.width});
}

void log_opening(const pjmedia_vid_port* port, const pjmedia_vid_dev_info& info, const pjmedia_format& format)
{
    PJ_LOG(4, SENDER, "Opening device %s [%s] for %s %s: format=%s, size=%dx%d @%d:%d fps", info.name, info.driver,
           port->dir == PJMEDIA_DIR_CAPTURE ? "capture" : "render", port->label, pjmedia_fourcc_text(format.id).text,
           format.vid.width, format.vid.height, format.vid.fps.num, format.vid.fps.den);
}

// For capture only the id, width and height are taken over, so the frame rate stays as wanted even
// if the device lists another.
void choose_format(const pjmedia_vid_port* port, const pjmedia_vid_dev_info& info, pjmedia_format* format)
{
    if (port->dir == PJMEDIA_DIR_RENDER) {
        format->id = find_best_format_id(format->id, info);
        return;
    }
    const pjmedia_format closest = find_closest_fmt(*format, info);
    format->id = closest.id;
    format->vid.width = closest.vid.width;
    format->vid.height = closest.vid.height;
}

}  // namespace

// Returns an id from the device's list, unless the list is empty; then the wanted one comes back
// and the caller has to cope.
uint32_t find_best_format_id(uint32_t wanted, const pjmedia_vid_dev_info& device)
{
    const std::span<const pjmedia_format> formats = formats_of(device);
    if (formats.empty())
        return wanted;
    auto found = std::ranges::find(formats, wanted, &pjmedia_format::id);
    if (found != formats.end()) {
        log_format("Found match", *found);
        return wanted;
    }
    found = std::ranges::find_if(formats, [=](const pjmedia_format& each) { return has_same_colors(each.id, wanted); });
    // With no match in color either, the device's first format is used, and the converter has to
    // do the rest.
    const pjmedia_format& closest = found != formats.end() ? *found : formats.front();
    log_format("Found closest", closest);
    return closest.id;
}

// Example: 1280x720 is wanted, and the device lists 640x480, 1280x960, 1920x1080 and 320x240 in
// the chosen format. The widths differ by 640, 0, 640 and 960, so 320x240 drops out. Of the
// remaining proportions 1.33, 1.33 and 1.78, the last is nearest, and the result is 1920x1080.
pjmedia_format find_closest_fmt(const pjmedia_format& wanted, const pjmedia_vid_dev_info& device)
{
    // Starts from the wish, so whatever is not chosen below, such as the frame rate, is kept.
    pjmedia_format result = wanted;
    result.id = find_best_format_id(wanted.id, device);

    std::vector<pjmedia_format> candidates;
    // Sizes listed for other pixel formats do not count, because the device may not offer them in
    // the chosen one. Entries without a size are left out too.
    std::ranges::copy_if(formats_of(device), std::back_inserter(candidates), [&](const pjmedia_format& each) {
        return each.id == result.id && each.vid.width > 0 && each.vid.height > 0;
    });
    // Keeps the wanted size if the device lists it, and also if there is nothing to compare it
    // with.
    if (candidates.empty() ||
        std::ranges::any_of(candidates, [&](const pjmedia_format& each) { return has_same_pictures(each, result); }))
        return result;

    // The widths decide first, then the proportions of the best three.
    std::ranges::stable_sort(candidates, {}, [&](const pjmedia_format& each) { return width_distance(each, wanted); });
    // There may be fewer than three. The list is not empty here, so the minimum taken below
    // exists.
    candidates.resize(std::min(candidates.size(), FORMATS_TO_COMPARE));
    for (const pjmedia_format& each : candidates)
        PJ_LOG(4, SENDER, "find_closest_fmt Checking size %dx%d, w/h ratio is %f, requested ratio %f", each.vid.width,
               each.vid.height, proportion(each), proportion(wanted));
    // Of equal proportions the first wins, which is the one with the nearer width, thanks to the
    // sorting before.
    const auto closest = std::ranges::min_element(
        candidates, {}, [&](const pjmedia_format& each) { return std::fabs(proportion(each) - proportion(wanted)); });
    result.vid.width = closest->vid.width;
    result.vid.height = closest->vid.height;
    return result;
}

// Never fails: if the device cannot be asked or lists nothing, the wanted format comes back
// unchanged.
pjmedia_format find_closest_default_fmt(const pjmedia_format& wanted, int32_t device_id)
{
    const auto info = std::make_unique<pjmedia_vid_dev_info>();
    if (pjmedia_vid_dev_get_info(device_id, info.get()) != PJ_SUCCESS || info->fmt_cnt == 0)
        return wanted;
    return find_closest_fmt(wanted, *info);
}

// Fills in the device's name, abilities, stream and way of delivery. On failure port->device may
// still be null, which the destroying function allows for.
pj_status_t vid_port_open_device(pjmedia_vid_port* port, pjmedia_vid_dev_param* param)
{
    const auto info = std::make_unique<pjmedia_vid_dev_info>();
    const int32_t id = port->dir == PJMEDIA_DIR_CAPTURE ? param->cap_id : param->rend_id;
    if (const pj_status_t status = pjmedia_vid_dev_get_info(id, info.get()))
        return status;
    log_opening(port, *info, param->fmt);
    // The search would simply return the wanted id for an empty list, so a device without formats
    // has to be refused here.
    if (info->fmt_cnt == 0) {
        PJ_PERROR(4, SENDER, PJMEDIA_EVID_SYSERR, "Device has no supported format");
        return PJMEDIA_EVID_SYSERR;
    }
    // Changes param->fmt, with which the stream is then created. A caller that needs the wanted
    // format must have copied it before.
    choose_format(port, *info, &param->fmt);

    pj_strncpy_status(port->device_name, sizeof port->device_name, info->name);
    port->device_caps = info->caps;
    const pjmedia_vid_dev_cb callbacks = {.capture_cb = vidstream_cap_cb};
    if (const pj_status_t status = pjmedia_vid_dev_stream_create(param, &callbacks, port, &port->device))
        return status;
    // Must be read after the stream is created, since the driver may change param->pull. A device
    // without a callback has to be pulled in any case.
    port->is_pulled = !info->has_callback || param->pull;  // as the driver left it
    PJ_LOG(4, SENDER, "Device %s opened: format=%s, size=%dx%d @%d:%d fps", port->device_name,
           pjmedia_fourcc_text(param->fmt.id).text, param->fmt.vid.width, param->fmt.vid.height, param->fmt.vid.fps.num,
           param->fmt.vid.fps.den);
    return PJ_SUCCESS;
}

// ---- what the device tells ----

pjmedia_vid_dev_stream* pjmedia_vid_port_get_stream(pjmedia_vid_port* port)
{
    // The port keeps ownership, so the pointer holds only as long as the port does.
    return port ? port->device : nullptr;
}

pj_status_t pjmedia_vid_port_set_window(pjmedia_vid_port* port, void* window)
{
    if (!port)
        return pj_invalid_arg();
    pjmedia_vid_dev_cap_value value;
    pjmedia_vid_dev_cap_value_set_ptr(&value, &window);
    return pjmedia_vid_dev_stream_set_cap(port->device, PJMEDIA_VID_DEV_CAP_WINDOW, &value);
}

// Works without a port as well: then it describes the default capture device.
pj_status_t pjmedia_vid_port_get_camera(pjmedia_vid_port* port, pjmedia_vid_camera* out)
{
    if (!out)
        return pj_invalid_arg();
    pjmedia_vid_dev_param param;
    int32_t id = PJMEDIA_VID_DEFAULT_CAPTURE_DEV;
    // Only the camera's id is taken from the running stream; if the stream cannot tell it, the
    // default id stays.
    if (port && pjmedia_vid_dev_stream_get_param(port->device, &param) == PJ_SUCCESS)
        id = param.cap_id;

    // Overwrites what the stream told, so the rotation returned is the default one of that camera.
    if (const pj_status_t status = pjmedia_vid_dev_default_param(nullptr, id, &param))
        return status;
    const auto info = std::make_unique<pjmedia_vid_dev_info>();
    if (const pj_status_t status = pjmedia_vid_dev_get_info(id, info.get()))
        return status;
    *out = {.rotation = param.orientation, .is_front_facing = info->is_front_facing};
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_port_get_device_stat(pjmedia_vid_port* port, double* out)
{
    if (!port || !out)
        return pj_invalid_arg();
    pjmedia_vid_dev_cap_value value;
    if (const pj_status_t status =
            pjmedia_vid_dev_stream_get_cap(port->device, PJMEDIA_VID_DEV_CAP_CAMERA_FORMAT, &value))
        return status;
    return pjmedia_vid_dev_cap_value_get_double(&value, out);
}

pj_status_t pjmedia_vid_port_get_device_stats(pjmedia_vid_port* port, double (*out)[12])
{
    // The position in this list is the position in the caller's array: the permission, for
    // example, is always at index 3. Changing the order changes the meaning for every caller.
    constexpr pjmedia_vid_dev_cap CAPS[12] = {
        PJMEDIA_VID_DEV_CAP_CAMERA_FORMAT,          PJMEDIA_VID_DEV_CAP_CAMERA_ISSUES,
        PJMEDIA_VID_DEV_CAP_CAMERA_LAST_ISSUE,      PJMEDIA_VID_DEV_CAP_CAMERA_PERMISSION,
        PJMEDIA_VID_DEV_CAP_CAMERA_START_DURATION,  PJMEDIA_VID_DEV_CAP_CAMERA_START_FAIL_DURATION,
        PJMEDIA_VID_DEV_CAP_CAMERA_STOP_DURATION,   PJMEDIA_VID_DEV_CAP_CAMERA_STOP_FAIL_COUNT,
        PJMEDIA_VID_DEV_CAP_CAMERA_SWITCH_DURATION, PJMEDIA_VID_DEV_CAP_CAMERA_SWITCH_FAIL_DURATION,
        PJMEDIA_VID_DEV_CAP_CAMERA_SWITCH_COUNT,    PJMEDIA_VID_DEV_CAP_CAMERA_FIRST_FRAME_DURATION,
    };
    if (!port || !out)
        return pj_invalid_arg();

    pj_status_t status = PJ_SUCCESS;
    for (size_t i = 0; i < std::size(CAPS); ++i) {
        pjmedia_vid_dev_cap_value value;
        status = pjmedia_vid_dev_stream_get_cap(port->device, CAPS[i], &value);
        // A value the device does not offer leaves its place in the array untouched, and the rest
        // are still asked for. A caller who must tell such gaps apart has to fill the array
        // beforehand.
        if (status != PJ_SUCCESS)
            continue;
        // The permission is the one value read as a boolean, so it takes its own way below and is
        // stored as a number.
        if (CAPS[i] != PJMEDIA_VID_DEV_CAP_CAMERA_PERMISSION) {
            status = pjmedia_vid_dev_cap_value_get_double(&value, &(*out)[i]);
            continue;
        }
        int32_t is_permitted = 0;
        status = pjmedia_vid_dev_cap_value_get_bool(&value, &is_permitted);
        if (status == PJ_SUCCESS)
            (*out)[i] = is_permitted;
    }
    return status;
}
