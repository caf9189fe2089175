#pragma once

/// The audio jitter buffer: between the network, from which frames come when they like, and the device, which takes one
/// each frame time.
///
/// It follows the delay of the packets, waits for late ones, fills gaps from error correction, and leaves out silent
/// frames when it holds more than it needs. It has no lock: its stream's guards it. Nothing here takes memory once the
/// buffer is made. Frames are numbered by their sender; where such numbers wrap, the buffer begins anew.

#include <span>

#include <pjmedia/frame.h>
#include <pjmedia/jbuf_terms.h>
#include <pjmedia/rtcp_stat.h>

#include "jb_histogram.h"

struct pjmedia_codec;

enum pjmedia_jb_frame_type : uint8_t {
    PJMEDIA_JB_MISSING_FRAME = 0,  ///< lost
    PJMEDIA_JB_NORMAL_FRAME = 1,
    PJMEDIA_JB_PREFETCHING = 2,           ///< still collecting
    PJMEDIA_JB_DISORDER_PREFETCHING = 3,  ///< waiting for packets that others have overtaken
    PJMEDIA_JB_NACK_WAIT = 4,             ///< waiting for one that was asked for again
    PJMEDIA_JB_EMPTY = 5,
};

enum pjmedia_jbuf_dtx_state : int32_t {
    PJMEDIA_JBUF_SOUND = 0,
    PJMEDIA_JBUF_DTX_MARK = 1,    ///< silence; its packets have one byte
    PJMEDIA_JBUF_DTX_NOISE = 2,   ///< silence; its packets describe the noise
    PJMEDIA_JBUF_DTX_ENDED = 3,   ///< the first frame after it was not played yet
    PJMEDIA_JBUF_DTX_FORCED = 4,  ///< the relay holds the peer's sound back
};

/// Ways to find how many frames the buffer should hold.
enum jbuf_target_algo : int32_t {
    JBUF_TARGET_NONE = 0,
    JBUF_TARGET_DISORDER = 1,   ///< by how far packets are out of order
    JBUF_TARGET_AVERAGE = 2,    ///< as many as it should hold on average
    JBUF_TARGET_MIN_DELAY = 3,  ///< a set delay
};

enum jb_slot_type : int32_t { JB_SLOT_MISSING, JB_SLOT_NORMAL, JB_SLOT_DISCARDED };

struct jb_slot {
    jb_slot_type type = JB_SLOT_MISSING;
    pjmedia_frame frame;
    pj_timestamp arrival;
};

/// The frames, in a ring of slots from `head` on. `origin` is the number of the first.
struct jb_framelist {
    std::span<jb_slot> slots;
    uint8_t* content = nullptr;  ///< `frame_size` bytes for each slot
    size_t frame_size = 0;
    size_t head = 0;
    int32_t size = 0;           ///< slots in use
    int32_t discarded_num = 0;  ///< those of them that won't be played
    bool has_origin = false;    ///< false until the first frame
    int32_t origin = 0;
    int32_t playout_seq = 0;  ///< goes on with each get, also of an empty list
    int32_t max_seq = 0;      ///< highest number that came

    int32_t capacity() const { return static_cast<int32_t>(slots.size()); }
    int32_t eff_size() const { return size - discarded_num; }
    /// `index` counts from the first slot in use.
    jb_slot& at(int32_t index) { return slots[(head + static_cast<size_t>(index)) % slots.size()]; }
    const jb_slot& at(int32_t index) const { return slots[(head + static_cast<size_t>(index)) % slots.size()]; }
};

/// How far packets come out of order.
struct jb_disorder {
    static constexpr size_t SMALL_BUCKETS = 20;
    jb_histogram histogram;              ///< reaches as far as the buffer
    uint32_t small[SMALL_BUCKETS] = {};  ///< the older one; the last bucket has no end
    int32_t small_start = 0;             ///< number of the frame with which it began; 0: none
    int32_t threshold = 0;               ///< frames worth waiting for
    int32_t floor = 0;                   ///< under which the older histogram doesn't go before its time is over
};

enum jb_stat : int32_t {
    JB_STAT_ESTIMATED_TARGET,
    JB_STAT_DISORDER_TARGET,
    JB_STAT_DELAY,          ///< when frames are played; over the whole call it writes the delay log
    JB_STAT_DELAY_UNIFORM,  ///< at each get
    JB_STAT_DELAY_TS,       ///< from the arrival of a frame to its playout
    JB_STAT_BURST,
    JB_STAT_DELAY_FROM_PUT_HIST,
    JB_STAT_TARGET_FROM_PUT_HIST,
    JB_STAT_PUT_HIST_TARGET,
    JB_STAT_DELAY_FROM_DISORDER,
    JB_STAT_TARGET_FROM_DISORDER,
    JB_STAT_DISORDER_ADDED,
    JB_STAT_COUNT,
};

struct jb_counters {
    uint32_t lost = 0;
    uint32_t discard = 0;
    uint32_t shrink_discard = 0;
    uint32_t empty = 0;
    uint32_t voice = 0;
    uint32_t gets = 0;
    uint32_t puts = 0;
    uint32_t total_empty_periods = 0;
    uint32_t empty_periods_1x = 0;
    uint32_t empty_periods_2x = 0;
    uint32_t empty_periods_4x = 0;
    uint32_t empty_periods_8x = 0;
    uint32_t resets_partial = 0;
    uint32_t resets_full = 0;
};

/// Holds playout back. Its time begins when there is something to play.
struct jb_wait {
    bool is_on = false;
    pj_timestamp start;
    uint32_t limit_ms = 0;
};

/// Frames that the settings allow, for the length that frames have.
struct jb_limits {
    int32_t init_prefetch = 0;
    int32_t min_prefetch = 0;
    int32_t max_prefetch = 0;
    int32_t max_burst = 0;
    int32_t target_size_cap = 0;
    uint32_t hist_cutoff = 100;  ///< percent
};

/// How many frames come in a row, and go in a row.
struct jb_bursts {
    enum class operation { NONE, PUT, GET } last_op = operation::NONE;
    int32_t level = 0;
    int32_t max_hist_level = 0;
    int32_t stable_hist = 0;
    int32_t eff_level = 0;
    int32_t init_cycle_cnt = 0;
    bool is_processing = false;  ///< false while it gets to know the stream
};

/// It holds far more than it should.
struct jb_lateness {
    pj_timestamp since;
    bool is_lasting = false;  ///< has done so for long, and isn't over it yet
};

/// Frames are counted unless another unit is named.
struct pjmedia_jbuf {
    const char* name = "";  ///< sender of its log lines
    uint32_t ptime = 0;     ///< ms of a frame
    uint32_t clock_khz = 0;
    pjmedia_codec* codec = nullptr;
    pjmedia_jbuf_param param;
    int32_t most_frames = 0;  ///< that there is memory for
    jb_limits limits;

    jb_framelist list;
    jb_disorder disorder;
    jb_histogram put_hist;  ///< of the time since the last packet, in frames

    jb_bursts bursts;

    int32_t prefetch = 0;
    jb_wait prefetching;
    jb_wait disorder_prefetching;

    pjmedia_jbuf_dtx_state dtx_state = PJMEDIA_JBUF_SOUND;
    bool dtx_ended = false;  ///< until pjmedia_jbuf_dtx_prefetch()

    int32_t put_hist_target = 0;
    int32_t target = 0;
    int32_t min_delay = 0;
    int32_t frames_per_packet = 1;  ///< of the last packet
    pj_timestamp last_put_time;
    pj_timestamp last_get_time;
    pj_timestamp last_discard_time;
    jb_lateness lateness;
    pj_timestamp last_cutoff_log;

    bool has_played = false;
    uint16_t last_rtp_seq = 0;  ///< of the packet whose frame was played last
    int32_t nack_cursor = -1;   ///< number of the frame up to which gaps were asked for; -1: none

    uint32_t empty_run = 0;  ///< gets in a row without a frame
    jb_counters counters;
    pjmedia_interval_stat stat[JB_STAT_COUNT];
};

/// How many frames a buffer with these settings holds.
int32_t pjmedia_jbuf_capacity(const pjmedia_jbuf_param& param, uint32_t ptime);

/// `frame_size`: bytes that a frame may have. The name must outlive the buffer.
pj_status_t pjmedia_jbuf_create(pj_pool_t* pool, const char* name, size_t frame_size, uint32_t ptime,
                                uint32_t clock_rate, int32_t max_count, pjmedia_jbuf** out);
inline void pjmedia_jbuf_set_codec(pjmedia_jbuf* jbuf, pjmedia_codec* codec)
{
    jbuf->codec = codec;
}
/// Also while the buffer is used. PJ_EBUG when it would have another capacity.
pj_status_t pjmedia_jbuf_set_prefetch(pjmedia_jbuf* jbuf, const pjmedia_jbuf_param& param);
/// Frames of another length come from now on. Forgets all. PJ_ETOOMANY when that takes more frames than it was made
/// for.
pj_status_t pjmedia_jbuf_set_frame_time(pjmedia_jbuf* jbuf, uint32_t ptime);
/// Forgets all.
void pjmedia_jbuf_reset(pjmedia_jbuf* jbuf);
/// Keeps the frames, and gets to know the stream anew.
void pjmedia_jbuf_reset_partial(pjmedia_jbuf* jbuf);

// ---- frames ----

/// Takes a frame to the place of its `frame_seq`. `is_answer`: it was asked for again, so its place in the order tells
/// nothing. PJ_EIGNORED for a copy that isn't needed, PJ_ETOOSMALL when its time is over, PJ_EEXISTS when it is there.
pj_status_t pjmedia_jbuf_put(pjmedia_jbuf* jbuf, const pjmedia_frame& frame, bool is_answer);
/// The next frame: into the buffer of `out`, as much as it holds. The size is 0 unless the type is a normal frame.
pjmedia_jb_frame_type pjmedia_jbuf_get(pjmedia_jbuf* jbuf, pjmedia_frame* out);
/// Before every get.
void pjmedia_jbuf_sample_delay(pjmedia_jbuf* jbuf);

inline int32_t pjmedia_jbuf_get_eff_size(const pjmedia_jbuf* jbuf)
{
    return jbuf->list.eff_size();
}
bool pjmedia_jbuf_has_frame(const pjmedia_jbuf* jbuf, int32_t frame_seq);
/// Whether a frame is missing that won't be played before `msec` have passed.
bool pjmedia_jbuf_is_late_missing(const pjmedia_jbuf* jbuf, int32_t frame_seq, uint32_t msec);
/// Playout waits until then for the first frame that is missing from `frame_seq` on.
void pjmedia_jbuf_set_nack_deadline(pjmedia_jbuf* jbuf, int32_t frame_seq, const pj_timestamp& deadline);

// ---- delay ----

/// After every get. Whether it has held far more than it should for so long that there was no silence to leave out:
/// sound has to be played faster.
bool pjmedia_jbuf_is_late(pjmedia_jbuf* jbuf);
void pjmedia_jbuf_set_min_delay(pjmedia_jbuf* jbuf, uint32_t msec);
inline void pjmedia_jbuf_set_discard_pct(pjmedia_jbuf* jbuf, int32_t percent)
{
    jbuf->param.discard_pct = percent;
}
inline void pjmedia_jbuf_set_frames_per_packet(pjmedia_jbuf* jbuf, int32_t frames)
{
    jbuf->frames_per_packet = frames;
}

// ---- silence ----

void pjmedia_jbuf_set_dtx_params(pjmedia_jbuf* jbuf, const pjmedia_jbuf_param& param);
/// A packet came that told about its frame.
void pjmedia_jbuf_mark_dtx(pjmedia_jbuf* jbuf, bool is_dtx, size_t payload_size);
inline void pjmedia_jbuf_force_dtx(pjmedia_jbuf* jbuf)
{
    jbuf->dtx_state = PJMEDIA_JBUF_DTX_FORCED;
}
inline pjmedia_jbuf_dtx_state pjmedia_jbuf_get_dtx_status(const pjmedia_jbuf* jbuf)
{
    return jbuf->dtx_state;
}
inline bool pjmedia_jbuf_in_silent_dtx(const pjmedia_jbuf* jbuf)
{
    return jbuf->dtx_state == PJMEDIA_JBUF_DTX_NOISE || jbuf->dtx_state == PJMEDIA_JBUF_DTX_FORCED;
}
inline bool pjmedia_jbuf_dtx_ended(const pjmedia_jbuf* jbuf)
{
    return jbuf->dtx_ended;
}
/// After the first put behind a silence: brings the buffer to the size with which it begins anew.
void pjmedia_jbuf_dtx_prefetch(pjmedia_jbuf* jbuf);

// ---- what it tells; see jbuf_report.cc ----

struct jb_nack_query {
    uint32_t rtt_us = 0;          ///< frames that are played sooner aren't worth asking for
    uint32_t min_age_ms = 0;      ///< a gap may still be filled by late packets
    bool fec_is_missing = false;  ///< frames that came only as error correction
    bool discarded_is_missing = false;
};
/// The RTP sequence numbers of packets that are missing. Each is listed once. Returns how many.
size_t build_audio_nack_seqs(pjmedia_jbuf* jbuf, const jb_nack_query& query, std::span<uint16_t> out);

void pjmedia_jbuf_query_state(pjmedia_jbuf* jbuf, pjmedia_jbuf_state* out);
/// Logs a summary first.
void pjmedia_jbuf_reset_stat(pjmedia_jbuf* jbuf);
void pjmedia_jbuf_final_summary(pjmedia_jbuf* jbuf);
/// Ends the present run of gets without a frame.
void jb_close_empty_run(pjmedia_jbuf* jbuf);

/// A file with every sample of the delay.
pj_status_t pjmedia_jbuf_open_delay_log(pjmedia_jbuf* jbuf, const char* directory, pj_timestamp begun);
void pjmedia_jbuf_close_delay_log(pjmedia_jbuf* jbuf);
