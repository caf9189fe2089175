/// The quick rise of the bitrate.

#include <pjmedia/fast_ramp.h>

#include <gtest/gtest.h>
#include <pj/status.h>
#include <pj/sync.h>

#include "testing/test_pool.h"

TEST(FastRamp, NewParametersUndoASwitchOfTheMode)
{
    test_pool pool;
    ko_fast_ramp_controller controller;
    ASSERT_EQ(pj_mutex_create_simple(pool, "fast_ramp", &controller.mutex), PJ_SUCCESS);

    controller.ramp_up_mode = 0;
    ko_fast_ramp_params params;
    params.fr_sbwe_mode_after_stop = 1;
    params.fr_pl_total_thr = 7;
    EXPECT_EQ(fast_ramp_controller_update_params(&controller, &params), PJ_SUCCESS);
    EXPECT_EQ(controller.ramp_up_mode, 1);
    EXPECT_EQ(controller.params.fr_pl_total_thr, 7u);
    EXPECT_EQ(fast_ramp_controller_update_params(&controller, nullptr), PJ_EINVAL);
    pj_mutex_destroy(controller.mutex);
}
