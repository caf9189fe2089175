/// What streams ask of their encoders.

#include "encode_session_controller.h"

#include <pj/status.h>
#include <pjmedia/vid_codec_ids.h>
#include <testing/test_pool.h>

#include <gtest/gtest.h>

namespace {

using controller = vid_encode_session_controller;

// Enters codecs at the controller and takes them out again. The defaults stand for a software VP8
// encoder on stream 0, so a test names only what differs.
class EncodeSession : public testing::Test {
protected:
    pj_status_t enter(controller** out, const void* codec, uint32_t fmt_id = PJMEDIA_FORMAT_VP8, int32_t stream_id = 0,
                      pjmedia_dir dir = PJMEDIA_DIR_ENCODING, uint32_t impl = VID_CODEC_IMPL_SW)
    {
        // The 30 is the frame rate and the 2 the key frame interval in seconds; the tests of the
        // interval build on both.
        return pjmedia_vid_encode_session_controller_register(fmt_id, impl, stream_id, dir, codec, 30, 2, out,
                                                              pool.factory());
    }
    // Stream, direction and codec must be those of the entry. Leaving also clears the caller's
    // pointer.
    void leave(controller** session, const void* codec, int32_t stream_id = 0, pjmedia_dir dir = PJMEDIA_DIR_ENCODING)
    {
        EXPECT_EQ(pjmedia_vid_encode_session_controller_deregister(stream_id, dir, codec, session), PJ_SUCCESS);
        EXPECT_EQ(*session, nullptr);
    }

    test_pool pool;
    // Only the addresses matter: they stand for three different codecs.
    const int codecs[3] = {};
};

TEST_F(EncodeSession, BelongsToOneEncoderForEachFormatImplementationAndStream)
{
    controller *first = nullptr, *second = nullptr, *other = nullptr;
    ASSERT_EQ(enter(&first, &codecs[0]), PJ_SUCCESS);
    // The place is taken as long as the first codec is in, even though the second one is a
    // different codec.
    EXPECT_EQ(enter(&second, &codecs[1]), PJ_EEXISTS);
    ASSERT_EQ(enter(&second, &codecs[1], PJMEDIA_FORMAT_VP8, 1), PJ_SUCCESS);
    // Stream 0 can have this encoder beside the first one, because format and implementation
    // differ.
    ASSERT_EQ(enter(&other, &codecs[2], PJMEDIA_FORMAT_H264, 0, PJMEDIA_DIR_ENCODING, VID_CODEC_IMPL_SW2), PJ_SUCCESS);
    EXPECT_NE(first, second);

    // Whoever follows on the same stream finds what was asked of its forerunner.
    pjmedia_vid_encode_session_controller_set_ltrp_request(first, 5, 500, false);
    leave(&first, &codecs[0]);
    // The third codec now holds two sessions on stream 0, so when it leaves, the session pointer
    // has to tell which of them is meant.
    ASSERT_EQ(enter(&first, &codecs[2]), PJ_SUCCESS);
    bool pending = false;
    uint8_t index = 0;
    uint16_t id = 0;
    pjmedia_vid_encode_session_controller_take_ltrp_request(first, &pending, &index, &id);
    EXPECT_TRUE(pending);
    EXPECT_EQ(index, 5);
    EXPECT_EQ(id, 500);

    leave(&first, &codecs[2]);
    leave(&second, &codecs[1], 1);
    leave(&other, &codecs[2]);
}

TEST_F(EncodeSession, HasOneDecoderForBothStreams)
{
    controller *first = nullptr, *second = nullptr;
    ASSERT_EQ(enter(&first, &codecs[0], PJMEDIA_FORMAT_VP8, 0, PJMEDIA_DIR_DECODING), PJ_SUCCESS);
    // For decoders the stream makes no difference: one on stream 0 keeps out another on stream 1,
    // where an encoder would have been let in.
    EXPECT_EQ(enter(&second, &codecs[1], PJMEDIA_FORMAT_VP8, 1, PJMEDIA_DIR_DECODING), PJ_EEXISTS);
    leave(&first, &codecs[0], 0, PJMEDIA_DIR_DECODING);
}

TEST_F(EncodeSession, RefusesWhatItDoesNotKnow)
{
    controller* session = nullptr;
    // In turn: a format that is no codec, an implementation that H.264 can't have here, a stream
    // beyond 0 and 1, and no codec at all.
    EXPECT_EQ(enter(&session, &codecs[0], PJMEDIA_FORMAT_I420), PJ_EINVAL);
    EXPECT_EQ(enter(&session, &codecs[0], PJMEDIA_FORMAT_H264, 0, PJMEDIA_DIR_ENCODING, VID_CODEC_IMPL_PT), PJ_EINVAL);
    EXPECT_EQ(enter(&session, &codecs[0], PJMEDIA_FORMAT_VP8, 2), PJ_EINVAL);
    EXPECT_EQ(enter(&session, nullptr), PJ_EINVAL);
}

// Plays the encoder's part for a single session: need() comes before each picture and encoded()
// after it.
class KeyFrames : public EncodeSession {
protected:
    void SetUp() override { ASSERT_EQ(enter(&session, &codecs[0]), PJ_SUCCESS); }
    void TearDown() override { leave(&session, &codecs[0]); }

    void request(int32_t reason) { pjmedia_vid_encode_session_controller_set_key_frame_request(session, reason); }
    // Also sets `golden`, which tells whether a golden refresh is wanted with the picture.
    vid_key_frame_need need() { return pjmedia_vid_encode_session_controller_need_key_frame(session, &golden); }
    void encoded() { pjmedia_vid_encode_session_controller_frame_encoded(session); }
    /// How many pictures come out until the next key frame is due.
    int pictures_to_next()
    {
        int count = 0;
        // The bound ends the loop when no key frame ever becomes due, so that the test fails
        // instead of hanging.
        while (need() == VID_KEY_FRAME_NOT_NEEDED && count < 1000) {
            encoded();
            count++;
        }
        return count;
    }

    controller* session = nullptr;
    bool golden = false;
};

TEST_F(KeyFrames, ComeOnRequest)
{
    EXPECT_EQ(need(), VID_KEY_FRAME_NOT_NEEDED);
    request(1);
    EXPECT_EQ(need(), VID_KEY_FRAME_OR_LTRP_NEEDED);
    // Reason 0 insists on a key frame, while 1 would be content with a long-term reference. The
    // weaker one comes last here and must not replace the stronger.
    request(0);
    request(1);
    EXPECT_EQ(need(), VID_KEY_FRAME_NEEDED) << "the stronger request holds";
    EXPECT_EQ(need(), VID_KEY_FRAME_NEEDED) << "until a picture came out";
    encoded();
    EXPECT_EQ(need(), VID_KEY_FRAME_NOT_NEEDED);
}

TEST_F(KeyFrames, AreStillDueWhenTheRequestCameWhileAPictureWasEncoded)
{
    EXPECT_EQ(need(), VID_KEY_FRAME_NOT_NEEDED);
    // The request comes after the encoder asked and before its picture is done. encoded() may only
    // settle what need() had already told, or this request would be lost.
    request(0);
    pjmedia_vid_encode_session_controller_request_golden_refresh(session);
    encoded();
    EXPECT_EQ(need(), VID_KEY_FRAME_NEEDED);
    EXPECT_TRUE(golden);
    encoded();
    EXPECT_EQ(need(), VID_KEY_FRAME_NOT_NEEDED);
    EXPECT_FALSE(golden);
}

TEST_F(KeyFrames, ComeInTheirInterval)
{
    // 30 pictures per second for 2 seconds make 60. After that the key frame itself counts as the
    // first of its interval, which leaves 59.
    EXPECT_EQ(pictures_to_next(), 60);
    encoded();  // the key frame
    EXPECT_EQ(pictures_to_next(), 59);

    // An interval in seconds follows the frame rate, one in pictures doesn't.
    ASSERT_EQ(pjmedia_vid_encode_session_controller_update_fps(session, 15), PJ_SUCCESS);
    // 15 pictures per second for 2 seconds make 30, less the key frame. Below, the negative
    // interval of -40 means 40 pictures, so 39 follow the key frame.
    encoded();
    EXPECT_EQ(pictures_to_next(), 29);
    ASSERT_EQ(pjmedia_vid_encode_session_controller_update_key_frame_interval(session, -40), PJ_SUCCESS);
    ASSERT_EQ(pjmedia_vid_encode_session_controller_update_fps(session, 20), PJ_SUCCESS);
    encoded();
    EXPECT_EQ(pictures_to_next(), 39);
    EXPECT_EQ(pjmedia_vid_encode_session_controller_update_fps(session, 0), PJ_EINVAL);
}

TEST_F(KeyFrames, AndReferencesAreAskedForOnce)
{
    bool pending = false;
    uint8_t index = 0;
    uint16_t id = 0;
    // The last argument asks for a mark as well as for a reference. Taking the mark leaves the
    // request, but taking the request clears both, so the order of the two calls matters.
    pjmedia_vid_encode_session_controller_set_ltrp_request(session, 3, 300, true);
    pjmedia_vid_encode_session_controller_take_ltrp_mark(session, &pending, &index, &id);
    EXPECT_TRUE(pending);
    pjmedia_vid_encode_session_controller_take_ltrp_request(session, &pending, &index, &id);
    EXPECT_TRUE(pending) << "the mark alone was taken";
    pjmedia_vid_encode_session_controller_take_ltrp_request(session, &pending, &index, &id);
    EXPECT_FALSE(pending);
    pjmedia_vid_encode_session_controller_set_ltrp_request(session, 3, 300, true);
    pjmedia_vid_encode_session_controller_take_ltrp_request(session, &pending, &index, &id);
    pjmedia_vid_encode_session_controller_take_ltrp_mark(session, &pending, &index, &id);
    EXPECT_FALSE(pending) << "the request took the mark along";
}

TEST(QualityScore, RisesWithFinerQuantisersAndLargerPictures)
{
    // Only the quantiser and the size vary, so the scores can be compared with each other.
    const auto score = [](int32_t qp, uint32_t width, uint32_t height) {
        return vid_encode_quality_score(qp, 51, 12, 1231879, 10666, width, height, 0);
    };
    // 1280 x 963 are 1'232'640 pixels, just more than the 1231879 passed above, and the quantiser
    // is the 12 passed there: this gives the full score.
    EXPECT_FLOAT_EQ(score(12, 1280, 963), 100);
    EXPECT_NEAR(score(30, 640, 360), 60.1, 0.1);
    EXPECT_GT(score(25, 640, 360), score(30, 640, 360));
    EXPECT_GT(score(30, 1280, 720), score(30, 640, 360));
    EXPECT_FLOAT_EQ(score(51, 16, 16), 0);
    // A picture without pixels scores 0 rather than failing.
    EXPECT_FLOAT_EQ(score(30, 0, 0), 0);
}

}  // namespace
