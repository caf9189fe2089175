#pragma once

/// Changes of the call's state and of its link's, and what follows from them. Under the stream mutex.

#include <ko/call_ctx.h>

/// Keeps the times of the call, its timers and, between two, the states of the participants. `info`, which may be none,
/// gets the call as it is then. PJ_EIGNORED for a change that is refused or that nobody is told of.
pj_status_t change_call_state_no_event(ko_call_ctx* ctx, ko_call_state state, ko_call_info* info = nullptr);
/// The same, then KO_EVENT_CALL_STATE_CHANGED.
pj_status_t change_call_state(ko_call_ctx* ctx, ko_call_state state);

pj_status_t change_call_link_state(ko_call_ctx* ctx, ko_call_link_state state, ko_call_link_info* info = nullptr);
/// The same, then KO_EVENT_CALL_LINK_STATE_CHANGED.
pj_status_t change_call_link_state_and_notify(ko_call_ctx* ctx, ko_call_link_state state);
