#pragma once

/// What the conference bridge keeps for the port in one slot. It makes frames of the bridge from frames of the port,
/// and the other way.

#include <atomic>

#include <pj/types.h>

struct pjmedia_delay_buf;
struct pjmedia_port;
struct pjmedia_resample;

constexpr int CONF_GAIN_SHIFT = 7;
constexpr int32_t CONF_FULL_GAIN = 1 << CONF_GAIN_SHIFT;

struct conf_format {
    uint32_t clock_rate = 0;
    uint32_t channel_count = 0;
    uint32_t samples_per_frame = 0;  ///< of all channels
};

/// Samples that wait until there are enough for a frame.
struct conf_sample_queue {
    int16_t* samples = nullptr;
    uint32_t capacity = 0;
    uint32_t count = 0;
};

/// Guarded by the bridge's mutex, but for what the writing thread uses.
struct conf_port {
    pj_str_t name;
    pjmedia_port* port = nullptr;  ///< none: the sound device
    conf_format format;
    conf_format bridge;
    uint32_t frames_per_mix = 0;  ///< samples of one channel that a frame of the bridge has at the port's clock rate

    int32_t* listeners = nullptr;  ///< slots that hear this one
    uint32_t listener_count = 0;

    int32_t* mix = nullptr;  ///< one frame of the bridge: the sum of what the port hears
    bool has_mix = false;    ///< something was mixed in this frame
    int32_t mix_gain = CONF_FULL_GAIN;

    conf_sample_queue rx;  ///< has room only when the formats differ; so has the next one
    pjmedia_resample* rx_resample = nullptr;
    pjmedia_delay_buf* delay_buf = nullptr;  ///< what was captured, until the next mix

    // While a thread delivers a frame to the port it owns these, without the mutex.

    std::atomic<uint32_t> is_taking_frame{0};
    conf_sample_queue tx;
    pjmedia_resample* tx_resample = nullptr;
};

/// `resample_options` are those of the bridge.
pj_status_t conf_port_create(pj_pool_t* pool, const conf_format& bridge, uint32_t max_ports, uint32_t resample_options,
                             pjmedia_port* port, const char* name, conf_port** out);
void conf_port_destroy(conf_port* port);

/// Reads one frame of the bridge. `is_audio` tells whether there was sound.
pj_status_t conf_port_read(conf_port* port, int16_t* samples, bool* is_audio);
/// Hands one frame of the bridge to the port, which may take it in frames of another length.
pj_status_t conf_port_write(conf_port* port, int16_t* samples, const pj_timestamp& timestamp);
