/// The bitrate that video begins with: what earlier calls tell about it.

#include <cstring>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/fast_ramp.h>
#include <pjmedia/media_context.h>
#include <pjmedia/participant_bwe.h>
#include <pjmedia/probing_history.h>
#include <pjmedia/transport_p2p.h>

namespace {

// Chooses the bitrate at which video starts, from the peer's platform, configured values and
// records of earlier media kept in the global media context. A record is used only if it passes a
// common test of age, network and, if configured, peer. ko_get_fast_ramp_initial_bitrate makes the
// choice for a stream and may then stop the fast ramp; get_init_video_bitrate is its last resort
// and passes the usable records on to pj_initial_bwe, which picks the number.
constexpr char SENDER[] = "ko_initial_bwe.c";

/// It was in the same network, not long ago, and with the same peer if that matters. For both kinds of record.
template <class Record>
bool is_like_now(const Record& record, const ko_init_bwe_params& params, const char* peer_jid_text)
{
    const pj_timestamp now = pj_now();
    // A time of 0 marks a record that was never filled. The networks are compared by the count of
    // changes, so any change since the record rules it out, even one back to the same network. The
    // peer's text is compared only up to the size of the field less one.
    return record.time.u64 != 0 && record.network_changes == ko_global_media_context_get().network_changes &&
           pj_elapsed_msec64(&record.time, &now) < max_history_age_ms(params) &&
           (!params.his_match_peer_jid ||
            std::strncmp(record.peer_jid_text, peer_jid_text, sizeof record.peer_jid_text - 1) == 0);
}

/// The last call, or the last period of this one with video. None when the peer has changed its network since.
const ko_media_segment_info* find_last_video(const ko_voip_params& params, const ko_call_info_view& call)
{
    const ko_global_media_context& known = ko_global_media_context_get();
    // The record of this call's video is taken only if there was such a period and its reuse is
    // enabled. On the other path the peer's network changes are not compared.
    if (!call.had_video_segment || !params.media.enable_reuse_bwe_last_video_segment) {
        PJ_LOG(4, SENDER, "Use last_active_call_info");
        return &known.last_active_call;
    }
    const bool is_peer_network_same = known.last_video_segment.peer_network_changes == known.peer_network_changes;
    PJ_LOG(4, SENDER, "Use last_active_video_segment_info, peer_network_unchanged = %d", is_peer_network_same);
    return is_peer_network_same ? &known.last_video_segment : nullptr;
}

ko_earlier_bitrates find_earlier_bitrates(const ko_voip_params& params, const ko_call_info_view& call)
{
    const ko_init_bwe_params& init_bwe = params.media.init_bwe;
    ko_earlier_bitrates earlier;
    const ko_media_segment_info* last = find_last_video(params, call);
    // The two records are judged separately: a missing or outdated last call leaves its part at
    // the defaults, and the probing result can still be used.
    if (last && is_like_now(*last, init_bwe, call.peer_jid_text))
        earlier.last_call = {static_cast<int32_t>(last->peer_rx_bitrate_ema),
                             static_cast<int32_t>(last->rx_bitrate_ema)};
    const ko_probing_info& probing = ko_global_media_context_get().last_probing;
    if (is_like_now(probing, init_bwe, call.peer_jid_text))
        earlier.last_probing = {probing.rott_tx_bitrate, probing.e2e_peer_rx_bitrate, probing.e2e_rx_bitrate};
    return earlier;
}

/// The peer's device shows big pictures, and mostly has a good network.
bool is_high_end(int32_t platform)
{
    // Both ends count: 6, 7 and 8 pass, 5 and 9 don't.
    return platform >= 6 && platform <= 8;
}

uint32_t choose_main_bitrate(ko_system_context* context, const call_media_state& media,
                             const ko_init_bwe_params& params)
{
    const ko_call_info_view call = call_info_of(context);
    // This comes first, so for such a peer neither the one-side estimate nor any earlier record
    // has a say.
    if (is_high_end(call.peer_platform))
        return params.init_high_end_bitrate;
    ko_one_side_bwe* one_side = media.transport ? ko_transport_get_one_side_bwe(media.transport) : nullptr;
    if (params.enable_one_side_mode && one_side)
        return ko_one_side_get_init_video_bitrate(one_side);
    return static_cast<uint32_t>(get_init_video_bitrate(context));
}

void stop_fast_ramp_below_threshold(ko_fast_ramp_controller* controller, const ko_fast_ramp_params& params,
                                    uint32_t bitrate)
{
    const uint32_t threshold = params.fr_min_init_bitrate_bps;
    // A bitrate equal to the threshold keeps the ramp: with a threshold of 300000, 299999 stops it
    // and 300000 doesn't. A threshold of 0 never stops it. Each direction then has its own switch.
    if (!params.enable_fast_ramp_feature || !controller || bitrate >= threshold)
        return;
    if (params.fr_use_init_bitrate_for_out_ramp) {
        PJ_LOG(3, SENDER, "fast ramp: stop outbound due to initial bitrate %d < threshold %u", bitrate, threshold);
        fast_ramp_controller_stop(controller, FAST_RAMP_OUTGOING);
    }
    if (params.fr_use_init_bitrate_for_in_ramp) {
        PJ_LOG(3, SENDER, "fast ramp: stop inbound due to initial bitrate %d < threshold %u", bitrate, threshold);
        fast_ramp_controller_stop(controller, FAST_RAMP_INCOMING);
    }
}

}  // namespace

int32_t get_init_video_bitrate(ko_system_context* context)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    const ko_voip_params* params = ko_system_context_get_voip_params(context);
    const ko_call_info_view call = call_info_of(context);
    if (!media || !params)
        return 0;
    // Without a transport the chooser is called with a null pointer, along with the parameters and
    // the earlier bitrates.
    pj_initial_bwe* bwe = media->transport ? ko_transport_get_initial_bwe(media->transport) : nullptr;
    return pj_initial_bwe_choose_bitrate(bwe, params->media.vid_rc, find_earlier_bitrates(*params, call));
}

// More than a query: for the main stream it can stop the fast ramp in either direction. It returns
// 0 when the call media or the parameters are missing.
uint32_t ko_get_fast_ramp_initial_bitrate(ko_system_context* context, int32_t stream_index)
{
    const call_media_state* media = ko_system_context_get_call_media(context);
    const ko_voip_params* params = ko_system_context_get_voip_params(context);
    if (!media || !params)
        return 0;
    const ko_init_bwe_params& init_bwe = params->media.init_bwe;
    // The second stream has a fixed rate and leaves the ramp alone. Any index other than 1 takes
    // the main path.
    if (stream_index == 1)
        return init_bwe.init_secondary_video_stream_bitrate;
    const uint32_t bitrate = choose_main_bitrate(context, *media, init_bwe);
    stop_fast_ramp_below_threshold(media->fast_ramp, params->media.vid_rc.strm_param.fr, bitrate);
    return bitrate;
}
