/// The driver of a camera.

#include <ko/video_capture_driver.h>

#include <algorithm>
#include <array>
#include <mutex>

#include <pj/log.h>
#include <pj/sync.h>
#include <pj/time.h>

#include "shared_camera.h"

namespace {

// Runs one camera for one callback. init stores both, start attaches a new reader to the shared
// camera, and stop detaches it but leaves the camera open for a quick restart. select_camera
// changes the device and goes on with the new one if the driver was running or had failed. The
// public methods take the mutex, and the internal ones expect it to be held. The free functions at
// the end work without a driver: they list or forget capabilities and paint black pictures.
constexpr char SENDER[] = "video_capture_driver";

/// Logs how long the scope took.
class duration_log {
public:
    // Stores the pointer alone, so the name must outlive the object, as a literal does.
    explicit duration_log(const char* operation) : operation_(operation) {}
    ~duration_log()
    {
        const pj_timestamp now = pj_now();
        PJ_LOG(3, SENDER, " %s() took %u microsecs", operation_, pj_elapsed_usec(&start_, &now));
    }
    duration_log(const duration_log&) = delete;
    duration_log& operator=(const duration_log&) = delete;

private:
    const char* operation_;
    const pj_timestamp start_ = pj_now();
};

int32_t status_of(const device_error& error)
{
    return device_failure_to_issue(error.cause, DEVICE_VIDEO_CAPTURE);
}

class shared_camera_driver final : public video_capture_driver {
public:
    ~shared_camera_driver() override { reset(); }

    int32_t init(const std::string& device_id, video_frame_callback callback) override;
    int32_t start(const video_capability& wanted) override;
    int32_t stop() override;
    int32_t select_camera(const std::string& device_id, const video_capability& wanted) override;
    camera_state get_state() override;

private:
    int32_t start_internal(const video_capability& wanted) PJ_UNDER(mutex_);
    device_error start_reader(const video_capability& wanted) PJ_UNDER(mutex_);
    int32_t stop_internal() PJ_UNDER(mutex_);
    void reset() PJ_UNDER(mutex_);

    std::mutex mutex_;
    std::string device_id_ PJ_GUARDED_BY(mutex_);
    video_frame_callback callback_ PJ_GUARDED_BY(mutex_);
    camera_state state_ PJ_GUARDED_BY(mutex_) = kCameraUninitialized;
    std::unique_ptr<shared_camera> camera_ PJ_GUARDED_BY(mutex_);  ///< stays open while the driver stands still
    std::shared_ptr<camera_reader> reader_ PJ_GUARDED_BY(mutex_);  ///< while it runs
};

int32_t shared_camera_driver::init(const std::string& device_id, video_frame_callback callback)
{
    const std::lock_guard lock(mutex_);
    // Once initialized, the driver refuses further calls. The device is changed with
    // select_camera, which keeps the callback.
    if (state_ != kCameraUninitialized || !callback)
        return DEVICE_ISSUE_NONE_OF_A_DEVICE;
    device_id_ = device_id;
    callback_ = std::move(callback);
    state_ = kCameraInitialized;
    return DEVICE_OKAY;
}

int32_t shared_camera_driver::start(const video_capability& wanted)
{
    const std::lock_guard lock(mutex_);
    const int32_t status = start_internal(wanted);
    // The reader is left after a success and after a time-out in the camera's start. A start that
    // is refused because the driver already runs finds it too, and the state stays as it was.
    if (reader_)
        state_ = kCameraRunning;  // one that didn't answer yet may still start
    return status;
}

int32_t shared_camera_driver::start_internal(const video_capability& wanted)
{
    const duration_log log("start");
    // A failed driver may be started again without another init or select_camera.
    if (state_ != kCameraInitialized && state_ != kCameraFailed)
        return DEVICE_ISSUE_NONE_OF_A_DEVICE;
    PJ_LOG(3, SENDER, " Requested capability: Format: %d, Width: %d, Height: %d, max FPS: %d", wanted.format,
           wanted.width, wanted.height, wanted.fps);

    const device_error error = start_reader(wanted);
    // After a time-out the camera may still begin to deliver, so camera and reader are kept and a
    // later stop can detach the reader. After other failures both go, and the next start opens the
    // camera anew.
    if (error && error.cause != device_failure::TIMED_OUT) {
        camera_.reset();
        reader_.reset();
    }
    if (error.cause == device_failure::IN_USE)
        PJ_LOG(3, SENDER, " Camera is in use by other application");
    log_device_error(error, SENDER, "Fail to start video capture driver");
    PJ_LOG(3, SENDER, "Start is finishing with device status %d", status_of(error));
    return status_of(error);
}

// Tries the camera left open by an earlier start first, and then a newly opened one, once.
device_error shared_camera_driver::start_reader(const video_capability& wanted)
{
    reader_ = std::make_shared<camera_reader>(wanted, callback_);
    if (camera_) {
        const device_error error = camera_->start(reader_);
        // A time-out is no reason to open anew, as the first request may still be carried out.
        if (!error || error.cause == device_failure::TIMED_OUT)
            return error;
        // It failed or was pulled out since it was opened, and may work again. Or it is a program, which makes other
        // pictures now.
        camera_.reset();
    }
    if (const device_error error = shared_camera::open(device_id_, &camera_)) {
        // No camera was asked to deliver to this reader. Dropping it keeps start from reporting a
        // running driver, even if opening timed out.
        reader_.reset();
        return error;
    }
    return camera_->start(reader_);
}

int32_t shared_camera_driver::stop()
{
    const std::lock_guard lock(mutex_);
    return stop_internal();
}

int32_t shared_camera_driver::stop_internal()
{
    const duration_log log("stop_internal");
    if (state_ == kCameraUninitialized)
        return DEVICE_OKAY;
    // Set before the camera answers, so the driver can be started again even if stopping reports
    // an error.
    state_ = kCameraInitialized;
    // Moved out, so a second stop finds no reader and succeeds without asking the camera.
    const std::shared_ptr<camera_reader> reader = std::move(reader_);
    // A reader is kept only together with an open camera, so camera_ isn't null when there is one.
    const device_error error = reader ? camera_->stop(reader) : device_error();
    log_device_error(error, SENDER, "Fail to stop video capture driver");
    return status_of(error);
}

// The callback stays, so the camera selected next delivers to the same receiver.
void shared_camera_driver::reset()
{
    if (const int32_t status = stop_internal())
        PJ_LOG(3, SENDER, "WARNING stop_internal() returned %d", status);
    camera_.reset();
    device_id_.clear();
    state_ = kCameraUninitialized;
}

int32_t shared_camera_driver::select_camera(const std::string& device_id, const video_capability& wanted)
{
    const duration_log log("select_camera");
    const std::lock_guard lock(mutex_);
    // Remembered before reset overwrites it, because it decides whether the new camera is started.
    const camera_state before = state_;
    reset();
    device_id_ = device_id;
    state_ = kCameraInitialized;
    // A driver that stood still only changes its device; the next start opens it.
    if (before == kCameraInitialized)
        return DEVICE_OKAY;
    if (before == kCameraUninitialized) {
        PJ_LOG(3, SENDER, " Camera %s in invalid state %d", device_id.c_str(), before);
        return DEVICE_ISSUE_NONE_OF_A_DEVICE;
    }

    const int32_t status = start_internal(wanted);
    // After a time-out the reader may be left, and the driver then counts as running although the
    // status reports an issue. From kCameraFailed, both start and another select_camera try again.
    state_ = reader_ ? kCameraRunning : kCameraFailed;
    PJ_LOG(3, SENDER, "Selecting camera %s %s, status %d", device_id.c_str(), status ? "Failure" : "Success", status);
    return status;
}

camera_state shared_camera_driver::get_state()
{
    const std::lock_guard lock(mutex_);
    return state_;
}

}  // namespace

std::shared_ptr<video_capture_driver> video_capture_driver_create()
{
    return std::make_shared<shared_camera_driver>();
}

std::vector<video_capability> get_video_capabilities(const std::string& device_id)
{
    const duration_log log("get_video_capabilities");
    // The list from the last opening answers at once, while opening can take seconds.
    if (std::vector<video_capability> known = shared_camera::known_capabilities(device_id); !known.empty())
        return known;
    // Held for this call only; leaving the function gives up this use of the camera.
    std::unique_ptr<shared_camera> camera;
    const device_error error = shared_camera::open(device_id, &camera);
    log_device_error(error, SENDER, "Failed in get_video_capabilities");
    return error ? std::vector<video_capability>() : camera->capabilities();
}

void forget_video_capabilities(const std::string& device_id)
{
    shared_camera::forget(device_id);
}

// Returns 0, or -1 for an impossible size or a format that it can't paint; the buffer is then left
// as it was.
int32_t make_black_frame(std::vector<uint8_t>* buffer, const video_capability& format)
{
    // At four bytes a pixel this makes 0x7FFFFFFC bytes, which still fits into an int32_t.
    constexpr int32_t MOST_PIXELS = 0x1FFFFFFF;
    constexpr uint8_t BLACK = 16, GREY = 128;
    // Dividing avoids the overflow that width * height could have. For a width of 1280, heights up
    // to 419430 pass. The width is checked first, as the division needs it above zero.
    if (format.width <= 0 || format.height <= 0 || MOST_PIXELS / format.width < format.height)
        return -1;
    const auto pixels = static_cast<size_t>(video_capability_area(format));
    const auto repeat = [&](std::array<uint8_t, 4> bytes, size_t size) {
        buffer->resize(size);
        for (size_t i = 0; i < size; i++)
            (*buffer)[i] = bytes[i % bytes.size()];
    };
    switch (format.format) {
        case VIDEO_TYPE_NV12:
            // One byte of brightness a pixel, then half as many of colour: 307200 and 153600 at
            // 640x480. All is filled with grey first, and the brightness is painted over it.
            buffer->assign(pixels * 3 / 2, GREY);
            std::fill_n(buffer->begin(), pixels, BLACK);
            return 0;
        case VIDEO_TYPE_YUY2:
            // Four bytes hold two pixels, as Y, U, Y, V.
            repeat({BLACK, GREY, BLACK, GREY}, pixels * 2);
            return 0;
        case VIDEO_TYPE_BGRA:
            // Blue, green and red are 0, and alpha is 255, as a transparent picture wouldn't show
            // as black.
            repeat({0, 0, 0, 255}, pixels * 4);
            return 0;
        default:
            return -1;
    }
}
