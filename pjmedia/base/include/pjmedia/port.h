#pragma once

/// A media port: a source and sink of frames behind a small table of operations.

#include <pjmedia/format.h>
#include <pjmedia/frame.h>

/// Signatures tell the kinds of ports apart.
enum pjmedia_port_signature : uint32_t {
    PJMEDIA_SIG_CONF_PORT = pjmedia_fourcc("PACF"),  ///< conference bridge
    PJMEDIA_SIG_AUDIO_STREAM = pjmedia_fourcc("PAST"),
    PJMEDIA_SIG_TONE_GENERATOR = pjmedia_fourcc("PATO"),
    PJMEDIA_SIG_VIDEO_STREAM = pjmedia_fourcc("PVST"),
};

struct pjmedia_port_info {
    pj_str_t name = {};
    uint32_t signature = 0;
    pjmedia_dir dir = PJMEDIA_DIR_NONE;
    pjmedia_format fmt = {};
};

/// How far a port's sound was played. Pictures keep in step with it.
struct pjmedia_playout {
    uint32_t position_ms = 0;  ///< of the sound's own time; 0: nothing yet
    bool is_silent = false;    ///< the peer says nothing, and sends nothing
    bool is_paused = false;    ///< the peer's sound is held back
};

/// Pictures stood still.
struct pjmedia_freeze {
    pj_timestamp start;
    pj_timestamp now;
    bool is_new = false;   ///< nobody was told of its start
    bool is_over = false;  ///< a picture has just come
};

/// A time in which the peer switches between its streams; 0: not known.
struct pjmedia_switch_window {
    pj_timestamp start;
    pj_timestamp end;
};

/// A port has no lock: its owner guards it. `lock` and `unlock` lend that guard to a user who makes several calls in a
/// row, and are there only when the owner fills them.
struct pjmedia_port {
    pjmedia_port_info info;
    void* owner = nullptr;  ///< for whoever made the port: its stream, bridge or generator

    pj_status_t (*put_frame)(pjmedia_port* port, pjmedia_frame* frame) = nullptr;
    pj_status_t (*get_frame)(pjmedia_port* port, pjmedia_frame* frame) = nullptr;
    pj_status_t (*on_destroy)(pjmedia_port* port) = nullptr;
    pj_status_t (*lock)(pjmedia_port* port) = nullptr;
    pj_status_t (*unlock)(pjmedia_port* port) = nullptr;

    // What users ask the streams behind their ports. Any thread; other ports leave these empty.

    bool (*is_speaker_silent)(const pjmedia_port* port) = nullptr;
    pjmedia_playout (*get_playout)(const pjmedia_port* port) = nullptr;
    /// The renderer of the port's pictures tells it of a freeze, and wants to know how much of it is the peer's.
    pjmedia_switch_window (*on_freeze)(pjmedia_port* port, const pjmedia_freeze& freeze) = nullptr;
};

/// PJ_EINVALIDOP when the port cannot take frames.
pj_status_t pjmedia_port_put_frame(pjmedia_port* port, pjmedia_frame* frame);
/// PJ_EINVALIDOP and a frame of type none when the port gives no frames.
pj_status_t pjmedia_port_get_frame(pjmedia_port* port, pjmedia_frame* frame);
pj_status_t pjmedia_port_destroy(pjmedia_port* port);
/// PJ_EINVALIDOP when the port lends no lock.
pj_status_t pjmedia_port_lock(pjmedia_port* port);
pj_status_t pjmedia_port_unlock(pjmedia_port* port);

/// Describes a port for samples of 16 bits in both directions.
pj_status_t pjmedia_port_info_init(pjmedia_port_info* info, const pj_str_t* name, uint32_t signature,
                                   uint32_t clock_rate, uint32_t channel_count, uint32_t bits_per_sample,
                                   uint32_t samples_per_frame);
pj_status_t pjmedia_port_info_init2(pjmedia_port_info* info, const pj_str_t* name, uint32_t signature, pjmedia_dir dir,
                                    const pjmedia_format* fmt);
