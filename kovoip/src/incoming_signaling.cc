/// Stanzas that came in from the messaging service, and what else concerns their senders.

#include <cstring>

#include <ko/call_api.h>

#include "api_task.h"
#include "from_js.h"
#include "trace.h"

namespace {

// Takes stanzas and identity changes from script to the engine. Each handler creates a pool,
// converts its arguments with it while the call from script still runs, and gives run_api_task a
// lambda that makes the engine's call. The lambda has its own copies of the converted structures
// and of the pool's handle, so nothing in it depends on the handler's stack or on V8 values. A
// handler that gets no pool returns before any conversion.
constexpr char POOL_NAME[] = "signaling_xmpp_web_init";

// A missing payload gives an empty view, so the trace lines show an empty name instead of reading
// through null. The view only points at the tag's text and must not outlive the payload.
std::string_view tag_of(const ko_xmpp_element* payload)
{
    return payload ? pj_str_view(payload->tag) : std::string_view();
}

}  // namespace

void js_api::handle_incoming_signaling_offer(const js_call_info& info)
{
    const function_trace_scope trace("handle_incoming_signaling_offer");
    const auto pool = stanza_pool::create(POOL_NAME);
    if (!pool)
        return;
    const ko_xmpp_msg_args args = convert_xmpp_msg_args(info[0], *pool);
    // Both numbers are read here because `info` is valid only until the handler returns; the task
    // gets them by value.
    const ko_xmpp_offer_extra extra = {.caller_not_in_contacts = int32_from_number(info[1]),
                                       .call_wakeup_source = int32_from_number(info[2])};
    // The lambda's body never names `pool`. It is captured so that what the conversion placed in
    // the pool stays until the task is done with `args`.
    run_api_task(info, 3, [pool, args, extra] { return ko_call_handle_incoming_xmpp_offer(&args, &extra); });
}

void js_api::handle_incoming_signaling_msg(const js_call_info& info)
{
    const function_trace_scope trace("handle_incoming_signaling_msg");
    const auto pool = stanza_pool::create(POOL_NAME);
    if (!pool)
        return;
    const ko_xmpp_msg_args args = convert_xmpp_msg_args(info[0], *pool);
    trace_output() << "payload name " << one_line(tag_of(args.payload)) << std::endl;
    run_api_task(info, 1, [pool, args] { return ko_call_handle_incoming_xmpp_msg(&args); });
}

void js_api::handle_incoming_signaling_ack(const js_call_info& info)
{
    const function_trace_scope trace("handle_incoming_signaling_ack");
    const auto pool = stanza_pool::create(POOL_NAME);
    if (!pool)
        return;
    const ko_xmpp_ack_args args = convert_xmpp_ack_args(info[0], *pool);
    // The length stops at the size of the field, so a type that fills it without a terminating
    // zero isn't read beyond its end.
    trace_output() << "ack type  " << std::string_view(args.type, strnlen(args.type, sizeof args.type)) << std::endl;
    run_api_task(info, 1, [pool, args] { return ko_call_handle_incoming_xmpp_ack(&args); });
}

void js_api::handle_incoming_signaling_receipt(const js_call_info& info)
{
    const function_trace_scope trace("handle_incoming_signaling_receipt");
    const auto pool = stanza_pool::create(POOL_NAME);
    if (!pool)
        return;
    ko_xmpp_msg_args args;
    // A receipt sets only these two fields. With anything but an object both conversions are
    // skipped, and the engine is still called.
    if (info[0]->IsObject()) {
        args.peer_jid = convert_raw_jid_toc_with_pool(read_property(info[0], "peer_jid"), pool->get());
        args.payload = convert_xmpp_toc_with_pool(read_property(info[0], "payload"), *pool);
    }
    trace_output() << "payload name " << one_line(tag_of(args.payload)) << std::endl;
    run_api_task(info, 1, [pool, args] { return ko_call_handle_incoming_xmpp_receipt(&args); });
}

void js_api::get_num_participants_from_call_offer(const js_call_info& info)
{
    const function_trace_scope trace("get_num_participants_from_call_offer");
    // V8 counts functions as objects too, hence the second test: a callback passed in the offer's
    // place is refused with -1, the result that a failed parse gives as well.
    if (!info[0]->IsObject() || info[0]->IsFunction())
        return refuse_api_task(info, "getNumParticipantsFromCallOffer", -1);
    const auto pool = stanza_pool::create(POOL_NAME);
    if (!pool)
        return;
    const ko_xmpp_msg_args args = convert_xmpp_msg_args(info[0], *pool);
    // The summary lives on the task's stack, so just the count leaves it. An offer that parses
    // with 0 participants returns 0, which stays distinct from the -1 of a failure.
    run_api_task(info, 1, [pool, args] {
        ko_offer_summary offer;
        const pj_status_t status = ko_call_parse_xmpp_offer(pool->get(), &args, &offer);
        return status == PJ_SUCCESS ? static_cast<int32_t>(offer.participants.count) : -1;
    });
}

void js_api::notify_device_identity_changed_or_deleted_md(const js_call_info& info)
{
    const function_trace_scope trace("notify_device_identity_changed_or_deleted_md");
    if (argument_count(info) < 2)
        return refuse_api_task(info, "notifyDeviceIdentityChangedOrDeletedMD");
    const auto pool = stanza_pool::create(POOL_NAME);
    if (!pool)
        return;
    // The engine does the same for a new identity and for a device that is gone, which the second argument tells apart.
    const ko_jid* device = ko_jid_as_device(convert_kyp_jid_toc_with_pool(info[0], pool->get()));
    // A null device is refused here, so the engine's call below gets only a device that the
    // conversion has produced.
    if (!device)
        return refuse_api_task(info, "notifyDeviceIdentityChangedOrDeletedMD");
    // `device` is a bare pointer, and copying it keeps nothing alive: the pool has to travel with
    // it.
    run_api_task(info, 2, [pool, device] { return ko_call_notify_device_identity_changed(device); });
}
