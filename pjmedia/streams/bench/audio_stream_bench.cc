/// What a frame of sound costs from one port to the other, beside its bare coding.

#include <memory>

#include <opus/opus.h>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/codec.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/event.h>
#include <pjmedia/port.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtp.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/transport.h>
#include <testing/speech.h>
#include <testing/test_pool.h>

#include "pjmedia/codecs/bench/turns.h"
#include "testing/bench/bench.h"

namespace {

// Measures what the whole audio path adds to plain Opus. Speech is cut into 60 ms frames; each is
// put into the port of an encoding stream, crosses an in-memory transport to a decoding stream and
// is fetched from that one's port. A bare Opus encoder and decoder work on the same samples for
// comparison. Both streams share one RTCP session, which is set up from the encoding stream's
// settings. The report allows the streams a fifth more time than the bare codec.
constexpr int RATE = 16000, FRAME = RATE * 60 / 1000, ROUNDS = 5;
constexpr uint8_t VOICE = 120;

/// Hands each packet to the stream that receives.
struct short_road : pjmedia_transport {
    pjmedia_transport_user sender, receiver;
};

const pjmedia_transport_op SHORT_ROAD = {
    .attach = [](pjmedia_transport* transport, const pjmedia_transport_user* user, uint8_t, uint32_t,
                 int* token) -> pj_status_t {
        // A user with an RTP callback is taken as the receiver, one without it as the sender. Both
        // have to attach before the first packet, since `send_rtp` calls them without a test.
        auto* road = static_cast<short_road*>(transport);
        (user->rtp_cb ? road->receiver : road->sender) = *user;
        *token = 1;
        return 0;
    },
    .send_rtp = [](pjmedia_transport* transport, uint8_t* packet, size_t size, int) -> pj_status_t {
        const auto* road = static_cast<short_road*>(transport);
        road->sender.tx_cb(road->sender.user_data, packet, size, VOICE);
        // Delivery happens inside the send call, so the receiver has had the packet before the
        // sender goes on.
        road->receiver.rtp_cb(road->receiver.user_data, packet, size, VOICE, 1);
        return 0;
    },
    .send_rtcp = [](pjmedia_transport*, const void*, size_t) -> pj_status_t { return 0; },
};

pjmedia_stream_info make_info(pjmedia_endpt* endpoint)
{
    static const ko_media_params params;
    pjmedia_stream_info info;
    pjmedia_stream_info_set_params(&info, params);
    info.tuning.max_audio_ts_jitter_ms = 0;  // the bench is faster than the clock
    info.fmt = {.encoding_name = pj_str_of("opus"), .clock_rate = RATE, .channel_cnt = 1};
    // Opus has to be registered with the endpoint before this. The lines below change single
    // fields of these defaults, so they must come after it.
    pjmedia_codec_mgr_get_default_param(pjmedia_endpt_get_codec_mgr(endpoint), &info.fmt, &info.param);
    // Has to agree with `FRAME`: 60 ms at 16 samples per ms are 960 samples.
    info.param.info.frm_ptime = 60;
    info.param.max_bandwidth = 2;
    // What is sent and what is expected are set alike, here and for the SSRC, because the same
    // info makes both ends.
    info.tx_pt.media = info.rx_pt.media = VOICE;
    info.tx_ssrc.media = info.rx_ssrc.media = 1;
    info.rtp_clock_khz = RATE / 1000;
    return info;
}

}  // namespace

BENCH(audio_stream)
{
    pj_log_set_level(1);
    const std::vector<int16_t> speech = spoken_words(RATE);
    // Rounds down, so that no frame reads past the end: 16,000 samples give 16 frames, and the
    // last 640 are left out.
    const int frames = static_cast<int>(speech.size()) / FRAME;
    test_pool pool;
    pjmedia_event_mgr* events = nullptr;
    pjmedia_event_mgr_create(pool, 0, &events);
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_endpt_create(pool.factory(), nullptr, 0, &endpoint);
    pjmedia_codec_opus_init(endpoint);

    short_road road;
    road.op = &SHORT_ROAD;
    pjmedia_stream* streams[2] = {};
    pjmedia_port* ports[2] = {};
    pjmedia_rtcp_sender sender;
    auto session = std::make_unique<pjmedia_rtcp_session>();
    pjmedia_stream_info info = make_info(endpoint);
    // Encoding comes first because its pass sets up the session that the decoding stream then
    // joins.
    for (const pjmedia_dir dir : {PJMEDIA_DIR_ENCODING, PJMEDIA_DIR_DECODING}) {
        // The directions are 1 and 2, so slot 0 sends and slot 1 receives.
        pjmedia_stream*& stream = streams[dir - 1];
        info.dir = dir;
        pjmedia_stream_create(endpoint, nullptr, info, &road, &stream);
        pjmedia_stream_get_port(stream, &ports[dir - 1]);
        pjmedia_rtcp_setting setting;
        pjmedia_stream_get_rtcp_setting(stream, &setting);
        if (dir == PJMEDIA_DIR_ENCODING) {
            pjmedia_rtcp_sender_init(&sender, &setting);
            pjmedia_rtcp_session_setup(session.get(), &setting, &sender, false);
        }
        pjmedia_stream_associate_rtcp_session(stream, session.get(), nullptr);
        pjmedia_stream_start(stream);
    }

    int error = 0;
    OpusEncoder* encoder = opus_encoder_create(RATE, 1, OPUS_APPLICATION_VOIP, &error);
    opus_encoder_ctl(encoder, OPUS_SET_SIGNAL(OPUS_SIGNAL_VOICE));
    opus_encoder_ctl(encoder, OPUS_SET_INBAND_FEC(1));
    opus_encoder_ctl(encoder, OPUS_SET_COMPLEXITY(1));
    // At this rate 60 ms take about 188 bytes on average, far less than `packet` holds.
    opus_encoder_ctl(encoder, OPUS_SET_BITRATE(25000));
    OpusDecoder* decoder = opus_decoder_create(RATE, 1, &error);

    std::vector<int16_t> heard(FRAME);
    uint8_t packet[1470];
    const auto frame_of = [](const int16_t* samples) {
        pjmedia_frame frame;
        frame.type = PJMEDIA_FRAME_AUDIO;
        // Lets one helper serve both ports. Whoever gets a frame of `speech` must not write to it,
        // as the bare encoder reads the same samples.
        frame.buf = const_cast<int16_t*>(samples);
        frame.size = frame.capacity = FRAME * sizeof *samples;
        return frame;
    };
    const auto [ours, theirs] = bench_turns(
        ROUNDS, frames, [] {},
        [&](int i) {
            pjmedia_frame said = frame_of(&speech[static_cast<size_t>(i) * FRAME]);
            pjmedia_port_put_frame(ports[0], &said);
            pjmedia_frame played = frame_of(heard.data());
            pjmedia_port_get_frame(ports[1], &played);
        },
        [&](int i) {
            const int size =
                opus_encode(encoder, &speech[static_cast<size_t>(i) * FRAME], FRAME, packet, sizeof packet);
            bench_keep(opus_decode(decoder, packet, size, heard.data(), FRAME, 0));
        });
    opus_encoder_destroy(encoder);
    opus_decoder_destroy(decoder);
    // The streams go before the endpoint they were made with, and while `road` and `session` still
    // exist.
    for (pjmedia_stream* stream : streams)
        pjmedia_stream_destroy(stream);
    pjmedia_endpt_destroy(endpoint);
    pjmedia_event_mgr_destroy(events);
    // With 100 us for the bare codec, the streams may take 120 us.
    bench_report("audio streams: a frame coded, sent, received and played", ours, bench_at_most, theirs * 1.2, "us");
}
