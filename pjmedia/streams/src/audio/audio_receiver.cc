/// The half of an audio stream that receives: its making.

#include <algorithm>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/afb_module.h>
#include <pjmedia/bwe.h>
#include <pjmedia/ts_logger.h>
#include <pjmedia/wsola.h>

#include "audio_stream.h"
#include "nack_req_history.h"
#include "packet_reordering.h"

namespace {

constexpr uint32_t AWAITED_ANSWERS = 16;
// The position in this table matters: entry i shares its index with ts_registers[i], and
// audio_stream_log_dec_event uses an audio_dec_event value as the index into both. Reordering or
// inserting entries must be matched in that enum and in the size of ts_registers.
constexpr ko_ts_event TS_EVENTS[] = {KO_TS_AUDIO_FRAME_LOSS, KO_TS_JBUF_DTX_STATE};

// Needs stream->receiver to be set and its frame_ms already clamped, because the last step passes
// frame_ms to the new buffer.
pj_status_t create_jitter_buffer(pjmedia_stream* stream) PJ_UNCHECKED
{
    const pjmedia_jbuf_param& param = stream->info.jbuf;
    // The peer may choose the shortest frames at any time.
    const int32_t capacity = pjmedia_jbuf_capacity(param, AUDIO_SHORTEST_FRAME);
    PJ_LOG(3, AUDIO_STREAM_SENDER, "Creating PJMedia JB with size: %d", capacity);
    audio_receiver* receiver = stream->receiver;
    if (const pj_status_t status =
            pjmedia_jbuf_create(stream->pool, stream->name, AUDIO_MAX_PACKET, AUDIO_SHORTEST_FRAME,
                                stream->clock_khz * 1000, capacity, &receiver->jbuf))
        return status;
    pjmedia_jbuf_set_codec(receiver->jbuf, stream->codec);
    if (const pj_status_t status = pjmedia_jbuf_set_prefetch(receiver->jbuf, param))
        return status;
    return pjmedia_jbuf_set_frame_time(receiver->jbuf, receiver->frame_ms);
}

pj_status_t create_error_correction(pjmedia_stream* stream) PJ_UNCHECKED
{
    const pjmedia_stream_info& info = stream->info;
    audio_receiver* receiver = stream->receiver;
    // The two settings here are independent: fec_mode decides whether the scratch buffer exists,
    // while enable_audio_oob_fec_feature decides whether a recovery receiver is made. Either can
    // be present without the other.
    if (info.tuning.fec.fec_mode != PJMEDIA_STREAM_FEC_OFF) {
        receiver->fec_ext_frames = static_cast<uint8_t*>(pj_pool_alloc(stream->pool, AUDIO_MAX_PACKET));
        if (!receiver->fec_ext_frames)
            return PJ_ENOMEM;
    }
    const pjmedia_rtp_fec_setting setting = {
        .fec_mode = info.tuning.fec.enable_audio_oob_fec_feature ? PJMEDIA_RTP_FEC_RANDOM : PJMEDIA_RTP_FEC_OFF,
        .fec_ssrc = info.rx_ssrc.fec,
        .media_ssrc = info.rx_ssrc.media};
    // With the out-of-band feature off this succeeds without touching receiver->fec. Otherwise
    // recovered packets come back through audio_stream_on_recovered, with the stream as its
    // context.
    return setting.fec_mode == PJMEDIA_RTP_FEC_OFF
               ? PJ_SUCCESS
               : pjmedia_rtp_fec_receiver_create(stream->pool, setting, audio_stream_on_recovered, stream,
                                                 &receiver->fec);
}

// Returns nothing because a stream can run without an estimator: a failed attach is logged and
// does not stop the receiver from being made.
void attach_to_estimator(pjmedia_stream* stream) PJ_UNCHECKED
{
    const pjmedia_stream_info& info = stream->info;
    if (!info.receive_bwe)
        return;
    rbwe_stream* attached = bwe_attach_stream(info.receive_bwe, info.rtp_clock_khz * 1000, true);
    stream->receiver->bwe_stream = attached;
    if (!attached) {
        PJ_LOG(1, AUDIO_STREAM_SENDER, "Audio stream failed to attach to bandwidth estimator %p",
               static_cast<void*>(info.receive_bwe));
        // info is a reference to stream->info, so this also clears info.receive_bwe; the log call
        // has to come first to print the real pointer. From here on the stream looks as if no
        // estimator had been configured.
        stream->info.receive_bwe = nullptr;
        return;
    }
    bwe_stream_configure_bitrates(attached, info.min_bitrate, info.max_bitrate);
    // Zero means no initial estimate was given, so the estimator keeps its own starting value.
    if (info.init_bitrate) {
        PJ_LOG(3, AUDIO_STREAM_SENDER, "Audio stream setting initial bitrate estimate to %u", info.init_bitrate);
        bwe_stream_set_bitrate(attached, info.init_bitrate);
    }
}

}  // namespace

// Builds the receiver in dependency order and returns the first fatal status. Nothing is unwound
// on failure: memory belongs to the stream's pool, and stream->receiver stays set once it has been
// assigned.
pj_status_t audio_receiver_create(pjmedia_stream* stream) PJ_UNCHECKED
{
    const pjmedia_stream_info& info = stream->info;
    auto* receiver = pj_pool_new<audio_receiver>(stream->pool);
    if (!receiver)
        return PJ_ENOMEM;
    if (const pj_status_t status = pj_mutex_create_simple(stream->pool, "aud_jb_mutex", &receiver->own_mutex))
        return status;
    // Assigned before the helpers below run, since they take only the stream and reach the
    // receiver through it.
    stream->receiver = receiver;
    receiver->frame_ms = std::clamp(stream->frame_ms, AUDIO_SHORTEST_FRAME, AUDIO_LONGEST_FRAME);
    // Room for the longest frame, in samples per millisecond times milliseconds times channels: at
    // clock_khz 48 with two channels, each millisecond takes 96 samples. The size_t operand makes
    // the whole product size_t wide.
    receiver->playout.sound = static_cast<int16_t*>(pj_pool_calloc(
        stream->pool, size_t{stream->clock_khz} * AUDIO_LONGEST_FRAME * info.fmt.channel_cnt, sizeof(int16_t)));
    if (!receiver->playout.sound)
        return PJ_ENOMEM;
    constexpr uint32_t LONGEST_PERIOD_MS = 15;
    // The rate is in hertz and the longest period in samples: clock_khz 48 gives 48000 and 48 * 15
    // = 720.
    if (const pj_status_t status =
            pjmedia_wsola_create(stream->pool, stream->clock_khz * 1000, stream->clock_khz * LONGEST_PERIOD_MS,
                                 &receiver->playout.shortener))
        return status;
    pjmedia_rtp_session_setup(&receiver->rtp.media, info.rx_pt.media, info.rx_ssrc.media, 0, &info.pt_remap);
    // The mapping reads the session, so it must follow the setup call above.
    receiver->rtp.media.default_pt = pjmedia_rtp_map_pt(&receiver->rtp.media, info.rx_pt.media);
    pjmedia_rtp_session_setup(&receiver->rtp.fec, info.rx_pt.fec, info.rx_ssrc.fec, 0, &info.pt_remap);
    pjmedia_rtp_session_setup(&receiver->rtp.nack, info.rx_pt.nack, info.rx_ssrc.nack, 0, &info.pt_remap);

    if (const pj_status_t status = create_jitter_buffer(stream))
        return status;
    // A percentage of zero turns reordering off. A failure here is only logged, unlike the steps
    // around it, and creation carries on.
    if (info.tuning.aud_pkt_reorder_pct != 0) {
        const pj_status_t status = packet_reorder_buffer_create(stream->pool, stream->name,
                                                                info.tuning.aud_pkt_reorder_pct, &receiver->reordering);
        if (status != PJ_SUCCESS)
            PJ_LOG(1, AUDIO_STREAM_SENDER, "Failed to create seq stat %d", status);
    }
    receiver->quality.calc.params = info.tuning.aqs_config;
    aqs_calc_reset(&receiver->quality.calc);
    if (const pj_status_t status = nack_req_history_create(stream->pool, AWAITED_ANSWERS, &receiver->nacks))
        return status;
    if (const pj_status_t status = create_error_correction(stream))
        return status;
    audio_stream_register_parsers(info.tuning);
    attach_to_estimator(stream);
    audio_stream_update_afb_module(stream);
    audio_stream_register_ts_events(stream);
    return PJ_SUCCESS;
}

// The registrations take no stream, so their effect is not tied to the one being created.
void audio_stream_register_parsers(const pjmedia_stream_tuning& tuning)
{
    if (tuning.enable_fr_basic)
        rtp_ext_register_fast_ramp();
    if (tuning.enable_fast_remb)
        rtp_ext_register_fast_remb();
}

// Expects a receiver to exist, though jbuf may still be null if creation stopped early. The mutex
// goes last, and pool memory is not released here.
void audio_receiver_destroy(pjmedia_stream* stream) PJ_UNCHECKED
{
    audio_receiver* receiver = stream->receiver;
    bwe_detach_stream(receiver->bwe_stream);
    if (receiver->jbuf)
        pjmedia_jbuf_final_summary(receiver->jbuf);
    for (size_t i = 0; i < std::size(TS_EVENTS); i++) {
        // A negative register marks an event that was never registered, so there is nothing to
        // flush.
        if (receiver->ts_registers[i] >= 0)
            ko_ts_logger_flush_event(stream->info.ts_logger, TS_EVENTS[i], receiver->ts_registers[i]);
    }
    pj_mutex_destroy(receiver->mutex());
}

// Can be called again after the tuning changes: the first call creates the module, later ones
// restart it with the new interval and bounds. An interval of zero or less leaves any existing
// module as it is.
void audio_stream_update_afb_module(pjmedia_stream* stream)
{
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    audio_receiver* receiver = stream->receiver;
    if (tuning.afb_interval <= 0)
        return;
    // Two bounds divide bandwidth into three buckets: with bounds 100 and 300, the values 50, 200
    // and 400 fall into different ones. Keep bucket_count one above the number of bounds.
    const afb_event_desc desc = {
        .event_id = AUDIO_AFB_PEER_BANDWIDTH,
        .bucket_count = 3,
        .bounds = {static_cast<double>(tuning.peer_low_bwe), static_cast<double>(tuning.peer_high_bwe)},
        .counter_count = 1,
        .kinds = {AFB_LOST_AND_EMPTY_FRAMES}};
    const auto interval = static_cast<uint32_t>(tuning.afb_interval);
    if (receiver->afb) {
        PJ_LOG(3, AUDIO_STREAM_SENDER, "resetting afb stats");
        ko_afb_module_begin(receiver->afb, interval, {&desc, 1});
        return;
    }
    PJ_LOG(3, AUDIO_STREAM_SENDER, "Initializing afb module, afb_interval %d", tuning.afb_interval);
    if (ko_afb_module_create(stream->pool, interval, {&desc, 1}, &receiver->afb) != PJ_SUCCESS)
        PJ_LOG(3, AUDIO_STREAM_SENDER, "Failed to initialize afb module");
}

// May be called before the receiver exists or repeatedly: it does nothing without a logger or
// receiver, or once the first event holds a register.
void audio_stream_register_ts_events(pjmedia_stream* stream)
{
    audio_receiver* receiver = stream->receiver;
    const pjmedia_stream_info& info = stream->info;
    if (!info.ts_logger || !receiver || receiver->ts_registers[0] >= 0)
        return;
    for (size_t i = 0; i < std::size(TS_EVENTS); i++) {
        if (ko_ts_logger_register_event(info.ts_logger, TS_EVENTS[i], info.participant_id,
                                        &receiver->ts_registers[i]) == PJ_SUCCESS)
            continue;
        PJ_LOG(1, AUDIO_STREAM_SENDER, "Failed to register event_id %d to ts_logger, pid %d", TS_EVENTS[i],
               info.participant_id);
        // Restores the unregistered mark, which logging and teardown test for. Events registered
        // earlier in the loop stay usable, and later ones are not attempted.
        receiver->ts_registers[i] = -1;
        return;
    }
    PJ_LOG(3, AUDIO_STREAM_SENDER, "Successfully injected TS_logger for dir %d", stream->info.dir);
}

// The event must be a valid index into TS_EVENTS, and the receiver must exist. Without a logger or
// a register the value is silently dropped, so callers need not check first.
void audio_stream_log_dec_event(pjmedia_stream* stream, audio_dec_event event, int32_t value, pj_timestamp time,
                                bool ignore_duplicate)
{
    const int32_t register_id = stream->receiver->ts_registers[event];
    if (stream->info.ts_logger && register_id >= 0)
        ko_ts_logger_log_event(stream->info.ts_logger, TS_EVENTS[event], register_id, time, value, ignore_duplicate);
}
