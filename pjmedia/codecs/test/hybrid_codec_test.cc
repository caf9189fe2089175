/// One codec in front of several.

#include "hybrid/implementations.h"

#include <atomic>
#include <vector>

#include <pjmedia/errors.h>
#include <pjmedia/event.h>
#include <testing/stand_in_video_codecs.h>
#include <testing/test_pool.h>

#include <gmock/gmock.h>

#include "testing/process_pool.h"

namespace {

using testing::ElementsAre;

constexpr pjmedia_dir ENCODING = PJMEDIA_DIR_ENCODING;
constexpr pjmedia_dir DECODING = PJMEDIA_DIR_DECODING;
constexpr uint32_t H264 = PJMEDIA_FORMAT_H264;
constexpr uint32_t VP8 = PJMEDIA_FORMAT_VP8;

/// Sizes of the pictures that a codec announced, in order.
struct format_listener {
    // Keeps no event, just the number of format changes. They can arrive on the event manager's
    // thread, hence the atomic counter and the wake-up after each step.
    static pj_status_t on_event(const pjmedia_event* event, void* user_data)
    {
        auto* self = static_cast<format_listener*>(user_data);
        if (event->type == PJMEDIA_EVENT_FMT_CHANGED) {
            self->count++;
            self->count.notify_all();
        }
        return PJ_SUCCESS;
    }
    void wait_for(int wanted)
    {
        // wait() returns once the count differs from now, which may still be too few, so the loop
        // looks again. It returns at once if enough events came earlier, and blocks if they don't
        // come. More events than wanted go unnoticed.
        for (int now = count; now < wanted; now = count)
            count.wait(now);
    }
    std::atomic<int> count{0};
};

class HybridCodec : public testing::Test {
protected:
    static void SetUpTestSuite()
    {
        // The first manager created becomes the default one of the process. This one lives in the
        // pool of the process, so that a manager from a test's own pool, which goes away with the
        // test, doesn't take that place.
        if (!pjmedia_vid_codec_mgr_instance())
            pjmedia_vid_codec_mgr_create(process_pool(), nullptr);
    }
    HybridCodec()
    {
        pjmedia_event_mgr_create(pool_, 0, nullptr);
        pjmedia_vid_codec_mgr_create(pool_, &mgr_);
        pjmedia_vid_codec_mgr_register_factory(mgr_, &codecs_);
        register_hybrid_factory(&factory_, mgr_, pool_.factory());
    }
    ~HybridCodec() override
    {
        if (codec_)
            pjmedia_vid_codec_mgr_dealloc_codec(mgr_, codec_);
        // Once the hybrid codec is released, no codec that it allocated may be left. The event
        // manager goes last, as codecs may publish until then.
        EXPECT_EQ(codecs_.count(), 0U);
        pjmedia_event_mgr_destroy(nullptr);
    }

    pjmedia_vid_codec_param param_for(uint32_t fmt_id)
    {
        pjmedia_vid_codec_param param;
        // dir_ has to be set before this is called; open() does that.
        param.dir = dir_;
        param.codec_fmt_id = fmt_id;
        pjmedia_format_init_video(&param.enc_fmt, fmt_id, 320, 240, 15, 1);
        pjmedia_format_init_video(&param.dec_fmt, PJMEDIA_FORMAT_I420, 320, 240, 15, 1);
        return param;
    }
    pj_status_t open(pjmedia_dir dir, uint32_t fmt_id)
    {
        dir_ = dir;
        pjmedia_vid_codec_info info;
        info.fmt_id = PJMEDIA_FORMAT_HYBRID;
        info.dir = dir;
        // A codec that was closed is opened again rather than replaced, so tests can see what it
        // remembers. The manager is asked for the hybrid format; the real one comes with the
        // parameters.
        if (!codec_) {
            EXPECT_EQ(pjmedia_vid_codec_mgr_alloc_codec(mgr_, &info, &codec_), PJ_SUCCESS);
        }
        pjmedia_vid_codec_param param = param_for(fmt_id);
        return codec_->op->open(codec_, &param);
    }
    pj_status_t change_to(uint32_t fmt_id)
    {
        pjmedia_vid_codec_param param = param_for(fmt_id);
        return codec_->op->modify(codec_, &param);
    }
    // The picture has a time but no data. out_ keeps the result for output() and for checks of the
    // switch flags.
    pj_status_t encode(uint64_t time)
    {
        pjmedia_frame picture;
        picture.format_id = PJMEDIA_FORMAT_I420;
        picture.timestamp.u64 = time;
        bool has_more = false;
        out_.buf = buffer_;
        out_.capacity = sizeof buffer_;
        return codec_->op->encode_begin(codec_, nullptr, &picture, sizeof buffer_, &out_, &has_more);
    }
    pj_status_t decode(uint32_t fmt_id, uint32_t time, bool is_key)
    {
        pjmedia_frame packet;
        packet.format_id = fmt_id;
        packet.buf = buffer_;
        // The length of "H264 K" in buffer_. The same bytes serve for each format, so format_id
        // and the key flag alone tell packets apart.
        packet.size = 6;
        packet.timestamp.u64 = time;
        packet.bit_info = is_key ? uint32_t{PJMEDIA_VIDEO_FRAME_KEY} : 0;
        out_ = {};
        return codec_->op->decode(codec_, 1, &packet, sizeof buffer_, &out_);
    }
    std::string output() const { return {static_cast<const char*>(out_.buf), out_.size}; }

    test_pool pool_;
    pjmedia_vid_codec_mgr* mgr_ = nullptr;
    // H.264 has a software and a hardware decoder, which the tests for fallback and forbidden
    // decoders need. VP9 is absent and serves as the unsupported format.
    stand_in_codecs codecs_{{stand_in_info(H264, ENCODING, VID_CODEC_IMPL_SW2), stand_in_info(VP8, ENCODING),
                             stand_in_info(H264, DECODING), stand_in_info(H264, DECODING, VID_CODEC_IMPL_HW),
                             stand_in_info(VP8, DECODING)}};
    hybrid_factory factory_;
    pjmedia_vid_codec* codec_ = nullptr;
    pjmedia_dir dir_ = PJMEDIA_DIR_NONE;
    pjmedia_frame out_;
    char buffer_[64] = "H264 K";
};

TEST_F(HybridCodec, ChangesTheEncoderWithAKeyFrame)
{
    ASSERT_EQ(open(ENCODING, H264), PJ_SUCCESS);
    ASSERT_EQ(encode(100), PJ_SUCCESS);
    EXPECT_EQ(output(), "H264 P");
    ASSERT_EQ(change_to(VP8), PJ_SUCCESS);
    ASSERT_EQ(encode(200), PJ_SUCCESS);
    EXPECT_EQ(output(), "LVP8 K");
    ASSERT_EQ(encode(300), PJ_SUCCESS);
    EXPECT_EQ(output(), "LVP8 P");

    // The first encoder waited. That its settings didn't change is no reason to stay.
    codecs_.find(H264)->modify_status = PJ_EIGNORED;
    ASSERT_EQ(change_to(H264), PJ_SUCCESS);
    ASSERT_EQ(encode(400), PJ_SUCCESS);
    EXPECT_EQ(output(), "H264 K");
    // The encoder that was left stays open: there is no "close", and the way back takes a "modify"
    // instead of a second "open".
    EXPECT_THAT(codecs_.find(H264)->calls, ElementsAre("open", "modify"));
    EXPECT_THAT(codecs_.find(VP8)->calls, ElementsAre("open"));
}

TEST_F(HybridCodec, StaysWithTheEncoderWhenTheOtherFails)
{
    ASSERT_EQ(open(ENCODING, H264), PJ_SUCCESS);
    // Holds for one open: the same change succeeds further down without a reset.
    codecs_.open_status = PJ_ENOMEM;
    EXPECT_EQ(change_to(VP8), PJ_ENOMEM);
    EXPECT_EQ(change_to(PJMEDIA_FORMAT_VP9), PJMEDIA_CODEC_EUNSUP);
    ASSERT_EQ(encode(100), PJ_SUCCESS);
    // A change that failed must not cost a key frame either.
    EXPECT_EQ(output(), "H264 P");

    // Other settings may do.
    ASSERT_EQ(change_to(VP8), PJ_SUCCESS);
    ASSERT_EQ(encode(200), PJ_SUCCESS);
    EXPECT_EQ(output(), "LVP8 K");
}

TEST_F(HybridCodec, DropsOutputThatIsOlderThanWhatItGave)
{
    ASSERT_EQ(open(ENCODING, H264), PJ_SUCCESS);
    ASSERT_EQ(encode(1000), PJ_SUCCESS);
    ASSERT_EQ(change_to(VP8), PJ_SUCCESS);
    // The output is 150 behind the input. Time 1100 gives a picture of 950, older than the 1000
    // already given, so it is dropped; 1200 gives 1050, which passes.
    codecs_.find(VP8)->delay = 150;
    EXPECT_EQ(encode(1100), PJMEDIA_CODEC_ENOOUTPUT);
    EXPECT_EQ(out_.size, 0U);
    EXPECT_TRUE(out_.switch_stale_output);
    EXPECT_FALSE(out_.switch_no_output);
    EXPECT_EQ(encode(1200), PJ_SUCCESS);
    EXPECT_FALSE(out_.switch_stale_output);
}

TEST_F(HybridCodec, AsksForTheKeyFrameUntilTheNewEncoderGivesAPicture)
{
    for (const bool waits : {false, true}) {
        ASSERT_EQ(open(ENCODING, H264), PJ_SUCCESS);
        pjmedia_vid_codec_param param = param_for(VP8);
        param.encoder_param.enable_kf_switch_fix = waits;
        ASSERT_EQ(codec_->op->modify(codec_, &param), PJ_SUCCESS);
        // The new encoder takes the first picture but gives nothing for it. With the setting on,
        // the request for a key frame is repeated with the next picture; with it off, the request
        // is used up and a "P" follows.
        codecs_.find(VP8)->coding_status = PJMEDIA_CODEC_ENOOUTPUT;
        EXPECT_EQ(encode(100), PJMEDIA_CODEC_ENOOUTPUT);
        EXPECT_TRUE(out_.switch_no_output);
        ASSERT_EQ(encode(200), PJ_SUCCESS);
        EXPECT_EQ(output(), waits ? "LVP8 K" : "LVP8 P");
        EXPECT_FALSE(out_.switch_no_output);
        codec_->op->close(codec_);
    }
}

TEST_F(HybridCodec, FollowsTheSenderToAnotherCodec)
{
    ASSERT_EQ(open(DECODING, H264), PJ_SUCCESS);
    format_listener listener;
    pjmedia_event_subscribe(nullptr, format_listener::on_event, &listener, codec_);

    EXPECT_EQ(decode(H264, 100, true), PJ_SUCCESS);
    listener.wait_for(1);
    EXPECT_EQ(decode(H264, 200, false), PJ_SUCCESS);

    // A switch has to begin with a key frame. This status differs from the decoder's own
    // PJMEDIA_CODEC_EKEYFRAMENEEDED, so the caller can tell the two apart.
    EXPECT_EQ(decode(VP8, 300, false), PJMEDIA_CODEC_SWITCH_KF_NEEDED);
    EXPECT_EQ(decode(VP8, 400, true), PJ_SUCCESS);
    EXPECT_EQ(out_.format_id, VP8);
    codecs_.find(VP8)->needs_key_frame = true;
    EXPECT_EQ(decode(VP8, 500, false), PJMEDIA_CODEC_EKEYFRAMENEEDED) << "that is not the switch's fault";
    listener.wait_for(2);

    // What the codecs themselves announce comes from the hybrid codec.
    pjmedia_event event;
    pjmedia_event_init(&event, PJMEDIA_EVENT_FMT_CHANGED, nullptr, codecs_.find(VP8));
    // The listener is subscribed to codec_ alone, so a third event proves that the hybrid codec
    // passes on what the inner codec publishes.
    pjmedia_event_publish(nullptr, codecs_.find(VP8), &event, 0);
    listener.wait_for(3);
    // The listener is on the stack and must be unsubscribed before it goes.
    pjmedia_event_unsubscribe(nullptr, format_listener::on_event, &listener, codec_);
}

TEST_F(HybridCodec, DropsOldPicturesButFollowsTheClockWhenItWraps)
{
    ASSERT_EQ(open(DECODING, VP8), PJ_SUCCESS);
    // Times are compared across the wrap of 32 bits: from 0xFFFFFF00 to 0x100 is a step of 512
    // forward, and the way back is 512 too old. 0x90000000 is more than half the range ahead of
    // 0x100, which as a signed difference is a step back, yet the key frame is taken.
    const struct {
        uint32_t time;
        bool is_key;
        pj_status_t status;
    } pictures[] = {
        {0xFFFFFF00, true, PJ_SUCCESS},  {0xFFFFF000, false, PJMEDIA_CODEC_ENOOUTPUT},
        {0x00000100, false, PJ_SUCCESS}, {0xFFFFFF00, false, PJMEDIA_CODEC_ENOOUTPUT},
        {0x90000000, true, PJ_SUCCESS},  // a peer that starts anew
        {0x90000BB8, false, PJ_SUCCESS},
    };
    for (const auto& picture : pictures)
        EXPECT_EQ(decode(VP8, picture.time, picture.is_key), picture.status) << std::hex << picture.time;
}

TEST_F(HybridCodec, FallsBackToTheSoftwareDecoder)
{
    ASSERT_EQ(open(DECODING, H264), PJ_SUCCESS);
    ASSERT_EQ(decode(H264, 100, true), PJ_SUCCESS);
    // Hardware comes first, although the software decoder is earlier in the list.
    ASSERT_EQ(codecs_.find(H264)->info.codec_bits, VID_CODEC_IMPL_HW);
    codecs_.find(H264)->coding_status = PJMEDIA_CODEC_EDECFATAL;
    EXPECT_EQ(decode(H264, 200, true), PJ_SUCCESS) << "the same packets, decoded by the other";
    EXPECT_EQ(codecs_.find(H264)->info.codec_bits, VID_CODEC_IMPL_SW);
    codecs_.find(H264)->coding_status = PJMEDIA_CODEC_EDECFATAL;
    // Now the software decoder fails as well. No other is left to try, so the error reaches the
    // caller.
    EXPECT_EQ(decode(H264, 300, true), PJMEDIA_CODEC_EDECFATAL);
}

TEST_F(HybridCodec, LeavesOutDecodersThatTheCallForbids)
{
    // Set by hand because open() isn't used here: it gives no chance to change the parameters.
    dir_ = DECODING;
    pjmedia_vid_codec_info info;
    info.fmt_id = PJMEDIA_FORMAT_HYBRID;
    info.dir = DECODING;
    ASSERT_EQ(pjmedia_vid_codec_mgr_alloc_codec(mgr_, &info, &codec_), PJ_SUCCESS);
    pjmedia_vid_codec_param param = param_for(H264);
    param.decoder_param.disable_h264_dec_impl_mask = VID_CODEC_IMPL_HW;
    ASSERT_EQ(codec_->op->open(codec_, &param), PJ_SUCCESS);
    EXPECT_EQ(codecs_.find(H264)->info.codec_bits, VID_CODEC_IMPL_SW);
}

TEST_F(HybridCodec, HandsSettingsToWhateverDecodes)
{
    ASSERT_EQ(open(DECODING, H264), PJ_SUCCESS);
    ASSERT_EQ(decode(H264, 100, true), PJ_SUCCESS);
    pjmedia_vid_codec_param settings = param_for(H264);
    settings.decoder_param.max_ltr_validity_ms = 77;
    EXPECT_EQ(codec_->op->copy_settings(codec_, &settings), PJ_SUCCESS);
    EXPECT_EQ(codecs_.find(H264)->param.decoder_param.max_ltr_validity_ms, 77U);
    ASSERT_EQ(decode(VP8, 200, true), PJ_SUCCESS);
    // The VP8 decoder didn't exist when the settings came. They are kept for decoders opened
    // later, which still get their own format and not the H.264 named in the settings.
    EXPECT_EQ(codecs_.find(VP8)->param.decoder_param.max_ltr_validity_ms, 77U);
    EXPECT_EQ(codecs_.find(VP8)->param.codec_fmt_id, VP8);
}

TEST_F(HybridCodec, ReadsPayloadsOfEveryCodec)
{
    ASSERT_EQ(open(DECODING, H264), PJ_SUCCESS);
    pjmedia_vid_codec_frame_info info;
    for (const uint32_t pt : {PJMEDIA_PT_VP8, PJMEDIA_PT_H264}) {
        // The payload type chooses the codec that reads the payload, whichever one is decoding. No
        // VP8 picture was decoded before.
        EXPECT_EQ(codec_->op->get_frame_info(codec_, pt, "x K", 3, &info), PJ_SUCCESS);
        EXPECT_EQ(info.key, 1);
    }
    EXPECT_EQ(codec_->op->get_frame_info(codec_, 96, "x K", 3, &info), PJ_EBUG);
}

TEST_F(HybridCodec, TellsStatisticsByFormat)
{
    ASSERT_EQ(open(ENCODING, H264), PJ_SUCCESS);
    pjmedia_vid_codec_stats stats;
    EXPECT_EQ(codec_->op->snapshot_stat(codec_, ENCODING, VP8, &stats), PJ_EBUG) << "not in use yet";
    ASSERT_EQ(change_to(VP8), PJ_SUCCESS);
    // The H.264 encoder is no longer the current one, but its numbers can still be asked for by
    // format. get_stat() answers for the current encoder.
    ASSERT_EQ(codec_->op->snapshot_stat(codec_, ENCODING, H264, &stats), PJ_SUCCESS);
    EXPECT_STREQ(stats.enc.impl_name, "H264");
    ASSERT_EQ(codec_->op->get_stat(codec_, ENCODING, &stats), PJ_SUCCESS);
    EXPECT_STREQ(stats.enc.impl_name, "LVP8");
    EXPECT_EQ(codec_->op->get_stat(codec_, DECODING, &stats), PJ_EBUG);
}

TEST_F(HybridCodec, AnswersBeforeAndAfterItIsOpen)
{
    // The failed open leaves an allocated codec that isn't open, which is what the next calls are
    // made on.
    ASSERT_EQ(open(DECODING, PJMEDIA_FORMAT_VP9), PJMEDIA_CODEC_EUNSUP);
    pjmedia_vid_codec_param param;
    EXPECT_EQ(codec_->op->get_param(codec_, &param), PJ_EBUG);
    // Starts as true, so that the false below must come from the call.
    bool pending = true, usable = true;
    uint8_t index = 0;
    uint16_t id = 0;
    codec_->op->take_ltrp_request(codec_, &pending, &index, &id, &usable);
    EXPECT_FALSE(pending);
    EXPECT_FALSE(codec_->op->can_use_ltr(codec_, 0, 0));
    EXPECT_EQ(codec_->op->hold_ltr_frame(codec_, 0, &id), PJ_EBUG);

    ASSERT_EQ(open(DECODING, VP8), PJ_SUCCESS);
    EXPECT_EQ(codec_->op->get_param(codec_, &param), PJ_SUCCESS);
    ASSERT_EQ(decode(VP8, 100, true), PJ_SUCCESS);
    codec_->op->close(codec_);
    ASSERT_EQ(open(DECODING, VP8), PJ_SUCCESS);
    // Time 50 is before 100, but the answer is a request for a key frame and not
    // PJMEDIA_CODEC_ENOOUTPUT: close() made it forget the last time and that a key frame was seen.
    EXPECT_EQ(decode(VP8, 50, false), PJMEDIA_CODEC_SWITCH_KF_NEEDED) << "it starts anew";
    EXPECT_THAT(codecs_.find(VP8)->calls, ElementsAre("open", "close", "open"));
}

}  // namespace
