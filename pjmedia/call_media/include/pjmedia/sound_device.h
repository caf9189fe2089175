#pragma once

/// The sound device of a call, and its conference bridge. Under the stream mutex.

#include <span>

#include <ko/system_context.h>

/// What the device can do, in Hz; the better rates come last. PJ_ENOTSUP when none is usable.
pj_status_t set_audio_device_rates(ko_system_context* context, std::span<const int32_t> rates);
/// Chooses the rates of device and bridge from those that the device has, the peers know and the parameters ask for.
/// PJ_EBUG while the device has told none.
pj_status_t configure_audio_pipeline_sampling_rates(ko_system_context* context);

/// Makes the conference bridge and opens the sound device, unless that was done. KO_ECALL_NOT_ACTIVE when the
/// application ended the call inside an event: ask a ko_call_watch.
pj_status_t setup_audio_device(ko_system_context* context);
/// Other parameters for the voice came into use: the running device follows. PJ_EBUG when there is none.
pj_status_t update_ec_settings(ko_system_context* context);
/// At the end of the call. The peers are not heard any more.
void close_sound(ko_system_context* context);

// ---- the participants' ports on the conference bridge; these take the stream mutex ----

enum ko_port_directions : uint32_t {
    KO_PORTS_SELF = 1,   ///< from the port to the own stream
    KO_PORTS_PEERS = 2,  ///< from the peers' streams to the port
};
pj_status_t call_connect_port_to_participants(ko_system_context* context, uint32_t directions, int32_t port,
                                              int32_t level);
pj_status_t call_disconnect_port_from_participants(ko_system_context* context, uint32_t directions, int32_t port);
/// The peers are heard, or not.
void let_peers_be_heard(ko_system_context* context, bool is_on);
/// Takes their own ports off the bridge.
pj_status_t participant_remove_stream_port(ko_system_context* context, uint32_t directions);
