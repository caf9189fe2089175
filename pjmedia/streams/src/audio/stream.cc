/// Audio streams: making, setting up and destroying them.

#include <algorithm>

#include <ko/params/media.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/codec.h>
#include <pjmedia/endpoint.h>

#include "audio_level_history.h"
#include "audio_stream.h"
#include "stream_ports.h"
#include "stream_rtcp.h"

namespace {

// Bounds the frames in one packet: 20 ms frames allow six, 60 ms frames two, before the codec's
// own limit is applied.
constexpr uint32_t LONGEST_PACKET_MS = 120;
constexpr uint32_t PLAYED_MS = 20;  ///< at once, whatever length the peer's frames have

// ---- the codec ----

pj_status_t open_codec(pjmedia_stream* stream)
{
    // This refers to the stream's own copy, so the changes below stay visible through
    // pjmedia_stream_get_codec_param.
    pjmedia_codec_param& param = stream->info.param;
    // The average wins over the limits. With an average of 32000 and a maximum of 24000, the
    // maximum becomes 32000, so the codec is never opened with an average outside its range.
    param.info.max_bps = std::max(param.info.max_bps, param.info.avg_bps);
    param.info.min_bps = std::min(param.info.min_bps, param.info.avg_bps);
    // The codec is opened with one frame per packet whatever was asked for; how many frames are
    // packed together is kept in the sender's frames_per_packet.
    param.setting.frm_per_pkt = 1;
    pjmedia_codec_mgr* manager = pjmedia_endpt_get_codec_mgr(stream->endpoint);
    if (const pj_status_t status = pjmedia_codec_mgr_alloc_codec(manager, &stream->info.fmt, &stream->codec))
        return status;
    // A failure here or in open leaves stream->codec set, and the destroy that follows a failed
    // creation gives it back through close_codec.
    if (const pj_status_t status = stream->codec->op->init(stream->codec, stream->pool))
        return status;
    return stream->codec->op->open(stream->codec, &param);
}

void close_codec(pjmedia_stream* stream)
{
    // Creation can fail before a codec is allocated, for instance when an event can't be made, and
    // destroy still comes through here.
    if (!stream->codec)
        return;
    stream->codec->op->close(stream->codec);
    pjmedia_codec_mgr_dealloc_codec(pjmedia_endpt_get_codec_mgr(stream->endpoint), stream->codec);
}

// ---- the port ----

void init_port(pjmedia_stream* stream)
{
    const pj_str_t name = pj_str_of(stream->name);
    const pjmedia_codec_info& fmt = stream->info.fmt;
    // samples_per_frame already counts the samples of all channels, and each sample has 16 bits.
    pjmedia_port_info_init(&stream->port.info, &name, PJMEDIA_SIG_AUDIO_STREAM, fmt.clock_rate, fmt.channel_cnt, 16,
                           stream->samples_per_frame);
    stream->port.info.dir = stream->info.dir;
    stream->port.owner = stream;
    // Only the directions that were built get a callback, so this has to run after the receiver
    // and the sender are created.
    if (stream->sender)
        stream->port.put_frame = audio_stream_put_frame;
    if (stream->receiver)
        stream->port.get_frame = stream_port_get_frame;
    stream_port_fill_questions(&stream->port);
}

// ---- the transport ----

pj_status_t attach(pjmedia_stream* stream, const pjmedia_rtp_session& rtp, uint8_t pt, uint32_t ssrc,
                   pjmedia_transport_user user, audio_attachment* out)
{
    // The callbacks find their stream through this. The parameter is a copy, so attach_sender can
    // pass the same callbacks several times.
    user.user_data = stream;
    // The mapped payload type is kept beside the token because detaching needs both.
    out->pt = pjmedia_rtp_map_pt(&rtp, pt);
    const pj_status_t status =
        pjmedia_transport_call(stream->transport, &pjmedia_transport_op::attach,
                               static_cast<const pjmedia_transport_user*>(&user), out->pt, ssrc, &out->token);
    // An attachment that exists already doesn't fail the creation. Whether there is something to
    // detach later depends on the token alone.
    return status == PJ_EEXISTS ? PJ_SUCCESS : status;
}

// Attaches the media, then the FEC stream, then the payload type with the FEC extension, and stops
// at the first failure. Each token goes straight into the sender, so detach_all can undo a partial
// result.
pj_status_t attach_sender(pjmedia_stream* stream)
{
    const pjmedia_stream_info& info = stream->info;
    audio_sender* sender = stream->sender;
    const pjmedia_transport_user user = {.tx_cb = audio_stream_on_tx};
    pj_status_t status =
        attach(stream, sender->rtp.media, info.tx_pt.media, info.tx_ssrc.media, user, &sender->attached.media);
    if (status == PJ_SUCCESS && sender->fec)
        status = attach(stream, sender->rtp.fec, info.tx_pt.fec, info.tx_ssrc.fec, user, &sender->attached.fec);
    // This one shares the session and SSRC of the media and differs only in its payload type. It
    // is decided once, at creation, which is why later updates can't switch FEC on.
    if (status == PJ_SUCCESS && info.tuning.fec.fec_mode != PJMEDIA_STREAM_FEC_OFF)
        status = attach(stream, sender->rtp.media, AUDIO_PT_WITH_FEC_EXT, info.tx_ssrc.media, user,
                        &sender->attached.fec_ext);
    return status;
}

// Works like attach_sender, with up to four attachments. Packets can reach the callbacks from the
// first attachment on, so the receiver has to be complete before this is called.
pj_status_t attach_receiver(pjmedia_stream* stream) PJ_UNCHECKED
{
    const pjmedia_stream_info& info = stream->info;
    audio_receiver* receiver = stream->receiver;
    // Only the media attachment takes RTCP; the others below are given an RTP callback alone.
    const pjmedia_transport_user media = {.rtp_cb = audio_stream_on_rx_rtp, .rtcp_cb = audio_stream_on_rx_rtcp};
    pj_status_t status =
        attach(stream, receiver->rtp.media, info.rx_pt.media, info.rx_ssrc.media, media, &receiver->attached.media);
    if (status == PJ_SUCCESS && receiver->fec)
        status = attach(stream, receiver->rtp.fec, info.rx_pt.fec, info.rx_ssrc.fec, {.rtp_cb = audio_stream_on_rx_fec},
                        &receiver->attached.fec);
    if (status == PJ_SUCCESS && info.tuning.fec.fec_mode != PJMEDIA_STREAM_FEC_OFF)
        status = attach(stream, receiver->rtp.media, AUDIO_PT_WITH_FEC_EXT, info.rx_ssrc.media,
                        {.rtp_cb = audio_stream_on_rx_rtp}, &receiver->attached.fec_ext);
    // Only the lowest bit of oob_nack counts here: 1 and 3 attach, 2 doesn't. A payload type of 0
    // means that none was agreed on.
    if (status == PJ_SUCCESS && (info.tuning.nack.oob_nack & 1) && info.rx_pt.nack)
        status = attach(stream, receiver->rtp.nack, info.rx_pt.nack, info.rx_ssrc.nack,
                        {.rtp_cb = audio_stream_on_rx_oob_nack}, &receiver->attached.nack);
    return status;
}

void detach(pjmedia_stream* stream, const audio_attachment& attached)
{
    // A null token means that this attachment was never made, which is usual for unused FEC or
    // NACK and after a failed creation. The transport may also lack a detach operation.
    if (attached.token && stream->transport->op->detach)
        stream->transport->op->detach(stream->transport, stream, attached.pt, attached.token);
}

void detach_all(pjmedia_stream* stream)
{
    // The tokens aren't cleared afterwards, so this is for a single call, while the sender and the
    // receiver that hold them still exist.
    if (const audio_sender* sender = stream->sender) {
        for (const audio_attachment& each : {sender->attached.media, sender->attached.fec, sender->attached.fec_ext})
            detach(stream, each);
    }
    if (const audio_receiver* receiver = stream->receiver) {
        for (const audio_attachment& each :
             {receiver->attached.media, receiver->attached.fec, receiver->attached.fec_ext, receiver->attached.nack})
            detach(stream, each);
    }
}

// ---- making it ----

pj_status_t create_parts(pjmedia_stream* stream) PJ_UNCHECKED
{
    // Both events are manual-reset and start out signalled. Destroy waits for them without a
    // timeout, so a stream that never carried a frame would otherwise block there.
    pj_status_t status =
        pj_event_create(stream->pool, "put_frame_finished_event", true, true, &stream->put_frame_finished_event);
    if (status == PJ_SUCCESS)
        status = pj_event_create(stream->pool, "get_unsent_packet_event", true, true, &stream->get_unsent_packet_event);
    if (status == PJ_SUCCESS)
        status = open_codec(stream);
    // Each half is made only for a direction that info.dir has. Everywhere else a null receiver or
    // sender is the sign that the direction is missing.
    if (status == PJ_SUCCESS && (stream->info.dir & PJMEDIA_DIR_DECODING))
        status = audio_receiver_create(stream);
    if (status == PJ_SUCCESS && (stream->info.dir & PJMEDIA_DIR_ENCODING))
        status = audio_sender_create(stream);
    if (status != PJ_SUCCESS)
        return status;
    // Needs both halves in place, since the detectors and the level history are stored in them.
    audio_stream_create_voice_tools(stream);
    init_port(stream);
    // A missing transport is refused only here, after the other parts were made; the cleanup in
    // destroy skips detaching when there is none.
    if (!stream->transport)
        return PJ_EINVALIDOP;
    // Attaching comes last because callbacks may run on other threads as soon as it is done, and
    // they need the parts made above.
    if (stream->receiver)
        status = attach_receiver(stream);
    if (status == PJ_SUCCESS && stream->sender)
        status = attach_sender(stream);
    return status;
}

/// Waits until no worker is inside a callback that began before the stream was detached.
void wait_for_workers(pjmedia_stream* stream)
{
    // A timeout of 0 turns the waiting off altogether.
    const uint32_t timeout = stream->info.tuning.endpt_event_waiting_timeout_msec;
    if (timeout == 0)
        return;
    PJ_LOG(3, AUDIO_STREAM_SENDER, "Audio stream waiting endpoint event");
    const ko_stream_mutex_release release;
    // Running out of time is reported in the log only; the caller gets no result and carries on
    // with the teardown.
    if (pjmedia_endpt_wait_graceful_exit(stream->endpoint, timeout) != PJ_SUCCESS) {
        pj_invalid_arg();
        PJ_LOG(1, AUDIO_STREAM_SENDER, "Audio stream timeout for waiting event for graceful exit (%u)", timeout);
    }
    PJ_LOG(3, AUDIO_STREAM_SENDER, "Audio Stream waiting endpoint event done");
}

// ---- changes; the caller holds the locks of the settings ----

void update_fec(pjmedia_stream* stream, const pjmedia_stream_info& info)
{
    // The mode is raised to at least PJMEDIA_STREAM_FEC_RECEIVE, so an update can stop the sending
    // of FEC but not the receiving. A stream made without FEC keeps its mode, while the three
    // values below are taken in either case.
    const audio_fec_tuning& now = info.tuning.fec;
    audio_fec_tuning& tuning = stream->info.tuning.fec;
    if (tuning.fec_mode != PJMEDIA_STREAM_FEC_OFF)  // else there is nothing to receive it with
        tuning.fec_mode = std::max<int32_t>(now.fec_mode, PJMEDIA_STREAM_FEC_RECEIVE);
    tuning.fec_frames = now.fec_frames;
    tuning.fec_pkts = now.fec_pkts;
    tuning.fec_nack = now.fec_nack;
}

void update_mtu(pjmedia_stream* stream, const pjmedia_stream_info& info)
{
    if (!stream->sender)
        return;
    // The new values have to be stored first, as the call below is given nothing but the stream.
    stream->info.mtu = info.mtu;
    stream->info.address_family = info.address_family;
    audio_stream_change_encode_mtu(stream);
}

void update_feedback(pjmedia_stream* stream, const pjmedia_stream_info& info) PJ_UNDER(audio_receiver_mutex)
{
    // The feedback settings belong to receiving; a stream that only sends keeps its old values and
    // registers nothing.
    if (!stream->receiver)
        return;
    pjmedia_stream_tuning& tuning = stream->info.tuning;
    tuning.afb_interval = info.tuning.afb_interval;
    tuning.peer_low_bwe = info.tuning.peer_low_bwe;
    tuning.peer_high_bwe = info.tuning.peer_high_bwe;
    audio_stream_update_afb_module(stream);
}

void update_quality_score(pjmedia_stream* stream, const pjmedia_stream_info& info) PJ_UNDER(audio_receiver_mutex)
{
    // One assignment feeds both the stored settings and the running calculation, so the two can't
    // drift apart.
    if (stream->receiver)
        stream->receiver->quality.calc.params = stream->info.tuning.aqs_config = info.tuning.aqs_config;
}

void update_jitter_buffer(pjmedia_stream* stream, const pjmedia_stream_info& info) PJ_UNDER(audio_receiver_mutex)
{
    // The settings are stored only if the jitter buffer took them, so info.jbuf goes on describing
    // what is in use after a refusal.
    if (stream->receiver && pjmedia_jbuf_set_prefetch(stream->receiver->jbuf, info.jbuf) == PJ_SUCCESS)
        stream->info.jbuf = info.jbuf;
}

void update_speaker(pjmedia_stream* stream, const pjmedia_stream_info& info) PJ_UNDER(audio_receiver_mutex)
{
    const audio_voice_tuning& now = info.tuning.voice;
    audio_voice_tuning& tuning = stream->info.tuning.voice;
    tuning.speaker_status_events = now.speaker_status_events;
    tuning.speaker_status_rx = now.speaker_status_rx;
    tuning.compute_rx_audio_level = now.compute_rx_audio_level;
    // Makes a detector that is wanted now and doesn't exist yet. Switching the events off leaves
    // an existing detector in place.
    audio_stream_create_voice_tools(stream);
}

void set_ts_logger(pjmedia_stream* stream, ko_ts_logger* logger, int32_t participant_id) PJ_UNDER(audio_receiver_mutex)
{
    // The same logger isn't registered twice. A changed participant_id therefore counts only
    // together with another logger.
    if (logger == stream->info.ts_logger)
        return;
    stream->info.ts_logger = logger;
    stream->info.participant_id = participant_id;
    audio_stream_register_ts_events(stream);
}

void update_ts_logger(pjmedia_stream* stream, const pjmedia_stream_info& info) PJ_UNDER(audio_receiver_mutex)
{
    set_ts_logger(stream, info.ts_logger, info.participant_id);
}

// Needs both the RTCP lock and the receiver's, unlike the updates above, since it changes settings
// of reports and of receiving at once.
void update_levels(pjmedia_stream* stream, const pjmedia_stream_info& info) PJ_UNDER(audio_rtcp_mutex())
    PJ_UNDER(audio_receiver_mutex)
{
    const pjmedia_stream_tuning& now = info.tuning;
    pjmedia_stream_tuning& tuning = stream->info.tuning;
    tuning.voice.send_audio_level = now.voice.send_audio_level;
    tuning.capping = now.capping;
    tuning.process_packet_on_jbuf_reset = now.process_packet_on_jbuf_reset;
    tuning.enable_fast_remb = now.enable_fast_remb;
    tuning.disable_rtcp_remb = now.disable_rtcp_remb;
    tuning.enable_loss_info_ext = now.enable_loss_info_ext;
    tuning.loss_info_ext_int_msec = now.loss_info_ext_int_msec;
    tuning.rtp_hdr_loss_info_if_consume = now.rtp_hdr_loss_info_if_consume;
    tuning.fast_remb_params = now.fast_remb_params;
    tuning.enable_fr_basic = now.enable_fr_basic;
    tuning.send_rtp_hdr_ext_stream_subscription_timeout_ms = now.send_rtp_hdr_ext_stream_subscription_timeout_ms;
    // Comes after send_audio_level was copied, because that flag decides whether the sender gets a
    // level history.
    audio_stream_create_voice_tools(stream);
    if (stream->receiver) {
        audio_stream_register_parsers(tuning);
        // Before the first peer is known there is no session to tell. The interval is derived from
        // the tuning that was just copied.
        if (stream->peer_count > 0)
            stream->peers[0].session->interval_a = loss_interval_of(tuning);
    }
    if (stream->sender) {
        audio_stream_update_extenders(stream, info.rtp_ext_mask);
        audio_stream_update_fast_remb(stream);
    }
}

/// Everything, but what only the making of a stream takes.
void update_all(pjmedia_stream* stream, const pjmedia_stream_info& info)
{
    pjmedia_stream_info& own = stream->info;
    own.rtcp = info.rtcp;
    own.is_group_call = info.is_group_call;
    own.subscribes_to_streams = info.subscribes_to_streams;
    // A copy, not a reference: the next line overwrites the whole tuning, and three of the old
    // values are put back after it.
    const pjmedia_stream_tuning old = own.tuning;
    own.tuning = info.tuning;
    // What would need parts that weren't made.
    own.tuning.fec.fec_mode = old.fec.fec_mode;
    // Whether the NACK stream is attached was decided from this value in attach_receiver, so a new
    // value would have no attachment behind it.
    own.tuning.nack.oob_nack = old.nack.oob_nack;
    own.tuning.video_has_remb = old.video_has_remb;
}

/// In the order in which they are applied.
constexpr struct {
    // An entry runs once if at least one of its bits is requested. So hbh_nack is taken both when
    // the SFU setting changes and when it is asked for by itself.
    uint32_t parts;  ///< any of them
    void (*apply)(pjmedia_stream* stream, const pjmedia_stream_info& info);
} UPDATES[] = {
    {PJMEDIA_STREAM_UPDATE_SSRCS,
     [](pjmedia_stream* stream, const pjmedia_stream_info& info) {
         // Detaching goes by payload type and token, so changing the SSRCs here doesn't disturb
         // the teardown.
         stream->info.tx_ssrc = info.tx_ssrc;
         stream->info.rx_ssrc = info.rx_ssrc;
     }},
    {PJMEDIA_STREAM_UPDATE_SFU,
     [](pjmedia_stream* stream, const pjmedia_stream_info& info) { stream->info.is_sfu = info.is_sfu; }},
    {PJMEDIA_STREAM_UPDATE_SFU | PJMEDIA_STREAM_UPDATE_HBH_NACK,
     [](pjmedia_stream* stream, const pjmedia_stream_info& info) { stream->info.hbh_nack = info.hbh_nack; }},
    {PJMEDIA_STREAM_UPDATE_NACK,
     [](pjmedia_stream* stream, const pjmedia_stream_info& info) {
         // Only the switch is taken; the limits and algorithms of the NACK tuning stay as they
         // were.
         stream->info.tuning.nack.is_on = info.tuning.nack.is_on;
     }},
    {PJMEDIA_STREAM_UPDATE_QUALITY_SCORE, update_quality_score},
    {PJMEDIA_STREAM_UPDATE_MTU, update_mtu},
    {PJMEDIA_STREAM_UPDATE_FEC, update_fec},
    {PJMEDIA_STREAM_UPDATE_FEEDBACK, update_feedback},
    {PJMEDIA_STREAM_UPDATE_JITTER_BUFFER, update_jitter_buffer},
    {PJMEDIA_STREAM_UPDATE_SPEAKER, update_speaker},
    {PJMEDIA_STREAM_UPDATE_TS_LOGGER, update_ts_logger},
    {PJMEDIA_STREAM_UPDATE_LEVELS, update_levels},
    {PJMEDIA_STREAM_UPDATE_ALL, update_all},
};

}  // namespace

// May be called again after each change of the tuning: it adds what is wanted and missing, and
// neither replaces nor removes what exists.
void audio_stream_create_voice_tools(pjmedia_stream* stream)
{
    const pjmedia_stream_tuning& tuning = stream->info.tuning;
    // A failure is only logged, and the stream goes on without that detector. The next call tries
    // again, as long as the pointer is still null.
    const auto create_detector = [&](bool is_wanted, uint32_t frame_ms, speaker_detector** detector) {
        if (is_wanted && !*detector &&
            speaker_detector_create(stream->pool, static_cast<uint16_t>(frame_ms),
                                    tuning.voice.transition_to_speech_thres_ms, detector) != PJ_SUCCESS)
            PJ_LOG(1, AUDIO_STREAM_SENDER, "%s: failed to create speaker status detector", stream->name);
    };
    // The receiver has a frame length of its own, since the peer's frames may be longer or shorter
    // than those this stream sends.
    if (audio_receiver* receiver = stream->receiver)
        create_detector(tuning.voice.speaker_status_rx, receiver->frame_ms, &receiver->speaker);
    audio_sender* sender = stream->sender;
    if (!sender)
        return;
    create_detector(tuning.voice.speaker_status_events, stream->frame_ms, &sender->speaker);
    // The history parameter is read only when the history is made; a later change of it doesn't
    // reach an existing history.
    if (tuning.voice.send_audio_level && !sender->levels)
        ko_audio_level_history_create(stream->pool, tuning.voice.audio_level_history_param, &sender->levels);
}

pj_status_t pjmedia_stream_create(pjmedia_endpt* endpoint, pj_pool_t* pool, const pjmedia_stream_info& info,
                                  pjmedia_transport* transport, pjmedia_stream** out)
{
    PJ_LOG(3, AUDIO_STREAM_SENDER, "pjmedia_stream_create %s ENTER", info.log_name);
    // A zero frame length would later be a divisor when frames per packet are worked out, so it is
    // refused before anything is allocated.
    if (!endpoint || !out || info.param.info.frm_ptime == 0 || info.rtp_clock_khz == 0)
        return pj_invalid_arg();
    constexpr size_t POOL_SIZE = 64 * 1024;
    // A pool passed in stays the caller's, and destroy leaves it alone. One made here is released
    // by destroy.
    const bool owns_pool = !pool;
    if (owns_pool)
        pool = pjmedia_endpt_create_pool(endpoint, "strm%p", POOL_SIZE, POOL_SIZE);
    auto* stream = pool ? pj_pool_new<pjmedia_stream>(pool) : nullptr;
    if (!stream)
        return pj_invalid_arg(PJ_ENOMEM);
    stream->pool = pool;
    stream->owns_pool = owns_pool;
    stream->endpoint = endpoint;
    stream->transport = transport;
    stream->info = info;
    // The assignment above copied only the pointer to the name. Duplicating it in the stream's
    // pool lets the caller's string go away.
    pj_strdup(pool, &stream->info.fmt.encoding_name, &info.fmt.encoding_name);
    // At most 31 characters of the log name follow the eight of the prefix, so the result needs 40
    // bytes with its terminator.
    pj_ansi_snprintf(stream->name, sizeof stream->name, "aud_str_%.31s", info.log_name);
    make_cname(stream->cname);
    stream->frame_ms = info.param.info.frm_ptime;
    stream->clock_khz = info.fmt.clock_rate / 1000;
    // A sending stream takes frames as long as the codec's. At 16 kHz mono with 60 ms codec frames
    // the port has 960 samples; if the stream only receives, it has 320.
    const uint32_t port_ms = info.dir & PJMEDIA_DIR_ENCODING ? stream->frame_ms : PLAYED_MS;
    stream->samples_per_frame = stream->clock_khz * port_ms * info.fmt.channel_cnt;

    // Destroy has to cope with a stream that stopped at any step of create_parts. On failure the
    // output isn't written.
    if (const pj_status_t status = create_parts(stream)) {
        pjmedia_stream_destroy(stream);
        return status;
    }
    *out = stream;
    PJ_LOG(3, AUDIO_STREAM_SENDER, "pjmedia_stream_create succeed for %s EXIT", info.log_name);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_stream_destroy(pjmedia_stream* stream)
{
    if (!stream)
        return pj_invalid_arg();
    PJ_LOG(3, AUDIO_STREAM_SENDER, "pjmedia_stream_destroy %s ENTER", stream->info.log_name);
    if (stream->peer_count == 1 && stream->receiver)
        close_time_series(stream);
    stream->destroying = true;
    // An event may be missing after a failed creation. Waiting comes before any part is taken
    // down, so a put_frame still at work finishes with the parts intact.
    for (pj_event_t* event : {stream->get_unsent_packet_event, stream->put_frame_finished_event}) {
        if (event)
            pj_event_wait(event);
    }
    wait_for_workers(stream);
    // Has to precede the destruction of the receiver and the sender: they hold the tokens, and the
    // callbacks work on them.
    if (stream->transport)
        detach_all(stream);
    close_codec(stream);
    // close_codec leaves the pointer set, so this tells whether creation got as far as a codec.
    // The receiver and the sender still exist at this point.
    if (stream->codec && (stream->sender || stream->receiver))
        pjmedia_stream_log_stats(stream);
    if (stream->receiver)
        audio_receiver_destroy(stream);
    if (stream->sender)
        audio_sender_destroy(stream);
    for (pj_event_t* event : {stream->get_unsent_packet_event, stream->put_frame_finished_event}) {
        if (event)
            pj_event_destroy(event);
    }
    // The last use of the stream's fields for output, since the stream itself lives in the pool
    // that may be released next.
    PJ_LOG(3, AUDIO_STREAM_SENDER, "pjmedia_stream_destroy %s EXIT", stream->info.log_name);
    if (stream->owns_pool)
        pj_pool_release(stream->pool);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_stream_update_info(pjmedia_stream* stream, const pjmedia_stream_info& info, uint32_t parts)
{
    if (!stream)
        return pj_invalid_arg();
    // The clock rate and frame length went into clock_khz, samples_per_frame and the port at
    // creation, and no update recomputes them. A mismatch is refused before anything changes.
    if ((parts & PJMEDIA_STREAM_UPDATE_ALL) &&
        (info.fmt.clock_rate != stream->info.fmt.clock_rate || info.param.info.frm_ptime != stream->frame_ms))
        return pj_invalid_arg(PJ_EBUG);
    const audio_settings_guard lock(stream);
    // Taken with every update, whichever parts are requested.
    stream->info.approximates_loss = info.approximates_loss;
    // The order of the table counts, not that of the bits. For example, the FEC mode is settled
    // before update_all runs, which then keeps it.
    for (const auto& update : UPDATES) {
        if (parts & update.parts)
            update.apply(stream, info);
    }
    return PJ_SUCCESS;
}

void pjmedia_stream_copy_info(const pjmedia_stream* stream, pjmedia_stream_info* out)
{
    // The lock keeps the copy from mixing old and new settings. Pointers in it, such as the
    // encoding name, still lead into the stream's pool and mustn't outlive it.
    const audio_settings_guard lock(stream);
    *out = stream->info;
}

void pjmedia_stream_set_ts_logger(pjmedia_stream* stream, ko_ts_logger* logger)
{
    if (!stream || !logger) {
        pj_invalid_arg();
        PJ_LOG(1, AUDIO_STREAM_SENDER, "Invalid stream %p or TS_logger %p", static_cast<void*>(stream),
               static_cast<void*>(logger));
        return;
    }
    const audio_settings_guard lock(stream);
    // Passing the stream's own participant_id back changes the logger alone.
    set_ts_logger(stream, logger, stream->info.participant_id);
}

pj_status_t pjmedia_stream_get_port(pjmedia_stream* stream, pjmedia_port** out)
{
    *out = &stream->port;
    return PJ_SUCCESS;
}

const char* pjmedia_stream_get_name(const pjmedia_stream* stream)
{
    return stream ? stream->name : "NULL";
}

void pjmedia_stream_set_jbuf_params(pjmedia_stream* stream, const ko_media_params& params)
{
    const audio_settings_guard lock(stream);
    // Only the DTX settings are replaced; the rest of info.jbuf stays. A stream without a receiver
    // just stores them.
    pjmedia_jbuf_param_set_silence(&stream->info.jbuf, params);
    stream->info.tuning.voice.get_detailed_v2v_afl_stats = params.get_detailed_v2v_afl_stats;
    stream->info.tuning.nack.audio_nack_max_seq_req = params.audio_nack_max_seq_req;
    if (stream->receiver)
        pjmedia_jbuf_set_dtx_params(stream->receiver->jbuf, stream->info.jbuf);
}

// ---- the codec in use ----

pj_status_t pjmedia_stream_modify_codec(pjmedia_stream* stream, const pjmedia_codec_param& param)
{
    // Covers a null stream as well as one that only receives and so has nothing to encode.
    audio_sender* sender = stream ? stream->sender : nullptr;
    if (!sender)
        return pj_invalid_arg();
    // The same lock is taken by pjmedia_stream_get_frames_per_packet, so a reader never sees the
    // count while it is being changed.
    const ko_stream_cache_guard lock(stream->sender->cache);
    pjmedia_codec_param& own = stream->info.param;
    // 0 leaves the packing as it is. Otherwise, with 20 ms frames and a codec limit of 4, the most
    // is min(4, 120 / 20) = 4, and a request for 10 becomes 4.
    if (param.setting.frm_per_pkt) {
        const uint32_t most =
            std::min<uint32_t>(own.info.max_frames_per_packet, std::max(LONGEST_PACKET_MS / stream->frame_ms, 1U));
        // The upper bound is raised to 1 because a codec limit of 0 would put it below the lower
        // bound, for which std::clamp is undefined.
        sender->frames_per_packet = std::clamp<uint32_t>(param.setting.frm_per_pkt, 1, std::max(most, 1U));
    }
    if (const pj_status_t status = stream->codec->op->modify(stream->codec, &param))
        return status;
    // DTX and the bitrate are noted only once the codec has accepted them.
    own.setting.dtx = param.setting.dtx;
    audio_stream_note_bitrate(sender, param.info.avg_bps);
    return PJ_SUCCESS;
}

const pjmedia_codec_param* pjmedia_stream_get_codec_param(const pjmedia_stream* stream)
{
    // Not a copy: the pointer leads into the stream and is valid only until the stream is
    // destroyed.
    return &stream->info.param;
}

uint32_t pjmedia_stream_get_frames_per_packet(const pjmedia_stream* stream)
{
    // One frame per packet is the answer for a null stream and for one without a sender.
    if (!stream || !stream->sender)
        return 1;
    const ko_stream_cache_guard lock(stream->sender->cache);
    return stream->sender->frames_per_packet;
}
