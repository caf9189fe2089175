#pragma once

/// The end of a call. There is one way to tear a call down, and it is here.

#include <ko/call_ctx.h>

/// How much of the end is told.
enum ko_end_action : int32_t {
    kEndForOtherCall,   ///< another call takes the place: nothing
    kEndCall,           ///< the change of state, and that the call is ending
    kEndBeforeCalling,  ///< the change of state only: there was no call yet
};

/// Ends the call on this side and lets a waiting one come in. Nothing happens while it ends already. Under the API and
/// the stream mutex, and no other; both are given up for a while. Nothing of the call is left afterwards, and the
/// context may be another call's: callers return at once.
pj_status_t end_current_call(ko_call_ctx* ctx);
/// The same without the waiting call.
void end_call_no_msg(ko_call_ctx* ctx, ko_end_action action);
/// The call can't go on: its peer is told, and it ends.
void reject_and_end_current_call(ko_call_ctx* ctx, const char* reason);
