/// Sound from its source to a speaker.

#include <algorithm>
#include <cstring>
#include <utility>

#include "audio_run.h"
#include "staging_buffer.h"

namespace {

// Carries whole frames from a source callback through a staging buffer to a speaker that takes
// pieces of any size. open queues what is left of earlier sound and opens the client, serve writes
// until the device is full or something fails, and close gives up the client and returns the
// unplayed rest in the form that open takes.
class render_run : public audio_run {
public:
    render_run(const audio_format& format, audio_frame_callback source)
        : audio_run(format, std::move(source)), staging_(format.block_size(), 2 * format.samples_per_frame)
    {
    }

    device_error open(sound_system& system, const std::string& id, const std::vector<uint8_t>& leftover) override
    {
        // If there are more than two frames, only the newest two are kept.
        staging_.append(leftover.data(), static_cast<uint32_t>(leftover.size() / format_.block_size()));
        return system.open_render(id, format_, event_callback(), &client_);
    }

protected:
    device_error start_client() override { return client_->start(); }

    device_error serve() override
    {
        for (;;) {
            uint32_t room = 0;
            if (const device_error error = client_->get_room(&room))
                return error;
            if (const device_error error = fetch())
                return error;
            // After fetch() at least one frame is staged, so 0 means that the device is full. What
            // did not fit waits for the next call.
            const uint32_t count = std::min(room, staging_.count());
            if (count == 0)
                return {};
            if (const device_error error = client_->write(staging_.front(), count))
                return error;
            staging_.drop(count);
        }
    }

    std::vector<uint8_t> close() override
    {
        client_ = nullptr;
        return staging_.take();
    }

private:
    /// The next frame is ready before the device has room for it.
    device_error fetch()
    {
        // The buffer holds two frames, so another fits only while at most one is staged: with
        // frames of 160, 160 staged samples become 320, but 161 must wait.
        if (staging_.count() > format_.samples_per_frame)
            return {};
        int32_t result = 0;
        if (const device_error error = call(staging_.end(), &result))
            return error;
        if (result < 0)  // silence, or the device would not ask again
            memset(staging_.end(), 0, format_.frame_bytes());
        staging_.grow(format_.samples_per_frame);
        return {};
    }

    std::unique_ptr<audio_render_client> client_;
    staging_buffer staging_;
};

}  // namespace

std::shared_ptr<audio_run> make_render_run(const audio_format& format, audio_frame_callback source)
{
    return std::make_shared<render_run>(format, std::move(source));
}
