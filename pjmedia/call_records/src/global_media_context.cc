/// What the media of all participants share.

#include <pjmedia/media_context.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include <ko/participant_snapshot.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/audiodev.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/probing_history.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_stream.h>

namespace {

// Keeps one record for the whole process: the networks of both sides, the media endpoint and how
// fast recent calls went. When a call or its video ends, its streams are measured and the figures
// stamped with the current counts of network changes, so that a reader can tell whether they still
// apply. Results of probing are merged with earlier ones instead, as long as peer, network and age
// allow it. The network fields are atomic; the history is plain data and relies on the stream
// mutex.
constexpr char SENDER[] = "ko_global_media_context";

ko_global_media_context global_context;

// Looks at slot 0 only, the one that measure_media() reads. A missing participant counts as having
// no media.
bool has_sound_and_pictures(const participant_media* media)
{
    return media && media->audio_stream && media->vid_stream_slot[0].vid_stream;
}

// A rate whose statistics can't be had keeps its value, which is 0 because measure_call() clears
// the record first.
void measure_media(const participant_media& self, const participant_media& peer, ko_media_segment_info* out)
{
    const pjmedia_vid_stream* peer_video = peer.vid_stream_slot[0].vid_stream;
    out->rx_bitrate = pjmedia_vid_stream_get_cur_rx_bitrate(peer_video);
    out->audio_rx_bitrate = get_cur_rx_bitrate(self.audio_stream);

    pjmedia_rtcp_stat stat;
    if (pjmedia_vid_stream_get_rtcp_stat(peer_video, &stat) == PJ_SUCCESS) {
        out->rx_bitrate_ema = static_cast<uint32_t>(stat.rx.bitrate_filter.value);
        out->peer_rx_bitrate = stat.peer.rx_bitrate;
        out->peer_rx_bitrate_ema = static_cast<uint32_t>(stat.peer.rx_bitrate_filter.value);
    }
    if (pjmedia_stream_get_rtcp_stat(peer.audio_stream, &stat) == PJ_SUCCESS)
        out->peer_audio_rx_bitrate = stat.peer.rx_bitrate;
}

/// False for calls that tell nothing: those of groups, and those without pictures.
bool measure_call(ko_system_context* context, const pj_timestamp& now, ko_media_segment_info* out)
{
    ko_call_info_view call;
    if (ko_system_context_get_call_info(context, &call) != PJ_SUCCESS)
        return false;
    // Asking about an inactive call is the caller's mistake and is reported as such; group calls
    // and calls without pictures are ordinary and are just refused.
    if (!call.is_active) {
        pj_invalid_arg();
        return false;
    }
    ko_group_call* participants = ko_system_context_get_group_call(context);
    if (call.is_group_call || !participants)
        return false;
    const participant_media* self = group_call_self_media(participants);
    const participant_media* peer = group_call_first_peer_media(participants);
    // The last test before `out` is overwritten. Callers pass the global record itself, so a
    // refused call leaves the figures of the earlier one whole.
    if (!has_sound_and_pictures(self) || !has_sound_and_pictures(peer))
        return false;

    *out = {.time = now,
            .network_changes = global_context.network_changes,
            .peer_network_changes = global_context.peer_network_changes};
    // Has to follow the assignment, which empties the name and sets the rates to 0.
    pj_strncpy_status(out->peer_jid_text, sizeof out->peer_jid_text, call.peer_jid_text);
    measure_media(*self, *peer, out);
    return true;
}

}  // namespace

const ko_global_media_context& ko_global_media_context_get()
{
    return global_context;
}

void ko_global_media_context_reset()
{
    // Built anew in place, because atomic members rule out assignment. The pool factory is
    // forgotten too and must be set again before an endpoint can be created.
    new (&global_context) ko_global_media_context{};
}

// ---- the endpoint ----

pjmedia_endpt* ko_global_media_context_get_endpt()
{
    return global_context.endpoint;
}

void ko_global_media_context_set_pool_factory(pj_pool_factory* factory)
{
    global_context.pool_factory = factory;
}

pj_status_t ko_global_media_context_create_endpt(uint32_t worker_count)
{
    if (!global_context.pool_factory)
        return pj_invalid_arg();
    const pj_status_t status =
        pjmedia_endpt_create(global_context.pool_factory, nullptr, worker_count, &global_context.endpoint);
    // Failing sound doesn't fail the call: the status returned is that of the endpoint alone.
    if (status == PJ_SUCCESS && pjmedia_aud_subsys_init(global_context.pool_factory) != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "There is no audio device");  // one may come
    return status;
}

void ko_global_media_context_destroy_endpt()
{
    if (!global_context.endpoint)
        return;
    // Undoes the creation in reverse order, sound before endpoint.
    pjmedia_aud_subsys_shutdown();
    // The global pointer is cleared before the endpoint is destroyed, so nobody can fetch it
    // meanwhile and a second call does nothing.
    pjmedia_endpt_destroy(std::exchange(global_context.endpoint, nullptr));
}

// ---- the networks ----

void ko_global_media_context_set_network_medium(ko_network_medium medium)
{
    global_context.network_medium = medium;
}

void ko_global_media_context_set_mtu(int32_t mtu)
{
    global_context.mtu = mtu;
}

void ko_global_media_context_inc_network_changes()
{
    // The number matters only by comparison: figures stamped with another one belong to an earlier
    // network.
    global_context.network_changes++;
}

void ko_global_media_context_set_peer_network_medium(ko_network_medium medium)
{
    global_context.peer_network_medium = medium;
}

void ko_global_media_context_inc_peer_network_changes()
{
    global_context.peer_network_changes++;
}

uint32_t ko_global_media_context_peer_network_changes_since_call_start()
{
    // With 5 changes now and 3 stored, this gives 2. Until a call has been remembered the stored
    // count is 0, so all changes are counted.
    return global_context.peer_network_changes - global_context.last_active_call.peer_network_changes;
}

// ---- how fast calls went ----

void ko_global_media_context_update_last_active_call_info(ko_system_context* context, const pj_timestamp& now)
{
    ko_media_segment_info& last = global_context.last_active_call;
    if (!measure_call(context, now, &last))
        return;
    PJ_LOG(4, SENDER,
           "Last active call info updated: rx total bitrate %d, peer rx total bitrate %d, last net medium idx %d, last "
           "peer net medium idx %d",
           last.rx_bitrate + last.audio_rx_bitrate, last.peer_rx_bitrate + last.peer_audio_rx_bitrate,
           last.network_changes, last.peer_network_changes);
}

// Must run while the video streams still exist, as measure_call() refuses a call without them.
void ko_global_media_context_update_last_active_video_segment(ko_system_context* context, const pj_timestamp& now)
{
    ko_media_segment_info& last = global_context.last_video_segment;
    if (!measure_call(context, now, &last))
        return;
    PJ_LOG(4, SENDER,
           "Last active video segment updated: rx last bitrate %d, peer rx last bitrate %d, rx ema bitrate %d, peer rx "
           "ema bitrate %d, last net medium idx %d, last peer net medium idx %d",
           last.rx_bitrate, last.peer_rx_bitrate, last.rx_bitrate_ema, last.peer_rx_bitrate_ema, last.network_changes,
           last.peer_network_changes);
}

uint64_t max_history_age_ms(const ko_init_bwe_params& params)
{
    // Any medium other than Wi-Fi, also none at all, goes by the cellular limit.
    const int32_t seconds = global_context.network_medium == kNetworkMediumWifi
                                ? params.his_recent_call_threshold_sec_wifi
                                : params.his_recent_call_threshold_sec_cell;
    // A negative limit becomes 0, with which remember_probing() keeps nothing. The product is 64
    // bits wide: 5,000,000 seconds would already overflow 32 bits as milliseconds.
    return uint64_t{1000} * static_cast<uint32_t>(std::max(seconds, 0));
}

// Takes `found` whole, then puts earlier rates back where it has none. Earlier rates of 500000,
// 300000 and 0 with found ones of 0, 400000 and 0 leave 500000, 400000 and 0.
void remember_probing(ko_probing_info* last, const ko_probing_info& found, uint64_t max_age_ms)
{
    // Clearing the record first means that the merge below has only zeros to put back. An age of
    // exactly the limit is already too old.
    if (last->network_changes != found.network_changes || std::strcmp(last->peer_jid_text, found.peer_jid_text) != 0 ||
        pj_elapsed_msec64(&last->time, &found.time) >= max_age_ms)
        *last = {};
    // Name, time and network count come from `found`, also when rates are carried over.
    const ko_probing_info earlier = std::exchange(*last, found);
    for (const auto bitrate :
         {&ko_probing_info::rott_tx_bitrate, &ko_probing_info::e2e_peer_rx_bitrate, &ko_probing_info::e2e_rx_bitrate})
        if (found.*bitrate <= 0)
            last->*bitrate = earlier.*bitrate;
}

void ko_global_media_context_update_last_probing_info(ko_system_context* context, const pj_timestamp& now)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    pj_initial_bwe_result result;
    ko_call_info_view call;
    // The order matters: the transport is asked for its estimate only once it is known to exist.
    // Without a result the earlier record stays as it is.
    if (!media || !media->transport ||
        !pj_initial_bwe_get_result(ko_transport_get_initial_bwe(media->transport), &result) ||
        ko_system_context_get_call_info(context, &call) != PJ_SUCCESS)
        return;

    ko_probing_info found = {.time = now,
                             .rott_tx_bitrate = result.rott_tx_bitrate,
                             .e2e_peer_rx_bitrate = result.e2e_peer_rx_bitrate,
                             .e2e_rx_bitrate = result.e2e_rx_bitrate,
                             .network_changes = global_context.network_changes};
    pj_strncpy_status(found.peer_jid_text, sizeof found.peer_jid_text, call.peer_jid_text);
    ko_probing_info& last = global_context.last_probing;
    // The age limit follows the medium in use now, not the one that the earlier call had. The log
    // below shows the merged rates, which may partly stem from earlier calls.
    remember_probing(&last, found, max_history_age_ms(params_of(context).init_bwe));
    PJ_LOG(4, SENDER,
           "Last probing info updated: rott_tx_bitrate %d, e2e_peer_rx_bitrate %d, e2e_rx_bitrate %d, last net medium "
           "idx %d",
           last.rott_tx_bitrate, last.e2e_peer_rx_bitrate, last.e2e_rx_bitrate, last.network_changes);
}
