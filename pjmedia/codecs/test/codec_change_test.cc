/// A stream changes its codec while it runs.

#include <gtest/gtest.h>
#include <pj/status.h>
#include <pjmedia/event.h>

#include "testing/test_pool.h"
#include "video_codec.h"

namespace {

/// A stream between two hybrid codecs whose sender changes codec and size as it goes.
TEST(hybrid_codec, every_picture_arrives_while_the_sender_changes_it)
{
    test_pool pool;
    // With no place given for the result, the manager serves as the common one of the process,
    // which is also what destroying nullptr refers to. The inner block ends the codecs before
    // their events lose it.
    pjmedia_event_mgr_create(pool, 0, nullptr);
    {
        video_encoder encoder(PJMEDIA_FORMAT_H264, codec_kind::HYBRID);
        video_decoder decoder(PJMEDIA_FORMAT_H264, codec_kind::HYBRID);
        ASSERT_EQ(encoder.open(), PJ_SUCCESS);
        ASSERT_EQ(decoder.open(), PJ_SUCCESS);

        // Each row differs from the one before in the codec, the size or both, so that either kind
        // of change is tried alone and together with the other.
        const struct {
            uint32_t format_id, width, height;
        } changes[] = {
            {PJMEDIA_FORMAT_H264, 640, 360}, {PJMEDIA_FORMAT_H264, 360, 640},  {PJMEDIA_FORMAT_VP8, 360, 640},
            {PJMEDIA_FORMAT_VP8, 1280, 720}, {PJMEDIA_FORMAT_H264, 1280, 720}, {PJMEDIA_FORMAT_H264, 320, 240},
            {PJMEDIA_FORMAT_VP8, 640, 480},
        };
        int number = 0;
        for (const auto& [format_id, width, height] : changes) {
            SCOPED_TRACE(testing::Message() << pjmedia_fourcc_text(format_id).text << " " << width << "x" << height);
            encoder.param.enc_fmt.id = format_id;
            encoder.param.enc_fmt.vid.width = width;
            encoder.param.enc_fmt.vid.height = height;
            encoder.param.enc_fmt.vid.avg_bps = 600'000;
            // The bit rate is set anew in each round, but a change that modify() finds not worth
            // making is no failure here.
            const pj_status_t status = encoder.modify();
            ASSERT_TRUE(status == PJ_SUCCESS || status == PJ_EIGNORED) << status;

            // The number runs on over all 70 pictures, so the film doesn't start again after a
            // change.
            for (int i = 0; i < 10; i++, number++) {
                const i420_picture original = moving_picture(width, height, number);
                coded_picture coded = encoder.encode(original);
                ASSERT_EQ(encoder.status, PJ_SUCCESS);
                // Exactly the first picture of each round is a key picture: a change must bring
                // one, and nothing else may.
                EXPECT_EQ((coded[0].frame.bit_info & PJMEDIA_VIDEO_FRAME_KEY) != 0, i == 0);
                decoder.read(format_id, coded);
                const i420_picture shown = decoder.decode(coded);
                ASSERT_EQ(decoder.status, PJ_SUCCESS);
                // Equal times show that the decoder gives the picture it was just handed, not an
                // earlier one.
                EXPECT_EQ(decoder.picture.timestamp.u64, coded[0].frame.timestamp.u64);
                EXPECT_GT(picture_psnr(shown, original, width, height), 28);
            }
        }
    }
    pjmedia_event_mgr_destroy(nullptr);
}

/// Those of the encoder go when it is closed.
TEST(hybrid_codec, settings_that_come_back_keep_their_own_texts)
{
    test_pool pool;
    pjmedia_event_mgr_create(pool, 0, nullptr);
    {
        const char* const options = "-dprofile 0 66";
        video_encoder encoder(PJMEDIA_FORMAT_H264, codec_kind::HYBRID);
        encoder.param.encoder_param.openh264.openh264_param_configs = options;
        ASSERT_EQ(encoder.open(), PJ_SUCCESS);
        encoder.param.enc_fmt.vid.avg_bps = 600'000;
        ASSERT_EQ(encoder.modify(), PJ_SUCCESS);
        // Two pointers are compared here, not two texts. After modify() the parameters must still
        // point to the caller's text and not to a copy that belongs to the encoder.
        EXPECT_EQ(encoder.param.encoder_param.openh264.openh264_param_configs, options);
    }
    pjmedia_event_mgr_destroy(nullptr);
}

}  // namespace
