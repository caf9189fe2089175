#pragma once

/// Turning calls away. Under the stream mutex.

#include <ko/call_api.h>
#include <ko/call_ctx.h>

/// Whom a Reject goes to. `offer` is the one that is turned away, or none.
struct reject_target {
    const char* jid_text = "";
    const ko_jid* call_creator = nullptr;
    const char* call_id = "";
    bool is_group = false;  ///< it goes to the call itself
    const offer_message* offer = nullptr;
};
/// A call that never was the current one is reported as missed.
pj_status_t make_and_send_reject_msg(ko_call_ctx* ctx, const char* reason, const reject_target& target);
/// The target that the sender of an offer is.
reject_target reject_target_of(const offer_message& offer);
/// The peer of the call that there is.
reject_target reject_target_of_current_call(const ko_call_ctx* ctx);

/// Turns a call away of which the engine has no record, for its offer could not be read or the application dealt with
/// it. With the reason "enc" the peer is asked to send the offer again under another key: `retry` tells it which.
pj_status_t reject_unknown_call(ko_call_ctx* ctx, const char* call_id, bool is_group, const ko_jid* peer_device,
                                const ko_jid* creator, const char* reason, const ko_offer_retry& retry);
