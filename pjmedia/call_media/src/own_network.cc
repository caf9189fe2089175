/// Follows this side's network: another one, another address, or a better one.

#include <pjmedia/call_network.h>

#include <ko/params/media.h>
#include <ko/stopwatch.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/call_transports.h>
#include <pjmedia/media_context.h>
#include <pjmedia/media_pauses.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/traffic_shaper.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/vid_stream.h>
#include <pjmedia/vid_stream_info.h>

#include "video_stream_info.h"

namespace {

// Keeps a call's transport and streams in step with the network that this side uses. When the
// network goes, leave_network pauses the streams and the traffic shaper and resets the transport;
// enter_network starts it again and resumes them in the opposite order. Between such changes,
// check_own_network measures jitter, loss and silence and tells whether the present network is
// good enough, at most once per test interval while on an alternative one. The state shared by
// these steps is the call's media state, with the transport, the packet size and the time of the
// last test.
constexpr char SENDER[] = "ko_call";

struct network_condition {
    uint32_t jitter = 0;      ///< microseconds
    float loss = 0;           ///< share of lost packets
    uint32_t silence_ms = 0;  ///< since the last packet
};

network_condition measure_network(ko_system_context* context)
{
    const bool is_unified = params_of(context).media_control_stat.enable_migrated_unified_api;
    pjmedia_rtcp_stat stat;
    // Video is measured when this side has a video stream, and audio only when it has none. The
    // two are not combined here.
    if (const pjmedia_vid_stream* video = ko_system_context_get_self_video_stream(context))
        (is_unified ? ko_media_control_get_combined_vid_stat : pjmedia_vid_stream_get_rtcp_stat)(video, &stat);
    else if (const pjmedia_stream* audio = ko_system_context_get_self_audio_stream(context))
        (is_unified ? ko_media_control_get_combined_aud_stat : pjmedia_stream_get_rtcp_stat)(audio, &stat);
    // RTCP gives the lost share in 256ths, so 64 becomes 0.25. Before the first packet the silence
    // is 0, so a stream that hasn't received anything yet isn't taken for a network that went
    // quiet.
    return {
        .jitter = static_cast<uint32_t>(stat.rx.jitter.total.last),
        .loss = static_cast<float>(stat.rx.fraction_lost) / 256,
        .silence_ms = stat.rx.last_packet.u64 != 0 ? ko_stopwatch_elapsed_ms(stat.rx.last_packet) : 0,
    };
}

/// The own streams learn how large packets may be now, and over which address family they go.
void update_packet_size(ko_system_context* context)
{
    if (pjmedia_vid_stream* stream = ko_system_context_get_self_video_stream(context)) {
        pjmedia_vid_stream_info info;
        // The info is copied, changed and handed back, with a flag that names the part that is
        // meant. Video gets its size from compute_stream_mtu, whereas audio below takes the call's
        // value directly.
        pjmedia_vid_stream_copy_info(stream, &info);
        compute_stream_mtu(context, &info);
        pjmedia_vid_stream_update_info(stream, info, PJMEDIA_VID_STREAM_UPDATE_MTU);
    }

    pjmedia_stream* stream = ko_system_context_get_self_audio_stream(context);
    // Audio learns of the packet size only when the parameters make the encoder aware of it. Video
    // was already dealt with above, so returning here skips nothing of it.
    if (!stream || !params_of(context).encode.mtu_aware)
        return;
    pjmedia_stream_info info;
    pjmedia_stream_copy_info(stream, &info);
    info.mtu = static_cast<uint16_t>(media_of(context).mtu);
    info.address_family = media_of(context).relay_address_family;
    pjmedia_stream_update_info(stream, info, PJMEDIA_STREAM_UPDATE_MTU);
}

/// Another network was looked for not long ago.
bool is_test_recent(const call_media_state& media, const ko_transport_params& params)
{
    const pj_timestamp& last = media.last_network_test;
    // Before the first test the stopwatch isn't running, so the first test doesn't have to wait.
    // With an interval of 10000 ms, a test 9999 ms ago still counts as recent and one 10000 ms ago
    // doesn't.
    return ko_stopwatch_is_running(last) && ko_stopwatch_elapsed_ms(last) < params.test_alt_net_interval_in_msec;
}

}  // namespace

void note_network_of_device(ko_network_medium medium, int32_t mtu)
{
    ko_global_media_context_set_network_medium(medium);
    ko_global_media_context_inc_network_changes();
    ko_global_media_context_set_mtu(mtu);
}

void note_own_network(ko_system_context* context, ko_network_medium medium)
{
    const call_media_state& media = media_of(context);
    // Without a transport there is nobody to tell of the medium, but the streams still get their
    // packet size below.
    if (media.transport)
        ko_transport_set_network_medium(media.transport, medium, media.mtu);
    update_packet_size(context);
}

void leave_network(ko_system_context* context)
{
    const call_media_state& media = media_of(context);
    // Nobody sends while there is no way.
    ko_group_call* group = ko_system_context_get_group_call(context);
    // The streams stop before the transport is reset, so that they don't go on producing packets
    // for a transport that is being taken away.
    pause_streams_for_participant(group, PJMEDIA_DIR_BOTH);
    pause_video_stream_for_participant(group, PJMEDIA_DIR_BOTH);
    if (media.traffic_shaper)
        ko_traffic_shaper_pause(media.traffic_shaper);
    PJ_LOG(4, SENDER, "Stopping transport_p2p...");
    reset_call_transport(context);
}

pj_status_t enter_network(ko_system_context* context)
{
    // Media that began while the mutexes were given up need the transport, too.
    const bool has_media = media_of(context).is_transport_started;
    // If no media have started, the transport is left as it is and the rest still runs. If the
    // start fails, the function returns before anything is resumed, so the streams and the shaper
    // stay paused.
    if (const pj_status_t status = has_media ? start_call_transport(context) : PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "transport_p2p start failed: %d", status);
        return status;
    }
    PJ_LOG(4, SENDER, "Restart transport_p2p done.");
    // The shaper resumes before the streams do, so that it is at work again when their first
    // packets arrive.
    if (ko_traffic_shaper* shaper = media_of(context).traffic_shaper)
        ko_traffic_shaper_resume(shaper);
    ko_group_call* group = ko_system_context_get_group_call(context);
    resume_streams_for_participant(group, PJMEDIA_DIR_BOTH);
    resume_video_stream_for_participant(group, PJMEDIA_DIR_BOTH);
    // Comes after the transport start, so the streams are given the size and address family that
    // hold for the new network.
    update_packet_size(context);
    return PJ_SUCCESS;
}

bool has_host_moved(const call_media_state& media)
{
    return media.transport && ko_transport_has_host_moved(media.transport);
}

bool check_own_network(ko_system_context* context, bool is_forced)
{
    call_media_state& media = media_of(context);
    transport_p2p* transport = media.transport;
    if (!transport)
        return false;
    // Forcing only puts the state back to idle. The test interval below applies to a forced check
    // as well.
    if (is_forced)
        ko_transport_alt_network_set_state(transport, kAltNetworkIdle);
    const ko_transport_params& limits = params_of(context).tp;
    if (is_test_recent(media, limits))
        return false;
    if (ko_transport_is_on_alt_network(transport)) {
        PJ_LOG(3, SENDER, "on non-default network, attempting to switch to the alternative network if available");
        // The time is noted as the test starts, which makes is_test_recent turn away further
        // checks until the interval is over.
        media.last_network_test = pj_now();
        ko_transport_alt_network_start_test(transport, false);
        return false;
    }

    const network_condition now = measure_network(context);
    // All three values must be within their limits, and a value equal to its limit still passes.
    // With a loss limit of 0.1, a reported 25/256 (0.098) is good and 26/256 (0.102) is bad.
    if (now.jitter <= limits.switch_network_jitter_threshold && now.loss <= limits.switch_network_plr_threshold &&
        now.silence_ms <= limits.elapsed_msec_since_last_rtp_threshold) {
        ko_transport_alt_network_set_state(transport, kAltNetworkIdle);
        // This is the only way to true: the network was measured and found good. False covers a
        // missing transport, a recent test, an alternative network in use and a bad condition, so
        // callers can't take it to mean that the network is bad.
        return true;
    }
    PJ_LOG(
        3, SENDER,
        "network condition bad with jitter=%u plr=%f loss period=%u, attempting to switch to the alternative network",
        now.jitter, static_cast<double>(now.loss), now.silence_ms);
    // This platform gives a call one network at a time.
    PJ_LOG(4, SENDER, "multi-network is not supported.");
    return false;
}

void stay_in_network(ko_system_context* context)
{
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_alt_network_set_state(transport, kAltNetworkHeldBack);
}

void forget_other_network(ko_system_context* context)
{
    if (transport_p2p* transport = media_of(context).transport)
        ko_transport_alt_network_reset_test(transport);
}
