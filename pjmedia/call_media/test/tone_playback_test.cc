/// The tones of a call.

#include <string>

#include <gtest/gtest.h>

#include <ko/voip_params.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/conference.h>
#include <pjmedia/port.h>
#include <pjmedia/tone_playback.h>
#include <testing/simulated_call/simulated_call.h>

namespace {

/// Tones of five numbers each; a text that can't be read is refused, and nothing is heard.
TEST(TonesOfACall, AreDescribedInTheParameters)
{
    // The trailing comma is meant to be there: 160 numbers are 32 whole tones and are accepted
    // with it, while 161 leave one number over.
    const auto repeated = [](int count) {
        std::string text;
        for (int i = 0; i < count; i++)
            text += "400,";
        return text;
    };
    // Words ahead of the numbers and other separators don't matter. Three numbers are too few for
    // a tone, and 99999 is refused although its text has the right count.
    const struct {
        std::string text;
        pj_status_t status;
    } cases[] = {
        {"480, 0, 200, 200, 0", PJ_SUCCESS}, {"tone: 480/0/200/200/0", PJ_SUCCESS},
        {repeated(160), PJ_SUCCESS},         {repeated(161), PJ_EINVAL},
        {"480, 0, 200", PJ_EINVAL},          {"", PJ_EINVAL},
        {"no numbers", PJ_EINVAL},           {"99999, 0, 200, 200, 0", PJ_EINVAL},
    };
    for (const auto& c : cases) {
        simulated_call call;
        const ko_stream_mutex_guard lock;
        pj_strncpy_status(call.params->media.connecting_tone_desc, sizeof call.params->media.connecting_tone_desc,
                          c.text.c_str());
        // These must agree with the bridge created below, which has frames of 320 samples at 16000
        // a second.
        call.media.sound_rates.conf_clock_rate = 16000;
        call.media.sound_rates.conf_samples_per_frame = 320;
        // Being a reference, this puts the new bridge straight into the call, where it must be
        // before the tone manager is created.
        pjmedia_conf*& bridge = call.media.conf_bridge;
        // Without a device nobody pulls sound from the bridge by itself, so the test does it
        // through the master port.
        ASSERT_EQ(
            pjmedia_conf_create(call.pool, 2, 16000, 1, 320, 16, PJMEDIA_CONF_NO_DEVICE, {.max_streams = 1}, &bridge),
            PJ_SUCCESS);
        ASSERT_EQ(ko_system_context_create_tone_playback_manager(&call.context), PJ_SUCCESS);
        EXPECT_EQ(tone_playback_manager_start_tone(call.media.tones, kToneTypeOfferSent), c.status) << c.text;

        // One frame of the bridge, 20 ms.
        int16_t samples[320];
        pjmedia_frame heard;
        heard.buf = samples;
        heard.capacity = sizeof samples;
        // Pulling a frame succeeds with or without a tone; it is the type of the frame that tells
        // whether anything is heard.
        EXPECT_EQ(pjmedia_port_get_frame(pjmedia_conf_get_master_port(bridge), &heard), PJ_SUCCESS);
        EXPECT_EQ(heard.type == PJMEDIA_FRAME_AUDIO, c.status == PJ_SUCCESS) << c.text;
        // The tone's port goes before the bridge that plays it.
        tone_playback_manager_destroy_ringback_port(call.media.tones);
        pjmedia_conf_destroy(bridge);
    }
}

}  // namespace
