#pragma once

/// What the making and the taking apart of streams have in common, for sound and for pictures. Under the stream mutex.

#include <ko/participant_snapshot.h>
#include <ko/system_context.h>
#include <pjmedia/types.h>

ko_participant_snapshot self_of(ko_system_context* context);
/// Of the participant's streams: self sends, and peers are received.
pjmedia_dir direction_of(const ko_participant_snapshot& participant);

/// Tells the application. KO_ECALL_NOT_ACTIVE when it ended the call thereupon, and with it what is set up here; else
/// `status`.
pj_status_t report_media_event(ko_system_context* context, ko_media_event_code event, const void* data,
                               pj_status_t status);

/// What the peer's device is told about the path, in bits per second: by the estimator that needs only the relay, or
/// else by the one that works with the peer.
struct initial_bandwidth {
    bool is_told = false;
    uint32_t uplink = 0;
    uint32_t downlink = 0;
};
initial_bandwidth find_initial_bandwidth(ko_system_context* context);
