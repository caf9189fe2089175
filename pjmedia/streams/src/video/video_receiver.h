#pragma once

/// The half of a video stream that receives.

#include <pjmedia/rtp_fec.h>

#include "video/rx_packet_cache.h"
#include "video/vid_jbuf.h"
#include "video/video_channel.h"
#include "video/video_meters.h"

struct ko_afb_module;
struct ko_pkt_loss_recovery_helper;
struct packet_reorder_buffer;
struct rbwe_stream;

/// The two streams that a peer may send of the same pictures: see video_layers.h.
struct video_layers {
    stream_rtp_sessions rtp[KO_VIDEO_STREAMS];
    int32_t active = 0;
    ko_rx_packet_cache* cache = nullptr;  ///< of the other one
    uint32_t passive_packets = 0;         ///< in a row, of the other one
    bool waits_for_key_frame = false;     ///< after a switch between them
    pj_timestamp switched_at;
    pjmedia_vid_ltr_stat switch_window;
};

/// Error correction.
struct video_repair {
    pjmedia_rtp_fec_receiver* receiver = nullptr;
    bool is_busy = false;  ///< it hands over a packet that it rebuilt
    bool needs_reset = false;
};

/// What is told once.
struct video_first_news {
    bool signature = false;  ///< the peer speaks the system's own packet headers
    bool initial_bandwidth = false;
    bool vp8 = false;             ///< it comes unexpectedly
    bool report_request = false;  ///< for the first report
    bool report = false;          ///< the answer to the peer's first one
};

/// Pictures that others can go on from, and what they cost in packets.
struct video_held_references {
    video_ltr last;  ///< that the decoder keeps
    video_ltr last_told_ack;
    bool peer_uses_all_ltrp = false;
    pj_timestamp requested_at;       ///< 0: no picture is awaited
    uint32_t key_frame_packets = 0;  ///< of the last one
    uint32_t ltrp_packets = 0;       ///< of the last picture from a long-term reference, since the last key frame
};

/// The last picture of VP8's layer 0: the next one of that layer needs no other.
struct vp8_base_layer {
    int32_t picture = -1;  ///< its `tl0picidx`; -1: none yet
    uint16_t first_seq = 0;
};

/// The last request for lost packets.
struct video_last_nack {
    uint16_t last_seq = 0;
    pj_timestamp sent;  ///< 0: never
};

/// Whether pictures come, and whether they should.
struct video_decoding {
    pj_timestamp last_picture;
    pj_timestamp resumed_at;  ///< since when pictures are awaited again
    bool is_unseen = false;   ///< nobody looks
    bool is_paused = false;   ///< none came for long
    pj_timestamp paused_at;
};

/// What came in the stream's first seconds, by pjmedia_vid_dec_stat.initial_bytes.
struct video_first_seconds {
    pj_timestamp start;  ///< of the first packet; 0: none yet
    uint32_t bytes[4] = {};
};

/// A name for rules of locks: the mutex of whichever receiver a function works on. Without it, the check would take two
/// pointers to one receiver for two mutexes.
extern pj_mutex_t* const video_receiver_mutex;

struct video_receiver : video_channel {
    pj_mutex_t* own_mutex = nullptr;  ///< "vid-decode"
    pj_mutex_t* mutex() const PJ_LOCK_RULE(lock_returned(video_receiver_mutex)) { return own_mutex; }
    rbwe_stream* bwe_stream = nullptr;  ///< made with the stream; it stays as it is

    video_layers layers PJ_GUARDED_BY(mutex());
    pjmedia_vid_jbuf* jbuf PJ_GUARDED_BY(mutex()) = nullptr;
    packet_reorder_buffer* reordering PJ_GUARDED_BY(mutex()) = nullptr;
    ko_pkt_loss_recovery_helper* losses PJ_GUARDED_BY(mutex()) = nullptr;
    video_repair fec PJ_GUARDED_BY(mutex());
    ko_afb_module* afb PJ_GUARDED_BY(mutex()) = nullptr;
    video_first_news told PJ_GUARDED_BY(mutex());
    bool shows_screen PJ_GUARDED_BY(mutex()) = false;  ///< the peer shares its screen

    std::span<pjmedia_frame> packets PJ_GUARDED_BY(mutex());  ///< of one picture, for the codec
    uint16_t last_seq PJ_GUARDED_BY(mutex()) = 0;             ///< of the last packet that the codec got
    bool has_decoded PJ_GUARDED_BY(mutex()) = false;
    bool is_in_error PJ_GUARDED_BY(mutex()) = false;
    std::atomic<uint32_t> dec_fmt_id{0};
    bool has_early_frame PJ_GUARDED_BY(mutex()) = false;
    pjmedia_frame early_frame PJ_GUARDED_BY(mutex());  ///< decoded before it was asked for

    vp8_base_layer base_layer PJ_GUARDED_BY(mutex());
    video_held_references references PJ_GUARDED_BY(mutex());
    video_last_nack nack PJ_GUARDED_BY(mutex());
    video_received_rate rate PJ_GUARDED_BY(mutex());
    video_decoding decoding PJ_GUARDED_BY(mutex());

    pjmedia_vid_dec_stat stat PJ_GUARDED_BY(mutex());
    video_first_seconds first_seconds PJ_GUARDED_BY(mutex());
};
