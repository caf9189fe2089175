/// The traffic shaper: what goes at once, what waits, and the thread that sends what waited.

#include <pjmedia/traffic_shaper.h>

#include <algorithm>
#include <optional>
#include <utility>

#include <ko/params/traffic_shaper.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/thread.h>
#include <pjmedia/event.h>
#include <pjmedia/utils/real_time_clock.h>

#include "shaping/paced_sender.h"
#include "shaping/send_bucket.h"
#include "shaping/shaper_queue.h"

namespace {

// Takes RTP packets from senders and either hands them to the send callback within the same call
// or queues a copy that the shaper's thread sends later. A bucket of bits and a minimum spacing
// decide when a packet may go; in pacer mode a pacer decides for the queued ones. Both ways end in
// send_now, which lets go of the one lock around the callback, so queue and flags may have changed
// when it returns. When too much waits, droppable packets are given up or queued video makes way
// for a key frame. The calls go create, start, stop, destroy; bitrates may be set before or after
// start.
constexpr char SENDER[] = "ko_traffic_shaper.c";
constexpr uint32_t MAX_PACKETS = PACER_MAX_PACKETS;
constexpr int32_t DEFAULT_BITRATE = 64'000;
constexpr int64_t MS = 1000;                   ///< in microseconds
constexpr int64_t LONGEST_REST_US = 120 * MS;  ///< while something waits
constexpr int64_t QUIET_US = 1000 * MS;        ///< without a failure, until one is logged again
// This is 500 bytes. is_overflowing turns a number of packets into a waiting time with it, instead
// of adding up their real sizes.
constexpr int64_t AVERAGE_PACKET_BITS = 4000;

// With AUDIO_FIRST waiting audio goes before older video. With AUDIO_UNSHAPED audio never waits,
// though send_now still charges the bucket for it. Any other value sends what waited by age.
enum audio_priority : int32_t {
    AUDIO_FIRST = 1,
    AUDIO_UNSHAPED = 2,
};

// What relieve does beyond giving up droppable packets. KEEP_ALL does nothing more; the other two
// clear queued video in favour of a key frame, and ASK_FOR_KEY_FRAME also has one requested.
enum queue_strategy : int32_t {
    KEEP_ALL = 0,
    WAIT_FOR_KEY_FRAME = 1,
    ASK_FOR_KEY_FRAME = 2,
};

/// An RTP packet on its way out. The data are its owner's.
struct outgoing_packet {
    uint8_t* data;
    size_t size;
    uint32_t flags;
    int token;

    const pjmedia_rtp_header* header() const { return reinterpret_cast<const pjmedia_rtp_header*>(data); }
    bool is_video() const { return shaper_packet::is_video(header()); }
    int64_t bits() const { return static_cast<int64_t>(size) * 8; }
};

outgoing_packet outgoing(shaper_packet* packet)
{
    return {packet->data, packet->size, packet->flags, packet->token};
}

int64_t now_us()
{
    return real_time_clock_instance()->microseconds();
}

}  // namespace

struct ko_traffic_shaper {
    pj_pool_t* pool = nullptr;
    ko_traffic_shaper_params params;

    // It is recursive, but send_now unlocks it once, so a caller that held it twice would keep it
    // locked during the callback.
    pj_mutex_t* lock = nullptr;  ///< free while a packet is sent
    pj_event_t* wake = nullptr;  ///< set and reset under the lock
    pj_thread_t* thread PJ_GUARDED_BY(lock) = nullptr;
    bool is_running PJ_GUARDED_BY(lock) = false;
    // Only time_until_tick reads this: a pause rests the thread, while ko_traffic_shaper_send may
    // still send at once or to make a place.
    bool is_paused PJ_GUARDED_BY(lock) = false;
    ko_shaper_send_cb send PJ_GUARDED_BY(lock) = nullptr;
    void* send_user_data PJ_GUARDED_BY(lock) = nullptr;

    int32_t audio_rate PJ_GUARDED_BY(lock) = 0;
    int32_t video_rate PJ_GUARDED_BY(lock) = 0;
    send_bucket bucket PJ_GUARDED_BY(lock){1, 1, 1};
    paced_sender* pacer PJ_GUARDED_BY(lock) = nullptr;  ///< decides in place of the bucket
    shaper_queue queue PJ_GUARDED_BY(lock);

    /// After packets were given up.
    enum { NO_MATTER, WAITED_FOR, ARRIVING } key_frame = NO_MATTER;
    int64_t last_send_us PJ_GUARDED_BY(lock) = 0;  ///< 0: never, like the next one
    int64_t last_failure_us PJ_GUARDED_BY(lock) = 0;
    ko_traffic_shaper_stats stats PJ_GUARDED_BY(lock);
};

namespace {

// ---- sending ----

bool is_too_soon(const ko_traffic_shaper* shaper, int64_t now) PJ_UNDER(shaper->lock)
{
    // With a spacing of 5 ms and a last send at 100,000 us, a packet at 104,000 is too soon (4,000
    // < 5,000) and one at 105,000 is not. Before the first send nothing is too soon.
    return shaper->last_send_us != 0 && now - shaper->last_send_us < shaper->params.min_packet_spacing * MS;
}

// The time is renewed by each failure, logged or not, so a steady run of failures logs just its
// first. With one every 500 ms nothing more is logged until a full second has passed without any.
void log_failure(ko_traffic_shaper* shaper, pj_status_t status) PJ_UNDER(shaper->lock)
{
    const int64_t now = now_us();
    if (now - shaper->last_failure_us >= QUIET_US)
        PJ_LOG(1, SENDER, "shaper send packet failed %d", status);
    shaper->last_failure_us = now;
}

void send_now(ko_traffic_shaper* shaper, const outgoing_packet& packet) PJ_UNDER(shaper->lock)
{
    // A cache-only packet does not go out on the wire, so it costs no bits and does not move the
    // spacing. The charge comes before the unlock, so that another thread sending meanwhile
    // already sees the bucket reduced.
    if (!(packet.flags & PJMEDIA_SEND_CACHE_ONLY)) {
        const int64_t now = now_us();
        shaper->bucket.charge(packet.bits());
        shaper->stats.min_delay_violations += is_too_soon(shaper, now);
        shaper->last_send_us = now;
    }
    // Copied while the lock is held, because stop clears the callback under it. Without a callback
    // the packet fails with PJ_EINVALIDOP, which is logged like any other failure and not returned
    // to the sender.
    const ko_shaper_send_cb send = shaper->send;
    void* user_data = shaper->send_user_data;
    pj_mutex_unlock(shaper->lock);
    const pj_status_t status = send ? send(user_data, packet.data, packet.size, packet.flags, packet.token,
                                           pjmedia_rtp_payload_type(packet.header()))
                                    : PJ_EINVALIDOP;
    pj_mutex_lock(shaper->lock);
    if (status != PJ_SUCCESS)
        log_failure(shaper, status);
}

void count_delay(ko_traffic_shaper* shaper, const shaper_packet& packet) PJ_UNDER(shaper->lock)
{
    // Whole milliseconds, rounded down: with a max_delay of 80, a wait of 80.9 ms counts as 80 and
    // is no violation, while 81 ms is one.
    const auto delay_ms = static_cast<int32_t>((now_us() - packet.queued_us) / MS);
    ko_traffic_shaper_stats& stats = shaper->stats;
    stats.delay_ms_all += delay_ms;
    (packet.is_video() ? stats.delay_ms_video : stats.delay_ms_audio) += delay_ms;
    stats.max_delay_violations += delay_ms > static_cast<int32_t>(shaper->params.max_delay);
}

/// Sends a packet that waited.
void release(ko_traffic_shaper* shaper, shaper_packet* packet) PJ_UNDER(shaper->lock)
{
    if (packet->is_to_be_sent())
        count_delay(shaper, *packet);
    // The packet leaves the queue before send_now drops the lock, or another thread could pick or
    // discard it meanwhile. Its place is given back only afterwards, because the callback works on
    // the data in that place.
    shaper->queue.take_out(packet);
    send_now(shaper, outgoing(packet));
    shaper->queue.give_back(packet);
}

/// Which of the packets that wait is the next one, or none.
shaper_packet* next_queued(const ko_traffic_shaper* shaper) PJ_UNDER(shaper->lock)
{
    // Here the age across both queues decides, unless audio goes first and some is waiting.
    shaper_packet* audio = shaper->queue.first_audio();
    return audio && shaper->params.audio_priority == AUDIO_FIRST ? audio : shaper->queue.oldest();
}

/// The next packet that is to be sent, with those that are only kept before it.
void ko_traffic_shaper_send_next_queued(ko_traffic_shaper* shaper) PJ_UNDER(shaper->lock)
{
    while (shaper_packet* packet = next_queued(shaper)) {
        // Read before release, which gives the place back for reuse. Cache-only packets do not end
        // the loop, since they use up none of the bucket; the first real packet does, so a tick
        // sends at most one.
        const bool was_sent = packet->is_to_be_sent();
        release(shaper, packet);
        if (was_sent)
            return;
    }
}

// ---- the pacer ----

/// What the pacer calls, within its step, which holds the lock.
bool ko_traffic_shaper_send_queued_packet(void* user_data, const paced_packet& key, int32_t) PJ_UNCHECKED
{
    auto* shaper = static_cast<ko_traffic_shaper*>(user_data);
    // The key has to match what tell_pacer built from the same packet: capture_ms is the queueing
    // time cut to whole milliseconds, not a time from the RTP header.
    if (shaper_packet* packet = shaper->queue.find(key.ssrc, key.seq, key.capture_ms))
        release(shaper, packet);
    else
        PJ_LOG(2, SENDER, "Cannot find packet from traffic shaper queue according to paced_sender pop");
    return true;
}

/// Nothing that would do for padding.
size_t send_no_padding(void*, size_t, int32_t)
{
    return 0;
}

/// False when the same packet waits there already.
bool tell_pacer(ko_traffic_shaper* shaper, const shaper_packet& packet) PJ_UNDER(shaper->lock)
{
    return shaper->pacer->insert_packet({.priority = packet.is_video() ? 2 : 0,
                                         .ssrc = pjmedia_rtp_ssrc(packet.header()),
                                         .seq = pjmedia_rtp_seq(packet.header()),
                                         .capture_ms = packet.queued_ms(),
                                         .size = packet.size});
}

// ---- when too much waits ----

bool is_overflowing(const ko_traffic_shaper* shaper) PJ_UNDER(shaper->lock)
{
    // Cache-only packets are not in this number, which is why giving up droppable ones can end an
    // overflow although they keep their places.
    const uint32_t queued = shaper->queue.size();
    if (queued >= shaper->params.drop_threshold)
        return true;
    const uint32_t longest_ms = shaper->params.drop_time_threshold;
    // Compares the estimated time to drain with the limit, without dividing. 30 packets at a rate
    // of 64,000 give 120,000,000 against 64,000,000 for a limit of 1000 ms: they would need 1875
    // ms, so it overflows. A limit of 0 switches this test off.
    return longest_ms != 0 && queued * AVERAGE_PACKET_BITS * 1000 > int64_t{longest_ms} * shaper->bucket.rate();
}

/// Gives packets up as the parameters say. True when a key frame is to be asked for.
bool relieve(ko_traffic_shaper* shaper) PJ_UNDER(shaper->lock)
{
    if (is_overflowing(shaper) && shaper->params.temporal_packet_drop)
        shaper->queue.give_up_droppable();
    // Tested again, since the step above may have been enough. While a key frame is already waited
    // for or arriving, nothing more is done, so one overflow does not lead to a request per
    // packet.
    if (!is_overflowing(shaper) || shaper->params.queue_strategy == KEEP_ALL ||
        shaper->key_frame != ko_traffic_shaper::NO_MATTER)
        return false;
    // A key frame that already waits makes a request needless: dropping what is before it is
    // enough. Otherwise the queue stays as it is until follow_key_frame sees a new one.
    if (shaper->queue.has_key_frame()) {
        shaper->queue.discard_until_key_frame();
        return false;
    }
    shaper->key_frame = ko_traffic_shaper::WAITED_FOR;
    return shaper->params.queue_strategy == ASK_FOR_KEY_FRAME;
}

/// What waits before the key frame that was waited for is of no use any more.
void follow_key_frame(ko_traffic_shaper* shaper, const outgoing_packet& packet) PJ_UNDER(shaper->lock)
{
    if (!packet.is_video())
        return;
    const bool is_key_frame = packet.flags & PJMEDIA_SEND_KEY_FRAME;
    // Take a key frame of three packets, the last with the marker. The first turns WAITED_FOR into
    // ARRIVING and clears the queued video, the second changes nothing, the third ends the state.
    // Clearing on the first alone keeps the frame's own packets in the queue.
    if (shaper->key_frame == ko_traffic_shaper::ARRIVING && (!is_key_frame || pjmedia_rtp_marker(packet.header()))) {
        shaper->key_frame = ko_traffic_shaper::NO_MATTER;
    } else if (shaper->key_frame == ko_traffic_shaper::WAITED_FOR && is_key_frame) {
        shaper->key_frame = ko_traffic_shaper::ARRIVING;
        shaper->queue.discard_video();
    }
}

// Called after the shaper's lock is released. The event is posted, so its subscribers do not run
// inside the sender's call.
void ask_for_key_frame(ko_traffic_shaper* shaper)
{
    pjmedia_event event;
    pjmedia_event_init(&event, PJMEDIA_EVENT_KEYFRAME_REQUESTED, nullptr, shaper);
    pjmedia_event_publish(nullptr, shaper, &event, PJMEDIA_EVENT_PUBLISH_POST);
}

// ---- taking packets ----

bool may_go_at_once(const ko_traffic_shaper* shaper, const outgoing_packet& packet) PJ_UNDER(shaper->lock)
{
    if (!packet.is_video() && shaper->params.audio_priority == AUDIO_UNSHAPED)
        return true;
    // A packet must not overtake its own kind, so it queues behind any that waits. It may pass the
    // other kind. With a pacer everything but unshaped audio is queued.
    if (shaper->pacer || (packet.is_video() ? shaper->queue.first_video() : shaper->queue.first_audio()))
        return false;
    return !is_too_soon(shaper, now_us()) && shaper->bucket.has_room_for(packet.bits());
}

/// Sends what waits longest, so that a place becomes free.
void make_place(ko_traffic_shaper* shaper) PJ_UNDER(shaper->lock)
{
    ++shaper->stats.overflow_count;
    // This send asks neither the bucket nor the spacing. Without a pacer next_queued chooses, so
    // with AUDIO_FIRST waiting audio goes even if video is older.
    if (!shaper->pacer) {
        ko_traffic_shaper_send_next_queued(shaper);
    } else if (shaper_packet* packet = shaper->queue.oldest()) {
        // The pacer's record goes first, or it would later call for a packet that is no longer in
        // the queue.
        shaper->pacer->remove_packet(pjmedia_rtp_ssrc(packet->header()), pjmedia_rtp_seq(packet->header()));
        release(shaper, packet);
    }
}

/// True when a key frame is to be asked for.
bool ko_traffic_shaper_enqueue(ko_traffic_shaper* shaper, const outgoing_packet& packet) PJ_UNDER(shaper->lock)
{
    const auto add = [&]() PJ_UNDER(shaper->lock) {
        return shaper->queue.add(packet.data, packet.size, packet.flags, packet.token, now_us());
    };
    shaper_packet* queued = add();
    // One retry. It can still find no place, because the lock is free while make_place sends and
    // another thread may take what became free.
    if (!queued) {
        make_place(shaper);
        queued = add();
    }
    if (!queued) {
        PJ_LOG(1, SENDER, "no free space after attempting send");
        return false;
    }
    // The pacer refuses a duplicate, so the copy just made is removed again, before it reaches the
    // statistics.
    if (shaper->pacer && !tell_pacer(shaper, *queued)) {
        shaper->queue.take_out(queued);
        shaper->queue.give_back(queued);
        return false;
    }
    // Only queued packets are counted here; those that went at once are in neither these numbers
    // nor the delays.
    ++shaper->stats.packets_all;
    ++(packet.is_video() ? shaper->stats.packets_video : shaper->stats.packets_audio);
    pj_event_set(shaper->wake);
    // With a pacer relieve is never called, so the key frame state stays NO_MATTER and no queued
    // video is discarded while the pacer still has records of it.
    return !shaper->pacer && relieve(shaper);
}

// ---- the thread ----

/// Microseconds until a packet that waits may go, or must.
int64_t ko_traffic_shaper_time_until_send(const ko_traffic_shaper* shaper, const shaper_packet& packet, int64_t now)
    PJ_UNDER(shaper->lock)
{
    if (shaper->last_send_us == 0)
        return 0;
    // The bucket and the spacing must both allow the packet, but max_delay overrides them. Queued
    // 30 ms ago with a limit of 80, it has 50 ms left; if room comes in 70 ms and the spacing ends
    // in 3, the result is min(50, max(70, 3)) = 50 ms. Overdue packets give 0.
    const int64_t delay_left = packet.queued_us + shaper->params.max_delay * MS - now;
    const int64_t spacing = shaper->last_send_us + shaper->params.min_packet_spacing * MS - now;
    const int64_t room = shaper->bucket.time_until_room_for(static_cast<int64_t>(packet.size) * 8, now);
    return std::max<int64_t>(std::min(delay_left, std::max(room, spacing)), 0);
}

/// Microseconds until the thread has something to do. Nothing: not before it is woken.
std::optional<int64_t> time_until_tick(ko_traffic_shaper* shaper, int64_t now) PJ_UNDER(shaper->lock)
{
    if (shaper->is_paused)
        return {};
    if (shaper->pacer)
        return shaper->pacer->time_until_next_process() * MS;
    std::optional<int64_t> time;
    for (const shaper_packet* packet : {shaper->queue.first_audio(), shaper->queue.first_video()})
        if (packet)
            time = std::min(time.value_or(INT64_MAX), ko_traffic_shaper_time_until_send(shaper, *packet, now));
    // Counts how often the thread looked and found both queues empty, not how long they were so.
    shaper->stats.queue_empty_count += !time;
    return time;
}

void ko_traffic_shaper_on_tick(ko_traffic_shaper* shaper) PJ_UNDER(shaper->lock)
{
    if (shaper->pacer) {
        shaper->pacer->process();
    } else {
        // Brought up to date first, so that the charge in send_now falls on a bucket that knows
        // the time that passed.
        shaper->bucket.advance(now_us());
        ko_traffic_shaper_send_next_queued(shaper);
    }
}

/// Until somebody wakes the thread, or for so long.
void rest(ko_traffic_shaper* shaper, std::optional<int64_t> time_us)
{
    // Reset while the lock is still held: whoever changes something after the unlock sets the
    // event again, and the wait returns at once. Resetting after the unlock could lose that
    // wake-up.
    pj_event_reset(shaper->wake);
    pj_mutex_unlock(shaper->lock);
    if (time_us)
        pj_event_timed_wait(shaper->wake, static_cast<uint32_t>((*time_us + MS - 1) / MS));
    else
        pj_event_wait(shaper->wake);
    pj_mutex_lock(shaper->lock);
}

int32_t ko_traffic_shaper_thread(void* argument)
{
    auto* shaper = static_cast<ko_traffic_shaper*>(argument);
    const pj_mutex_guard lock(shaper->lock);
    std::optional<int64_t> due;  // the next tick; new packets can only bring it forward
    while (shaper->is_running) {
        const int64_t now = now_us();
        const std::optional<int64_t> time = time_until_tick(shaper, now);
        if (!time) {
            // Forgotten on a pause or an empty queue, or an old time would cause a tick as soon as
            // there is work again.
            due.reset();
            rest(shaper, {});
            continue;
        }
        // If a tick is due in 20 ms and a wake-up after 5 ms yields 40 ms, the tick stays at the
        // earlier time. A result of 300 ms is cut to 120, and the tick then sends a packet even
        // though the bucket has no room yet.
        due = std::min(due.value_or(INT64_MAX), now + std::min(*time, LONGEST_REST_US));
        if (*due > now) {
            rest(shaper, *due - now);
            continue;
        }
        due.reset();
        ko_traffic_shaper_on_tick(shaper);
    }
    return 0;
}

// ---- rates ----

void ko_traffic_shaper_update_rate(ko_traffic_shaper* shaper) PJ_UNDER(shaper->lock)
{
    const int32_t rate = shaper->audio_rate + shaper->video_rate;
    if (!shaper->pacer) {
        shaper->bucket.set_rate(rate);
        return;
    }
    // Unshaped audio never reaches the pacer, so its share is left out. The bucket gets both
    // shares, since that audio is charged to it. At least 1 keeps the pacer's rate above zero.
    const int32_t paced = shaper->params.audio_priority == AUDIO_UNSHAPED ? shaper->video_rate : rate;
    shaper->pacer->set_estimated_bitrate(std::max(paced, 1));
}

pj_status_t set_bitrate(ko_traffic_shaper* shaper, int32_t ko_traffic_shaper::*share, int32_t bitrate)
{
    if (!shaper)
        return pj_invalid_arg();
    const pj_mutex_guard lock(shaper->lock);
    if (shaper->*share != bitrate) {
        shaper->*share = bitrate;
        ko_traffic_shaper_update_rate(shaper);
    }
    return PJ_SUCCESS;
}

// ---- life ----

template <class T>
T or_default(T value, T when_zero)
{
    return value == T{} ? when_zero : value;
}

// Zero stands for the default. With max_packets and drop_threshold both 0, both start at 36. The
// threshold is taken over before max_packets is capped, so the cap does not lower it.
ko_traffic_shaper_params with_defaults(ko_traffic_shaper_params params)
{
    params.max_bitrate = or_default(params.max_bitrate, 1.25f);
    params.max_delay = or_default(params.max_delay, 80u);
    params.tick_length = or_default(params.tick_length, 20u);
    params.window_size = std::min(or_default(params.window_size, 12u), send_bucket::MAX_TICKS);
    params.max_packets = or_default(params.max_packets, 36u);
    params.drop_threshold = or_default(params.drop_threshold, params.max_packets);
    params.max_packets = std::min(params.max_packets, MAX_PACKETS);
    return params;
}

pj_status_t create_pacer(ko_traffic_shaper* shaper) PJ_UNCHECKED
{
    const pacer_packet_sender sender = {
        .user_data = shaper, .send_packet = ko_traffic_shaper_send_queued_packet, .send_padding = send_no_padding};
    shaper->pacer = pj_pool_new<paced_sender>(shaper->pool, sender);
    if (!shaper->pacer)
        return PJ_ENOMEM;
    shaper->pacer->set_probing_enabled(false);
    return PJ_SUCCESS;
}

pj_status_t create_parts(ko_traffic_shaper* shaper, ko_traffic_shaper_mode mode) PJ_UNCHECKED
{
    if (const pj_status_t status = pj_mutex_create_recursive(shaper->pool, "ko_traffic_mtx", &shaper->lock))
        return status;
    // Manual reset and not set at first: it stays set until rest resets it.
    if (const pj_status_t status = pj_event_create(shaper->pool, "timer kick", true, false, &shaper->wake))
        return status;
    if (const pj_status_t status = shaper->queue.create(shaper->pool, shaper->params.max_packets))
        return status;
    return mode == KO_TRAFFIC_SHAPER_PACER ? create_pacer(shaper) : PJ_SUCCESS;
}

/// Also takes down what was made only in part.
void take_down(ko_traffic_shaper* shaper)
{
    if (shaper->wake)
        pj_event_destroy(shaper->wake);
    if (shaper->lock)
        pj_mutex_destroy(shaper->lock);
    // Last, because the shaper itself and its parts live in this pool.
    pj_pool_release(shaper->pool);
}

}  // namespace

pj_status_t ko_traffic_shaper_create(ko_traffic_shaper_mode mode, const ko_traffic_shaper_params& params,
                                     pj_pool_t* pool, ko_traffic_shaper** out) PJ_UNCHECKED
{
    if (!pool || !out)
        return pj_invalid_arg();
    pj_pool_t* own_pool = pj_pool_create(pool->factory, "traffic shaper", 16'000, 16'000);
    if (!own_pool)
        return PJ_ENOMEM;
    auto* shaper = pj_pool_new<ko_traffic_shaper>(own_pool);
    if (!shaper) {
        pj_pool_release(own_pool);
        return PJ_ENOMEM;
    }
    shaper->pool = own_pool;
    shaper->params = with_defaults(params);
    // The bucket can be made only now that the zero parameters have their defaults.
    shaper->bucket = send_bucket(shaper->params.tick_length, shaper->params.window_size, shaper->params.max_bitrate);
    if (const pj_status_t status = create_parts(shaper, mode)) {
        PJ_LOG(1, SENDER, "traffic shaper create failed %d", status);
        take_down(shaper);
        return status;
    }
    *out = shaper;
    return PJ_SUCCESS;
}

pj_status_t ko_traffic_shaper_destroy(ko_traffic_shaper* shaper) PJ_UNCHECKED
{
    // The thread pointer is cleared by a successful stop, so a shaper that was started must be
    // stopped first.
    if (!shaper || shaper->thread)
        return pj_invalid_arg();
    take_down(shaper);
    return PJ_SUCCESS;
}

pj_status_t ko_traffic_shaper_start(ko_traffic_shaper* shaper, void* user_data, ko_shaper_send_cb send)
{
    if (!shaper || !send)
        return pj_invalid_arg();
    const pj_mutex_guard lock(shaper->lock);
    if (shaper->thread)
        return pj_invalid_arg();

    const int32_t rate = or_default(shaper->audio_rate + shaper->video_rate, DEFAULT_BITRATE);
    // The bucket is started in any case, with 64,000 if no bitrate was set. The pacer needs a rate
    // here only then, as set_bitrate has otherwise given it one.
    if (!shaper->pacer)
        shaper->bucket.start(rate);
    else if (shaper->audio_rate + shaper->video_rate == 0)
        shaper->pacer->set_estimated_bitrate(rate);

    shaper->send = send;
    shaper->send_user_data = user_data;
    shaper->is_running = true;
    // Created under the lock: the new thread blocks on it until start is done, and so finds
    // everything set.
    const pj_status_t status =
        pj_thread_create(shaper->pool, "shaper thread", ko_traffic_shaper_thread, shaper, 0, 0, &shaper->thread);
    if (status != PJ_SUCCESS) {
        shaper->is_running = false;
        PJ_LOG(1, SENDER, "traffic shaper start: thread create failed %d", status);
    }
    return status;
}

pj_status_t ko_traffic_shaper_stop(ko_traffic_shaper* shaper)
{
    if (!shaper)
        return pj_invalid_arg();
    pj_thread_t* thread;
    {
        const pj_mutex_guard lock(shaper->lock);
        thread = shaper->thread;
        shaper->is_running = false;
        pj_event_set(shaper->wake);
    }
    if (!thread)
        return pj_invalid_arg();
    // Joined without the lock, which the thread needs to see that is_running is false. If the join
    // fails the pointer stays, and destroy keeps refusing. Queued packets are not discarded by a
    // stop.
    if (const pj_status_t status = pj_thread_join(thread)) {
        PJ_LOG(1, SENDER, "traffic shaper stop: thread join failed %d", status);
        return status;
    }
    const pj_mutex_guard lock(shaper->lock);
    shaper->thread = nullptr;
    shaper->send = nullptr;
    return PJ_SUCCESS;
}

pj_status_t ko_traffic_shaper_pause(ko_traffic_shaper* shaper)
{
    if (!shaper)
        return pj_invalid_arg();
    const pj_mutex_guard lock(shaper->lock);
    shaper->is_paused = true;
    if (shaper->params.drain_on_pause) {
        PJ_LOG(4, SENDER, "Draining traffic shaper...");
        shaper->queue.discard_all();
        // Queue and pacer are emptied together, or the pacer would ask for packets that are gone.
        if (shaper->pacer)
            shaper->pacer->clear();
    }
    return pj_event_set(shaper->wake);
}

pj_status_t ko_traffic_shaper_resume(ko_traffic_shaper* shaper)
{
    if (!shaper)
        return pj_invalid_arg();
    const pj_mutex_guard lock(shaper->lock);
    shaper->is_paused = false;
    return pj_event_set(shaper->wake);
}

// ---- packets, rates, statistics ----

pj_status_t ko_traffic_shaper_send(ko_traffic_shaper* shaper, uint8_t* packet, size_t size, uint32_t flags, int token)
{
    if (!shaper || !packet || size < PJMEDIA_RTP_HEADER_SIZE || size > KO_SHAPER_MAX_PACKET)
        return pj_invalid_arg();
    const outgoing_packet taken = {packet, size, flags, token};
    bool needs_key_frame = false;
    {
        const pj_mutex_guard lock(shaper->lock);
        // The order matters: the bucket must know the time before its room is asked for, and an
        // arriving key frame must clear the old video before its own first packet is queued.
        shaper->bucket.advance(now_us());
        follow_key_frame(shaper, taken);
        if (may_go_at_once(shaper, taken))
            send_now(shaper, taken);
        else
            needs_key_frame = ko_traffic_shaper_enqueue(shaper, taken);
    }
    if (needs_key_frame)
        ask_for_key_frame(shaper);
    return PJ_SUCCESS;
}

pj_status_t ko_traffic_shaper_charge_resend(ko_traffic_shaper* shaper, size_t size)
{
    if (!shaper)
        return pj_invalid_arg();
    const pj_mutex_guard lock(shaper->lock);
    // Resent packets do not pass through the shaper, so the bucket is told of them here, and the
    // spacing counts from them too. With a pacer this has no effect.
    if (shaper->pacer)
        return PJ_SUCCESS;
    shaper->last_send_us = now_us();
    shaper->bucket.advance(shaper->last_send_us);
    shaper->bucket.charge(static_cast<int64_t>(size) * 8);
    return PJ_SUCCESS;
}

pj_status_t ko_traffic_shaper_set_audio_bitrate(ko_traffic_shaper* shaper, int32_t bitrate)
{
    return set_bitrate(shaper, &ko_traffic_shaper::audio_rate, bitrate);
}

pj_status_t ko_traffic_shaper_set_video_bitrate(ko_traffic_shaper* shaper, int32_t bitrate)
{
    return set_bitrate(shaper, &ko_traffic_shaper::video_rate, bitrate);
}

pj_status_t ko_traffic_shaper_get_and_reset_stats(ko_traffic_shaper* shaper, ko_traffic_shaper_stats* out)
{
    if (!shaper || !out)
        return pj_invalid_arg();
    const pj_mutex_guard lock(shaper->lock);
    *out = std::exchange(shaper->stats, {});
    return PJ_SUCCESS;
}
