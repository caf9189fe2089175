/// Running audio streams: starting and pausing them, their RTCP sessions, and what others set and ask.

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/rtcp_feedback.h>
#include <pjmedia/rtp_extenders.h>
#include <pjmedia/transport_feedback_util.h>

#include "audio_stream.h"
#include "rtcp_datagrams.h"

namespace {

// The name under which the messages here are logged, those about the receiving half included.
constexpr char const* SENDER = AUDIO_STREAM_SENDER;

// Returns the index of the peer's session, or `peer_count` when there is none, so callers must
// compare the result with the count before they use it. The index holds only as long as the caller
// keeps the mutex.
size_t find_peer(const pjmedia_stream* stream, const char* peer_name) PJ_UNDER(audio_rtcp_mutex())
{
    size_t index = 0;
    while (index < stream->peer_count &&
           std::strncmp(stream->peers[index].session->peer_name, peer_name, sizeof(pjmedia_rtcp_session::peer_name)))
        index++;
    return index;
}

// Tells whether removing one more peer would leave a sending stream without any, which is when a
// BYE is due. Receiving streams get false.
bool is_last_peer(const pjmedia_stream* stream)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    return stream->sender && stream->peer_count == 1;
}

// ---- events ----

void take_loss_info(pjmedia_stream* stream, const pjmedia_event_loss_info& info)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    if (stream->peer_count == 0)
        return;
    // Losses are booked on the first session alone, whatever number of peers the stream has.
    pjmedia_told_losses& told = stream->peers[0].session->stat.tx.told_losses;
    told.fraction_lost = info.fraction_lost;
    // The window's length comes from the session. The lower bound of 1 keeps the two remainders
    // below from dividing by zero, the upper one keeps `place` inside the array.
    const uint32_t size = std::clamp<uint32_t>(told.size, 1, std::size(told.longest_runs));
    uint8_t& place = told.longest_runs[told.index % size];
    told.sum += info.longest_run;
    // Once the window is full, the value about to be overwritten leaves the sum. With 2, 5 and 1
    // in a window of 3 and the index at the 2, a new run of 4 makes 8 + 4 - 2 = 10. This has to
    // come before `count` grows and before `place` gets its new value.
    told.sum -= told.count == size ? place : 0;
    told.count = std::min(told.count + 1, size);
    place = info.longest_run;
    told.index = (told.index + 1) % size;
}

void send_reports(pjmedia_stream* stream, uint8_t kind)
{
    constexpr uint8_t REPORT = 1, FIRST_REPORT = 5;
    // Kinds other than the two below leave this status as it is, so they end in the same error
    // message as a report that could not be sent.
    pj_status_t status = PJ_ENOTFOUND;
    if (kind == REPORT)
        status = audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_SR});
    else if (kind == FIRST_REPORT)
        status = audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_SR | PJMEDIA_RTCP_SDES});
    if (status != PJ_SUCCESS)
        PJ_PERROR(3, SENDER, status, "Error sending RTCP type=%u, error=%d", kind, status);
}

/// The estimate that this side made from the peer's feedback.
void take_own_estimate(pjmedia_stream* stream)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    // The estimate can be assigned to a peer only when there is exactly one, and that one has an
    // estimator only if its stream was given to pjmedia_stream_associate_rtcp_session().
    if (!stream->info.tuning.run_bwe_on_sender_side || stream->peer_count != 1 || !stream->peers[0].receive_bwe)
        return;
    const uint32_t estimate = bwe_get_estimate(stream->peers[0].receive_bwe);
    // Neither value is a bitrate. Leaving here keeps the last real estimate in the session and
    // keeps the averages free of them.
    if (estimate == 0 || estimate == RBWE_NO_ESTIMATE)
        return;
    pjmedia_rtcp_session* session = stream->peers[0].session;
    session->stat.peer.rx_estimate = estimate;
    running_stat_add(&session->stat.tx.remb.total, static_cast<int32_t>(estimate));
    running_stat_add(&session->stat.tx.remb.interval, static_cast<int32_t>(estimate));
}

void subscribe_to_streams(audio_sender* sender, const pjmedia_event_subscription& event)
{
    // The extender hangs on the RTP session that sends, so it is changed under the sender's cache
    // lock.
    const ko_stream_cache_guard lock(sender->cache);
    rtp_stream_subscription request = {.count = event.count, .subscribe = event.subscribed != 0};
    std::ranges::copy(event.ssrc, request.ssrc);
    if (!sender->rtp.media.kinds.stream_subscription ||
        stream_subscription_extender_update(sender->rtp.media.kinds.stream_subscription, request) != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Cannot update stream subscription RTP extender on audio encoding channel");
}

}  // namespace

// ---- running ----

pj_status_t pjmedia_stream_start(pjmedia_stream* stream)
{
    // A stream with neither half has nothing to run and is refused; one half is enough.
    if (!stream || (!stream->sender && !stream->receiver))
        return pj_invalid_arg(PJ_EINVALIDOP);
    // Starting just clears the flag. Unlike pjmedia_stream_resume(), it leaves timestamps and the
    // jitter buffer as they are.
    if (stream->sender)
        stream->sender->is_paused = false;
    if (stream->receiver)
        stream->receiver->is_paused = false;
    PJ_LOG(3, SENDER, "Encoder stream %s", stream->sender ? "started" : "paused");
    PJ_LOG(3, SENDER, "Decoder stream %s", stream->receiver ? "started" : "paused");
    return PJ_SUCCESS;
}

// `dirs` is a mask, and the halves are paused independently. Naming a half that the stream doesn't
// have changes nothing and still succeeds.
pj_status_t pjmedia_stream_pause(pjmedia_stream* stream, uint32_t dirs)
{
    if (!stream)
        return pj_invalid_arg();
    if ((dirs & PJMEDIA_DIR_ENCODING) && stream->sender) {
        stream->sender->is_paused = true;
        PJ_LOG(3, SENDER, "Encoder stream paused");
    }
    if ((dirs & PJMEDIA_DIR_DECODING) && stream->receiver) {
        stream->receiver->is_paused = true;
        PJ_LOG(3, SENDER, "Decoder stream paused");
    }
    return PJ_SUCCESS;
}

pj_status_t pjmedia_stream_resume(pjmedia_stream* stream, uint32_t dirs)
{
    if (!stream)
        return pj_invalid_arg();
    if ((dirs & PJMEDIA_DIR_ENCODING) && stream->sender) {
        const ko_stream_cache_guard lock(stream->sender->cache);
        // The timestamps are brought up to date while the flag still says paused and the lock is
        // held, so the stream counts as running only when they are ready.
        update_rtp_session_ts(stream, {}, true);
        stream->sender->is_paused = false;
        PJ_LOG(3, SENDER, "Encoder stream resumed");
    }
    if ((dirs & PJMEDIA_DIR_DECODING) && stream->receiver) {
        const pj_mutex_guard lock(stream->receiver->mutex());
        stream->receiver->is_paused = false;
        // What was left over from before the pause is dropped along with part of the jitter
        // buffer's state, so playing doesn't go on with old sound. The receiver's mutex covers
        // both, and the flag too.
        stream->receiver->playout.remainder = {};
        pjmedia_jbuf_reset_partial(stream->receiver->jbuf);
        PJ_LOG(3, SENDER, "Decoder stream resumed");
    }
    return PJ_SUCCESS;
}

// Muting sets a flag of its own and leaves `is_paused` alone, so a stream can be muted and paused
// at once, and each has to be undone by its own call.
pj_status_t pjmedia_stream_mute(pjmedia_stream* stream)
{
    if (!stream || !stream->sender)
        return pj_invalid_arg();
    stream->sender->is_muted = true;
    PJ_LOG(3, SENDER, "Encoder stream muted");
    return PJ_SUCCESS;
}

pj_status_t pjmedia_stream_unmute(pjmedia_stream* stream)
{
    if (!stream || !stream->sender)
        return pj_invalid_arg();
    stream->sender->is_muted = false;
    PJ_LOG(3, SENDER, "Encoder stream unmuted");
    return PJ_SUCCESS;
}

// Passes an event to the helper or state it concerns. Streams without a sending half are refused,
// whatever the type. Most cases return success even if the helper had nothing to do, so the result
// tells that the type was known, not that something changed.
pj_status_t pjmedia_stream_handle_event(pjmedia_stream* stream, const pjmedia_event* event)
{
    if (!stream || !stream->sender || !event)
        return pj_invalid_arg();
    audio_sender* sender = stream->sender;
    switch (event->type) {
        case PJMEDIA_EVENT_NACK_RECEIVED: {
            const auto nack = pjmedia_event_get_data<PJMEDIA_EVENT_NACK_RECEIVED>(event);
            // The count comes with the event and is cut to the array's length, so the span never
            // reaches past `nack.seq`.
            stream_resend_nacked(stream, std::span(nack.seq).first(std::min<size_t>(nack.count, std::size(nack.seq))));
            return PJ_SUCCESS;
        }
        case PJMEDIA_EVENT_TRANSPORT_FEEDBACK:
            take_own_estimate(stream);
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_SEND_RTCP:
            send_reports(stream, pjmedia_event_get_data<PJMEDIA_EVENT_SEND_RTCP>(event));
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_KO_SIG_EXT_UPDATED: {
            const ko_stream_cache_guard lock(sender->cache);
            // Just the step from waiting to should-add is made here. An event with the value 0, or
            // one that arrives in another state, changes nothing, so repeated events do no harm.
            if (pjmedia_event_get_data<PJMEDIA_EVENT_KO_SIG_EXT_UPDATED>(event) != 0 &&
                sender->zero_rate == kZeroRateStateWaiting) {
                sender->zero_rate = kZeroRateStateShouldAdd;
                PJ_LOG(4, SENDER,
                       "Stream handle PJMEDIA_EVENT_KO_SIG_EXT_UPDATED, state changed to kZeroRateStateShouldAdd");
            }
            return PJ_SUCCESS;
        }
        case PJMEDIA_EVENT_PEER_LOSS_INFO:
            take_loss_info(stream, pjmedia_event_get_data<PJMEDIA_EVENT_PEER_LOSS_INFO>(event));
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_SEND_STREAM_SUBSCRIPTION:
            subscribe_to_streams(sender, pjmedia_event_get_data<PJMEDIA_EVENT_SEND_STREAM_SUBSCRIPTION>(event));
            return PJ_SUCCESS;
        case PJMEDIA_EVENT_PEER_INITIAL_BANDWIDTH: {
            const ko_stream_cache_guard lock(sender->cache);
            // Packets of media, error correction and resending have sessions of their own, so the
            // extension is switched on in all three.
            for (const pjmedia_rtp_session* rtp : {&sender->rtp.media, &sender->rtp.fec, &sender->rtp.nack})
                rtp_extender_set_enabled(rtp->kinds.initial_bandwidth, true);
            return PJ_SUCCESS;
        }
        default:
            PJ_LOG(1, SENDER, "pjmedia_stream_handle_event: unrecognized event %08X", event->type);
            return PJ_EUNKNOWN;
    }
}

// ---- RTCP sessions ----

void pjmedia_stream_get_rtcp_setting(const pjmedia_stream* stream, pjmedia_rtcp_setting* out)
{
    const pjmedia_stream_info& info = stream->info;
    // The defaults come first, because they would overwrite what is set below; fields that aren't
    // named here keep them.
    pjmedia_rtcp_setting_default(out);
    out->name = stream->name;
    pj_strncpy_status(out->peer_name, sizeof out->peer_name, info.peer_name);
    // The stream keeps its clock in kHz and the session wants Hz: 48 becomes 48,000.
    out->clock_rate = info.rtp_clock_khz * 1000;
    out->samples_per_frame = stream->rtp_per_frame();
    out->ssrc = info.tx_ssrc.media;
    out->fec_ssrc = info.tx_ssrc.fec;
    out->interval_a = loss_interval_of(info.tuning);
    out->params = info.rtcp;
}

// Adds a session to the stream's list. `peer` may be null; then the entry has no estimator, and
// take_own_estimate() does nothing for it. The stream keeps the bare pointer, so the session must
// stay alive until it is dissociated.
pj_status_t pjmedia_stream_associate_rtcp_session(pjmedia_stream* stream, pjmedia_rtcp_session* session,
                                                  pjmedia_stream* peer)
{
    if (!stream || !session)
        return pj_invalid_arg();
    bool is_first = false;
    {
        const audio_settings_guard settings(stream);
        // A sender may report to several peers, while a receiver hears just one.
        const size_t room = stream->sender ? AUDIO_MAX_RTCP_SESSIONS : 1;
        if (stream->peer_count >= room) {
            PJ_LOG(3, SENDER, "%s",
                   stream->sender ? "Encoding stream cannot be associated with more RTCP sessions."
                                  : "Decoding stream can be associated with at most one RTCP session.");
            return PJ_ETOOMANY;
        }
        // The entry is filled in before the count goes up, so the count never covers an entry that
        // isn't there yet.
        stream->peers[stream->peer_count] = {.session = session,
                                             .receive_bwe = peer ? peer->info.receive_bwe : nullptr};
        PJ_LOG(3, SENDER, "Audio stream %s associated with RTCP session %s(%s) at index %zu", stream->name,
               session->name, stream->info.log_name, stream->peer_count.load());
        stream->peer_count++;
        if (stream->sender) {
            // This has to be read before create_rtp_extenders() runs, to know whether this
            // association is the one that sets up the extenders. Later peers don't trigger another
            // SDES.
            is_first = !stream->sender->has_extenders;
            create_rtp_extenders(stream);
        } else {
            pjmedia_rtcp_forget_sent_packets(session);
        }
    }
    // The settings guard has ended by now. audio_stream_send_rtcp() is called without a lock held
    // everywhere here, and new calls should keep to that.
    if (is_first) {
        PJ_LOG(4, SENDER, "Sending initial rtcp sdes");
        audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_SDES});  // there may be no key yet to send it with
    }
    return PJ_SUCCESS;
}

// Removes the peer's session from the list, and says goodbye first if nobody else remains. An
// unknown peer gives PJ_EIGNORED and leaves the list untouched.
pj_status_t pjmedia_stream_dissociate_rtcp_session(pjmedia_stream* stream, const char* peer_name)
{
    if (!stream || !peer_name)
        return pj_invalid_arg();
    if (pjmedia_stream_find_rtcp_session(stream, peer_name) < 0) {
        PJ_LOG(4, SENDER, "No RTCP session with that peer associated with current stream");
        return PJ_EIGNORED;
    }
    // The BYE needs the session, so it goes out before the entry is removed. While other peers
    // remain, none is sent, since the stream goes on for them.
    if (is_last_peer(stream))
        audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_SDES | PJMEDIA_RTCP_BYE});
    const std::lock_guard lock(audio_rtcp_mutex());
    const size_t index = find_peer(stream, peer_name);
    // The later entries move down by one, which keeps their order and leaves no hole: of A, B and
    // C without B, C lands at index 1 and the count becomes 2. If the first one goes, its
    // successor becomes the entry 0 that the feedback functions use.
    std::copy(stream->peers + index + 1, stream->peers + stream->peer_count, stream->peers + index);
    stream->peer_count--;
    PJ_LOG(3, SENDER, "Audio stream %s dissociate with RTCP session successfully, current associated session count %zu",
           stream->name, stream->peer_count.load());
    return PJ_SUCCESS;
}

// Returns -1 if there is no such peer. The lock is released on return, so the index may be
// outdated once sessions are added or removed.
int32_t pjmedia_stream_find_rtcp_session(const pjmedia_stream* stream, const char* peer_name)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    const size_t index = find_peer(stream, peer_name);
    return index < stream->peer_count ? static_cast<int32_t>(index) : -1;
}

const char* pjmedia_stream_get_peer_raw_jid(const pjmedia_stream* stream, size_t index)
{
    // A receiving stream has one peer, whose name is in its settings, so `index` is ignored. For a
    // sender, an index past the end gives null. The text is not copied: it lives as long as the
    // session or the stream.
    if (!stream->sender)
        return stream->info.peer_name;
    const std::lock_guard lock(audio_rtcp_mutex());
    return index < stream->peer_count ? stream->peers[index].session->peer_name : nullptr;
}

pj_status_t pjmedia_stream_set_rtcp_interval(pjmedia_stream* stream, uint32_t msec)
{
    constexpr uint32_t LONGEST_MS = 30'000;
    if (!stream || !stream->sender || msec == 0 || msec > LONGEST_MS)
        return PJ_EINVAL;
    const ko_stream_cache_guard lock(stream->sender->cache);
    // The interval is kept in units of the RTP clock: 5,000 ms at 48 kHz are 240,000. The upper
    // bound above also keeps this product far from overflowing.
    stream->sender->reporting.interval = msec * stream->info.rtp_clock_khz;
    return PJ_SUCCESS;
}

// Says goodbye but leaves the sessions associated, unlike
// pjmedia_stream_dissociate_rtcp_session(). A stream that only receives has nothing to say and
// reports success.
pj_status_t pjmedia_stream_send_rtcp_bye(pjmedia_stream* stream, const char* reason)
{
    if (!stream)
        return pj_invalid_arg();
    return stream->sender
               ? audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_SDES | PJMEDIA_RTCP_BYE, .bye_reason = reason})
               : PJ_SUCCESS;
}

pj_status_t pjmedia_stream_send_rtcp_tf(pjmedia_stream* stream)
{
    {
        const std::lock_guard lock(audio_rtcp_mutex());
        if (stream->peer_count == 0) {
            // With nobody to report to, the collected feedback is dropped instead of piling up
            // until a peer comes.
            tfb_reset_all(stream->tfb_received, stream->tfb_sent);
            return PJ_SUCCESS;
        }
    }
    // The block above exists to release the mutex before sending.
    return audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_TRANSPORT_FEEDBACK});
}

void pjmedia_stream_set_rtcp_tfb_stat(pjmedia_stream* stream, float loss_ratio)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    if (stream->peer_count == 0)
        return;
    pjmedia_rtcp_session* session = stream->peers[0].session;
    // The session keeps both the latest ratio and a moving average, which is weighted by its own
    // `plr_ema_alpha`.
    session->transport_feedback.sent_loss_ratio = loss_ratio;
    rtcp_ema_float(&session->transport_feedback.sent_loss_ratio_average, loss_ratio, session->params.plr_ema_alpha);
}

void pjmedia_stream_set_tfb(pjmedia_stream* stream, tfb_receive_state* receive_state, tfb_send_buffer* send_buffer)
{
    // The stream stores the bare pointers and doesn't free them here, so both objects must outlive
    // their use by the stream.
    stream->tfb_received = receive_state;
    stream->tfb_sent = send_buffer;
}

void send_bwe_reset(pjmedia_stream* stream)
{
    alignas(4) uint8_t packet[MAX_RTCP_DATAGRAM];
    // Goes in as the room in the buffer and comes back as the length of the packet, which is then
    // counted and sent.
    size_t size = sizeof packet;
    {
        const std::lock_guard lock(audio_rtcp_mutex());
        if (stream->peer_count == 0)
            PJ_LOG(3, SENDER, "send_bwe_reset: no RTCP session associated with this stream");
        // The reset goes out only for exactly one peer. With none it leaves a message, with
        // several it ends silently.
        if (stream->peer_count != 1 ||
            pjmedia_rtcp_build_rtcp_remb_rst(stream->peers[0].session, packet, &size) != PJ_SUCCESS)
            return;
        // Counted under the lock and before sending, with the overhead below RTP, so a packet that
        // the transport refuses is in the sum as well.
        stream->rtcp_bytes += static_cast<uint32_t>(size) + AUDIO_BELOW_RTP;
    }
    if (const pj_status_t status = pjmedia_transport_call(stream->transport, &pjmedia_transport_op::send_rtcp,
                                                          static_cast<const void*>(packet), size))
        PJ_LOG(4, SENDER, "Error sending REMB reset: %d", status);
}

pj_status_t pjmedia_stream_set_flow_control_params(pjmedia_stream* stream, uint32_t bitrate)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    if (stream->peer_count == 0) {
        PJ_LOG(3, SENDER, "pjmedia_stream_set_flow_control_params: no RTCP session associated with this stream");
        return PJ_EINVALIDOP;
    }
    // The limit is handed to the first session alone, so further peers of a sender don't get it.
    const pjmedia_flow_control flow_control = {.bitrate = bitrate};
    return pjmedia_rtcp_set_flow_control(stream->peers[0].session, false, &flow_control);
}

bool rtcp_bye_ko_call_terminated(const pjmedia_stream* stream, bool* is_setup_error)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    if (stream->peer_count == 0)
        return false;
    // `is_setup_error` is written only from here on. Without a session it stays as the caller left
    // it, so the caller should set it beforehand.
    const auto& feedback = stream->peers[0].session->feedback;
    *is_setup_error = feedback.bye_setup_error;
    return feedback.bye_call_terminated;
}

pj_status_t pjmedia_stream_associate_trov_media_control_session(pjmedia_stream* stream, ko_trov_mcs* session)
{
    // A stream through the server of a group call can't do without the session. Others may pass
    // null, which also detaches an earlier one.
    if (!stream || (stream->info.is_sfu && !session))
        return pj_invalid_arg();
    stream->media_control = session;
    return PJ_SUCCESS;
}

ko_trov_mcs* pjmedia_stream_get_trov_media_control_session(const pjmedia_stream* stream)
{
    return stream->media_control;
}

// ---- what the rate control sets ----

pj_status_t pjmedia_stream_set_jbuf_min_delay(pjmedia_stream* stream, uint32_t rtt_ms, uint32_t most_ms)
{
    if (!stream || !stream->receiver)
        return PJ_ENOTSUP;
    const pj_mutex_guard lock(stream->receiver->mutex());
    // Waiting for a packet that is sent again takes a round trip, and one packet's length is
    // added. With 100 ms and 3 frames of 20 ms that is 160 ms, cut to 150 if `most_ms` is 150. A
    // round trip of 0, or one that reaches `most_ms`, sets the minimum to 0.
    const uint32_t wanted = rtt_ms + stream->receiver->frame_ms * stream->receiver->frames_per_packet;
    pjmedia_jbuf_set_min_delay(stream->receiver->jbuf, rtt_ms > 0 && rtt_ms < most_ms ? std::min(wanted, most_ms) : 0);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_stream_set_jbuf_discard_pct(pjmedia_stream* stream, int32_t percent)
{
    if (!stream || !stream->receiver)
        return pj_invalid_arg();
    const pj_mutex_guard lock(stream->receiver->mutex());
    // Kept in the settings as well as in the jitter buffer, under one lock, so that the two agree.
    stream->info.jbuf.discard_pct = percent;
    pjmedia_jbuf_set_discard_pct(stream->receiver->jbuf, percent);
    return PJ_SUCCESS;
}

void pjmedia_stream_set_fast_ramp_enabled(pjmedia_stream* stream, bool enabled)
{
    const audio_settings_guard lock(stream);
    stream->info.tuning.enable_fr_basic = enabled;
}

void pjmedia_stream_set_dtx_params(pjmedia_stream* stream, bool fast_remb, bool video_has_remb, bool send_levels,
                                   bool disable_remb)
{
    const audio_settings_guard lock(stream);
    pjmedia_stream_tuning& tuning = stream->info.tuning;
    tuning.enable_fast_remb = fast_remb;
    tuning.video_has_remb = video_has_remb;
    tuning.voice.send_audio_level = send_levels;
    tuning.disable_rtcp_remb = disable_remb;
    // The new settings are written first, since the steps from here on work with them; the parsers
    // are handed `tuning` directly. One guard spans it all, so nobody who takes it sees half of
    // the change.
    audio_stream_create_voice_tools(stream);
    if (stream->receiver)
        audio_stream_register_parsers(tuning);
    if (stream->sender)
        audio_stream_update_fast_remb(stream);
}

void pjmedia_stream_set_max_bwe_kbps(pjmedia_stream* stream, uint32_t kbps)
{
    const audio_settings_guard lock(stream);
    stream->info.tuning.rx_throttled_kbps = kbps;
}

// ---- questions ----

uint8_t pjmedia_stream_get_audio_level(const pjmedia_stream* stream)
{
    // The level is read atomically without a lock. A null stream counts as level 0.
    return stream ? stream->audio_level.load() : 0;
}

bool pjmedia_stream_is_speaker_detection_enabled(const pjmedia_stream* stream)
{
    if (!stream || !stream->receiver)
        return false;
    const pj_mutex_guard lock(stream->receiver->mutex());
    // Detection is on exactly when the receiver has a detector, so the pointer itself is the
    // answer.
    return stream->receiver->speaker;
}

int32_t pjmedia_stream_get_speaker_status(const pjmedia_stream* stream)
{
    return stream ? stream->speaker_status.load() : SPEAKER_SILENT;
}

bool pjmedia_stream_is_sfu(const pjmedia_stream* stream)
{
    // The mutex is shared and not part of the stream, so it can be taken before `stream` is
    // checked for null.
    const std::lock_guard lock(audio_rtcp_mutex());
    return stream && stream->info.is_sfu;
}

bool pjmedia_stream_has_reserve_bitrate(const pjmedia_stream* stream)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    // Any way of finding the score is enough, so AQS_BY_LOSS alone gives true.
    return stream && stream->info.tuning.aqs_config.aqs_bitmap != 0;
}

rbwe* pjmedia_stream_get_bwe(const pjmedia_stream* stream)
{
    return stream ? stream->info.receive_bwe : nullptr;
}

uint32_t pjmedia_stream_get_bwe_estimate(const pjmedia_stream* stream)
{
    // The estimator's answer is passed on as it is. It may be 0 or RBWE_NO_ESTIMATE, which
    // take_own_estimate() sorts out before storing, and callers have to do the same.
    return bwe_get_estimate(pjmedia_stream_get_bwe(stream));
}
