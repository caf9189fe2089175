/// The beginning of media, shared screens, and the preview.

#include "state/call_media.h"

#include "engine_fixture.h"
#include "state/group_call.h"
#include "state/screen_share.h"

namespace {

class CallMedia : public engine_fixture {};

TEST_F(CallMedia, ACallBecomesActiveOnce)
{
    // Without a call this must do nothing, least of all set a state.
    mark_call_active(ctx());
    EXPECT_EQ(ctx()->state, kCallStateNone);

    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    clear();
    mark_call_active(ctx());
    // The second time the call is active already, so no further event follows.
    mark_call_active(ctx());
    EXPECT_EQ(told_states(), std::vector<int32_t>{kCallStateCallActive});
}

TEST_F(CallMedia, OnlyVideoCallsHaveAPreview)
{
    // A call is started without video unless the third argument says otherwise.
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    const ko_stream_mutex_guard lock;
    EXPECT_EQ(call_setup_video_preview(ctx(), nullptr, "A"), KO_ECALL_VIDEO_NOT_ENABLED);
}

/// Whoever has no camera can still be missed, and make calls.
TEST_F(CallMedia, APreviewThatFailsIsNoFailureOfTheCall)
{
    ASSERT_EQ(start_call("A", {PEER}, true), PJ_SUCCESS);
    const ko_stream_mutex_guard lock;
    // Taken after the start, so that the comparison shows only what the event does.
    const ko_call_result before = ctx()->outcome.result;
    // The event is sent by hand, as sending it is what could mark the call as failed.
    ko_call_send_event<KO_EVENT_VIDEO_PREVIEW_FAILED>(ctx());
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
    // Repeating the start is no error, but only the first one changes something and is told.
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(start_peer_screen_share_and_notify(ctx(), peer, 2, 0), PJ_SUCCESS);
    EXPECT_EQ(count_events(KO_EVENT_SCREEN_SHARE), 1);
    EXPECT_TRUE(peer->info.is_sharing_screen);
    for (int i = 0; i < 2; i++)
        EXPECT_EQ(stop_peer_screen_share_and_notify(ctx(), peer, 0), PJ_SUCCESS);
    // One event for the start and one for the stop, as the count goes on from above.
    EXPECT_EQ(count_events(KO_EVENT_SCREEN_SHARE), 2);
    // The own side never shared anything, and unlike a repeated stop for the peer this is an
    // error.
    EXPECT_NE(stop_self_screen_share_and_notify(ctx(), 0, false), PJ_SUCCESS) << "nothing is shared";
}

}  // namespace
