#pragma once

/// The video stream, for its own sources.
///
/// A stream sends or receives: it has one of two halves. The locks are taken in this order:
///
///   `sender->mutex` or `receiver->mutex()`, video_rtcp_mutex(), `sender->packet_mutex`
///
/// Settings in `info` change under the first two: either is enough to read them.

#include <algorithm>
#include <atomic>
#include <mutex>
#include <span>

#include <pj/sync.h>
#include <pjmedia/event.h>
#include <pjmedia/port.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtp.h>
#include <pjmedia/rtp_fec.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport.h>
#include <pjmedia/vid_pause_type.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>
#include <pjmedia/vid_stream_stat.h>

#include "video/rtcp_pkt_retxr.h"
#include "video/video_receiver.h"
#include "video/video_sender.h"

constexpr char VIDEO_STREAM_SENDER[] = "vid_stream.c";
constexpr size_t VIDEO_MAX_RTCP_SESSIONS = 63;
constexpr uint8_t VIDEO_NO_LTR = 128;

/// An event of the statistics by the peer's bandwidth.
constexpr int32_t VIDEO_AFB_FREEZE = 0;

// ---- the stream ----

/// One peer of the own stream, or the only one of a peer's.
struct video_rtcp_peer {
    pjmedia_rtcp_session* session = nullptr;
    rbwe* receive_bwe = nullptr;  ///< of the peer's stream
};

struct pjmedia_vid_stream {
    char name[40] = {};
    char cname[20] = {};
    pjmedia_vid_stream_info info;
    pjmedia_endpt* endpoint = nullptr;
    pj_pool_t* pool = nullptr;
    bool owns_pool = false;
    pjmedia_transport* transport = nullptr;

    pjmedia_vid_codec* codec = nullptr;
    std::atomic<int32_t> in_codec_event{0};

    video_sender* sender = nullptr;
    video_receiver* receiver = nullptr;
    std::atomic<bool> destroying{false};
    pj_timestamp started_at;

    // ---- guarded by video_rtcp_mutex(), like the sessions themselves ----

    video_rtcp_peer peers[VIDEO_MAX_RTCP_SESSIONS];
    size_t peer_count = 0;
    ko_rtcp_pkt_retxr* retxr = nullptr;
    pj_timestamp last_report;

    pj_mutex_t* ts_mutex = nullptr;  ///< "ts-logger-event"; guards the next line
    int32_t ts_registers[3] = {-1, -1, -1};

    double told_decoder_params[8] = {};  ///< the last that the peer's streams were told
    std::atomic<bool> codec_switch_is_pending{false};

    std::atomic<tfb_receive_state*> tfb_received{nullptr};
    std::atomic<tfb_send_buffer*> tfb_sent{nullptr};
    std::atomic<ko_trov_mcs*> media_control{nullptr};
    std::atomic<pjmedia_stream*> audio{nullptr};  ///< of the same participant

    video_channel* channel() const
    {
        return sender ? static_cast<video_channel*>(sender) : static_cast<video_channel*>(receiver);
    }
    pj_mutex_t* mutex() const PJ_LOCK_RULE(lock_returned(video_receiver_mutex))
    {
        return sender ? sender->mutex : receiver->mutex();
    }
    bool is_running() const { return channel()->pauses == 0; }
};

/// The streams of a call share their RTCP sessions, and there is one call at a time.
std::recursive_mutex& video_rtcp_mutex();

/// Publishes an event of the stream, in turn.
template <pjmedia_event_type TYPE>
void video_stream_publish(pjmedia_vid_stream* stream, const pjmedia_event_record<TYPE>& record)
{
    pjmedia_event event;
    pjmedia_event_init_with_name(&event, TYPE, stream->info.peer_name, nullptr, stream);
    pjmedia_event_set_data<TYPE>(&event, record);
    pjmedia_event_publish(nullptr, stream, &event, PJMEDIA_EVENT_PUBLISH_POST);
}
/// The same for one without a record.
inline void video_stream_publish(pjmedia_vid_stream* stream, pjmedia_event_type type)
{
    pjmedia_event event;
    pjmedia_event_init_with_name(&event, type, stream->info.peer_name, nullptr, stream);
    pjmedia_event_publish(nullptr, stream, &event, PJMEDIA_EVENT_PUBLISH_POST);
}

/// The session with the server of a group call, where it knows the way to the peers; else none.
ko_trov_mcs* video_stats_server(const pjmedia_vid_stream* stream);

// ---- making it ----

pj_status_t video_sender_create(pjmedia_vid_stream* stream);
pj_status_t video_receiver_create(pjmedia_vid_stream* stream);
void video_sender_destroy(video_sender* sender);
void video_receiver_destroy(video_receiver* receiver);
/// Attaches whatever isn't attached yet.
pj_status_t attach_vid_stream_transport_callbacks(pjmedia_vid_stream* stream);
void video_stream_detach(pjmedia_vid_stream* stream);
/// The sessions for one of the peer's streams.
void video_setup_layer(pjmedia_vid_stream* stream, int32_t layer, const ko_ssrc_set& ssrcs)
    PJ_UNDER(video_receiver_mutex);
/// The kinds that `info` names; once.
void video_create_rtp_extenders(pjmedia_vid_stream* stream);
/// PJ_EINVAL when packets would have no room for pictures; nothing changes then.
pj_status_t vid_stream_change_encode_mtu(pjmedia_vid_stream* stream);

// ---- running ----

/// Ends a pause that was to end by now. Returns the pauses that are left.
uint32_t vid_stream_check_auto_resume(pjmedia_vid_stream* stream);
/// Brings the active time up to date. With the channel's `state_mutex` held.
void video_note_active_time(video_channel* channel);

// ---- sending ----

pj_status_t vid_stream_encoder_put_frame(pjmedia_port* port, pjmedia_frame* frame);
/// Completes the header extensions of a packet right before it leaves.
void video_stream_on_tx(void* stream, uint8_t* packet, size_t size, uint8_t payload_type);
/// Decides what the picture is to be made from, and which reference it becomes. See video_ltr.cc.
void video_choose_references(pjmedia_vid_stream* stream, pjmedia_frame* picture, vpx_encode_opt* options);
/// The packet's own words on references. With the packet mutex held.
void video_set_ltr_extension(pjmedia_vid_stream* stream, const pjmedia_frame& packet);
bool video_uses_ltr(const pjmedia_vid_stream* stream);
/// Sends reports when they are due.
void video_keep_reporting(pjmedia_vid_stream* stream);
/// Tells the peers what they may send: in a packet of its own, or in the headers of those that go anyway.
void video_send_bwe_feedback(pjmedia_vid_stream* stream, bool in_headers);
void video_update_fast_extensions(pjmedia_vid_stream* stream);
/// The codec has settled on these settings.
void video_use_format(video_sender* sender, const pjmedia_vid_codec_param& param);
void vid_stream_post_fatal_error(pjmedia_vid_stream* stream);

// ---- feedback ----

enum video_throttle : uint8_t {
    VIDEO_THROTTLE_FIR_SENT = 0,
    VIDEO_THROTTLE_FIR_RECEIVED = 1,
    VIDEO_THROTTLE_PLI_SENT = 2,
    VIDEO_THROTTLE_PLI_RECEIVED = 3,
    VIDEO_THROTTLE_REQUEST = 4,
};
/// Whether a key frame, or a request for one, would come too soon after the last.
bool should_throttle_key_frame(pjmedia_vid_stream* stream, video_throttle type);

struct video_nacks {
    uint16_t seq[PJMEDIA_RTCP_MAX_NACKS];
    size_t count = 0;
};

// ---- RTCP ----

struct video_rtcp_request {
    uint32_t flags = 0;  ///< pjmedia_rtcp_flags
    std::span<const uint16_t> nacks = {};
    video_ltr reference = {};
    uint16_t cc_seq = 0;
    uint16_t video_pause_count = 0;
    bool force = false;  ///< also reports that come too soon
};
/// Builds what was asked for and sends it. The caller doesn't hold the sessions' lock.
pj_status_t vid_stream_send_rtcp(pjmedia_vid_stream* stream, const video_rtcp_request& request);
size_t vid_stream_on_rx_rtcp(void* stream, uint8_t* packet, size_t size, bool is_video, uint32_t ssrc);
/// The only session of a peer's stream. With the sessions' lock held.
inline pjmedia_rtcp_session* video_session_of(const pjmedia_vid_stream* stream)
{
    return stream->peer_count > 0 ? stream->peers[0].session : nullptr;
}
/// All members of a group get what a stream sends, also what is meant for one of them: it has to name him. With the
/// sessions' lock held.
inline bool video_has_several_peers(const pjmedia_vid_stream* stream)
{
    return stream->peer_count > 1 || stream->info.is_group_call;
}
/// Whether RTCP tells what the peers may send. Only between two can the headers of packets do it instead.
inline bool video_sends_remb(const pjmedia_vid_stream* stream)
{
    return !stream->info.tuning.disable_rtcp_remb || video_has_several_peers(stream) || stream->info.pt_remap.enabled;
}
size_t video_peer_count(const pjmedia_vid_stream* stream);
/// What was asked for goes out once more, when that is due.
void video_retransmit_rtcp(pjmedia_vid_stream* stream, bool is_report);

/// These ask for a key frame, or for a picture that the reference suffices for. False when they didn't go out.
bool send_rtcp_pli(pjmedia_vid_stream* stream, bool force);
bool send_rtcp_fir(pjmedia_vid_stream* stream);
/// PJ_ENOTFOUND when the decoder doesn't have the reference any more.
pj_status_t send_rtcp_rpsi(pjmedia_vid_stream* stream, const video_ltr& reference) PJ_UNDER(video_receiver_mutex);
pj_status_t send_rtcp_npsi(pjmedia_vid_stream* stream, const video_ltr& reference, std::span<const uint16_t> missing);
void video_send_nack(pjmedia_vid_stream* stream, std::span<const uint16_t> missing) PJ_UNDER(video_receiver_mutex);

// ---- receiving ----

void vid_stream_on_rx_rtp(void* stream, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc);
void vid_stream_on_rx_fec(void* stream, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc);
void vid_stream_on_rx_oob_nack(void* stream, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc);
/// From the receiver's error correction.
pj_status_t video_on_fec_recovered(void* stream, uint8_t* packet, size_t size) PJ_UNDER(video_receiver_mutex);
/// What is waiting belongs to pictures that nobody can decode any more.
void video_empty_jitter_buffer(pjmedia_vid_stream* stream);

// ---- decoding; with the receiver's mutex held ----

pj_status_t vid_stream_decoder_get_frame(pjmedia_port* port, pjmedia_frame* frame);
/// The renderer asks a tenth more often than pictures come, so that those that had to wait don't stay behind.
inline pjmedia_fraction video_render_rate(pjmedia_fraction fps)
{
    return {fps.num * 11, fps.den * 10};
}
/// Takes the next picture that can be decoded out of the jitter buffer. PJ_ENOTFOUND when there is none.
pj_status_t vid_stream_decoder_decode_frames(pjmedia_vid_stream* stream, pjmedia_frame* out)
    PJ_UNDER(video_receiver_mutex);
/// Packets of the next picture that can be decoded, from the head; 0: none yet. Asks the peer for what is missing.
uint32_t video_find_picture(pjmedia_vid_stream* stream) PJ_UNDER(video_receiver_mutex);
/// Packets before the next complete key frame; -1: there is none.
int32_t video_find_key_frame(const pjmedia_vid_jbuf* jbuf);
/// Frames that wait at the head and could be decoded one after the other.
uint32_t video_count_whole_frames(const pjmedia_vid_jbuf* jbuf);

// ---- statistics ----

/// What the time-series logger keeps of a stream.
enum video_ts_event : int32_t {
    VIDEO_TS_NACK_RECEIVED = 1,
    VIDEO_TS_KEY_FRAME_REQUESTED = 2,
    VIDEO_TS_LTR_REQUESTED = 3,
    VIDEO_TS_KEY_FRAME_SENT = 4,
    VIDEO_TS_LTRP_SENT = 5,
    VIDEO_TS_RESENT = 6,
    VIDEO_TS_NACK_SENT = 101,
    VIDEO_TS_PLI_SENT = 102,  ///< or a FIR
    VIDEO_TS_RPSI_SENT = 103,
    VIDEO_TS_KEY_FRAME_RECEIVED = 104,
    VIDEO_TS_LTRP_RECEIVED = 105,
    VIDEO_TS_RECOVERED = 106,
    VIDEO_TS_LAYER_SWITCHED = 201,
};
void vid_stream_register_ts_events(pjmedia_vid_stream* stream);
void vid_stream_deregister_ts_events(pjmedia_vid_stream* stream);
void vid_stream_log_stream_event_now(pjmedia_vid_stream* stream, int32_t event);
enum video_ts_value : uint32_t {
    VIDEO_TS_RX_KBPS = 0,   ///< of a stream that sends
    VIDEO_TS_PEER_PLR = 0,  ///< this and the next: of one that receives
    VIDEO_TS_PEER_RTT = 1,
};
void vid_stream_log_ts_value(pjmedia_vid_stream* stream, video_ts_value series, int32_t value);
/// Makes the statistics by the peer's bandwidth when they are wanted, or begins them anew.
void video_update_afb_module(pjmedia_vid_stream* stream) PJ_UNDER(video_receiver_mutex);
