/// What the device hears: frames from the jitter buffer, and what takes the place of those that are missing.

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/codec.h>
#include <pjmedia/utils/audio_level.h>
#include <pjmedia/wsola.h>

#include "audio_stream.h"

namespace {

constexpr char const* SENDER = AUDIO_STREAM_SENDER;
constexpr uint32_t SHORTEST_GAP_MS = 120;  ///< that is heard

/// What is left to do once the receiver's lock is free.
struct playout_news {
    audio_nack_list nacks;
    bool has_new_aqs = false;
    int32_t aqs = 0;
};

void play_silence(const pjmedia_stream* stream, pjmedia_frame* out) PJ_UNDER(audio_receiver_mutex)
{
    std::memset(out->buf, 0, stream->received_samples() * sizeof(int16_t));
}

/// The codec makes up for a frame from those before it.
void conceal(pjmedia_stream* stream, pjmedia_frame* out) PJ_UNDER(audio_receiver_mutex)
{
    // The size of one frame of the peer's, not of the device's.
    const size_t size = stream->received_samples() * sizeof(int16_t);
    // Silence stands in when concealment is off or the codec fails, so out gets filled either way.
    if (stream->info.param.setting.plc == 0 || stream->codec->op->recover(stream->codec, size, out) != PJ_SUCCESS)
        play_silence(stream, out);
}

// ---- gaps ----

/// 0 for gaps that nobody hears, up to 3.
int32_t gap_level(uint32_t msec)
{
    // The steps are multiples of 120 ms: 119 gives 0, 120 gives 1, 240 gives 2 and 960 gives 3.
    // There is no step at four times, though add_gap() has a sum for it.
    return msec >= 8 * SHORTEST_GAP_MS ? 3 : msec >= 2 * SHORTEST_GAP_MS ? 2 : msec >= SHORTEST_GAP_MS ? 1 : 0;
}

// The sums overlap: a gap of 500 ms adds 500 to ms_1x, ms_2x and ms_4x, but nothing to ms_8x. One
// below 120 ms goes into total_ms and last_ms alone.
void add_gap(pjmedia_audio_gaps* gaps, uint32_t msec)
{
    gaps->total_ms += msec;
    gaps->last_ms = msec;
    gaps->count += msec >= SHORTEST_GAP_MS;
    gaps->ms_1x += msec >= SHORTEST_GAP_MS ? msec : 0;
    gaps->ms_2x += msec >= 2 * SHORTEST_GAP_MS ? msec : 0;
    gaps->ms_4x += msec >= 4 * SHORTEST_GAP_MS ? msec : 0;
    gaps->ms_8x += msec >= 8 * SHORTEST_GAP_MS ? msec : 0;
}

// Reads the marks that play_gap() left: last_wait tells what the buffer waited for, last_type
// whether the wait ended in a missing frame. NACK_WAIT and then MISSING_FRAME is a failure, while
// NACK_WAIT followed by a frame is a success. Missing frames without a wait leave last_wait at
// NORMAL_FRAME, which is pure loss.
audio_frame_loss_category category_of(const audio_playout& playout)
{
    const bool came_in_time = playout.last_type != PJMEDIA_JB_MISSING_FRAME;
    switch (playout.last_wait) {
        case PJMEDIA_JB_NACK_WAIT:
            return came_in_time ? AUDIO_GAP_NACK_SUCCESS : AUDIO_GAP_NACK_FAILURE;
        case PJMEDIA_JB_DISORDER_PREFETCHING:
            return came_in_time ? AUDIO_GAP_DISORDER_SUCCESS : AUDIO_GAP_DISORDER_FAILURE;
        case PJMEDIA_JB_NORMAL_FRAME:
            return AUDIO_GAP_PURE_LOSS;
        default:
            return AUDIO_GAP_OTHER;
    }
}

/// Silence of the peer's is no gap.
bool counts_gaps(const audio_receiver& receiver) PJ_UNDER(audio_receiver_mutex)
{
    return receiver.playout.has_begun && !receiver.playout.has_been_silent &&
           pjmedia_jbuf_get_dtx_status(receiver.jbuf) == PJMEDIA_JBUF_SOUND;
}

// A gap enters up to three sums: all gaps, those within speech, and those of its cause. With
// get_detailed_v2v_afl_stats on, the cause is kept for gaps within speech alone.
void count_gap(const pjmedia_stream* stream, uint32_t msec, bool is_within_speech, pjmedia_audio_gaps* gaps)
    PJ_UNDER(audio_receiver_mutex)
{
    add_gap(&gaps[AUDIO_GAP_ALL], msec);
    if (is_within_speech)
        add_gap(&gaps[AUDIO_GAP_VOICE_TO_VOICE], msec);
    if (is_within_speech || !stream->info.tuning.voice.get_detailed_v2v_afl_stats)
        add_gap(&gaps[category_of(stream->receiver->playout)], msec);
}

// ---- the quality score, as the peer is told ----

void set_own_aqs(pjmedia_stream* stream, int32_t score, const char* rule, playout_news* news)
    PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    // Set even when the score stays the same, which starts the wait of decay_aqs() anew.
    receiver->quality.last_change = pj_now();
    if (score == receiver->quality.told)
        return;
    // The score is just noted here, and stream_port_get_frame() sends it. If two rules change it
    // within one call, the later one is what the peer hears.
    receiver->quality.told = news->aqs = score;
    news->has_new_aqs = true;
    receiver->counters.aqs_sent++;
    PJ_LOG(4, SENDER, "Updated Self AQS %s = %d", rule, score);
}

// Runs while the gap goes on, so the peer can hear of it before it ends. It may raise the score
// but not lower it: after 240 ms a told 1 becomes 2, and a told 3 stays.
void judge_present_gap(pjmedia_stream* stream, pj_timestamp now, playout_news* news) PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    if (!(receiver->quality.calc.params.aqs_bitmap & AQS_BY_PRESENT_GAPS) || !counts_gaps(*receiver))
        return;
    const int32_t level = gap_level(pj_elapsed_msec(&receiver->playout.end, &now));
    if (level > receiver->quality.told)
        set_own_aqs(stream, level, "using realtime afl", news);
}

/// The score falls again while nothing is missing.
void decay_aqs(pjmedia_stream* stream, pj_timestamp now, playout_news* news) PJ_UNDER(audio_receiver_mutex)
{
    audio_quality& quality = stream->receiver->quality;
    // One step down for each aqs_trigger_gap_in_ms since the last change, so a 3 needs at least
    // three such waits to reach 0.
    if ((quality.calc.params.aqs_bitmap & (AQS_BY_GAPS | AQS_BY_PRESENT_GAPS)) && quality.told > 0 &&
        pj_elapsed_msec(&quality.last_change, &now) >= quality.calc.params.aqs_trigger_gap_in_ms)
        set_own_aqs(stream, quality.told - 1, "V2", news);
}

void judge_losses(pjmedia_stream* stream, playout_news* news) PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    if (!(receiver->quality.calc.params.aqs_bitmap & AQS_BY_LOSS))
        return;
    pjmedia_jbuf_state state;
    pjmedia_jbuf_query_state(receiver->jbuf, &state);
    const int32_t before = receiver->quality.calc.score;
    const int32_t score = aqs_calc_compute(&receiver->quality.calc, state,
                                           pjmedia_jbuf_get_dtx_status(receiver->jbuf) != PJMEDIA_JBUF_SOUND);
    if (score != before)  // else it would undo what the other rules found
        set_own_aqs(stream, score, "V1", news);
}

// ---- frames ----

void stream_playout_gap_end(pjmedia_stream* stream, bool has_voice, pj_timestamp now, playout_news* news)
    PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    audio_playout& playout = receiver->playout;
    if (!playout.has_begun)
        return;
    // last_type is still that of the turn before. A normal frame there means that nothing was
    // missing between the two.
    if (playout.last_type == PJMEDIA_JB_NORMAL_FRAME) {
        decay_aqs(stream, now, news);
        return;
    }
    if (!counts_gaps(*receiver))
        return;
    // Measured from the end of the last frame, not its start: if one of 20 ms began at 1000 and
    // the next comes at 1150, the gap is 130 ms.
    const uint32_t gap_ms = pj_elapsed_msec(&playout.end, &now);
    count_gap(stream, gap_ms, has_voice && playout.last_had_voice, receiver->counters.gaps);
    // Unlike judge_present_gap(), this can lower the score too, as the whole length of the gap is
    // known now.
    if (receiver->quality.calc.params.aqs_bitmap & AQS_BY_GAPS)
        set_own_aqs(stream, gap_level(gap_ms), "V2", news);
    // Both ends are logged once the gap is over, the first with the time of the last frame.
    audio_stream_log_dec_event(stream, AUDIO_DEC_GAP, 0, playout.last_frame, false);
    audio_stream_log_dec_event(stream, AUDIO_DEC_GAP, 1, now, false);
}

void play_frame(pjmedia_stream* stream, const pjmedia_frame& coded, pjmedia_frame* out, playout_news* news)
    PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    audio_playout& playout = receiver->playout;
    pjmedia_frame input = coded;
    input.inband_fec = coded.fec_fill;
    bool has_voice = false;
    stream->codec->op->has_voice(stream->codec, &coded, &has_voice);
    if (const pj_status_t status =
            stream->codec->op->decode(stream->codec, &input, stream->received_samples() * sizeof(int16_t), out)) {
        PJ_PERROR(3, SENDER, status, "codec decode() error");
        play_silence(stream, out);
    } else {
        receiver->counters.inband_fec_frames += coded.fec_fill;
    }
    out->has_voice = has_voice;

    const pj_timestamp now = pj_now();
    // Must run before the fields below are set, for it reads the last type, wait, voice and end.
    // The first frame after a silence ends no gap.
    if (!coded.after_dtx)
        stream_playout_gap_end(stream, has_voice, now, news);
    // Clears both marks, so that missing frames without a wait count as pure loss the next time.
    playout.last_type = playout.last_wait = PJMEDIA_JB_NORMAL_FRAME;
    playout.has_begun = true;
    playout.has_been_silent = coded.dtx_marked;
    playout.last_had_voice = has_voice;
    playout.last_frame = playout.end = now;
    // The end is when this frame will have been heard, and gaps are counted from there.
    pj_timestamp_add_msec(&playout.end, receiver->frame_ms);
    // Kept in ticks of the RTP clock: frame 50 with 960 ticks a frame gives 48000.
    playout.last_ts = coded.frame_seq * stream->rtp_per_received_frame();
}

void play_gap(pjmedia_stream* stream, pjmedia_jb_frame_type type, pjmedia_frame* out, playout_news* news)
    PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    receiver->playout.last_type = type;
    // A missing frame must not overwrite the wait before it, or category_of() couldn't tell a
    // failed wait from pure loss.
    if (type != PJMEDIA_JB_MISSING_FRAME)
        receiver->playout.last_wait = type;
    // Once set, this stays until the next frame, so a gap that touches a silence isn't counted,
    // even if the buffer's state goes back to sound before it ends.
    receiver->playout.has_been_silent |= pjmedia_jbuf_get_dtx_status(receiver->jbuf) != PJMEDIA_JBUF_SOUND;
    judge_present_gap(stream, pj_now(), news);
    // A forced silence comes from pjmedia_stream_capping_pause(). Concealment would stretch the
    // last words into that pause.
    const bool is_held_back =
        type == PJMEDIA_JB_EMPTY && pjmedia_jbuf_get_dtx_status(receiver->jbuf) == PJMEDIA_JBUF_DTX_FORCED;
    if (is_held_back)
        play_silence(stream, out);
    else
        conceal(stream, out);
}

void stream_update_speaker(pjmedia_stream* stream, const pjmedia_frame& frame) PJ_UNDER(audio_receiver_mutex)
{
    speaker_detector* speaker = stream->receiver->speaker;
    if (!speaker)
        return;
    // The level is measured for frames with voice, and for those after them while the detector
    // still finds the speaker talking. Otherwise the detector gets a null pointer, not a level of
    // 0.
    const bool needs_level = stream->info.tuning.voice.compute_rx_audio_level &&
                             (frame.has_voice || speaker_detector_get_state(speaker) == SPEAKER_TALKING);
    const auto level = static_cast<uint8_t>(needs_level ? pjmedia_frame_audio_level(&frame) : 0);
    speaker_detector_update(speaker, frame.has_voice, needs_level ? &level : nullptr);
    stream->audio_level = speaker_detector_get_level(speaker);
    const int32_t status = speaker_detector_get_state(speaker);
    // exchange() gives back the old status, so the event goes out on a change and not with each
    // frame.
    if (stream->speaker_status.exchange(status) != status)
        audio_stream_publish<PJMEDIA_EVENT_SPEAKING_STATE_CHANGED>(stream, status);
}

/// The next frame of the peer's, whatever takes its place.
void stream_decode_frame(pjmedia_stream* stream, int16_t* out, playout_news* news) PJ_UNDER(audio_receiver_mutex)
{
    audio_receiver* receiver = stream->receiver;
    // Comes before a frame is taken out, while the buffer still holds it.
    pjmedia_jbuf_sample_delay(receiver->jbuf);
    pjmedia_frame coded;
    // The receiver's own memory, which the next frame overwrites.
    coded.buf = receiver->playout.packet;
    coded.capacity = sizeof receiver->playout.packet;
    const pjmedia_jb_frame_type type = pjmedia_jbuf_get(receiver->jbuf, &coded);
    pjmedia_frame sound;
    sound.buf = out;
    if (type == PJMEDIA_JB_NORMAL_FRAME)
        play_frame(stream, coded, &sound, news);
    else
        play_gap(stream, type, &sound, news);
    // Who fills out depends on the buffer's answer, but the length is one frame of the peer's
    // either way.
    sound.size = stream->received_samples() * sizeof(int16_t);
    stream_update_speaker(stream, sound);
    judge_losses(stream, news);
    // Comes last, when the buffer has given up its frame, and the numbers it finds leave with the
    // news.
    stream_nack_on_playout(stream, &news->nacks);
}

/// After the network was slow, the buffer may be full of words without a pause. They go a little faster then, in the
/// same voice.
void stream_decode_sound(pjmedia_stream* stream, playout_news* news) PJ_UNDER(audio_receiver_mutex)
{
    constexpr uint32_t INTERVAL_MS = 60, LEAST_MS = 5;
    constexpr uint32_t SHORTEST_MS = 20;  // in which a voice repeats itself
    audio_receiver* receiver = stream->receiver;
    audio_playout& playout = receiver->playout;
    uint32_t msec = 0, size = 0;
    bool is_late = false;
    do {
        stream_decode_frame(stream, playout.sound + size, news);
        msec += receiver->frame_ms;
        size += stream->received_samples();
        // A late buffer is read until there are 20 ms to work on: two frames of 10 ms, or one of
        // 60 ms. While it isn't late, one frame is enough.
        is_late = pjmedia_jbuf_is_late(receiver->jbuf);
    } while (is_late && msec < SHORTEST_MS);

    playout.since_shortened_ms += msec;
    // At most one cut for each 60 ms of sound. The sum keeps growing while nothing is late, so
    // after a calm stretch the first late one can be cut at once.
    if (is_late && playout.since_shortened_ms >= INTERVAL_MS) {
        playout.since_shortened_ms = 0;
        // At 16 samples per ms this asks for 80. The size falls by what the call returns, not by
        // what was asked.
        size -= pjmedia_wsola_shorten(playout.shortener, playout.sound, size, stream->clock_khz * LEAST_MS);
    }
    // Points into playout.sound, which the next call overwrites, so this must not be called before
    // the remainder is used up.
    playout.remainder = {playout.sound, size};
}

/// The device's frames are as long as it likes, and the peer's as he likes.
void fill(pjmedia_stream* stream, std::span<int16_t> out, playout_news* news) PJ_UNDER(audio_receiver_mutex)
{
    std::span<const int16_t>& remainder = stream->receiver->playout.remainder;
    // With 20 ms asked for and 60 ms decoded, 40 ms stay for the next two calls. With 10 ms
    // decoded at a time, two rounds are needed.
    while (!out.empty()) {
        if (remainder.empty())
            stream_decode_sound(stream, news);
        const size_t count = std::min(out.size(), remainder.size());
        std::copy_n(remainder.begin(), count, out.begin());
        out = out.subspan(count);
        remainder = remainder.subspan(count);
    }
}

}  // namespace

pj_status_t stream_port_get_frame(pjmedia_port* port, pjmedia_frame* frame)
{
    auto* stream = static_cast<pjmedia_stream*>(port->owner);
    audio_receiver* receiver = stream->receiver;
    // Holds for both early returns below. The type becomes AUDIO once the buffer is filled.
    frame->type = PJMEDIA_FRAME_NONE;
    if (receiver->is_paused)
        return PJ_SUCCESS;
    const size_t size = stream->samples_per_frame * sizeof(int16_t);
    if (frame->capacity < size)
        return pj_invalid_arg();
    playout_news news;
    {
        const pj_mutex_guard lock(receiver->mutex());
        fill(stream, {static_cast<int16_t*>(frame->buf), stream->samples_per_frame}, &news);
    }
    frame->type = PJMEDIA_FRAME_AUDIO;
    frame->size = size;
    frame->timestamp = {};
    stream_send_nack(stream, news.nacks);
    if (news.has_new_aqs)
        audio_stream_send_rtcp(stream, {.flags = PJMEDIA_RTCP_PEER_QUALITY, .aqs = news.aqs});
    return PJ_SUCCESS;
}

// Adds a gap that still goes on, which stream_playout_gap_end() will count when it is over. So
// gaps should be a copy of the receiver's counters, or the same gap would be in them twice. No
// lock is taken here: the caller has to hold the receiver's.
void audio_stream_count_present_gap(const pjmedia_stream* stream, pjmedia_audio_gaps* gaps)
{
    // A shorter one may only mean that the peer hangs up.
    constexpr uint32_t OUTAGE_MS = 1000;
    const audio_receiver& receiver = *stream->receiver;
    if (receiver.is_paused || receiver.playout.last_type == PJMEDIA_JB_NORMAL_FRAME || !counts_gaps(receiver))
        return;
    const pj_timestamp now = pj_now();
    const uint32_t gap_ms = pj_elapsed_msec(&receiver.playout.end, &now);
    if (gap_ms >= OUTAGE_MS)
        count_gap(stream, gap_ms, receiver.playout.last_had_voice, gaps);
}

uint32_t pjmedia_stream_get_playout_position_ms(const pjmedia_stream* stream)
{
    const audio_receiver* receiver = stream ? stream->receiver : nullptr;
    if (!receiver)
        return 0;
    const pj_mutex_guard lock(receiver->mutex());
    if (!receiver->playout.has_begun)
        return 0;
    // Runs on by the clock between frames and through gaps, as last_frame moves with frames from
    // the buffer alone. A last_ts of 48000 at 48 ticks per ms, 15 ms ago, gives 1015.
    return receiver->playout.last_ts / stream->info.rtp_clock_khz + pj_msec_since(receiver->playout.last_frame);
}

bool pjmedia_stream_is_jbuf_in_dtx(const pjmedia_stream* stream)
{
    if (!stream || !stream->receiver)
        return false;
    const pj_mutex_guard lock(stream->receiver->mutex());
    return pjmedia_jbuf_get_dtx_status(stream->receiver->jbuf) != PJMEDIA_JBUF_SOUND;
}

bool pjmedia_stream_is_capping_paused(const pjmedia_stream* stream)
{
    pj_timestamp since;
    return pjmedia_stream_get_capping_state(stream, &since);
}

// Without a receiver, since is left as it was. With one, it gets the start of the latest pause
// even when the answer is false.
bool pjmedia_stream_get_capping_state(const pjmedia_stream* stream, pj_timestamp* since)
{
    if (!stream || !stream->receiver)
        return false;
    const pj_mutex_guard lock(stream->receiver->mutex());
    *since = stream->receiver->capping.start;
    return stream->receiver->capping.is_on;
}
