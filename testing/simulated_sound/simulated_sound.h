#pragma once

/// Microphones and speakers that exist in memory only.
///
///     simulated_sound sound;
///     sound.list->plug_in(DEVICE_AUDIO_CAPTURE, "microphone");
///     ...                    // open and start it
///     sound.tick();          // it has one more frame, and the speaker wants one

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include <ko/periodic_timer.h>
#include <ko/sound_system.h>

#include "testing/simulated_sound/device_list.h"

struct simulated_stream;

/// How devices that run by themselves fall short of perfect ones.
struct device_habits {
    double clock_error = 0;                     ///< 0.0001: it runs 0.01 % too fast
    std::chrono::milliseconds opening{0};       ///< how long that takes
    int failing_starts = 0;                     ///< so many times no device opens at all
    std::chrono::milliseconds stall_period{0};  ///< it stands still each so often...
    std::chrono::milliseconds stall{0};         ///< ...for so long, and loses the sound of that time
    int lost_period = 0;                        ///< a microphone loses each so manieth frame
};

/// Any thread.
class simulated_sound : public sound_system {
public:
    /// Fills the next frame of every microphone; none: silence. Set before one is opened.
    std::function<void(std::span<int16_t> samples, const audio_format& format)> microphone;
    /// Gets what each speaker plays; none: it is kept for take_played(). Set before one is opened.
    std::function<void(std::span<const int16_t> samples, const audio_format& format)> listener;
    /// For these two, when devices run by themselves: when the frame was captured, or begins to be played.
    std::chrono::system_clock::time_point frame_time;
    device_habits habits;  ///< set before a device is opened
    const std::shared_ptr<simulated_device_list> list = std::make_shared<simulated_device_list>();

    /// One frame for each device that runs and isn't silent.
    void tick();
    /// From now on they run by their own clock.
    void run_by_itself();
    /// What that clock does: every frame until now.
    void serve(std::chrono::system_clock::time_point now);
    /// What the speakers played since the last time.
    std::vector<int16_t> take_played();

    /// From now on the device doesn't open, for that reason; NONE: it does.
    void refuse(const std::string& id, device_failure cause);
    /// It says nothing while it is so.
    void set_silent(const std::string& id, bool is_silent);
    /// Takes it from the list, and from whoever uses it.
    void pull_out(device_type type, const std::string& id);
    /// Whether somebody has it open, and started.
    bool is_running(const std::string& id);

    std::shared_ptr<platform_device_list> devices() override { return list; }
    device_error open_render(const std::string& id, const audio_format& format, event_callback on_event,
                             std::unique_ptr<audio_render_client>* out) override;
    device_error open_capture(const std::string& id, const audio_format& format, event_callback on_event,
                              std::unique_ptr<audio_capture_client>* out) override;

private:
    device_error open(device_type type, const std::string& id, const audio_format& format, event_callback on_event,
                      std::shared_ptr<simulated_stream>* out);
    std::vector<std::shared_ptr<simulated_stream>> open_streams();
    void tick(simulated_stream& stream);
    bool loses_frame(simulated_stream& stream) const;

    std::mutex mutex_;  ///< guards the rest
    std::vector<std::weak_ptr<simulated_stream>> streams_;
    std::map<std::string, device_failure> refusals_;
    std::map<std::string, bool> silent_;
    std::vector<int16_t> played_;
    int opened_ = 0;  ///< times that somebody tried
    std::optional<periodic_timer> clock_;
};
