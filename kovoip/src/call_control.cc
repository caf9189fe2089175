/// What the user does with a call.

#include <ko/call_api.h>
#include <pj/log.h>

#include "api_task.h"
#include "binding_state.h"
#include "from_js.h"
#include "trace.h"

// ---- calls ----

namespace {

/// One more than the engine takes, so that it refuses longer lists.
constexpr uint32_t MOST_PARTICIPANTS = KO_MAX_SHOWN_PARTICIPANTS;

// The request and the array that its `participants` points to share one pool block, so they live
// equally long.
struct start_request {
    ko_call_start_request request;
    const ko_call_participant_jid* participants[MOST_PARTICIPANTS] = {};
};

// Arguments: two lists that are read in pairs, the call's id, the video flag, the token for all
// participants, and the callback at index 5. Script's values can be read only on the JavaScript
// thread, so everything is converted here and the task gets plain data.
void start_call_with_privacy_tokens(const js_call_info& info)
{
    const function_trace_scope trace("start_call_with_privacy_tokens");
    trace_output() << "Starting call with privacy tokens in outgoing offer\n";
    const auto pool = stanza_pool::create("start_call_with_privacy_tokens");
    start_request* start = pool ? pj_pool_new<start_request>(pool->get()) : nullptr;
    if (!start)
        return;
    const std::string call_id = convert_to_std_string(info[2]);
    // The id needs room for its terminator, and a zero byte inside would end it early for the
    // engine, which reads it as a C string.
    if (call_id.size() >= KO_CALL_ID_SIZE || call_id.find('\0') != call_id.npos) {
        return refuse_api_task(info, "startCall");  // cut short, it would name another call
    }

    ko_call_start_request& request = start->request;
    // std::string::copy writes no terminator; the end of the id relies on the request's buffer
    // starting out as zeros.
    call_id.copy(request.call_id, call_id.size());
    request.has_video = to_flag(info[3]);
    request.participants = start->participants;
    // The limit also keeps the loop below inside the `participants` array.
    request.participant_count = std::min(array_length(info[0]), MOST_PARTICIPANTS);
    const ko_privacy_token token = privacy_token_from_js(info[4]);
    for (uint32_t i = 0; i < request.participant_count; i++)
        start->participants[i] =
            participant_jid_from_js(pool->get(), read_entry(info[0], i), read_entry(info[1], i), token);
    // The task holds its own share of `pool`. Without it the request would be freed when this
    // function returns, before the task thread reads it.
    run_api_task(info, 5, [pool, start] {
        const pj_status_t status = ko_call_start(&start->request);
        if (status != PJ_SUCCESS)
            PJ_LOG(1, "kovoip", "startCall: no call begins, status %d", status);
        return status;
    });
}

/// Ends the call of that id, or the one that there is. Another one's end changes nothing.
pj_status_t end_call(const std::string& call_id, bool by_user)
{
    if (!call_id.empty()) {
        char current[KO_CALL_ID_SIZE] = {};
        // Also success when no current id can be had: a late request to end "A" is no error,
        // whether there is no call left or "B" has begun.
        if (ko_call_get_call_id(current, sizeof current) != PJ_SUCCESS || call_id != current)
            return PJ_SUCCESS;
    }
    return ko_call_end(by_user);
}

}  // namespace

void js_api::start_call(const js_call_info& info)
{
    // The callback is not counted: five arguments and a callback make a length of 6 and a count of
    // 5. Every other count is refused.
    if (argument_count(info) == 5)
        return start_call_with_privacy_tokens(info);
    trace_output() << "start_call(): Invalid numver of args: " << info.Length() << ". Not processing\n";
    refuse_api_task(info, "startCall");
}

void js_api::accept_call(const js_call_info& info)
{
    const function_trace_scope trace("acceptCall");
    // With one value and a callback the count is 1, so the call is refused and the callback gets
    // PJ_EINVAL.
    if (argument_count(info) < 2)
        return refuse_api_task(info, "acceptCall");
    // The first argument has to be there for the positions to fit, but its value is not read.
    const bool camera_on = to_flag(info[1]);
    // Captures by value, as the task runs on another thread after this function has returned. The
    // engine gets the flag and its opposite, so exactly one of the two is set.
    run_api_task(info, 2, [=] { return ko_call_accept_asymmetric_2(camera_on, !camera_on); });
}

void js_api::reject_call(const js_call_info& info)
{
    const function_trace_scope trace("rejectCall");
    // There are no arguments to check, so the callback is looked for at index 0.
    run_api_task(info, 0, [] { return ko_call_reject(""); });
}

void js_api::reject_call_without_call_ctx(const js_call_info& info)
{
    const function_trace_scope trace("reject_call_without_call_ctx");
    if (argument_count(info) < 7)
        return refuse_api_task(info, "rejectCallWithoutCallCtx");
    const std::string call_id = convert_to_std_string(info[0]);
    const bool is_group = to_flag(info[1]);
    const std::string peer_device = convert_to_std_string(info[2]);
    const std::string creator = convert_to_std_string(info[3]);
    const std::string reason = convert_to_std_string(info[4]);
    const ko_offer_retry retry = {uint32_from_number(info[5]), uint32_from_number(info[6])};
    // The strings are copied into the task, and c_str() is called only when it runs; pointers
    // taken here would dangle by then.
    run_api_task(info, 7, [=] {
        return ko_call_reject_without_call_ctx_from_raw_jids(call_id.c_str(), is_group, peer_device.c_str(),
                                                             creator.c_str(), reason.c_str(), retry);
    });
}

void js_api::end(const js_call_info& info)
{
    const function_trace_scope trace("end");
    if (argument_count(info) < 1)
        return refuse_api_task(info, "end");
    const bool by_user = to_flag(info[0]);
    // The id may be left out, which moves the callback: end(true, callback) has it at index 1,
    // end(true, "A", callback) at index 2.
    const bool has_callback_only = info[1]->IsFunction();
    // A missing, null or undefined id becomes the empty string, with which end_call ends whatever
    // call there is.
    const bool names_call = !has_callback_only && !info[1]->IsNullOrUndefined();
    const std::string call_id = names_call ? convert_to_std_string(info[1]) : std::string();
    run_api_task(info, has_callback_only ? 1 : 2, [=] {
        const pj_status_t status = end_call(call_id, by_user);
        // Comes after end_call and whatever its status was, also when the id named another call.
        // Script still gets the status of the end.
        binding_state().log_file.restart();
        return status;
    });
}

// ---- participants ----

void js_api::invite_to_group_call_md(const js_call_info& info)
{
    const function_trace_scope trace("invite_to_group_call_md");
    if (argument_count(info) < 2)
        return refuse_api_task(info, "inviteToGroupCallMD");
    const auto pool = stanza_pool::create("signaling_xmpp_web_init");
    if (!pool)
        return;
    const ko_call_participant_jid* participant = participant_jid_from_js(pool->get(), info[0], info[1], {});
    // Checked before anything is queued, so that the engine never gets a null participant from
    // here.
    if (!participant)
        return refuse_api_task(info, "inviteToGroupCallMD");
    // `participant` points into the pool, which the task therefore has to hold too.
    run_api_task(info, 2, [pool, participant] { return ko_call_invite_to_group_call(participant); });
}

void js_api::resend_offer_on_decryption_failure_md(const js_call_info& info)
{
    const function_trace_scope trace("resend_offer_on_decryption_failure_md");
    if (argument_count(info) < 2)
        return refuse_api_task(info, "resendOfferOnDecryptionFailureMD");
    const auto pool = stanza_pool::create("signaling_xmpp_web_init");
    if (!pool)
        return;
    // The JID is made in the pool and stays a bare pointer, so the task below captures the pool
    // with it.
    const ko_jid* device = ko_jid_as_device(convert_kyp_jid_toc_with_pool(info[0], pool->get()));
    if (!device)
        return refuse_api_task(info, "resendOfferOnDecryptionFailureMD");
    const std::string call_id = convert_to_std_string(info[1]);
    run_api_task(info, 2, [pool, device, call_id] {
        return ko_call_resend_offer_on_decryption_failure(device, call_id.c_str());
    });
}

// Unlike its neighbours it takes a single object with named properties, so the callback follows at
// index 1.
void js_api::resend_enc_rekey_retry(const js_call_info& info)
{
    const function_trace_scope trace("resend_enc_rekey_retry");
    // Functions are objects too in JavaScript: without the second test a callback that stands
    // alone would be taken for the request.
    if (!info[0]->IsObject() || info[0]->IsFunction())
        return refuse_api_task(info, "resendEncRekeyRetry");
    const std::string device = convert_to_std_string(read_property(info[0], "peerDeviceRawJid"));
    // Keeps the lowest eight bits: 255 stays, 256 becomes 0 and 257 becomes 1.
    const uint32_t retry_count = uint32_from_number(read_property(info[0], "retryCount")) & 0xFF;
    run_api_task(info, 1, [=] { return ko_call_send_rekey_request_from_raw_jid(device.c_str(), retry_count); });
}

// ---- sound, network, screen ----

void js_api::mute(const js_call_info& info)
{
    const function_trace_scope trace("mute");
    // Only a call without any argument has a count of 0. It has no callback either, so the line in
    // the log is all that tells of it.
    if (argument_count(info) < 1)
        return refuse_api_task(info, "mute");
    const bool is_muted = to_flag(info[0]);
    run_api_task(info, 1, [=] { return ko_call_mute(is_muted); });
}

void js_api::update_network_medium(const js_call_info& info)
{
    const function_trace_scope trace("update_network_medium");
    if (argument_count(info) < 2)
        return refuse_api_task(info, "updateNetworkMedium");
    // Both values are converted before the task is queued, since `info` is valid only during this
    // call.
    const auto medium = static_cast<ko_network_medium>(to_int32(info[0]));
    const int32_t mtu = to_int32(info[1]);
    run_api_task(info, 2, [=] { return ko_call_update_network_medium_2(medium, mtu, false); });
}

void js_api::set_screen_size(const js_call_info& info)
{
    const function_trace_scope trace("set_screen_size");
    if (argument_count(info) < 2)
        return refuse_api_task(info, "setScreenSize");
    const uint32_t width = to_uint32(info[0]);
    const uint32_t height = to_uint32(info[1]);
    run_api_task(info, 2, [=] { return ko_call_set_screen_size(width, height); });
}

// ---- video ----

void js_api::video_turn_camera_on(const js_call_info& info)
{
    const function_trace_scope trace("video_turn_camera_on");
    // The engine's function takes no arguments and returns a status, so it serves as the task
    // itself.
    run_api_task(info, 0, ko_call_video_turn_camera_on);
}

void js_api::video_turn_camera_off(const js_call_info& info)
{
    const function_trace_scope trace("video_turn_camera_off");
    run_api_task(info, 0, ko_call_video_turn_camera_off);
}

void js_api::video_stream_pause(const js_call_info& info)
{
    const function_trace_scope trace("video_stream_pause");
    // Pause and resume have to name the same part of the video, or one would not undo the other.
    run_api_task(info, 0, [] { return ko_call_video_stream_pause(KO_VIDEO_PART_SENDING, true); });
}

void js_api::video_stream_resume(const js_call_info& info)
{
    const function_trace_scope trace("video_stream_resume");
    run_api_task(info, 0, [] { return ko_call_video_stream_resume(KO_VIDEO_PART_SENDING, true); });
}

void js_api::video_request_upgrade(const js_call_info& info)
{
    const function_trace_scope trace("video_request_upgrade");
    run_api_task(info, 0, ko_call_video_request_upgrade);
}

void js_api::video_accept_upgrade(const js_call_info& info)
{
    const function_trace_scope trace("video_accept_upgrade");
    if (argument_count(info) < 2)
        return refuse_api_task(info, "videoAcceptUpgrade");
    // As in accept_call, the flag is the second argument, and the first is counted but not read.
    const bool camera_on = to_flag(info[1]);
    run_api_task(info, 2, [=] { return ko_call_video_upgrade_asymmetric(camera_on); });
}

void js_api::video_reject_upgrade(const js_call_info& info)
{
    const function_trace_scope trace("video_reject_upgrade");
    if (argument_count(info) < 1)
        return refuse_api_task(info, "videoRejectUpgrade");
    const int32_t reason = to_int32(info[0]);
    // The engine's status, not the reason, is what the callback at index 1 receives.
    run_api_task(info, 1, [=] { return ko_call_video_reject_upgrade(reason); });
}

void js_api::video_cancel_upgrade(const js_call_info& info)
{
    const function_trace_scope trace("video_cancel_upgrade");
    if (argument_count(info) < 1)
        return refuse_api_task(info, "videoCancelUpgrade");
    const int32_t reason = to_int32(info[0]);
    run_api_task(info, 1, [=] { return ko_call_video_cancel_upgrade(reason); });
}
