#pragma once

/// Offers that go out again, and devices of peers that change. Under the stream mutex.

#include <ko/call_ctx.h>

struct offer_destination;
struct offer_message;

/// None for a device that the offer does not list.
offer_destination* find_destination(offer_message* offer, const ko_jid* device);
/// The device could not read its key. PJ_EIGNORED when it is not to get another.
pj_status_t resend_call_offer_to_device(ko_call_ctx* ctx, const ko_jid* device, const char* call_id);
/// Those whose time has come. Takes the API and the stream mutex.
void resend_pending_offers(ko_call_ctx* ctx, pj_timestamp now);

/// The user of a device got a new identity, or the device is gone. May end the call.
pj_status_t notify_device_identity_change(ko_call_ctx* ctx, const ko_jid* device);
