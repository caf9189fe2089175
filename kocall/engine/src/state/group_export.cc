/// The participants as others are told of them: as group information, and for the application.

#include <algorithm>
#include <vector>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/status.h>

#include "records/participant_devices.h"
#include "state/call_terms.h"
#include "state/group_info.h"

namespace {

// Turns the participants of a call into two kinds of lists. call_get_group_info() fills group
// information with devices and, on request, their codecs; ko_call_get_group_info() copies the
// participants' own information for the application, sorted and cut to the places there are. Both
// take the stream mutex themselves, which is recursive, so callers may hold it already. Neither
// changes the call.
constexpr char SENDER[] = "ko_call";

// ---- as group information ----

/// It takes part through one device that is known.
bool has_own_device(const ko_call_participant& participant)
{
    return participant.info.is_self || participant_is_connected(&participant);
}

bool needs_lists_of_devices(const ko_call_participant& participant)
{
    // Two reasons ask for lists: somebody takes part through a device that isn't the primary one,
    // or somebody in the call has several devices.
    return (has_own_device(participant) && !ko_jid_device_is_primary(participant.device.jid)) ||
           (participant_is_in_call(&participant) && participant.device_count > 1);
}

void log_device(const group_device_info& device)
{
    // The name is a string_view without a zero at its end, so the format needs its length, as an
    // int.
    const std::string_view name = ko_jid_get_redacted(device.jid);
    PJ_LOG(4, SENDER, "call_get_group_info: device %.*s's voip_capability: version %d, bit_mask_length %d, vid_dec:%s",
           static_cast<int>(name.size()), name.data(), device.capability.version, device.capability.length,
           device.vid_dec);
}

void fill_entry(const ko_call_participant& participant, const group_info_request& request, group_participant_info* out)
{
    out->jid = participant.user_jid;
    out->state = participant.info.state;
    out->privacy_token = participant.privacy_token;

    // A peer who was called on several devices and hasn't connected is listed with all of them, by
    // JID alone. Codecs are told only of a device that is known to take part.
    if (!has_own_device(participant) && participant.device_count > 0) {
        out->device_count = participant.device_count;
        for (size_t i = 0; i < participant.device_count; i++)
            out->devices[i].jid = participant.devices[i].jid;
        return;
    }
    out->device_count = 1;
    out->devices[0].jid = participant.device.jid;
    if (!has_own_device(participant)) {
        PJ_LOG(2, SENDER, "call_get_group_info no multi_device_info, use active_device_info instead!");
        return;
    }
    call_fill_group_device_codec_info(participant, request.with_capabilities, request.with_decoders, &out->devices[0]);
    log_device(out->devices[0]);
}

// ---- for the application ----

/// Those who are connected come first, in the order in which they came, then those whose devices ring.
int32_t rank_of(const ko_call_participant* participant)
{
    if (participant_is_connected(participant))
        return 0;
    return participant_is_ringing(participant) ? 1 : 2;
}

bool is_shown_before(const ko_call_participant* a, const ko_call_participant* b)
{
    if (rank_of(a) != rank_of(b))
        return rank_of(a) < rank_of(b);
    // Equal ranks other than 0 give false both ways, which leaves them in the order of the slots
    // under a stable sort. Connected at 200, ringing, connected at 100 comes out as 100, 200,
    // ringing.
    return rank_of(a) == 0 && a->connected_time.u64 < b->connected_time.u64;
}

}  // namespace

// The entries are appended and participant_count goes on from the value it has, so the caller
// hands over an empty record.
void call_get_group_info(ko_call_ctx* ctx, const group_info_request& request, call_group_info* group)
{
    const ko_stream_mutex_guard lock;
    if (!ctx->group_call) {
        pj_invalid_arg();
        return;
    }
    group->transaction_id = ctx->group_call->transaction_id;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        // This is asked before the filters, so somebody who is left out of the list can still set
        // has_devices.
        group->has_devices = group->has_devices || needs_lists_of_devices(*participant);
        if (!(request.connected_only ? participant_is_connected(participant) : participant_is_in_call(participant)))
            continue;
        // The text is compared with that of the device, so the excluded user has to be given in
        // the same form.
        if (request.excluded_user && std::string_view(request.excluded_user) == participant->info.device_raw_jid)
            continue;
        fill_entry(*participant, request, &group->participants[group->participant_count++]);
    }
    PJ_LOG(4, SENDER, "ko_call_get_group_info: %u participants excluding %s", group->participant_count,
           request.excluded_user ? ko_jid_short_for_log(request.excluded_user) : "NONE");
}

void ko_call_get_group_info(ko_call_ctx* ctx, ko_call_info* info)
{
    const ko_stream_mutex_guard lock;
    if (!ctx->group_call || !info) {
        pj_invalid_arg();
        return;
    }
    std::vector<const ko_call_participant*> shown;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (participant_is_in_call(participant))
            shown.push_back(participant);
    }
    std::ranges::stable_sort(shown, is_shown_before);

    info->connected_limit = ctx->group_call->connected_limit;
    info->participant_count = 0;
    // When the places run out, the ones left over come from the end of the sorting, so a connected
    // participant goes before one who rings.
    for (const ko_call_participant* participant : shown) {
        if (info->participant_count < static_cast<int32_t>(KO_MAX_SHOWN_PARTICIPANTS))
            info->participants[info->participant_count++] = participant->info;
        else
            PJ_LOG(3, SENDER, "ko_call_get_group_info: can not add participant %s, no space left",
                   participant->log_text);
    }
}
