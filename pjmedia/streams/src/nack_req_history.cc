/// The packets that were asked for again.

#include "nack_req_history.h"

#include <algorithm>

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

constexpr uint32_t LEAST_WAIT_MS = 250;
/// No answer is faster than a 64th of a second, unless the way is shorter than that.
constexpr uint32_t FASTEST_ANSWER_US = 1'000'000 / 64;

// An index equal to count gives the free slot after the newest. With four slots, first at 3 and
// two entries, index 2 is slot (3 + 2) % 4 = 1.
nack_req_history::request& nth_oldest(nack_req_history* history, size_t index)
{
    return history->requests[(history->first + index) % history->requests.size()];
}

// Stops at the first request still awaited. Since waits differ, later ones may have expired
// already, so finding checks each deadline itself.
void drop_expired(nack_req_history* history, const pj_timestamp& now)
{
    while (history->count > 0 && nth_oldest(history, 0).deadline.u64 < now.u64) {
        history->first = (history->first + 1) % history->requests.size();
        history->count--;
    }
}

}  // namespace

pj_status_t nack_req_history_create(pj_pool_t* pool, uint32_t capacity, nack_req_history** out)
{
    if (!pool || capacity == 0 || !out)
        return pj_invalid_arg();
    *out = pj_pool_new<nack_req_history>(pool);
    void* requests = pj_pool_calloc(pool, capacity, sizeof(nack_req_history::request));
    if (!*out || !requests)
        return PJ_ENOMEM;
    (*out)->requests = {static_cast<nack_req_history::request*>(requests), capacity};
    return PJ_SUCCESS;
}

pj_status_t nack_req_history_add(nack_req_history* history, uint32_t seq, const pj_timestamp& now, uint32_t rtt_us,
                                 int32_t wait_us)
{
    if (!history || wait_us < 0)
        return pj_invalid_arg();
    if (history->count == history->requests.size())
        drop_expired(history, now);
    // Still full of awaited requests: the new one is refused rather than overwriting one of them.
    if (history->count == history->requests.size())
        return PJ_ETOOSMALL;

    nack_req_history::request& request = nth_oldest(history, history->count++);
    pj_timestamp frequency;
    pj_get_timestamp_freq(&frequency);
    request = {.seq = seq, .time = now, .earliest_answer = now, .deadline = now};
    // A round trip of 20000 us gives 10000, one of 100000 gives the cap of 15625, and an unknown
    // one gives the cap too.
    const uint32_t fastest_us = rtt_us ? std::min(rtt_us / 2, FASTEST_ANSWER_US) : FASTEST_ANSWER_US;
    // Multiplying before dividing keeps the fraction of a second that integer division would drop.
    request.earliest_answer.u64 += frequency.u64 * fastest_us / 1'000'000;
    pj_timestamp_add_msec(&request.deadline, std::max(static_cast<uint32_t>(wait_us) / 1000, LEAST_WAIT_MS));
    return PJ_SUCCESS;
}

bool nack_req_history_find(nack_req_history* history, uint32_t seq, pj_timestamp* request_time)
{
    const pj_timestamp now = pj_now();
    drop_expired(history, now);
    for (size_t i = 0; i < history->count; i++) {
        const nack_req_history::request& request = nth_oldest(history, i);
        if (request.seq != seq || request.deadline.u64 < now.u64)
            continue;
        // Too early a packet yields false here: it was requested, but it must be the original
        // arriving late.
        if (!request_time)
            return request.earliest_answer.u64 <= now.u64;
        *request_time = request.time;
        return true;
    }
    return false;
}
