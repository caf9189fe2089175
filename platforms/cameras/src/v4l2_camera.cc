/// Takes pictures out of the buffers that the kernel fills.

#include "v4l2_camera.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <ranges>

#include <libyuv/convert.h>
#include <linux/videodev2.h>
#include <poll.h>
#include <sys/mman.h>

#include <pjmedia/format.h>

#include "v4l2_modes.h"

namespace {

// Runs one capture stream over buffers shared with the kernel. Starting picks a mode, sets format
// and rate, maps the buffers, queues them and turns the stream on. After that, next_picture lends
// out one filled buffer at a time: its bytes go on as they are, freed of gaps between rows, or
// decoded from JPEG. They stay valid until the next call or stop. The list of modes is read once,
// when the object is made.
constexpr uint32_t BUFFER_COUNT = 4;
constexpr device_error FORMAT_REFUSED = {device_failure::NOT_USABLE, EINVAL, "The camera doesn't take the format"};

// Queueing, querying and dequeueing need type and memory filled in. For dequeueing the index is an
// answer, so the default 0 has no meaning there.
v4l2_buffer make_buffer(uint32_t index = 0)
{
    v4l2_buffer buffer = {};
    buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    buffer.memory = V4L2_MEMORY_MMAP;
    buffer.index = index;
    return buffer;
}

/// Without a buffer the planes have their sizes alone.
bool lay_out(const video_capability& format, uint8_t* buffer, pjmedia_video_apply_fmt_param* out)
{
    const pjmedia_video_format_info* info =
        pjmedia_get_video_format_info(nullptr, video_type_to_format_id(format.format));
    *out = {
        .width = static_cast<uint32_t>(format.width), .height = static_cast<uint32_t>(format.height), .buffer = buffer};
    // Derives strides and plane sizes from width and height. NV12 at 640x480 gets strides of 640
    // and 640 and planes of 307200 and 153600 bytes, 460800 in all.
    return info && info->apply_fmt && info->apply_fmt(info, out) == PJ_SUCCESS;
}

class v4l2_camera final : public camera {
public:
    // The members are initialized in the order of their declaration, so calls_ and node_ must stay
    // above modes_, which is read through both.
    v4l2_camera(std::shared_ptr<const v4l2_calls> calls, file_descriptor node)
        : calls_(std::move(calls)), node_(std::move(node)), modes_(list_v4l2_modes(*calls_, node_.get()))
    {
    }
    ~v4l2_camera() override { stop(); }

    std::vector<video_capability> capabilities() override;
    device_error start(const video_capability& format) override;
    device_error next_picture(std::span<const uint8_t>* out) override;
    void stop() override;
    // Touches nothing but the event that next_picture polls beside the node, so a waiting call
    // returns without a picture.
    void wake() override { wake_.set(); }

private:
    device_error control(unsigned long request, void* argument)
    {
        return device_error_from_os(calls_->control(node_.get(), request, argument));
    }

    device_error set_up(const v4l2_mode& mode);
    device_error set_format(const v4l2_mode& mode);
    void set_rate(const v4l2_mode& mode);
    device_error map_buffers();
    device_error give_back(uint32_t index);
    std::span<const uint8_t> read_picture(const v4l2_buffer& buffer);
    std::span<const uint8_t> decode(std::span<const uint8_t> jpeg);
    std::span<const uint8_t> join_rows(std::span<const uint8_t> bytes);

    const std::shared_ptr<const v4l2_calls> calls_;
    const file_descriptor node_;
    const std::vector<v4l2_mode> modes_;
    wake_event wake_;

    v4l2_mode mode_;
    pjmedia_video_apply_fmt_param layout_;  ///< of a picture without gaps
    size_t stride_ = 0;                     ///< bytes from row to row in the kernel's buffers; 0: no gaps
    std::vector<std::span<uint8_t>> buffers_;
    std::optional<uint32_t> handed_out_;  ///< the buffer of the last picture
    std::vector<uint8_t> picture_;        ///< what was made of that, if anything
};

std::vector<video_capability> v4l2_camera::capabilities()
{
    std::vector<video_capability> capabilities;
    std::ranges::transform(modes_, std::back_inserter(capabilities), &v4l2_mode::capability);
    return capabilities;
}

device_error v4l2_camera::start(const video_capability& format)
{
    const auto fits = [&](const v4l2_mode& mode) { return mode.capability == format; };
    // What needs no decoding comes first.
    auto mode = std::ranges::find_if(modes_, [&](const v4l2_mode& each) { return fits(each) && !each.is_decoded(); });
    // A camera with NV12 and Motion-JPEG can list the same NV12 capability twice. The native entry
    // wins even if it stands later; the decoded one is the fallback.
    if (mode == modes_.end())
        mode = std::ranges::find_if(modes_, fits);
    if (mode == modes_.end())
        return FORMAT_REFUSED;

    // A failure halfway can leave buffers mapped, and stop unmaps those.
    const device_error error = set_up(*mode);
    if (error)
        stop();
    return error;
}

// The order counts: the format decides how large the buffers are, so it is set before they are
// requested.
device_error v4l2_camera::set_up(const v4l2_mode& mode)
{
    mode_ = mode;
    // JPEG pictures vary in size and have no rows to lay out. A decoded mode counts as NV12 here,
    // and so gets the layout that decode needs.
    if (mode.capability.format != VIDEO_TYPE_MJPEG && !lay_out(mode.capability, nullptr, &layout_))
        return FORMAT_REFUSED;
    if (const device_error error = set_format(mode))
        return error;
    set_rate(mode);
    if (const device_error error = map_buffers())
        return error;
    // The driver fills queued buffers only, so they all go in before the stream starts.
    for (uint32_t i = 0; i < buffers_.size(); i++) {
        if (const device_error error = give_back(i))
            return error;
    }
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    return control(VIDIOC_STREAMON, &type);
}

device_error v4l2_camera::set_format(const v4l2_mode& mode)
{
    v4l2_format format = {};
    format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    format.fmt.pix.width = static_cast<uint32_t>(mode.capability.width);
    format.fmt.pix.height = static_cast<uint32_t>(mode.capability.height);
    format.fmt.pix.pixelformat = mode.pixel_format;
    // Copied, because the call overwrites the structure with what the driver chose.
    const v4l2_pix_format wanted = format.fmt.pix;
    if (const device_error error = control(VIDIOC_S_FMT, &format))
        return error;

    // Drivers take what comes closest.
    const v4l2_pix_format& taken = format.fmt.pix;
    if (taken.width != wanted.width || taken.height != wanted.height || taken.pixelformat != wanted.pixelformat)
        return FORMAT_REFUSED;
    // May exceed what the width needs, as 704 bytes for rows of 640. join_rows takes the
    // difference out.
    stride_ = taken.bytesperline;
    return {};
}

/// Some cameras have one rate only, and don't let it be set.
void v4l2_camera::set_rate(const v4l2_mode& mode)
{
    v4l2_streamparm param = {};
    param.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    param.parm.capture.timeperframe = mode.interval;
    // A refusal is ignored, and the camera then keeps its own rate.
    control(VIDIOC_S_PARM, &param);
}

device_error v4l2_camera::map_buffers()
{
    v4l2_requestbuffers request = {};
    request.count = BUFFER_COUNT;
    request.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    request.memory = V4L2_MEMORY_MMAP;
    if (const device_error error = control(VIDIOC_REQBUFS, &request))
        return error;
    // The call has replaced the count with what the driver granted, which may be fewer or more
    // buffers than asked for.
    for (uint32_t i = 0; i < request.count; i++) {
        v4l2_buffer buffer = make_buffer(i);
        if (const device_error error = control(VIDIOC_QUERYBUF, &buffer))
            return error;
        void* memory = calls_->mmap(node_.get(), buffer.length, buffer.m.offset);
        if (memory == MAP_FAILED)
            return device_error_from_os(errno);
        // The position in the list equals the kernel's index; read_picture and give_back rely on
        // that.
        buffers_.emplace_back(static_cast<uint8_t*>(memory), buffer.length);
    }
    return device_error_from_os(buffers_.empty() ? ENOMEM : 0);
}

device_error v4l2_camera::give_back(uint32_t index)
{
    v4l2_buffer buffer = make_buffer(index);
    return control(VIDIOC_QBUF, &buffer);
}

// Also runs from the destructor and after a failed set_up. A repeated call finds no buffers and
// returns at once.
void v4l2_camera::stop()
{
    if (buffers_.empty())
        return;
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    // Takes the buffers away from the driver before their memory is unmapped.
    control(VIDIOC_STREAMOFF, &type);
    for (const std::span<uint8_t> buffer : buffers_)
        calls_->munmap(buffer.data(), buffer.size());
    buffers_.clear();
    // The index belongs to buffers that are gone. Kept, it would make the first next_picture after
    // a restart queue a buffer that is already queued.
    handed_out_.reset();

    v4l2_requestbuffers none = {};
    none.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    none.memory = V4L2_MEMORY_MMAP;
    // A count of zero frees the buffers in the kernel. Drivers commonly refuse a new format while
    // buffers exist, so the next start depends on this.
    control(VIDIOC_REQBUFS, &none);
}

// Success with an empty picture means that there is nothing to show this time: the wait was woken
// or interrupted, no picture was ready, or it was damaged. The caller may simply call again.
device_error v4l2_camera::next_picture(std::span<const uint8_t>* out)
{
    *out = {};
    // The previous picture ends here. Its index is cleared first, so a buffer whose return failed
    // isn't returned twice.
    if (const auto last = std::exchange(handed_out_, std::nullopt)) {
        if (const device_error error = give_back(*last))
            return error;
    }

    // The wait has no time limit; it takes the node, wake() or a signal to end it.
    pollfd waits[] = {{node_.get(), POLLIN, 0}, {wake_.fd(), POLLIN, 0}};
    if (poll(waits, std::size(waits), -1) < 0)
        return device_error_from_os(errno == EINTR ? 0 : errno);
    // Checked before the node, so a picture that is ready at the same moment stays in the kernel's
    // queue.
    if (waits[1].revents) {
        wake_.clear();
        return {};
    }

    v4l2_buffer buffer = make_buffer();
    const int error = calls_->control(node_.get(), VIDIOC_DQBUF, &buffer);
    // With POLLIN alone this was a false alarm. If the node also reports an error or a hang-up,
    // EAGAIN is passed on, or the caller would go round and round on a dead camera.
    if (error == EAGAIN && waits[0].revents == POLLIN)
        return {};
    if (error)
        return device_error_from_os(error);
    // read_picture takes the index unchecked.
    if (buffer.index >= buffers_.size())
        return device_error_from_os(EIO);
    // Noted before the content is looked at, so the buffer of a damaged picture goes back to the
    // queue as well.
    handed_out_ = buffer.index;
    *out = read_picture(buffer);
    return {};
}

std::span<const uint8_t> v4l2_camera::read_picture(const v4l2_buffer& buffer)
{
    const std::span<const uint8_t> memory = buffers_[buffer.index];
    // The driver reports the length; the cap keeps the span inside the mapped memory.
    const std::span<const uint8_t> bytes = memory.first(std::min<size_t>(buffer.bytesused, memory.size()));
    if (buffer.flags & V4L2_BUF_FLAG_ERROR)
        return {};
    if (mode_.is_decoded())
        return decode(bytes);
    return mode_.capability.format == VIDEO_TYPE_MJPEG ? bytes : join_rows(bytes);
}

std::span<const uint8_t> v4l2_camera::decode(std::span<const uint8_t> jpeg)
{
    picture_.resize(layout_.frame_bytes);
    // Resizing can move the memory, so the plane pointers are computed again for each picture.
    lay_out(mode_.capability, picture_.data(), &layout_);
    const int width = mode_.capability.width, height = mode_.capability.height;
    // Both NV12 planes have rows as long as the width, the second with U and V in turn. A JPEG
    // whose real size differs makes libyuv fail, which yields an empty picture.
    const int result = libyuv::MJPGToNV12(jpeg.data(), jpeg.size(), layout_.planes[0], width, layout_.planes[1], width,
                                          width, height, width, height);
    return result == 0 ? picture_ : std::span<const uint8_t>();
}

/// Nothing when a part of the picture is missing.
std::span<const uint8_t> v4l2_camera::join_rows(std::span<const uint8_t> bytes)
{
    // Without gaps the bytes already lie as the layout has them, and only surplus at the end is
    // cut off.
    if (stride_ <= layout_.strides[0])
        return bytes.size() < layout_.frame_bytes ? std::span<const uint8_t>() : bytes.first(layout_.frame_bytes);

    picture_.resize(layout_.frame_bytes);
    uint8_t* to = picture_.data();
    size_t from = 0;
    for (int i = 0; i < PJMEDIA_MAX_VIDEO_PLANES && layout_.strides[i] > 0; i++) {
        const size_t row_size = layout_.strides[i];
        // The kernel states the stride of the first plane, and the others shrink in proportion.
        // For I420 with rows of 640 and a stride of 704, the colour planes get 704 * 320 / 640 =
        // 352.
        const size_t stride = stride_ * row_size / layout_.strides[0];
        for (size_t row = 0; row < layout_.plane_bytes[i] / row_size; row++, from += stride, to += row_size) {
            // Only the row itself must be there; the gap after the last row may be missing.
            if (from + row_size > bytes.size())
                return {};
            std::memcpy(to, bytes.data() + from, row_size);
        }
    }
    return picture_;
}

}  // namespace

std::unique_ptr<camera> v4l2_camera_create(std::shared_ptr<const v4l2_calls> calls, file_descriptor node)
{
    return std::make_unique<v4l2_camera>(std::move(calls), std::move(node));
}
