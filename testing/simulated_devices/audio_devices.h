#pragma once

/// Audio devices that exist in memory only.
///
///     simulated_audio audio;                        // one headset
///     audio.microphone = simulated_tone(440, 8000);
///     audio.plug_in();                              // the registry knows it now
///     ...                                           // open and start a stream
///     audio.tick();                                 // it plays and captures one frame
///     EXPECT_GT(audio.take_played().size(), 0);

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include <pjmedia/audiodev.h>

struct simulated_audio_device {
    std::string name = "Simulated headset";
    uint32_t input_count = 1;  ///< channels
    uint32_t output_count = 1;
    uint32_t clock_rate = 16000;
};

struct simulated_audio_stream;

/// A driver. It outlives its place in the registry and its streams.
class simulated_audio : public pjmedia_aud_dev_factory {
public:
    /// Fills the next frame of the microphone. `clock_rate` is the stream's.
    using source = std::function<void(std::span<int16_t> frame, uint32_t clock_rate)>;

    simulated_audio();
    ~simulated_audio();
    simulated_audio(const simulated_audio&) = delete;
    simulated_audio& operator=(const simulated_audio&) = delete;

    pj_status_t plug_in();

    // ---- what it is like; set before it is plugged in, or while nothing runs ----

    std::string name = "Simulated audio";
    std::vector<simulated_audio_device> devices = {{}};
    source microphone;         ///< none: silence
    bool has_a_clock = false;  ///< streams run by themselves, each on two threads, instead of by play() and capture()
    /// The settings that the devices have (PJMEDIA_AUD_DEV_CAP_EC and others), with their values.
    std::map<uint32_t, uint32_t> settings;
    /// What the devices tell about themselves (from PJMEDIA_AUD_DEV_CAP_ISSUES on).
    std::map<uint32_t, double> stats;
    pj_status_t init_status = PJ_SUCCESS;  ///< these make it fail
    pj_status_t info_status = PJ_SUCCESS;
    pj_status_t stream_status = PJ_SUCCESS;
    bool devices_changed = false;  ///< until the next refresh

    // ---- running; from any thread ----

    void play();     ///< one frame of each stream
    void capture();  ///< the same
    void tick()
    {
        play();
        capture();
    }
    /// What the speakers played since the last time.
    std::vector<int16_t> take_played();

    // ---- what became of it ----

    std::atomic<bool> is_plugged_in{false};
    std::atomic<int> open_streams{0};
    pjmedia_aud_param last_param;  ///< of the newest stream, with the driver's own device ids

private:
    friend struct simulated_audio_stream;
    std::vector<std::shared_ptr<simulated_audio_stream>> running_streams();

    std::mutex mutex_;  ///< guards the two below
    std::vector<std::shared_ptr<simulated_audio_stream>> streams_;
    std::vector<int16_t> played_;
};

simulated_audio::source simulated_tone(double frequency, double amplitude);
