/// H.264: pictures, settings, requests and broken streams.

#include <atomic>
#include <cmath>
#include <thread>

#include <gmock/gmock.h>
#include <pj/status.h>
#include <pjmedia/errors.h>
#include <pjmedia/event.h>
#include <wels/codec_api.h>

#include "h264_stream.h"

using testing::ElementsAre;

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
    // A copy would destroy the same decoder a second time.
    plain_decoder(const plain_decoder&) = delete;

    // Gives the planes one after another without the padding at the ends of their rows, or nothing
    // when no picture is ready yet.
    i420_picture decode(const i420_picture& stream)
    {
        uint8_t* planes[3] = {};
        SBufferInfo info = {};
        EXPECT_EQ(it_->DecodeFrameNoDelay(stream.data(), static_cast<int>(stream.size()), planes, &info), dsErrorFree);
        i420_picture picture;
        const SSysMEMBuffer& layout = info.UsrData.sSystemBuffer;
        for (int plane = 0; plane < 3 && info.iBufferStatus == 1; ++plane) {
            // The two colour planes have half the width and height and share the second stride. A
            // picture of 640 x 360 so becomes 230'400 + 2 x 57'600 = 345'600 bytes.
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
        // The variable hides the type of the same name. `encoder::time_of` below still finds the
        // type, because in front of :: only types and namespaces are looked up.
        encoder encoder;
        decoder decoder;
        plain_decoder plain;
        encoder.param.encoder_param.openh264.openh264_param_configs = options;
        ASSERT_EQ(encoder.open(), PJ_SUCCESS);
        ASSERT_EQ(decoder.open(), PJ_SUCCESS);
        std::vector<i420_picture> ours, expected;
        for (int number = 0; number < 10; ++number) {
            const coded_picture coded = encoder.encode(moving_picture(640, 360, number));
            // Both decoders may hold back pictures, so only what came out is collected, and its
            // order counts. The time is checked by the number of pictures shown so far, as a late
            // one must keep its own.
            ours.push_back(decoder.decode(coded));
            if (ours.back().empty())  // High profile comes late
                ours.pop_back();
            else
                EXPECT_EQ(decoder.picture.timestamp.u64, encoder::time_of(ours.size()));
            expected.push_back(plain.decode(h264_stream(coded)));
            if (expected.back().empty())
                expected.pop_back();
        }
        // The plain decoder may still hold the last of the 10. Cutting ours to the same length
        // drops the one that it didn't give; had we fewer, the empty ones added would make the
        // comparison fail.
        ASSERT_GE(expected.size(), 9);
        ours.resize(expected.size());
        // Comparing first keeps a failure from printing millions of bytes.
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
        // The encoder stays open all the time, so the decoder has to follow each new size within
        // one stream.
        ASSERT_EQ(encoder.modify(), PJ_SUCCESS);
        double psnr = 0;
        for (int i = 0; i < 20; ++i, ++number) {
            const i420_picture original = moving_picture(each.width, each.height, number);
            const coded_picture coded = encoder.encode(original);
            const i420_picture shown = decoder.decode(coded);
            ASSERT_EQ(decoder.status, PJ_SUCCESS);
            ASSERT_EQ(decoder.picture.width, each.width);
            EXPECT_EQ(decoder.picture.timestamp.u64, coded[0].frame.timestamp.u64);
            // Each picture overwrites the value, so only the last of 20 is judged, after the rate
            // control had time to settle.
            psnr = picture_psnr(shown, original, each.width, each.height);
        }
        EXPECT_GT(psnr, each.psnr);
    }
}

TEST(h264, a_new_size_is_announced)
{
    test_pool pool;
    pjmedia_event_mgr* events = nullptr;
    pjmedia_event_mgr_create(pool, 0, &events);
    // The event arrives on a thread of the manager. It writes `last` before it raises the atomic
    // count, so whoever sees the count sees the event too.
    struct {
        std::atomic<int> count{0};
        pjmedia_event_format last;
    } heard;
    // It captures nothing, as it must turn into a plain function pointer; `heard` comes in through
    // the user data, and decltype only needs its type.
    const auto listen = [](const pjmedia_event* event, void* user_data) {
        auto& to = *static_cast<decltype(heard)*>(user_data);
        to.last = pjmedia_event_get_data<PJMEDIA_EVENT_FMT_CHANGED>(event);
        ++to.count;
        to.count.notify_all();
        return PJ_SUCCESS;
    };
    encoder encoder;
    decoder decoder;
    encoder.open();
    decoder.open();
    pjmedia_event_subscribe(events, listen, &heard, *decoder);
    for (int number = 0; number < 3; ++number)
        decoder.take(encoder.encode(moving_picture(640, 360, number)));
    // Blocks until the first event is there, with no limit of time. Destroying the manager next
    // ends its thread, so the count can't rise any more while it is checked.
    heard.count.wait(0);
    pjmedia_event_mgr_destroy(events);
    // Three pictures of one size must bring a single event.
    EXPECT_EQ(heard.count, 1);
    EXPECT_EQ(heard.last.dir, PJMEDIA_DIR_DECODING);
    EXPECT_EQ(heard.last.new_fmt.vid.width, 640);
    EXPECT_EQ(heard.last.new_fmt.vid.height, 360);
}

// A flag on the first packet speaks for the whole picture. Without packets there is no key
// picture.
bool is_key(const coded_picture& coded)
{
    return !coded.empty() && coded[0].frame.bit_info & PJMEDIA_VIDEO_FRAME_KEY;
}

TEST(h264, only_some_changes_cost_a_key_picture)
{
    using param = pjmedia_vid_codec_param;
    // The changes add up, as each one is made to the same parameters and compared with the state
    // that the row before left.
    const struct {
        const char* what;
        void (*change)(param& param);
        bool is_new_encoder;
    } cases[] = {
        {"nothing", [](param&) {}, false},
        {"bit rate", [](param& to) { to.enc_fmt.vid.avg_bps = 500'000; }, false},
        {"pictures per second", [](param& to) { to.enc_fmt.vid.fps.num = 30; }, false},
        {"packet size", [](param& to) { to.enc_mtu = 500; }, false},
        {"effort", [](param& to) { to.encoder_param.openh264.complexity = 1; }, true},
        {"a shared screen", [](param& to) { to.encoder_input_content = 1; }, true},
    };
    encoder encoder;
    // The library bounds the first and always tells its own number of references.
    encoder.param.encoder_param.openh264.min_qp = 5;
    encoder.param.encoder_param.openh264.num_ltr_frames = 4;
    encoder.param.common_param.enable_oh264_ltr = true;
    encoder.open();
    const i420_picture picture = moving_picture(640, 360, 0);
    // Uses up the key picture that every new encoder begins with, so that later ones come from the
    // changes.
    encoder.encode(picture);
    uint32_t resets = 0;
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        each.change(encoder.param);
        // In the first row nothing changed on our side, so values that the library adjusted for
        // itself must not be taken for a change.
        EXPECT_EQ(encoder.modify(), PJ_SUCCESS);
        EXPECT_EQ(is_key(encoder.encode(picture)), each.is_new_encoder);
        pjmedia_vid_codec_stats stats;
        encoder->get_stat(*encoder, PJMEDIA_DIR_ENCODING, &stats);
        // A key picture and a counted reset go together: both come exactly when the encoder is
        // made anew.
        resets += each.is_new_encoder;
        EXPECT_EQ(stats.enc.reset_count, resets);
    }

    // Going from 30 to 33 is too small a step to act on, and modify() says so.
    encoder.param.enc_fmt.vid.fps.num = 33;
    EXPECT_EQ(encoder.modify(), PJ_EIGNORED);
}

TEST(h264, key_pictures_come_when_they_are_due)
{
    encoder encoder;
    encoder.param.encoder_param.second_kf_interval_ms = 600;
    encoder.param.enc_fmt.vid.key_frame_interval = 2;
    encoder.open();
    std::vector<int> keys;
    // The expected numbers fit 15 pictures per second: 600 ms are 9 pictures and give the second
    // key picture, and 2 seconds are 30. The one requested at 20 starts the interval again, so the
    // next comes at 50 and not at 39.
    for (int number = 0; number < 60; ++number) {
        if (number == 20)
            encoder->request_key_frame(*encoder, 0);
        if (is_key(encoder.encode(moving_picture(640, 360, number))))
            keys.push_back(number);
    }
    EXPECT_THAT(keys, ElementsAre(0, 9, 20, 50));
}

TEST(h264, quality_is_measured_when_it_is_wanted)
{
    encoder encoder;
    decoder decoder;
    encoder.param.encoder_param.comb_psnr_sample_interval = 3;
    encoder.open();
    decoder.open();
    for (int number = 0; number < 9; ++number) {
        const i420_picture original = moving_picture(640, 360, number);
        // Only pictures 0, 3 and 6 ask for the measurement; the others must have NaN, so that
        // nobody takes an old value for theirs. The last packet carries it.
        const coded_picture coded = encoder.encode(original, {.psnr = number % 3 == 0});
        const double psnr = picture_psnr(decoder.decode(coded), original, 640, 360);
        // The encoder must come to the same value as we do from the decoded picture, so it has to
        // measure what a receiver sees.
        if (number % 3 == 0)
            EXPECT_DOUBLE_EQ(coded.back().frame.enc_psnr, psnr);
        else
            EXPECT_TRUE(std::isnan(coded.back().frame.enc_psnr));
    }
}

TEST(h264, a_picture_that_is_given_up_or_refused_leaves_no_trace)
{
    encoder encoder;
    decoder decoder;
    encoder.open();
    decoder.open();
    decoder.take(encoder.encode(moving_picture(640, 360, 0)));

    i420_picture picture = moving_picture(640, 360, 1);
    pjmedia_frame input, output;
    input.buf = picture.data();
    input.size = picture.size();
    uint8_t buffer[1500];
    output.buf = buffer;
    output.capacity = sizeof buffer;
    bool has_more = false;
    // The buffer itself has room for 1500 bytes, but the limit of 10 is what counts. No more
    // packets may be announced, because the picture was given up.
    EXPECT_EQ(encoder->encode_begin(*encoder, nullptr, &input, 10, &output, &has_more), PJMEDIA_CODEC_EFRMTOOSHORT);
    EXPECT_FALSE(has_more);
    input.size = 0;
    EXPECT_EQ(encoder->encode_begin(*encoder, nullptr, &input, 1500, &output, &has_more), PJMEDIA_CODEC_ENOOUTPUT);
    // The encoder is set to 640 x 360, so a smaller picture is refused.
    encoder.encode(moving_picture(320, 180, 1));
    EXPECT_EQ(encoder.status, PJMEDIA_CODEC_EFAILED);

    // After three failures in a row the same encoder must still give a picture that the same
    // decoder can use.
    const coded_picture key = encoder.encode(moving_picture(640, 360, 2), {.force_key_frame = true});
    decoder.take(key);
    EXPECT_EQ(decoder.status, PJ_SUCCESS);
}

TEST(h264, pictures_that_can_not_be_decoded_are_told)
{
    encoder encoder;
    decoder decoder;
    encoder.open();
    decoder.open();
    // All three are coded beforehand, so that the decoder can get them in any order and more than
    // once.
    const coded_picture key = encoder.encode(moving_picture(640, 360, 0));
    const coded_picture second = encoder.encode(moving_picture(640, 360, 1));
    coded_picture third = encoder.encode(moving_picture(640, 360, 2));
    const auto status_of = [&](const coded_picture& coded) {
        decoder.take(coded);
        return decoder.status;
    };

    EXPECT_EQ(status_of(second), PJMEDIA_CODEC_EKEYFRAMENEEDED);  // nothing came before
    EXPECT_EQ(status_of(key), PJ_SUCCESS);
    // The second picture is missing between the key picture and this one, so its reference isn't
    // there.
    EXPECT_EQ(status_of(third), PJMEDIA_CODEC_EKEYFRAMENEEDED);
    // The same packets now claim to come from a long-term reference, and the error names that as
    // the cause.
    third[0].frame.is_ltrp = true;
    EXPECT_EQ(status_of(third), PJMEDIA_CODEC_EFAILEDLTRP);
    EXPECT_EQ(status_of(key), PJ_SUCCESS);
    EXPECT_EQ(status_of(second), PJ_SUCCESS);

    pjmedia_vid_codec_stats stats;
    decoder->get_stat(*decoder, PJMEDIA_DIR_DECODING, &stats);
    // Decoded were the key picture twice and the second one once. The failures are the second one
    // at the start and the third one twice.
    EXPECT_EQ(stats.dec.frame_count, 3);
    EXPECT_EQ(stats.dec.failure_count, 3);

    // One call decodes one picture, however many there are in it.
    coded_picture many = key;
    many.insert(many.end(), second.begin(), second.end());
    EXPECT_EQ(status_of(many), PJ_SUCCESS);
    // The second picture can still be decoded by itself, right after the key picture that came out
    // of the joined packets.
    EXPECT_EQ(status_of(second), PJ_SUCCESS);

    // Its parameter sets alone don't make a key picture.
    coded_picture torn = key;
    // Payload and size are emptied together, so that the last packet is there but has nothing in
    // it.
    torn.back().payload.clear();
    torn.back().frame.size = 0;
    EXPECT_EQ(status_of(torn), PJMEDIA_CODEC_EKEYFRAMENEEDED);

    // A size that nobody could show costs neither time nor memory.
    encoder.param.enc_fmt.vid.width = 1920;
    encoder.param.enc_fmt.vid.height = 1088;
    encoder.modify();
    // The zeros are one whole picture, 3'133'440 bytes. It is a key picture that gets refused, so
    // the one after it has nothing to refer to, and only a key picture of the old size helps.
    EXPECT_EQ(status_of(encoder.encode(i420_picture(1920 * 1088 * 3 / 2))), PJ_ENOTSUP);
    EXPECT_EQ(status_of(encoder.encode(i420_picture(1920 * 1088 * 3 / 2))), PJMEDIA_CODEC_EKEYFRAMENEEDED);
    EXPECT_EQ(status_of(key), PJ_SUCCESS);
}

TEST(h264, others_ask_and_change_while_pictures_are_coded)
{
    encoder encoder;
    decoder decoder;
    encoder.param.common_param.enable_oh264_ltr = true;
    encoder.open();
    decoder.open();
    // Declared after both codecs, the thread is stopped and joined before they are destroyed.
    std::jthread others([&](const std::stop_token& stop) {
        pjmedia_vid_codec_param param = encoder.param;
        pjmedia_vid_codec_stats stats;
        while (!stop.stop_requested()) {
            // Makes the rate vary from call to call: 200'000 is followed by 230'000, then 210'000,
            // then 200'000 again.
            param.enc_fmt.vid.avg_bps = 200'000 + param.enc_fmt.vid.avg_bps % 7 * 10'000;
            encoder->modify(*encoder, &param);
            encoder->request_key_frame(*encoder, 1);
            encoder->request_ltrp(*encoder, PJMEDIA_DIR_ENCODING, 0, 65'500);
            encoder->get_stat(*encoder, PJMEDIA_DIR_ENCODING, &stats);
            encoder->reset_stat(*encoder);
            decoder->get_stat(*decoder, PJMEDIA_DIR_DECODING, &stats);
        }
    });
    for (int number = 0; number < 20; ++number) {
        decoder.take(encoder.encode(moving_picture(640, 360, number)));
        EXPECT_EQ(decoder.status, PJ_SUCCESS);
    }
    // The other thread is still calling both codecs here, so closing has to get along with that as
    // well.
    encoder->close(*encoder);
    decoder->close(*decoder);
}

}  // namespace
