#pragma once

/// Audio devices: the registry through which media code reaches them, and what a driver implements.
///
/// Every device of every driver has a global id, valid until the next refresh. The registry has no lock: it is
/// initialised once, and refreshed under the engine's API mutex.

#include <pjmedia/format.h>
#include <pjmedia/frame.h>

enum : pj_status_t {
#define PJMEDIA_STATUS(code, name, text) name = code,
#include <pjmedia/audiodev_status_codes.def>
#undef PJMEDIA_STATUS
};
constexpr pj_status_t PJMEDIA_AUDIODEV_ERRNO_START = 420000;

enum pjmedia_aud_dev_cap : uint32_t {
#define PJMEDIA_AUD_CAP(bit, constant, name, description) constant = bit,
#include <pjmedia/audiodev_caps.def>
#undef PJMEDIA_AUD_CAP
};

/// Special device ids.
constexpr int32_t PJMEDIA_AUD_DEFAULT_CAPTURE_DEV = -1;
constexpr int32_t PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV = -2;
constexpr int32_t PJMEDIA_AUD_INVALID_DEV = -3;

constexpr size_t PJMEDIA_AUD_DEV_MAX_DRIVERS = 16;
constexpr size_t PJMEDIA_AUD_DEV_MAX_DEVS = 64;

struct pjmedia_aud_dev_info {
    char name[64] = {};
    uint32_t input_count = 0;  ///< channels; 0: the device doesn't capture
    uint32_t output_count = 0;
    char driver[32] = {};
    uint32_t caps = 0;  ///< pjmedia_aud_dev_cap
};

struct pjmedia_aud_param {
    pjmedia_dir dir = PJMEDIA_DIR_NONE;
    int32_t rec_id = 0;
    int32_t play_id = 0;
    uint32_t clock_rate = 0;
    uint32_t channel_count = 0;
    uint32_t samples_per_frame = 0;  ///< of all channels
    uint32_t bits_per_sample = 0;
    /// pjmedia_aud_dev_cap: which of the settings below hold. PJMEDIA_AUD_DEV_CAP_EC: the device cancels echo itself.
    uint32_t flags = 0;
    pjmedia_format ext_fmt;                ///< PJMEDIA_FORMAT_PCM: plain samples
    uint32_t processing_settings[3] = {};  ///< from pjmedia_echo_settings::device_processing
    uint32_t ec_tail_ms = 0;
    uint32_t ec_latency_ms = 0;
};

struct pjmedia_aud_stream;
struct pjmedia_aud_dev_factory;

/// Both are called on the driver's own threads. The frame's buffer is the driver's, of one frame.
using pjmedia_aud_rec_cb = pj_status_t (*)(void* user_data, pjmedia_frame* frame);
/// Fills the frame.
using pjmedia_aud_play_cb = pj_status_t (*)(void* user_data, pjmedia_frame* frame);

// ---- what a driver implements; device ids in here are local to the driver ----

struct pjmedia_aud_dev_factory_op {
    pj_status_t (*init)(pjmedia_aud_dev_factory* factory) = nullptr;
    /// Frees the factory. Its open streams live on: a refresh may find that the driver fails.
    pj_status_t (*destroy)(pjmedia_aud_dev_factory* factory) = nullptr;
    uint32_t (*get_dev_count)(pjmedia_aud_dev_factory* factory) = nullptr;
    pj_status_t (*get_dev_info)(pjmedia_aud_dev_factory* factory, uint32_t index, pjmedia_aud_dev_info* out) = nullptr;
    pj_status_t (*default_param)(pjmedia_aud_dev_factory* factory, uint32_t index, pjmedia_aud_param* out) = nullptr;
    pj_status_t (*create_stream)(pjmedia_aud_dev_factory* factory, const pjmedia_aud_param* param,
                                 pjmedia_aud_rec_cb rec_cb, pjmedia_aud_play_cb play_cb, void* user_data,
                                 pjmedia_aud_stream** out) = nullptr;
    pj_status_t (*refresh)(pjmedia_aud_dev_factory* factory) = nullptr;  ///< optional: lists the devices anew
    bool (*need_refresh)(pjmedia_aud_dev_factory* factory) = nullptr;    ///< optional: the devices changed
};

/// The driver's own record begins with it.
struct pjmedia_aud_dev_factory {
    int32_t driver_index = -1;  ///< the registry's
    const pjmedia_aud_dev_factory_op* op = nullptr;
};

struct pjmedia_aud_stream_op {
    pj_status_t (*get_param)(pjmedia_aud_stream* stream, pjmedia_aud_param* out) = nullptr;
    /// `value` is a uint32_t for settings, a pjmedia_vid_dev_cap_value for what the device tells about itself (from
    /// PJMEDIA_AUD_DEV_CAP_ISSUES on).
    pj_status_t (*get_cap)(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, void* value) = nullptr;
    pj_status_t (*set_cap)(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, const void* value) = nullptr;
    pj_status_t (*start)(pjmedia_aud_stream* stream) = nullptr;
    /// Returns when no callback runs any more.
    pj_status_t (*stop)(pjmedia_aud_stream* stream) = nullptr;
    /// Starts these directions anew. The other one goes on.
    pj_status_t (*restart)(pjmedia_aud_stream* stream, pjmedia_dir dir) = nullptr;
    pj_status_t (*destroy)(pjmedia_aud_stream* stream) = nullptr;
};

/// The driver's own record begins with it.
struct pjmedia_aud_stream {
    int32_t driver_index = -1;  ///< the registry's
    const pjmedia_aud_stream_op* op = nullptr;
};

using pjmedia_aud_dev_factory_create_func = pjmedia_aud_dev_factory* (*)(pj_pool_factory* factory);

// ---- the registry ----

/// This platform's driver, which the registry then always has. Set before it is initialised; without it, it is empty.
void pjmedia_aud_set_built_in_driver(pjmedia_aud_dev_factory_create_func create);
/// Counted. The first call creates the drivers, the last shutdown destroys them.
pj_status_t pjmedia_aud_subsys_init(pj_pool_factory* factory);
pj_status_t pjmedia_aud_subsys_shutdown();
/// Adds a driver after the others. PJ_ETOOMANY when there are 16.
pj_status_t pjmedia_aud_register_factory(pjmedia_aud_dev_factory_create_func create);

uint32_t pjmedia_aud_dev_count();
pj_status_t pjmedia_aud_dev_get_info(int32_t id, pjmedia_aud_dev_info* out);
pj_status_t pjmedia_aud_dev_default_param(int32_t id, pjmedia_aud_param* out);
bool pjmedia_aud_dev_need_refresh();
/// Gives all devices new ids.
pj_status_t pjmedia_aud_dev_refresh();

/// A stream for both directions needs two devices of one driver.
pj_status_t pjmedia_aud_stream_create(const pjmedia_aud_param* param, pjmedia_aud_rec_cb rec_cb,
                                      pjmedia_aud_play_cb play_cb, void* user_data, pjmedia_aud_stream** out);
pj_status_t pjmedia_aud_stream_get_param(pjmedia_aud_stream* stream, pjmedia_aud_param* out);
pj_status_t pjmedia_aud_stream_get_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, void* value);
pj_status_t pjmedia_aud_stream_set_cap(pjmedia_aud_stream* stream, pjmedia_aud_dev_cap cap, const void* value);
pj_status_t pjmedia_aud_stream_start(pjmedia_aud_stream* stream);
pj_status_t pjmedia_aud_stream_stop(pjmedia_aud_stream* stream);
pj_status_t pjmedia_aud_stream_restart(pjmedia_aud_stream* stream, pjmedia_dir dir);
pj_status_t pjmedia_aud_stream_destroy(pjmedia_aud_stream* stream);

pj_str_t pjmedia_audiodev_strerror(pj_status_t status, char* buffer, size_t size);
