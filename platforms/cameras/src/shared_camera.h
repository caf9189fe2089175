#pragma once

/// A camera that this process has open. The system gives each camera out once, so all drivers that want it share it,
/// and each gets its pictures in its own format.
///
/// The camera's thread does all that may take long. Whoever waits for it gives up in time.

#include <memory>
#include <string>
#include <vector>

#include <ko/camera.h>

#include "camera_reader.h"

struct camera_run;

/// One user of the camera. The camera is closed after the last one has gone.
class shared_camera {
public:
    /// Opens the camera unless it is open. DEVICE_TIMED_OUT after 5 s.
    static device_error open(const std::string& id, std::unique_ptr<shared_camera>* out);
    ~shared_camera();
    shared_camera(const shared_camera&) = delete;
    shared_camera& operator=(const shared_camera&) = delete;

    std::vector<video_capability> capabilities() const;
    /// What the camera offered when it was opened last. Empty: nobody has opened it yet.
    static std::vector<video_capability> known_capabilities(const std::string& id);
    /// Whoever opens the camera from now on opens it anew.
    static void forget(const std::string& id);

    /// The reader gets pictures once this has succeeded. A camera that was pulled out is not found any more. Those of
    /// others may pause while the camera changes its format. DEVICE_TIMED_OUT after 2 s, as below: it may still begin.
    device_error start(const std::shared_ptr<camera_reader>& reader);
    /// After the last reader's stop, other programs can have the camera.
    device_error stop(const std::shared_ptr<camera_reader>& reader);

private:
    explicit shared_camera(std::shared_ptr<camera_run> run) : run_(std::move(run)) {}

    const std::shared_ptr<camera_run> run_;
};

/// Which of a camera's formats serves best. None when the list has no suitable one.
const video_capability* choose_capability(const std::vector<video_capability>& capabilities,
                                          const video_capability& wanted);
