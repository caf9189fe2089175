#pragma once

/// The fast ramp: at the start of a call between two, both sides raise their bit rates in steps that the other
/// confirms, as long as it sees neither congestion nor losses. They tell each other in the headers of their packets,
/// which also measures the round-trip time. A call has one controller for it.
///
/// The controller locks itself. It publishes PJMEDIA_EVENT_FAST_RAMP_STEP when the peer confirmed a step, and
/// PJMEDIA_EVENT_FAST_RAMP_STOP when it has seen congestion.

#include <pj/types.h>

struct ko_fast_ramp_controller;
struct ko_fast_ramp_params;
struct pjmedia_rtp_ext_info;
struct pjmedia_rtp_extender;
struct rbwe_packet_info;

/// Whose rate is raised; any combination.
enum fast_ramp_dir : uint32_t {
    FAST_RAMP_INCOMING = 1,
    FAST_RAMP_OUTGOING = 2,
};

pj_status_t fast_ramp_controller_create(pj_pool_t* pool, const ko_fast_ramp_params* params,
                                        ko_fast_ramp_controller** out);
/// Its record stays in the pool.
void fast_ramp_controller_destroy(ko_fast_ramp_controller* controller);
/// New parameters. The ramp-up mode becomes theirs, whatever it was switched to.
pj_status_t fast_ramp_controller_update_params(ko_fast_ramp_controller* controller, const ko_fast_ramp_params* params);
/// The stream whose losses count.
pj_status_t fast_ramp_controller_set_ssrc(ko_fast_ramp_controller* controller, uint32_t ssrc);

// ---- packets ----

// PJ_EIGNORED while the parameters switch the fast ramp off.

/// For every packet that came, with and without the extension.
pj_status_t fast_ramp_controller_on_rx_ext(ko_fast_ramp_controller* controller, const rbwe_packet_info& packet,
                                           const pjmedia_rtp_ext_info& ext_info);
/// For every packet that is sent: decides whether it carries the extension, and then what is in it.
pj_status_t fast_ramp_controller_build_ext(ko_fast_ramp_controller* controller, pjmedia_rtp_extender* extender);
pj_status_t fast_ramp_controller_fill_ext(ko_fast_ramp_controller* controller, pjmedia_rtp_extender* extender);

// ---- its state ----

/// `dirs`: fast_ramp_dir.
pj_status_t fast_ramp_controller_stop(ko_fast_ramp_controller* controller, uint32_t dirs);
/// All of these directions are; no controller is stopped.
bool fast_ramp_controller_is_stopped(ko_fast_ramp_controller* controller, uint32_t dirs);
/// PJ_ENOTREADY until one was measured.
pj_status_t fast_ramp_controller_get_rtt(ko_fast_ramp_controller* controller, int32_t* rtt_ms);

// ---- for the sender's estimator ----

/// After the ramp the estimate may rise in small steps of the same size.
bool fast_ramp_controller_additive_enabled(ko_fast_ramp_controller* controller);
pj_status_t fast_ramp_controller_enter_additive_mode(ko_fast_ramp_controller* controller);
void fast_ramp_controller_leave_additive_mode(ko_fast_ramp_controller* controller);
/// The ramp's end. `history_bitrate` is what earlier calls with the peer sent; 0: not known.
bool ko_fast_ramp_controller_has_reached_max_target_bitrate(ko_fast_ramp_controller* controller, uint32_t estimate,
                                                            uint32_t max_target, uint32_t history_bitrate);
/// Begins once more when earlier calls sent clearly more. Else PJ_EIGNORED.
pj_status_t ko_fast_ramp_controller_hbwe_restart(ko_fast_ramp_controller* controller, uint32_t history_bitrate,
                                                 uint32_t estimate);
