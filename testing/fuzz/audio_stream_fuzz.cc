/// Packets of a peer's voice, as an audio stream receives and plays them: also parity, what was sent again, and what
/// came inside of a video packet.

#include <algorithm>
#include <cstdint>
#include <vector>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/port.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtp.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/transport.h>

#include "testing/test_pool.h"

namespace {

constexpr uint8_t VOICE = 120, VOICE_WITH_EARLIER_FRAMES = 125, PARITY = 124, SENT_AGAIN = 110;

pjmedia_transport_user receivers[128];  ///< by payload type

pj_status_t attach(pjmedia_transport*, const pjmedia_transport_user* user, uint8_t payload_type, uint32_t, int* token)
{
    *token = payload_type;
    // Kept by value, so that the fuzz target can call the receiver of a payload type directly,
    // with no network between. RTP payload types have seven bits, hence the 128 slots.
    receivers[payload_type] = *user;
    return 0;
}
pj_status_t send_rtcp(pjmedia_transport*, const void*, size_t)
{
    return 0;
}

// Runs once in a process. What the stream is given to work with is static, since the stream itself
// is never closed.
pjmedia_stream* open_stream()
{
    pj_log_set_log_func(nullptr);
    static test_pool pool;
    static const pjmedia_transport_op operations = {.attach = attach, .send_rtcp = send_rtcp};
    static pjmedia_transport transport;
    transport.op = &operations;
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_endpt_create(pool.factory(), nullptr, 0, &endpoint);
    pjmedia_codec_opus_init(endpoint);

    static const ko_media_params params;
    pjmedia_stream_info info;
    pjmedia_stream_info_set_params(&info, params);
    info.fmt = {.encoding_name = pj_str_of("opus"), .clock_rate = 16000, .channel_cnt = 1};
    pjmedia_codec_mgr_get_default_param(pjmedia_endpt_get_codec_mgr(endpoint), &info.fmt, &info.param);
    info.param.info.frm_ptime = 20;
    info.rx_pt = {.media = VOICE, .fec = PARITY, .nack = SENT_AGAIN};
    // Together with the 20 ms frames above, this gives 16 * 20 = 320 samples in a frame, the size
    // of the buffer that the fuzz target plays into. Change them together.
    info.rtp_clock_khz = 16;
    info.dir = PJMEDIA_DIR_DECODING;
    info.tuning.fec.fec_mode = PJMEDIA_STREAM_FEC_RECEIVE;
    info.tuning.fec.enable_audio_oob_fec_feature = true;
    info.tuning.nack.audio_nack_algo_mask = AUDIO_NACK_ON_PLAYOUT | AUDIO_NACK_ON_GAP;
    info.tuning.nack.oob_nack = 1;
    pjmedia_stream* stream = nullptr;
    pjmedia_stream_create(endpoint, nullptr, info, &transport, &stream);

    static pjmedia_rtcp_sender sender;
    static pjmedia_rtcp_session session;
    pjmedia_rtcp_setting setting;
    // The order counts: the stream supplies the setting, the sender is made from it, the session
    // from both, and the stream knows its session before it starts.
    pjmedia_stream_get_rtcp_setting(stream, &setting);
    pjmedia_rtcp_sender_init(&sender, &setting);
    pjmedia_rtcp_session_setup(&session, &setting, &sender, false);
    pjmedia_stream_associate_rtcp_session(stream, &session, nullptr);
    pjmedia_stream_start(stream);
    return stream;
}

}  // namespace

/// Each packet begins with its length and its kind. Some bytes of its header are always right.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // The second byte of a packet chooses twice: its remainder picks the kind, its top bit the way
    // in. So 0x82 is 130, 130 % 4 = 2 means PARITY, and the set bit sends it through
    // audio_piggyback.
    constexpr uint8_t KINDS[] = {VOICE, VOICE_WITH_EARLIER_FRAMES, PARITY, SENT_AGAIN};
    static pjmedia_stream* const stream = open_stream();
    pjmedia_port* port = nullptr;
    pjmedia_stream_get_port(stream, &port);
    while (size > 1) {
        // The loop condition keeps size - 2 from wrapping below zero. With two bytes left the
        // length is 0, and an empty packet is delivered.
        const size_t length = std::min<size_t>(data[0], size - 2);
        const uint8_t kind = KINDS[data[1] % std::size(KINDS)];
        const bool is_in_video = data[1] & 0x80;
        std::vector<uint8_t> packet(data + 2, data + 2 + length);
        data += 2 + length;
        size -= 2 + length;
        // Version 2 and the payload type are forced, while padding, extension, CSRC count and
        // marker stay as the input has them. Shorter packets go in unchanged, to try the length
        // checks.
        if (length >= PJMEDIA_RTP_HEADER_SIZE) {
            packet[0] = static_cast<uint8_t>(0x80 | (packet[0] & 0x3F));
            packet[1] = static_cast<uint8_t>((packet[1] & 0x80) | kind);
        }
        if (is_in_video)
            audio_piggyback(stream, packet.data(), packet.size());
        else
            receivers[kind].rtp_cb(receivers[kind].user_data, packet.data(), packet.size(), kind, 0);
        // One frame is played after each packet, so playout advances along with the input. The
        // stream is never reset, and what it has buffered carries over into the next input.
        int16_t sound[320];
        pjmedia_frame frame;
        frame.buf = sound;
        frame.capacity = sizeof sound;
        pjmedia_port_get_frame(port, &frame);
    }
    return 0;
}
