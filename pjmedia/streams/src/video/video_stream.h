#pragma once

/// The video stream, for its own sources.
///
/// A stream sends or receives: it has one of two halves. The locks are taken in this order:
///
///   `sender->mutex` or `receiver->mutex`, video_rtcp_mutex(), `sender->packet_mutex`
///
/// The first may be held while a picture is coded. So what others want of the sender lies under the last one, which is
/// held for moments only.
///
/// Settings in `info` change under the first two: either is enough to read them.

#include <algorithm>
#include <atomic>
#include <mutex>
#include <span>

#include <pj/sync.h>
#include <pjmedia/event.h>
#include <pjmedia/port.h>
#include <pjmedia/rtp.h>
#include <pjmedia/rtp_fec.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport.h>
#include <pjmedia/vid_pause_type.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>
#include <pjmedia/vid_stream_stat.h>

#include "stream_cache.h"
#include "stream_headers.h"
#include "video/encoder_meter.h"
#include "video/frame_dropper.h"
#include "video/rtcp_pkt_retxr.h"
#include "video/rx_packet_cache.h"
#include "video/vid_jbuf.h"

struct ko_afb_module;
struct ko_pkt_loss_recovery_helper;
struct packet_reorder_buffer;
struct rbwe_stream;

constexpr char VIDEO_STREAM_SENDER[] = "vid_stream.c";
constexpr size_t VIDEO_MAX_PACKET = 1470;
constexpr size_t VIDEO_MAX_RTCP_SESSIONS = 63;
constexpr uint32_t VIDEO_CLOCK_KHZ = 90;
constexpr uint8_t VIDEO_NO_LTR = 128;

/// An event of the statistics by the peer's bandwidth.
constexpr int32_t VIDEO_AFB_FREEZE = 0;

/// What a stream attached to the transport.
struct video_attachment {
    uint8_t pt = 0;
    uint32_t ssrc = 0;
    int token = 0;
    bool is_nack = false;  ///< packets that are sent again apart
};
constexpr size_t VIDEO_MAX_ATTACHMENTS = 16;

/// Pictures, their error correction, and what is sent again apart from them.
struct video_rtp_sessions {
    pjmedia_rtp_session media;
    pjmedia_rtp_session fec;
    pjmedia_rtp_session nack;
};

/// A long-term reference, by the names that both sides have for it.
struct video_ltr {
    bool is_set = false;
    uint8_t index = 0;
    uint16_t rtp_id = 0;
};

/// What either half has.
struct video_channel {
    pjmedia_port port;
    char name[16] = {};
    pj_mutex_t* state_mutex = nullptr;  ///< "stream-stat"; guards pauses and times, for moments. Taken last.
    std::atomic<uint32_t> pauses{kVidPauseTypeCall};  ///< vid_pause_type
    std::atomic<uint64_t> auto_resume_at{0};          ///< ends a pause of the channel; 0: it doesn't end by itself
    pj_timestamp paused_at;
    pj_timestamp active_since;
    pjmedia_vid_period_stat active_ms;
    video_attachment attached[VIDEO_MAX_ATTACHMENTS];
    size_t attached_count = 0;
};

// ---- sending ----

/// What others want of the sender. Guarded by its `packet_mutex`.
struct video_orders {
    bool has_format = false;
    pjmedia_format format;
    int32_t bandwidth = 0;  ///< for which the rate control chose it; bps
    ko_vid_rc_params::encoder_params encoder_param;
    bool shows_screen = false;
    bool has_protection = false;
    bool restarts_fec = false;
    pjmedia_rtp_fec_setting fec;
    bool fec_is_on = true;
    bool protects_key_frames = false;  ///< each gets parity of its own at once
};

/// What the encoder was told last.
struct video_target {
    uint32_t bitrate = 0;
    uint32_t fps = 0;
    uint32_t fmt_id = 0;
    int32_t effort = 0;  ///< `vpx_cpu` or `complexity`, by the codec
};

struct video_sender : video_channel {
    pj_mutex_t* mutex = nullptr;         ///< "vid-encode"; guards what the next two lines don't
    pj_mutex_t* packet_mutex = nullptr;  ///< guards the sessions with their extenders, and `orders`
    std::atomic<zero_rate_state> zero_rate{kZeroRateStateDisabled};

    video_rtp_sessions rtp;
    pjmedia_rtp_extender* ltr_ext = nullptr;  ///< of the pictures, like the next
    pjmedia_rtp_extender* crc_ext = nullptr;
    bool has_extenders = false;
    bool initial_bandwidth_is_over = false;
    pj_timestamp start;
    video_orders orders;

    uint32_t encode_mtu = 1200;   ///< bytes of payload in a packet
    uint32_t packet_mtu = 1200;   ///< bytes of a whole packet, with the sound that it takes along
    std::atomic<uint8_t> pt{0};   ///< of the codec in use
    uint32_t blocked_format = 0;  ///< whose encoder failed for good
    bool has_told_fatal_error = false;
    bool has_told_missing_session = false;
    std::atomic<bool> wants_key_frame{false};  ///< the codec could not be asked
    vid_frame_dropper dropper;
    ko_stream_cache* cache = nullptr;  ///< for sending packets again apart; may be none
    pjmedia_rtp_fec_sender* fec = nullptr;
    uint32_t bytes_since_key_frame = 0;
    bool has_fec_since_key_frame = false;
    alignas(4) uint8_t buffer[sizeof(pjmedia_rtp_header_template) + VIDEO_MAX_PACKET] = {};

    // Key frames. Any thread asks.

    std::atomic<uint64_t> key_frame_sent{0};  ///< times of the counter; 0: never
    std::atomic<uint64_t> key_frame_requested{0};
    std::atomic<uint64_t> fir_answered{0};
    std::atomic<uint16_t> key_frame_seq{0};  ///< of the last one's first packet
    std::atomic<int32_t> ltrp_seq{-1};       ///< the same of the last picture from a long-term reference; -1: none yet
    std::atomic<uint32_t> key_frame_packets{0};
    std::atomic<uint32_t> ltrp_packets{0};

    // Long-term references

    uint32_t next_ltr_frame = 0;  ///< number of the picture that is kept next
    video_ltr last_acked;
    video_ltr fallback;
    uint32_t frames_since_ltrp = 0;
    std::atomic<bool> all_ltrp_is_paused{true};
    bool all_ltrp_is_active = false;

    // Reports

    pj_timestamp last_frame;  ///< from the camera
    pj_timestamp last_report;
    pj_timestamp last_remb;
    pj_timestamp last_peer_feedback;

    std::atomic<uint32_t> vid_pauses{0};          ///< of the own video, because of poor quality
    std::atomic<uint32_t> pause_reports_left{0};  ///< that tell it

    std::atomic<bool> peer_is_paused{false};  ///< its user doesn't see the pictures
    std::atomic<uint64_t> peer_resumed_at{0};
    uint8_t last_npsi_id = 0;
    pj_timestamp last_npsi;

    // Statistics

    pjmedia_vid_enc_stat stat;
    uint32_t codec_fmt_id = 0;
    pj_timestamp codec_since;
    std::atomic<uint32_t> nacks{0};
    std::atomic<uint32_t> resent{0};
    std::atomic<uint32_t> not_resent{0};
    std::atomic<uint32_t> nack_fallbacks{0};
    std::atomic<uint32_t> key_frame_requests{0};
    pjmedia_vid_resolution_stat resolution;
    uint32_t first_width = 0;  ///< until the next one is set
    uint32_t resolution_width = 0;
    uint32_t resolution_height = 0;
    pj_timestamp frame_times[32];  ///< a ring
    uint32_t frame_time_count = 0;
    running_stat packets_per_frame;
    encoder_meter meter;
    float sent_rate = 0;      ///< pictures a second
    uint64_t bitrate_ms = 0;  ///< sum of target bit rate times milliseconds
    uint64_t rated_ms = 0;
    pj_timestamp rated_since;
    video_target target;  ///< since then
    pjmedia_vid_target_stat target_stat;
    pj_timestamp restarted_at;       ///< the encoder; 0: never
    bool awaits_restarted = false;   ///< the key frame after that
    pj_timestamp codec_switched_at;  ///< 0: its first picture was sent
    pj_timestamp all_ltrp_since;
};

// ---- receiving ----

struct video_receiver : video_channel {
    pj_mutex_t* mutex = nullptr;  ///< "vid-decode"; guards all of the receiver

    video_rtp_sessions layers[KO_VIDEO_STREAMS];
    int32_t active_layer = 0;
    ko_rx_packet_cache* cache = nullptr;  ///< of the other layer
    bool waits_for_key_frame = false;     ///< after a switch between the layers
    pj_timestamp switched_at;
    uint32_t passive_packets = 0;  ///< in a row, of the other layer
    pjmedia_vid_ltr_stat switch_window;

    pjmedia_vid_jbuf* jbuf = nullptr;
    packet_reorder_buffer* reordering = nullptr;
    ko_pkt_loss_recovery_helper* losses = nullptr;
    rbwe_stream* bwe_stream = nullptr;
    pjmedia_rtp_fec_receiver* fec = nullptr;
    bool fec_is_busy = false;  ///< it hands over a packet that it rebuilt
    bool fec_needs_reset = false;
    ko_afb_module* afb = nullptr;

    bool has_told_signature = false;  ///< that the peer speaks the system's own packet headers
    bool has_told_initial_bandwidth = false;
    bool has_asked_for_report = false;  ///< for the first one
    bool has_answered_report = false;   ///< the same
    bool has_told_vp8 = false;          ///< that it comes unexpectedly
    bool shows_screen = false;          ///< the peer shares its screen

    // ---- decoding ----

    std::span<pjmedia_frame> packets;  ///< of one picture, for the codec
    uint16_t last_seq = 0;             ///< of the last packet that the codec got
    bool has_decoded = false;
    bool has_told_fatal_error = false;
    bool is_in_error = false;
    int32_t last_tl0picidx = -1;  ///< of the last picture of VP8's layer 0; -1: none yet
    uint16_t last_tl0_seq = 0;    ///< its first packet
    std::atomic<uint32_t> dec_fmt_id{0};
    uint32_t key_frame_packets = 0;  ///< of the last one
    uint32_t ltrp_packets = 0;       ///< of the last picture from a long-term reference, since the last key frame
    uint16_t last_nacked_seq = 0;
    pj_timestamp last_nack;
    bool has_early_frame = false;
    pjmedia_frame early_frame;  ///< decoded before it was asked for

    video_ltr last_ltr;  ///< that the decoder keeps
    video_ltr last_told_ack;
    bool peer_uses_all_ltrp = false;

    pjmedia_fraction fps;           ///< of what is decoded
    uint32_t frame_times[32] = {};  ///< RTP times of the last pictures; a ring
    uint32_t frame_time_count = 0;
    pj_timestamp fps_since;

    pj_timestamp last_decoded;
    bool is_decode_paused = false;
    pj_timestamp decode_paused_at;
    bool is_render_paused = false;  ///< nobody looks
    pj_timestamp resumed_at;        ///< since when pictures are awaited again

    pjmedia_vid_dec_stat stat;
    pj_timestamp first_packet;
    uint32_t initial_bytes[4] = {};
    pj_timestamp ltrp_requested_at;  ///< 0: no picture is awaited
};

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
    bool is_running() const { return channel()->pauses == 0; }
};

/// The streams of a call share their RTCP sessions, and there is one call at a time.
std::recursive_mutex& video_rtcp_mutex();

/// Publishes an event of the stream, in turn.
template <class... T>
void video_stream_publish(pjmedia_vid_stream* stream, pjmedia_event_type type, const T&... record)
{
    pjmedia_event event;
    pjmedia_event_init_with_name(&event, type, stream->info.peer_name, nullptr, stream);
    (pjmedia_event_set_data(&event, record), ...);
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
void video_setup_layer(pjmedia_vid_stream* stream, int32_t layer, const ko_ssrc_set& ssrcs);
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
inline int video_find_token(const video_channel& channel, uint8_t pt)
{
    const std::span<const video_attachment> attached(channel.attached, channel.attached_count);
    const auto found = std::ranges::find(attached, pt, &video_attachment::pt);
    return found == attached.end() ? 0 : found->token;
}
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
/// The time for which each codec was used. The sender's next one is `fmt_id`.
void video_note_codec(video_sender* sender, uint32_t fmt_id);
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
pj_status_t send_rtcp_rpsi(pjmedia_vid_stream* stream, const video_ltr& reference);
pj_status_t send_rtcp_npsi(pjmedia_vid_stream* stream, const video_ltr& reference, std::span<const uint16_t> missing);
void video_send_nack(pjmedia_vid_stream* stream, std::span<const uint16_t> missing);

// ---- receiving ----

void vid_stream_on_rx_rtp(void* stream, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc);
void vid_stream_on_rx_fec(void* stream, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc);
void vid_stream_on_rx_oob_nack(void* stream, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc);
/// From the receiver's error correction.
pj_status_t video_on_fec_recovered(void* stream, uint8_t* packet, size_t size);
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
pj_status_t vid_stream_decoder_decode_frames(pjmedia_vid_stream* stream, pjmedia_frame* out);
/// Packets of the next picture that can be decoded, from the head; 0: none yet. Asks the peer for what is missing.
uint32_t video_find_picture(pjmedia_vid_stream* stream);
/// For the rate of the pictures, in which a pause between them doesn't count.
void video_note_frame_time(video_receiver* receiver, uint32_t rtp_ts);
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
void vid_stat_update_frame_rate(pjmedia_vid_rate_meter* meter);
/// Makes the statistics by the peer's bandwidth when they are wanted, or begins them anew.
void video_update_afb_module(pjmedia_vid_stream* stream);
/// The time for which the target of the encoder held. With the sender's `state_mutex` held, like the next one.
void video_note_target(video_sender* sender);
void video_set_target(video_sender* sender, const pjmedia_vid_codec_param& param);
/// The time for which pictures had their size. With the sender's packet mutex held.
void video_note_resolution(video_sender* sender);
