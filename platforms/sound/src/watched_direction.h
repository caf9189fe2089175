#pragma once

/// What the watchdog keeps for the microphone, and once more for the speaker.

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include <ko/audio_driver.h>
#include <ko/device_manager.h>
#include <ko/mic_speaker_stats.h>
#include <ko/periodic_timer.h>
#include <pj/sync.h>

/// A sink or source. The device calls it; while that is silent, the feeder does.
class watched_callback {
public:
    watched_callback(const audio_format& format, audio_frame_callback callback);

    int32_t call_from_device(void* frame, const audio_format& format);
    /// Hands over a frame of silence. False when the device calls by itself.
    bool feed();
    /// Whether the device has called since the last time. If not, the feeder may.
    bool take_calls();
    /// Whether the feeder must not.
    bool is_fed_by_device();
    /// The device doesn't run: the feeder may at once.
    void forget_calls();
    /// It is not called any more.
    void clear();

private:
    std::mutex mutex_;  ///< held while the callback runs
    const audio_format format_;
    audio_frame_callback callback_ PJ_GUARDED_BY(mutex_);
    std::vector<uint8_t> frame_ PJ_GUARDED_BY(mutex_);
    bool has_called_ PJ_GUARDED_BY(mutex_) = false;        ///< the device, since the last take_calls()
    bool is_fed_by_device_ PJ_GUARDED_BY(mutex_) = false;  ///< the device, since it was last found silent
};

/// One thread at a time uses it. The timer's functions need no lock: all others first wait until it has ended.
class watched_direction {
public:
    /// The operations of the driver inside.
    struct driver_operations {
        int32_t (audio_driver::*start)();
        int32_t (audio_driver::*stop)();
        audio_driver_state (audio_driver::*get_state)();
    };

    watched_direction(device_type type, const driver_operations& operations, std::shared_ptr<audio_driver> inner,
                      std::shared_ptr<device_manager_base> manager, std::shared_ptr<mic_speaker_stats> stats);
    ~watched_direction();

    /// Returns what the driver is to call.
    audio_frame_callback init(const std::string& id, const audio_format& format, audio_frame_callback callback);
    void start();
    void stop();
    /// Before and after the driver has changed its devices. `result` is the driver's.
    void end_watching();
    void go_on(const std::string& id, int32_t result);

private:
    audio_driver_state state() { return (*inner_.*operations_.get_state)(); }
    void watch(bool shall_start);
    void feed(int32_t issue, device_issue_context context);

    // On the timer's thread.

    void start_driver();
    void restart_driver();
    void check();

    void report(int32_t issue, device_issue_context context);

    const device_type type_;
    const driver_operations operations_;
    const std::shared_ptr<audio_driver> inner_;
    const std::shared_ptr<device_manager_base> manager_;  ///< may be missing, as the next one
    const std::shared_ptr<mic_speaker_stats> stats_;

    std::shared_ptr<watched_callback> callback_;
    std::string id_;
    uint32_t frame_msec_ = 0;
    bool is_started_ = false;
    bool was_silent_ = false;      ///< at the last check, also when it was started anew since
    int32_t issue_ = DEVICE_OKAY;  ///< why the device could not be started, as the feeder reports it
    std::optional<periodic_timer> feeder_;
    std::optional<periodic_timer> timer_;
};
