/// The audio drivers of a call.

#include <utility>

#include <ko/audio_chain.h>

#include "audio_drivers.h"

namespace {

// Builds the stack of audio drivers for a call as soon as a microphone or speaker driver is asked
// for, and lets both share it. Each side forwards to one common driver and passes it the device id
// kept here. The chain itself keeps only a weak handle, so the stack ends with the last of the
// drivers handed out. A selection stores the ids and tells the driver under the same mutex that
// init() takes.
struct driver_and_devices {
    const std::shared_ptr<audio_driver> driver;
    /// Guards the next two, and is held until the driver has them: a selection comes before or after an init().
    std::mutex mutex{};
    std::string capture_id;
    std::string render_id;
};

class capture_side : public platform_capture_driver {
public:
    explicit capture_side(driver_and_devices& its) : its_(its) {}

    int32_t init(const audio_format& format, audio_frame_callback sink) override
    {
        const std::lock_guard lock(its_.mutex);
        return its_.driver->init_capture(its_.capture_id, format, std::move(sink));
    }
    int32_t start() override { return its_.driver->start_capture(); }
    int32_t stop() override { return its_.driver->stop_capture(); }
    bool has_builtin_effect(audio_effect effect) override { return its_.driver->has_builtin_effect(effect); }
    audio_driver_state get_state() override { return its_.driver->get_capture_state(); }

private:
    driver_and_devices& its_;
};

class playback_side : public platform_playback_driver {
public:
    explicit playback_side(driver_and_devices& its) : its_(its) {}

    int32_t init(const audio_format& format, audio_frame_callback source) override
    {
        const std::lock_guard lock(its_.mutex);
        return its_.driver->init_render(its_.render_id, format, std::move(source));
    }
    int32_t start() override { return its_.driver->start_render(); }
    int32_t stop() override { return its_.driver->stop_render(); }
    audio_driver_state get_state() override { return its_.driver->get_render_state(); }

private:
    driver_and_devices& its_;
};

}  // namespace

class audio_device_facade {
public:
    audio_device_facade(std::shared_ptr<audio_driver> driver, std::string capture_id, std::string render_id)
        : its_{.driver = std::move(driver), .capture_id = std::move(capture_id), .render_id = std::move(render_id)}
    {
    }

    int32_t select_devices(const std::string& capture_id, const std::string& render_id)
    {
        const std::lock_guard lock(its_.mutex);
        // Kept here as well as passed on, because a later init() reads its id from here.
        its_.capture_id = capture_id;
        its_.render_id = render_id;
        return its_.driver->select_devices(capture_id, render_id);
    }

private:
    driver_and_devices its_;

public:
    capture_side capture{its_};
    playback_side playback{its_};
};

audio_chain::audio_chain(std::shared_ptr<sound_system> system, std::shared_ptr<device_manager_base> manager)
    : system_(std::move(system)), manager_(std::move(manager))
{
}

std::shared_ptr<platform_capture_driver> audio_chain::capture_driver()
{
    const auto facade = audio_chain_factory();
    // Shares ownership of the whole facade while pointing at its member, so a microphone alone
    // keeps the common driver alive.
    return {facade, &facade->capture};
}

std::shared_ptr<platform_playback_driver> audio_chain::playback_driver()
{
    const auto facade = audio_chain_factory();
    return {facade, &facade->playback};
}

std::shared_ptr<audio_device_facade> audio_chain::audio_chain_factory()
{
    const std::lock_guard lock(audio_chain_mutex_);
    if (auto facade = audio_chain_handle_.lock())
        return facade;

    // Each new stack gets new figures. This handle is a strong one, so they can still be read
    // after the stack is gone, until release_stats().
    audio_stats_handle_ = std::make_shared<mic_speaker_stats>();
    // Counting sits inside the watchdog, where it sees the real results and the watchdog's
    // restarts. The worker goes outermost, so that callers don't wait for a slow device.
    const auto counted = audio_driver_stats_decorator_create(audio_driver_create(system_), audio_stats_handle_);
    const auto watched = audio_driver_watchdog_decorator_create(manager_, counted, audio_stats_handle_);
    const auto facade = std::make_shared<audio_device_facade>(audio_driver_worker_decorator_create(watched),
                                                              manager_->get_device_for_call(DEVICE_AUDIO_CAPTURE),
                                                              manager_->get_device_for_call(DEVICE_AUDIO_PLAYBACK));
    audio_chain_handle_ = facade;
    return facade;
}

int32_t audio_chain::select_devices(const std::string& capture_id, const std::string& render_id)
{
    std::unique_lock lock(audio_chain_mutex_);
    const auto facade = audio_chain_handle_.lock();
    // Let go before the driver is told, so a selection doesn't hold up other users of the chain.
    // The local pointer keeps the facade alive meanwhile.
    lock.unlock();
    return facade ? facade->select_devices(capture_id, render_id) : DEVICE_OKAY;
}

std::shared_ptr<mic_speaker_stats> audio_chain::stats()
{
    const std::lock_guard lock(audio_chain_mutex_);
    return audio_stats_handle_;
}

void audio_chain::release_stats()
{
    const std::lock_guard lock(audio_chain_mutex_);
    // A stack that still lives goes on counting through its own pointer, but stats() returns null
    // until another stack is built.
    audio_stats_handle_ = nullptr;
}
