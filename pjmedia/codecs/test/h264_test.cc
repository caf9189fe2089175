/// H.264, with and without losses.

#include <gmock/gmock.h>
#include <pj/status.h>
#include <pjmedia/errors.h>
#include <wels/codec_api.h>

#include "h264_stream.h"

namespace {

struct encoder : video_encoder {
    encoder() : video_encoder(PJMEDIA_FORMAT_H264) {}
};
struct decoder : video_decoder {
    decoder() : video_decoder(PJMEDIA_FORMAT_H264) {}
};

/// The library's decoder as anybody would use it. It gives each picture with the next one.
class plain_decoder {
public:
    plain_decoder()
    {
        WelsCreateDecoder(&it_);
        SDecodingParam param = {};
        param.sVideoProperty.eVideoBsType = VIDEO_BITSTREAM_AVC;
        it_->Initialize(&param);
    }
    ~plain_decoder()
    {
        it_->Uninitialize();
        WelsDestroyDecoder(it_);
    }
    plain_decoder(const plain_decoder&) = delete;

    i420_picture decode(const i420_picture& stream)
    {
        uint8_t* planes[3] = {};
        SBufferInfo info = {};
        EXPECT_EQ(it_->DecodeFrameNoDelay(stream.data(), static_cast<int>(stream.size()), planes, &info), dsErrorFree);
        i420_picture picture;
        const SSysMEMBuffer& layout = info.UsrData.sSystemBuffer;
        for (int plane = 0; plane < 3 && info.iBufferStatus == 1; ++plane) {
            const int scale = plane == 0 ? 1 : 2;
            for (int row = 0; row < layout.iHeight / scale; ++row) {
                const uint8_t* const from = planes[plane] + row * layout.iStride[plane == 0 ? 0 : 1];
                picture.insert(picture.end(), from, from + layout.iWidth / scale);
            }
        }
        return picture;
    }

private:
    ISVCDecoder* it_ = nullptr;
};

TEST(h264, pictures_are_those_that_a_plain_decoder_gives)
{
    for (const char* const options : {"", "-dprofile 0 100", "-dprofile 0 66 -cabac 0", "-numtl 3"}) {
        SCOPED_TRACE(options);
        encoder encoder;
        decoder decoder;
        plain_decoder plain;
        encoder.param.encoder_param.openh264.openh264_param_configs = options;
        ASSERT_EQ(encoder.open(), PJ_SUCCESS);
        ASSERT_EQ(decoder.open(), PJ_SUCCESS);
        std::vector<i420_picture> ours, expected;
        for (int number = 0; number < 10; ++number) {
            const coded_picture coded = encoder.encode(moving_picture(640, 360, number));
            ours.push_back(decoder.decode(coded));
            if (ours.back().empty())  // High profile comes late
                ours.pop_back();
            else
                EXPECT_EQ(decoder.picture.timestamp.u64, encoder::time_of(ours.size()));
            expected.push_back(plain.decode(h264_stream(coded)));
            if (expected.back().empty())
                expected.pop_back();
        }
        ASSERT_GE(expected.size(), 9);
        ours.resize(expected.size());
        EXPECT_TRUE(ours == expected);
    }
}

TEST(h264, pictures_of_changing_size_and_rate_arrive)
{
    encoder encoder;
    decoder decoder;
    ASSERT_EQ(encoder.open(), PJ_SUCCESS);
    ASSERT_EQ(decoder.open(), PJ_SUCCESS);
    const struct {
        uint32_t width, height, bitrate;
        int fps;
        double psnr;
    } cases[] = {
        {640, 360, 256'000, 15, 35},    {360, 640, 256'000, 15, 35}, {360, 640, 800'000, 30, 38},
        {1280, 720, 1'500'000, 30, 35}, {160, 90, 60'000, 10, 35},
    };
    int number = 0;
    for (const auto& each : cases) {
        SCOPED_TRACE(std::to_string(each.width) + " x " + std::to_string(each.height));
        auto& format = encoder.param.enc_fmt.vid;
        format.width = each.width;
        format.height = each.height;
        format.avg_bps = each.bitrate;
        format.fps = {each.fps, 1};
        ASSERT_EQ(encoder.modify(), PJ_SUCCESS);
        double psnr = 0;
        for (int i = 0; i < 20; ++i, ++number) {
            const i420_picture original = moving_picture(each.width, each.height, number);
            const coded_picture coded = encoder.encode(original);
            const i420_picture shown = decoder.decode(coded);
            ASSERT_EQ(decoder.status, PJ_SUCCESS);
            ASSERT_EQ(decoder.picture.width, each.width);
            EXPECT_EQ(decoder.picture.timestamp.u64, coded[0].frame.timestamp.u64);
            psnr = picture_psnr(shown, original, each.width, each.height);
        }
        EXPECT_GT(psnr, each.psnr);
    }
}

/// A film over a line that loses pictures, with a receiver that tells what it has and what it needs.
struct lossy_call {
    bool receiver_acknowledges = true;
    int temporal_layers = 1;
    int round_trip = 4;  ///< in pictures
    std::vector<int> lost;
    int length = 100;

    // Results.
    int recoveries = 0;      ///< by a picture from a long-term reference
    int key_pictures = 0;    ///< after the first one
    int wrong_pictures = 0;  ///< shown, but not those that were sent
    int not_shown = 0;       ///< but not lost either
    bool is_frozen = false;  ///< at the end

    void run()
    {
        encoder encoder;
        decoder complete, receiver;
        encoder.param.common_param.enable_oh264_ltr = true;
        encoder.param.common_param.enable_ltr_ack = receiver_acknowledges;
        encoder.param.encoder_param.openh264.num_temporal_layers = temporal_layers;
        encoder.param.encoder_param.openh264.ltr_marking_period_in_frames = 10;
        encoder.param.enc_fmt.vid.key_frame_interval = 100;
        encoder.param.enc_fmt.vid.width = 320;
        encoder.param.enc_fmt.vid.height = 180;
        ASSERT_EQ(encoder.open(), PJ_SUCCESS);
        ASSERT_EQ(complete.open(), PJ_SUCCESS);
        ASSERT_EQ(receiver.open(), PJ_SUCCESS);

        struct message {
            int arrival;
            bool is_request;
            uint8_t ltr_index;
            uint16_t ltr_id;
        };
        std::vector<message> messages;
        int last_request = -round_trip;
        uint8_t last_ltr = 0;
        for (int number = 0; number < length; ++number) {
            vpx_encode_opt options;
            pjmedia_frame wishes;
            if (!messages.empty() && messages.front().arrival <= number) {
                const message& next = messages.front();
                options.ack_ltr = !next.is_request;
                wishes.is_ltrp = next.is_request;
                wishes.ltrp_ref_index = next.ltr_index;
                wishes.ltrp_ref_id = next.ltr_id;
                messages.erase(messages.begin());
            }
            const coded_picture coded = encoder.encode(moving_picture(320, 180, number), options, wishes);
            ASSERT_EQ(encoder.status, PJ_SUCCESS);
            const pjmedia_frame& told = coded[0].frame;
            const i420_picture sent = complete.decode(coded);
            ASSERT_EQ(complete.status, PJ_SUCCESS);
            recoveries += told.is_ltrp;
            key_pictures += number > 0 && told.bit_info & PJMEDIA_VIDEO_FRAME_KEY;
            if (std::ranges::find(lost, number) != lost.end())
                continue;

            const i420_picture shown = receiver.decode(coded);
            is_frozen = receiver.status != PJ_SUCCESS;
            not_shown += is_frozen;
            if (is_frozen && number - last_request > round_trip) {
                uint16_t id = 0;
                receiver->hold_ltr_frame(*receiver, last_ltr, &id);
                messages.push_back({number + round_trip, true, last_ltr, id});
                last_request = number;
            }
            if (is_frozen)
                continue;
            wrong_pictures += shown != sent;
            if (told.ltr_info_valid) {
                last_ltr = told.ltr_index;
                if (receiver_acknowledges)
                    messages.push_back({number + round_trip, false, told.ltr_index, told.ltr_rtp_id});
            }
        }
    }
};

TEST(h264, one_picture_from_a_long_term_reference_mends_a_loss)
{
    const struct {
        const char* what;
        lossy_call call;
        int recoveries;
        int not_shown;
    } cases[] = {
        {"right after the key picture", {.lost = {1}}, 1, 4},
        {"several pictures", {.lost = {30, 31, 32}}, 1, 4},
        {"a new reference", {.lost = {11, 12, 13, 14}}, 1, 4},
        {"again before the next reference", {.lost = {30, 40}}, 2, 8},
        {"a long way", {.round_trip = 12, .lost = {30}}, 1, 12},
        {"with droppable pictures between", {.temporal_layers = 2, .lost = {30, 31}}, 1, 4},
    };
    for (auto [what, call, recoveries, not_shown] : cases) {
        SCOPED_TRACE(what);
        call.run();
        EXPECT_FALSE(call.is_frozen);
        EXPECT_EQ(call.wrong_pictures, 0);
        EXPECT_EQ(call.key_pictures, 0);
        EXPECT_EQ(call.recoveries, recoveries);
        EXPECT_EQ(call.not_shown, not_shown);
    }
}

TEST(h264, a_reference_that_the_receiver_lacks_is_replaced_by_a_key_picture)
{
    int key_pictures = 0;
    for (int lost = 10; lost < 30; ++lost) {
        SCOPED_TRACE(lost);
        lossy_call call = {.receiver_acknowledges = false, .lost = {lost, lost + 1}, .length = 50};
        call.run();
        EXPECT_FALSE(call.is_frozen);
        EXPECT_EQ(call.wrong_pictures, 0);
        EXPECT_EQ(call.key_pictures + call.recoveries, 1);
        key_pictures += call.key_pictures;
    }
    EXPECT_GT(key_pictures, 0);
}

}  // namespace
