/// Messages of relays and peers.

#include <pj/log.h>

#include "pjmedia/transport/src/packets/relay_messages.h"

// The same bytes go to four readers in turn. Their results are dropped, as only the reading itself
// is tried.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_log_func([](int, const char*, int) {});
    const std::span datagram(data, size);
    ko_allocate_response allocate;
    ko_transport_read_allocate_response(datagram, &allocate);
    ko_ping_response ping;
    ko_transport_read_ping_response(datagram, &ping);
    ko_peer_message peer;
    std::atomic<bool> uses_signature{false};
    // Half of the datagram serves as second argument, 3 bytes of 7, which is within what `first`
    // allows.
    ko_transport_read_peer_message(datagram, datagram.first(size / 2), &uses_signature, &peer);
    ko_is_relay_answer(datagram);
    return 0;
}
