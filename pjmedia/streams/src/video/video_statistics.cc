/// What video streams count, and what they tell of it.

#include <algorithm>
#include <iterator>

#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/afb_module.h>
#include <pjmedia/loss_recovery.h>

#include "stream_rtcp.h"
#include "video/video_stream.h"

namespace {

// Gathers the counters of a video stream from its sender or receiver, its codec and its RTCP
// sessions, and resets them. A stream either sends or receives, and most functions branch on that
// or refuse the wrong half. What earlier streams counted lies in info.carried and is added to the
// copy handed out, so asking twice doesn't add it twice. Locks are nested in one order: the mutex
// of the half comes first, then packet_mutex, state_mutex or video_rtcp_mutex. The last functions
// feed freeze times, sorted by the peer's bandwidth, into the afb module.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;

// Works on a copy of the sender's counters, so that the carried errors are added to the copy
// alone: with 2 carried and 1 new, each call gives 3. The answers are atomic and counted by any
// thread, so they may be from slightly different moments.
pjmedia_vid_enc_stat sender_stat(const pjmedia_vid_stream* stream)
{
    video_sender* const sender = stream->sender;
    video_answers& answers = sender->answers;
    const pj_mutex_guard lock(sender->mutex);
    pjmedia_vid_enc_stat stat = sender->stat;
    std::ranges::copy(sender->codecs.until_now(), stat.codec_ms);
    stat.fatal_errors += stream->info.carried.enc_fatal_errors;
    stat.nacks = answers.nacks;
    stat.resent = answers.resent;
    stat.not_resent = answers.not_resent;
    stat.nack_fallbacks = answers.nack_fallbacks;
    stat.key_frame_requests = answers.key_frame_requests;
    // Taken inside the sender's mutex. Whoever holds state_mutex must therefore not ask for the
    // sender's mutex, or the two threads could wait for each other.
    const pj_mutex_guard state_lock(sender->state_mutex);
    stat.target = sender->figures.targets.until_now();
    return stat;
}

pjmedia_vid_dec_stat receiver_stat(pjmedia_vid_stream* stream)
{
    const pj_mutex_guard lock(stream->receiver->mutex());
    pjmedia_vid_dec_stat stat = stream->receiver->stat;
    stat.fatal_errors += stream->info.carried.dec_fatal_errors;
    std::ranges::copy(stream->receiver->first_seconds.bytes, stat.initial_bytes);
    stat.first_packet_at = stream->receiver->first_seconds.start;
    stat.switches.is_waiting = stream->receiver->layers.waits_for_key_frame;
    const std::lock_guard sessions(video_rtcp_mutex());
    // True only if there is a retransmission requester and at least one bit of its configuration
    // is set. Otherwise its figures are left as they were copied.
    stat.has_retxr = stream->retxr && stream->retxr->config.enabled_bitmask;
    if (stat.has_retxr)
        ko_rtcp_pkt_retxr_get_stat(stream->retxr, &stat.retxr);
    return stat;
}

/// What a session counts, with that of the streams before.
void add_carried(const pjmedia_rtcp_stat& carried, pjmedia_rtcp_stat* stat)
{
    // Of what was sent, the loss alone is carried over. The packets and bytes sent stay those of
    // the present session.
    stat->tx.lost += carried.tx.lost;
    stat->rx.packets += carried.rx.packets;
    stat->rx.bytes += carried.rx.bytes;
    stat->rx.payload_bytes += carried.rx.payload_bytes;
    stat->rx.lost += carried.rx.lost;
    stat->rx.discarded += carried.rx.discarded;
    const pjmedia_rtcp_packet_stat& before = carried.rtcp;
    // Pointers to members let one loop add both directions of six kinds of feedback. With 3 PLIs
    // sent before and 2 now, the sum is 5. A new kind has to be listed here to be carried.
    for (const auto kind :
         {&pjmedia_rtcp_packet_stat::pli, &pjmedia_rtcp_packet_stat::fir, &pjmedia_rtcp_packet_stat::rpsi,
          &pjmedia_rtcp_packet_stat::nack, &pjmedia_rtcp_packet_stat::npsi, &pjmedia_rtcp_packet_stat::remb}) {
        (stat->rtcp.*kind).sent += (before.*kind).sent;
        (stat->rtcp.*kind).received += (before.*kind).received;
    }
    stat->rtcp.npsi_without_nack += before.npsi_without_nack;
}

}  // namespace

// ---- RTCP ----

pj_status_t pjmedia_vid_stream_get_rtcp_stat(const pjmedia_vid_stream* stream, pjmedia_rtcp_stat* out)
{
    // Takes the session of the first peer. This call also checks both arguments for null, so the
    // stream may be touched only after it succeeded.
    const pj_status_t status = pjmedia_vid_stream_get_rtcp_stat_no_accumulate(stream, 0, out);
    if (status == PJ_SUCCESS)
        add_carried(stream->info.carried.rtcp, out);
    return status;
}

pj_status_t ko_media_control_get_combined_vid_stat(const pjmedia_vid_stream* stream, pjmedia_rtcp_stat* out)
{
    const pj_status_t status = pjmedia_vid_stream_get_rtcp_stat(stream, out);
    if (status != PJ_SUCCESS)
        return status;
    // The lock was released when the call above returned, so the peers may have changed since.
    // Hence their count is checked again before the first one is used.
    const std::lock_guard lock(video_rtcp_mutex());
    if (stream->peer_count > 0)
        use_media_control_stats(video_stats_server(stream), stream->peers[0].session->peer_ssrc,
                                stream->info.approximates_loss, out);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_get_rtcp_stat_no_accumulate(const pjmedia_vid_stream* stream, size_t index,
                                                           pjmedia_rtcp_stat* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    const std::lock_guard lock(video_rtcp_mutex());
    // Comes before the check of the index, so that index 0 without peers means "not ready" and not
    // "invalid". With two peers, index 2 is invalid.
    if (stream->peer_count == 0)
        return PJ_ENOTREADY;
    return index < stream->peer_count ? pjmedia_rtcp_get_stat(stream->peers[index].session, out) : pj_invalid_arg();
}

pj_status_t pjmedia_vid_stream_get_feedback_stat(const pjmedia_vid_stream* stream, pjmedia_vid_feedback_stat* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    const std::lock_guard lock(video_rtcp_mutex());
    if (stream->peer_count == 0)
        return PJ_ENOTREADY;
    // A reference and not a copy, so it must not be used once the lock is gone. The loss ratio
    // read from it is the one that pjmedia_vid_stream_set_rtcp_tfb_stat stores.
    const pjmedia_rtcp_session& session = *stream->peers[0].session;
    *out = {.sent = session.transport_feedback.stat,
            .local_loss = session.transport_feedback.sent_loss_ratio,
            .local_loss_average = session.transport_feedback.sent_loss_ratio_average,
            .start = session.stat.start,
            .last_arrival = session.transport_feedback.last_arrival};
    return PJ_SUCCESS;
}

uint32_t pjmedia_vid_stream_get_cur_rx_bitrate(const pjmedia_vid_stream* stream)
{
    const std::lock_guard lock(video_rtcp_mutex());
    // 0 also stands for a null stream, for no peer and for more than one, so it doesn't prove that
    // nothing arrives.
    return stream && stream->peer_count == 1 ? pjmedia_rtcp_get_rx_bitrate(stream->peers[0].session) : 0;
}

// ---- the stream ----

void pjmedia_vid_stream_get_stat(pjmedia_vid_stream* stream, vid_stream_carried_stat* out)
{
    // The result starts as the carried figures, and then those of this stream's direction are
    // replaced. A receiver thus hands on the sending times and errors of earlier streams
    // unchanged, and without peers the RTCP figures stay the carried ones.
    const vid_stream_carried_stat before = stream->info.carried;
    *out = before;
    if (pjmedia_vid_stream_get_rtcp_stat(stream, &out->rtcp) != PJ_SUCCESS)
        PJ_LOG(4, SENDER, "rtcp stats not accumulated");
    const uint32_t active_ms = pjmedia_vid_stream_get_total_active_time(stream);
    const pj_mutex_guard lock(stream->mutex());
    if (const video_receiver* receiver = stream->receiver) {
        out->dec_active_ms = active_ms;
        out->dec_fatal_errors = receiver->stat.fatal_errors + before.dec_fatal_errors;
        return;
    }
    video_sender* sender = stream->sender;
    out->enc_active_ms = active_ms;
    out->enc_fatal_errors = sender->stat.fatal_errors + before.enc_fatal_errors;
    // The RTP sessions are guarded by packet_mutex, which is taken inside the stream's mutex here
    // as in vid_stream_reset_stat.
    const pj_mutex_guard packet_lock(sender->packet_mutex);
    // Keeps the low 16 bits, the number that stands in the packet itself: an extended 0x12345
    // becomes 0x2345.
    const auto last = [](const pjmedia_rtp_session& rtp) { return static_cast<uint16_t>(rtp.out_extended_seq); };
    out->last_tx_seq[0] = last(sender->rtp.media);
    out->last_tx_seq[1] = last(sender->rtp.fec);
    out->last_tx_seq[2] = last(sender->rtp.nack);
}

pj_status_t pjmedia_vid_stream_get_stream_stat(pjmedia_vid_stream* stream, pjmedia_vid_stream_stat* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    if (stream->destroying) {
        PJ_LOG(2, SENDER, "pjmedia_vid_stream_get_stream_stat: video stream is destroying");
        return PJ_ENOTREADY;
    }
    *out = {};
    video_channel* channel = stream->channel();
    uint32_t active_ms = 0;
    {
        // Released before sender_stat is called, since that takes the sender's mutex first and
        // state_mutex second. Holding this one across the call would turn the order round.
        const pj_mutex_guard lock(channel->state_mutex);
        // The running time has to be noted before the sum is read, or the sum would lag behind.
        video_note_active_time(channel);
        active_ms = static_cast<uint32_t>(channel->active_ms.current.sum);
    }
    if (video_sender* sender = stream->sender) {
        out->enc = sender_stat(stream);
        out->enc.active_ms = active_ms;
        out->enc.is_paused = !stream->is_running();
        // The sizes are guarded by packet_mutex, not by the sender's mutex that sender_stat took
        // and has released by now.
        const pj_mutex_guard lock(sender->packet_mutex);
        out->resolution = sender->sizes.until_now();
    } else {
        out->dec = receiver_stat(stream);
        out->dec.active_ms = active_ms;
        out->dec.is_paused = !stream->is_running();
    }
    pjmedia_vid_codec_get_stat(stream->codec, stream->info.dir, &out->codec);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_snapshot_codec_stats(pjmedia_vid_stream* stream, uint32_t fmt_id,
                                                    pjmedia_vid_codec_stats* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    const auto snapshot = stream->codec->op->snapshot_stat;
    // Codecs may leave this operation out, and the caller then gets PJ_ENOTSUP.
    return snapshot ? snapshot(stream->codec, stream->info.dir, fmt_id, out) : PJ_ENOTSUP;
}

pj_status_t pjmedia_vid_stream_get_rc_stat(pjmedia_vid_stream* stream, pjmedia_vid_rc_stat* out)
{
    video_sender* sender = stream ? stream->sender : nullptr;
    if (!sender || !out)
        return pj_invalid_arg();
    *out = {};
    out->active_ms = pjmedia_vid_stream_get_total_active_time(stream);
    out->pause_types = sender->pauses;
    // Derived from the copy and not from the sender again, so that both fields agree even if a
    // pause begins or ends meanwhile.
    out->is_paused = out->pause_types != 0;
    const pj_mutex_guard lock(sender->state_mutex);
    out->packets_per_frame = sender->figures.packets_per_frame;
    out->fps = sender->figures.input.per_second();
    out->frame_rate = sender->figures.sent_rate;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_get_encoder_report(pjmedia_vid_stream* stream, rc_encoder_report* out)
{
    if (!stream || !stream->sender || !out)
        return pj_invalid_arg();
    {
        // The block ends the lock before the active time is asked for, so that call runs without
        // state_mutex held.
        const pj_mutex_guard lock(stream->sender->state_mutex);
        *out = stream->sender->figures.encoder.report();
    }
    out->msec = pjmedia_vid_stream_get_total_active_time(stream);
    return PJ_SUCCESS;
}

// Merged streams count as paused only if all of them are. Paused for 0x1 and paused for 0x2 gives
// paused for 0x3, but one running stream clears both fields. So begin with the figures of a real
// stream: an empty one isn't paused, and the result never would be. The other fields of `stat`
// stay as they are.
void pjmedia_vid_rc_stat_merge(const pjmedia_vid_rc_stat& other, pjmedia_vid_rc_stat* stat)
{
    stat->is_paused &= other.is_paused;
    stat->pause_types = stat->is_paused ? stat->pause_types | other.pause_types : 0;
}

void pjmedia_vid_stream_reset_rc_counters(pjmedia_vid_stream* stream)
{
    if (!stream || !stream->sender)
        return;
    const pj_mutex_guard lock(stream->sender->state_mutex);
    // Only the packets per frame begin anew. The frame rates and the encoder's meter go on.
    stream->sender->figures.packets_per_frame = {};
}

pj_status_t pjmedia_vid_stream_get_jbuf_state(pjmedia_vid_stream* stream, pjmedia_vid_jbuf_state* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    if (!stream->receiver)
        return PJ_ENOTSUP;
    const pj_mutex_guard lock(stream->receiver->mutex());
    pjmedia_vid_jbuf_get_state(stream->receiver->jbuf, out);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_take_loss_stats(pjmedia_vid_stream* stream, plrh_stats* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    if (!stream->receiver)
        return PJ_ENOTSUP;
    // One time serves for reading and resetting, both under one lock. So the next interval begins
    // exactly where this one ended, and no loss falls between them or is counted twice.
    const pj_timestamp now = pj_now();
    const pj_mutex_guard lock(stream->receiver->mutex());
    *out = plrh_get_stats(stream->receiver->losses, now);
    plrh_reset_stats(stream->receiver->losses, now);
    return PJ_SUCCESS;
}

// Resets in separate steps: the half's counters, the codec, the active time, then the RTCP
// interval. Each step takes and releases its own lock, so a reader in between can see some figures
// reset and others not yet.
pj_status_t vid_stream_reset_stat(pjmedia_vid_stream* stream)
{
    if (!stream)
        return pj_invalid_arg();
    video_channel* channel = stream->channel();
    {
        const pj_mutex_guard lock(stream->mutex());
        if (video_sender* sender = stream->sender) {
            const pjmedia_vid_enc_stat before = sender->stat;
            sender->stat = {};
            // The weight would be lost with the assignment above, so it is put back while the
            // measured times stay cleared.
            sender->stat.encode_ms.weight = before.encode_ms.weight;
            sender->stat.sent.count = before.sent.count;  // references are counted by it
            for (std::atomic<uint32_t>* each :
                 {&sender->answers.nacks, &sender->answers.resent, &sender->answers.not_resent,
                  &sender->answers.nack_fallbacks, &sender->answers.key_frame_requests})
                *each = 0;
            // sender_stat adds this to its own count, so errors of earlier streams would show up
            // again if it were kept.
            stream->info.carried.enc_fatal_errors = 0;
            const pj_mutex_guard packet_lock(sender->packet_mutex);
            sender->sizes.begin_anew();
        } else {
            const pjmedia_vid_dec_stat before = stream->receiver->stat;
            stream->receiver->stat = {};
            stream->receiver->stat.decode_started_at = before.decode_started_at;  // once for each stream
            // Both pause counts run on across a reset, like the start of decoding.
            stream->receiver->stat.peer_vid_pause_count = before.peer_vid_pause_count;
            stream->receiver->stat.render_pause_count = before.render_pause_count;
            pjmedia_vid_jbuf_reset_stat(stream->receiver->jbuf);
        }
    }
    if (stream->codec->op->reset_stat)
        stream->codec->op->reset_stat(stream->codec);
    {
        const pj_mutex_guard lock(channel->state_mutex);
        // Noted first, so that the time up to now goes into the figure that is dropped and not
        // into the next one.
        video_note_active_time(channel);
        channel->active_ms.current = {};
        if (stream->sender)
            stream->sender->figures.targets.begin_anew();
    }
    const std::lock_guard lock(video_rtcp_mutex());
    // By now the counters above have been reset, so this error tells only that there was no RTCP
    // session to go with them.
    if (stream->peer_count == 0)
        return PJ_EINVALIDOP;
    // Only a receiver's session begins a new interval, and only that of the first peer. For a
    // sender the sessions stay untouched.
    if (stream->receiver)
        pjmedia_rtcp_reset_interval_stats(stream->peers[0].session);
    return PJ_SUCCESS;
}

// ---- by the peer's quality ----

void video_update_afb_module(pjmedia_vid_stream* stream)
{
    // Needs a stream that receives, as the receiver is used without a check once the interval is
    // above 0. An interval of 0 or less turns the module off.
    video_receiver* receiver = stream->receiver;
    const pjmedia_vid_stream_tuning& tuning = stream->info.tuning;
    if (tuning.afb_interval <= 0)
        return;
    // Two bounds make three buckets: with 300 and 900, values fall below 300, between the two, or
    // above 900. Another bound needs a higher bucket count too.
    const afb_event_desc desc = {.event_id = VIDEO_AFB_FREEZE,
                                 .bucket_count = 3,
                                 .bounds = {double(tuning.peer_low_bwe), double(tuning.peer_high_bwe)},
                                 .counter_count = 1,
                                 .kinds = {AFB_FREEZE_TIME}};
    const auto interval = static_cast<uint32_t>(tuning.afb_interval);
    // A module that exists is begun again with the new interval and bounds. Creating another would
    // take more memory from the stream's pool, which gives nothing back until it is released as a
    // whole.
    if (receiver->afb) {
        PJ_LOG(3, SENDER, "resetting afb stats");
        ko_afb_module_begin(receiver->afb, interval, {&desc, 1});
    } else if (ko_afb_module_create(stream->pool, interval, {&desc, 1}, &receiver->afb) != PJ_SUCCESS) {
        PJ_LOG(3, SENDER, "Failed to initialize video afb module");
    }
}

ko_afb_module* pjmedia_vid_stream_get_afb_module(const pjmedia_vid_stream* stream)
{
    if (!stream || !stream->receiver)
        return nullptr;
    const pj_mutex_guard lock(stream->receiver->mutex());
    return stream->receiver->afb;
}

pj_status_t pjmedia_vid_stream_afb_add_event(pjmedia_vid_stream* stream, int32_t event_id, double value)
{
    constexpr uint32_t ALL_FREEZES = 1;
    if (!stream || !stream->receiver)
        return pj_invalid_arg();
    ko_afb_module* const module = pjmedia_vid_stream_get_afb_module(stream);
    // The interval is checked as well, because a module made earlier stays in place when the
    // interval is later 0 or less.
    if (!module || stream->info.tuning.afb_interval <= 0)
        return PJ_ENOTSUP;
    // An unknown event is logged and dropped but still counts as success, so the caller can't tell
    // it from one that was added.
    if (event_id != VIDEO_AFB_FREEZE) {
        PJ_LOG(3, SENDER, "event_id %d not defined", event_id);
        return PJ_SUCCESS;
    }
    uint32_t frozen_ms = 0;
    // Without a freeze time there is nothing to add, and the event is passed over without an
    // error.
    if (ko_system_context_video_quality_value(ALL_FREEZES, &frozen_ms) != PJ_SUCCESS)
        return PJ_SUCCESS;
    const double counter = frozen_ms;
    const pj_timestamp now = pj_now();
    // One counter is passed, matching the single AFB_FREEZE_TIME that video_update_afb_module
    // declares. `value` is what the two bandwidth bounds there sort, so it has to be in their
    // unit.
    return ko_afb_module_update_counter(module, VIDEO_AFB_FREEZE, value, {&counter, 1}, now);
}
