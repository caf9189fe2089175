#pragma once

/// Finds out with the peer's help what the way between both carries, before video flows.
///
/// Each side sends a burst of packets through the relay, as fast as video may become at most. The other side times them
/// and reports. When the burst came through whole, a larger one may follow.

#include <atomic>

#include <ko/params/init_bwe.h>
#include <pj/running_stat.h>
#include <pj/sync.h>

#include "probe_link.h"
#include "probe_packet.h"
#include "relay_one_way.h"

/// What this side sends.
struct probe_burst {
    bool is_running = false;  ///< or about to begin
    bool is_delayed = false;
    pj_timestamp start;      ///< of the first request, or of the delay
    uint32_t requests = 0;   ///< sent so far
    uint32_t bytes = 0;      ///< of these, with IP and UDP headers
    uint32_t offset_us = 0;  ///< of the last one
    uint32_t reply_bytes = 0;
    bool has_report_due = false;  ///< the peer waits for one
    bool tells_reports = false;   ///< each request carries one
    uint32_t first_reported = 0;  ///< requests that were covered by the earliest report; 0: there was none

    std::optional<int64_t> tx_before_ms;  ///< way to the relay before the burst
    uint32_t relay_bitrate = 0;           ///< what that way carries; 0: not known
};

/// What came from the peer's burst.
struct probe_reception {
    std::optional<pj_timestamp> first;
    probe_report report = {};
};

/// Where an estimate came from; for logs and statistics.
enum initial_bwe_source : int32_t {
    kBweSourceNone = 0,
    kBweSourceRelay = 1,  ///< way to the relay
    kBweSourcePeerReport = 2,
    kBweSourceOwnReception = 3,
    kBweSourceLastCallPeer = 4,  ///< as the peer received in the last call
    kBweSourceLastCallOwn = 5,
    kBweSourceRecentRelay = 6,  ///< the last probing before this call's
    kBweSourceRecentPeer = 7,
    kBweSourceRecentOwn = 8,
};

/// What became of the estimate. Bitrates are in bits per second; 0: not known.
struct initial_bwe_outcome {
    int32_t bitrate = 0;          ///< with which video began
    int32_t history_bitrate = 0;  ///< the same when earlier calls told it
    bool is_finished = false;     ///< there was an estimate when video began
    bool is_clamped = false;      ///< it corrected the sender's in mid-call
};

/// Bitrates are in bits per second; 0: not known.
struct pj_initial_bwe {
    /// Guards all of it, but for what is atomic. Taken after `relay_api_mutex`.
    pj_mutex_t* mutex = nullptr;
    ko_init_bwe_params params;
    std::atomic<bool> is_enabled{false};
    std::atomic<bool> is_for_video_call{false};

    // ---- bursts ----

    bool is_stopped = false;
    int32_t relay = -1;        ///< the one that is probed
    uint32_t burst_bytes = 0;  ///< these two grow from round to round
    uint32_t max_bitrate = 0;
    int32_t round = 0;
    uint32_t previous_estimate = 0;  ///< of the round before
    probe_burst burst;
    int32_t peer_round = 0;
    probe_reception reception;
    uint32_t replies_sent = 0;
    one_way_series relay_series;

    // ---- results ----

    uint32_t tx_bitrate = 0;     ///< the estimate
    uint32_t relay_bitrate = 0;  ///< the last one from the way to the relay
    int32_t peer_rx_bitrate = 0;
    int32_t rx_bitrate = 0;
    initial_bwe_source source = kBweSourceNone;
    int32_t estimate = 0;  ///< the last one of the first two, kept when the others are forgotten
    pj_timestamp estimate_time;
    bool is_estimate_final = false;  ///< the report covered the whole burst
    bool has_told_estimate = false;

    // ---- what became of them ----

    initial_bwe_outcome outcome;
    running_stat relay_tx_ms;
    running_stat relay_rx_ms;
    pj_timestamp restart_time;
    pj_timestamp stop_time;
};

/// Probing begins with the worker's next step.
void pj_initial_bwe_start_probing(pj_initial_bwe* bwe, probe_link& link) PJ_UNDER(bwe->mutex);
/// Sends what is due, and shortens `wait_ms` to the time until it has to be called again.
void initial_bwe_step(pj_initial_bwe* bwe, probe_link& link, uint32_t* wait_ms) PJ_UNDER(bwe->mutex);
/// The estimate when it is time to tell it, which happens once; else 0. May begin another round in place of that.
int32_t initial_bwe_take_estimate(pj_initial_bwe* bwe, probe_link& link) PJ_UNDER(bwe->mutex);
void pj_initial_bwe_on_probe_packet(pj_initial_bwe* bwe, probe_link& link, int32_t relay, const probe_packet& packet,
                                    size_t size) PJ_UNDER(bwe->mutex);
/// An answer to a bind.
void pj_initial_bwe_estimate_from_rott(pj_initial_bwe* bwe, int32_t relay, const ko_transaction_id& id,
                                       int64_t relay_ms) PJ_UNDER(bwe->mutex);
void initial_bwe_reset(pj_initial_bwe* bwe) PJ_UNDER(bwe->mutex);
