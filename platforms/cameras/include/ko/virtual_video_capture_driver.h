#pragma once

/// Cameras that the host application drives: the calls' camera takes its pictures from here when the device manager
/// isn't known to the media framework.

#include <functional>
#include <memory>
#include <string>

#include <ko/video_capture_driver.h>

/// Told after the camera changed, with what it makes now. It must not call the driver.
using video_capability_consumer = std::function<void(const video_capability& current)>;

/// The driver knows its camera itself. Statuses are those of video_capture_driver.
class virtual_video_capture_driver {
public:
    virtual ~virtual_video_capture_driver() = default;

    virtual int32_t init(video_frame_callback callback, video_capability_consumer consumer,
                         const video_capability& wanted) = 0;
    virtual int32_t start() = 0;
    virtual int32_t stop() = 0;
    virtual camera_state get_state() = 0;
    /// A camera that was set up goes on with it, if it can.
    virtual int32_t update_request(const video_capability& wanted) = 0;
    virtual video_capability get_current_capability() = 0;
    /// For the end of whoever called init(): neither callback runs any more.
    virtual void detach() = 0;
};

/// Gets 1 for a shared screen, 0 for the camera.
using virtual_video_driver_factory = std::function<std::shared_ptr<virtual_video_capture_driver>(int32_t source)>;
/// Set before the first call, and never destroyed.
void set_virtual_video_driver_factory(virtual_video_driver_factory factory);
/// None without a factory.
std::shared_ptr<virtual_video_capture_driver> create_virtual_video_driver(int32_t source);

/// Stands on a driver of a camera. All adapters of the process have one camera, and one format.
class virtual_video_capture_driver_electron_adapter final : public virtual_video_capture_driver {
public:
    virtual_video_capture_driver_electron_adapter(std::shared_ptr<video_capture_driver> inner,
                                                  const std::string& device_id);
    ~virtual_video_capture_driver_electron_adapter() override;

    int32_t init(video_frame_callback callback, video_capability_consumer consumer,
                 const video_capability& wanted) override;
    int32_t start() override;
    int32_t stop() override;
    camera_state get_state() override;
    int32_t update_request(const video_capability& wanted) override;
    video_capability get_current_capability() override;
    void detach() override;

private:
    friend int32_t electron_adapter_select_device(virtual_video_capture_driver_electron_adapter* adapter,
                                                  const std::string& device_id);

    void choose_capability();

    const std::shared_ptr<video_capture_driver> inner_;
    video_capability wanted_;
    bool is_first_ = false;  ///< only its wishes count
};

/// The application chose another camera.
int32_t electron_adapter_select_device(virtual_video_capture_driver_electron_adapter* adapter,
                                       const std::string& device_id);
