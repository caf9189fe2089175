#pragma once

/// The half of an audio stream that receives.

#include <atomic>
#include <span>

#include <pj/sync.h>
#include <pjmedia/rtp_fec.h>
#include <pjmedia/stream.h>

#include "aqs.h"
#include "audio_sender.h"
#include "jbuf.h"

struct ko_afb_module;
struct nack_req_history;
struct packet_reorder_buffer;
struct pjmedia_wsola;
struct rbwe_stream;

/// The relay holds the peer's sound back.
struct audio_capping_pause {
    bool is_on = false;
    uint16_t last_seq = 0;
    pj_timestamp start;
    pj_timestamp last_notification;
};

/// What is told once.
struct audio_first_news {
    bool signature = false;  ///< the peer speaks the system's own packet headers
    bool initial_bandwidth = false;
    bool report_request = false;  ///< for the first report
    bool report = false;          ///< the answer to the peer's first one
};

/// What the device hears: see audio_playout.cc.
struct audio_playout {
    uint8_t packet[AUDIO_MAX_PACKET] = {};
    int16_t* sound = nullptr;            ///< of the last frames
    std::span<const int16_t> remainder;  ///< of that, what the device didn't take yet
    pjmedia_wsola* shortener = nullptr;
    uint32_t since_shortened_ms = 0;  ///< of sound

    pjmedia_jb_frame_type last_type = PJMEDIA_JB_EMPTY;
    pjmedia_jb_frame_type last_wait = PJMEDIA_JB_EMPTY;  ///< the last type that was not a missing frame
    bool has_begun = false;
    bool has_been_silent = false;  ///< the peer, since the last frame that was played
    bool last_had_voice = false;
    pj_timestamp last_frame;
    pj_timestamp end;      ///< of the last frame
    uint32_t last_ts = 0;  ///< RTP time
};

/// The score of what was heard.
struct audio_quality {
    aqs_calc calc;
    int32_t told = 0;  ///< to the peer
    pj_timestamp last_change;
};

/// A name for rules of locks: the mutex of whichever receiver a function works on. Without it, the check would take two
/// pointers to one receiver for two mutexes.
extern pj_mutex_t* const audio_receiver_mutex;

struct audio_receiver {
    pj_mutex_t* own_mutex = nullptr;  ///< "aud_jb_mutex"
    pj_mutex_t* mutex() const PJ_LOCK_RULE(lock_returned(audio_receiver_mutex)) { return own_mutex; }
    std::atomic<bool> is_paused{true};

    // Made with the stream: they stay as they are.
    audio_attachments attached;
    rbwe_stream* bwe_stream = nullptr;

    stream_rtp_sessions rtp PJ_GUARDED_BY(mutex());

    /// Of the peer's frames, as his packets tell; until then the own length
    uint32_t frame_ms PJ_GUARDED_BY(mutex()) = 0;
    uint32_t frames_per_packet PJ_GUARDED_BY(mutex()) = 1;
    /// Of the last packet that only told of silence: it left no frame. -1: none
    int32_t silence_seq PJ_GUARDED_BY(mutex()) = -1;
    pjmedia_jbuf* jbuf PJ_GUARDED_BY(mutex()) = nullptr;
    packet_reorder_buffer* reordering PJ_GUARDED_BY(mutex()) = nullptr;
    nack_req_history* nacks PJ_GUARDED_BY(mutex()) = nullptr;
    pjmedia_rtp_fec_receiver* fec PJ_GUARDED_BY(mutex()) = nullptr;
    bool fec_needs_reset PJ_GUARDED_BY(mutex()) = false;
    uint8_t* fec_ext_frames PJ_GUARDED_BY(mutex()) = nullptr;  ///< room for the earlier frames of one packet

    audio_first_news told PJ_GUARDED_BY(mutex());
    int32_t subscription_version PJ_GUARDED_BY(mutex()) = -1;
    audio_capping_pause capping PJ_GUARDED_BY(mutex());
    speaker_detector* speaker PJ_GUARDED_BY(mutex()) = nullptr;
    audio_playout playout PJ_GUARDED_BY(mutex());
    audio_quality quality PJ_GUARDED_BY(mutex());

    ko_afb_module* afb PJ_GUARDED_BY(mutex()) = nullptr;
    int32_t ts_registers[2] PJ_GUARDED_BY(mutex()) = {-1, -1};  ///< of the gaps, and of the jitter buffer's silence
    pjmedia_stream_rx_counters counters PJ_GUARDED_BY(mutex());
};
