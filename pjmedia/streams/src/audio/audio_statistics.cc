/// What audio streams tell about themselves.

#include <algorithm>
#include <array>
#include <utility>

#include <pj/log.h>
#include <pj/math.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/afb_module.h>
#include <pjmedia/codec.h>
#include <pjmedia/sample_file.h>

#include "audio_stream.h"
#include "stream_rtcp.h"

namespace {

// Gathers what an audio stream has counted and measured, from its sending half, its receiving
// half, the RTCP sessions and the codec, and hands it out as structs, rates, log lines or sample
// files. Readers take the lock of the part they read. Where several parts are needed, the locks
// are taken one after the other or all at once through audio_settings_guard. A snapshot of the
// counters feeds both the log and the codec statistics, and a reset logs that snapshot before it
// sets the counters to zero.
constexpr char const* SENDER = AUDIO_STREAM_SENDER;

void log_dtx(const char* direction, const pjmedia_dtx_stat& dtx)
{
    PJ_LOG(3, SENDER,
           "DTX %s Stats: duration = %ums, dtx_total_count = %u, dtx_full_count = %u, byte_frames = %u, "
           "total_frame_count = %u",
           direction, dtx.duration_ms, dtx.periods, dtx.full_periods, dtx.byte_frames, dtx.frames);
}

// Works on a copy of the counters, so the numbers in its lines belong together. Lines about NACK
// and RTX appear just for streams where these are set up; the others are written even when they
// are zero.
void log_sender(const pjmedia_stream* stream, const pjmedia_stream_tx_counters& tx)
{
    if (stream->info.tuning.nack.is_on) {
        PJ_LOG(3, SENDER, "Audio NACK Tx Stats: rtp_retransmit_sent_count = %u, rtp_retransmit_fail_count = %u",
               tx.retransmits_sent, tx.retransmits_failed);
        PJ_LOG(3, SENDER,
               "Audio NACK Tx Errors: fail_too_many = %u, fail_not_found = %u fail_pkt_ignore = %u, fail_unknown = %u",
               tx.failed_too_many, tx.failed_not_found, tx.failed_ignored, tx.failed_other);
    }
    if (stream->sender->rtx_interval_ms)
        PJ_LOG(3, SENDER, "Audio RTX Tx Stats: resend_interval = %u, pkts_sent = %u, pkts_failed_to_send = %u",
               stream->sender->rtx_interval_ms, tx.rtx_sent, tx.rtx_failed);
    PJ_LOG(3, SENDER, "%s Audio ULP FEC (oob) Stats: encoded_ulp_fec_frames = %u", stream->name, tx.ulp_fec_packets);
    PJ_LOG(3, SENDER, "Audio in-band FEC Stats: encoded_fec_frames = %u", tx.inband_fec_frames);
    log_dtx("Tx", tx.dtx);
    // A reference to an array of exactly six: if the number of durations changes, this no longer
    // compiles, and the format string below has to follow.
    const uint32_t(&ms)[6] = tx.bitrates.ms;
    PJ_LOG(3, SENDER, "Encoder target bitrate durations upto 6/10/15/20/30/30+ kbps: %u/%u/%u/%u/%u/%u ms, drops: %u",
           ms[0], ms[1], ms[2], ms[3], ms[4], ms[5], tx.bitrates.drops);
}

// Each category is an index into the receiver's gaps, and its label goes in front of the same log
// line. Labels end with a space because the format has none after them; the total has an empty
// one.
constexpr struct {
    audio_frame_loss_category category;
    const char* label;
} GAP_LINES[] = {
    {AUDIO_GAP_ALL, ""},
    {AUDIO_GAP_VOICE_TO_VOICE, "Voice to Voice "},
    {AUDIO_GAP_NACK_SUCCESS, "NACK Success "},
    {AUDIO_GAP_NACK_FAILURE, "NACK Failure "},
    {AUDIO_GAP_DISORDER_SUCCESS, "Disorder Prefetch Success "},
    {AUDIO_GAP_DISORDER_FAILURE, "Disorder Prefetch Failure "},
    {AUDIO_GAP_PURE_LOSS, "Pure Loss "},
    {AUDIO_GAP_OTHER, "Other "},
};

void log_receiver(const pjmedia_stream* stream, const pjmedia_stream_rx_counters& rx)
{
    if (stream->info.tuning.nack.is_on)
        PJ_LOG(3, SENDER,
               "Audio NACK Rx Stats: nack_req_pkts_sent = %u, nack_req_pkts_recvd = %u, rtp_retransmit_req_count = %u, "
               "rtp_retransmit_recvd_count = %u, rtp_retransmit_discard_count = %u",
               rx.nacks_sent, 0U, rx.retransmits_requested, rx.retransmits_received, rx.retransmits_discarded);
    for (const auto& line : GAP_LINES) {
        const pjmedia_audio_gaps& gaps = rx.gaps[line.category];
        PJ_LOG(3, SENDER,
               "%sAudio Frame Loss Stats: audio_loss_period_count = %u, frame_loss_interval = %d, frame loss "
               "(total/1x/2x/4x/8x/last): %u/%u/%u/%u/%u/%u",
               line.label, gaps.count, 120, gaps.total_ms, gaps.ms_1x, gaps.ms_2x, gaps.ms_4x, gaps.ms_8x,
               gaps.last_ms);
    }
    PJ_LOG(3, SENDER, "Audio RTX Rx Stats: pkts_processed = %u, pkts_discarded = %u", rx.late_packets,
           rx.late_discarded);
    PJ_LOG(3, SENDER, "%s Audio ULP FEC (oob) Stats: decoded_ulp_fec_frames = %u", stream->name, rx.ulp_fec_packets);
    PJ_LOG(3, SENDER, "Audio in-band FEC Stats: decoded_fec_frames = %u", rx.inband_fec_frames);
    log_dtx("Rx", rx.dtx);
    if (stream->info.tuning.aqs_config.aqs_bitmap)
        PJ_LOG(3, SENDER, "%s AQS Stats: total_aqs_msg_sent = %u", stream->name, rx.aqs_sent);
}

/// The only session of a stream; none when there are several.
pjmedia_rtcp_session* only_session(const pjmedia_stream* stream, const char* caller) PJ_UNDER(audio_rtcp_mutex())
{
    // Several sessions give none as well, but without a log line. The caller holds the mutex, so
    // the count can't change between the two checks, and it must keep holding it while it uses the
    // result.
    if (stream->peer_count == 0)
        PJ_LOG(3, SENDER, "%s: no RTCP session associated with this stream", caller);
    return stream->peer_count == 1 ? stream->peers[0].session : nullptr;
}

// Pairs a running value with the file that its samples go to. The pointer leads into the session's
// own statistics, so it is good just as long as that session.
struct time_series {
    running_stat* stat;
    pjmedia_sample_file file;
};
// Opening and closing both go through this list, so a series added here is also closed. The caller
// holds the RTCP mutex, as the values belong to a session.
std::array<time_series, 4> time_series_of(pjmedia_rtcp_stat* stat)
{
    return {{{&stat->rtt.normalised.total, kSamplesOfRtt},
             {&stat->rx.jitter.total, kSamplesOfJitter},
             {&stat->rtcp.remb_sent_value.total, kSamplesOfOwnEstimate},
             {&stat->tx.remb.total, kSamplesOfPeerEstimate}}};
}

}  // namespace

// ---- RTCP ----

pj_status_t pjmedia_stream_get_rtcp_stat(const pjmedia_stream* stream, pjmedia_rtcp_stat* out)
{
    // Index 0 means the first peer, also when the stream has several.
    return pjmedia_stream_get_rtcp_stat_no_accumulate(stream, 0, out);
}

pj_status_t pjmedia_stream_get_rtcp_stat_no_accumulate(const pjmedia_stream* stream, size_t index,
                                                       pjmedia_rtcp_stat* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    // Taken before the count is read: peers change under this mutex, so an index that passes the
    // check still names a session when it is used below.
    const std::lock_guard lock(audio_rtcp_mutex());
    if (stream->peer_count == 0) {
        PJ_LOG(3, SENDER, "pjmedia_stream_get_rtcp_stat: no RTCP session associated with this stream");
        return PJ_ENOTFOUND;
    }
    // With two peers the indexes 0 and 1 are good, and 2 ends here. No peers at all is told apart
    // from this as PJ_ENOTFOUND.
    if (index >= stream->peer_count)
        return PJ_EINVAL;
    return pjmedia_rtcp_get_stat_selected(stream->peers[index].session, out);
}

pj_status_t ko_media_control_get_combined_aud_stat(const pjmedia_stream* stream, pjmedia_rtcp_stat* out)
{
    // Checks both pointers too, so nothing below needs to. It gives the mutex back when it
    // returns.
    const pj_status_t status = pjmedia_stream_get_rtcp_stat(stream, out);
    if (status != PJ_SUCCESS)
        return status;
    // Between the call above and this lock the last peer may have gone, so the count is looked at
    // once more. In that case the result stays as RTCP told it.
    const std::lock_guard lock(audio_rtcp_mutex());
    if (stream->peer_count > 0)
        use_media_control_stats(audio_stats_server(stream), stream->peers[0].session->peer_ssrc,
                                stream->info.approximates_loss, out);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_stream_get_stat(const pjmedia_stream* stream, pjmedia_stream_stat* out)
{
    // A missing stream is turned into an error in here, which is why the check for null can come
    // after it. The RTCP mutex is free again before the sender's cache is locked, as the order of
    // locks demands.
    const pj_status_t status = pjmedia_stream_get_rtcp_stat(stream, &out->rtcp);
    // Without a sending half the sequence numbers in the result are left as they were.
    if (!stream || !stream->sender)
        return status;
    const ko_stream_cache_guard lock(stream->sender->cache);
    size_t i = 0;
    // The order here fixes the places in last_tx_seq: media is 0, error correction 1, repeated
    // packets 2. Extended numbers are cut to the 16 bits that a packet carries, so 65538 is told
    // as 2. They are filled in even when the RTCP part failed, and the status still tells of that
    // failure.
    for (const pjmedia_rtp_session* rtp :
         {&stream->sender->rtp.media, &stream->sender->rtp.fec, &stream->sender->rtp.nack})
        out->last_tx_seq[i++] = static_cast<uint16_t>(rtp->out_extended_seq);
    return status;
}

// ---- rates ----

uint32_t get_cur_rx_bitrate(const pjmedia_stream* stream)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    const pjmedia_rtcp_session* session = only_session(stream, "get_cur_rx_bitrate");
    // Zero may mean that nothing arrives, or that there is no session or more than one.
    return session ? pjmedia_rtcp_get_rx_bitrate(session) : 0;
}

uint32_t get_cur_tx_bitrate(const pjmedia_stream* stream)
{
    const std::lock_guard lock(audio_rtcp_mutex());
    // Other than for the receiving rate, several peers are no obstacle: the meter is read through
    // the first one's session.
    if (!stream->sender || stream->peer_count == 0)
        return 0;
    const pj_timestamp now = pj_now();
    return sliding_window_meter_get_rate(&stream->peers[0].session->sender->sent.meter, &now);
}

// Measures what was sent since the last call and holds it within bounds. Every call that gets past
// the first check begins a new interval, so the result depends on how often it is asked.
uint32_t pjmedia_stream_get_min_send_bitrate(pjmedia_stream* stream)
{
    constexpr uint32_t TALKING = 15'000, SILENT = 10'000, MOST = 50'000;
    if (!stream || !stream->sender)
        return TALKING;
    audio_sender* sender = stream->sender;
    // Bytes of RTP belong to the sender's lock and those of RTCP to the sessions' mutex; this
    // holds both, so the sum and the marks of the last query fit together.
    const audio_settings_guard lock(stream);
    const pj_timestamp now = pj_now();
    const uint32_t bytes = sender->counters.rtp_bytes + stream->rtcp_bytes;
    // Unsigned arithmetic keeps the difference right when the sum overflows: from 4294967000 to
    // 704 it is 1000 bytes.
    const uint32_t new_bytes = bytes - std::exchange(sender->bitrate.bytes_at_last_query, bytes);
    const pj_timestamp last = std::exchange(sender->bitrate.last_query, now);
    // The first query has no interval to measure. Its marks are stored already, so the next one
    // can.
    if (last.u64 == 0)
        return TALKING;
    const uint32_t msec = pj_elapsed_msec(&last, &now);
    // Bytes times 8 bits times 1000 ms: 2500 bytes in 1000 ms make 20000 bit/s. With 32 bits the
    // product would overflow from 536871 bytes on. Two queries in the same millisecond give 0
    // rather than a division by zero.
    const auto rate = msec ? static_cast<uint32_t>(uint64_t{new_bytes} * 8000 / msec) : 0;
    // A measured 12000 becomes 15000 while the user talks and stays 12000 in silence; 80000
    // becomes 50000.
    return std::clamp(rate, stream->speaker_status == SPEAKER_TALKING ? TALKING : SILENT, MOST);
}

// Time is booked when a bitrate ends: each call credits the time since the previous one to the
// bitrate that held until now, then remembers the new one. It takes no lock itself, though it
// changes counters that readers copy under the sender's cache lock.
void audio_stream_note_bitrate(audio_sender* sender, uint32_t bitrate)
{
    if (bitrate == 0)
        return;
    const pj_timestamp now = pj_now();
    pjmedia_bitrate_durations& durations = sender->counters.bitrates;
    // Zero means that no bitrate was noted yet, so there is no time to credit.
    if (sender->bitrate.present) {
        // Finds the first bound that isn't below the bitrate. One equal to a bound counts as up to
        // it, and one above all bounds lands in the entry after the last.
        const auto* bound = std::ranges::lower_bound(pjmedia_bitrate_durations::BOUNDS, sender->bitrate.present);
        durations.ms[bound - std::begin(pjmedia_bitrate_durations::BOUNDS)] +=
            pj_elapsed_msec(&sender->bitrate.since, &now);
    }
    // The peak counter keeps the running number of drops; the statistics get a copy of it, not an
    // increment.
    peak_counter_update(&sender->bitrate.peaks, bitrate);
    durations.drops = sender->bitrate.peaks.count;
    sender->bitrate.present = bitrate;
    sender->bitrate.since = now;
}

// ---- the rest ----

pj_status_t pjmedia_stream_get_jbuf_state(pjmedia_stream* stream, pjmedia_jbuf_state* out)
{
    if (!stream || !stream->receiver)
        return PJ_ENOTSUP;
    const pj_mutex_guard lock(stream->receiver->mutex());
    pjmedia_jbuf_query_state(stream->receiver->jbuf, out);
    return PJ_SUCCESS;
}

// `dirs` reaches just the codec. What the stream counts itself is filled in for both directions,
// before the codec is asked.
pj_status_t pjmedia_stream_get_codec_stat(pjmedia_stream* stream, uint32_t dirs, pjmedia_codec_stat* out)
{
    if (!stream || !out)
        return pj_invalid_arg();
    const pjmedia_stream_counters counters = pjmedia_stream_get_counters(stream);
    out->enc.fec_ext_frames = counters.tx.fec_ext_frames;
    out->enc.fec_ext_bytes = counters.tx.fec_ext_bytes;
    out->enc.frames_per_packet = pjmedia_stream_get_frames_per_packet(stream);
    out->dec.fec_ext_frames = counters.rx.fec_ext_frames;
    out->dec.fec_ext_bytes = counters.rx.fec_ext_bytes;
    return stream->codec->op->get_stats(stream->codec, dirs, out);
}

// Locks each half for its own copy and lets go before the next, so the order of locks is kept, but
// the halves may be from slightly different moments.
pjmedia_stream_counters pjmedia_stream_get_counters(const pjmedia_stream* stream)
{
    pjmedia_stream_counters counters;
    if (stream->sender) {
        const ko_stream_cache_guard lock(stream->sender->cache);
        counters.tx = stream->sender->counters;
    }
    if (stream->receiver) {
        const pj_mutex_guard lock(stream->receiver->mutex());
        counters.rx = stream->receiver->counters;
        // An outage that still lasts is added to the copy alone. The receiver's counters don't
        // have it yet, so asking again doesn't count it twice.
        audio_stream_count_present_gap(stream, counters.rx.gaps);
    }
    // RTCP bytes are one number for the whole stream. They go to the sending half if there is one,
    // else to the receiving half, so adding both halves doesn't count them twice.
    const std::lock_guard lock(audio_rtcp_mutex());
    (stream->sender ? counters.tx.rtcp_bytes : counters.rx.rtcp_bytes) = stream->rtcp_bytes;
    return counters;
}

void pjmedia_stream_log_stats(const pjmedia_stream* stream)
{
    const pjmedia_stream_counters counters = pjmedia_stream_get_counters(stream);
    if (stream->receiver)
        log_receiver(stream, counters.rx);
    if (stream->sender)
        log_sender(stream, counters.tx);
}

pj_status_t stream_reset_stat(pjmedia_stream* stream)
{
    // Held from the log to the last reset, so that nothing is counted in between and lost from
    // both.
    const audio_settings_guard settings(stream);
    // Without a peer nothing is logged or reset, since the receiving part below needs the first
    // session.
    if (stream->peer_count == 0) {
        PJ_LOG(3, SENDER, "stream_reset_stat: no RTCP session associated with this stream");
        return PJ_EINVALIDOP;
    }
    // Takes the same locks again on this thread, so each of them must let its holder in a second
    // time.
    pjmedia_stream_log_stats(stream);
    if (audio_receiver* receiver = stream->receiver) {
        pjmedia_rtcp_reset_interval_stats(stream->peers[0].session);
        aqs_calc_reset(&receiver->quality.calc);
        pjmedia_jbuf_reset_stat(receiver->jbuf);
        if (receiver->capping.is_on)
            receiver->capping.start = pj_now();
        receiver->counters = {};
        const pj_timestamp now = pj_now();
        // The end isn't moved back: if it lies ahead of now, it stays.
        receiver->playout.end.u64 = std::max(receiver->playout.end.u64, now.u64);  // what was missing so far is told
    }
    if (audio_sender* sender = stream->sender) {
        sender->counters = {};
        // Has to fall together with the counters. With a mark of 5000 left and 1000 new bytes, the
        // unsigned difference would be 4294963296, and the next rate would jump to its upper
        // bound.
        sender->bitrate.bytes_at_last_query = 0;
        peak_counter_init(&sender->bitrate.peaks);
    }
    stream->rtcp_bytes = 0;
    // Comes last, so a codec that fails makes the result an error while the stream's own counters
    // are already at zero.
    return stream->codec->op->reset_stats(stream->codec);
}

ko_afb_module* pjmedia_stream_get_afb_module(const pjmedia_stream* stream)
{
    if (!stream || !stream->receiver)
        return nullptr;
    // Covers the reading of the pointer, not what the caller does with it later.
    const pj_mutex_guard lock(stream->receiver->mutex());
    return stream->receiver->afb;
}

pj_status_t pjmedia_stream_afb_add_event(pjmedia_stream* stream, int32_t event_id, double peer_bandwidth)
{
    if (!stream || !stream->receiver)
        return PJ_EIGNORED;
    const pj_mutex_guard lock(stream->receiver->mutex());
    // Module and setting are looked at under the receiver's lock, which is enough to read
    // settings. Any other event is ignored, not treated as a fault.
    if (!stream->receiver->afb || stream->info.tuning.afb_interval <= 0 || event_id != AUDIO_AFB_PEER_BANDWIDTH)
        return PJ_EIGNORED;
    pjmedia_jbuf_state state;
    pjmedia_jbuf_query_state(stream->receiver->jbuf, &state);
    // Frames that were lost and times when the buffer was empty count alike; the sum goes along
    // with the bandwidth as a list of one value.
    const double missing = state.lost + state.empty;
    const pj_timestamp now = pj_now();
    return ko_afb_module_update_counter(stream->receiver->afb, AUDIO_AFB_PEER_BANDWIDTH, peer_bandwidth, {&missing, 1},
                                        now);
}

pj_status_t log_time_series(pjmedia_stream* stream, const char* directory, pj_timestamp begun)
{
    const audio_settings_guard settings(stream);
    // Needs the RTCP mutex, which the guard above holds.
    pjmedia_rtcp_session* session = only_session(stream, "log_time_series");
    if (!session || !stream->receiver)
        return PJ_EINVALIDOP;
    // One failure doesn't stop the rest: `&=` still evaluates its right side. If one of the five
    // files can't be opened, the result is PJ_EBUG while the other four are open, and
    // close_time_series() is still needed.
    bool is_open = pjmedia_jbuf_open_delay_log(stream->receiver->jbuf, directory, begun) == PJ_SUCCESS;
    for (const time_series& each : time_series_of(&session->stat))
        is_open &= sample_file_open(each.stat, directory, each.file, begun) == PJ_SUCCESS;
    return is_open ? PJ_SUCCESS : PJ_EBUG;
}

pj_status_t close_time_series(pjmedia_stream* stream)
{
    const audio_settings_guard settings(stream);
    pjmedia_rtcp_session* session = only_session(stream, "close_time_series");
    if (!session || !stream->receiver)
        return PJ_EINVALIDOP;
    pjmedia_jbuf_close_delay_log(stream->receiver->jbuf);
    // Goes through the same series as the opening, whether or not each of them could be opened.
    for (const time_series& each : time_series_of(&session->stat))
        sample_file_close(each.stat);
    return PJ_SUCCESS;
}
