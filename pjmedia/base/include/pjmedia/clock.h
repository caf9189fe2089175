#pragma once

/// The media clock: a thread that calls back at a fixed interval. Also clock sources, through which a port tells others
/// how far its media have come.

#include <atomic>

#include <pjmedia/format.h>

struct pjmedia_clock;

struct pjmedia_clock_param {
    uint32_t usec_interval = 0;
    uint32_t clock_rate = 0;  ///< Hz; media time that passes
};

/// Any combination.
enum pjmedia_clock_options : uint32_t {
    PJMEDIA_CLOCK_NO_ASYNC = 1,         ///< no thread of its own
    PJMEDIA_CLOCK_NO_HIGHEST_PRIO = 2,  ///< the thread keeps its priority
};

/// Never two at a time. It may stop the clock, but not destroy it.
using pjmedia_clock_cb = void (*)(const pj_timestamp* timestamp, void* user_data);

/// Makes a clock that stands still. It lives in the pool until it is destroyed.
pj_status_t pjmedia_clock_create(pj_pool_t* pool, uint32_t clock_rate, uint32_t channel_count,
                                 uint32_t samples_per_frame, uint32_t options, pjmedia_clock_cb callback,
                                 void* user_data, pjmedia_clock** out);
pj_status_t pjmedia_clock_create2(pj_pool_t* pool, const pjmedia_clock_param& param, uint32_t options,
                                  pjmedia_clock_cb callback, void* user_data, pjmedia_clock** out);
/// A clock that runs already goes on.
pj_status_t pjmedia_clock_start(pjmedia_clock* clock, const char* thread_name);
/// Waits for a running callback, unless it is called from there.
pj_status_t pjmedia_clock_stop(pjmedia_clock* clock);
pj_status_t pjmedia_clock_destroy(pjmedia_clock* clock);
pj_status_t pjmedia_clock_get_param(const pjmedia_clock* clock, pjmedia_clock_param* out);
/// A running clock follows from its next tick.
pj_status_t pjmedia_clock_modify(pjmedia_clock* clock, const pjmedia_clock_param& param);

/// One thread updates it, any may read: who reads during an update is wrong by its length at most.
struct pjmedia_clock_src {
    pjmedia_format_type media_type = PJMEDIA_TYPE_NONE;
    uint32_t clock_rate = 0;               ///< Hz
    uint32_t ptime_usec = 0;               ///< one frame
    std::atomic<uint64_t> timestamp{0};    ///< media units
    std::atomic<uint64_t> last_update{0};  ///< counter
};

pj_status_t pjmedia_clock_src_init(pjmedia_clock_src* source, pjmedia_format_type media_type, uint32_t clock_rate,
                                   uint32_t ptime_usec);
/// No timestamp: only the time of the update changes.
pj_status_t pjmedia_clock_src_update(pjmedia_clock_src* source, const pj_timestamp* timestamp);
/// Where the media are now, reckoned on from the last update.
pj_status_t pjmedia_clock_src_get_current_timestamp(const pjmedia_clock_src* source, pj_timestamp* out);
uint32_t pjmedia_clock_src_get_time_msec(const pjmedia_clock_src* source);
