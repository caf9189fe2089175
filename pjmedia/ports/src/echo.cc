/// The echo canceller of a sound port, whichever algorithm does the work.

#include <pjmedia/echo.h>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "echo_backend.h"

// Puts one interface over two echo cancelling backends. Creation picks a table of operations by
// the algorithm in the settings and lets it make the backend; later calls check their pointers and
// pass the work on through that table. The state lives in a pool of its own, which goes when the
// canceller is destroyed. There is no lock at this level.
struct pjmedia_echo_state {
    pj_pool_t* pool = nullptr;
    const char* name = "";
    const pjmedia_echo_op* op = nullptr;
    echo_backend* backend = nullptr;
};

pj_status_t pjmedia_echo_create2(pj_pool_t* pool, uint32_t clock_rate, uint32_t channel_count,
                                 uint32_t samples_per_frame, uint32_t tail_ms, const pjmedia_echo_settings* settings,
                                 pjmedia_echo_state** out)
{
    if (!pool || !settings || !out || clock_rate == 0 || samples_per_frame == 0)
        return pj_invalid_arg();

    // Only the factory of the caller's pool is used, so the canceller can be freed on its own,
    // without waiting for that pool.
    pj_pool_t* own_pool = pj_pool_create(pool->factory, "ec%p", 256, 256);
    if (!own_pool)
        return PJ_ENOMEM;
    auto* echo = pj_pool_new<pjmedia_echo_state>(own_pool);
    if (!echo) {
        pj_pool_release(own_pool);
        return PJ_ENOMEM;
    }
    echo->pool = own_pool;
    echo->name = pj_pool_getobjname(own_pool);

    if (!(settings->options & PJMEDIA_ECHO_SUPPORTED)) {
        PJ_LOG(3, echo->name, "the echo algorithm is not supported %d", settings->algorithm);
        pj_pool_release(own_pool);
        return PJ_EINVAL;
    }
    echo->op = settings->algorithm == PJMEDIA_ECHO_AEC3 ? &AEC3_ECHO_BACKEND : &CLASSIC_ECHO_BACKEND;
    PJ_LOG(3, echo->name, "Creating %s", echo->op->name);
    const pj_status_t status =
        echo->op->create(clock_rate, channel_count, samples_per_frame, *settings, &echo->backend);
    if (status != PJ_SUCCESS) {
        // Works whether or not a backend was set, since destroying skips a null one and then
        // releases the pool.
        pjmedia_echo_destroy(echo);
        return status;
    }
    PJ_LOG(3, echo->name,
           "pjmedia_echo_create2: %s created, clock_rate=%d, channel=%d, samples per frame=%d, tail length=%d ms",
           echo->op->name, clock_rate, channel_count, samples_per_frame, tail_ms);
    *out = echo;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_echo_destroy(pjmedia_echo_state* echo)
{
    if (!echo)
        return pj_invalid_arg();
    // The backend goes first: echo itself lies in the pool and cannot be read once that is
    // released.
    if (echo->backend)
        echo->op->destroy(echo->backend);
    pj_pool_release(echo->pool);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_echo_playback(pjmedia_echo_state* echo, const int16_t* frame)
{
    return echo && frame ? echo->op->playback(echo->backend, frame) : pj_invalid_arg();
}

pj_status_t pjmedia_echo_capture(pjmedia_echo_state* echo, int16_t* frame, bool* flag)
{
    return echo && frame && flag ? echo->op->capture(echo->backend, frame, flag) : pj_invalid_arg();
}

pj_status_t pjmedia_echo_get_stat(pjmedia_echo_state* echo, pjmedia_echo_stat* out)
{
    if (!echo || !out)
        return pj_invalid_arg();
    // A table may leave out get_stat and notify; the other operations are called unchecked and
    // must be there.
    return echo->op->get_stat ? echo->op->get_stat(echo->backend, out) : PJ_ENOTSUP;
}

void pjmedia_echo_notify(pjmedia_echo_state* echo)
{
    if (echo && echo->op->notify)
        echo->op->notify(echo->backend);
}
