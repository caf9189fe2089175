#pragma once

/// The header extensions that packets of sound and of pictures have in common.

#include <cstdint>
#include <initializer_list>

#include <pj/types.h>

struct pjmedia_rtp_session;

/// Tells the peers that this client speaks the system's own packet headers.
enum zero_rate_state : int32_t {
    kZeroRateStateDisabled = 0,
    kZeroRateStateWaiting = 1,  ///< until the peer does it first
    kZeroRateStateShouldAdd = 2,
    kZeroRateStateAdded = 3,
};

zero_rate_state first_zero_rate_state(int32_t setting);
/// `name` is for the log. False when there is no memory for it.
bool use_zero_rate(pjmedia_rtp_session* session, const char* name, pj_pool_t* pool);

/// With what bandwidth a call begins is told for some seconds after `start`. `is_over` is set when they have passed.
void end_initial_bandwidth(const pj_timestamp& start, std::initializer_list<const pjmedia_rtp_session*> sessions,
                           bool* is_over);
