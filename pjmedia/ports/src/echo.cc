#include <pjmedia/echo.h>

#include <algorithm>
#include <atomic>
#include <cstring>

#include <pj/list.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/delay_buf.h>

#include "echo_backend.h"

namespace {

constexpr uint32_t DELAY_BUF_FRAMES = 17;
/// The latency is a setting of the service's: a wrong one must not eat up the memory.
constexpr uint32_t MAX_LATENCY_MS = 1000;

struct latency_frame : pj_list {
    int16_t* samples = nullptr;
};

}  // namespace

/// A back end that needs a reference gets the sound that was played one latency ago: played frames pass through the
/// delay buffer, which evens out the two threads, and then wait in the latency queue.
struct pjmedia_echo_state {
    pj_pool_t* pool = nullptr;
    const char* name = "";
    uint32_t samples_per_frame = 0;
    const pjmedia_echo_op* op = nullptr;
    echo_backend* backend = nullptr;

    // Only for such a back end

    pjmedia_delay_buf* delay_buf = nullptr;
    int16_t* scratch = nullptr;  ///< the delay buffer changes what it is given
    /// The playback thread fills the queue. From then on it belongs to the capture thread.
    std::atomic<bool> latency_ready{false};
    pj_list latency_queue;  ///< latency_frame, eldest first
    pj_list free_frames;    ///< those not filled yet
};

static bool needs_reference(const pjmedia_echo_op& op)
{
    return !op.playback || !op.capture;
}

/// Makes the frames of the latency queue, and the delay buffer in front of it.
static pj_status_t create_latency_queue(pjmedia_echo_state* echo, uint32_t clock_rate, uint32_t channel_count,
                                        uint32_t latency_ms, bool simple_fifo)
{
    const uint32_t frame_ms = echo->samples_per_frame * 1000 / clock_rate;
    for (uint32_t i = 0; i < latency_ms / frame_ms; i++) {
        auto* frame = pj_pool_new<latency_frame>(echo->pool);
        auto* samples = static_cast<int16_t*>(pj_pool_calloc(echo->pool, echo->samples_per_frame, sizeof(int16_t)));
        if (!frame || !samples)
            return PJ_ENOMEM;
        frame->samples = samples;
        pj_list_push_back(&echo->free_frames, frame);
    }
    return pjmedia_delay_buf_create(echo->pool, "ec_delay_buf", clock_rate, echo->samples_per_frame, channel_count,
                                    DELAY_BUF_FRAMES * frame_ms, simple_fifo ? PJMEDIA_DELAY_BUF_SIMPLE_FIFO : 0,
                                    &echo->delay_buf);
}

pj_status_t pjmedia_echo_create2(pj_pool_t* pool, uint32_t clock_rate, uint32_t channel_count,
                                 uint32_t samples_per_frame, uint32_t tail_ms, uint32_t latency_ms,
                                 const pjmedia_echo_settings* settings, pjmedia_echo_state** out)
{
    // Frames shorter than a millisecond make no sense here, and would divide by zero below.
    if (!pool || !settings || !out || clock_rate == 0 || uint64_t{samples_per_frame} * 1000 < clock_rate)
        return pj_invalid_arg();

    pj_pool_t* own_pool = pj_pool_create(pool->factory, "ec%p", 256, 256);
    if (!own_pool)
        return PJ_ENOMEM;
    auto* echo = pj_pool_new<pjmedia_echo_state>(own_pool);
    if (echo)
        echo->scratch = static_cast<int16_t*>(pj_pool_calloc(own_pool, samples_per_frame, sizeof(int16_t)));
    if (!echo || !echo->scratch) {
        pj_pool_release(own_pool);
        return PJ_ENOMEM;
    }
    echo->pool = own_pool;
    echo->name = pj_pool_getobjname(own_pool);
    echo->samples_per_frame = samples_per_frame;
    pj_list_init(&echo->latency_queue);
    pj_list_init(&echo->free_frames);

    if (!(settings->options & PJMEDIA_ECHO_SUPPORTED)) {
        PJ_LOG(3, echo->name, "the echo algorithm is not supported %d", settings->algorithm);
        pj_pool_release(own_pool);
        return PJ_EINVAL;
    }
    echo->op = settings->algorithm == PJMEDIA_ECHO_AEC3 ? &AEC3_ECHO_BACKEND : &CLASSIC_ECHO_BACKEND;
    PJ_LOG(3, echo->name, "Creating %s", echo->op->name);
    pj_status_t status = echo->op->create(clock_rate, channel_count, samples_per_frame, *settings, &echo->backend);

    uint32_t used_latency_ms = 0;
    if (status == PJ_SUCCESS && needs_reference(*echo->op)) {
        used_latency_ms = std::max(std::min(latency_ms, MAX_LATENCY_MS), samples_per_frame * 1000 / clock_rate);
        status = create_latency_queue(echo, clock_rate, channel_count, used_latency_ms,
                                      settings->options & PJMEDIA_ECHO_SIMPLE_FIFO);
    }
    if (status) {
        pjmedia_echo_destroy(echo);
        return status;
    }
    PJ_LOG(3, echo->name,
           "pjmedia_echo_create2: %s created, clock_rate=%d, channel=%d, samples per frame=%d, tail length=%d ms, "
           "latency=%d ms",
           echo->op->name, clock_rate, channel_count, samples_per_frame, tail_ms, used_latency_ms);
    *out = echo;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_echo_destroy(pjmedia_echo_state* echo)
{
    if (!echo)
        return pj_invalid_arg();
    if (echo->backend)
        echo->op->destroy(echo->backend);
    if (echo->delay_buf)
        pjmedia_delay_buf_destroy(echo->delay_buf);
    pj_pool_release(echo->pool);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_echo_playback(pjmedia_echo_state* echo, const int16_t* frame)
{
    if (!echo || !frame)
        return pj_invalid_arg();
    if (echo->op->playback)
        return echo->op->playback(echo->backend, frame);

    std::memcpy(echo->scratch, frame, echo->samples_per_frame * sizeof *frame);
    pjmedia_delay_buf_put(echo->delay_buf, echo->scratch);
    if (echo->latency_ready)
        return PJ_SUCCESS;

    if (pj_list_empty(&echo->free_frames)) {
        echo->latency_ready = true;
        return PJ_SUCCESS;
    }
    auto* next = static_cast<latency_frame*>(echo->free_frames.prev);
    pj_list_erase(next);
    pjmedia_delay_buf_get(echo->delay_buf, next->samples);
    pj_list_push_back(&echo->latency_queue, next);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_echo_capture(pjmedia_echo_state* echo, int16_t* frame, bool* flag)
{
    if (!echo || !frame || !flag)
        return pj_invalid_arg();
    if (echo->op->capture)
        return echo->op->capture(echo->backend, frame, flag);
    if (!echo->latency_ready)
        return PJ_SUCCESS;

    auto* eldest = static_cast<latency_frame*>(echo->latency_queue.next);
    pj_list_erase(eldest);
    const pj_status_t status = pjmedia_echo_cancel(echo, frame, eldest->samples, flag);
    if (pjmedia_delay_buf_get(echo->delay_buf, eldest->samples))
        std::memset(eldest->samples, 0, echo->samples_per_frame * sizeof *eldest->samples);
    pj_list_push_back(&echo->latency_queue, eldest);
    return status;
}

pj_status_t pjmedia_echo_cancel(pjmedia_echo_state* echo, int16_t* frame, const int16_t* reference, bool* flag)
{
    if (!echo || !frame || !reference || !flag)
        return pj_invalid_arg();
    return echo->op->cancel_echo ? echo->op->cancel_echo(echo->backend, frame, reference, flag) : PJ_ENOTSUP;
}

pj_status_t pjmedia_echo_get_stat(pjmedia_echo_state* echo, pjmedia_echo_stat* out)
{
    if (!echo || !out)
        return pj_invalid_arg();
    return echo->op->get_stat ? echo->op->get_stat(echo->backend, out) : PJ_ENOTSUP;
}

void pjmedia_echo_notify(pjmedia_echo_state* echo)
{
    if (echo && echo->op->notify)
        echo->op->notify(echo->backend);
}
