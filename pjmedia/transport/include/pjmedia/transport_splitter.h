#pragma once

/// The splitter: the top of a call's transports, shared by all its streams.
///
/// A stream attaches with its payload type and its peer's SSRC, gets that peer's packets only, and sends with the token
/// that it was given. What it sends goes through the call's traffic shaper, when there is one; then tx_cb runs on the
/// shaper's thread too.
///
/// A stream that attaches once more under the same payload type and SSRC gets PJ_EEXISTS and the token that it has: it
/// is attached.

#include <pjmedia/transport.h>

struct ko_traffic_shaper;
struct ko_transport_splitter_params;
struct pjmedia_endpt;

constexpr size_t PJMEDIA_SPLITTER_MAX_STREAMS = 1024;

/// With `destroy_member` the member goes with the splitter. No shaper: packets go out at once. The shaper runs while
/// streams are attached, and outlives the splitter.
pj_status_t pjmedia_transport_splitter_create(pjmedia_endpt* endpoint, const char* name, pjmedia_transport* member,
                                              bool destroy_member, ko_traffic_shaper* shaper,
                                              const ko_transport_splitter_params& params, pjmedia_transport** out);
/// Other parameters came into use.
pj_status_t pjmedia_transport_splitter_update_config(pjmedia_transport* splitter,
                                                     const ko_transport_splitter_params& params);

// ---- what was sent, against the estimator's target ----

/// Windows of `sample_interval_ms`. One overshoots when it sent at least 5 % more than the target; such windows in a
/// row are a streak.
struct splitter_send_stats {
    uint32_t over[3] = {};         ///< windows that sent at least 10, 20 and 40 % more than the target
    uint32_t under[3] = {};        ///< the same for less
    uint32_t over_within[5] = {};  ///< that overshot, and began at most 1, 5, 10, 15 and 30 s after the one before
    uint32_t streak_count = 0;     ///< that ended
    uint32_t streak_total_ms = 0;
    uint32_t longest_streak_ms = 0;
    uint32_t gap_total_ms = 0;  ///< between streaks
};

bool pjmedia_transport_splitter_send_stats_enabled(pjmedia_transport* splitter);
void pjmedia_transport_splitter_get_send_stats(pjmedia_transport* splitter, splitter_send_stats* out);
/// Ends the streak that runs, so that the statistics have it.
void pjmedia_transport_splitter_update_send_stats(pjmedia_transport* splitter);
/// Clears what is known of streaks. The counts of windows go on.
void pjmedia_transport_splitter_reset_send_stats(pjmedia_transport* splitter);
