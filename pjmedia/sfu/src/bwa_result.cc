/// Results of sharing out the pictures of a group call: reading, checking and comparing them.

#include "bwa_result.h"

#include <algorithm>
#include <bit>

#include <ko/participant_list.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/sync.h>
#include <pjmedia/rtcp.h>

#include <pj/bounded_text.h>

namespace {

// Turns what the server or a plain bitrate says into a result that lists, for each own video
// stream, its rate and the pids that get it, and then checks, compares and prints such results. A
// server message is taken out of the RTCP session once, under its lock, and its bitmaps become
// lists of pids. Validation rejects a result as a whole and never repairs it. Comparing relies on
// sorted lists, so both results have to be sorted before.
constexpr char SENDER[] = "ko_trov_sfu_bitrate_controller";

void read_subscribers(const pjmedia_allocated_stream& told, ko_bwa_stream* out)
{
    uint16_t base = 0;
    for (uint64_t bits : told.subscribers) {
        // Each turn takes the lowest set bit and then clears it. A first word of 5 gives the pids
        // 0 and 2; bit 3 of the second word gives 67. The pids therefore come out in ascending
        // order.
        for (; bits != 0; bits &= bits - 1)
            add_subscriber(out, static_cast<uint16_t>(base + std::countr_zero(bits)));
        base += 64;
    }
}

ko_bwa_stream read_stream(const pjmedia_allocated_stream& told)
{
    ko_bwa_stream stream;
    read_subscribers(told, &stream);
    // Subscribers decide whether a stream is on, not the rate: with nobody to get it, a stream
    // told with 500,000 bits per second is off and has 0 kbps.
    stream.enabled = stream.subscriber_count > 0;
    stream.kbps = stream.enabled ? told.bitrate / 1000 : 0;
    return stream;
}

void log_server_allocation(const pjmedia_server_allocation& told)
{
    const auto& [primary, secondary] = told.streams;
    // The higher word is printed first, so that the two read from left to right as one bitmap.
    PJ_LOG(3, SENDER,
           "Server BWA result received. Primary stream: %u kbps, subscriber bitmap: 0x%llx 0x%llx. Secondary stream: "
           "%u kbps, subscriber bitmap: 0x%llx 0x%llx.",
           primary.bitrate / 1000, static_cast<unsigned long long>(primary.subscribers[1]),
           static_cast<unsigned long long>(primary.subscribers[0]), secondary.bitrate / 1000,
           static_cast<unsigned long long>(secondary.subscribers[1]),
           static_cast<unsigned long long>(secondary.subscribers[0]));
}

/// PJ_EINVAL unless the streams of all subscribers together are possible at all.
pj_status_t check_counts(const ko_bwa_result& result)
{
    // This has to be the first check, because the loop below walks over as many streams as the
    // count says.
    if (result.stream_count < 0 || result.stream_count > static_cast<int32_t>(BWA_MAX_STREAMS)) {
        PJ_LOG(3, SENDER, "Number of streams exceeds maximum");
        return PJ_EINVAL;
    }
    size_t total = 0;
    for (const ko_bwa_stream& stream : result.get_streams()) {
        // Only this direction is an error: a stream that is on without subscribers passes.
        if (!stream.enabled && stream.subscriber_count != 0) {
            PJ_LOG(3, SENDER, "Non-zero number of subscribers for disabled stream");
            return PJ_EINVAL;
        }
        total += stream.get_subscribers().size();
    }
    // One place is left for the sender, so the subscribers may number at most one less than the
    // maximum. This bound also keeps the array in `has_twice` from overflowing.
    if (total + 1 > BWA_MAX_SUBSCRIBERS) {
        PJ_LOG(3, SENDER, "Total participants exceeds maximum");
        return PJ_EINVAL;
    }
    return PJ_SUCCESS;
}

bool has_twice(const ko_bwa_result& result)
{
    uint16_t pids[BWA_MAX_SUBSCRIBERS];
    uint16_t* end = pids;
    // Places without a pid are left out, or two of them would look like a duplicate. Sorting then
    // brings equal pids together: 3, 5 in one stream and 5, 7 in the other become 3, 5, 5, 7.
    for (const ko_bwa_stream& stream : result.get_streams())
        end = std::ranges::copy_if(stream.get_subscribers(), end, [](uint16_t pid) { return pid != KO_NO_PID; }).out;
    std::sort(pids, end);
    return std::adjacent_find(pids, end) != end;
}

}  // namespace

bool has_subscriber(const ko_bwa_stream& stream, uint16_t pid)
{
    const std::span subscribers = stream.get_subscribers();
    return std::ranges::find(subscribers, pid) != subscribers.end();
}

// ---- which stream is which ----

bool has_two_valid_streams(const ko_bwa_result& result)
{
    return result.stream_count == 2 && result.streams[0].is_used() && result.streams[1].is_used();
}

int32_t find_hq_stream(const ko_bwa_result& result)
{
    if (!has_two_valid_streams(result))
        return -1;
    // With equal rates the first stream is the better one, and `find_lq_stream` then gives the
    // second, so the two never name the same stream.
    return result.streams[1].kbps > result.streams[0].kbps ? 1 : 0;
}

int32_t find_lq_stream(const ko_bwa_result& result)
{
    // With 300 and 900 kbps this gives stream 0. A single stream in use counts as the low-quality
    // one, whatever its rate, and -1 means that none is in use.
    if (has_two_valid_streams(result))
        return 1 - find_hq_stream(result);
    if (result.streams[0].is_used())
        return 0;
    return result.streams[1].is_used() ? 1 : -1;
}

// ---- making ----

bool add_subscriber(ko_bwa_stream* stream, uint16_t pid)
{
    // A full list stays as it is, and the pid is not added.
    if (stream->subscriber_count >= static_cast<int32_t>(BWA_MAX_SUBSCRIBERS))
        return false;
    stream->subscribers[stream->subscriber_count++] = pid;
    return true;
}

void ko_trov_sfu_read_server_bwa(pjmedia_rtcp_session* session, bool simulcast, bool* is_new, ko_bwa_result* out)
{
    *is_new = false;
    *out = {};
    if (!session)
        return;
    pjmedia_server_allocation told;
    {
        // Copying and clearing the mark under one lock means that a message is handed out once and
        // that one arriving in between is not lost. The copy keeps the mark as it was, and the
        // reading and logging need no lock.
        const pj_mutex_guard lock(session->lock);
        told = session->server_allocation;
        session->server_allocation.is_new = false;
    }
    if (!told.is_new)
        return;
    *is_new = true;
    log_server_allocation(told);
    out->participant_count = told.num_participants;
    // Without simulcast only the first stream is taken over, even if the server told of two.
    out->stream_count = simulcast ? 2 : 1;
    for (size_t i = 0; i < out->get_streams().size(); i++)
        out->streams[i] = read_stream(told.streams[i]);
}

void ko_trov_sfu_populate_allocation_from_remb(uint32_t bitrate, ko_group_call* group, ko_bwa_result* out)
{
    *out = {};
    out->stream_count = 1;
    ko_bwa_stream& stream = out->streams[0];
    // The stream is on even when no peer is connected, unlike one read from the server. All
    // connected peers share it, as there is just one rate.
    stream.enabled = true;
    stream.kbps = bitrate / 1000;
    for (const ko_participant_snapshot& peer : ko_participants_of(group)) {
        if (peer.is_connected && !peer.is_self)
            add_subscriber(&stream, peer.pid);
    }
}

// ---- using ----

pj_status_t ko_trov_sfu_validate_bwa_result(const ko_bwa_result& result, ko_group_call* group)
{
    // The counts go first, since the search for duplicates relies on their bounds.
    if (const pj_status_t status = check_counts(result))
        return status;
    if (has_twice(result)) {
        PJ_LOG(3, SENDER, "Single participant subscribed to multiple streams");
        return PJ_EINVAL;
    }
    for (const ko_bwa_stream& stream : result.get_streams()) {
        for (const uint16_t pid : stream.get_subscribers()) {
            // A single pid that the group does not know makes the whole result invalid.
            if (group_call_snapshot_by_pid(group, pid).valid)
                continue;
            PJ_LOG(2, SENDER, "Pid %d in stream %td is invalid", pid, &stream - result.streams);
            return PJ_EINVAL;
        }
    }
    return PJ_SUCCESS;
}

void ko_trov_sfu_compare_bwa_results(const ko_bwa_result& former, const ko_bwa_result& result,
                                     uint32_t (&changes)[BWA_MAX_STREAMS])
{
    // Only the streams counted in the new result are compared. Bits are added to `changes`, so the
    // caller has to clear it first.
    for (size_t i = 0; i < result.get_streams().size(); i++) {
        const std::span before = former.streams[i].get_subscribers();
        const std::span now = result.streams[i].get_subscribers();
        if (former.streams[i].kbps != result.streams[i].kbps)
            changes[i] |= BWA_BITRATE_CHANGED;
        // `includes` needs both lists in ascending order. From 2, 3 to 3, 5 both bits are set: 5
        // is new and 2 is gone.
        if (!std::ranges::includes(before, now))
            changes[i] |= BWA_SUBSCRIBERS_ADDED;
        if (!std::ranges::includes(now, before))
            changes[i] |= BWA_SUBSCRIBERS_REMOVED;
    }
}

void ko_trov_sfu_sort_bwa_result(ko_bwa_result* result)
{
    for (ko_bwa_stream& stream : result->get_streams())
        std::sort(stream.subscribers, stream.subscribers + stream.subscriber_count);
}

bwa_result_text ko_trov_sfu_format_bwa_result(const ko_bwa_result& result)
{
    bounded_text<sizeof(bwa_result_text::text)> out;
    out.add("{num_streams:%d ", result.stream_count);
    // All places for streams are printed, also those beyond `num_streams`, so leftovers there can
    // be seen in the log.
    for (const ko_bwa_stream& stream : result.streams) {
        out.add("%s[bit_rate = %u, pid = [", &stream == result.streams ? "" : ", ", stream.kbps);
        const char* separator = "";
        for (const uint16_t pid : stream.get_subscribers()) {
            out.add("%s%d", separator, pid);
            separator = ", ";
        }
        out.add("]]");
    }
    out.add("}");
    bwa_result_text text;
    pj_strncpy_status(text.text, sizeof text.text, out.get());
    return text;
}
