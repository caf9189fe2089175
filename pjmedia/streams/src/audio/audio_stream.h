#pragma once

/// The audio stream, for its own sources.
///
/// A stream has a half that sends, or one that receives, or both. Each half has a lock, and the RTCP sessions have one
/// that all streams of the call share. They are taken in this order:
///
///   the sender's cache, `receiver->mutex()`, audio_rtcp_mutex()
///
/// Settings in `info` change under all of them: any is enough to read them.

#include <atomic>
#include <mutex>
#include <span>

#include <pj/math.h>
#include <pj/sync.h>
#include <pjmedia/event.h>
#include <pjmedia/port.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/transport.h>

#include "audio_receiver.h"
#include "audio_sender.h"

constexpr char AUDIO_STREAM_SENDER[] = "audio_stream.c";
constexpr size_t AUDIO_MAX_FEC_EXT = 1020;      ///< bytes of earlier frames with a packet; more reads like none
constexpr size_t AUDIO_MAX_FRAMES = 48;         ///< in one packet, and in one call of the sender
constexpr uint32_t AUDIO_BELOW_RTP = 28;        ///< bytes of IP and UDP headers
constexpr uint8_t AUDIO_PT_WITH_FEC_EXT = 125;  ///< earlier frames travel in front of the packet's own
constexpr size_t AUDIO_MAX_RTCP_SESSIONS = 63;

// Milliseconds of a received frame.

constexpr uint32_t AUDIO_SHORTEST_FRAME = 10;
constexpr uint32_t AUDIO_LONGEST_FRAME = 60;

/// An event of the statistics by the peer's bandwidth.
constexpr int32_t AUDIO_AFB_PEER_BANDWIDTH = 0;

/// Guards the RTCP sessions: the streams of a call share them, and there is one call at a time.
std::recursive_mutex& audio_rtcp_mutex();

/// One peer of the own stream, or the only one of a peer's.
struct audio_rtcp_peer {
    pjmedia_rtcp_session* session = nullptr;
    rbwe* receive_bwe = nullptr;  ///< of the peer's stream
};

struct pjmedia_stream {
    char name[40] = {};
    char cname[20] = {};
    pjmedia_stream_info info;
    pjmedia_endpt* endpoint = nullptr;
    pj_pool_t* pool = nullptr;
    bool owns_pool = false;
    pjmedia_port port;
    pjmedia_transport* transport = nullptr;

    pjmedia_codec* codec = nullptr;
    uint32_t frame_ms = 0;           ///< of the own frames
    uint32_t clock_khz = 0;          ///< the codec's
    uint32_t samples_per_frame = 0;  ///< of the port's frames, for all channels

    audio_sender* sender = nullptr;
    audio_receiver* receiver = nullptr;

    /// Set while nobody is inside put_frame, or takes a packet for video; destroying waits for both.
    pj_event_t* put_frame_finished_event = nullptr;
    pj_event_t* get_unsent_packet_event = nullptr;
    std::atomic<bool> destroying{false};

    std::atomic<int32_t> speaker_status{SPEAKER_SILENT};
    std::atomic<uint8_t> audio_level{0};

    // ---- RTCP sessions ----

    audio_rtcp_peer peers[AUDIO_MAX_RTCP_SESSIONS] PJ_GUARDED_BY(audio_rtcp_mutex());
    std::atomic<size_t> peer_count{0};  ///< changes under the same mutex
    uint32_t rtcp_bytes PJ_GUARDED_BY(audio_rtcp_mutex()) = 0;

    std::atomic<tfb_receive_state*> tfb_received{nullptr};
    std::atomic<tfb_send_buffer*> tfb_sent{nullptr};
    std::atomic<ko_trov_mcs*> media_control{nullptr};

    uint32_t rtp_per_frame() const { return info.rtp_clock_khz * frame_ms; }
    uint32_t rtp_per_received_frame() const PJ_UNDER(audio_receiver_mutex)
    {
        return info.rtp_clock_khz * receiver->frame_ms;
    }
    /// In a received frame, for all channels.
    uint32_t received_samples() const PJ_UNDER(audio_receiver_mutex)
    {
        return clock_khz * receiver->frame_ms * info.fmt.channel_cnt;
    }
};

/// The window of the losses that packet headers tell.
inline pjmedia_rtcp_interval_setting loss_interval_of(const pjmedia_stream_tuning& tuning)
{
    return {.enabled = tuning.enable_loss_info_ext, .length_ms = tuning.loss_info_ext_int_msec};
}

/// Holds all locks under which settings change.
class PJ_GUARD_TYPE audio_settings_guard {
public:
    explicit audio_settings_guard(const pjmedia_stream* stream) PJ_LOCKS(audio_rtcp_mutex())
        PJ_LOCKS(audio_receiver_mutex);
    ~audio_settings_guard() PJ_UNLOCKS;
    audio_settings_guard(const audio_settings_guard&) = delete;
    audio_settings_guard& operator=(const audio_settings_guard&) = delete;

private:
    pj_mutex_t* sender_;
    pj_mutex_t* receiver_;
};

/// Tells whoever destroys the stream that this thread is inside.
class audio_busy_mark {
public:
    explicit audio_busy_mark(pj_event_t* event) : event_(event) { pj_event_reset(event_); }
    ~audio_busy_mark() { pj_event_set(event_); }
    audio_busy_mark(const audio_busy_mark&) = delete;
    audio_busy_mark& operator=(const audio_busy_mark&) = delete;

private:
    pj_event_t* event_;
};

/// Publishes an event of the stream, in turn.
template <pjmedia_event_type TYPE>
void audio_stream_publish(pjmedia_stream* stream, const pjmedia_event_record<TYPE>& record)
{
    pjmedia_event event;
    pjmedia_event_init_with_name(&event, TYPE, stream->info.peer_name, nullptr, stream);
    pjmedia_event_set_data<TYPE>(&event, record);
    pjmedia_event_publish(nullptr, stream, &event, PJMEDIA_EVENT_PUBLISH_POST);
}
/// The same for one without a record.
inline void audio_stream_publish(pjmedia_stream* stream, pjmedia_event_type type)
{
    pjmedia_event event;
    pjmedia_event_init_with_name(&event, type, stream->info.peer_name, nullptr, stream);
    pjmedia_event_publish(nullptr, stream, &event, PJMEDIA_EVENT_PUBLISH_POST);
}

// ---- making it ----

pj_status_t audio_sender_create(pjmedia_stream* stream);
pj_status_t audio_receiver_create(pjmedia_stream* stream);
void audio_sender_destroy(pjmedia_stream* stream);
void audio_receiver_destroy(pjmedia_stream* stream);
/// Of the header extensions that only some settings need.
void audio_stream_register_parsers(const pjmedia_stream_tuning& tuning);
/// The kinds that `info` names; once.
void create_rtp_extenders(pjmedia_stream* stream);
/// Makes those that are wanted only now, and sets all to the settings.
void audio_stream_update_extenders(pjmedia_stream* stream, uint32_t wanted_mask);
void audio_stream_change_encode_mtu(pjmedia_stream* stream);
void audio_stream_register_ts_events(pjmedia_stream* stream) PJ_UNDER(audio_receiver_mutex);
/// What the settings want and the stream doesn't have yet: it finds out who speaks, and keeps the own levels.
void audio_stream_create_voice_tools(pjmedia_stream* stream) PJ_UNDER(audio_receiver_mutex);
/// Makes the statistics by the peer's bandwidth when they are wanted, or begins them anew.
void audio_stream_update_afb_module(pjmedia_stream* stream) PJ_UNDER(audio_receiver_mutex);

// ---- sending ----

pj_status_t audio_stream_put_frame(pjmedia_port* port, pjmedia_frame* frame);
/// Completes the header extensions of a packet right before it leaves.
void audio_stream_on_tx(void* stream, uint8_t* packet, size_t size, uint8_t payload_type);
/// Brings the clock of the packets to that of the call, when it is too far from it or with `force`. Frames may come
/// late, so it goes by the time when the next one was recorded; none means now.
void update_rtp_session_ts(pjmedia_stream* stream, pj_timestamp recorded, bool force);
/// Decides where the estimate is told.
void audio_stream_update_fast_remb(pjmedia_stream* stream);

/// Coded frames that become one packet.
struct audio_packet {
    uint8_t* payload = nullptr;
    size_t size = 0;
    size_t frames = 0;  ///< of the entries that it was made from
    uint32_t rtp_ts = 0;
    uint32_t bit_info = 0;
    bool is_dtx = false;
    bool after_dtx = false;
};
/// As many of the entries as fit into `room`. PJ_EIGNORED when the first can't be sent.
pj_status_t stream_cache_repack(pjmedia_stream* stream, std::span<stream_cache_entry* const> entries, size_t room,
                                uint32_t bit_info, audio_packet* out);
/// Sets the header extensions that belong to the packet with these frames.
void audio_stream_set_extensions(pjmedia_stream* stream, const stream_cache_entry& first);
/// Writes the header in front of the payload, which stands `header_size` bytes into `buffer`.
pj_status_t stream_build_rtp_packet(pjmedia_stream* stream, const audio_packet& packet, uint8_t* buffer,
                                    size_t header_size);
/// Counts a packet that went out, and shows it to the error correction.
void audio_stream_on_sent(pjmedia_stream* stream, const uint8_t* packet, size_t size, size_t header_size,
                          size_t frames);
void stream_fec_add_packet(pjmedia_stream* stream, const uint8_t* packet, size_t size);
void stream_resend_nacked(pjmedia_stream* stream, std::span<const uint16_t> seqs);

// ---- receiving ----

void audio_stream_on_rx_rtp(void* stream, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc);
void audio_stream_on_rx_fec(void* stream, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc);
void audio_stream_on_rx_oob_nack(void* stream, uint8_t* packet, size_t size, uint8_t payload_type, uint32_t ssrc);
size_t audio_stream_on_rx_rtcp(void* stream, uint8_t* packet, size_t size, bool is_video, uint32_t ssrc);
/// From the receiver's error correction.
pj_status_t audio_stream_on_recovered(void* stream, uint8_t* packet, size_t size);

/// Sequence numbers of packets that are to be sent again.
struct audio_nack_list {
    uint16_t seq[PJMEDIA_RTCP_MAX_NACKS];
    size_t count = 0;
};

/// A later packet came: `gap` is how many numbers it is ahead of the last.
struct audio_gap {
    uint16_t seq = 0;
    uint16_t gap = 0;
    uint32_t frames_per_packet = 0;
    int32_t last_frame = 0;  ///< its last frame's number
};
void stream_schedule_nack(pjmedia_stream* stream, const audio_gap& gap, audio_nack_list* out)
    PJ_UNDER(audio_receiver_mutex);
/// What is missing in the jitter buffer.
void stream_nack_on_playout(pjmedia_stream* stream, audio_nack_list* out) PJ_UNDER(audio_receiver_mutex);
bool stream_dtx_allows_nack(const pjmedia_stream* stream) PJ_UNDER(audio_receiver_mutex);
/// With no lock of the stream held.
void stream_send_nack(pjmedia_stream* stream, const audio_nack_list& list);

// ---- playing ----

pj_status_t stream_port_get_frame(pjmedia_port* port, pjmedia_frame* frame);

/// Adds the outage that lasts until now: people hang up because of it.
void audio_stream_count_present_gap(const pjmedia_stream* stream, pjmedia_audio_gaps* gaps)
    PJ_UNDER(audio_receiver_mutex);

/// What the time-series logger keeps of a stream.
enum audio_dec_event : int32_t {
    AUDIO_DEC_GAP = 0,  ///< 0 when one begins, 1 when it is over
    AUDIO_DEC_DTX_STATE = 1,
};
void audio_stream_log_dec_event(pjmedia_stream* stream, audio_dec_event event, int32_t value, pj_timestamp time,
                                bool ignore_duplicate) PJ_UNDER(audio_receiver_mutex);

// ---- RTCP ----

struct audio_rtcp_request {
    uint32_t flags = 0;  ///< pjmedia_rtcp_flags
    const char* bye_reason = nullptr;
    const audio_nack_list* nacks = nullptr;
    int32_t aqs = 0;
};
/// Builds what was asked for and sends it. The caller holds neither the RTCP sessions' lock nor a receiver's.
pj_status_t audio_stream_send_rtcp(pjmedia_stream* stream, const audio_rtcp_request& request);
/// For every encoded frame, with the time of its packet.
void stream_rtcp_periodic(pjmedia_stream* stream, uint32_t rtp_ts);
/// Tells the peers what they may send: in a packet of its own, or in the headers of those that go anyway.
void stream_update_bwe_feedback(pjmedia_stream* stream, bool send_now);
/// The session with the server of a group call, where it knows the way to the peers; else none.
ko_trov_mcs* audio_stats_server(const pjmedia_stream* stream);
/// Times of the peer, from wherever they are known.
pjmedia_peer_times audio_stream_peer_times(const pjmedia_stream* stream);

// ---- statistics ----

void pjmedia_stream_log_stats(const pjmedia_stream* stream);
void audio_stream_note_bitrate(audio_sender* sender, uint32_t bitrate);
