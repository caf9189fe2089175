/// At which rates the sound of a call runs.

#include <vector>

#include <ko/voip_params.h>
#include <pj/status.h>
#include <pjmedia/sound_device.h>
#include <testing/simulated_call/simulated_call.h>

#include <gtest/gtest.h>

namespace {

TEST(SoundRates, AreThoseThatAllSidesKnow)
{
    // A device that has only 44100 runs at that while the bridge keeps to 16000. Rates of 0 and
    // 2000000 are passed over, and forced super-wideband picks 24000 although 48000 is there. A
    // rate set for the encoder overrides even a device that names only 16000, and then the
    // engine's own processing is off.
    struct {
        std::vector<int32_t> device_rates;
        uint32_t known_rates;
        bool super_wideband;
        uint32_t encoder_rate;
        uint32_t device_rate;
        uint32_t bridge_rate;
        bool is_processed;  ///< by this engine's echo canceller and the like
    } cases[] = {
        {{8000, 16000, 48000}, 3, false, 0, 16000, 16000, true},
        {{8000, 16000, 48000}, 15, false, 0, 48000, 32000, true},
        {{44100}, 3, false, 0, 44100, 16000, true},
        {{0, 16000, 24000, 48000, 2000000}, 3, true, 0, 24000, 24000, true},
        {{16000}, 3, false, 48000, 48000, 48000, false},
    };
    for (const auto& c : cases) {
        simulated_call call;
        ko_media_params& params = call.params->media;
        call.info.audio_rates = c.known_rates;
        params.force_swb = c.super_wideband;
        params.encode.sampling_rate = c.encoder_rate;
        // The choice below is made from these rates, so they have to be set first.
        ASSERT_EQ(set_audio_device_rates(&call.context, c.device_rates), PJ_SUCCESS);
        ASSERT_EQ(configure_audio_pipeline_sampling_rates(&call.context), PJ_SUCCESS);
        const ko_sound_rates& chosen = call.media.sound_rates;
        EXPECT_EQ(chosen.device_clock_rate, c.device_rate) << &c - cases;
        EXPECT_EQ(chosen.conf_clock_rate, c.bridge_rate) << &c - cases;
        // Frames last 20 ms, a fiftieth of a second: 320 samples at 16000, 640 at 32000.
        EXPECT_EQ(chosen.conf_samples_per_frame, c.bridge_rate / 50) << &c - cases;
        EXPECT_EQ(params.ns.enable != 0, c.is_processed) << &c - cases;
    }
}

TEST(SoundRates, ADeviceWithoutUsableOnesIsRefused)
{
    simulated_call call;
    EXPECT_EQ(set_audio_device_rates(&call.context, std::vector<int32_t>{0, 2000000}), PJ_ENOTSUP);
    // The refused rates leave nothing to choose from, so asking for a choice now counts as a
    // mistake of the caller.
    EXPECT_EQ(configure_audio_pipeline_sampling_rates(&call.context), PJ_EBUG);
}

}  // namespace
