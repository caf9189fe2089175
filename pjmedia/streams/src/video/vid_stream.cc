/// Video streams: making and destroying them.

#include <algorithm>
#include <thread>

#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/thread.h>
#include <pj/time.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/errors.h>

#include "rtcp_datagrams.h"
#include "stream_rtcp.h"
#include "video/video_stream.h"

namespace {

// Builds a video stream that either sends or receives, and takes it down again. Creation copies
// the caller's info, then makes the mutex, the sender or receiver, the codec and, if configured,
// the RTCP retransmitter, and attaches to the transport last. If a step fails, creation calls the
// same destroy function that ends a finished stream, so teardown has to cope with absent parts.
// Destroying starts at the transport: no new callbacks first, then a wait for running ones, then
// the parts, and last the pool that may hold the stream itself.
constexpr char const* SENDER = VIDEO_STREAM_SENDER;

// ---- the codec ----

/// Told further, in the stream's name. The decoding port tells of other formats itself.
pj_status_t vid_stream_on_codec_event(const pjmedia_event* event, void* user_data)
{
    auto* stream = static_cast<pjmedia_vid_stream*>(user_data);
    if (event->type == PJMEDIA_EVENT_FMT_CHANGED)
        return PJ_SUCCESS;
    // The event arrives as const, so the name goes into a copy and other subscribers still see the
    // codec's own.
    pjmedia_event copy = *event;
    pj_strncpy_status(copy.source_name, sizeof copy.source_name, stream->info.peer_name);
    return pjmedia_event_publish(nullptr, stream, &copy, PJMEDIA_EVENT_PUBLISH_POST);
}

// On failure this returns at once and leaves an allocated codec in stream->codec, where
// close_codec finds it when the caller destroys the stream.
pj_status_t open_codec(pjmedia_vid_stream* stream)
{
    if (!pjmedia_vid_codec_mgr_instance())
        return PJMEDIA_CODEC_EFAILED;
    // A reference, so these settings stay in the stream's own info after the codec is open.
    pjmedia_vid_codec_param& param = stream->info.codec_param;
    param.dir = stream->info.dir;
    param.stream_id = stream->info.stream_id;
    param.cpu_count = std::thread::hardware_concurrency();
    param.pt_remap_mode = stream->info.pt_remap.enabled;
    param.disable_fmt_change_event = stream->info.tuning.disable_fmt_change_event;
    // The sender has to exist by now, since its packet size limits what the encoder may produce. A
    // receiving stream keeps the value it was given.
    if (stream->sender)
        param.enc_mtu = stream->sender->encode_mtu;
    if (const pj_status_t status = pjmedia_vid_codec_mgr_alloc_codec(nullptr, &stream->info.codec_info, &stream->codec))
        return status;
    if (const pj_status_t status = stream->codec->op->init(stream->codec, stream->pool))
        return status;
    if (const pj_status_t status = stream->codec->op->open(stream->codec, &param))
        return status;
    // The sender learns the format only once the codec has accepted the parameters.
    if (stream->sender)
        video_use_format(stream->sender, param);
    // The counter tells close_codec whether the callback is still running.
    pjmedia_event_subscribe_with_flag(nullptr, vid_stream_on_codec_event, stream, stream->codec,
                                      &stream->in_codec_event);
    return PJ_SUCCESS;
}

// Does nothing without a codec, so it also serves a stream whose creation stopped earlier.
void close_codec(pjmedia_vid_stream* stream)
{
    if (!stream->codec)
        return;
    // Unsubscribing comes first so that no new callback begins. Only then can the count fall to
    // zero for good, and the codec be closed with nobody using the stream on its behalf.
    pjmedia_event_unsubscribe(nullptr, vid_stream_on_codec_event, stream, stream->codec);
    while (stream->in_codec_event > 0)  // it only publishes
        pj_thread_sleep(1);
    stream->codec->op->close(stream->codec);
    pjmedia_vid_codec_mgr_dealloc_codec(nullptr, stream->codec);
    stream->codec = nullptr;
}

// ---- making it ----

void copy_info(pjmedia_vid_stream* stream, const pjmedia_vid_stream_info& info)
{
    // The assignment copies pointers, not what they point to. The two strings and the codec
    // parameters therefore get copies in the stream's pool, which last as long as the stream does.
    stream->info = info;
    pj_strdup(stream->pool, &stream->info.codec_info.encoding_name, &info.codec_info.encoding_name);
    pj_strdup(stream->pool, &stream->info.codec_info.encoding_desc, &info.codec_info.encoding_desc);
    pjmedia_vid_codec_param_clone_into(stream->pool, &stream->info.codec_param, &info.codec_param);
}

// Each step runs only if those before it succeeded, and the first error is returned. Nothing is
// undone here; that is left to the caller.
pj_status_t create_parts(pjmedia_vid_stream* stream)
{
    const bool is_sending = stream->info.dir == PJMEDIA_DIR_ENCODING;
    pj_status_t status = pj_mutex_create_simple(stream->pool, "ts-logger-event", &stream->ts_mutex);
    if (status == PJ_SUCCESS)
        status = is_sending ? video_sender_create(stream) : video_receiver_create(stream);
    if (status == PJ_SUCCESS)
        status = open_codec(stream);
    // With no bit set there is no retransmitter, and users of stream->retxr have to test it first.
    const ko_rtcp_pkt_retxr_config& retxr = stream->info.tuning.strm_param.rtcp_pkt_retxr_config;
    if (status == PJ_SUCCESS && retxr.enabled_bitmask)
        status = ko_rtcp_pkt_retxr_create(stream->pool, retxr, MAX_RTCP_DATAGRAM, &stream->retxr);
    if (status != PJ_SUCCESS)
        return status;
    vid_stream_register_ts_events(stream);
    // Comes last because packets can arrive from here on, and their callbacks need the parts made
    // above.
    status = attach_vid_stream_transport_callbacks(stream);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "%s : pjmedia_vid_stream_create failed to attach transport callbacks with error %d.",
               stream->name, status);
    return status;
}

/// Waits until no worker is inside a callback that began before the stream was detached.
void wait_for_workers(pjmedia_vid_stream* stream)
{
    const ko_vid_stream_params& params = stream->info.tuning.strm_param;
    if (!params.enable_vid_strm_endpt_event_for_graceful_exit)
        return;
    const ko_stream_mutex_release release;
    PJ_LOG(3, SENDER, "Video stream waiting endpoint event");
    const uint32_t timeout = params.vid_strm_endpt_event_waiting_timeout_msec;
    // A timeout is only logged and teardown goes on, so the timeout bounds how long this wait can
    // hold up destruction.
    if (pjmedia_endpt_wait_graceful_exit(stream->endpoint, timeout) != PJ_SUCCESS) {
        pj_invalid_arg();
        PJ_LOG(1, SENDER, "Video stream timeout for waiting event for graceful exit (%u)", timeout);
    }
    PJ_LOG(3, SENDER, "Video Stream waiting endpoint event done");
}

}  // namespace

// Sets *out only on success. Without a pool from the caller the stream makes one and owns it; a
// caller's pool is never released here.
pj_status_t pjmedia_vid_stream_create(pjmedia_endpt* endpoint, pj_pool_t* pool, const pjmedia_vid_stream_info& info,
                                      pjmedia_transport* transport, pjmedia_vid_stream** out)
{
    // Exactly one direction is accepted, because create_parts makes either a sender or a receiver.
    // Both at once is refused.
    const bool has_direction = info.dir == PJMEDIA_DIR_ENCODING || info.dir == PJMEDIA_DIR_DECODING;
    if (!endpoint || !out || !transport || !has_direction || info.stream_id < 0 || info.stream_id >= KO_VIDEO_STREAMS)
        return pj_invalid_arg();
    constexpr size_t POOL_SIZE = 64 * 1024;
    const bool owns_pool = !pool;
    if (owns_pool)
        pool = pjmedia_endpt_create_pool(endpoint, "vstrm%p", POOL_SIZE, POOL_SIZE);
    auto* stream = pool ? pj_pool_new<pjmedia_vid_stream>(pool) : nullptr;
    if (!stream)
        return pj_invalid_arg(PJ_ENOMEM);
    stream->pool = pool;
    stream->owns_pool = owns_pool;
    stream->endpoint = endpoint;
    stream->transport = transport;
    copy_info(stream, info);
    // At most 25 characters of the log name are used: stream 1 with the log name "abc" becomes
    // "vid_str_1_abc".
    pj_ansi_snprintf(stream->name, sizeof stream->name, "vid_str_%d_%.25s", info.stream_id, info.log_name);
    make_cname(stream->cname);
    char format[160];
    const pjmedia_vid_codec_param& param = info.codec_param;
    PJ_LOG(
        4, SENDER, "pjmedia_vid_stream_create %s, codec scheme: %s; %s %s", stream->name,
        ko_video_codec_scheme_name(info.codec_scheme), info.dir == PJMEDIA_DIR_ENCODING ? "Enc" : "Dec",
        pjmedia_format_dump(info.dir == PJMEDIA_DIR_ENCODING ? &param.enc_fmt : &param.dec_fmt, format, sizeof format));

    if (const pj_status_t status = create_parts(stream)) {
        pjmedia_vid_stream_destroy(stream);
        return status;
    }
    *out = stream;
    PJ_LOG(4, SENDER, "Video stream %s created, enc fatal error count %u", stream->name, info.carried.enc_fatal_errors);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_vid_stream_destroy(pjmedia_vid_stream* stream)
{
    if (!stream)
        return pj_invalid_arg();
    PJ_LOG(4, SENDER, "Video stream destroy %s", stream->name);
    stream->destroying = true;
    // No part may be freed before this and the wait below, since a worker could still be using it.
    video_stream_detach(stream);
    wait_for_workers(stream);
    vid_stream_deregister_ts_events(stream);
    close_codec(stream);
    if (stream->sender)
        video_sender_destroy(stream->sender);
    if (stream->receiver)
        video_receiver_destroy(stream->receiver);
    if (stream->ts_mutex)
        pj_mutex_destroy(stream->ts_mutex);
    // The stream lies in this pool, so nothing may touch it after the release.
    if (stream->owns_pool)
        pj_pool_release(stream->pool);
    return PJ_SUCCESS;
}
