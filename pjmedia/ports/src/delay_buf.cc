/// Keeps the sound that one side gave and the other has not taken yet.

#include <pjmedia/delay_buf.h>

#include <algorithm>

#include <pj/lock.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/circ_buf.h>

namespace {

constexpr uint32_t DEFAULT_MAX_DELAY_MS = 400;

}  // namespace

/// Everything that changes is guarded by the lock.
struct pjmedia_delay_buf {
    char name[32] = {};
    pj_lock_t* lock = nullptr;
    uint32_t samples_per_frame = 0;
    pjmedia_circ_buf* buf = nullptr;

    uint32_t underflows = 0;
    uint32_t overflows = 0;
    pj_timestamp counted_since;
};

namespace {

void make_room(pjmedia_delay_buf* buf)
{
    const uint32_t needed = buf->buf->len + buf->samples_per_frame;
    if (needed <= buf->buf->capacity)
        return;
    const uint32_t excess = needed - buf->buf->capacity;
    pjmedia_circ_buf_adv_read_ptr(buf->buf, excess);
    buf->overflows++;
    PJ_LOG(4, buf->name, "Dropping %u eldest samples, buf_cnt=%u", excess, buf->buf->len);
}

}  // namespace

pj_status_t pjmedia_delay_buf_create(pj_pool_t* pool, const char* name, uint32_t clock_rate, uint32_t samples_per_frame,
                                     uint32_t channel_count, uint32_t max_delay_ms, pjmedia_delay_buf** out)
{
    if (!pool || !out || clock_rate == 0 || samples_per_frame == 0 || channel_count == 0)
        return pj_invalid_arg();
    const auto frame_ms = static_cast<uint32_t>(uint64_t{samples_per_frame} * 1000 / clock_rate / channel_count);
    if (frame_ms == 0)
        return pj_invalid_arg();

    auto* buf = pj_pool_new<pjmedia_delay_buf>(pool);
    if (!buf)
        return PJ_ENOMEM;
    pj_strncpy_status(buf->name, sizeof buf->name, name ? name : "delaybuf");
    buf->samples_per_frame = samples_per_frame;
    if (max_delay_ms < frame_ms)
        max_delay_ms = std::max(frame_ms, DEFAULT_MAX_DELAY_MS);
    const auto capacity = static_cast<uint32_t>(uint64_t{samples_per_frame} * max_delay_ms / frame_ms);
    if (const pj_status_t status = pjmedia_circ_buf_create(pool, capacity, &buf->buf))
        return status;
    if (const pj_status_t status = pj_lock_create_recursive_mutex(pool, buf->name, &buf->lock))
        return status;
    buf->counted_since = pj_now();
    PJ_LOG(4, buf->name,
           "Delay buffer created, clock_rate %u, samples_per_frame %u, channel_count %u, max_delay %u, max_cnt %u",
           clock_rate, samples_per_frame, channel_count, max_delay_ms, capacity);
    *out = buf;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_delay_buf_put(pjmedia_delay_buf* buf, const int16_t* frame)
{
    if (!buf || !frame)
        return pj_invalid_arg();

    const pj_lock_guard lock(buf->lock);
    make_room(buf);
    return pjmedia_circ_buf_write(buf->buf, frame, buf->samples_per_frame);
}

pj_status_t pjmedia_delay_buf_get(pjmedia_delay_buf* buf, int16_t* frame)
{
    if (!buf || !frame)
        return pj_invalid_arg();

    const pj_lock_guard lock(buf->lock);
    const uint32_t held = std::min(buf->buf->len, buf->samples_per_frame);
    if (held < buf->samples_per_frame) {
        buf->underflows++;
        std::fill(frame + held, frame + buf->samples_per_frame, int16_t{0});
    }
    return pjmedia_circ_buf_read(buf->buf, frame, held);
}

pj_status_t pjmedia_delay_buf_reset(pjmedia_delay_buf* buf)
{
    if (!buf)
        return pj_invalid_arg();

    const pj_lock_guard lock(buf->lock);
    buf->underflows = 0;
    pjmedia_circ_buf_reset(buf->buf);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_delay_buf_get_stats(pjmedia_delay_buf* buf, uint32_t* underflows, uint32_t* overflows)
{
    if (!buf || !underflows || !overflows)
        return pj_invalid_arg();

    const pj_lock_guard lock(buf->lock);
    PJ_LOG(4, buf->name, "pjmedia_delay_buf_get_stats total underflow = %u, total overflow = %u", buf->underflows,
           buf->overflows);
    const pj_timestamp now = pj_now();
    const uint64_t msec = pj_elapsed_msec64(&buf->counted_since, &now);
    const auto per_second = [&](uint64_t total) { return static_cast<uint32_t>(msec ? total * 1000 / msec : 0); };
    *underflows = per_second(buf->underflows);
    *overflows = per_second(buf->overflows);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_delay_buf_destroy(pjmedia_delay_buf* buf)
{
    return buf ? pj_lock_destroy(buf->lock) : pj_invalid_arg();
}
