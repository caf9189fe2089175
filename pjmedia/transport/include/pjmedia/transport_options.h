#pragma once

/// What the parameters in use tell the network transport.

#include <ko/params/re.h>
#include <ko/params/scrambler.h>
#include <ko/params/sfu.h>
#include <ko/params/tp.h>

struct transport_p2p_options {
    ko_transport_params tp;
    ko_relay_election_params re;
    ko_scrambler_params xor_cipher;
    ko_sfu_params sfu;
    bool keep_early_rtcp = false;            ///< for the streams: the first report that comes before them
    uint32_t max_p2p_failover_attempts = 0;  ///< after so many lost direct paths no more are looked for; 0: always
};
