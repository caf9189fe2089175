/// Packets of a peer's pictures, also when they are sent again, of their error correction and of RTCP, as a video
/// stream takes them.

#include <algorithm>
#include <vector>

#include <ko/params/media.h>
#include <pj/log.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/event.h>
#include <pjmedia/port.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtp.h>
#include <pjmedia/transport.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>

#include "pjmedia/codecs/test/video_codec.h"
#include "testing/test_pool.h"

namespace {

// The last two are no payload types but share the numbers with them in `KINDS`, so they must
// differ from all types used there.
constexpr uint8_t FEC = 103, SENT_AGAIN = 1, RTCP = 0;
constexpr uint32_t SSRC_OF_SENT_AGAIN = 1;

// Filled by `attach`. A payload type has seven bits, so 128 places are enough.
pjmedia_transport_user receivers[128];  ///< by payload type, but for what is sent again

// Builds a stream over a transport that is no more than two functions: `attach` keeps the
// callbacks, through which the packets are later pushed in, and `send_rtcp` drops what the stream
// sends. The transport, the pool and the RTCP session are static because the stream goes on using
// them after the return.
pjmedia_vid_stream* open_stream()
{
    pj_log_set_log_func(nullptr);
    static test_pool pool;
    static const pjmedia_transport_op operations = {
        .attach = [](pjmedia_transport*, const pjmedia_transport_user* user, uint8_t payload_type, uint32_t ssrc,
                     int* token) -> pj_status_t {
            *token = payload_type;
            // Told apart by SSRC, since by payload type a receiver of resent packets could take
            // the place of another one.
            receivers[ssrc == SSRC_OF_SENT_AGAIN ? SENT_AGAIN : payload_type] = *user;
            return 0;
        },
        .send_rtcp = [](pjmedia_transport*, const void*, size_t) -> pj_status_t { return 0; },
    };
    static pjmedia_transport transport;
    transport.op = &operations;
    pjmedia_event_mgr_create(pool, 0, nullptr);
    pjmedia_endpt* endpoint = nullptr;
    pjmedia_endpt_create(pool.factory(), nullptr, 0, &endpoint);

    static const ko_media_params params;
    pjmedia_vid_stream_info info;
    pjmedia_vid_stream_info_set_params(&info, params);
    info.codec_param = video_codec(PJMEDIA_FORMAT_VP8, PJMEDIA_DIR_DECODING, codec_kind::PLAIN).param;
    info.codec_param.common_param.enable_ltr_pool = true;
    pjmedia_vid_codec_mgr_get_codec_info2(nullptr, PJMEDIA_FORMAT_VP8, PJMEDIA_DIR_DECODING, 0, "", &info.codec_info);
    // Must follow the lookup, which fills `codec_info` for VP8 and would overwrite the format.
    info.codec_info.fmt_id = PJMEDIA_FORMAT_HYBRID;
    info.codec_scheme = kVideoCodecSchemeVPXH26X;
    info.pt.media = PJMEDIA_PT_VP8;
    // The same SSRC that `attach` compares with.
    info.rx_ssrc.nack = SSRC_OF_SENT_AGAIN;
    info.tuning.oob_nack_cache = 50;
    info.dir = PJMEDIA_DIR_DECODING;
    pjmedia_vid_stream* stream = nullptr;
    pjmedia_vid_stream_create(endpoint, nullptr, info, &transport, &stream);

    static pjmedia_rtcp_sender sender;
    static pjmedia_rtcp_session session;
    pjmedia_rtcp_setting setting;
    // The stream supplies the setting, from which first the sender and then the session are made.
    // The stream gets the session before it starts.
    pjmedia_vid_stream_get_rtcp_setting(stream, &setting);
    pjmedia_rtcp_sender_init(&sender, &setting);
    pjmedia_rtcp_session_setup(&session, &setting, &sender, false);
    pjmedia_vid_stream_associate_rtcp_session(stream, &session, nullptr);
    pjmedia_vid_stream_start(stream);
    return stream;
}

}  // namespace

/// Each packet begins with its length and its kind. Some bytes of its header are always right.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr uint8_t KINDS[] = {PJMEDIA_PT_VP8, PJMEDIA_PT_H264, FEC, SENT_AGAIN, RTCP};
    // One stream serves all inputs, so its state depends on those before.
    static pjmedia_vid_stream* const stream = open_stream();
    pjmedia_port* port = nullptr;
    pjmedia_vid_stream_get_channel_port(stream, PJMEDIA_DIR_DECODING, &port);
    while (size > 1) {
        // At least two bytes are left here, so `size - 2` cannot wrap. With 10 bytes left and a
        // first byte of 200, the length is 8.
        const size_t length = std::min<size_t>(data[0], size - 2);
        const uint8_t kind = KINDS[data[1] % std::size(KINDS)];
        std::vector<uint8_t> packet(data + 2, data + 2 + length);
        data += 2 + length;
        size -= 2 + length;
        if (kind == RTCP) {
            const pjmedia_transport_user& user = receivers[PJMEDIA_PT_VP8];
            user.rtcp_cb(user.user_data, packet.data(), packet.size(), true, 0);
        } else {
            // Shorter packets go in as they are, so the stream meets those too.
            if (length >= PJMEDIA_RTP_HEADER_SIZE) {
                // Sets the version to 2 and keeps the other six bits: 0x45 becomes 0x85.
                packet[0] = static_cast<uint8_t>(0x80 | (packet[0] & 0x3F));
                const uint8_t payload_type = kind == SENT_AGAIN ? uint8_t{PJMEDIA_PT_VP8} : kind;
                // The marker bit stays as it came. A resent packet bears the type of VP8, though
                // its receiver stands at `SENT_AGAIN`.
                packet[1] = static_cast<uint8_t>((packet[1] & 0x80) | payload_type);
            }
            receivers[kind].rtp_cb(receivers[kind].user_data, packet.data(), packet.size(), kind, 0);
        }
        // Asking after each packet makes the stream use what it has before more comes in.
        pjmedia_frame frame;
        pjmedia_port_get_frame(port, &frame);
    }
    return 0;
}
