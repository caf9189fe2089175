#pragma once

#include <ko/params/fields.h>

struct ko_relay_bind_params {
    uint32_t max_bind_retries = 0;
    uint32_t max_bind_retries_ipv6 = 0;
    uint32_t max_bind_retries_hostile = 0;
    uint32_t num_binds_in_a_burst = 0;
    uint32_t bind_timeout_in_msec = 0;
    bool bind_is_half_on_first_period = false;
};

struct ko_relay_election_params {
    bool is_hostile_network = false;  ///< set when the call is configured for a network that blocks calls
#include <ko/params/re.def>
};
