#pragma once

/// What changes on this side during a call: its microphone, its network, the size of its window.

#include <ko/call_ctx.h>

/// `requester` is the peer that asked for it, or none. PJ_EIGNORED when nothing changes. Under the stream mutex.
pj_status_t ko_call_mute_self(ko_call_ctx* ctx, bool muted, const ko_call_participant* requester);

/// The call goes over another network now. With `is_change` the time of it is noted. Takes the call-info and then the
/// stream mutex.
pj_status_t set_network_medium(ko_call_ctx* ctx, ko_network_medium medium, int32_t mtu, bool is_change);

/// The call is shown in a small window, or no longer; counts how long. Takes the call-info mutex.
void set_pip_mode(ko_call_ctx* ctx, bool is_on);
