/// The microphones and speakers of this computer.

#include <utility>

#include <ko/computer_sound.h>

#include "pulse_devices.h"
#include "pulse_streams.h"

namespace {

// Offers the PulseAudio device list, playback streams and record streams as one sound system, all
// over a single shared connection.
class computer_sound : public sound_system {
public:
    std::shared_ptr<platform_device_list> devices() override { return devices_; }

    device_error open_render(const std::string& id, const audio_format& format, event_callback on_event,
                             std::unique_ptr<audio_render_client>* out) override
    {
        return open_pulse_playback(connection_, id, format, std::move(on_event), out);
    }

    device_error open_capture(const std::string& id, const audio_format& format, event_callback on_event,
                              std::unique_ptr<audio_capture_client>* out) override
    {
        return open_pulse_record(connection_, id, format, std::move(on_event), out);
    }

private:
    const std::shared_ptr<pulse_connection> connection_ = std::make_shared<pulse_connection>();
    // Must stay below connection_: members are initialized in the order of their declaration, and
    // the list is built from the connection. In the destructor the order is reversed, so this
    // object lets go of the list first.
    const std::shared_ptr<pulse_devices> devices_ = std::make_shared<pulse_devices>(connection_);
};

}  // namespace

std::shared_ptr<sound_system> computer_sound_create()
{
    return std::make_shared<computer_sound>();
}
