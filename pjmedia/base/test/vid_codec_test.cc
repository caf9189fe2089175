/// The manager of video codecs.

#include <pjmedia/vid_codec.h>

#include <pj/pool.h>
#include <testing/stand_in_video_codecs.h>
#include <testing/test_pool.h>

#include <gmock/gmock.h>

#include "testing/process_pool.h"

namespace {

constexpr pjmedia_dir ENCODING = PJMEDIA_DIR_ENCODING;
constexpr pjmedia_dir DECODING = PJMEDIA_DIR_DECODING;

// Gives each test a manager of its own with four codecs from two factories: one H264 encoder, and
// decoders for H264 in software, H264 in hardware and VP8. The tests depend on that number and on
// which formats are absent, so a codec added here changes what they expect.
class VideoCodecManager : public testing::Test {
protected:
    // The process-wide manager is made once, unless another suite already did so. It takes its
    // memory from the process pool because it outlives the pool of a single test.
    static void SetUpTestSuite()
    {
        if (!pjmedia_vid_codec_mgr_instance())
            pjmedia_vid_codec_mgr_create(process_pool(), nullptr);
    }
    VideoCodecManager()
    {
        // The members are initialized before this body runs, so the factories are complete when
        // they are registered.
        EXPECT_EQ(pjmedia_vid_codec_mgr_create(pool_, &mgr_), PJ_SUCCESS);
        for (stand_in_codecs* codecs : {&encoder_, &decoders_})
            EXPECT_EQ(pjmedia_vid_codec_mgr_register_factory(mgr_, codecs), PJ_SUCCESS);
    }

    // Declared first, hence destroyed last: the manager's memory is still there while the
    // factories go.
    test_pool pool_;
    pjmedia_vid_codec_mgr* mgr_ = nullptr;
    stand_in_codecs encoder_{{stand_in_info(PJMEDIA_FORMAT_H264, ENCODING, VID_CODEC_IMPL_SW2, "OpenH264")}};
    stand_in_codecs decoders_{{stand_in_info(PJMEDIA_FORMAT_H264, DECODING, VID_CODEC_IMPL_SW, "OpenH264 Decoder"),
                               stand_in_info(PJMEDIA_FORMAT_H264, DECODING, VID_CODEC_IMPL_HW, "Hardware"),
                               stand_in_info(PJMEDIA_FORMAT_VP8, DECODING, VID_CODEC_IMPL_SW, "VP8")}};
};

TEST_F(VideoCodecManager, FindsTheBestImplementation)
{
    // Payload type and direction must match, or there is no codec. The bits and the preferred text
    // are only wishes: the bits go first, so software with "hard" still finds the software
    // decoder, and a wish that nothing fulfils is ignored, as for the encoder asked for as
    // hardware. Without wishes the hardware decoder wins over the software one, although it was
    // registered after it.
    const struct {
        uint32_t pt;
        pjmedia_dir dir;
        uint32_t codec_bits;
        const char* preferred;
        const char* found;  ///< description; none: there is no such codec
    } cases[] = {
        {97, DECODING, 0, "", "Hardware"},
        {97, DECODING, 0, "openh264", "OpenH264 Decoder"},
        {97, DECODING, VID_CODEC_IMPL_SW, "", "OpenH264 Decoder"},
        {97, DECODING, VID_CODEC_IMPL_SW, "hard", "OpenH264 Decoder"},
        {97, DECODING, VID_CODEC_IMPL_PT, "", "Hardware"},
        {97, ENCODING, VID_CODEC_IMPL_SW2, "", "OpenH264"},
        {97, ENCODING, VID_CODEC_IMPL_HW, "x", "OpenH264"},
        {102, DECODING, 0, "openh264", "VP8"},
        {102, ENCODING, 0, "", nullptr},
        {96, DECODING, 0, "", nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.pt << " " << c.dir << " " << c.codec_bits << " " << c.preferred);
        pjmedia_vid_codec_info info;
        const pj_status_t status =
            pjmedia_vid_codec_mgr_get_codec_info_by_pt(mgr_, c.pt, c.dir, c.codec_bits, c.preferred, &info);
        EXPECT_EQ(status, c.found ? PJ_SUCCESS : PJMEDIA_CODEC_EUNSUP);
        // Without a codec there is no format in info with which to repeat the search.
        if (!c.found)
            continue;
        EXPECT_EQ(pj_str_view(info.encoding_desc), c.found);

        // The search by format, given the same wishes, must end at the same implementation. The
        // bits tell the two H264 decoders apart.
        pjmedia_vid_codec_info by_format;
        EXPECT_EQ(
            pjmedia_vid_codec_mgr_get_codec_info2(mgr_, info.fmt_id, c.dir, c.codec_bits, c.preferred, &by_format),
            PJ_SUCCESS);
        EXPECT_EQ(by_format.codec_bits, info.codec_bits);
    }
}

TEST_F(VideoCodecManager, TellsWhichImplementationsThereAre)
{
    uint32_t mask = 0;
    EXPECT_EQ(pjmedia_vid_codec_mgr_get_codec_mask2(mgr_, PJMEDIA_FORMAT_H264, DECODING, &mask), PJ_SUCCESS);
    // The bits of the software and the hardware decoder together.
    EXPECT_EQ(mask, 3U);
    EXPECT_EQ(pjmedia_vid_codec_mgr_get_codec_mask2(mgr_, PJMEDIA_FORMAT_H264, ENCODING, &mask), PJ_SUCCESS);
    EXPECT_EQ(mask, 8U);
    // A format without codecs is no error. The mask still holds 8 from the call before, so the 0
    // shows that it is overwritten and not added to.
    EXPECT_EQ(pjmedia_vid_codec_mgr_get_codec_mask2(mgr_, PJMEDIA_FORMAT_VP9, DECODING, &mask), PJ_SUCCESS);
    EXPECT_EQ(mask, 0U);
}

TEST_F(VideoCodecManager, TakesAllCodecsOfAFactoryOrNone)
{
    // Four codecs are registered already, so these make one more than the manager can hold: MAX -
    // 3 + 4 = MAX + 1. All but one of them would fit, which is why the empty mask below proves
    // that none was kept.
    const std::vector many(PJMEDIA_VID_CODEC_MGR_MAX_CODECS - 3, stand_in_info(PJMEDIA_FORMAT_VP8, ENCODING));
    stand_in_codecs too_many(many);
    EXPECT_EQ(pjmedia_vid_codec_mgr_register_factory(mgr_, &too_many), PJ_ETOOMANY);
    uint32_t mask = 0;
    pjmedia_vid_codec_mgr_get_codec_mask2(mgr_, PJMEDIA_FORMAT_VP8, ENCODING, &mask);
    EXPECT_EQ(mask, 0U);
}

TEST_F(VideoCodecManager, MakesCodecsWithTheirDefaultSettings)
{
    pjmedia_vid_codec_info info;
    ASSERT_EQ(pjmedia_vid_codec_mgr_get_codec_info2(mgr_, PJMEDIA_FORMAT_VP8, DECODING, 0, "", &info), PJ_SUCCESS);
    char id[PJMEDIA_VID_CODEC_ID_SIZE];
    // The id is the encoding name and the payload type.
    EXPECT_STREQ(pjmedia_vid_codec_info_to_id(&info, id, sizeof id), "VP8/102");

    pjmedia_vid_codec* codec = nullptr;
    ASSERT_EQ(pjmedia_vid_codec_mgr_alloc_codec(mgr_, &info, &codec), PJ_SUCCESS);
    // The manager hands out the object of the factory that made it, and giving it back must reach
    // the same factory, whose count then returns to 0.
    EXPECT_EQ(codec, decoders_.find(PJMEDIA_FORMAT_VP8));
    EXPECT_EQ(pjmedia_vid_codec_mgr_dealloc_codec(mgr_, codec), PJ_SUCCESS);
    EXPECT_EQ(decoders_.count(), 0U);

    pjmedia_vid_codec_param param;
    EXPECT_EQ(pjmedia_vid_codec_mgr_get_default_param(mgr_, &info, &param), PJ_SUCCESS);
    EXPECT_EQ(param.codec_fmt_id, PJMEDIA_FORMAT_VP8);
    // Neither factory has VP9. The manager goes by what info says at the time of the call, so the
    // changed copy is refused both for a codec and for default settings.
    info.fmt_id = PJMEDIA_FORMAT_VP9;
    EXPECT_EQ(pjmedia_vid_codec_mgr_alloc_codec(mgr_, &info, &codec), PJMEDIA_CODEC_EUNSUP);
    EXPECT_EQ(pjmedia_vid_codec_mgr_get_default_param(mgr_, &info, &param), PJMEDIA_CODEC_EUNSUP);
}

TEST(VideoCodecParam, ClonesOwnTheirTexts)
{
    const test_pool pool;
    std::string name = "profile", value = "main", configuration = "-numtl 2";
    pjmedia_vid_codec_param param;
    param.enc_fmtp.cnt = 1;
    param.enc_fmtp.param[0] = {pj_str_of(name), pj_str_of(value)};
    // Borrowed from the local string, which has to live until the clone is made.
    param.encoder_param.openh264.openh264_param_configs = configuration.c_str();
    const pjmedia_vid_codec_param* clone = pjmedia_vid_codec_param_clone(pool, &param);
    // Overwrites the texts in place at their old length, so the strings keep their buffers. A
    // clone that only pointed to them would now read question marks.
    for (std::string* text : {&name, &value, &configuration})
        text->assign(text->size(), '?');

    EXPECT_EQ(pj_str_view(clone->enc_fmtp.param[0].name), "profile");
    EXPECT_EQ(pj_str_view(clone->enc_fmtp.param[0].val), "main");
    EXPECT_STREQ(clone->encoder_param.openh264.openh264_param_configs, "-numtl 2");
}

TEST(VideoCodecParam, IsCopiedInParts)
{
    // The values set here must differ from the defaults: the checks for what is not copied compare
    // against them.
    pjmedia_vid_codec_param source;
    source.dir = ENCODING;
    source.enc_fmt.id = PJMEDIA_FORMAT_VP8;
    source.dec_fmt.id = PJMEDIA_FORMAT_I420;
    source.encoder_param.vpx_cpu = -3;
    source.decoder_param.max_ltr_validity_ms = 77;
    source.common_param.enable_ltr_pool = true;
    source.common_param.enable_all_ltrp = true;

    pjmedia_vid_codec_param encoder;
    // Takes the encoder's format and settings and the common ones. The direction is not taken
    // over, and the decoder's half keeps its defaults.
    pjmedia_vid_codec_param_copy(&encoder, &source);
    EXPECT_EQ(encoder.dir, PJMEDIA_DIR_NONE);
    EXPECT_EQ(encoder.enc_fmt.id, PJMEDIA_FORMAT_VP8);
    EXPECT_EQ(encoder.encoder_param.vpx_cpu, -3);
    EXPECT_TRUE(encoder.common_param.enable_ltr_pool);
    EXPECT_NE(encoder.dec_fmt.id, PJMEDIA_FORMAT_I420);
    EXPECT_NE(encoder.decoder_param.max_ltr_validity_ms, 77U);

    pjmedia_vid_codec_param settings;
    // Takes the settings of both halves but no format. Of the common ones it leaves out
    // enable_ltr_pool, which can't change while a codec is open.
    pjmedia_vid_codec_param_copy_settings(&settings, &source);
    EXPECT_NE(settings.enc_fmt.id, PJMEDIA_FORMAT_VP8);
    EXPECT_EQ(settings.encoder_param.vpx_cpu, -3);
    EXPECT_EQ(settings.decoder_param.max_ltr_validity_ms, 77U);
    EXPECT_TRUE(settings.common_param.enable_all_ltrp);
    EXPECT_FALSE(settings.common_param.enable_ltr_pool) << "holds from open to close";
}

}  // namespace
