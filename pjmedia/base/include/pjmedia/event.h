#pragma once

/// Media events: how media objects tell each other about changes.
///
/// A publisher fills an event and hands it to the event manager. Everyone who subscribed to that publisher gets it, at
/// once on the publisher's thread or in turn on the manager's own thread.

#include <atomic>
#include <cstring>
#include <type_traits>

#include <pjmedia/format.h>

enum pjmedia_event_type : uint32_t {
#define PJMEDIA_EVENT_TYPE(name, letters, record) name = pjmedia_fourcc(letters),
#include <pjmedia/events.def>
#undef PJMEDIA_EVENT_TYPE
};

constexpr size_t PJMEDIA_EVENT_DATA_SIZE = 640;

struct pjmedia_event {
    uint32_t type = 0;             ///< pjmedia_event_type
    char source_name[80] = {};     ///< name of the stream or port, mostly the participant it belongs to
    pj_timestamp timestamp;        ///< 0 when the publisher gave none
    const void* source = nullptr;  ///< what the event is about: a format, a stream
    void* publisher = nullptr;     ///< subscriptions filter on it
    alignas(8) unsigned char data[PJMEDIA_EVENT_DATA_SIZE] = {};
};

// ---- the records that events carry ----

constexpr int PJMEDIA_MAX_NACKED_PACKETS = 100;

struct pjmedia_event_format {
    pjmedia_dir dir = PJMEDIA_DIR_NONE;
    pjmedia_format new_fmt;
};

struct pjmedia_event_keyframe {
    uint8_t reason = 0;         ///< 1 after a picture loss, 2 after a full request
    uint8_t throttle_type = 0;  ///< 3 and 1
};

/// A long-term reference picture.
struct pjmedia_event_ltr {
    uint8_t ltr_index = 0;
    uint16_t ltr_rtp_id = 0;
};

struct pjmedia_event_nack {
    uint16_t seq[PJMEDIA_MAX_NACKED_PACKETS] = {};
    uint16_t count = 0;
    int32_t min_interval_ms = -1;  ///< a packet sent again more recently stays unsent; -1 from audio streams
    uint32_t media_ssrc = 0;
};

/// Packets that a peer misses, with the reference picture that it holds.
struct pjmedia_event_npsi {
    uint16_t seq[PJMEDIA_MAX_NACKED_PACKETS] = {};
    uint16_t count = 0;
    uint8_t ltr_index = 128;  ///< 128: none
    uint16_t ltr_rtp_id = 0;
    uint8_t npsi_id = 0;  ///< running number
    int32_t timer_ms = 0;
};

struct pjmedia_event_afb {
    uint32_t kind = 0;  ///< 0 the peer's own bandwidth estimate (audio streams), 1 its freeze state (video streams)
    int32_t value = 0;
};

struct pjmedia_event_remb {
    uint32_t bitrate = 0;  ///< bits per second
    uint32_t peer_ssrc = 0;
};

/// A receiver report that came in a packet's header.
struct pjmedia_event_fast_rr {
    uint8_t flags = 0;  ///< 1 `remb` holds, 2 the losses hold, 4 `rtt_usec` holds
    uint32_t rtt_usec = 0;
    uint32_t fraction_lost = 0;  ///< of 256
    uint32_t total_lost = 0;
    uint32_t remb = 0;  ///< bits per second
    uint32_t peer_ssrc = 0;
};

struct pjmedia_event_initial_bandwidth {
    uint32_t peer_ssrc = 0;
    uint8_t uplink = 0;    ///< units of 8,000 bits per second
    uint8_t downlink = 0;  ///< the same
};

/// Someone starts or stops taking these streams.
struct pjmedia_event_subscription {
    uint32_t ssrc[4] = {};
    uint8_t count = 0;
    int32_t subscribed = 0;
    uint32_t sender_ssrc = 0;  ///< only in events about a peer
};

struct pjmedia_event_loss_info {
    uint8_t fraction_lost = 0;  ///< of 256
    uint8_t longest_run = 0;    ///< packets
};

struct pjmedia_event_rtcp {
    int32_t is_video = 0;
    uint32_t sender_ssrc = 0;
};

struct pjmedia_event_decoder_params {
    double values[8] = {};
};

struct ko_bwa_result;
struct ko_ts_flush_request;

/// The row of the table tells which record an event carries.
template <pjmedia_event_type TYPE>
struct pjmedia_event_traits;
#define PJMEDIA_EVENT_TYPE(name, letters, record_type) \
    template <>                                        \
    struct pjmedia_event_traits<name> {                \
        using record = record_type;                    \
    };
#include <pjmedia/events.def>
#undef PJMEDIA_EVENT_TYPE

template <pjmedia_event_type TYPE>
using pjmedia_event_record = typename pjmedia_event_traits<TYPE>::record;

/// Makes it an event of this type, with its record.
template <pjmedia_event_type TYPE>
void pjmedia_event_set_data(pjmedia_event* event, const pjmedia_event_record<TYPE>& record)
{
    static_assert(std::is_trivially_copyable_v<pjmedia_event_record<TYPE>> && sizeof record <= PJMEDIA_EVENT_DATA_SIZE);
    event->type = TYPE;
    std::memcpy(event->data, &record, sizeof record);
}

/// Takes the record out. All zero when the publisher put none in.
template <pjmedia_event_type TYPE>
pjmedia_event_record<TYPE> pjmedia_event_get_data(const pjmedia_event* event)
{
    static_assert(std::is_trivially_copyable_v<pjmedia_event_record<TYPE>>);
    pjmedia_event_record<TYPE> record;
    std::memcpy(&record, event->data, sizeof record);
    return record;
}

// ---- publishing and subscribing ----

struct pjmedia_event_mgr;

/// Its status is folded into the publisher's result: the first that is not 0 wins. The manager's lock is held while an
/// event is delivered at once; the callback may publish, subscribe and unsubscribe all the same.
using pjmedia_event_cb = pj_status_t (*)(const pjmedia_event* event, void* user_data);

/// Empties the event. The source is also its publisher until it is published.
void pjmedia_event_init(pjmedia_event* event, uint32_t type, const pj_timestamp* timestamp, void* source);
void pjmedia_event_init_with_name(pjmedia_event* event, uint32_t type, const char* name, const pj_timestamp* timestamp,
                                  void* source);

constexpr uint32_t PJMEDIA_EVENT_MGR_NO_THREAD = 0x1;

/// The newest manager serves the process. `out` may be none.
pj_status_t pjmedia_event_mgr_create(pj_pool_t* pool, uint32_t options, pjmedia_event_mgr** out);
/// Ends the thread and drops what still waits for it. Not from a callback, and not while another thread still publishes
/// or subscribes. Here and below no manager means the one of the process.
void pjmedia_event_mgr_destroy(pjmedia_event_mgr* mgr);
pjmedia_event_mgr* pjmedia_event_mgr_instance();

/// Queues the event for the manager's thread instead of delivering it at once.
constexpr uint32_t PJMEDIA_EVENT_PUBLISH_POST = 0x1;

/// An event that finds the queue full is lost and logged; the result is 0 all the same.
pj_status_t pjmedia_event_publish(pjmedia_event_mgr* mgr, void* publisher, pjmedia_event* event, uint32_t flags);

/// No publisher means all of them.
pj_status_t pjmedia_event_subscribe(pjmedia_event_mgr* mgr, pjmedia_event_cb cb, void* user_data, void* publisher);
/// `in_callback` starts at 0 and counts the callbacks that run for its subscriptions. Whoever unsubscribes waits for 0
/// before it frees what they use, the flag among it; a callback must not wait for itself.
pj_status_t pjmedia_event_subscribe_with_flag(pjmedia_event_mgr* mgr, pjmedia_event_cb cb, void* user_data,
                                              void* publisher, std::atomic<int32_t>* in_callback);
/// Ends the subscriptions of a callback. No user data or no publisher means any. A callback that runs at that moment on
/// another thread goes on.
pj_status_t pjmedia_event_unsubscribe(pjmedia_event_mgr* mgr, pjmedia_event_cb cb, void* user_data, void* publisher);

/// Highest number of waiting events since the last reset.
int32_t pjmedia_event_mgr_get_max_queue_len(pjmedia_event_mgr* mgr);
void pjmedia_event_mgr_reset_queue_stats(pjmedia_event_mgr* mgr);
