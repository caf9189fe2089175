#pragma once

/// Notices when a participant's packets stop. Under the stream mutex.

#include <ko/participant_snapshot.h>

struct ko_system_context;

enum packet_flow : int32_t {
    kPacketsUnknown,   ///< the stream can't tell
    kPacketsFlow,      ///< or have just stopped
    kPacketsNotDue,    ///< the watch has begun, or the participant is interrupted
    kPacketsStopped,   ///< peers only
    kPacketsTimedOut,  ///< nobody waits longer
};
struct packet_watch_result {
    packet_flow flow = kPacketsUnknown;
    uint32_t count = 0;  ///< of the call's packets with sound
    uint32_t silence_ms = 0;
};
/// Once a second, for a participant with an audio stream: packets that come from a peer, or that self sends.
packet_watch_result watch_packets(ko_system_context* context, const ko_participant_snapshot& participant);

/// Packets come, but with keys that this side doesn't know. The call is active since then.
bool fails_to_decrypt(ko_system_context* context, pj_timestamp active_since);
