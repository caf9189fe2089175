/// Applies what changes on this side during a call.

#include "state/own_side.h"

#include <ko/call_events.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_network.h>
#include <pjmedia/call_streams.h>

#include "signaling/message_makers.h"
#include "state/call_terms.h"
#include "state/engine_state.h"
#include "state/group_call.h"

namespace {

// Records changes to this side's microphone, network and window in the call context, and passes
// the first two on to the media code. A mute goes to the own voice, then into the record, then to
// the peers, and last to the application as events. A network change is written under the
// call-info mutex and told to the transport under the stream mutex, one after the other and not
// nested. The small-window state is just counted and timed.
constexpr char SENDER[] = "ko_call";
constexpr int32_t DEFAULT_MTU = 1480;

}  // namespace

pj_status_t ko_call_mute_self(ko_call_ctx* ctx, bool muted, const ko_call_participant* requester)
{
    if (!is_call_ongoing(ctx)) {
        PJ_LOG(3, SENDER, "ko_call_mute_self should only be called after voip call is started");
        return KO_ECALL_NOT_ACTIVE;
    }
    ko_call_participant* self = call_get_self(ctx);
    if (!self) {
        PJ_LOG(3, SENDER, "ko_call_mute_self cannot be called with null self-participant");
        return KO_ECALL_NOT_ACTIVE;
    }
    // A request that changes nothing is still counted when a peer made it; PJ_EIGNORED tells the
    // caller that no message and no event went out.
    if (self->info.is_muted == muted) {
        if (requester) {
            PJ_LOG(3, SENDER, "ko_call_mute_self no mute state change %d", muted);
            ctx->mute.mute_req_already_muted_count++;
        }
        return PJ_EIGNORED;
    }
    // recently_unmuted_until is a deadline: until it passes, the change is refused and counted,
    // with the voice and the record not touched yet.
    if (pj_now().u64 < ctx->mute.recently_unmuted_until.u64) {
        PJ_LOG(3, SENDER, "ko_call_mute_self participant recently unmuted, cannot be muted");
        ctx->mute.reject_mute_req_count++;
        return KO_ECALL_MUTE_FAILED;
    }

    // Nobody may be taken for muted whose sound still goes out.
    if (const pj_status_t status = mute_own_voice(&ctx->context, muted))
        return status;
    self->info.is_muted = muted;
    if (const pj_status_t status = make_and_send_mute_v2_msg(ctx, muted))
        return status;

    // The application may end the call while it handles the first event, so the watch is asked
    // before the second one and again for the result.
    const ko_call_watch call(ctx);
    const ko_participant_flag_event event = {self->user_jid, muted};
    ko_call_send_event<KO_EVENT_MUTE_STATE_CHANGED>(ctx, &event);
    if (requester && !call.is_over())
        ko_call_send_event<KO_EVENT_MUTED_BY_PARTICIPANT>(ctx, requester->user_jid);
    return call.is_over() ? KO_ECALL_NOT_ACTIVE : PJ_SUCCESS;
}

pj_status_t set_network_medium(ko_call_ctx* ctx, ko_network_medium medium, int32_t mtu, bool is_change)
{
    if (!ko_call_engine().is_initialised)
        return KO_ECALL_NOT_INITIALIZED;
    // Values outside 1 to 1479 become 1480: 1400 stays, while 0 and 9000 both give 1480.
    if (mtu <= 0 || mtu >= DEFAULT_MTU)
        mtu = DEFAULT_MTU;
    {
        const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
        if (!is_call_ongoing(ctx)) {
            PJ_LOG(4, SENDER,
                   "set_network_medium: Abort. But reset network medium to KOM_ENUM_CALL_NETWORK_MEDIUM_NONE");
            ctx->network.medium = kNetworkMediumNone;
            return KO_ECALL_NOT_ACTIVE;
        }
        PJ_LOG(4, SENDER, "set_network_medium: setting network medium to %s, network_mtu %d",
               network_medium_name(medium), mtu);
        if (is_change)
            ctx->network.medium_changed = pj_now();
        ctx->network.medium = medium;
        ctx->media.mtu = mtu;
    }
    // The transport takes its own locks, which come before the one above.
    const ko_stream_mutex_guard stream_lock;
    // The call may have ended between the two locks. What was stored above stands, so this is
    // still a success.
    if (!is_call_ongoing(ctx))
        return PJ_SUCCESS;
    note_own_network(&ctx->context, medium);
    return PJ_SUCCESS;
}

void set_pip_mode(ko_call_ctx* ctx, bool is_on)
{
    PJ_LOG(3, SENDER, "ko_call_process_pip_mode_change: pip_mode: %d", is_on);
    const ko_mutex_guard lock(ko_call_engine().call_info_mutex);
    ko_call_pip_state& pip = ctx->pip;
    if (is_on) {
        PJ_LOG(3, SENDER, "ko_call_process_pip_mode_change: pip_mode: enter pip mode");
        pip.is_on = true;
        pip.since = pj_now();
        pip.count++;
    } else if (pip.is_on) {
        // Each visit adds to the total: 4000 ms and then 2500 ms make 6500. Leaving without having
        // entered changes nothing.
        const auto spent_ms = static_cast<int32_t>(ko_stopwatch_elapsed_ms(pip.since));
        PJ_LOG(3, SENDER, "ko_call_process_pip_mode_change: pip_mode: time spent in pip instance %d", spent_ms);
        pip.total_ms += spent_ms;
        pip.is_on = false;
    }
}
