/// Packets that measure the way between two clients.

#include <pj/log.h>
#include <pj/status.h>

#include "pjmedia/transport/src/probing/probe_packet.h"

/// What was read is written again, over bytes that belong to it alone.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_level(0);
    probe_packet packet;
    uint8_t bytes[PROBE_HEADER_SIZE + PROBE_REPORT_SIZE];
    if (read_probe_packet({data, size}, &packet) == PJ_SUCCESS)
        write_probe_packet(packet, bytes);
    return 0;
}
