#pragma once

/// How the pictures of this client are shared out in a group call: at which rate each of its two streams goes out, and
/// who gets it.
///
/// The server tells it, or this client works it out (video_allocation.h).

#include <span>

#include <ko/system_context.h>

struct pjmedia_rtcp_session;

constexpr size_t BWA_MAX_SUBSCRIBERS = 63;
constexpr size_t BWA_MAX_STREAMS = KO_VIDEO_STREAMS;

struct ko_bwa_stream {
    uint32_t kbps = 0;
    bool enabled = false;
    int32_t subscriber_count = 0;
    uint16_t subscribers[BWA_MAX_SUBSCRIBERS] = {};  ///< pids
    pj_timestamp subscribers_added_time;             ///< when the stream last gained one, in the result that is kept

    std::span<const uint16_t> get_subscribers() const { return {subscribers, static_cast<size_t>(subscriber_count)}; }
    bool is_used() const { return enabled && subscriber_count > 0; }
};

/// Travels in events.
struct ko_bwa_result {
    ko_bwa_stream streams[BWA_MAX_STREAMS];
    int32_t stream_count = 0;        ///< 1 or 2; 0: empty
    uint32_t participant_count = 0;  ///< for which the server computed it; 0: this client did
    pj_timestamp result_time;        ///< when it was published

    std::span<ko_bwa_stream> get_streams() { return {streams, static_cast<size_t>(stream_count)}; }
    std::span<const ko_bwa_stream> get_streams() const { return {streams, static_cast<size_t>(stream_count)}; }
};

bool has_subscriber(const ko_bwa_stream& stream, uint16_t pid);

// ---- which stream is which; -1 is none ----

bool has_two_valid_streams(const ko_bwa_result& result);
/// Of two streams the one with the higher rate.
int32_t find_hq_stream(const ko_bwa_result& result);
/// The other one, or the only one.
int32_t find_lq_stream(const ko_bwa_result& result);

// ---- making ----

/// False when there is no room.
bool add_subscriber(ko_bwa_stream* stream, uint16_t pid);

/// Takes what the server told on its channel since the last time; `is_new` is false when that is nothing.
void ko_trov_sfu_read_server_bwa(pjmedia_rtcp_session* session, bool simulcast, bool* is_new, ko_bwa_result* out);
/// One stream for all peers, at the rate of an estimate.
void ko_trov_sfu_populate_allocation_from_remb(uint32_t bitrate, ko_group_call* group, ko_bwa_result* out);

// ---- using ----

/// PJ_EINVAL for a result that can't be applied. Under the stream mutex.
pj_status_t ko_trov_sfu_validate_bwa_result(const ko_bwa_result& result, ko_group_call* group);

/// What a stream of a new result has that the former one lacked; any combination.
enum bwa_change : uint32_t {
    BWA_BITRATE_CHANGED = 0x2,
    BWA_SUBSCRIBERS_ADDED = 0x4,
    BWA_SUBSCRIBERS_REMOVED = 0x8,
};
/// Both are sorted.
void ko_trov_sfu_compare_bwa_results(const ko_bwa_result& former, const ko_bwa_result& result,
                                     uint32_t (&changes)[BWA_MAX_STREAMS]);
void ko_trov_sfu_sort_bwa_result(ko_bwa_result* result);

struct bwa_result_text {
    char text[900];
};
bwa_result_text ko_trov_sfu_format_bwa_result(const ko_bwa_result& result);
