/// Sampling rates, the beginning of media, and the preview.

#include "state/call_media.h"

#include <memory>

#include <pjmedia/conference.h>
#include <pjmedia/port.h>

#include "engine_fixture.h"
#include "state/group_call.h"
#include "state/screen_share.h"
#include "state/tone_playback.h"

namespace {

class CallMedia : public engine_fixture {};

TEST_F(CallMedia, ACallBecomesActiveOnce)
{
    mark_call_active(ctx());
    EXPECT_EQ(ctx()->state, kCallStateNone);

    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    clear();
    mark_call_active(ctx());
    mark_call_active(ctx());
    EXPECT_EQ(told_states(), std::vector<int32_t>{kCallStateCallActive});
}

TEST_F(CallMedia, OnlyVideoCallsHaveAPreview)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    const ko_stream_mutex_guard lock;
    EXPECT_EQ(call_setup_video_preview(ctx(), nullptr, "A"), KO_ECALL_VIDEO_NOT_ENABLED);
}

/// Whoever has no camera can still be missed, and make calls.
TEST_F(CallMedia, APreviewThatFailsIsNoFailureOfTheCall)
{
    ASSERT_EQ(start_call("A", {PEER}, true), PJ_SUCCESS);
    const ko_stream_mutex_guard lock;
    const ko_call_result before = ctx()->outcome.result;
    ko_call_send_event(ctx(), KO_EVENT_VIDEO_PREVIEW_FAILED, nullptr);
    EXPECT_EQ(ctx()->outcome.result, before);
    EXPECT_EQ(ctx()->outcome.setup_error, KO_SETUP_ERROR_NONE);
}

TEST_F(CallMedia, VideoCallsShowTheCamera)
{
    ASSERT_EQ(start_call("A", {PEER}, true), PJ_SUCCESS);
    EXPECT_EQ(ko_call_setup_video_preview(nullptr), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_VIDEO_PREVIEW_READY), 1);
}

TEST_F(CallMedia, ASharedScreenIsToldOnce)
{
    ASSERT_EQ(start_call("A", {PEER}, true), PJ_SUCCESS);
    const ko_stream_mutex_guard lock;
    ko_call_participant* peer = call_get_peer_participant(ctx());
    ASSERT_TRUE(peer);
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(start_peer_screen_share_and_notify(ctx(), peer, 2, 0), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_SCREEN_SHARE), 1);
    EXPECT_TRUE(peer->info.is_sharing_screen);
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(stop_peer_screen_share_and_notify(ctx(), peer, 0), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_SCREEN_SHARE), 2);
    EXPECT_NE(stop_self_screen_share_and_notify(ctx(), 0, false), PJ_SUCCESS) << "nothing is shared";
}

/// Tones of five numbers each; a text that can't be read is refused, and nothing is heard.
TEST_F(CallMedia, TonesAreDescribedInTheParameters)
{
    const auto repeated = [](int count) {
        std::string text;
        for (int i = 0; i < count; i++)
            text += "400,";
        return text;
    };
    const struct {
        std::string text;
        pj_status_t status;
    } cases[] = {
        {"480, 0, 200, 200, 0", PJ_SUCCESS}, {"tone: 480/0/200/200/0", PJ_SUCCESS},
        {repeated(160), PJ_SUCCESS},         {repeated(161), PJ_EINVAL},
        {"480, 0, 200", PJ_EINVAL},          {"", PJ_EINVAL},
        {"no numbers", PJ_EINVAL},           {"99999, 0, 200, 200, 0", PJ_EINVAL},
    };
    const ko_stream_mutex_guard lock;
    for (const auto& c : cases) {
        test_pool pool;
        const auto params = std::make_unique<ko_voip_params>();
        set_text(params->media.connecting_tone_desc, c.text);
        pjmedia_conf* bridge = nullptr;
        ASSERT_EQ(pjmedia_conf_create(pool, 2, 16000, 1, 320, 16, PJMEDIA_CONF_NO_DEVICE, {.max_streams = 1}, &bridge),
                  PJ_SUCCESS);
        tone_playback_manager* tones = nullptr;
        ASSERT_EQ(tone_playback_manager_create(
                      pool, {.bridge = bridge, .params = params.get(), .clock_rate = 16000, .samples_per_frame = 320},
                      &tones),
                  PJ_SUCCESS);
        EXPECT_EQ(tone_playback_manager_start_tone(tones, kToneTypeOfferSent), c.status) << c.text;

        int16_t samples[320];
        pjmedia_frame heard;
        heard.buf = samples;
        heard.capacity = sizeof samples;
        EXPECT_EQ(pjmedia_port_get_frame(pjmedia_conf_get_master_port(bridge), &heard), PJ_SUCCESS);
        EXPECT_EQ(heard.type == PJMEDIA_FRAME_AUDIO, c.status == PJ_SUCCESS) << c.text;
        tone_playback_manager_destroy_ringback_port(tones);
        pjmedia_conf_destroy(bridge);
    }
}

}  // namespace
