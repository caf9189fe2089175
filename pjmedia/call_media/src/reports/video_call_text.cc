/// Describes a running video call in a few lines, for people.

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include <ko/call_status.h>
#include <ko/names.h>
#include <ko/params/sfu.h>
#include <ko/participant_list.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/media_texts.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>
#include <pjmedia/utils/transport_type.h>
#include <pjmedia/vid_codec.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>

#include "reports/video_figures.h"
#include "stream_steps.h"

namespace {

// Builds a readable summary of a running video call by appending lines to the caller's string.
// describe_video_call checks the call, reads the figures of the own video stream and then runs the
// describe helpers in the order in which their text appears: camera, network, bandwidth, encoder,
// peers and, for group calls with simulcast, the layers. Frame rates are differences from counters
// kept in the media state, so a description covers the time since the one before it. The helpers
// go through append, which keeps what the string already holds and cuts a piece of text after 511
// characters.
[[gnu::format(printf, 2, 3)]] void append(std::string* text, const char* format, ...)
{
    char line[512];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    text->append(line);
}

auto participants_of(ko_system_context* context)
{
    return ko_participants_of(ko_system_context_get_group_call(context));
}

// Drops the fraction, so 1999 becomes 1. After the division even the largest unsigned value,
// 4,294,967,295, fits the signed result.
int32_t kbps(uint32_t bitrate)
{
    return static_cast<int32_t>(bitrate / 1000);
}

/// A counter that fell has begun anew.
uint32_t per_second(uint32_t now, uint32_t before, uint32_t msec)
{
    // 450 now and 300 before, over 5000 ms, give 150 * 1000 / 5000 = 30. If the counter fell from
    // 300 to 40, the 40 are taken as counted since the restart. The product is formed in 64 bits,
    // as a difference above 4,294,967 would overflow 32. msec must not be 0; describe_video_call
    // checks that.
    return static_cast<uint32_t>((now >= before ? now - before : now) * uint64_t{1000} / msec);
}

/// Of the stream that a participant sends, or that comes from it.
struct video_figures {
    pjmedia_vid_stream_stat stat;
    pjmedia_rtcp_stat rtcp;
    pjmedia_vid_codec_param codec;
};

// Returns false for a null stream or when either set of statistics cannot be read. The output may
// then be filled in part, so callers must not use it.
bool read_video(pjmedia_vid_stream* stream, video_figures* out)
{
    if (!stream || pjmedia_vid_stream_get_stream_stat(stream, &out->stat) != PJ_SUCCESS ||
        pjmedia_vid_stream_get_rtcp_stat(stream, &out->rtcp) != PJ_SUCCESS)
        return false;
    pjmedia_vid_stream_get_codec_param(stream, &out->codec);
    return true;
}

// ---- the parts of the text ----

void describe_camera(ko_system_context* context, pjmedia_vid_port* port, bool is_front_camera, uint32_t fps,
                     std::string* text)
{
    pjmedia_vid_dev_param device;
    pjmedia_vid_dev_info info;
    pjmedia_vid_dev_stream* const stream = port ? pjmedia_vid_port_get_stream(port) : nullptr;
    // Each step depends on the one before: a port gives the stream, the stream its device, the
    // device its name. The chain stops at the first failure, so info is read only once it is
    // filled. An empty name counts as none and is printed as "NaN".
    const bool has_name = stream && pjmedia_vid_dev_stream_get_param(stream, &device) == PJ_SUCCESS &&
                          pjmedia_vid_dev_get_info(device.cap_id, &info) == PJ_SUCCESS && info.name[0];
    const pjmedia_format& format = media_of(context).capture_format;
    append(text, "Overall stats:\n%-6s: %ux%u @ %2u fps\n%-6s: %s %s\n", "Cap", format.vid.width, format.vid.height,
           fps, "Camera", has_name ? info.name : "NaN", is_front_camera ? "Front Cam" : "Back Cam");
}

void describe_network(ko_system_context* context, std::string* text)
{
    transport_p2p* const transport = media_of(context).transport;
    // Calls the way direct once the transport has selected a pair of addresses; otherwise, and
    // without a transport, it says relay.
    const bool is_direct = transport && ko_transport_has_selected_pair(transport);
    append(text, "Connection stats: %s, %s, %s\n", network_medium_name(ko_system_context_get_network_medium(context)),
           transport_protocol_name(ko_transport_get_protocol(transport)), is_direct ? "P2P" : "Relay");
}

// Used when the server mode for calls is off; describe_links takes its place when it is on.
void describe_estimates(ko_system_context* context, std::string* text)
{
    sender_bwe* const estimator = media_of(context).sender_bwe[0];
    history_based_bwe_state history;
    sender_bwe_get_hbwe_state(estimator, &history);
    // The first three values go through kbps and are signed; the last is divided in place and
    // stays unsigned, which is why its format is %4u. The formats have to follow the types.
    append(text, "Networking stats (1:1 call):\n%-6s: %4d kbps, %-6s: %4d kbps, %-6s: %4d kbps, %-6s: %4u kbps\n",
           "Sbwe", kbps(sender_bwe_get_sender_bitrate(estimator)), "Rbwe",
           kbps(sender_bwe_get_remote_bitrate(estimator)), "Cbwe", kbps(sender_bwe_get_last_target(estimator)), "Hbwe",
           history.avg_video_tx_bitrate / 1000);
}

void describe_link(const char* name, const trov_link_stats& link, uint32_t rtt_ms, std::string* text)
{
    // The name appears twice because the text is two lines, one for the three bandwidths and one
    // for loss and round trip. The bandwidths are divided by 1000 to match the unit printed.
    append(text, "%s sbwe/rbwe/combined: %4d kbps/%4d kbps/%4d kbps\n%s plr/rtt: %4f/%4u ms\n", name,
           link.sender.last / 1000, link.remote.last / 1000, link.combined.last / 1000, name, link.loss, rtt_ms);
}

/// The ways between the participants and the server of a group call.
void describe_links(ko_system_context* context, const video_figures& video, std::string* text)
{
    ko_trov_mcs* const session =
        media_of(context).transport ? ko_transport_get_trov_mcs(media_of(context).transport) : nullptr;
    // The mode may be enabled without a session being there; this part of the text is then
    // missing, without an error.
    if (!session)
        return;
    ko_trov_mcs_stats stats;
    ko_trov_mcs_get_stats(session, &stats);
    append(text, "Networking stats (group call SFU mode):\ntarget video enc bitrate: %4d kbps\n",
           kbps(video.codec.enc_fmt.vid.avg_bps));
    // Both directions are given the same average round trip, since it is measured for the way
    // there and back.
    describe_link("UL", stats.uplink, stats.rtt.average, text);
    describe_link("DL", stats.downlink, stats.rtt.average, text);
    for (const ko_participant_snapshot& participant : participants_of(context)) {
        trov_peer_network_stat peer;
        // Skips the own entry and peers without figures. The lookup comes last and fills peer, so
        // it has succeeded whenever the lines below read it.
        if (participant.is_self || !ko_trov_sfu_get_peer_network_conn_stat(session, participant.jid_text, &peer))
            continue;
        char id[5];
        jid_user_tail4(participant.jid_text, id);
        constexpr double uplink_loss = 0;  // only the server knows it
        append(text, "peer%s: UL bw/plr/rtt: %4d kbps/ %4f/%4u ms\npeer%s: DL bw/plr/rtt: %4d kpbs/ %4f/%4u ms\n", id,
               peer.uplink.last / 1000, uplink_loss, peer.rtt.average, id, peer.downlink.last / 1000,
               peer.downlink_loss, peer.rtt.average);
    }
}

void describe_encoder(const participant_media& self, const video_figures& video, uint32_t fps, const pj_timestamp& now,
                      std::string* text)
{
    // Without an audio stream the audio rate counts as 0, so the total below is the video rate
    // alone.
    const uint32_t audio = self.audio_stream ? get_cur_tx_bitrate(self.audio_stream) : 0;
    // A copy is handed to the query, so whatever it does to the window leaves the caller's figures
    // as they were.
    sliding_window_meter meter = video.rtcp.sent.meter;
    const uint32_t pictures = sliding_window_meter_get_rate(&meter, &now);
    const pjmedia_format& format = video.codec.enc_fmt;
    // The total is summed before the division, so it can be 1 more than the parts suggest: 1600
    // and 1700 bit/s are 1 kbps each but 3 kbps together.
    append(text, "Encoding stats:\n%-6s: %4d kbps\n%-6s: %ux%u (%s) @ %2u fps\n%-6s: %4d kbps\n", "Audio", kbps(audio),
           "Enc", format.vid.width, format.vid.height, video_codec_name(format.id), fps, "Total",
           kbps(audio + pictures));
}

pj_status_t describe_peer(ko_system_context* context, const ko_participant_snapshot& peer, std::string* text)
{
    // RTCP gives the fraction lost in steps of 1/256, so a value of 64 is 64 * 100 / 256 = 25 %.
    constexpr double PERCENT = 100.0 / 256;
    const participant_media& media = *peer.media;
    // The second stream is described only in server mode, and only if it is wanted while the first
    // is not. In other cases, even when neither is wanted, the first is taken. The flag also
    // serves as the array index, 0 or 1.
    const bool is_second =
        media_of(context).sfu_mode && !media.vid_stream_slot[0].is_wanted && media.vid_stream_slot[1].is_wanted;
    pjmedia_vid_stream* const stream = media.vid_stream_slot[is_second].vid_stream;
    // A peer without sound or without a picture has nothing to describe. This is not an error and
    // adds no text.
    if (!media.audio_stream || !stream)
        return PJ_SUCCESS;
    pjmedia_rtcp_stat audio;
    video_figures video;
    // If either set of figures is missing the function ends before anything is appended, so a
    // failing peer leaves no half-written line.
    if (ko_media_control_get_combined_aud_stat(media.audio_stream, &audio) != PJ_SUCCESS || !read_video(stream, &video))
        return PJ_EUNKNOWN;

    char id[5];
    jid_user_tail4(peer.jid_text, id);
    // The incoming rate is audio and video together, each as measured at the moment.
    const uint32_t rate = get_cur_rx_bitrate(media.audio_stream) + pjmedia_vid_stream_get_cur_rx_bitrate(stream);
    const pjmedia_format& format = video.codec.dec_fmt;
    const int32_t sent = media.rx_stream_index;
    // A negative index means that the peer is being sent no stream. It must be tested before it is
    // used as an index; the text then shows an SSRC of 0 and the negative index itself.
    const uint32_t sent_ssrc = sent < 0 ? 0 : self_of(context).ssrcs->video[sent].media;
    transport_p2p* const transport = media_of(context).transport;
    const char* const jid = peer.jid_text;
    append(
        text,
        "Peer %s: In %d kbps/ Rtt %d ms/ Decoding %ux%u (%s) @ %2u fps/ Audio Plr %.2f%%/ Video Plr %.2f%%/ Remb %4d "
        "kbps/ Vid decode ssrc 0x%X(%d)/ [Vid encode ssrc 0x%X(%d)]/ Network %s/ Transport %s/\n",
        id, kbps(rate), audio.rtt.normalised.total.last / 1000, format.vid.width, format.vid.height,
        video_codec_name(pjmedia_vid_stream_get_codec_pt(stream)), static_cast<uint32_t>(video.stat.dec.decoded.rate),
        audio.rx.fraction_lost * PERCENT, video.rtcp.rx.fraction_lost * PERCENT,
        kbps(pjmedia_stream_get_bwe_estimate(media.audio_stream)), peer.ssrcs->video[is_second].media, is_second,
        sent_ssrc, sent, transport ? network_medium_name(ko_transport_get_peer_network_medium(transport, jid)) : "None",
        transport_type_short_name(transport ? ko_transport_get_peer_transport_type(transport, jid) : 0));
    return PJ_SUCCESS;
}

/// Who gets which of the own two streams, and how often the peers' streams changed.
void describe_simulcast(ko_system_context* context, std::string* text)
{
    append(text, "Simulcast stats:\n");
    for (int32_t i = 0; i < KO_VIDEO_STREAMS; i++) {
        // The own participant is looked up anew for each stream, and a stream that is missing or
        // not running gets no line.
        pjmedia_vid_stream* const stream =
            group_call_self_media(ko_system_context_get_group_call(context))->vid_stream_slot[i].vid_stream;
        if (!stream || !pjmedia_vid_stream_is_running(stream))
            continue;
        pjmedia_vid_codec_param codec;
        pjmedia_vid_stream_get_codec_param(stream, &codec);
        append(text, "enc strm %d bitrate: %4d kbps, duration: %.2fs ", i, kbps(codec.enc_fmt.vid.avg_bps),
               pjmedia_vid_stream_get_total_active_time(stream) / 1000.0);
        // The heading goes in front of the first participant and is then emptied, giving "sub:1234
        // 5678 ". A stream without receivers therefore shows no "sub:" at all.
        const char* heading = "sub:";
        for (const ko_participant_snapshot& participant : participants_of(context)) {
            // Lists a peer under the stream scheduled for it, so it appears below one stream at
            // most.
            if (participant.is_self || participant.media->scheduled_stream_id != i)
                continue;
            char id[5];
            jid_user_tail4(participant.jid_text, id);
            append(text, "%s%s ", heading, id);
            heading = "";
        }
        append(text, "\n");
    }
    const simulcast_enc_update_stats& updates = media_of(context).simulcast_stats;
    append(text, "enc sched cnt: %u. update interval min: %d, max: %d, mean: %d\n", updates.successes,
           updates.interval_ms.min, updates.interval_ms.max, updates.interval_ms.mean);
    append(text, "peer dec flip:\n");
    for (const ko_participant_snapshot& participant : participants_of(context)) {
        // Looks at the first video slot alone, even where describe_peer would choose the second.
        pjmedia_vid_stream* const stream = participant.media->vid_stream_slot[0].vid_stream;
        pjmedia_vid_stream_stat stat;
        // The own entry, peers without a stream and peers whose statistics cannot be read are left
        // out; such a failure does not change the result of the whole description.
        if (participant.is_self || !stream || pjmedia_vid_stream_get_stream_stat(stream, &stat) != PJ_SUCCESS)
            continue;
        const pjmedia_vid_switch_stat& switches = stat.dec.switches;
        char id[5];
        jid_user_tail4(participant.jid_text, id);
        append(text, "%s cnt: %u. flip interval min: %d, max: %d, mean: %d\n", id, switches.count,
               switches.interval_ms.min, switches.interval_ms.max, switches.interval_ms.mean);
    }
    append(text, "\n");
}

}  // namespace

// Returns KO_ECALL_NOT_ACTIVE without an active call in which some other participant has sound,
// and PJ_EUNKNOWN if figures could not be read. PJ_SUCCESS may also mean that nothing was
// appended, as in a call without video.
pj_status_t describe_video_call(ko_system_context* context, bool is_front_camera, std::string* text)
{
    const ko_participant_snapshot self = self_of(context);
    // The same test serves twice: at least one such participant must exist for a description, and
    // later it picks the peers to describe.
    const auto has_sound = [](const ko_participant_snapshot& participant) {
        return !participant.is_self && participant.is_in_call && participant.media->audio_stream;
    };
    const ko_call_info_view call = call_info_of(context);
    if (!call.is_active || !self.valid || std::ranges::none_of(participants_of(context), has_sound))
        return KO_ECALL_NOT_ACTIVE;
    const participant_vid_stream_slot& slot = self.media->vid_stream_slot[0];
    if (!ko_system_context_is_video_call(context) || !slot.vid_stream)
        return PJ_SUCCESS;
    video_figures video;
    pjmedia_vid_port_stat camera;
    // The own figures are read before anything is appended, so a failure here leaves the caller's
    // string untouched.
    if (!read_video(slot.vid_stream, &video) ||
        (slot.capture_port && pjmedia_vid_port_get_stat(slot.capture_port, &camera) != PJ_SUCCESS))
        return PJ_EUNKNOWN;
    // A reference to the state kept between descriptions: time, captured pictures and sent
    // pictures of the last one. Two callers would shorten each other's measuring interval, since
    // they share it.
    ko_described_counters& last = media_of(context).described;
    const pj_timestamp now = pj_now();
    // A stored time of 0 means that there was no earlier description; the rates are then averages
    // since the call last became active.
    const uint32_t msec = pj_elapsed_msec(last.time.u64 != 0 ? &last.time : &call.last_active_start, &now);
    // Two descriptions within one millisecond leave no time to divide by. The second ends here,
    // adds no text and keeps the stored counters.
    if (msec == 0)
        return PJ_SUCCESS;

    describe_camera(context, slot.capture_port, is_front_camera,
                    per_second(camera.device_callbacks, last.captured, msec), text);
    describe_network(context, text);
    const ko_sfu_params& sfu = sfu_params_of(context);
    if (sfu.enable_trov_sfu)
        describe_links(context, video, text);
    else
        describe_estimates(context, text);
    describe_encoder(*self.media, video, per_second(video.stat.enc.sent.count, last.sent, msec), now, text);
    // Must come after both rates are worked out, as they are differences from the old values;
    // stored earlier, the new counters would make the rate of sent pictures 0. The time kept is
    // the one used for this description, so the next interval joins on without a gap.
    last = {now, camera.device_callbacks, video.stat.enc.sent.count};

    append(text, "Decoding/[Subscription] stats: \n");
    pj_status_t result = PJ_SUCCESS;
    // A peer that cannot be read does not end the loop: the others are still described, and the
    // failure is remembered for the return value.
    for (const ko_participant_snapshot& participant : participants_of(context))
        if (has_sound(participant) && describe_peer(context, participant, text) != PJ_SUCCESS)
            result = PJ_EUNKNOWN;
    // The layers are described only if simulcast is enabled and the call is a group call; both
    // conditions are needed.
    if (sfu.enable_trov_sfu_simulcast && call.is_group_call)
        describe_simulcast(context, text);
    return result;
}

// Shortens a participant's name to the last four characters before the '@'. The reference to an
// array of five makes the compiler reject a buffer of another size, and that leaves room for the
// terminator.
void jid_user_tail4(std::string_view jid_text, char (&out)[5])
{
    // Without an '@' the search yields npos and substr takes the whole text.
    const std::string_view user = jid_text.substr(0, jid_text.find('@'));
    // "abcdef@host" gives "cdef" and "ab@host" gives "ab". The minimum keeps the start from
    // falling below 0 for short names, and an empty name gives an empty string.
    const std::string_view tail = user.substr(user.size() - std::min<size_t>(user.size(), 4));
    *std::ranges::copy(tail, out).out = '\0';
}
