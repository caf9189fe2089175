#pragma once

/// The sender-side estimators of bandwidth; sender_bwe.h tells how they are used. All live in the pool that they are
/// made from, and read their settings there where they stand.

#include <pj/types.h>

struct ko_sender_bwe_params;
struct ko_ts_logger;
struct ko_vid_rc_params;
struct sender_bwe;

// ---- for video: goes by losses, round-trip times and what the peer's estimator tells ----

/// `bitrate` is its first estimate; with 0 the first report tells it.
pj_status_t tfrc_sender_bwe_create(pj_pool_t* pool, const ko_vid_rc_params* params, uint32_t bitrate, sender_bwe** out);

/// The same for one of the ways between this client and the server of a group call. It has no fast ramp and no history
/// of earlier calls, and nobody sets its rate.
pj_status_t ko_trov_sfu_sender_bwe_create(pj_pool_t* pool, const ko_vid_rc_params* params, uint32_t bitrate,
                                          sender_bwe** out);

// These take an estimator of either kind, or none.

/// The shortest round-trip time of earlier calls with the peer. PJ_EIGNORED for 0.
pj_status_t tfrc_set_history_based_min_rtt(sender_bwe* bwe, uint32_t rtt_ms);
void tfrc_sender_bwe_set_ts_logger(sender_bwe* bwe, ko_ts_logger* logger, int32_t participant_id);
/// Logs nothing more, and closes the file below.
void tfrc_flush_ts_events(sender_bwe* bwe);
/// Writes every estimate to "ko_log_sender_bwe.tmp" in the directory, as two little-endian numbers of 32 bits: the
/// milliseconds from now on, and the bitrate. One estimator of a call may do so.
pj_status_t tfrc_open_log_file(sender_bwe* bwe, const char* directory);

// ---- for a call without pictures ----

pj_status_t audio_sender_bwe_create(pj_pool_t* pool, const ko_sender_bwe_params* params, uint32_t bitrate,
                                    sender_bwe** out);
