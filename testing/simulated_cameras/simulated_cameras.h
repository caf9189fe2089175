#pragma once

/// Cameras that exist in memory only, and take the place of the computer's own. The test drives them.
///
///     auto cameras = std::make_shared<simulated_cameras>();
///     set_camera_system(cameras);
///     cameras->plug_in({.id = "usb-1", .name = "Webcam", .formats = {{640, 480, 30, VIDEO_TYPE_NV12}}});
///     ...                          // open and start it
///     cameras->tick("usb-1");      // it makes a picture (test_picture.h)
///     cameras->pull_out("usb-1");

#include <condition_variable>
#include <map>
#include <mutex>

#include <ko/camera.h>

struct simulated_camera_settings {
    std::string id;
    std::string name;
    std::vector<video_capability> formats;
    /// It makes pictures at its rate. Otherwise the test asks for each.
    bool runs_by_itself = false;
    /// It sees a clock (clock_picture.h) rather than test pictures; NV12 only.
    bool sees_clock = false;
    /// Behind the clock, leaves in the wind: pictures that take all the bitrate that there is.
    bool sees_leaves = false;
};

/// Everything in here may be called from any thread.
class simulated_cameras final : public camera_system {
public:
    void plug_in(simulated_camera_settings settings);
    /// Also an open camera ends then.
    void pull_out(const std::string& id);
    /// Another program uses it, or the user may not, or it is broken: it doesn't start, or ends. 0: it works again.
    void fail_with(const std::string& id, int os_errno);
    /// It is a program, which makes other pictures from now on. Whoever has it open isn't told.
    void change_formats(const std::string& id, std::vector<video_capability> formats);
    /// The camera neither opens nor starts nor stops until it is let go.
    void block(const std::string& id, bool on);
    /// Somebody opens it, and is kept waiting.
    bool keeps_waiting(const std::string& id) const;
    /// The camera makes its next picture. False while it stands still.
    bool tick(const std::string& id);

    /// How many are open; also those that were pulled out.
    int open_count() const;
    /// In which it runs; empty while it stands still.
    video_capability format(const std::string& id) const;

    std::vector<device_info> list() override;
    device_error open(const std::string& id, std::unique_ptr<camera>* out) override;
    bool wait_for_change() override;
    void stop_waiting() override;

private:
    class open_camera;

    struct known_camera {
        explicit known_camera(simulated_camera_settings its_settings) : settings(std::move(its_settings)) {}

        simulated_camera_settings settings;
        bool is_plugged_in = true;
        int failure = 0;
        bool is_blocked = false;
        bool keeps_waiting = false;
        video_capability format;     ///< empty while it stands still
        uint32_t pending_count = 0;  ///< pictures that the test asked for
        uint32_t picture_count = 0;
    };

    std::shared_ptr<known_camera> find(const std::string& id) const;
    void change(const std::string& id, const std::function<void(known_camera&)>& how);

    mutable std::mutex mutex_;  ///< guards the rest, and the devices
    std::condition_variable changed_;
    std::vector<std::shared_ptr<known_camera>> devices_;  ///< in the order in which they were plugged in
    int open_count_ = 0;
    bool list_changed_ = false;
    bool is_stopped_ = false;
};
