/// What a picture costs from one port to the other, beside its bare coding.

#include <memory>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/event.h>
#include <pjmedia/port.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/transport.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>
#include <testing/test_pool.h>

#include "pjmedia/codecs/bench/turns.h"
#include "pjmedia/codecs/test/video_codec.h"
#include "testing/bench/bench.h"

namespace {

// Measures what the whole video path adds to a plain H.264 codec. Pictures made beforehand are put
// one by one into the port of an encoding stream, whose packets go straight to a decoding stream,
// and the result is fetched from that one's port. A bare encoder and decoder work on the same
// pictures for comparison. Both streams share one RTCP session, which has to outlive them. The
// report allows the streams a fifth more time than the bare codec.
constexpr int WIDTH = 640, HEIGHT = 360, PICTURES = 60, ROUNDS = 3;

/// Hands each packet to the stream that receives.
struct short_road : pjmedia_transport {
    pjmedia_transport_user sender;
    pjmedia_transport_user receivers[128];  ///< by payload type
};

const pjmedia_transport_op SHORT_ROAD = {
    .attach = [](pjmedia_transport* transport, const pjmedia_transport_user* user, uint8_t payload_type, uint32_t,
                 int* token) -> pj_status_t {
        // Receivers are kept apart by payload type, which must be below 128 to fit the array.
        // There is one place for a sender, so a later one replaces it.
        auto* road = static_cast<short_road*>(transport);
        (user->rtp_cb ? road->receivers[payload_type] : road->sender) = *user;
        *token = payload_type;
        return 0;
    },
    .send_rtp2 = [](pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t, int token) -> pj_status_t {
        const auto* road = static_cast<short_road*>(transport);
        // The token is the payload type that `attach` gave out, and so it finds the receiver. One
        // must have attached under that type, since its callback is called without a test.
        const auto pt = static_cast<uint8_t>(token);
        road->sender.tx_cb(road->sender.user_data, packet, size, pt);
        road->receivers[pt].rtp_cb(road->receivers[pt].user_data, packet, size, pt, 1);
        return 0;
    },
    .send_rtcp = [](pjmedia_transport*, const void*, size_t) -> pj_status_t { return 0; },
};

void use_size(pjmedia_vid_codec_param* param)
{
    // Both directions get the size, so the same call suits an encoder and a decoder.
    param->enc_fmt.vid.width = param->dec_fmt.vid.width = WIDTH;
    param->enc_fmt.vid.height = param->dec_fmt.vid.height = HEIGHT;
}

pjmedia_vid_stream_info make_info(pjmedia_dir dir)
{
    static const ko_media_params params;
    pjmedia_vid_stream_info info;
    pjmedia_vid_stream_info_set_params(&info, params);
    info.tuning.paces_packets = false;  // the bench is faster than the clock
    info.dir = dir;
    info.codec_param = video_codec(PJMEDIA_FORMAT_H264, dir, codec_kind::PLAIN).param;
    // Comes after the parameters are copied from the test codec, which would otherwise overwrite
    // the size.
    use_size(&info.codec_param);
    pjmedia_vid_codec_mgr_get_codec_info2(nullptr, PJMEDIA_FORMAT_H264, dir, 0, "", &info.codec_info);
    // Replaces the format that the lookup has just filled in, so it can't move above it.
    info.codec_info.fmt_id = PJMEDIA_FORMAT_HYBRID;
    // Both streams get the same payload type; with different ones the sender's packets would miss
    // the receiver's slot.
    info.pt.media = PJMEDIA_PT_H264;
    info.tx_ssrc.media = info.rx_ssrc.media = 1;
    info.call_ref = pj_now();
    return info;
}

}  // namespace

BENCH(video_stream)
{
    pj_log_set_level(1);
    // The pictures are drawn before the measuring starts, so their making isn't counted. Each has
    // at least 345,600 bytes (640 x 360 x 1.5), which makes some 20 MB for all 60.
    std::vector<i420_picture> film;
    for (int number = 0; number < PICTURES; number++)
        film.push_back(moving_picture(WIDTH, HEIGHT, number));
    test_pool pool;
    pjmedia_event_mgr* events = nullptr;
    pjmedia_event_mgr_create(pool, 0, &events);
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_endpt_create(pool.factory(), nullptr, 0, &endpoint);

    short_road road;
    road.op = &SHORT_ROAD;
    pjmedia_vid_stream* streams[2] = {};
    pjmedia_port* ports[2] = {};
    pjmedia_rtcp_sender sender;
    auto session = std::make_unique<pjmedia_rtcp_session>();
    // The encoding pass must be first: it sets up the session that the decoding stream is then
    // associated with. Directions 1 and 2 become slots 0 and 1.
    for (const pjmedia_dir dir : {PJMEDIA_DIR_ENCODING, PJMEDIA_DIR_DECODING}) {
        pjmedia_vid_stream*& stream = streams[dir - 1];
        pjmedia_vid_stream_create(endpoint, nullptr, make_info(dir), &road, &stream);
        pjmedia_vid_stream_get_channel_port(stream, dir, &ports[dir - 1]);
        pjmedia_rtcp_setting setting;
        pjmedia_vid_stream_get_rtcp_setting(stream, &setting);
        if (dir == PJMEDIA_DIR_ENCODING) {
            pjmedia_rtcp_sender_init(&sender, &setting);
            pjmedia_rtcp_session_setup(session.get(), &setting, &sender, false);
        }
        pjmedia_vid_stream_associate_rtcp_session(stream, session.get(), nullptr);
        pjmedia_vid_stream_start(stream);
    }

    video_encoder encoder(PJMEDIA_FORMAT_H264);
    video_decoder decoder(PJMEDIA_FORMAT_H264);
    // The size has to be in the parameters before `open()` is called on either codec.
    use_size(&encoder.param);
    use_size(&decoder.param);
    encoder.param.stream_id = 1;
    encoder.open();
    decoder.open();

    const auto [ours, theirs] = bench_turns(
        ROUNDS, PICTURES, [] {},
        [&](int i) {
            pjmedia_frame shown;
            shown.type = PJMEDIA_FRAME_VIDEO;
            shown.format_id = PJMEDIA_FORMAT_I420;
            shown.buf = film[i].data();
            shown.size = shown.capacity = film[i].size();
            // Each picture is stamped with the time at which it is put in, not with its place in
            // the film.
            shown.timestamp = pj_now();
            pjmedia_port_put_frame(ports[0], &shown);
            // No buffer is set here, unlike in the audio bench; only the size is looked at
            // afterwards.
            pjmedia_frame seen;
            pjmedia_port_get_frame(ports[1], &seen);
            bench_keep(seen.size);
        },
        [&](int i) {
            coded_picture coded = encoder.encode(film[i]);
            decoder.read(PJMEDIA_FORMAT_H264, coded);
            // `coded` is used twice: `read` gets it as input, then it is handed to `take`.
            decoder.take(coded);
        });
    for (pjmedia_vid_stream* stream : streams) {
        // The peer's name is read from the session, which therefore has to be alive here. Each
        // stream lets go of it before it is destroyed.
        pjmedia_vid_stream_dissociate_rtcp_session(stream, session->peer_name);
        pjmedia_vid_stream_destroy(stream);
    }
    pjmedia_endpt_destroy(endpoint);
    pjmedia_event_mgr_destroy(events);
    // With 5,000 us for the bare codec, the streams may take 6,000 us.
    bench_report("video streams: a picture coded, sent, received and decoded", ours, bench_at_most, theirs * 1.2, "us");
}
