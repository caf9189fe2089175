/// The managers that calls need.

#include <pj/status.h>
#include <pjmedia/converter.h>
#include <pjmedia/errors.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/vid_codec.h>
#include <testing/test_pool.h>

#include <gtest/gtest.h>

namespace {

TEST(VideoCodecs, AreThereFromTheFirstCallThatNeedsThem)
{
    static test_pool pool;  // all of this stays for the life of the process
    // No endpoint exists yet, so this has to stay ahead of setup_media_endpt(). The failure must
    // not keep the next attempt from succeeding.
    EXPECT_NE(init_video_codecs(), PJ_SUCCESS) << "without an endpoint";
    ASSERT_EQ(setup_media_endpt(pool.factory()), PJ_SUCCESS);
    ASSERT_EQ(init_video_codecs(), PJ_SUCCESS);
    // A second set of managers with pools of their own would raise this number.
    const size_t used = static_cast<pj_caching_pool*>(pool.factory())->used_size;
    ASSERT_EQ(init_video_codecs(), PJ_SUCCESS);
    EXPECT_EQ(static_cast<pj_caching_pool*>(pool.factory())->used_size, used) << "made once";

    // A null manager means the default one in these calls, so they succeed only if the
    // initialisation above has set it up.
    EXPECT_NE(pjmedia_get_video_format_info(nullptr, PJMEDIA_FORMAT_I420), nullptr);
    EXPECT_NE(pjmedia_converter_mgr_instance(), nullptr);
    pjmedia_vid_codec_info hybrid;
    hybrid.fmt_id = PJMEDIA_FORMAT_HYBRID;
    hybrid.dir = PJMEDIA_DIR_ENCODING;
    pjmedia_vid_codec* codec = nullptr;
    ASSERT_EQ(pjmedia_vid_codec_mgr_alloc_codec(nullptr, &hybrid, &codec), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_vid_codec_mgr_dealloc_codec(nullptr, codec), PJ_SUCCESS);
    ko_global_media_context_destroy_endpt();
}

}  // namespace
