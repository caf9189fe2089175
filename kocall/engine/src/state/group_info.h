#pragma once

/// Group information: who takes part, as the service says it, becomes the call's participants. Under the stream mutex.

#include <ko/call_ctx.h>
#include <ko/call_message.h>

struct group_info_changes {
    bool is_participant_new = false;
    bool is_leaving_tone_played = false;
};

/// `source` is the kind of message that brought the information; none for a change of this side. The settings, the
/// relays and `changes` may be none. KO_ECALL_NOT_ACTIVE when the call ended, because nobody else is left or because
/// the application wanted it: the context may be another call's then, and the caller returns at once.
pj_status_t call_update_participants(ko_call_ctx* ctx, const call_group_info& group, call_message_type source,
                                     const ko_voip_params* voip_params, const signaling_relay_info* relay_info,
                                     group_info_changes* changes = nullptr);

/// What an update brings beside the participants.
struct critical_group_changes {
    bool media = false;  ///< between audio and video
    bool peer_connected = false;
    bool peer_left = false;
};
/// Settings, a new key, relays, and the restarts of media that follow.
pj_status_t call_update_critical_group_info(ko_call_ctx* ctx, const call_group_info& group,
                                            const ko_voip_params* voip_params, const signaling_relay_info* relay_info,
                                            call_message_type source, const critical_group_changes& changes);

/// Of an update whose list and relays have come with an acknowledgement: the members' numbers at the relays, and the
/// wish for a new key.
void call_update_for_known_relays(ko_call_ctx* ctx, const call_group_info& group);

/// Only the relays of an update; there may be none.
pj_status_t apply_group_relay_info(ko_call_ctx* ctx, const signaling_relay_info* relay_info);

/// Which participants go into group information, and with what.
struct group_info_request {
    const char* excluded_user = nullptr;  ///< JID text; none: everybody
    bool connected_only = false;
    bool with_capabilities = false;
    bool with_decoders = false;
};
/// `group` is large, and new.
void call_get_group_info(ko_call_ctx* ctx, const group_info_request& request, call_group_info* group);
/// The participants as the application sees them, at most 32.
void ko_call_get_group_info(ko_call_ctx* ctx, ko_call_info* info);

/// Takes back an offer of this user's that still rings. Results as for call_update_participants(); PJ_ENOTFOUND when
/// the participant is not in the call.
pj_status_t call_remove_participant(ko_call_ctx* ctx, const ko_call_participant* participant);

void update_pid_for_device_info(device_info* device, uint16_t pid);
