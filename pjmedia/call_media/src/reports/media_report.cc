/// What media tell in a row of a call's statistics: in which case which collectors fill it.

#include <pjmedia/media_report.h>

#include <ko/participant_list.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/conference.h>
#include <pjmedia/event.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/transport_splitter.h>
#include <pjmedia/transport_srtp.h>
#include <pjmedia/transport_stats.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>

#include "reports/columns.h"

using enum fs_column;

namespace {

// Decides from the call's state and parameters which collectors run for a row, and hands them the
// sources they need. For either side the audio stream's RTCP figures are read once and passed on
// by reference. The collectors write through the report, and some clear what they read, so a
// second run over the same row would cover only the time since the first. A new segment clears the
// counters of streams, ports, estimators and transports, and then begins a media interval, which
// can also be begun alone.
constexpr char SENDER[] = "ko_field_stats";

// ---- this side ----

void fill_event_queue(const media_report& report)
{
    report.add(max_event_queue_depth, pjmedia_event_mgr_get_max_queue_len(nullptr));
    // Cleared right after reading, so that the next row gets the greatest depth since this one and
    // not that of the whole call.
    pjmedia_event_mgr_reset_queue_stats(nullptr);
}

void fill_video_codec(const media_report& report)
{
    const call_media_state& media = report.media();
    const pjmedia_vid_stream* const stream = report.self.media->vid_stream_slot[0].vid_stream;
    if (!media.transport || !report.is_video_call || !stream)
        return;
    fill_initial_bwe_field_stats(report);
    report.add(video_codec_type, pjmedia_vid_stream_get_encoded_scheme(stream));
    report.add(video_initial_codec_type, media.initial_codec_scheme);
}

/// Where the server of a group call shares the bandwidth out, that has columns of its own.
void fill_bandwidth(const media_report& report)
{
    // An audio call, or a video call whose first slot has no stream yet, reports the estimator for
    // audio. With a video stream it is the estimator at index 0, and with enable_trov_sfu neither
    // is reported.
    const call_media_state& media = report.media();
    if (!report.is_video_call || !report.self.media->vid_stream_slot[0].vid_stream)
        fill_sbwe_field_stats(report, media.sender_bwe[KO_SENDER_BWE_AUDIO]);
    else if (!report.params().media.sfu.enable_trov_sfu)
        fill_sbwe_field_stats(report, media.sender_bwe[0]);
}

// ---- the peer ----

/// Of two streams the second: it has the better pictures.
pjmedia_vid_stream* find_video(const media_report& report)
{
    // The second slot counts only in sfu_mode. Otherwise the result is the first slot's stream,
    // which may be null, so whoever takes the result must allow for that.
    const auto& slots = report.peer.media->vid_stream_slot;
    return report.media().sfu_mode && slots[1].vid_stream ? slots[1].vid_stream : slots[0].vid_stream;
}

void fill_peer_address(const media_report& report)
{
    transport_p2p* const transport = report.media().transport;
    pj_sockaddr address;
    // The address is filled only on success, so it must not be printed before this check.
    if (!transport || ko_transport_get_peer_public_addr(transport, &address) != PJ_SUCCESS)
        return;
    char text[PJ_INET6_ADDRSTRLEN];
    report.add(fs_text::call_peer_ip_str, pj_sockaddr_print(&address, text, sizeof text, 0));
}

// ---- the next segment ----

void reset_participant_stats(const participant_media& media)
{
    if (media.audio_stream)
        stream_reset_stat(media.audio_stream);
    // Slots without a stream are skipped, as the second one may be empty while the first is in
    // use.
    for (const participant_vid_stream_slot& slot : media.vid_stream_slot)
        if (slot.vid_stream)
            vid_stream_reset_stat(slot.vid_stream);
    if (media.render_port)
        pjmedia_vid_port_reset_stats(media.render_port, true);
}

}  // namespace

void fill_media_setup_columns(const media_report& report)
{
    const ko_media_params& params = report.params().media;
    fill_event_queue(report);
    report.add_unless_zero(call_sound_port_func_t, report.media().audio_setup_ms);
    if (report.call.enable_vqm || params.enable_ul_vid_pause_standalone)
        fill_auto_pause_field_stats(report);
    fill_relay_field_stats(report);
    fill_video_codec(report);
    fill_call_sampling_rate_field_stats(report);
    fill_camera_field_stats(report);
    fill_audio_device_field_stats(report);
    // For the own side a connected call is enough. The peer's counterpart in
    // fill_peer_media_columns() asks for more than two connected participants.
    if (report.is_connected && params.sfu.enable_trov_sfu)
        fill_bwa_disabling_field_stats(report, *report.self.media);
}

pj_status_t fill_self_media_columns(const media_report& report)
{
    pjmedia_rtcp_stat audio;
    const pjmedia_stream* const stream = report.self.media->audio_stream;
    if (stream) {
        // A failure ends the function before a column is filled, and the caller gets the status.
        if (const pj_status_t status = pjmedia_stream_get_rtcp_stat(stream, &audio)) {
            PJ_LOG(4, SENDER, "voip-call/ko_call_get_self_field_stats could not get stream stat.");
            return status;
        }
    }
    fill_audio_tx_field_stats(report);
    transport_fill_self_field_stats(report, audio);
    fill_audio_echo_field_stats(report);
    // Dividing by 1000.0 keeps the fraction: 84500 becomes 84.5. While there is no first round
    // trip the value is zero, and the column stays unset.
    report.add_unless_zero(call_initial_rtt, audio.rtt.first / 1000.0);
    report.add(rc_maxrtt, report.params().media.rc.ratecontrol_maxrtt);
    fill_video_state_field_stats(report);
    get_self_field_stats(report);
    fill_bandwidth(report);
    fill_hq_stream_field_stats(report);
    fill_probe_field_stats(report);
    // The collector passes this pointer on without a check of its own, so the check has to stay
    // here.
    if (report.media().traffic_shaper)
        fill_traffic_shaper_field_stats(report);
    if (report.params().media.vid_rc.collect_hbwe_stats)
        log_hbwe_stats(report);
    return PJ_SUCCESS;
}

bool fill_peer_media_columns(const media_report& report)
{
    fill_peer_address(report);
    pjmedia_rtcp_stat audio;
    const pjmedia_stream* const stream = report.peer.media->audio_stream;
    // A missing stream is turned into an error status, so that it takes the same way out as a
    // failed read.
    const pj_status_t status = stream ? pjmedia_stream_get_rtcp_stat(stream, &audio) : PJ_ENOTFOUND;
    if (status != PJ_SUCCESS) {
        PJ_LOG(4, SENDER, "voip-call/ko_call_get_peer_field_stats. could not get stream stats. %d", status);
        // True although little was filled: false is kept for a peer from whom nothing came, and
        // without figures that can't be told.
        return true;
    }
    pjmedia_vid_stream* const video = find_video(report);
    fill_bwe_peer_field_stats(report, audio, video);
    if (report.params().media.sfu.enable_trov_sfu && report.row->num_connected_participants > 2)
        fill_bwa_disabling_field_stats(report, *report.peer.media);
    transport_fill_peer_field_stats(report, audio);
    fill_audio_jb_field_stats(report);
    fill_afb_peer_bwe_field_stats(report, video);
    fill_audio_rx_field_stats(report, audio);
    // The call stands first because it also fills columns; behind the || it would be skipped
    // whenever audio had come. The result is false only if pictures were expected, none of their
    // packets came, and no audio packet came either.
    return get_peer_field_stats(report, video) || audio.rx.packets != 0;
}

void reset_call_media_stats_for_new_segment(ko_system_context* context)
{
    call_media_state& media = media_of(context);
    // The media of participants who are not in the call are left alone.
    for (const ko_participant_snapshot& participant : ko_participants_of(ko_system_context_get_group_call(context)))
        if (participant.is_in_call)
            reset_participant_stats(*participant.media);
    for (sender_bwe* estimator : media.sender_bwe)
        sender_bwe_reset_stats(estimator);
    if (media.transport) {
        ko_transport_reset_stats(media.transport);
        if (ko_trov_mcs* session = ko_transport_get_trov_mcs(media.transport))
            ko_trov_mcs_begin_segment(session);
    }
    if (media.transport_srtp)
        pjmedia_transport_srtp_reset_stats(media.transport_srtp);
    {
        // The block ends the lock before begin_media_interval() below, which takes a guard of its
        // own.
        const ko_conf_mutex_guard lock;
        if (media.snd_port)
            pjmedia_snd_port_reset_stat(media.snd_port);
        if (media.conf_bridge)
            pjmedia_conf_reset_mix_stats(media.conf_bridge);
    }
    begin_media_interval(context);
}

void begin_media_interval(ko_system_context* context)
{
    const call_media_state& media = media_of(context);
    if (media.transport_splitter)
        pjmedia_transport_splitter_reset_send_stats(media.transport_splitter);
    // Taken only for the sound port; the splitter above is reset outside the lock.
    const ko_conf_mutex_guard lock;
    if (media.snd_port)
        pjmedia_snd_port_notify_ec(media.snd_port);
}
