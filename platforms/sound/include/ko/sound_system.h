#pragma once

/// The interface behind which microphones and speakers are: those of the computer (computer_sound.h), or simulated
/// ones.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include <ko/audio_driver.h>
#include <ko/device_issues.h>
#include <ko/device_list.h>

/// An open device, silent until it is started; its end closes it. One thread uses it. Counts are samples of each
/// channel.
class audio_client {
public:
    virtual ~audio_client() = default;
    virtual device_error start() = 0;
    /// How much it buffers.
    virtual uint32_t buffer_size() = 0;
};

class audio_render_client : public audio_client {
public:
    /// How much it takes now.
    virtual device_error get_room(uint32_t* count) = 0;
    /// At most that much.
    virtual device_error write(const void* samples, uint32_t count) = 0;
};

class audio_capture_client : public audio_client {
public:
    /// What came next, in pieces of any size; a count of 0 when there is nothing. Without samples it is silence.
    virtual device_error get_packet(const void** samples, uint32_t* count) = 0;
    /// After each packet.
    virtual void release_packet() = 0;
};

class sound_system {
public:
    /// There is something to fetch or to fill, or the device is gone: the client's next call tells. It runs on a thread
    /// of the system's, and must neither wait nor use a client.
    using event_callback = std::function<void()>;

    virtual ~sound_system() = default;

    virtual std::shared_ptr<platform_device_list> devices() = 0;
    /// These wait for the device, at most 2,000 ms.
    virtual device_error open_render(const std::string& id, const audio_format& format, event_callback on_event,
                                     std::unique_ptr<audio_render_client>* out) = 0;
    virtual device_error open_capture(const std::string& id, const audio_format& format, event_callback on_event,
                                      std::unique_ptr<audio_capture_client>* out) = 0;
};
