#pragma once

/// Video devices (cameras and renderers): the registry through which media code reaches them, and what a driver
/// implements.
///
/// Every device of every driver has a global id, valid until the next refresh. The registry has no lock: it is
/// initialised, extended and refreshed under the engine's API mutex.

#include <atomic>
#include <span>

#include <pjmedia/dev_cap_value.h>
#include <pjmedia/format.h>
#include <pjmedia/frame.h>

enum : pj_status_t {
#define PJMEDIA_STATUS(code, name, text) name = code,
#include <pjmedia/videodev_status_codes.def>
#undef PJMEDIA_STATUS
};
constexpr pj_status_t PJMEDIA_VIDEODEV_ERRNO_START = 520000;

enum pjmedia_vid_dev_cap : uint32_t {
#define PJMEDIA_VID_CAP(bit, constant, name, description) constant = bit,
#include <pjmedia/videodev_caps.def>
#undef PJMEDIA_VID_CAP
};

/// Special device ids.
constexpr int32_t PJMEDIA_VID_DEFAULT_CAPTURE_DEV = -1;
constexpr int32_t PJMEDIA_VID_DEFAULT_RENDER_DEV = -2;
constexpr int32_t PJMEDIA_VID_METAL_RENDER_DEV = -3;  ///< of the driver whose name begins with "metal"
constexpr int32_t PJMEDIA_VID_INVALID_DEV = -4;       ///< none, in the parameters of a device for one direction

constexpr size_t PJMEDIA_VID_DEV_MAX_DRIVERS = 8;
constexpr size_t PJMEDIA_VID_DEV_MAX_DEVS = 16;
constexpr size_t PJMEDIA_VID_DEV_MAX_FORMATS = 256;

/// Large: not for small stacks.
struct pjmedia_vid_dev_info {
    int32_t id = -1;
    char name[64] = {};
    char driver[32] = {};
    pjmedia_dir dir = PJMEDIA_DIR_NONE;
    bool has_callback = false;     ///< the device hands its pictures over by itself
    bool is_front_facing = false;  ///< the camera looks at the user
    uint32_t caps = 0;             ///< pjmedia_vid_dev_cap
    uint32_t fmt_cnt = 0;
    pjmedia_format fmt[PJMEDIA_VID_DEV_MAX_FORMATS];
};

struct pjmedia_vid_dev_param {
    pjmedia_dir dir = PJMEDIA_DIR_NONE;
    int32_t cap_id = 0;
    int32_t rend_id = 0;
    uint32_t clock_rate = 0;  ///< Hz; 90,000 as a rule
    uint32_t flags = 0;       ///< pjmedia_vid_dev_cap: which of the settings below hold
    pjmedia_format fmt;
    void* window = nullptr;
    int32_t orientation = 0;
    int32_t rotation = 0;
    bool pull = false;                ///< the video port fetches pictures by its own clock
    int32_t creator_flag = 0;         ///< from whoever makes the port to the driver
    uint8_t creator_block[256] = {};  ///< the same
};

struct pjmedia_vid_dev_stream;
struct pjmedia_vid_dev_factory;

struct pjmedia_vid_dev_cb {
    /// On the driver's thread.
    pj_status_t (*capture_cb)(pjmedia_vid_dev_stream* stream, void* user_data, pjmedia_frame* frame) = nullptr;
    pj_status_t (*render_cb)(pjmedia_vid_dev_stream* stream, void* user_data, pjmedia_frame* frame) = nullptr;
};

// ---- what a driver implements; device ids in here are local to the driver ----

struct pjmedia_vid_dev_factory_op {
    pj_status_t (*init)(pjmedia_vid_dev_factory* factory) = nullptr;
    /// Frees the factory.
    pj_status_t (*destroy)(pjmedia_vid_dev_factory* factory) = nullptr;
    uint32_t (*get_dev_count)(pjmedia_vid_dev_factory* factory) = nullptr;
    pj_status_t (*get_dev_info)(pjmedia_vid_dev_factory* factory, uint32_t index, pjmedia_vid_dev_info* out) = nullptr;
    pj_status_t (*default_param)(pj_pool_t* pool, pjmedia_vid_dev_factory* factory, uint32_t index,
                                 pjmedia_vid_dev_param* out) = nullptr;
    /// Writes the format back when the device works in another one than it was asked for. `callbacks` is gone after the
    /// call.
    pj_status_t (*create_stream)(pjmedia_vid_dev_factory* factory, pjmedia_vid_dev_param* param,
                                 const pjmedia_vid_dev_cb* callbacks, void* user_data,
                                 pjmedia_vid_dev_stream** out) = nullptr;
    pj_status_t (*refresh)(pjmedia_vid_dev_factory* factory) = nullptr;  ///< optional: lists the devices anew
    bool (*need_refresh)(pjmedia_vid_dev_factory* factory) = nullptr;    ///< optional: the devices changed
};

/// The driver's own record begins with it.
struct pjmedia_vid_dev_factory {
    int32_t driver_index = -1;  ///< the registry's
    const pjmedia_vid_dev_factory_op* op = nullptr;
};

struct pjmedia_vid_dev_stream_op {
    pj_status_t (*get_param)(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_param* out) = nullptr;
    pj_status_t (*get_cap)(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                           pjmedia_vid_dev_cap_value* value) = nullptr;
    pj_status_t (*set_cap)(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                           const pjmedia_vid_dev_cap_value* value) = nullptr;
    pj_status_t (*start)(pjmedia_vid_dev_stream* stream) = nullptr;
    pj_status_t (*get_frame)(pjmedia_vid_dev_stream* stream, pjmedia_frame* frame) = nullptr;        ///< cameras
    pj_status_t (*put_frame)(pjmedia_vid_dev_stream* stream, const pjmedia_frame* frame) = nullptr;  ///< renderers
    /// Returns when no callback runs any more.
    pj_status_t (*stop)(pjmedia_vid_dev_stream* stream) = nullptr;
    pj_status_t (*destroy)(pjmedia_vid_dev_stream* stream) = nullptr;
    pj_status_t (*pause)(pjmedia_vid_dev_stream* stream, bool on) = nullptr;  ///< optional
};

/// The driver's own record begins with it.
struct pjmedia_vid_dev_stream {
    int32_t driver_index = -1;            ///< the registry's, as the next one
    std::atomic<bool> is_running{false};  ///< also read while another thread stops the stream
    const pjmedia_vid_dev_stream_op* op = nullptr;
};

using pjmedia_vid_dev_factory_create_func = pjmedia_vid_dev_factory* (*)(pj_pool_factory* factory);

// ---- the registry ----

/// The drivers that the registry is to begin with, in the order of their slots. Without them there are none.
void pjmedia_vid_dev_set_built_in_drivers(std::span<const pjmedia_vid_dev_factory_create_func> drivers);
/// Creates these drivers; only the first call works. The status of the last driver when there is no device.
pj_status_t pjmedia_vid_dev_subsys_init(pj_pool_factory* factory);
/// Adds a driver that exists already, and initialises it. One that fails is destroyed. The caller keeps it before the
/// registry is initialised, when its table lacks an operation, and when there are 8 drivers (PJ_ETOOMANY).
pj_status_t pjmedia_vid_register_factory(pjmedia_vid_dev_factory* factory);

uint32_t pjmedia_vid_dev_count();
pj_status_t pjmedia_vid_dev_get_info(int32_t id, pjmedia_vid_dev_info* out);
pj_status_t pjmedia_vid_factory_get_dev_info(pjmedia_vid_dev_factory* factory, uint32_t index,
                                             pjmedia_vid_dev_info* out);
pj_status_t pjmedia_vid_dev_default_param(pj_pool_t* pool, int32_t id, pjmedia_vid_dev_param* out);
/// The driver of a device, and the device's number there.
pj_status_t pjmedia_vid_dev_lookup(int32_t id, pjmedia_vid_dev_factory** factory, int32_t* index);
/// From a device's number in its driver to its global id. A negative one stays as it is.
pj_status_t pjmedia_vid_dev_make_global_index(int32_t driver_index, int32_t* id);
/// "??" unless `cap` is one known bit. `description` may be none.
const char* pjmedia_vid_dev_cap_name(pjmedia_vid_dev_cap cap, const char** description);
bool pjmedia_vid_dev_need_refresh();
/// Gives all devices new ids.
pj_status_t pjmedia_vid_dev_refresh();

/// A stream for both directions needs two devices of one driver. Afterwards `param` holds the global ids of the devices
/// and the format that the driver took.
pj_status_t pjmedia_vid_dev_stream_create(pjmedia_vid_dev_param* param, const pjmedia_vid_dev_cb* callbacks,
                                          void* user_data, pjmedia_vid_dev_stream** out);
pj_status_t pjmedia_vid_dev_stream_get_param(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_param* out);
pj_status_t pjmedia_vid_dev_stream_get_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                                           pjmedia_vid_dev_cap_value* value);
/// PJMEDIA_VID_DEV_CAP_SWITCH takes the global id of another device of the same driver, as an unsigned value.
pj_status_t pjmedia_vid_dev_stream_set_cap(pjmedia_vid_dev_stream* stream, pjmedia_vid_dev_cap cap,
                                           const pjmedia_vid_dev_cap_value* value);
/// A running stream goes on.
pj_status_t pjmedia_vid_dev_stream_start(pjmedia_vid_dev_stream* stream);
pj_status_t pjmedia_vid_dev_stream_stop(pjmedia_vid_dev_stream* stream);
pj_status_t pjmedia_vid_dev_stream_destroy(pjmedia_vid_dev_stream* stream);
bool pjmedia_vid_dev_stream_is_running(const pjmedia_vid_dev_stream* stream);
pj_status_t pjmedia_vid_dev_stream_get_frame(pjmedia_vid_dev_stream* stream, pjmedia_frame* frame);
pj_status_t pjmedia_vid_dev_stream_put_frame(pjmedia_vid_dev_stream* stream, const pjmedia_frame* frame);
pj_status_t pjmedia_vid_dev_stream_pause(pjmedia_vid_dev_stream* stream, bool on);

pj_str_t pjmedia_videodev_strerror(pj_status_t status, char* buffer, size_t size);
