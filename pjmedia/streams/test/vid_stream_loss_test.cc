/// Video calls over bad networks.

#include <random>
#include <set>

#include <pjmedia/bwe.h>
#include <pjmedia/receive_estimators.h>

#include "video_call.h"

namespace {

/// Loses each so many-th packet of pictures when it is sent for the first time.
std::function<bool(const pjmedia_rtp_header*)> each(int interval)
{
    // Payload type 103 is tested first, so those packets pass without being counted. With an
    // interval of 7, the 7th, 14th and 21st of the others are lost. Every function returned has a
    // count of its own that starts at 0.
    return [interval, count = 0](const pjmedia_rtp_header* packet) mutable {
        return pjmedia_rtp_payload_type(packet) != 103 && ++count % interval == 0;
    };
}

/// Loses packets, and delays them, by chance.
void spoil(test_network* network, int percent_lost, int delay_ms, int jitter_ms, unsigned seed)
{
    // Parameters are captured by value because the network calls this long after spoil() has
    // returned. The fixed seed makes a run draw the same numbers each time.
    network->loses = [=, random = std::mt19937(seed)](int) mutable {
        return static_cast<int>(random() % 100) < percent_lost;
    };
    // A second generator with the same seed, so drawing a delay doesn't shift the sequence that
    // decides about losses. The + 1 makes the full jitter possible: 35 and 10 give 35 to 45 ms.
    network->delay_ms = [=, random = std::mt19937(seed)](int) mutable {
        return delay_ms + static_cast<int>(random() % static_cast<unsigned>(jitter_ms + 1));
    };
}

/// Of what comes in. It outlives the streams.
class test_estimator {
public:
    test_estimator()
    {
        ko_bwe_params params;
        params.bwe_impl = 2;
        params.webrtc.bwe_mode = 2;  // sound and pictures
        estimator_ = webrtc_bwe_create(pool_, 96'000, params);
    }
    // The body of the destructor runs before members are destroyed, so the pool is still there
    // when the estimator goes.
    ~test_estimator() { bwe_destroy(estimator_); }
    rbwe* get() const { return estimator_; }

private:
    test_pool pool_;
    rbwe* estimator_ = nullptr;
};

}  // namespace

// Each case leaves one way of repair open and then checks three things: enough pictures arrive,
// they look right, and the sender made no key frame beyond the first. The last check shows that
// the repair itself worked, and not a fresh start.
TEST(VideoLosses, ArePutRightWithoutKeyFrames)
{
    struct {
        const char* what;
        int delay_ms;
        bool has_fec;
        bool has_nack;
        bool has_session_for_nack;
        bool bob_has_camera;
        uint32_t format;
    } const cases[] = {
        {"sent again", 20, false, true, false, true, PJMEDIA_FORMAT_H264},
        {"sent again, without delay", 0, false, true, false, true, PJMEDIA_FORMAT_VP8},
        {"sent again to who has no camera", 20, false, true, false, false, PJMEDIA_FORMAT_H264},
        {"sent again apart", 20, false, true, true, true, PJMEDIA_FORMAT_H264},
        {"rebuilt", 20, true, false, false, true, PJMEDIA_FORMAT_H264},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        test_video_call call;
        // Some 55 packets are left before the 16-bit number wraps to 0. With each 7th lost, there
        // are gaps on both sides of the wrap.
        call.info.carried.last_tx_seq[0] = 65'480;  // so that the numbers begin anew between losses
        call.info.fec_is_on = c.has_fec;
        call.info.fec.fec_ratio = 0.5;
        call.info.tuning.strm_param.nack_enabled = c.has_nack;
        // Key frames may be requested wherever packets can be, so the limit on key frames below
        // means something. In the parity case both are off, and nothing but parity can help.
        call.info.tuning.strm_param.pli_enabled = c.has_nack;
        call.info.tuning.oob_nack_cache = c.has_session_for_nack ? 50 : 0;
        call.bob.has_camera = c.bob_has_camera;
        for (test_viewer* viewer : {&call.alice, &call.bob})
            viewer->transport.network.delay_ms = [&](int) { return c.delay_ms; };
        // Only the first sending is lost, so a packet that is sent again gets through.
        call.alice.transport.network.loses_first = each(7);
        call.begin(c.format);
        call.run(4000);
        EXPECT_GE(call.bob.seen.size(), 35U);  // of 60
        EXPECT_GT(call.bob.worst_psnr(), 28);
        EXPECT_LE(call.alice.stat(call.alice.own).enc.key_frames.count, 1U);
        const pjmedia_vid_dec_stat stat = call.bob.stat(call.bob.other).dec;
        // Makes sure that the intended repair did the work: packets rebuilt from parity in the one
        // case, answers to requests in the others.
        EXPECT_GT(c.has_fec ? stat.recovered : stat.answers, 5U);
    }
}

/// Otherwise parity comes only with later pictures.
TEST(VideoLosses, DontDelayAKeyFrameThatHasItsOwnParity)
{
    for (const bool has_own_parity : {true, false}) {
        SCOPED_TRACE(has_own_parity);
        test_video_call call;
        // With both kinds of request off, the lost packet can come back only through parity.
        call.info.tuning.strm_param.nack_enabled = call.info.tuning.strm_param.pli_enabled = false;
        call.begin(PJMEDIA_FORMAT_H264);
        // Has to follow begin(), as it works on the stream of a running call.
        pjmedia_vid_stream_set_fec_ratio(call.alice.own, 0.1F, has_own_parity, PJMEDIA_RTP_FEC_RANDOM);
        // Loses one packet in the whole call, the second. Unlike each(), it counts every payload
        // type.
        call.alice.transport.network.loses_first = [count = 0](const pjmedia_rtp_header*) mutable {
            return ++count == 2;
        };
        // Long enough for two or three pictures at 15 a second, too short for parity that is
        // spread over later ones to complete the first.
        call.run(150);
        EXPECT_EQ(call.bob.seen.size(), has_own_parity ? 1U : 0U);
    }
}

/// Also by who has no camera, from which reports would go out. In a group it must not slow others down.
TEST(VideoLosses, BringTheEstimateOfWhatTheNetworkCarries)
{
    for (const bool is_group : {false, true}) {
        SCOPED_TRACE(is_group);
        // Declared before the call, so it is destroyed after it: the streams hold a bare pointer
        // to it.
        const test_estimator estimator;
        test_video_call call;
        call.info.receive_bwe = estimator.get();
        call.info.bwe_start_bitrate = 300'000;
        call.info.fec_is_on = false;
        call.info.is_group_call = is_group;
        call.info.tuning.disable_rtcp_remb = is_group;  // headers are to tell it, which only works between two
        call.bob.has_camera = false;
        call.alice.transport.network.loses_first = each(7);

        // Carol is a third member without streams: just an RTCP session with an SSRC of its own
        // that takes 0x2000 for its peer and parses what bob sends.
        pjmedia_rtcp_setting setting;
        pjmedia_rtcp_setting_default(&setting);
        setting.ssrc = 0x3000;
        pjmedia_rtcp_sender carol_sends;
        pjmedia_rtcp_sender_init(&carol_sends, &setting);
        pjmedia_rtcp_session carol;
        pjmedia_rtcp_session_setup(&carol, &setting, &carol_sends, false);
        carol.peer_ssrc = 0x2000;
        if (is_group)
            call.bob.transport.network.overhear = [&carol](std::vector<uint8_t> rtcp) {
                pjmedia_rtcp_parse_compound(&carol, rtcp.data(), rtcp.size(), false, true, 0);
            };

        call.begin(PJMEDIA_FORMAT_H264);
        call.run(1000);
        EXPECT_GT(call.alice.session.stat.tx.remb.total.last, 0);
        // Gives the next check its weight: that carol took no estimate says something only if
        // reports did reach her. Between two, nothing is passed on to her and the count stays 0.
        EXPECT_EQ(carol.stat.rtcp.received > 0, is_group);
        EXPECT_EQ(carol.stat.tx.remb.total.count, 0U) << "it is about alice's pictures";
    }
}

/// Estimators judge each stream by itself, and parity comes too seldom to tell anything.
TEST(VideoLosses, AreRebuiltFromWhatEstimatorsTakeForPictures)
{
    // Functions in the tables are plain pointers, so their lambdas can't capture anything. What
    // they share has to be static.
    static std::set<uint32_t> ssrcs;
    static constexpr rbwe_stream_op STREAM_OP = {.incoming_packets = [](rbwe_stream*, auto packets) {
        for (const rbwe_packet_info& each : packets)
            ssrcs.insert(each.ssrc);
    }};
    static rbwe_stream stream = {.op = &STREAM_OP};
    // Hands out the same stream whatever the SSRC, so that packets of all attached streams end up
    // in the one set.
    static constexpr rbwe_op OP = {.attach_stream = [](rbwe*, uint32_t, bool) { return &stream; }};
    rbwe estimator = {.op = &OP};
    test_video_call call;
    call.info.receive_bwe = &estimator;
    call.info.fec_is_on = true;
    call.info.fec.fec_ratio = 0.5;
    call.bob.has_camera = false;
    call.begin(PJMEDIA_FORMAT_H264);
    call.run(1000);
    // Parity under an SSRC of its own would make it 2, and an estimator that got no packets would
    // leave it at 0.
    EXPECT_EQ(ssrcs.size(), 1U);
}

/// Before the next whole report comes.
TEST(VideoLosses, AreToldInHeadersWhileTheyLast)
{
    constexpr int TIMES_AND_LOSSES = 2;
    const test_estimator estimator;
    test_video_call call;
    call.info.receive_bwe = estimator.get();
    call.info.bwe_start_bitrate = 300'000;
    call.info.fec_is_on = false;
    // Extension numbers start at 1 and bits at 0, hence the - 1. The other extensions stay on.
    call.info.rtp_ext_mask |= 1 << (PJMEDIA_RTP_EXT_FAST_RR - 1);
    call.info.tuning.enable_fast_rr = true;
    call.info.tuning.fast_rr_send_interval_ms = 200;
    call.info.tuning.fast_rr_params.payload_type = TIMES_AND_LOSSES;
    call.begin(PJMEDIA_FORMAT_H264);
    // A reference, so each check reads the value as it is after the latest run.
    const uint32_t& told = call.alice.session.stat.tx.fast_rr_loss;  // of 256
    call.run(2000);
    EXPECT_EQ(told, 0U);
    call.alice.transport.network.loses_first = each(3);
    call.run(1200);
    // One in three lost would be about 85 of 256. The limit is lower because packets that each()
    // doesn't count dilute the share.
    EXPECT_GT(told, 50U);
    call.alice.transport.network.loses_first = [](const pjmedia_rtp_header*) { return false; };
    call.run(1600);
    // Back to 0 although packets were lost before: the value covers a recent span and not the
    // whole call.
    EXPECT_EQ(told, 0U);
}

TEST(VideoLosses, DontStopAMinuteOfPictures)
{
    test_video_call call;
    call.info.tuning.strm_param.rtcp_pkt_retxr_config = {.enabled_bitmask = 0x112, .num_retx = 2, .retx_time_ms = 50};
    // Both directions suffer, so requests from bob get lost as well as pictures, and have to be
    // repeated.
    for (test_viewer* viewer : {&call.alice, &call.bob})
        spoil(&viewer->transport.network, 5, 35, 10, 7);
    call.bob.has_camera = false;
    call.begin(PJMEDIA_FORMAT_H264);
    call.run(60'000);
    const auto& seen = call.bob.seen;
    // Must stop the test here if it fails: delay() reads 100 entries from its start without a
    // check, and size() - 100 would wrap around for a short list.
    ASSERT_GT(seen.size(), 700U);  // of 900
    EXPECT_LE(call.bob.freezes, 1);
    EXPECT_GT(call.bob.worst_psnr(), 25);
    const auto delay = [&](size_t from) {
        int sum = 0;
        for (size_t i = from; i < from + 100; i++)
            sum += seen[i].delay_ms;
        return sum / 100;
    };
    // Compares the last 100 pictures with those from 50 to 149, past the start of the call. Delay
    // that piles up over the minute would show as more than 120 ms.
    EXPECT_LE(delay(seen.size() - 100), delay(50) + 120);
    const ko_rtcp_pkt_retxr_stat retxr = call.bob.stat(call.bob.other).dec.retxr;
    EXPECT_GT(retxr.nack_sent_again, 0U);
}

/// A request for a key frame that got lost goes out again long before a new one may.
TEST(VideoLosses, AskAgainForAKeyFrame)
{
    test_video_call call;
    call.info.fec_is_on = false;
    // Without it the lost packet can't be sent again, so only a key frame helps.
    call.info.tuning.strm_param.nack_enabled = false;
    call.info.tuning.strm_param.pli_enabled = true;
    // Ten repeats 50 ms apart last about 500 ms, longer than the 250 ms in which nothing from bob
    // gets through.
    call.info.tuning.strm_param.rtcp_pkt_retxr_config = {.enabled_bitmask = 0x10, .num_retx = 10, .retx_time_ms = 50};
    call.bob.has_camera = false;
    call.begin(PJMEDIA_FORMAT_H264);
    call.run(2000);
    // Set after two seconds, so it hits a single packet well behind the first key frame.
    call.alice.transport.network.loses_first = [count = 0](const pjmedia_rtp_header*) mutable { return count++ == 0; };
    call.bob.transport.network.loses = [](int) { return true; };
    call.run(250);
    call.bob.transport.network.loses = [](int) { return false; };
    call.run(350);
    EXPECT_EQ(call.alice.stat(call.alice.own).enc.key_frames.count, 2U);
    // Repeats don't count as new requests, so it stays at 1 however many went out.
    EXPECT_EQ(call.bob.session.stat.rtcp.pli.sent, 1U);
}

/// The picture behind them may be there, but can't be decoded. What was lost of the one before changes nothing.
TEST(VideoLosses, WaitForTheParameterSetsOfKeyFrames)
{
    constexpr uint8_t AGGREGATE = 24, MARKER = 128;
    test_video_call call;
    call.info.fec_is_on = false;
    call.set_codec_param = [](pjmedia_vid_codec_param* param) { param->enc_fmt.vid.key_frame_interval = 1; };
    // With a key frame each second and 15 pictures a second, each 15th marker ends the picture
    // just before a key frame. That packet is lost, and so are aggregates, which hold the
    // parameter sets.
    call.alice.transport.network.loses_first = [pictures = 0](const pjmedia_rtp_header* packet) mutable {
        const auto* bytes = reinterpret_cast<const uint8_t*>(packet);
        if ((bytes[1] & MARKER) && ++pictures % 15 == 0)
            return true;
        // The payload starts behind the extension: 4 bytes of its header, then as many 32-bit
        // words as its length says. A length of 2 makes 12 bytes. Only the low byte of the length
        // is read, enough for 255 words.
        const size_t extension = 4 + 4 * size_t{bytes[PJMEDIA_RTP_HEADER_SIZE + 3]};
        // Aggregates pass until the first marker, so the first key frame arrives whole. The low
        // five bits of the first payload byte are the H.264 type.
        return pictures > 0 && (bytes[PJMEDIA_RTP_HEADER_SIZE + extension] & 31) == AGGREGATE;
    };
    call.begin(PJMEDIA_FORMAT_H264);
    call.run(5000);
    EXPECT_GE(call.bob.stat(call.bob.other).dec.key_frames.count, 4U);
    // The missing sets have to come by other means than a request for a key frame.
    EXPECT_EQ(call.bob.session.stat.rtcp.pli.sent, 0U);
    EXPECT_GE(call.bob.seen.size(), 50U);  // of 75
}

/// More is lost than a key frame costs, and requests for key frames get lost, too. The next one may not follow at once.
TEST(VideoLosses, DontStopPicturesInBursts)
{
    test_video_call call;
    call.alice.transport.network.loses_first = [](const pjmedia_rtp_header* packet) {
        // Five packets in a row out of 40, an eighth of all.
        return pjmedia_rtp_seq(packet) % 40 < 5;
    };
    call.set_codec_param = [](pjmedia_vid_codec_param* param) { param->decoder_param.nack_if_pli_throttled = true; };
    call.bob.has_camera = false;
    // Loses every second packet from bob, repeats included, so a request may need more than one
    // try.
    call.bob.transport.network.loses = [](int number) { return number % 2 == 0; };
    call.begin(PJMEDIA_FORMAT_H264);
    call.run(15'000);
    EXPECT_EQ(call.bob.freezes, 0);
    EXPECT_GE(call.bob.seen.size(), 170U);  // of 225
    EXPECT_GT(call.bob.worst_psnr(), 28);
}

/// The peer has just sent a key frame, and holds the next one back.
TEST(VideoLosses, EndSoonAfterAnOutage)
{
    test_video_call call;
    call.set_codec_param = [](pjmedia_vid_codec_param* param) {
        // A key frame is due at about 2000 ms, inside the outage from 1500 to 2200 ms, and the
        // next one only at about 4000 ms. Pictures have to return before that.
        param->enc_fmt.vid.key_frame_interval = 2;
        param->decoder_param.nack_if_pli_throttled = true;
    };
    call.begin(PJMEDIA_FORMAT_H264);
    call.run(1500);
    // Unlike loses_first, this also stops packets that are sent again.
    call.alice.transport.network.loses = [](int) { return true; };
    call.run(700);
    call.alice.transport.network.loses = [](int) { return false; };
    // Taken after the outage, so pictures that came before or during it don't count.
    const size_t before = call.bob.seen.size();
    call.run(700);
    EXPECT_GE(call.bob.seen.size(), before + 3);
}

/// As when a call gets pictures: the peer sends some before this side has a stream for them.
TEST(VideoLosses, HardlyDelayTheFirstPicture)
{
    for (const bool is_sfu : {false, true}) {
        test_video_call call;
        call.info.is_sfu = is_sfu;
        call.alice.transport.network.loses_first = [](const pjmedia_rtp_header* packet) {
            return pjmedia_rtp_seq(packet) < 6;
        };
        call.begin(PJMEDIA_FORMAT_H264);
        call.run(1000);
        // front() of an empty list is undefined, so the test can't go on without a picture.
        ASSERT_FALSE(call.bob.seen.empty());
        // Picture 8 is sent about half a second into the call.
        EXPECT_LE(call.bob.seen.front().number, 8) << "at 15 a second";
    }
}

/// Instead of a key frame comes a picture from a reference that both sides have.
TEST(VideoLosses, CostNoKeyFrameWithLongTermReferences)
{
    struct {
        const char* what;
        uint32_t format;
        bool tells_reference_with_losses;
    } const cases[] = {
        {"VP8", PJMEDIA_FORMAT_VP8, false},
        {"VP8, with one message for both", PJMEDIA_FORMAT_VP8, true},
        {"H.264", PJMEDIA_FORMAT_H264, false},
    };
    for (const auto& [what, format, tells_reference_with_losses] : cases) {
        SCOPED_TRACE(what);
        test_video_call call;
        // A lost packet isn't sent again, which leaves the choice between a reference and a key
        // frame.
        call.info.tuning.strm_param.nack_enabled = false;
        call.info.tuning.strm_param.npsi_enabled = tells_reference_with_losses;
        call.info.fec_is_on = false;
        // The two codecs turn on long-term references with different switches, and H.264 has the
        // receiver confirm them too.
        call.set_codec_param = [is_h264 = format == PJMEDIA_FORMAT_H264](pjmedia_vid_codec_param* param) {
            param->common_param.enable_ltr_pool = !is_h264;
            param->common_param.enable_oh264_ltr = is_h264;
            param->common_param.enable_ltr_ack = is_h264;
            param->encoder_param.openh264.num_ltr_frames = 2;
        };
        call.alice.transport.network.loses_first = each(25);
        call.begin(format);
        call.run(6000);
        // A copy, so the key frames counted here can be compared with the count after the event
        // below.
        const pjmedia_vid_enc_stat stat = call.alice.stat(call.alice.own).enc;
        EXPECT_GE(stat.ltrp_frames.count + stat.resent, 3U);
        EXPECT_LE(stat.key_frames.count, 3U);
        EXPECT_GE(call.bob.seen.size(), 30U);  // of 90
        EXPECT_GT(call.bob.worst_psnr(), 25);

        // A reference that is gone
        pjmedia_event event;
        pjmedia_event_init(&event, PJMEDIA_EVENT_LTR_REQUESTED, nullptr, nullptr);
        // Passed straight to the sender as if the other side had asked. As it can't predict from
        // that reference, it has to fall back to a key frame.
        pjmedia_event_set_data<PJMEDIA_EVENT_LTR_REQUESTED>(&event, {.ltr_index = 1, .ltr_rtp_id = 9});
        EXPECT_EQ(pjmedia_vid_stream_handle_event(call.alice.own, &event), PJ_SUCCESS);
        call.run(200);
        EXPECT_EQ(call.alice.stat(call.alice.own).enc.key_frames.count, stat.key_frames.count + 1);
    }
}

/// The peer sends the same pictures in two sizes, of which one comes in at a time.
TEST(VideoLayers, AreFollowedToTheOtherStream)
{
    test_video_call call;
    call.info.simulcast = true;
    call.info.is_group_call = true;
    call.info.tuning.rx_pkt_cache_capacity = 16;
    call.info.tuning.rx_pkt_cache_stale_threshold_ms = 400;
    call.info.tuning.min_passive_rx_pkt_to_flip = 3;
    // Both layers end in the same digits, so a packet changes layer by swapping the base: 0x1001
    // becomes 0x1101.
    call.info.layer_ssrc[0] = {0x1000, 0x1001, 0x1002};
    call.info.layer_ssrc[1] = {0x1100, 0x1101, 0x1102};
    call.begin(PJMEDIA_FORMAT_VP8);
    test_viewer& alice = call.alice;
    // Each second of pictures comes before the change, so the first runs under the original
    // numbers and the last change is tried by the run after the loop.
    for (const uint32_t ssrc : {0x1100U, 0x1000U, 0x1100U}) {
        call.run(1000);
        // As the server does when the way to this side carries less or more.
        alice.transport.network.rewrite = [ssrc](pjmedia_rtp_header* packet) {
            write_be32(packet->ssrc, ssrc + (pjmedia_rtp_ssrc(packet) & 0xF));
        };
        // Decoding can't start on a new stream in the middle, so each change comes with a key
        // frame.
        pjmedia_vid_stream_send_keyframe(alice.own, PJMEDIA_VID_KEY_FRAME_SCHEDULING);
    }
    const size_t before = call.bob.seen.size();
    call.run(1500);
    EXPECT_GE(call.bob.seen.size(), before + 8);
    EXPECT_GT(call.bob.worst_psnr(), 25);
    // One switch from the expected layer to 0x1000, then one for each of the three changes.
    EXPECT_EQ(call.bob.stat(call.bob.other).dec.switches.count, 4U);  // it expects the second layer at first
}
