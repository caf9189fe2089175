#pragma once

/// Other parameters came into use. Under the stream mutex.

#include <ko/system_context.h>

/// What decides beside the parameters themselves.
struct params_in_use_terms {
    bool is_for_video = false;
    bool is_connected = false;  ///< media went over the network already: they stay with their kind of address
    bool prefers_ipv6 = false;
    bool allows_alt_network = false;  ///< the user lets this kind of call go over the device's other network
};

/// Brings the record in use, which is new, in line with the call, and hands its values to the transport and to all
/// running media. PJ_EBUG without self. After any failure some may have the new values already.
pj_status_t take_params_in_use(ko_system_context* context, const params_in_use_terms& terms);
