#pragma once

/// Cameras and renderers that exist in memory only. The test drives them: there is no thread and no clock in here.
///
///     pjmedia_vid_dev_subsys_init(pool.factory());
///     simulated_video_driver* driver = simulated_video_driver::add({
///         {.name = "camera", .dir = PJMEDIA_DIR_CAPTURE, .hands_over = true, .formats = {format}},
///         {.name = "screen", .dir = PJMEDIA_DIR_RENDER, .formats = {format}},
///     });
///     ...                                         // open a port on one of them
///     driver->stream("camera")->tick();           // the camera hands over its next picture
///     driver->stream("screen")->last_picture();   // what is shown now

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <pjmedia/videodev.h>

class simulated_video_driver;

struct simulated_video_device {
    std::string name = {};
    pjmedia_dir dir = PJMEDIA_DIR_CAPTURE;
    bool hands_over = false;  ///< a camera that hands pictures over by itself; others are asked
    bool as_planes = false;   ///< it hands them over as separate planes; I420 and NV12 only
    uint32_t caps = 0;        ///< pjmedia_vid_dev_cap: what it announces
    std::vector<pjmedia_format> formats = {};
};

/// An open device. Everything in here may be called from any thread.
class simulated_video_stream : public pjmedia_vid_dev_stream {
public:
    /// The camera hands its next picture over, on the calling thread. PJMEDIA_EVID_NOTREADY while it stands still.
    pj_status_t tick();
    /// A camera delivers these bytes from now on, in place of test pictures. Empty: test pictures again.
    void set_picture(std::vector<uint8_t> picture);
    /// Starting and pictures fail with that status, until PJ_SUCCESS is set.
    void fail_with(pj_status_t status);

    /// Pictures that the camera delivered or the renderer got.
    uint32_t picture_count() const;
    /// The last of them.
    std::vector<uint8_t> last_picture() const;
    /// What came with it; its buffer is gone.
    pjmedia_frame last_frame() const;
    /// What the device is set to; the format changes with PJMEDIA_VID_DEV_CAP_FORMAT.
    pjmedia_vid_dev_param param() const;

    /// What the device answers when it is asked; also what it was last set to.
    pjmedia_vid_dev_cap_value cap(pjmedia_vid_dev_cap cap) const;
    void set_cap(pjmedia_vid_dev_cap cap, const pjmedia_vid_dev_cap_value& value);

private:
    friend class simulated_video_driver;
    struct operations;

    std::vector<uint8_t> next_picture();

    simulated_video_driver* driver_ = nullptr;
    simulated_video_device device_;
    pjmedia_vid_dev_cb callbacks_;
    void* user_data_ = nullptr;

    std::recursive_mutex in_callback_;  ///< held while a picture is handed over; stopping waits for it
    mutable std::mutex mutex_;          ///< guards the rest
    bool started_ = false;
    pj_status_t failure_ = PJ_SUCCESS;
    pjmedia_vid_dev_param param_;
    std::vector<uint8_t> picture_;  ///< the test's own
    std::vector<uint8_t> last_picture_;
    pjmedia_frame last_frame_;
    uint32_t picture_count_ = 0;
    std::map<pjmedia_vid_dev_cap, pjmedia_vid_dev_cap_value> caps_;
};

/// Belongs to the registry.
class simulated_video_driver : public pjmedia_vid_dev_factory {
public:
    /// Registers a driver with these devices. None when the registry refuses it.
    static simulated_video_driver* add(std::vector<simulated_video_device> devices, const char* name = "simulated");

    /// A "camera" and a "screen" of 640 x 480, for pjmedia_vid_dev_set_built_in_drivers().
    static pjmedia_vid_dev_factory* create_usual(pj_pool_factory* pools);
    static inline uint32_t usual_height = 480;              ///< of the next one
    static inline simulated_video_driver* usual = nullptr;  ///< the last one

    /// The devices change, as when a camera is plugged in: the next refresh lists these.
    void change_devices(std::vector<simulated_video_device> devices);
    /// The stream that was opened last on the device and still is, or none. Other threads may close it meanwhile.
    std::shared_ptr<simulated_video_stream> stream(const std::string& device) const;

private:
    friend class simulated_video_stream;
    struct operations;

    std::string name_;
    mutable std::mutex mutex_;  ///< guards the rest
    std::vector<simulated_video_device> devices_;
    std::vector<simulated_video_device> next_devices_;
    bool need_refresh_ = false;
    std::vector<std::shared_ptr<simulated_video_stream>> streams_;
};
