/// Measures with the peer's help what the way between both carries.

#include "initial_bwe.h"

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>

namespace {

constexpr char SENDER[] = "ko_initial_bwe.c";

constexpr uint32_t REQUEST_SIZE = 500;  ///< with IP and UDP headers
constexpr uint32_t MAX_BURST_US = 1'000'000;
constexpr int64_t MAX_PACED_BURST_MS = 800;
constexpr uint32_t MAX_WAIT_MS = 100;
constexpr uint32_t MIN_WAIT_MS = 10;  ///< requests that are due sooner go out at once
constexpr uint32_t LAST_REPORT_MS = 500;
constexpr uint32_t MAX_REPORTED = 127;
constexpr float MAX_BITRATE = 1 << 30;
constexpr uint32_t DEFAULT_MAX_BITRATE = 350'000;

int64_t wall_clock_ms()
{
    return pj_gettimeofday_usec() / 1000;
}

/// Bits per second.
float bitrate_of(float bytes, float usec)
{
    return bytes * 8'000'000 / usec;
}

uint32_t requests_of_burst(const pj_initial_bwe* bwe)
{
    return (bwe->burst_bytes + REQUEST_SIZE - 1) / REQUEST_SIZE;
}

bool may_probe(const pj_initial_bwe* bwe, probe_link& link)
{
    if (bwe->is_stopped)
        return false;
    if (!bwe->is_enabled) {
        PJ_LOG(3, SENDER, "not sending active probe because it's disabled");
        return false;
    }
    if (link.is_group_call()) {
        PJ_LOG(3, SENDER, "not sending active probe after group update");
        return false;
    }
    return true;
}

/// The relay to probe. Others are tried when it can't be used now, but none that the call doesn't use.
bool find_relay(pj_initial_bwe* bwe, probe_link& link)
{
    const int32_t relay = bwe->relay >= 0 ? bwe->relay : link.elected_relay();
    if (relay < 0) {
        PJ_LOG(1, SENDER, "cannot find relay for probing");
        return false;
    }
    if (!link.is_usable(relay)) {
        PJ_LOG(2, SENDER, "send probe context disallowed");
        return false;
    }
    bwe->relay = relay;
    return true;
}

// ---- the way to the relay ----

void send_bind(pj_initial_bwe* bwe, probe_link& link, bool is_after_burst)
{
    one_way_series* series = &bwe->relay_series;
    if (series->relay < 0) {
        PJ_LOG(4, SENDER, "send_rott_probe: reset relay");
        const int32_t elected = link.elected_relay();
        *series = {.relay = elected >= 0 ? elected : bwe->relay};
    }
    one_way_bind bind = {.sent_ms = wall_clock_ms(), .is_after_burst = is_after_burst};
    if (one_way_has_room(series, bind.sent_ms) && link.send_bind(series->relay, &bind.id) == PJ_SUCCESS)
        one_way_add_bind(series, bind);
}

/// What the way to the relay carries, by how much longer the burst made it.
uint32_t bitrate_to_relay(const probe_burst& burst, int64_t tx_after_ms)
{
    const int64_t burst_ms = burst.offset_us / 1000;
    if (burst_ms == 0)
        return 0;
    int64_t time_ms = burst_ms + std::max<int64_t>(tx_after_ms - *burst.tx_before_ms, 0);
    if (burst.requests > 0)
        time_ms = time_ms * (burst.requests + 1) / burst.requests;
    const int64_t bitrate = int64_t{burst.bytes} * 8000 / time_ms;
    return bitrate < MAX_BITRATE ? static_cast<uint32_t>(bitrate) : 0;
}

void take_relay_bitrate(pj_initial_bwe* bwe, uint32_t bitrate)
{
    bwe->burst.relay_bitrate = bitrate;
    bwe->relay_bitrate = bitrate;
    if (bwe->tx_bitrate != 0 && bitrate >= bwe->tx_bitrate) {
        PJ_LOG(4, SENDER, "ROTT based TX estimate %ukbps (ignored)", bitrate / 1000);
        return;
    }
    PJ_LOG(4, SENDER, "ROTT based TX estimate %ukbps", bitrate / 1000);
    const uint32_t cap = bwe->params.max_tx_rott_based_bitrate;
    if (bitrate > cap)
        PJ_LOG(4, SENDER, "ROTT based TX estimate capped at %ukbps", cap / 1000);
    bwe->tx_bitrate = std::min(bitrate, cap);
    bwe->estimate = static_cast<int32_t>(bwe->tx_bitrate);
    bwe->source = kBweSourceRelay;
}

// ---- sending ----

/// False when the burst is over.
bool send_request(pj_initial_bwe* bwe, probe_link& link)
{
    probe_burst* burst = &bwe->burst;
    const pj_timestamp time = pj_now();
    if (burst->requests == 0)
        burst->start = time;
    const uint32_t offset_us = pj_elapsed_usec(&burst->start, &time);
    if (burst->requests >= requests_of_burst(bwe) || burst->bytes >= bwe->burst_bytes || offset_us >= MAX_BURST_US) {
        PJ_LOG(2, SENDER, "send probe requests finished pkts:%u bytes:%u msec:%u", burst->requests, burst->bytes,
               offset_us / 1000);
        return false;
    }

    probe_packet packet;
    packet.request = {
        .send_offset_us = offset_us,
        .bytes_before = burst->bytes,
        .index = static_cast<uint8_t>(burst->requests),
        .count = static_cast<uint8_t>(requests_of_burst(bwe)),
        .round = static_cast<uint8_t>(bwe->round),
    };
    if (burst->tells_reports)
        packet.report = bwe->reception.report;

    const size_t overhead = link.overhead(bwe->relay);
    const size_t header = PROBE_HEADER_SIZE + (packet.report ? PROBE_REPORT_SIZE : 0);
    const size_t size = std::clamp<size_t>(bwe->burst_bytes - burst->bytes, header + overhead, REQUEST_SIZE);
    uint8_t bytes[REQUEST_SIZE];
    const size_t length = write_probe_packet(packet, std::span(bytes, size - overhead));
    if (link.send_probe(bwe->relay, {bytes, length}) != PJ_SUCCESS)
        return false;
    burst->requests++;
    burst->bytes += static_cast<uint32_t>(size);
    burst->offset_us = offset_us;
    burst->has_report_due = false;
    return true;
}

/// With what the way to the relay took before and after the burst, if that is to be known.
bool send_next_request(pj_initial_bwe* bwe, probe_link& link)
{
    if (!may_probe(bwe, link) || !find_relay(bwe, link))
        return false;
    const bool measures_relay = bwe->params.max_tx_rott_based_bitrate > 0;
    if (measures_relay && bwe->burst.requests == 0)
        send_bind(bwe, link, false);
    const bool goes_on = send_request(bwe, link);
    if (measures_relay && !goes_on)
        send_bind(bwe, link, true);
    return goes_on;
}

void send_reply(pj_initial_bwe* bwe, probe_link& link)
{
    if (!may_probe(bwe, link) || !find_relay(bwe, link))
        return;
    bwe->burst.has_report_due = false;
    if (bwe->replies_sent++ > 2 * requests_of_burst(bwe)) {
        PJ_LOG(2, SENDER, "send probe reply disallowed too many requests");
        return;
    }
    uint8_t bytes[PROBE_HEADER_SIZE];
    const size_t length = write_probe_packet({.report = bwe->reception.report}, bytes);
    if (link.send_probe(bwe->relay, {bytes, length}) == PJ_SUCCESS)
        bwe->burst.reply_bytes += static_cast<uint32_t>(length + link.overhead(bwe->relay));
}

/// Until the next request, so that the burst keeps to the greatest bitrate.
uint32_t next_request_ms(const pj_initial_bwe* bwe)
{
    const int64_t burst_ms =
        std::min(int64_t{bwe->burst_bytes} * 8000 / (bwe->max_bitrate > 0 ? bwe->max_bitrate : DEFAULT_MAX_BITRATE),
                 MAX_PACED_BURST_MS);
    const int64_t due_us = burst_ms * bwe->burst.bytes * 1000 / bwe->burst_bytes - bwe->burst.offset_us;
    return static_cast<uint32_t>(std::max<int64_t>(due_us / 1000, 0));
}

// ---- what the peer reports ----

/// The bitrate that a report tells, and whether enough requests were received for it to count.
struct reported_bitrate {
    float value = 0;
    bool counts = false;
    int time_source = 0;
};

/// What arrived can't have been faster than what was sent, on either part of the way.
void limit_to_sent(const probe_burst& burst, const probe_report& report, reported_bitrate* bitrate)
{
    if (burst.relay_bitrate > 0 && static_cast<float>(burst.relay_bitrate) < bitrate->value) {
        PJ_LOG(4, SENDER, "rott_bw %u < out_bw %u, using safer estimate", burst.relay_bitrate,
               static_cast<uint32_t>(bitrate->value));
        bitrate->value = static_cast<float>(burst.relay_bitrate);
    }
    if (report.duration_us >= burst.offset_us)
        return;
    const uint64_t sent_us = uint64_t{burst.offset_us} * (burst.requests + 1) / std::max(burst.requests, 1U);
    const float sent = bitrate_of(static_cast<float>(burst.bytes), static_cast<float>(sent_us));
    if (bitrate->value > sent) {
        PJ_LOG(4, SENDER, "send_bw %u < out_bw %u, using safer estimate", static_cast<uint32_t>(sent),
               static_cast<uint32_t>(bitrate->value));
        bitrate->value = sent;
        bitrate->time_source = 1;
    }
}

reported_bitrate bitrate_of_report(const pj_initial_bwe* bwe, const probe_report& report)
{
    const probe_burst& burst = bwe->burst;
    const auto last = static_cast<float>(report.last_index);
    reported_bitrate bitrate = {
        .value = (last + 1) / (last + 2) *
                 bitrate_of(static_cast<float>(report.bytes), static_cast<float>(report.duration_us)),
        .time_source = report.time_source < 5 ? report.time_source : 0,
    };
    // The first report of a burst only tells from where on the others count.
    const uint32_t received = report.last_index + 1U - burst.first_reported;
    if (received > 0 && received < burst.requests) {
        bitrate.value *= static_cast<float>(received) / static_cast<float>(burst.requests - 1);
        bitrate.counts = 2 * received + 2 >= requests_of_burst(bwe);
    }
    limit_to_sent(burst, report, &bitrate);
    bitrate.value = std::min(bitrate.value, MAX_BITRATE);
    return bitrate;
}

void take_report(pj_initial_bwe* bwe, const probe_report& report, const char* direction)
{
    if (report.count > MAX_REPORTED)
        return;
    probe_burst* burst = &bwe->burst;
    const uint32_t covered = report.last_index + 1U;
    burst->first_reported = burst->first_reported > 0 ? std::min(burst->first_reported, covered) : covered;
    const uint32_t sent = burst->bytes + burst->reply_bytes;
    if (report.bytes > sent) {
        PJ_LOG(2, SENDER, "probe received %s BW bytes %u > sent %u", direction, report.bytes, sent);
        return;
    }
    if (report.duration_us == 0) {
        PJ_LOG(2, SENDER, "probe received %s BW recv_time_us == 0", direction);
        return;
    }

    const reported_bitrate bitrate = bitrate_of_report(bwe, report);
    const bool is_higher = bitrate.value > static_cast<float>(bwe->previous_estimate);
    const bool is_taken =
        bitrate.counts && (is_higher || bwe->previous_estimate == 0 || !bwe->params.need_higher_estimate_each_iter);
    PJ_LOG(4, SENDER, "probe resp %03u received %s BW %u kb/s (%d)%s", report.last_index, direction,
           static_cast<uint32_t>(bitrate.value / 1000), bitrate.time_source, is_taken ? "" : " ignored");
    if (!is_taken)
        return;
    bwe->source = kBweSourcePeerReport;
    bwe->estimate = static_cast<int32_t>(bitrate.value);
    bwe->peer_rx_bitrate = bwe->estimate;
    bwe->tx_bitrate = static_cast<uint32_t>(bwe->estimate);
    bwe->estimate_time = pj_now();
    bwe->is_estimate_final = covered == requests_of_burst(bwe);
}

// ---- what the peer sends ----

/// The peer may also have started anew, for instance in another network.
bool begins_burst(const pj_initial_bwe* bwe, const probe_request& request)
{
    const std::optional<pj_timestamp>& first = bwe->reception.first;
    return !first || (request.index == 0 && pj_msec_since(*first) > MAX_BURST_US / 1000);
}

void receive_request(pj_initial_bwe* bwe, const probe_request& request, uint32_t size)
{
    probe_reception* reception = &bwe->reception;
    if (bwe->params.max_iterations > 1 && request.round == bwe->peer_round + 1 &&
        request.round <= bwe->params.max_iterations - 1) {
        PJ_LOG(3, SENDER, "Peer kicked off new iteration");
        bwe->peer_round = request.round;
        *reception = {};
    }
    const pj_timestamp time = pj_now();
    if (begins_burst(bwe, request))
        *reception = {.first = time};
    probe_report* report = &reception->report;
    report->duration_us = pj_elapsed_usec(&*reception->first, &time);
    report->bytes += size;
    report->last_index = request.index;
    if (report->count < UINT8_MAX)
        report->count++;
}

void measure_reception(pj_initial_bwe* bwe, const probe_request& request, const char* direction)
{
    const probe_report& report = bwe->reception.report;
    if (report.duration_us == 0) {
        PJ_LOG(4, SENDER, "probe req %03u received %s %ub (%d), sent at %u, iter %d", request.index, direction,
               report.bytes, report.time_source, request.send_offset_us, request.round);
        return;
    }
    const auto index = static_cast<float>(request.index);
    const float bitrate = (index + 1) / (index + 2) *
                          bitrate_of(static_cast<float>(report.bytes), static_cast<float>(report.duration_us));
    bwe->rx_bitrate = static_cast<int32_t>(std::min(bitrate, MAX_BITRATE));
    PJ_LOG(4, SENDER, "probe req %03u received %s BW %ub/%uus = %u kb/s (%d), sent at %u, rcv-send %d, iter %d",
           request.index, direction, report.bytes, report.duration_us, bwe->rx_bitrate / 1000, report.time_source,
           request.send_offset_us, static_cast<int32_t>(report.duration_us - request.send_offset_us), request.round);
}

// ---- rounds ----

/// False when there was one already.
bool begin_burst(pj_initial_bwe* bwe)
{
    if (bwe->burst.requests > 0 || bwe->burst.is_running) {
        PJ_LOG(3, SENDER, "Relays are already probed or in progress");
        return false;
    }
    bwe->burst.is_running = true;
    return true;
}

/// The way carried almost all that was sent, so it may carry more.
bool may_begin_round(const pj_initial_bwe* bwe)
{
    return !bwe->is_stopped && bwe->round < bwe->params.max_iterations - 1 &&
           static_cast<float>(bwe->tx_bitrate) >=
               static_cast<float>(bwe->max_bitrate) * bwe->params.additional_iter_threshold;
}

uint32_t multiplied(uint32_t value, float factor)
{
    return static_cast<uint32_t>(std::clamp(static_cast<float>(value) * factor, 0.0F, MAX_BITRATE));
}

void begin_round(pj_initial_bwe* bwe, probe_link& link) PJ_UNDER(bwe->mutex)
{
    PJ_LOG(3, SENDER, "Kick off new init bwe iteration");
    bwe->burst = {};
    bwe->estimate_time = {};
    bwe->is_estimate_final = false;
    bwe->round++;
    bwe->burst_bytes = multiplied(bwe->burst_bytes, bwe->params.byte_multiplier_per_iter);
    bwe->max_bitrate = multiplied(bwe->max_bitrate, bwe->params.bitrate_multiplier_per_iter);
    bwe->previous_estimate = bwe->tx_bitrate;
    pj_initial_bwe_start_probing(bwe, link);
}

}  // namespace

void pj_initial_bwe_start_probing(pj_initial_bwe* bwe, probe_link& link)
{
    bwe->is_stopped = false;
    bwe->restart_time = pj_now();
    if (!may_probe(bwe, link) || !begin_burst(bwe) || bwe->params.delay_ms == 0)
        return;
    PJ_LOG(2, SENDER, "Probing delayed by %u ms", bwe->params.delay_ms);
    bwe->burst.is_delayed = true;
    bwe->burst.start = pj_now();
}

void initial_bwe_step(pj_initial_bwe* bwe, probe_link& link, uint32_t* wait_ms)
{
    if (bwe->is_stopped)
        return;
    const uint32_t longest = std::min(*wait_ms, MAX_WAIT_MS);
    *wait_ms = longest;
    probe_burst* burst = &bwe->burst;
    if (burst->is_delayed) {
        if (pj_msec_since(burst->start) < bwe->params.delay_ms)
            return;
        burst->is_delayed = false;
        PJ_LOG(2, SENDER, "Starting delayed probing after %u ms", bwe->params.delay_ms);
    }
    while (burst->is_running) {
        if (!send_next_request(bwe, link)) {
            burst->is_running = false;
            if (burst->has_report_due)
                send_reply(bwe, link);
            *wait_ms = longest;
            return;
        }
        *wait_ms = std::min(longest, next_request_ms(bwe));
        if (*wait_ms >= std::min(longest, MIN_WAIT_MS))
            return;
    }
}

int32_t initial_bwe_take_estimate(pj_initial_bwe* bwe, probe_link& link)
{
    const bool counts = !bwe->is_stopped || bwe->params.bwe_clamp_scheme_after_call_start != 0;
    if (!counts || bwe->has_told_estimate || bwe->estimate == 0 || bwe->estimate_time.u64 == 0 ||
        (!bwe->is_estimate_final && pj_msec_since(bwe->estimate_time) <= LAST_REPORT_MS))
        return 0;
    if (may_begin_round(bwe)) {
        begin_round(bwe, link);
        return 0;
    }
    bwe->has_told_estimate = true;
    return bwe->estimate;
}

void pj_initial_bwe_on_probe_packet(pj_initial_bwe* bwe, probe_link& link, int32_t relay, const probe_packet& packet,
                                    size_t size)
{
    const char* direction = packet.request ? packet.report ? "I+O" : "IN " : packet.report ? "OUT" : "UNK";
    if (packet.report)
        take_report(bwe, *packet.report, direction);
    if (!packet.request)
        return;
    receive_request(bwe, *packet.request, static_cast<uint32_t>(size + link.overhead(relay)));
    measure_reception(bwe, *packet.request, direction);

    const bool is_first_relay = bwe->relay < 0 && relay >= 0;
    if (is_first_relay) {
        PJ_LOG(3, SENDER, "marking relay %d active for probing because we receive data from it", relay);
        bwe->relay = relay;
    }
    // The first report goes out at once: the peer counts from there. Later ones travel with the own requests.
    const bool is_later = packet.request->index > 0 && bwe->reception.report.duration_us > 0;
    if (is_later && (is_first_relay || bwe->burst.is_running)) {
        bwe->burst.has_report_due = true;
        bwe->burst.tells_reports = true;
    } else {
        send_reply(bwe, link);
    }
    if (is_first_relay && may_probe(bwe, link))
        begin_burst(bwe);
}

void pj_initial_bwe_estimate_from_rott(pj_initial_bwe* bwe, int32_t relay, const ko_transaction_id& id,
                                       int64_t relay_ms)
{
    one_way_series* series = &bwe->relay_series;
    if (relay != series->relay)
        return;
    const std::optional<one_way_bind> bind = one_way_take_bind(series, id);
    if (!bind)
        return;
    const auto [times, is_first] = one_way_measure(series, *bind, relay_ms, wall_clock_ms());
    PJ_LOG(3, SENDER, "ROTT response TX=%dms, RX=%dms", static_cast<int32_t>(times.tx), static_cast<int32_t>(times.rx));
    running_stat_add(&bwe->relay_tx_ms, static_cast<int32_t>(times.tx));
    running_stat_add(&bwe->relay_rx_ms, static_cast<int32_t>(times.rx));

    probe_burst* burst = &bwe->burst;
    if (is_first) {
        burst->tx_before_ms.reset();
        burst->relay_bitrate = 0;
    }
    if (!bind->is_after_burst)
        burst->tx_before_ms = times.tx;
    else if (const uint32_t bitrate = burst->tx_before_ms ? bitrate_to_relay(*burst, times.tx) : 0; bitrate > 0)
        take_relay_bitrate(bwe, bitrate);
    if (burst->relay_bitrate == 0)
        PJ_LOG(4, SENDER, "TX BW estimate not used for ROTT=%dms (send time=%ums)", static_cast<int32_t>(times.tx),
               burst->offset_us / 1000);
}

void initial_bwe_reset(pj_initial_bwe* bwe)
{
    PJ_LOG(4, SENDER, "reset_transport_bwe");
    bwe->relay = -1;
    bwe->burst = {};
    bwe->reception = {};
    bwe->relay_series = {};
    bwe->relay_tx_ms = {};
    bwe->relay_rx_ms = {};
    bwe->replies_sent = 0;
    bwe->tx_bitrate = 0;
    bwe->relay_bitrate = 0;
    bwe->peer_rx_bitrate = 0;
    bwe->rx_bitrate = 0;
}
