/// Sound from a microphone to its sink.

#include <algorithm>
#include <utility>

#include <pj/log.h>

#include "audio_run.h"
#include "staging_buffer.h"

namespace {

// Cuts the packets of a capture client into frames of samples_per_frame and offers them to the
// sink. serve() empties the client packet by packet, take() copies each into the staging buffer,
// and deliver() hands over every complete frame. close() returns the samples that are left, in the
// form that open() accepts as leftover. The other steps need an open() that succeeded, since it
// creates both client and buffer.
constexpr char SENDER[] = "audio_capture_driver";

class capture_run : public audio_run {
public:
    using audio_run::audio_run;

    device_error open(sound_system& system, const std::string& id, const std::vector<uint8_t>& leftover) override
    {
        const device_error error = system.open_capture(id, format_, event_callback(), &client_);
        if (error)
            return error;
        // Room for a frame that is not complete, and for the largest piece that the device should hand over.
        const uint32_t capacity = 2 * std::max(client_->buffer_size(), format_.samples_per_frame);
        // With a device buffer of 960 samples and frames of 480, this makes room for 2 * 960 =
        // 1920 samples.
        staging_ = std::make_unique<staging_buffer>(format_.block_size(), capacity);
        // Bytes become samples here: 1920 bytes with a block size of 4 are 480 samples.
        staging_->append(leftover.data(), static_cast<uint32_t>(leftover.size() / format_.block_size()));
        return {};
    }

protected:
    device_error start_client() override { return client_->start(); }

    device_error serve() override
    {
        for (;;) {
            const void* samples = nullptr;
            uint32_t count = 0;
            if (const device_error error = client_->get_packet(&samples, &count))
                return error;
            // An empty packet ends the loop; until then all that is ready is fetched in one go.
            if (count == 0)
                return {};
            if (!samples)
                PJ_LOG(4, SENDER, "capture silent data");
            const device_error error = take(static_cast<const uint8_t*>(samples), count);
            // Released before the error is looked at, so that a failing sink does not leave the
            // packet held.
            client_->release_packet();
            if (error)
                return error;
        }
    }

    std::vector<uint8_t> close() override
    {
        client_ = nullptr;
        return staging_->take();
    }

private:
    /// Frame by frame: after a delay the device may hand over more at once than there is room for.
    device_error take(const uint8_t* samples, uint32_t count)
    {
        while (count > 0) {
            // With frames of 480, a packet of 1200 goes in as 480, 480 and 240; if the buffer was
            // empty, the last 240 wait for the next packet.
            const uint32_t part = std::min(count, format_.samples_per_frame);
            if (staging_->append(samples, part) > 0)
                PJ_LOG(4, SENDER, "capture buffer overflow, some audio data lost");
            if (const device_error error = deliver())
                return error;
            // Null stands for silence and has to stay null; an offset would turn it into a bad
            // address.
            samples = samples ? samples + part * format_.block_size() : nullptr;
            count -= part;
        }
        return {};
    }

    device_error deliver()
    {
        while (staging_->count() >= format_.samples_per_frame) {
            int32_t result = 0;
            if (const device_error error = call(staging_->front(), &result))
                return error;
            // The frame stays at the front and is offered again after the next append; if the sink
            // keeps refusing, the buffer fills up and take() reports the loss.
            if (result < 0)
                return {};  // not now
            staging_->drop(format_.samples_per_frame);
        }
        return {};
    }

    std::unique_ptr<audio_capture_client> client_;
    std::unique_ptr<staging_buffer> staging_;
};

}  // namespace

std::shared_ptr<audio_run> make_capture_run(const audio_format& format, audio_frame_callback sink)
{
    return std::make_shared<capture_run>(format, std::move(sink));
}
