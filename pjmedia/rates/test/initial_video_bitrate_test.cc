/// What video begins with.

#include <gtest/gtest.h>
#include <ko/voip_params.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/participant_bwe.h>

#include "testing/simulated_call/simulated_call.h"

namespace {

// Checks the bitrate video starts with in each direction, first without a fast ramp controller and
// then with one whose settings change between calls, and that asking for this bitrate can itself
// stop the ramp.
TEST(InitialVideoBitrate, LittleEndsTheFastRamp)
{
    simulated_call call;
    EXPECT_EQ(ko_get_fast_ramp_initial_bitrate(&call.context, 0), 128'000);

    ko_fast_ramp_params& ramp = call.params->media.vid_rc.strm_param.fr;
    ramp.enable_fast_ramp_feature = true;
    ramp.fr_use_init_bitrate_for_in_ramp = false;
    ASSERT_EQ(fast_ramp_controller_create(call.pool, &ramp, &call.media.fast_ramp), PJ_SUCCESS);
    const auto is_stopped = [&](uint32_t dir) { return fast_ramp_controller_is_stopped(call.media.fast_ramp, dir); };

    EXPECT_EQ(ko_get_fast_ramp_initial_bitrate(&call.context, 1), 778'000);
    ramp.fr_min_init_bitrate_bps = 128'000;
    EXPECT_EQ(ko_get_fast_ramp_initial_bitrate(&call.context, 0), 128'000);
    EXPECT_FALSE(is_stopped(FAST_RAMP_OUTGOING));
    // 128,000 was equal to the minimum before and is one below it now. The returned bitrate stays
    // the same, but the call stops the outgoing ramp as a side effect.
    ramp.fr_min_init_bitrate_bps = 128'001;
    EXPECT_EQ(ko_get_fast_ramp_initial_bitrate(&call.context, 0), 128'000);
    EXPECT_TRUE(is_stopped(FAST_RAMP_OUTGOING));
    EXPECT_FALSE(is_stopped(FAST_RAMP_INCOMING));

    call.info.peer_platform = 7;
    EXPECT_EQ(ko_get_fast_ramp_initial_bitrate(&call.context, 0), 512'000);
    fast_ramp_controller_destroy(call.media.fast_ramp);
}

}  // namespace
