/// The engine's start, and its mutexes.

#include <ko/engine.h>
#include <ko/system_context.h>
#include <pj/pool.h>

#include <gtest/gtest.h>

#include "state/engine_state.h"

namespace {

TEST(Engine, StartsOnceAndKeepsWhatWasRegisteredBefore)
{
    const auto settings = [](ko_app_settings*, const char*, void*) { return PJ_SUCCESS; };
    ko_call_register_app_settings_callback(settings, nullptr);
    ASSERT_EQ(voip_init(), PJ_SUCCESS);
    const ko_call_ctx* ctx = ko_call_engine().ctx;
    // A second start has to succeed without building a new context, since others may hold the
    // pointer.
    EXPECT_EQ(voip_init(), PJ_SUCCESS);
    EXPECT_EQ(ko_call_engine().ctx, ctx);
    EXPECT_EQ(ko_call_engine().callbacks.app_settings, settings);
    // The engine outlives this test, so the callback is taken back.
    ko_call_register_app_settings_callback(nullptr, nullptr);

    pj_pool_t* pool = nullptr;
    ASSERT_EQ(ko_call_create_pool(&pool, "test", 500, 500), PJ_SUCCESS);
    pj_pool_release(pool);
}

TEST(SystemContext, StreamMutexIsGivenUpCompletelyAndTakenBack)
{
    ASSERT_EQ(voip_init(), PJ_SUCCESS);
    for (int i = 0; i < 3; i++)
        ko_system_context_lock_stream_mutex();
    // One call gives up all three levels and returns their number, which the caller needs to
    // restore the same depth below.
    EXPECT_EQ(ko_system_context_release_stream_mutex(), 3);
    EXPECT_FALSE(ko_system_context_stream_mutex_is_held());
    // Without the mutex there is nothing to give up, and 0 is returned.
    EXPECT_EQ(ko_system_context_release_stream_mutex(), 0);
    // Three unlocks must then free it exactly, which shows that the depth came back.
    ko_system_context_relock_stream_mutex(3);
    for (int i = 0; i < 3; i++)
        ko_system_context_unlock_stream_mutex();
    EXPECT_FALSE(ko_system_context_stream_mutex_is_held());
}

}  // namespace
