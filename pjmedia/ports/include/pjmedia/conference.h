#pragma once

/// The conference bridge: the switchboard of a call's sound. Each port on it has a slot, and hears the sum of the slots
/// that are connected to it. Slot 0 is the sound device; its clock drives the bridge: whoever takes a frame from the
/// master port has everything mixed and delivered.
///
/// Any thread. No lock of the bridge is held while a port takes a frame.

#include <pj/types.h>

struct ko_media_params;
struct pjmedia_conf;
struct pjmedia_port;

/// The port of the sound device.
constexpr int32_t PJMEDIA_CONF_SOUND_SLOT = 0;

/// Any combination.
enum pjmedia_conf_options : uint32_t {
    PJMEDIA_CONF_NO_MIC = 1,     ///< the bridge's own sound port only plays
    PJMEDIA_CONF_NO_DEVICE = 2,  ///< it has none: the caller connects one to the master port
    PJMEDIA_CONF_SMALL_FILTER = 4,
    PJMEDIA_CONF_USE_LINEAR = 8,  ///< resamplers: fast instead of good
    /// What is captured goes to its listeners at once, on the capturing thread. Else it waits for the next mix.
    PJMEDIA_CONF_DIRECT_CAPTURE = 16,
};

/// How many streams are mixed, and which. All are read, so that each keeps its pace.
struct pjmedia_conf_mix_settings {
    uint16_t max_streams = 0;     ///< in one frame; those in the lowest slots come first
    bool only_speaking = false;   ///< leaves out the streams whose speaker is silent...
    uint32_t gate_threshold = 0;  ///< ...when more ports than this are on the bridge
};
pjmedia_conf_mix_settings fill_conf_bridge_params(const ko_media_params& params);

/// Samples have 16 bits. `samples_per_frame` counts those of all channels. The bridge lives in the pool until it is
/// destroyed.
pj_status_t pjmedia_conf_create(pj_pool_t* pool, uint32_t max_ports, uint32_t clock_rate, uint32_t channel_count,
                                uint32_t samples_per_frame, uint32_t bits_per_sample, uint32_t options,
                                const pjmedia_conf_mix_settings& settings, pjmedia_conf** out);
/// The ports on it stay their owners'. A sound port of the caller's is disconnected before.
pj_status_t pjmedia_conf_destroy(pjmedia_conf* conf);
/// For the sound port. None when the bridge has its own. Frames that are taken here need their `capacity`.
pjmedia_port* pjmedia_conf_get_master_port(pjmedia_conf* conf);

/// Takes the lowest free slot; PJ_ETOOMANY when there is none. The pool keeps what the bridge needs for the port, until
/// it is removed. No name: the port's own.
pj_status_t pjmedia_conf_add_port(pjmedia_conf* conf, pj_pool_t* pool, pjmedia_port* port, const char* name,
                                  int32_t* slot);
/// Returns when the port no longer takes a frame: hold no lock that it needs for that, and don't call from there.
pj_status_t pjmedia_conf_remove_port(pjmedia_conf* conf, int32_t slot);
/// The sink hears the source. `level` must be 0.
pj_status_t pjmedia_conf_connect_port(pjmedia_conf* conf, int32_t source, int32_t sink, int32_t level);
pj_status_t pjmedia_conf_disconnect_port(pjmedia_conf* conf, int32_t source, int32_t sink);
void pjmedia_conf_set_mix_limits(pjmedia_conf* conf, const pjmedia_conf_mix_settings& settings);

/// The share of streams that are mixed begins anew.
void pjmedia_conf_reset_mix_stats(pjmedia_conf* conf);
/// Percent; -1 when nothing was mixed.
pj_status_t pjmedia_conf_get_avg_mixed_pct(pjmedia_conf* conf, int32_t* percent);
/// How often, per second, captured sound was missing or too much.
pj_status_t pjmedia_conf_get_delay_buf_stats(pjmedia_conf* conf, uint32_t* underflows, uint32_t* overflows);
