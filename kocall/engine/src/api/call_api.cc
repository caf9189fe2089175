/// What the application does with calls: start, accept, reject, end, and hand stanzas in.

#include <ko/call_api.h>

#include <algorithm>

#include <ko/pool_holder.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/media_context.h>

#include "api/engine_start.h"
#include "records/message_records.h"
#include "signaling/app_events.h"
#include "signaling/call_accept.h"
#include "signaling/call_end.h"
#include "signaling/call_setup.h"
#include "signaling/message_makers.h"
#include "signaling/offer_resend.h"
#include "signaling/reject_maker.h"
#include "signaling/transport_setup.h"
#include "stanzas/incoming_stanza.h"
#include "state/call_media.h"
#include "state/call_outcome.h"
#include "state/call_state.h"
#include "state/engine_state.h"
#include "state/own_side.h"
#include "state/participant_life.h"
#include "state/pending_call.h"

namespace {

// Each public operation checks its arguments, enters the API and works on the one call context of
// the engine. Operations that may come before any call start the engine too. Most then take the
// API mutex and after it the stream mutex, with the call info mutex innermost and only for short
// reads and writes; accepting leaves locking to accept_call. A start runs through start_call:
// preparation, first state, offer, network, and a failure in preparation or offer ends the call
// again. Stanzas share handle_stanza, which turns them away while a call is ending.
constexpr char SENDER[] = "ko_call";
// Counts the peers in the request: 31 are accepted, 32 are refused as an invalid argument before
// the engine is touched.
constexpr size_t MOST_INVITEES = 31;

bool is_call_ending()
{
    // The lock covers the read alone, so the answer is a snapshot. handle_stanza asks while it
    // holds the API mutex.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    return ko_call_engine().ctx->is_ending;
}

// ---- starting ----

bool are_participants_valid(const ko_call_start_request& request)
{
    // Refusing an empty list here is what lets set_identities and create_participants read
    // participants[0] without a check of their own.
    if (!request.participants || request.participant_count < 1 || request.participant_count > MOST_INVITEES)
        return false;
    // The first device must exist because the log, the peer's identity and the participant of a
    // one-to-one call are all taken from devices[0].
    return std::all_of(request.participants, request.participants + request.participant_count,
                       [](const ko_call_participant_jid* participant) {
                           return participant && participant->user && participant->device_count > 0 &&
                                  participant->device_count <= KO_MAX_PARTICIPANT_DEVICES && participant->devices[0];
                       });
}

void log_start(const ko_call_ctx* ctx, const ko_call_start_request& request)
{
    PJ_LOG(3, SENDER,
           "start_precall begin, call_id: %s, has_video: %d, audio_video_switch: %d, is_linked_group_call: %d, "
           "is_scheduled_call: %d, with following peers",
           ctx->identities.call_id, request.has_video, ctx->app_settings.audio_video_switch, request.group != nullptr,
           request.scheduled_call_id[0] != '\0');
    for (size_t i = 0; i < request.participant_count; i++) {
        // The redacted form is a view that need not end in a null character, so it's printed with
        // an explicit length.
        const std::string_view device = ko_jid_get_redacted(request.participants[i]->devices[0]);
        PJ_LOG(4, SENDER, "Jid: %.*s", static_cast<int>(device.size()), device.data());
    }
}

pj_status_t set_identities(ko_call_ctx* ctx, const ko_call_start_request& request)
{
    // Needs the call's pool and the own jids in the context, so it runs after init_call_ctx. The
    // lock is held to the end, so that readers under the same mutex never see half of the
    // identities.
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ctx->is_caller = true;
    // The number of peers decides, not request.group: one peer with a group jid is still a
    // one-to-one call, two peers without one are a group call. create_participants and
    // enter_first_state rely on this flag.
    ctx->group.is_group_call = request.participant_count > 1;

    ko_call_identities& who = ctx->identities;
    // In a group call too, the first participant of the request stands as the peer.
    if (const pj_status_t status =
            ko_jid_user_from_device(ctx->pool, &who.peer_user, request.participants[0]->devices[0])) {
        PJ_LOG(1, SENDER, "start_precall failed to create peer user jid from peer device raw jid: %d", status);
        return status;
    }
    pj_strncpy_status(who.peer_jid_text, sizeof who.peer_jid_text, who.peer_user->raw_text.ptr);
    who.initial_peer_user = who.peer_user;
    // This side places the call, so it is also the creator.
    who.creator_device = who.self_device;
    who.creator_user = who.self_user;
    // A one-to-one call is done here. A scheduled id or a group jid in its request isn't taken
    // over.
    if (!ctx->group.is_group_call)
        return PJ_SUCCESS;
    std::ranges::copy(request.scheduled_call_id, who.scheduled_call_id);
    // The copy is made from the call's pool, as the request belongs to the caller and may be gone
    // once ko_call_start returns.
    return request.group ? ko_jid_clone(ctx->pool, &who.group, request.group) : PJ_SUCCESS;
}

pj_status_t create_participants(ko_call_ctx* ctx, const ko_call_start_request& request)
{
    // A group call gets the whole list, in the outgoing state; a one-to-one call gets only the
    // first entry. The choice depends on is_group_call, so set_identities must have run.
    const ko_call_participant_jid* first = request.participants[0];
    const pj_status_t status =
        ctx->group.is_group_call ? call_create_participants_for_n_way_group_call(
                                       ctx, request.participants, request.participant_count, kParticipantStateOutgoing)
                                 : call_create_participants_for_1_to_1_call(ctx, first->devices[0], first);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "start_precall failed creating participants");
    return status;
}

/// Everything before the call has a state.
pj_status_t start_precall(ko_call_ctx* ctx, const ko_call_start_request& request)
{
    const bool are_all_lid = ko_call_participant_jid_array_all_lid(request.participants, request.participant_count);
    // Must come first: the log reads the call id from the context, and set_identities allocates
    // from its pool.
    if (const pj_status_t status = init_call_ctx(ctx, request.call_id, are_all_lid))
        return status;
    log_start(ctx, request);
    if (const pj_status_t status = set_identities(ctx, request))
        return status;
    set_call_video_enabled(ctx, request.has_video);
    if (request.has_video) {
        // Done for video calls only. A failure here isn't softened to an audio call: it goes back
        // to start_call, which ends the call.
        if (const pj_status_t status = init_video_codecs_and_devices()) {
            PJ_LOG(1, SENDER, "start_precall failed to init_video_codecs");
            return status;
        }
    }
    return create_participants(ctx, request);
}

void enter_first_state(ko_call_ctx* ctx, const ko_call_start_request& request, ko_call_state state)
{
    {
        // The block ends before change_call_state, so the call info mutex is free again while the
        // application hears of the new state. The values set here are in place by then.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        if (ctx->group.is_group_call)
            ctx->group_call->invitee_count = static_cast<int32_t>(request.participant_count);
        ctx->group_call->count_at_start = ctx->group_call->participant_count;
        ctx->video.was_enabled_at_start = ctx->video.is_enabled;
        // The result begins as the failure that holds if nothing more happens, so a call that ends
        // before any answer to its offer already carries a fitting one.
        set_call_result(ctx, kCallResultCallOfferAckNotReceived);
    }
    change_call_state(ctx, state);
}

pj_status_t send_offer(ko_call_ctx* ctx, const ko_call_start_request& request, ko_silence_reason silence_reason)
{
    // Without a transport no offer goes out, and the event for a failed offer isn't sent either;
    // the caller just gets the status.
    if (const pj_status_t status = create_p2p_transport(ctx)) {
        PJ_LOG(1, SENDER, "ko_call_start transport_create failed: %d", status);
        return status;
    }
    const pj_status_t status =
        make_and_send_offer(ctx, request.participants, request.participant_count, silence_reason);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_call_start make_and_send_offer failed: %d", status);
        // Sent while the call still exists: start_call ends it only after this function has
        // returned the failure.
        ko_call_send_event<KO_EVENT_CALL_OFFER_SEND_FAILED>(ctx);
    }
    return status;
}

/// Under the API and the stream mutex. A call that could not be started has ended.
pj_status_t start_call(ko_call_ctx* ctx, const ko_call_start_request& request, const pj_timestamp& start)
{
    // In this state start_precall has already run for the scheduled call, so it is skipped below.
    // Running it again would initialise the context of a call that exists.
    const bool is_scheduled = ctx->state == kCallStatePreCalling;
    // A context in the state None can still belong to a call that is ending, hence the separate
    // flag. Returning here leaves the other call untouched.
    if (ctx->is_ending || (ctx->state != kCallStateNone && !is_scheduled)) {
        PJ_LOG(4, SENDER, "start_precall ignored, already in a call, call state is %s", call_state_name(ctx->state));
        return KO_ECALL_ALREADY_STARTED;
    }
    // Only the call that was prepared may go on. If the context holds "a" and the request names
    // "b", this returns without ending "a".
    if (is_scheduled && std::string_view(ctx->identities.scheduled_call_id) != request.scheduled_call_id)
        return KO_ECALL_OTHER_SCHEDULED_CALL;

    pj_status_t status = is_scheduled ? PJ_SUCCESS : start_precall(ctx, request);
    if (status == PJ_SUCCESS) {
        // A scheduled call goes straight to ConnectedLonely, a fresh one to Calling. Both then
        // send their offer, with a silence reason for the scheduled one.
        enter_first_state(ctx, request, is_scheduled ? kCallStateConnectedLonely : kCallStateCalling);
        if (!is_call_ongoing(ctx))
            return KO_ECALL_NOT_ACTIVE;  // the application ended it when it was told
        status = send_offer(ctx, request, is_scheduled ? kSilenceReasonScheduled : kSilenceReasonNone);
    }
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_call_start failed: %d", status);
        // Reached when the preparation or the offer failed. The status of the ending is dropped,
        // since the caller needs the first failure.
        end_current_call(ctx);
        return status;
    }
    // Asked again because the call may have ended while the offer was being made and sent. The
    // network and the times below would then be written for a call that is over.
    if (!is_call_ongoing(ctx))
        return KO_ECALL_NOT_ACTIVE;

    // The medium and the MTU may have been reported long before this call, so they are read from
    // the global context and handed to the call now.
    const ko_network_medium medium = ko_global_media_context_get().network_medium;
    PJ_LOG(3, SENDER, "In call_start_done setting network medium %d", medium);
    set_network_medium(ctx, medium, ko_global_media_context_get().mtu, false);
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ctx->identities.device_class = ko_call_engine().device_class;
    // Counted from before ko_call_start took its mutexes: 40 ms of waiting and 60 ms of work give
    // 100.
    ctx->times.start_ms = static_cast<int32_t>(pj_msec_since(start));
    PJ_LOG(4, SENDER, "ko_call_start elapsed %d ms", ctx->times.start_ms);
    return PJ_SUCCESS;
}

// ---- rejecting ----

/// Under the API and the stream mutex.
pj_status_t reject_call(ko_call_ctx* ctx, const char* reason)
{
    // In these two states there is no offer to answer. No reject message is made for them; the
    // reason only sets the call's result.
    const bool has_no_offer = ctx->state == kCallStateRejoining || ctx->state == kCallStateLink;
    // The state is checked before the ending flag, so a call in any other state yields
    // KO_ECALL_INVALID_STATE even while it is ending.
    if (!has_no_offer && ctx->state != kCallStateReceivedCall && ctx->state != kCallStateReceivedCallWithoutOffer)
        return KO_ECALL_INVALID_STATE;
    if (ctx->is_ending) {
        PJ_LOG(1, SENDER, "Failed reject (call ending)");
        return KO_ECALL_NOT_ACTIVE;
    }
    {
        // Written before end_current_call, so that the outcome is complete when the call ends.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->outcome.ended_by_me = 1;
    }
    pj_status_t status = PJ_SUCCESS;
    if (has_no_offer)
        call_result_from_reject_reason(ctx, reason);
    else
        status = make_and_send_reject_msg(ctx, reason, reject_target_of_current_call(ctx));
    // The call ends here even if the reject message couldn't be sent. The caller still gets the
    // status of the sending.
    end_current_call(ctx);
    PJ_LOG(3, SENDER, "ko_call_reject end");
    return status;
}

/// It waited when the user turned it down, and rings since the other one has ended.
bool has_begun_to_ring(const ko_call_ctx* ctx, const char* call_id)
{
    // The id has to match as well: a late answer about one waiting call must not reject a
    // different one that rings now.
    return ctx->is_from_pending && ctx->state == kCallStateReceivedCall &&
           std::string_view(ctx->identities.call_id) == call_id;
}

// ---- incoming stanzas ----

/// Runs the handler under the API mutex, unless the call ends.
template <class Handler>
pj_status_t handle_stanza(const char* kind, Handler handler)
{
    // A stanza can be the first thing the engine hears of, so this starts the engine if need be.
    if (const pj_status_t status = ko_call_start_and_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    // Checked under the API mutex and right before the handler runs. The stream mutex isn't taken
    // here.
    if (is_call_ending()) {
        PJ_LOG(1, SENDER, "Ignoring signaling %s (call ending)", kind);
        return KO_ECALL_NOT_ACTIVE;
    }
    return handler(ko_call_engine().ctx);
}

pj_status_t summarise_offer(pj_pool_t* pool, const offer_message& offer, ko_offer_summary* out)
{
    // Everything is copied out of the message, because ko_call_parse_xmpp_offer wipes it as soon
    // as this returns.
    out->caller = offer.target_user_jid;
    std::ranges::copy(offer.call_id, out->call_id);
    out->video_count = offer.video_count;
    out->capability = offer.capability;
    out->upload_fieldstat = offer.fieldstat.upload_fieldstat;
    out->group_jid = offer.group_jid;
    out->is_joinable = offer.is_joinable;
    std::ranges::copy(offer.group_info.link_token, out->link_token);
    std::ranges::copy(offer.scheduled_id, out->scheduled_call_id);
    out->silence_reason = offer.silence_reason;
    // The list is built last, from the caller's pool. If that fails, the fields above are filled
    // in all the same, so the status must be looked at before the summary is used.
    const pj_status_t status = group_info_to_participant_list(pool, &out->participants, offer.group_info);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "ko_call_parse_xmpp_offer failed to convert group info %d", status);
    return status;
}

}  // namespace

pj_status_t ko_call_start(const ko_call_start_request* request)
{
    // Checked before the engine is started, so a bad request has no effect at all.
    if (!request || !are_participants_valid(*request))
        return pj_invalid_arg();
    if (const pj_status_t status = ko_call_start_and_enter_api())
        return status;
    // Taken before the mutexes, so that the measured start includes the wait for them.
    const pj_timestamp start = pj_now();
    // API mutex first, stream mutex second. The other operations here that need both take them in
    // this order, and another order could deadlock.
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    return start_call(ko_call_engine().ctx, *request, start);
}

pj_status_t ko_call_accept()
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    return accept_call(ko_call_engine().ctx, kVideoStateEnabled);
}

// camera_on outweighs camera_stopped: true with either value gives Enabled, false and true give
// Stopped, false and false give Paused.
pj_status_t ko_call_accept_asymmetric_2(bool camera_on, bool camera_stopped)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    return accept_call(ko_call_engine().ctx, camera_on        ? kVideoStateEnabled
                                             : camera_stopped ? kVideoStateStopped
                                                              : kVideoStatePaused);
}

// ---- rejecting ----

pj_status_t ko_call_reject(const char* reason)
{
    if (!reason)
        return pj_invalid_arg();
    // Doesn't start the engine, unlike ko_call_start: a rejection only makes sense for a call that
    // the engine already knows.
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    PJ_LOG(3, SENDER, "ko_call_reject begin");
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    return reject_call(ko_call_engine().ctx, reason);
}

// Tries three cases in turn: the call that rings now, a call that waits, and a call of which the
// engine holds nothing. The jids, the group flag and `retry` matter only in the last case.
// `creator` may be null, the other pointers may not.
pj_status_t ko_call_reject_without_call_ctx(const char* call_id, bool is_group, const ko_jid* peer_device,
                                            const ko_jid* creator, const char* reason, const ko_offer_retry& retry)
{
    if (!call_id || !peer_device || !reason)
        return pj_invalid_arg();
    if (const pj_status_t status = ko_call_enter_api())
        return status;

    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    ko_call_ctx* ctx = ko_call_engine().ctx;
    if (has_begun_to_ring(ctx, call_id))
        return reject_call(ctx, reason);
    // A call that waits would ring once the own one is over.
    const pj_status_t status = reject_pending_call(ctx, call_id, reason);
    // Only a mismatch of the id means that no such call waits. Success, or any other failure to
    // reject the waiting call, is final and goes back as it is.
    return status == KO_ECALL_PENDING_CALL_ID_MISMATCH
               ? reject_unknown_call(ctx, call_id, is_group, peer_device, creator, reason, retry)
               : status;
}

pj_status_t ko_call_reject_without_call_ctx_from_raw_jids(const char* call_id, bool is_group, const char* peer_device,
                                                          const char* creator, const char* reason,
                                                          const ko_offer_retry& retry)
{
    if (!peer_device)
        return pj_invalid_arg();
    // Needed before the pool below, which comes from the engine's pool factory.
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    // Holds both parsed jids for the time of this call only.
    const ko_pool_holder pool(ko_call_engine().pool_factory, "peer_device_jid", 1000, 1000);
    if (!pool.get())
        return PJ_ENOMEM;
    const ko_jid* peer = nullptr;
    const ko_jid* call_creator = nullptr;
    if (const pj_status_t status = ko_jid_create_device_from_raw(pool.get(), &peer, peer_device)) {
        PJ_LOG(1, SENDER, "Failed to create peer device jid from raw jid");
        return status;
    }
    // A missing creator and an empty one are the same: null is passed on. A creator that is given
    // but can't be parsed fails the whole rejection.
    if (creator && creator[0]) {
        if (const pj_status_t status = ko_jid_create_device_from_raw(pool.get(), &call_creator, creator)) {
            PJ_LOG(1, SENDER, "Failed to create call creator device jid from raw jid");
            return status;
        }
    }
    // No mutex is held at this point; the function called takes them itself and also checks
    // call_id and reason.
    return ko_call_reject_without_call_ctx(call_id, is_group, peer, call_creator, reason, retry);
}

pj_status_t ko_call_resend_offer_on_decryption_failure(const ko_jid* device, const char* call_id)
{
    if (!device || !call_id)
        return pj_invalid_arg();
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    ko_call_ctx* ctx = ko_call_engine().ctx;
    if (!is_call_ongoing(ctx))
        return KO_ECALL_NOT_ACTIVE;
    const pj_status_t status = resend_call_offer_to_device(ctx, device, call_id);
    // Only a real failure for the user's primary device goes further. PJ_EIGNORED counts as
    // settled, and for any other device the failure is simply returned, as the primary one may
    // still answer.
    if (status == PJ_SUCCESS || status == PJ_EIGNORED || !ko_jid_device_is_primary(device))
        return status;
    // Another device may have answered meanwhile, or another call have begun.
    const bool is_waiting = ctx->state == kCallStateCalling || ctx->state == kCallStatePreacceptReceived;
    // If the call has moved on or has another id, the failure is returned and no refusal is
    // reported.
    if (!is_waiting || std::string_view(ctx->identities.call_id) != call_id)
        return status;
    // The user can't be reached: that counts as a refusal.
    const ko_jid* user = nullptr;
    if (ko_jid_user_from_device(ctx->pool, &user, device) != PJ_SUCCESS)
        return PJ_EINVAL;
    // The failure has become a refusal by that user, with "enc" as its reason, so the caller is
    // told of success.
    send_call_reject_received_event(ctx, user, call_id, "enc");
    return PJ_SUCCESS;
}

// ---- ending ----

pj_status_t ko_call_end(int32_t ended_by_me)
{
    if (const pj_status_t status = ko_call_enter_api())
        return status;
    PJ_LOG(3, SENDER, "ko_call_end begin");
    const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
    const ko_stream_mutex_guard stream_lock;
    ko_call_ctx* ctx = ko_call_engine().ctx;
    // A second end of the same call stops here, before it can overwrite the outcome or send
    // another terminate message.
    if (!is_call_ongoing(ctx))
        return KO_ECALL_NOT_ACTIVE;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        ctx->outcome.ended_by_me = ended_by_me;
    }
    // The peers find out in any case: a call ends also when they can't be told.
    if (ended_by_me != 0)
        make_and_send_terminate_for_end_reason(ctx);
    {
        // Comes after the terminate message, which is thus made with the end reason as it stood
        // before. An active call without a reason gets Self; one that still rings, or already has
        // a reason, keeps what it has.
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        if (ctx->state == kCallStateCallActive && ctx->outcome.end_reason == kCallEndReasonNone)
            ctx->outcome.end_reason = kCallEndReasonSelf;
    }
    const pj_status_t status = end_current_call(ctx);
    PJ_LOG(3, SENDER, "ko_call_end end");
    return status;
}

// ---- stanzas ----

pj_status_t ko_call_handle_incoming_xmpp_offer(const ko_xmpp_msg_args* args, const ko_xmpp_offer_extra* extra)
{
    if (!args || !extra)
        return pj_invalid_arg();
    // Capturing the bare pointers is enough, since handle_stanza runs the handler before it
    // returns.
    return handle_stanza("offer", [=](ko_call_ctx* ctx) { return handle_incoming_xmpp_offer(ctx, args, extra); });
}

pj_status_t ko_call_handle_incoming_xmpp_msg(const ko_xmpp_msg_args* args)
{
    if (!args)
        return pj_invalid_arg();
    return handle_stanza("msg", [=](ko_call_ctx* ctx) { return handle_incoming_xmpp_msg(ctx, args); });
}

pj_status_t ko_call_handle_incoming_xmpp_receipt(const ko_xmpp_msg_args* args)
{
    return handle_stanza("receipt", [=](ko_call_ctx* ctx) { return handle_incoming_xmpp_receipt(ctx, args); });
}

pj_status_t ko_call_handle_incoming_xmpp_ack(const ko_xmpp_ack_args* args)
{
    return handle_stanza("ack", [=](ko_call_ctx* ctx) { return handle_incoming_xmpp_ack(ctx, args); });
}

// Reads an offer without making a call of it: the call context isn't used and no mutex is taken
// here. What is allocated comes from the caller's pool.
pj_status_t ko_call_parse_xmpp_offer(pj_pool_t* pool, const ko_xmpp_msg_args* args, ko_offer_summary* out)
{
    if (!pool || !args || !out)
        return pj_invalid_arg();
    if (const pj_status_t status = ko_call_start_and_enter_api())
        return status;
    *out = {};
    auto* offer = pj_pool_new<offer_message>(pool);
    if (!offer) {
        PJ_LOG(1, SENDER, "ko_call_parse_xmpp_offer failed to allocate offer");
        return PJ_ENOMEM;
    }
    pj_status_t status = convert_xmpp_offer_to_msg(pool, args, false, offer);
    if (status == PJ_SUCCESS)
        status = summarise_offer(pool, *offer, out);
    else
        PJ_LOG(1, SENDER, "ko_call_parse_xmpp_offer failed to parse offer %d", status);
    // Done after success and failure alike. The memory belongs to the caller's pool and can't be
    // given back singly, so the decoded offer would otherwise stay readable there until the pool
    // goes.
    pj_wipe(offer, sizeof *offer);
    return status;
}
