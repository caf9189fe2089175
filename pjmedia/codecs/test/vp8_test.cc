/// VP8: pictures, layers, packets, long-term references and broken streams.

#include <cmath>
#include <thread>

#include <gmock/gmock.h>
#include <pj/status.h>
#include <pjmedia/errors.h>
#include <vpx/vp8cx.h>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>
#include <vpx/vpx_encoder.h>

#include "video_codec.h"
#include "vp8/ko_vpx.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

// Sends moving pictures through the VP8 codec and checks pictures, packets and statuses on the
// other side. An encoder turns pictures into packets; receive reads their descriptors, decodes
// them and leaves the result in the decoder's `picture`. Settings are changed in `param` and reach
// the codec with open or modify. Many tests ask for a frame hash, with which the decoder fails
// when its picture differs from the encoder's, so success then means an exact copy. A long-term
// reference is named by the index and id in the first packet of the picture that was kept.
constexpr int WIDTH = 640, HEIGHT = 360;

struct encoder : video_encoder {
    encoder() : video_encoder(PJMEDIA_FORMAT_VP8)
    {
        param.enc_fmt.vid.width = WIDTH;
        param.enc_fmt.vid.height = HEIGHT;
    }
};
struct decoder : video_decoder {
    decoder() : video_decoder(PJMEDIA_FORMAT_VP8) {}

    // Works on a copy, because read writes into the frames; a test can thus send the same picture
    // again, or an altered one. The result is that of decoding, as take overwrites the status that
    // read left.
    pj_status_t receive(coded_picture coded)
    {
        // Descriptors come first: read fills in codec_info and bit_info, which take passes on to
        // decode.
        read(PJMEDIA_FORMAT_VP8, coded);
        take(coded);
        return status;
    }
};

bool is_key(const coded_picture& coded)
{
    return !coded.empty() && coded[0].frame.bit_info & PJMEDIA_VIDEO_FRAME_KEY;
}

int layer_of(const coded_picture& coded)
{
    return static_cast<int>((coded[0].frame.bit_info & PJMEDIA_VIDEO_FRAME_LAYER) >> PJMEDIA_VIDEO_FRAME_LAYER_SHIFT);
}

// ---- pictures ----

/// The encoder's checksum makes sure that decoders have exactly its pictures.
TEST(vp8, pictures_arrive_as_the_encoder_sees_them)
{
    // 642 x 482 doesn't end on a macroblock of 16, and its colour planes have odd sides, 321 x
    // 241.
    const struct {
        uint32_t width, height, bitrate;
        int mode, threads;
    } cases[] = {
        {640, 360, 256'000, 0, 1}, {360, 640, 800'000, 1, 1}, {1280, 720, 1'500'000, 2, 4}, {160, 90, 100'000, 3, 1},
        {642, 482, 500'000, 4, 1}, {320, 240, 300'000, 5, 1}, {720, 600, 300'000, 0, 4},
    };
    // One pair serves the whole table, so changes of size, layers and threads in a running codec
    // are tested too.
    encoder encoder;
    decoder decoder;
    ASSERT_EQ(encoder.open(), PJ_SUCCESS);
    ASSERT_EQ(decoder.open(), PJ_SUCCESS);
    int number = 0;
    for (const auto& each : cases) {
        SCOPED_TRACE(std::to_string(each.width) + " x " + std::to_string(each.height));
        auto& format = encoder.param.enc_fmt.vid;
        format.width = each.width;
        format.height = each.height;
        format.avg_bps = each.bitrate;
        encoder.param.encoder_param.vpx_temporal_mode = static_cast<int8_t>(each.mode);
        encoder.param.encoder_param.vpx_enc_min_threads = each.threads;
        ASSERT_EQ(encoder.modify(), PJ_SUCCESS);
        for (int i = 0; i < 20; ++i, ++number) {
            const i420_picture original = moving_picture(each.width, each.height, number);
            const coded_picture coded = encoder.encode(original, {.psnr = true, .frame_hash = true});
            ASSERT_EQ(encoder.status, PJ_SUCCESS);
            // The size differs from that of the case before, so the first picture has to be a key
            // one, and the 19 after it must not be.
            ASSERT_EQ(is_key(coded), i == 0);
            ASSERT_EQ(decoder.receive(coded), PJ_SUCCESS);
            ASSERT_EQ(decoder.picture.width, each.width);
            ASSERT_EQ(decoder.picture.size, original.size());
            EXPECT_EQ(decoder.picture.timestamp.u64, coded[0].frame.timestamp.u64);
            // Droppable pictures carry no hash, so for them the comparison by PSNR has to do.
            const bool is_reference = !(coded[0].frame.bit_info & PJMEDIA_VIDEO_FRAME_DROPPABLE);
            EXPECT_EQ(coded[0].frame.frame_hash_valid, is_reference);
            const auto* const shown = static_cast<const uint8_t*>(decoder.picture.buf);
            const double psnr = picture_psnr({shown, shown + original.size()}, original, each.width, each.height);
            EXPECT_GT(psnr, 30);
            EXPECT_NEAR(coded[0].frame.enc_psnr, psnr, is_reference ? 2 : 4);
        }
    }
}

// One decoder gets the whole stream, the other just the pictures of layer 0. The second can
// succeed only if the base layer doesn't predict from an upper one.
TEST(vp8, who_leaves_out_upper_layers_sees_the_others)
{
    for (int mode = 1; mode <= 5; ++mode) {
        SCOPED_TRACE(mode);
        encoder encoder;
        decoder all, base;
        encoder.param.encoder_param.vpx_temporal_mode = static_cast<int8_t>(mode);
        ASSERT_EQ(encoder.open(), PJ_SUCCESS);
        all.open();
        base.open();
        std::vector<int> layers;
        for (int number = 0; number < 32; ++number) {
            const coded_picture coded = encoder.encode(moving_picture(WIDTH, HEIGHT, number), {.frame_hash = true});
            ASSERT_EQ(encoder.status, PJ_SUCCESS);
            EXPECT_EQ(all.receive(coded), PJ_SUCCESS);
            layers.push_back(layer_of(coded));
            if (layers.back() == 0) {
                EXPECT_EQ(base.receive(coded), PJ_SUCCESS);
            }
        }
        // Row mode - 1 is the order in which the layers repeat. In mode 5 the pictures 0, 8, 16
        // and 24 are of layer 0, so `base` sees 4 of the 32.
        const std::vector<int> patterns[] = {{0, 1}, {0, 1, 1}, {0, 1}, {0, 2, 1, 2}, {0, 3, 2, 3, 1, 3, 2, 3}};
        std::vector<int> expected;
        for (size_t i = 0; i < layers.size(); ++i)
            expected.push_back(patterns[mode - 1][i % patterns[mode - 1].size()]);
        EXPECT_EQ(layers, expected);
    }
}

// ---- packets ----

TEST(vp8, pictures_are_cut_as_the_parameters_say)
{
    const struct {
        bool equalize;
        uint32_t least_count, mtu;
        int mode;
    } cases[] = {{false, 1, 1200, 0}, {true, 1, 1200, 0}, {true, 1, 1200, 1}, {false, 12, 1200, 0}};
    for (const auto& each : cases) {
        encoder encoder;
        encoder.param.enc_mtu = each.mtu;
        encoder.param.enc_fmt.vid.avg_bps = 1'500'000;
        encoder.param.encoder_param.equalize_packet_sizes = each.equalize;
        encoder.param.encoder_param.min_packets_per_frame = each.least_count;
        encoder.param.encoder_param.vpx_temporal_mode = static_cast<int8_t>(each.mode);
        encoder.open();
        const coded_picture coded = encoder.encode(moving_picture(WIDTH, HEIGHT, 0));
        ASSERT_GT(coded.size(), 2);
        // Without layers the descriptor is one byte. With layers there are also the extension
        // byte, the picture id, the layer 0 index and the layer byte.
        const size_t descriptor = each.mode ? 5 : 1;
        size_t size = 0;
        for (const video_packet& packet : coded)
            size += packet.payload.size() - descriptor;
        const bool is_equal = each.equalize || each.least_count > 1;
        // Rounded up: 10,000 bytes with an MTU of 1200 and a descriptor of 1 give (10,000 + 1198)
        // / 1199 = 9 packets. Cut equally, the largest has 10,008 / 9 + 1 = 1113 bytes; with at
        // least 12 packets it has 10,011 / 12 + 1 = 835.
        const size_t count =
            std::max<size_t>((size + each.mtu - descriptor - 1) / (each.mtu - descriptor), each.least_count);
        const size_t largest = is_equal ? (size + count - 1) / count + descriptor : each.mtu;
        for (size_t i = 0; i + 1 < coded.size(); ++i)
            EXPECT_EQ(coded[i].payload.size(), largest);
        EXPECT_EQ(coded.size(), count);
        // The mask leaves out the extension bit, which differs between the cases. What remains
        // marks the first packet as the start of partition 0, and the second as its continuation.
        EXPECT_EQ(coded[0].payload[0] & 0x3F, 0x10);
        EXPECT_EQ(coded[1].payload[0] & 0x3F, 0x00);
    }
}

TEST(vp8, payloads_tell_what_they_are)
{
    using bytes = std::vector<uint8_t>;
    // In the third row 0x90 has the extension and start bits, and 0xE0 announces picture id 5,
    // layer 0 index 7 and a byte whose top two bits give layer 1. In the fourth the top bit of
    // 0x81 means a long picture id, so 0x01 and 0x02 make 0x102.
    const struct {
        bytes payload;
        // Whether the key flag is read from the VP8 data, where a lowest bit of 0 means key, and
        // that only at the start of a partition. Otherwise the descriptor's non-reference bit
        // decides: 0x10 counts as key, 0x30 doesn't.
        bool reads_frame;
        pj_status_t status;
        int key, flags, layer, tl0picidx, picture_id, offset;
    } cases[] = {
        {{0x10}, false, PJ_SUCCESS, 1, 0x1, 0, 0, 0, 1},
        {{0x30}, false, PJ_SUCCESS, 0, 0x1, 0, 0, 0, 1},
        {{0x90, 0xE0, 0x05, 0x07, 0x60}, false, PJ_SUCCESS, 1, 0xF, 1, 7, 5, 5},
        {{0x80, 0x80, 0x81, 0x02}, false, PJ_SUCCESS, 1, 0, 0, 0, 0x102, 4},
        {{0x10, 0x00}, true, PJ_SUCCESS, 1, 0x1, 0, 0, 0, 1},
        {{0x10, 0x01}, true, PJ_SUCCESS, 0, 0x1, 0, 0, 0, 1},
        {{0x00, 0x00}, true, PJ_SUCCESS, 0, 0, 0, 0, 0, 1},
        {{0x90, 0xE0, 0x05}, false, PJ_EEOF, 0, 0xF & ~0x4, 0, 0, 5, 3},
        {{}, false, PJ_EEOF, 0, 0, 0, 0, 0, 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::PrintToString(each.payload));
        decoder decoder;
        decoder.param.pt_remap_mode = each.reads_frame;
        decoder.open();
        // Nothing is set here, so the codec must fill the fields also when it fails: a payload cut
        // after the picture id still reports id 5 and offset 3.
        pjmedia_vid_codec_frame_info info;
        // An empty vector may have no address, so the length of 0 goes with a valid one.
        const uint8_t none = 0;
        const uint8_t* const data = each.payload.empty() ? &none : each.payload.data();
        EXPECT_EQ(decoder->get_frame_info(*decoder, PJMEDIA_PT_VP8, data, each.payload.size(), &info), each.status);
        EXPECT_THAT((std::array{info.key, info.flags, int32_t{info.temporal_layer}, int32_t{info.tl0picidx},
                                int32_t{info.picture_id}, info.payload_offset}),
                    ElementsAre(each.key, each.flags, each.layer, each.tl0picidx, each.picture_id, each.offset));
    }
}

// ---- long-term references ----

/// Names the reference that the picture is to be predicted from.
pjmedia_frame ltrp_from(const coded_picture& kept)
{
    // `kept` must have a packet, as index and id are taken from the first. encode fills in the
    // picture, so these wishes carry the reference alone.
    pjmedia_frame wishes;
    wishes.is_ltrp = true;
    wishes.ltrp_ref_index = kept[0].frame.ltr_index;
    wishes.ltrp_ref_id = kept[0].frame.ltr_rtp_id;
    return wishes;
}

// A round has 30 numbers, and there are ten. From 10 on a picture is saved, or the next one when
// the encoder skips it; from 20 on the saved one is asked for until a picture comes.
TEST(vp8, one_picture_from_a_reference_mends_a_loss)
{
    for (const int mode : {0, 1, 4}) {
        SCOPED_TRACE(mode);
        encoder encoder;
        decoder decoder;
        encoder.param.common_param.enable_ltr_pool = decoder.param.common_param.enable_ltr_pool = true;
        encoder.param.encoder_param.vpx_temporal_mode = static_cast<int8_t>(mode);
        // Some pictures are left out, also of those that are to mend something.
        encoder.param.encoder_param.vpx_drop_frame_threshold = 60;
        encoder.param.enc_fmt.vid.avg_bps = 60'000;
        ASSERT_EQ(encoder.open(), PJ_SUCCESS);
        encoder.param.enc_fmt.vid.key_frame_interval = 100;
        ASSERT_EQ(encoder.modify(), PJ_SUCCESS);
        ASSERT_EQ(decoder.open(), PJ_SUCCESS);
        coded_picture kept;
        int mended = 0, left_out = 0;
        for (int number = 0; number < 300; ++number) {
            // A picture is kept, those after it are lost, and the next one is predicted from the kept one.
            const bool is_time_to_keep = number % 30 >= 10, is_time_to_mend = number % 30 >= 20;
            const bool is_wanted = !kept.empty() && is_time_to_mend;
            const vpx_encode_opt options = {.frame_hash = true, .save_ltr = kept.empty() && is_time_to_keep};
            const coded_picture coded = encoder.encode(moving_picture(WIDTH, HEIGHT, number), options,
                                                       is_wanted ? ltrp_from(kept) : pjmedia_frame{});
            if (encoder.status) {
                // A picture left out to save bits is no failure. `kept` stays as it was, so the
                // next number tries again to save or to mend.
                ASSERT_EQ(encoder.status, PJMEDIA_CODEC_ENOOUTPUT);
                left_out += is_wanted;
                continue;
            }
            if (!kept.empty() && !is_wanted)
                continue;
            ASSERT_EQ(coded[0].frame.is_ltrp, is_wanted);
            ASSERT_EQ(coded[0].frame.ltr_info_valid, options.save_ltr);
            ASSERT_EQ(decoder.receive(coded), PJ_SUCCESS) << number;
            EXPECT_EQ(decoder.picture.ltr_info_valid, options.save_ltr);
            kept = options.save_ltr ? coded : coded_picture{};
            mended += is_wanted;
            // Goes on to the next round: mended at 23, `number` becomes 29 and the loop makes it
            // 30.
            if (is_wanted)
                number += 29 - number % 30;
        }
        EXPECT_GE(mended, 8);
        EXPECT_GT(left_out, 0);
    }
}

// The pool has two places. A request must end either in a picture from the reference or in a key
// picture, and the second lambda checks that exactly one of them happened.
TEST(vp8, a_key_picture_comes_when_the_reference_can_not_serve)
{
    encoder encoder;
    encoder.param.common_param.enable_ltr_pool = true;
    encoder.param.encoder_param.ltr_pool_ring_buf_max_frames = 2;
    encoder.open();
    const auto keep = [&] { return encoder.encode(moving_picture(WIDTH, HEIGHT, 0), {.save_ltr = true}); };
    const auto encode = [&](const coded_picture& kept, uint32_t width = WIDTH, uint32_t height = HEIGHT) {
        const coded_picture coded = encoder.encode(moving_picture(width, height, 1), {}, ltrp_from(kept));
        const pjmedia_frame& frame = coded.at(0).frame;
        EXPECT_NE(frame.is_ltrp, frame.ltrp_fallback);
        EXPECT_EQ(is_key(coded), frame.ltrp_fallback);
        return std::pair{frame.is_ltrp, frame.pause_all_ltrp};
    };
    const coded_picture first = keep(), second = keep();
    EXPECT_TRUE(encoder->can_use_ltr(*encoder, first[0].frame.ltr_index, first[0].frame.ltr_rtp_id));
    EXPECT_EQ(encode(first), std::pair(true, false));
    coded_picture other = first;
    ++other[0].frame.ltr_rtp_id;
    EXPECT_EQ(encode(other), std::pair(false, false));
    // With both places taken, the older one gives way. `second` stays usable, also after the key
    // pictures that the failed requests bring.
    keep();  // in its place
    EXPECT_FALSE(encoder->can_use_ltr(*encoder, first[0].frame.ltr_index, first[0].frame.ltr_rtp_id));
    EXPECT_EQ(encode(first), std::pair(false, false));

    encoder->request_key_frame(*encoder, 1);  // a reference does as well
    EXPECT_EQ(encode(second), std::pair(true, false));
    // With 0 nothing but a key picture will do, though `second` could still serve.
    encoder->request_key_frame(*encoder, 0);
    EXPECT_EQ(encode(second), std::pair(false, false));

    // A reference of 640 x 360 can't serve pictures of 360 x 640. This sets pause_all_ltrp as
    // well, which a wrong id or a lost place doesn't.
    encoder.param.enc_fmt.vid.width = HEIGHT;
    encoder.param.enc_fmt.vid.height = WIDTH;
    encoder.modify();
    EXPECT_EQ(encode(second, HEIGHT, WIDTH), std::pair(false, true));
}

/// Other senders change the probabilities from picture to picture, and go back to the first ones for a picture that
/// comes from a reference.
TEST(vp8, references_serve_senders_of_other_habits)
{
    const i420_picture grey(WIDTH * HEIGHT * 3 / 2, 128);
    vpx_codec_enc_cfg_t config;
    vpx_codec_enc_config_default(vpx_codec_vp8_cx(), &config, 0);
    config.g_w = WIDTH;
    config.g_h = HEIGHT;
    // Without lag a packet comes out for the picture just put in, which the lambda relies on when
    // it takes the first one.
    config.g_lag_in_frames = 0;
    vpx_codec_ctx_t sender = {};
    ASSERT_EQ(vpx_codec_enc_init(&sender, vpx_codec_vp8_cx(), &config, 0), VPX_CODEC_OK);
    int64_t time = 0;
    const auto encode = [&](const i420_picture& picture, vpx_enc_frame_flags_t flags) {
        vpx_image_t image;
        vpx_img_wrap(&image, VPX_IMG_FMT_I420, WIDTH, HEIGHT, 1, const_cast<uint8_t*>(picture.data()));
        EXPECT_EQ(vpx_codec_encode(&sender, &image, time++, 1, flags, VPX_DL_REALTIME), VPX_CODEC_OK);
        vpx_codec_iter_t iterator = nullptr;
        const vpx_codec_cx_pkt_t* const packet = vpx_codec_get_cx_data(&sender, &iterator);
        const auto* const data = static_cast<const uint8_t*>(packet->data.frame.buf);
        coded_picture coded(1);
        coded[0].payload = {0x10};
        coded[0].payload.insert(coded[0].payload.end(), data, data + packet->data.frame.sz);
        coded[0].frame.size = coded[0].payload.size();
        coded[0].frame.frame_hash_valid = true;
        // Hashes the picture as the sender itself would show it, so the decoder is checked against
        // libvpx and not against its own encoder.
        coded[0].frame.frame_hash = ko_vpx_frame_hash(*vpx_codec_get_preview_frame(&sender));
        return coded;
    };

    decoder decoder;
    decoder.param.common_param.enable_ltr_pool = true;
    decoder.open();
    i420_picture memory(KO_LTR_FRAME_BUFFER_SIZE);
    ltr_frame kept;
    kept.frame_buf = memory.data();
    for (int number = 0; number < 80; ++number) {
        const int phase = number % 20;
        const i420_picture picture = moving_picture(WIDTH, HEIGHT, number);
        if (phase == 15) {
            // The grey key picture is never sent. It brings the sender's probabilities back to the
            // first ones, and then the kept picture takes its place as the last reference, so this
            // order matters.
            encode(grey, VPX_EFLAG_FORCE_KF | VP8_EFLAG_NO_UPD_ENTROPY);
            ko_vpx_set_last(&sender, kept);
        }
        coded_picture coded = encode(picture, phase == 15 ? 0x12A0000 : 0);
        // Copied after encoding, so it is the coded form of this picture, the one that the decoder
        // is told to keep at index 3.
        if (phase == 10) {
            ko_vpx_copy_last(&sender, WIDTH, HEIGHT, &kept);
            coded[0].frame.ltr_info_valid = true;
            coded[0].frame.ltr_index = 3;
        }
        coded[0].frame.is_ltrp = phase == 15;
        coded[0].frame.ltrp_ref_index = 3;
        // Phases 11 to 14 are lost. The picture at 15 must decode nonetheless, and those after it
        // build on it.
        if (phase <= 10 || phase >= 15) {
            ASSERT_EQ(decoder.receive(coded), PJ_SUCCESS) << number;
        }
    }
    vpx_codec_destroy(&sender);
}

// ---- what goes wrong ----

TEST(vp8, pictures_that_can_not_be_decoded_are_told)
{
    encoder encoder;
    decoder decoder;
    encoder.param.common_param.enable_ltr_pool = decoder.param.common_param.enable_ltr_pool = true;
    encoder.open();
    decoder.open();
    const coded_picture key = encoder.encode(moving_picture(WIDTH, HEIGHT, 0));
    const coded_picture second = encoder.encode(moving_picture(WIDTH, HEIGHT, 1), {.frame_hash = true});
    EXPECT_EQ(decoder.receive(second), PJMEDIA_CODEC_EKEYFRAMENEEDED);  // nothing came before
    EXPECT_EQ(decoder.receive(key), PJ_SUCCESS);
    coded_picture other = second;
    ++other[0].frame.frame_hash;
    EXPECT_EQ(decoder.receive(other), PJMEDIA_CODEC_EHASHMISMATCH);
    EXPECT_EQ(decoder.receive(key), PJ_SUCCESS);

    coded_picture lost = second;
    lost[0].frame.is_ltrp = true;
    lost[0].frame.ltrp_ref_index = 9;
    EXPECT_EQ(decoder.receive(lost), PJMEDIA_CODEC_EFAILEDLTRP);
    EXPECT_TRUE(decoder.picture.ltr_missing);
    EXPECT_EQ(decoder.receive(second), PJMEDIA_CODEC_EKEYFRAMENEEDED);  // it relies on the one before

    EXPECT_EQ(decoder.receive(key), PJ_SUCCESS);
    coded_picture cut = key;
    cut.resize(1);
    // One byte of descriptor and seven of VP8 data, fewer than the ten with which a key picture
    // begins. The frame's size has to shrink too, as that is the length decode is given.
    cut[0].payload.resize(8);
    cut[0].frame.size = 8;
    EXPECT_EQ(decoder.receive(cut), PJMEDIA_CODEC_EKEYFRAMENEEDED);
    EXPECT_EQ(decoder.receive(second), PJMEDIA_CODEC_EKEYFRAMENEEDED);
    EXPECT_EQ(decoder.receive(key), PJ_SUCCESS);
    EXPECT_EQ(decoder.receive(second), PJ_SUCCESS);

    // A size that nobody could show costs neither time nor memory.
    coded_picture huge = key;
    // After the descriptor, bytes 6 and 7 of a key picture hold the width, low byte first: 0x050A
    // is 1290.
    huge[0].payload[1 + 6] = 0x0A;
    huge[0].payload[1 + 7] = 0x05;
    EXPECT_EQ(decoder.receive(huge), PJ_ENOTSUP);
    EXPECT_EQ(decoder.receive(key), PJ_SUCCESS);

    pjmedia_vid_codec_stats stats;
    decoder->get_stat(*decoder, PJMEDIA_DIR_DECODING, &stats);
    // Six of the receive calls above succeeded. Seven did not, and the 4 below shows that the
    // statistics don't count each refusal as a failure.
    EXPECT_EQ(stats.dec.frame_count, 6);
    EXPECT_EQ(stats.dec.failure_count, 4);
}

TEST(vp8, what_can_not_be_opened_or_changed_is_refused)
{
    video_encoder vp9_encoder(PJMEDIA_FORMAT_VP9);
    EXPECT_EQ(vp9_encoder.open(), PJMEDIA_CODEC_EFAILED);
    video_decoder vp9_decoder(PJMEDIA_FORMAT_VP9);
    EXPECT_EQ(vp9_decoder.open(), PJ_ENOMEM);

    encoder encoder;
    encoder.param.enc_mtu = 1500;
    ASSERT_EQ(encoder.open(), PJ_SUCCESS);
    // open writes the MTU that it really uses back into the caller's parameters.
    EXPECT_EQ(encoder.param.enc_mtu, 1380);
    encoder.param.enc_fmt.vid.width = 1920;
    // A refused change must leave the running codec at 640 x 360: a picture of that size still
    // passes, and one of 640 x 640 doesn't.
    EXPECT_EQ(encoder.modify(), PJMEDIA_CODEC_EFAILED);
    encoder.encode(moving_picture(WIDTH, HEIGHT, 0));  // it goes on as before
    EXPECT_EQ(encoder.status, PJ_SUCCESS);
    encoder.encode(moving_picture(WIDTH, WIDTH, 0));
    EXPECT_EQ(encoder.status, PJMEDIA_CODEC_EFAILED);
}

// Combines unusual settings with forced key pictures at 0 and 15, references saved at 3 and 18,
// and predictions from them at 10 and 25. No picture may be missing or fail to decode.
TEST(vp8, pictures_come_whatever_the_settings)
{
    const struct {
        const char* what;
        void (*set)(pjmedia_vid_codec_param& param);
    } cases[] = {
        {"pictures that come late", [](auto& param) { param.encoder_param.unread_vpx_g_lag_in_frames = 5; }},
        {"more threads than the library has",
         [](auto& param) {
             param.cpu_count = 200;
             param.encoder_param.vpx_enc_thread_multiplier = 1;
             param.encoder_param.vpx_enc_max_threads = 0;
         }},
        {"next to no bits",
         [](auto& param) {
             param.enc_fmt.vid.avg_bps = 900;
             param.encoder_param.vpx_temporal_mode = 5;
         }},
        {"sizes that the library chooses", [](auto& param) { param.encoder_param.vpx_rc_resize_allowed = 1; }},
        {"and references",
         [](auto& param) {
             param.encoder_param.vpx_rc_resize_allowed = 1;
             param.common_param.enable_ltr_pool = true;
         }},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        encoder encoder;
        decoder decoder;
        encoder.param.enc_fmt.vid.avg_bps = 40'000;  // too little for key frames of this size
        // Comes after the bit rate, because a case may replace it, as the one with 900 does.
        each.set(encoder.param);
        decoder.param.common_param = encoder.param.common_param;
        ASSERT_EQ(encoder.open(), PJ_SUCCESS);
        ASSERT_EQ(decoder.open(), PJ_SUCCESS);
        coded_picture kept;
        for (int number = 0; number < 30; ++number) {
            const vpx_encode_opt options = {
                .force_key_frame = number % 15 == 0, .psnr = true, .frame_hash = true, .save_ltr = number % 15 == 3};
            const bool is_wanted = number % 15 == 10 && !kept.empty();
            const coded_picture coded = encoder.encode(moving_picture(WIDTH, HEIGHT, number * 5), options,
                                                       is_wanted ? ltrp_from(kept) : pjmedia_frame{});
            ASSERT_EQ(encoder.status, PJ_SUCCESS);
            ASSERT_EQ(decoder.receive(coded), PJ_SUCCESS) << number;
            EXPECT_EQ(coded[0].frame.is_ltrp, is_wanted);
            // When the library codes another size, there is no original of that size to compare
            // with, and the PSNR isn't a number.
            EXPECT_EQ(std::isnan(coded[0].frame.enc_psnr), decoder.picture.width != WIDTH);
            if (coded[0].frame.ltr_info_valid)
                kept = coded;
        }
    }
}

TEST(vp8, pictures_are_whole_again_when_the_library_may_not_choose_their_size)
{
    encoder encoder;
    decoder decoder;
    encoder.param.enc_fmt.vid.avg_bps = 40'000;  // too little for key frames of this size
    encoder.param.encoder_param.vpx_rc_resize_allowed = 1;
    ASSERT_EQ(encoder.open(), PJ_SUCCESS);
    ASSERT_EQ(decoder.open(), PJ_SUCCESS);
    // A call starts at 0 with a forced key picture, and VP8 can change the size only in key
    // pictures. Of 31 pictures 0, 15 and 30 are such, which gives the library chances to shrink;
    // after modify a single one must show the full width.
    const auto width_after = [&](int count) {
        for (int i = 0; i < count; i++)
            decoder.receive(encoder.encode(moving_picture(WIDTH, HEIGHT, i * 5), {.force_key_frame = i % 15 == 0}));
        return decoder.picture.width;
    };
    EXPECT_LT(width_after(31), WIDTH);
    encoder.param.encoder_param.vpx_rc_resize_allowed = 0;
    ASSERT_EQ(encoder.modify(), PJ_SUCCESS);
    EXPECT_EQ(width_after(1), WIDTH);
}

TEST(vp8, noise_is_reduced_after_the_size_changed_without)
{
    encoder encoder;
    decoder decoder;
    decoder.open();
    // The third step changes the size while noise reduction is off, and the fourth turns it on
    // again. What was set up for 160 x 96 must not be used for 1280 x 720.
    const struct {
        uint32_t width, height;
        int sensitivity;
    } steps[] = {{160, 96, 3}, {160, 96, 0}, {1280, 720, 0}, {1280, 720, 3}};
    encoder.param.enc_fmt.vid.width = 160;
    encoder.param.enc_fmt.vid.height = 96;
    encoder.open();
    for (const auto& [width, height, sensitivity] : steps) {
        encoder.param.enc_fmt.vid.width = width;
        encoder.param.enc_fmt.vid.height = height;
        encoder.param.encoder_param.vpx_noise_sensitivity = sensitivity;
        ASSERT_EQ(encoder.modify(), PJ_SUCCESS);
        for (int number = 0; number < 3; ++number)
            ASSERT_EQ(decoder.receive(encoder.encode(moving_picture(width, height, number), {.frame_hash = true})),
                      PJ_SUCCESS);
    }
}

TEST(vp8, a_region_of_interest_looks_better)
{
    // The region lies on macroblock borders: 160 and 96 are 10 and 6 times 16. In the film someone
    // enters it from the right, with the left edge at 320 in picture 0 and at 233 in picture 29.
    constexpr int LEFT = 160, TOP = 96, SIDE = 160;
    const auto quality = [](bool with_region) {
        encoder encoder;
        decoder decoder;
        auto& settings = encoder.param.encoder_param;
        settings.enable_roi_encoding = true;
        settings.vpx_roi_delta_qp = -20;
        settings.vpx_bg_delta_qp = 5;
        encoder.param.enc_fmt.vid.avg_bps = 150'000;
        encoder.open();
        decoder.open();
        // The corners belong to the region, hence the - 1: it reaches from 160, 96 to 319, 255.
        const vpx_roi_region region = {1, LEFT, TOP, LEFT + SIDE - 1, TOP + SIDE - 1};
        EXPECT_EQ(encoder->set_roi(*encoder, &encoder.param, &region, with_region), PJ_SUCCESS);
        double error = 0;
        for (int number = 0; number < 30; ++number) {
            const i420_picture original = moving_picture(WIDTH, HEIGHT, number);
            EXPECT_EQ(decoder.receive(encoder.encode(original)), PJ_SUCCESS);
            const auto* const shown = static_cast<const uint8_t*>(decoder.picture.buf);
            // Row 96 of 640 bytes plus 160 is 61,600, within the first plane, so brightness alone
            // is compared. The sum is an error, and less is better.
            const size_t start = TOP * WIDTH + LEFT;
            error += static_cast<double>(
                libyuv::ComputeSumSquareErrorPlane(shown + start, WIDTH, &original[start], WIDTH, SIDE, SIDE));
        }
        return error;
    };
    EXPECT_LT(quality(true), 0.85 * quality(false));
}

TEST(vp8, others_ask_and_change_while_pictures_are_coded)
{
    encoder encoder;
    decoder decoder;
    encoder.param.common_param.enable_ltr_pool = decoder.param.common_param.enable_ltr_pool = true;
    encoder.open();
    decoder.open();
    // Declared after both codecs, so it is stopped and joined before they are destroyed. It
    // changes its own copy of the encoder's parameters.
    std::jthread others([&](const std::stop_token& stop) {
        pjmedia_vid_codec_param param = encoder.param;
        pjmedia_vid_codec_stats stats;
        uint16_t id = 0;
        while (!stop.stop_requested()) {
            param.enc_fmt.vid.avg_bps = 200'000 + param.enc_fmt.vid.avg_bps % 7 * 10'000;
            encoder->modify(*encoder, &param);
            encoder->request_key_frame(*encoder, 1);
            // 65,500 is the first sequence number of video_encoder, and so the id that goes with
            // the first saved picture.
            encoder->request_ltrp(*encoder, PJMEDIA_DIR_ENCODING, 1, 65'500);
            encoder->can_use_ltr(*encoder, 1, 65'500);
            encoder->get_stat(*encoder, PJMEDIA_DIR_ENCODING, &stats);
            encoder->reset_stat(*encoder);
            decoder->get_stat(*decoder, PJMEDIA_DIR_DECODING, &stats);
            decoder->hold_ltr_frame(*decoder, 1, &id);
            decoder->copy_settings(*decoder, &decoder.param);
        }
    });
    for (int number = 0; number < 20; ++number)
        EXPECT_EQ(decoder.receive(encoder.encode(moving_picture(WIDTH, HEIGHT, number), {.save_ltr = true})),
                  PJ_SUCCESS);
    // The other thread still runs here, so its calls must also be harmless on closed codecs.
    encoder->close(*encoder);
    decoder->close(*decoder);
}

}  // namespace
