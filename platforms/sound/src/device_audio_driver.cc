/// The audio driver that stands on the devices.

#include <utility>

#include <pj/log.h>

#include "audio_driver_component.h"
#include "audio_drivers.h"

namespace {

// Runs capture and playback as two separate components over the same sound system. Each call goes
// straight to the component of its direction; only select_devices() reaches both and has to make
// one result out of two. The init calls answer DEVICE_OKAY in any case, so problems show in the
// results of the start, stop and select calls.
class device_audio_driver : public audio_driver {
public:
    explicit device_audio_driver(const std::shared_ptr<sound_system>& system)
        : capture_(system, DEVICE_AUDIO_CAPTURE), render_(system, DEVICE_AUDIO_PLAYBACK)
    {
    }

    int32_t init_capture(const std::string& id, const audio_format& format, audio_frame_callback sink) override
    {
        capture_.init_driver(id, format, std::move(sink));
        return DEVICE_OKAY;
    }
    int32_t init_render(const std::string& id, const audio_format& format, audio_frame_callback source) override
    {
        render_.init_driver(id, format, std::move(source));
        return DEVICE_OKAY;
    }

    int32_t start_capture() override { return capture_.start(); }
    int32_t stop_capture() override { return capture_.stop(); }
    int32_t start_render() override { return render_.start(); }
    int32_t stop_render() override { return render_.stop(); }

    int32_t select_devices(const std::string& capture_id, const std::string& render_id) override
    {
        const int32_t capture_issue = capture_.select_device(capture_id);
        // Tried even if the microphone failed, so that one bad device does not keep the other from
        // changing.
        const int32_t render_issue = render_.select_device(render_id);
        // One number cannot carry two causes, so both go to the log and the caller gets the
        // general one.
        if (capture_issue && render_issue) {
            PJ_LOG(3, "audio_driver", "Failed in select: capture error %d, playback error %d", capture_issue,
                   render_issue);
            return DEVICE_AUDIO_OTHER;
        }
        // At most one has failed here: 0 and 7 give 7, 0 and 0 give 0, which relies on success
        // being zero.
        return capture_issue ? capture_issue : render_issue;
    }

    /// No sound system tells.
    bool has_builtin_effect(audio_effect) override { return false; }
    audio_driver_state get_capture_state() override { return capture_.get_state(); }
    audio_driver_state get_render_state() override { return render_.get_state(); }

private:
    audio_driver_component capture_;
    audio_driver_component render_;
};

}  // namespace

std::shared_ptr<audio_driver> audio_driver_create(std::shared_ptr<sound_system> system)
{
    return std::make_shared<device_audio_driver>(system);
}
