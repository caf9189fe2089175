#pragma once

/// Offers that go out again, devices that change, and what follows group information. Under the stream mutex.

#include <ko/call_ctx.h>

/// The device could not read its key. PJ_EIGNORED when it is not to get another.
pj_status_t resend_call_offer_to_device(ko_call_ctx* ctx, const ko_jid* device, const char* call_id);
/// Those whose time has come. Takes the stream mutex.
void resend_pending_offers(ko_call_ctx* ctx, pj_timestamp now);

/// The user of a device got a new identity, or the device is gone. May end the call.
pj_status_t notify_device_identity_change(ko_call_ctx* ctx, const ko_jid* device);
/// The first device of a callee rings.
pj_status_t on_first_preaccept(ko_call_ctx* ctx, ko_call_participant* peer, const preaccept_message& message);
/// After a group update was applied.
pj_status_t post_process_group_info(ko_call_ctx* ctx);
/// Keeps the times at which messages came.
void record_incoming_msg(ko_call_ctx* ctx, const call_message_header* message);
/// The last statistics of a call that ends.
void end_call_joinable_stats_and_pip(ko_call_ctx* ctx);
