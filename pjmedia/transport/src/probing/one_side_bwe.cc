/// Measures the ways to the relay and from it.

#include "one_side_bwe.h"

#include <algorithm>

#include <ko/params/init_bwe.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

// Measures each direction with a burst of pings and divides the bytes that were answered by the
// time between the earliest and the latest arrival. one_side_bwe_begin clears both bursts and
// sends the first pings; one_side_bwe_step must then be called repeatedly, as it sends the rest at
// the allowed pace and gives up when answers stay out. Answers enter through the two handlers, and
// the last one of a burst finishes it. Results outlive the bursts in `tx_bitrate` and
// `rx_bitrate`. Nothing here locks: the caller holds `bwe->mutex`.
constexpr char SENDER[] = "ko_one_side_bwe.c";

/// Which burst goes first.
enum probing_order : uint32_t { kDownlinkFirst = 0, kUplinkFirst = 1 };

uint32_t pings_in_burst(const ko_init_bwe_params& params)
{
    // Rounds up: 10000 bytes in pings of 1200 make 9. A size of 0 gives 0 instead of a division by
    // zero, and is_sent() then holds from the start, so no ping leaves.
    return params.probing_pkt_size > 0 ? (params.max_bytes + params.probing_pkt_size - 1) / params.probing_pkt_size : 0;
}

/// For logs.
const char* direction_of(const ko_one_side_bwe* bwe, const ping_burst* burst)
{
    return burst == &bwe->uplink ? "ul" : "dl";
}

// ---- sending ----

bool is_sent(const ko_init_bwe_params& params, const ping_burst& burst)
{
    // The state is asked too, so that a burst that was ended early sends nothing more.
    return burst.state >= kBurstSent || burst.bytes_sent >= params.max_bytes || burst.sent >= pings_in_burst(params);
}

/// The burst keeps to the greatest bitrate.
bool is_ping_due(const ko_init_bwe_params& params, const ping_burst& burst)
{
    if (burst.sent == 0)
        return true;
    const uint32_t msec = pj_msec_since(burst.first_sent);
    const uint64_t bytes = burst.bytes_sent + (params.lazy_send_probing_req ? params.probing_pkt_size : 0);
    // Bytes times 8000 over milliseconds are bits per second. With 2500 bytes sent and a maximum
    // of 1000000, 20 ms give exactly the maximum and the ping waits; at 21 ms it goes. The lazy
    // setting counts the next ping as well: at 1250 bytes each, it waits until 31 ms. Within the
    // first millisecond nothing follows the first ping.
    return msec > 0 && bytes * 8000 / msec < params.max_bitrate;
}

/// `before` is the burst that has to be sent first, if any.
bool may_send_ping(const ko_one_side_bwe* bwe, const ping_burst& burst, const ping_burst* before)
{
    return !is_sent(bwe->params, burst) && (!before || before->state >= kBurstSent) && is_ping_due(bwe->params, burst);
}

using send_ping = pj_status_t (probe_link::*)(int32_t relay, uint32_t size, ko_transaction_id* id);

/// Sends all pings that are due.
pj_status_t send_pings(ko_one_side_bwe* bwe, probe_link& link, ping_burst* burst, const ping_burst* before,
                       send_ping send)
{
    const uint32_t size = bwe->params.probing_pkt_size;
    while (may_send_ping(bwe, *burst, before)) {
        auto& ping = burst->pings[burst->sent % KO_MAX_PINGS_IN_BURST];
        // The slot may hold an older ping once the array has wrapped around; its answered mark
        // must not pass to the new one.
        ping = {};
        // A ping that fails is not counted, as the counters move only after this.
        if (const pj_status_t status = (link.*send)(bwe->relay, size, &ping.id)) {
            PJ_LOG(1, SENDER, "ko_one_side_bwe_send_%s_ping_to_addr failed status:%d", direction_of(bwe, burst),
                   status);
            return status;
        }
        burst->last_sent = pj_now();
        if (burst->sent == 0)
            burst->first_sent = burst->last_sent;
        burst->sent++;
        burst->bytes_sent += size;
        // Reaching kBurstSent is what lets the other burst begin if it has to wait for this one.
        burst->state = is_sent(bwe->params, *burst) ? kBurstSent : kBurstSending;
        PJ_LOG(3, SENDER, "ko_one_side_bwe_send_one_side_bwe_%s_ping bytes_sent:%u packets_sent:%u",
               direction_of(bwe, burst), burst->bytes_sent, burst->sent);
    }
    return PJ_SUCCESS;
}

pj_status_t send_both(ko_one_side_bwe* bwe, probe_link& link)
{
    // The error also makes one_side_bwe_step end a probing that is under way.
    if (link.is_group_call()) {
        PJ_LOG(3, SENDER, "ko_one_side_bwe: not sending active probe when relay transaction id >=1");
        return PJ_EIGNORED;
    }
    // With any other value neither burst waits, and both are sent side by side. The one that waits
    // starts in this call or in a later step, depending on which is tried first.
    const uint32_t order = bwe->params.bwe_probing_mode;
    if (const pj_status_t status = send_pings(
            bwe, link, &bwe->uplink, order == kDownlinkFirst ? &bwe->downlink : nullptr, &probe_link::send_large_ping))
        return status;
    return send_pings(bwe, link, &bwe->downlink, order == kUplinkFirst ? &bwe->uplink : nullptr,
                      &probe_link::send_ping_for_large_answer);
}

// ---- answers ----

bool stay_answers_out(const ko_init_bwe_params& params, const ping_burst& burst)
{
    if (burst.sent == 0 || burst.state == kBurstDone)
        return false;
    // Before the first answer the clock runs from the last ping sent, so each further ping extends
    // the wait. Afterwards it runs from the last answer.
    return burst.answers > 0 ? pj_msec_since(burst.last_answer) > params.probing_res_timeout_ms
                             : pj_msec_since(burst.last_sent) > params.probing_req_timeout_ms;
}

/// `bytes` took the way that is measured and arrived at `msec`. True when it was the last answer.
bool take_answer(const ko_one_side_bwe* bwe, ping_burst* burst, const ko_transaction_id& id, uint32_t bytes,
                 uint64_t msec)
{
    const std::span pings(burst->pings, std::min<size_t>(burst->sent, KO_MAX_PINGS_IN_BURST));
    // An answered ping no longer matches, so a duplicate answer isn't counted twice.
    const auto ping = std::ranges::find_if(pings, [&](const auto& sent) { return !sent.is_answered && sent.id == id; });
    if (ping == pings.end() || burst->state == kBurstDone)
        return false;
    ping->is_answered = true;
    // Packets may have changed their order.
    burst->first_ms = burst->answers == 0 ? msec : std::min(burst->first_ms, msec);
    burst->last_ms = std::max(burst->last_ms, msec);
    burst->last_answer = pj_now();
    burst->answers++;
    burst->bytes_measured += bytes;

    const uint64_t span_ms = burst->last_ms - burst->first_ms;
    const uint32_t expected = pings_in_burst(bwe->params);
    // Half of the answers are enough for a bitrate, which each further one refines. Of 9 pings, 5
    // answers of 1200 bytes within 48 ms give 6000 * 8000 / 48 = 1000000. If all arrive in the
    // same millisecond, there is no span to divide by.
    if (2 * burst->answers >= expected && span_ms > 0)
        burst->bitrate = static_cast<uint32_t>(uint64_t{burst->bytes_measured} * 8000 / span_ms);
    PJ_LOG(3, SENDER, "ko_one_side_bwe_handle_%s_ping_resp_s pkt_index: %d res_recv:%u timestamp:%llu bitrate:%u",
           direction_of(bwe, burst), static_cast<int>(ping - pings.begin()), burst->answers,
           static_cast<unsigned long long>(msec), burst->bitrate);
    return burst->answers == expected;
}

void finish_burst(ko_one_side_bwe* bwe, ping_burst* burst)
{
    // Shuts out late answers, which take_answer() refuses in this state.
    burst->state = kBurstDone;
    // Without a new bitrate the one from an earlier probing stays.
    if (burst->bitrate > 0)
        (burst == &bwe->uplink ? bwe->tx_bitrate : bwe->rx_bitrate) = burst->bitrate;
}

void tell(const ko_one_side_bwe* bwe, probe_link& link)
{
    // For a group the ways are measured all the same, but the result isn't told.
    if (!bwe->is_enabled || bwe->is_for_group)
        return;
    PJ_LOG(3, SENDER, "ko_one_side_bwe_send_relay_latency tx_bitrate:%u rx_bitrate:%u", bwe->tx_bitrate,
           bwe->rx_bitrate);
    link.tell_bitrates(bwe->relay, bwe->tx_bitrate, bwe->rx_bitrate);
}

void end_when_done(ko_one_side_bwe* bwe, probe_link& link) PJ_UNDER(bwe->mutex)
{
    if (bwe->uplink.state == kBurstDone && bwe->downlink.state == kBurstDone)
        one_side_bwe_end(bwe, link, false);
}

}  // namespace

pj_status_t one_side_bwe_begin(ko_one_side_bwe* bwe, probe_link& link)
{
    if (!bwe->is_enabled && !bwe->is_for_group) {
        PJ_LOG(3, SENDER, "ko_one_side_bwe: not sending active probe because it's disabled");
        return PJ_EIGNORED;
    }
    PJ_LOG(3, SENDER, "ko_one_side_bwe_start_probing: Start probing");
    const int32_t relay = link.any_relay();
    if (relay < 0) {
        PJ_LOG(1, SENDER, "ko_one_side_bwe_start_probing: cannot find relay for probing");
        return PJ_EIGNORED;
    }
    bwe->relay = relay;
    bwe->uplink = {};
    bwe->downlink = {};
    bwe->has_told = false;
    // Arrivals of downlink answers are counted from here, so it has to be set before the first
    // ping leaves.
    bwe->start_time = pj_now();
    if (const pj_status_t status = send_both(bwe, link))
        return status;
    // Happens when the parameters allow no ping at all; without this, the probing would wait for
    // answers to nothing.
    if (bwe->uplink.sent == 0 && bwe->downlink.sent == 0)
        return PJ_EIGNORED;
    bwe->is_probing = true;
    return PJ_SUCCESS;
}

void one_side_bwe_step(ko_one_side_bwe* bwe, probe_link& link)
{
    if (!bwe->is_probing)
        return;
    // Sending comes first, so that a ping that just left counts in the check for timeouts. Both
    // ways of giving up still tell what was measured.
    if (send_both(bwe, link) != PJ_SUCCESS) {
        one_side_bwe_end(bwe, link, true);
    } else if (stay_answers_out(bwe->params, bwe->downlink) || stay_answers_out(bwe->params, bwe->uplink)) {
        PJ_LOG(2, SENDER, "ko_one_side_bwe_timer_callback stop probing due to timeout");
        one_side_bwe_end(bwe, link, true);
    }
}

void one_side_bwe_end(ko_one_side_bwe* bwe, probe_link& link, bool tells)
{
    if (!bwe->is_probing)
        return;
    // Asks the bursts and not `tx_bitrate` or `rx_bitrate`, which may stem from an earlier
    // probing.
    const bool has_result = bwe->uplink.bitrate > 0 || bwe->downlink.bitrate > 0;
    finish_burst(bwe, &bwe->uplink);
    finish_burst(bwe, &bwe->downlink);
    if (tells && has_result && !bwe->has_told)
        tell(bwe, link);
    bwe->is_probing = false;
    bwe->has_told = false;
    PJ_LOG(3, SENDER, "ko_one_side_bwe_stop_probing_internal last_known_tx_bitrate:%u last_known_rx_bitrate:%u",
           bwe->tx_bitrate, bwe->rx_bitrate);
}

void one_side_bwe_forget(ko_one_side_bwe* bwe)
{
    bwe->relay = -1;
    // Answers still on their way find no ping to match after this. The bitrates already found are
    // kept.
    bwe->uplink = {};
    bwe->downlink = {};
}

void one_side_bwe_on_uplink_answer(ko_one_side_bwe* bwe, probe_link& link, const ko_transaction_id& id,
                                   uint64_t relay_ms)
{
    // The ping itself travelled the measured way, so its size counts. The times are the relay's;
    // only their differences are used, so its clock needn't agree with ours.
    if (!take_answer(bwe, &bwe->uplink, id, bwe->params.probing_pkt_size, relay_ms))
        return;
    finish_burst(bwe, &bwe->uplink);
    if (!bwe->params.enable_downlink_relay_latency_only)
        tell(bwe, link);
    end_when_done(bwe, link);
}

void one_side_bwe_on_downlink_answer(ko_one_side_bwe* bwe, probe_link& link, const ko_transaction_id& id, size_t size)
{
    const uint32_t msec = pj_msec_since(bwe->start_time);
    // Here the large answer is what travelled, so its size counts, timed by our own clock.
    if (!take_answer(bwe, &bwe->downlink, id, static_cast<uint32_t>(size), msec))
        return;
    finish_burst(bwe, &bwe->downlink);
    tell(bwe, link);
    // If only the downlink result is to be told, this keeps a later timeout of the uplink from
    // telling again. Otherwise that timeout may still add what the uplink gave.
    bwe->has_told = bwe->params.enable_downlink_relay_latency_only;
    end_when_done(bwe, link);
}

bool ko_one_side_bwe_allows_probing(ko_one_side_bwe* bwe)
{
    return bwe->is_for_group;
}
