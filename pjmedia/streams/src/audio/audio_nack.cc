/// Which lost packets are asked for again, and when.

#include <algorithm>

#include <pj/time.h>

#include "audio_stream.h"
#include "nack_req_history.h"
#include "packet_reordering.h"

namespace {

constexpr uint32_t DEFAULT_RTT_US = 250'000;

// Turns the peer's jitter from microseconds into ms, at least 20, then multiplies it unless the
// factor is 0. A jitter of 30,000 with a factor of 1.5 gives 45.
uint32_t stream_nack_jitter_ms(const pjmedia_stream* stream)
{
    constexpr uint32_t LEAST_JITTER_MS = 20;
    const uint32_t jitter = std::max(audio_stream_peer_times(stream).jitter / 1000, LEAST_JITTER_MS);
    const float factor = stream->info.tuning.nack.audio_nack_jitter_multiplier;
    return factor == 0 ? jitter : static_cast<uint32_t>(static_cast<float>(jitter) * factor);
}

/// How long an answer may take.
int32_t stream_nack_deadline_us(const pjmedia_stream* stream)
{
    constexpr uint32_t LEAST_RTT_US = 500'000, MOST_US = 1'000'000;
    const uint32_t rtt = std::max(audio_stream_peer_times(stream).max_rtt, LEAST_RTT_US);
    // A jitter of 20 ms and a round trip of 500 ms give 520,000. The sum is cut at one second.
    return static_cast<int32_t>(std::min(stream_nack_jitter_ms(stream) * 1000 + rtt, MOST_US));
}

uint32_t stream_max_rtt_us(const pjmedia_stream* stream)
{
    const pjmedia_peer_times times = audio_stream_peer_times(stream);
    // The larger one is taken, so that a single short round trip doesn't cut the wait. While both
    // are 0, DEFAULT_RTT_US stands in.
    const uint32_t rtt = std::max(times.last_rtt, times.average_rtt);
    return rtt ? rtt : DEFAULT_RTT_US;
}

// A number not asked for yet may be asked for at once. One that was must wait until more than
// audio_nack_seq_min_delay ms have gone by; an interval of 0 lifts that wait.
bool stream_nack_allowed(const pjmedia_stream* stream, uint16_t seq, pj_timestamp now) PJ_UNDER(audio_receiver_mutex)
{
    const uint32_t interval = stream->info.tuning.nack.audio_nack_seq_min_delay;
    pj_timestamp asked;
    return interval == 0 || !nack_req_history_find(stream->receiver->nacks, seq, &asked) ||
           pj_elapsed_msec(&asked, &now) > interval;
}

size_t most_in_one_request(const pjmedia_stream* stream)
{
    const uint32_t wanted = stream->info.tuning.nack.audio_nack_max_seq_req;
    return wanted ? std::min<size_t>(wanted, PJMEDIA_RTCP_MAX_NACKS) : PJMEDIA_RTCP_MAX_NACKS;
}

// Once remembered, a number is held back by stream_nack_allowed(), and its packet is taken for an
// answer in take_packet().
void remember(const pjmedia_stream* stream, const audio_nack_list& list, pj_timestamp now)
    PJ_UNDER(audio_receiver_mutex)
{
    const int32_t deadline = stream_nack_deadline_us(stream);
    const uint32_t rtt = audio_stream_peer_times(stream).last_rtt;
    for (const uint16_t seq : std::span(list.seq).first(list.count))
        nack_req_history_add(stream->receiver->nacks, seq, now, rtt, deadline);
}

}  // namespace

// Nothing is asked for while the peer is silent. Right after a silence it depends on the tuning.
bool stream_dtx_allows_nack(const pjmedia_stream* stream)
{
    const pjmedia_jbuf_dtx_state state = pjmedia_jbuf_get_dtx_status(stream->receiver->jbuf);
    return state == PJMEDIA_JBUF_SOUND ||
           (state == PJMEDIA_JBUF_DTX_ENDED && stream->info.tuning.nack.dtx_enable_nack_during_delay_reset);
}

void stream_schedule_nack(pjmedia_stream* stream, const audio_gap& gap, audio_nack_list* out)
{
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    pjmedia_jbuf* jbuf = stream->receiver->jbuf;
    const auto frames = static_cast<int32_t>(gap.frames_per_packet);
    const uint32_t packet_ms = gap.frames_per_packet * stream->receiver->frame_ms;
    const uint32_t delay_ms = static_cast<uint32_t>(pjmedia_jbuf_get_eff_size(jbuf)) * stream->receiver->frame_ms;
    const uint32_t rtt_ms = stream_max_rtt_us(stream) / 1000;
    const size_t missing = std::min<size_t>(gap.gap - 1U, most_in_one_request(stream));
    // An answer for a packet further back than the buffer is long would come too late to be
    // played. With 100 ms buffered and packets of 40 ms, at most 2 are asked for.
    const auto count = static_cast<int32_t>(std::min<size_t>(missing, delay_ms / packet_ms));
    if (count == 0)
        return;

    const pj_timestamp now = pj_now();
    bool takes_all = false;
    auto budget_ms = static_cast<int32_t>(delay_ms + rtt_ms);
    for (int32_t before = count; before > 0; before--, budget_ms -= static_cast<int32_t>(packet_ms)) {
        // Counted back from the last frame of the packet that came. With last_frame = 100 and 2
        // frames a packet, that one holds 99 and 100, and the one before it starts at 100 - 4 + 1
        // = 97.
        const int32_t first_frame = gap.last_frame - frames * (before + 1) + 1;
        const bool has_time = budget_ms > static_cast<int32_t>(tuning.nack.audio_nack_max_jb_delay);
        bool is_wanted = true;
        if (has_time && !takes_all)
            is_wanted = pjmedia_jbuf_is_late_missing(jbuf, first_frame, rtt_ms);
        else if (tuning.nack.audio_nack_pri_fec)
            is_wanted = !pjmedia_jbuf_has_frame(jbuf, first_frame);
        // Without audio_nack_pri_fec, one wanted packet makes each later one in the loop wanted
        // too, and the jitter buffer isn't asked again.
        takes_all = is_wanted && !tuning.nack.audio_nack_pri_fec;
        // The cast wraps: 1 - 3 gives 65534.
        const auto seq = static_cast<uint16_t>(gap.seq - before);
        if (is_wanted && stream_nack_allowed(stream, seq, now))
            out->seq[out->count++] = seq;
    }
    if (out->count == 0)
        return;
    remember(stream, *out, now);
    pj_timestamp deadline = now;
    pj_timestamp_add_msec(&deadline, stream_nack_jitter_ms(stream) + rtt_ms);
    // Counts from the first frame of the oldest packet looked at, even if that one was not asked
    // for.
    pjmedia_jbuf_set_nack_deadline(jbuf, gap.last_frame - frames * (count + 1) + 1, deadline);
}

void stream_nack_on_playout(pjmedia_stream* stream, audio_nack_list* out)
{
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    if (!tuning.nack.is_on || !(tuning.nack.audio_nack_algo_mask & AUDIO_NACK_ON_PLAYOUT) ||
        tuning.nack.aud_nack_type != 0 || tuning.nack.audio_nack_disable_rtp_retransmit ||
        !stream_dtx_allows_nack(stream))
        return;
    const jb_nack_query query = {
        .rtt_us = audio_stream_peer_times(stream).last_rtt,
        .min_age_ms = packet_reorder_buffer_get_target_delay(stream->receiver->reordering),
        .fec_is_missing = tuning.fec.fec_nack,
        .discarded_is_missing = tuning.nack.audio_nack_discarded_frames,
    };
    // The frame before may have found some.
    const std::span room = std::span(out->seq).first(std::max(most_in_one_request(stream), out->count));
    // Adds behind what the list already holds. The span is at least out->count long, else
    // subspan() would be out of range.
    out->count += build_audio_nack_seqs(stream->receiver->jbuf, query, room.subspan(out->count));
    // The packet with silence_seq did come, but without frames, so the jitter buffer may take it
    // for missing.
    out->count =
        static_cast<size_t>(std::remove(out->seq, out->seq + out->count, stream->receiver->silence_seq) - out->seq);
    if (out->count == 0)
        return;
    remember(stream, *out, pj_now());
}

void pjmedia_stream_set_nack_params(pjmedia_stream* stream, uint32_t algo_mask, uint32_t max_jb_delay,
                                    bool disable_retransmit, bool discarded_frames)
{
    // Playout and receiving read these values under the receiver's lock, so they see all four
    // change together.
    const audio_settings_guard lock(stream);
    pjmedia_stream_tuning& tuning = stream->info.tuning;
    tuning.nack.audio_nack_algo_mask = algo_mask;
    tuning.nack.audio_nack_max_jb_delay = max_jb_delay;
    tuning.nack.audio_nack_disable_rtp_retransmit = disable_retransmit;
    tuning.nack.audio_nack_discarded_frames = discarded_frames;
}
