/// Keeps as much sound as two uneven clocks need.

#include <pjmedia/delay_buf.h>

#include <algorithm>

#include <pj/lock.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/circ_buf.h>
#include <pjmedia/wsola.h>

namespace {

// Holds audio between a side that puts frames and a side that gets them, each at its own pace.
// With WSOLA, each put and get first updates the count of frames that one side handles in a row;
// from the longest such run the amount worth keeping is learnt again and again, and the buffer is
// shortened or stretched to suit. As a plain FIFO it drops the oldest samples when full and fills
// up with silence when short. Put, get, reset and the statistics take the lock, so the two sides
// may be different threads.
constexpr uint32_t DEFAULT_MAX_DELAY_MS = 400;
constexpr int32_t LEARN_PERIOD_MS = 2000;

enum class operation { put, get };

}  // namespace

/// Everything that changes is guarded by the lock.
struct pjmedia_delay_buf {
    char name[32] = {};
    pj_lock_t* lock = nullptr;
    // Counts the samples of all channels together: 20 ms of stereo at 16000 Hz are 640.
    uint32_t samples_per_frame = 0;
    uint32_t frame_ms = 0;
    uint32_t channel_count = 0;
    pjmedia_circ_buf* buf = nullptr;
    pjmedia_wsola* wsola = nullptr;  ///< none: the buffer drops and fills with silence instead

    // How many frames in a row one side gives or takes before the other has its turn: so much must be kept.

    uint32_t wanted = 0;  ///< samples; learnt
    operation last = operation::put;
    uint32_t run = 0;  ///< frames, of the last operation
    uint32_t longest_run = 0;
    // Counts down in follow as runs end; at zero or below, learn_wanted runs and sets it back.
    int32_t until_learning_ms = LEARN_PERIOD_MS;

    uint32_t underflows = 0;
    uint32_t overflows = 0;
    pj_timestamp counted_since;
};

namespace {

// WSOLA may take out less than count or fail, so a caller that needs the room must look at the
// length again.
void shrink(pjmedia_delay_buf* buf, uint32_t count)
{
    const uint32_t before = buf->buf->len;
    if (pjmedia_wsola_discard(buf->wsola, buf->buf, count) == PJ_SUCCESS)
        PJ_LOG(4, buf->name, "Buffer size adjusted from %u to %u (eff_cnt=%u)", before, buf->buf->len, buf->wanted);
}

/// Goes down slowly and up fast.
void learn_wanted(pjmedia_delay_buf* buf)
{
    const uint32_t target = buf->longest_run * buf->samples_per_frame;
    // The new value weighs three to one, towards the old amount when falling and towards the
    // target when rising. With 1600 wanted and frames of 160, a longest run of 2 gives (4800 +
    // 320) / 4 = 1280, and one of 20 gives (1600 + 9600) / 4 = 2800.
    const uint32_t wanted = target < buf->wanted ? (3 * buf->wanted + target) / 4 : (buf->wanted + 3 * target) / 4;
    const uint32_t channels = buf->channel_count;
    // Rounds up to a whole sample for each channel: in stereo, 1281 becomes 1282.
    buf->wanted = (wanted + channels - 1) / channels * channels;
    buf->longest_run = 0;
    buf->until_learning_ms = LEARN_PERIOD_MS;
}

void follow(pjmedia_delay_buf* buf, operation now)
{
    // A run is judged only when the other side takes its turn; until then it just grows.
    if (now == buf->last) {
        buf->run++;
        return;
    }
    buf->longest_run = std::max(buf->longest_run, buf->run);
    // Halved because puts and gets each cover the same stretch of time: a put and a get of 20 ms
    // take off 10 each, 20 together.
    buf->until_learning_ms -= static_cast<int32_t>(buf->run * buf->frame_ms / 2);
    buf->last = now;
    buf->run = 1;
    if (buf->until_learning_ms <= 0)
        learn_wanted(buf);
    // Checked only at the first put after a get, and before the new frame is in. With frames of
    // 160 and 320 wanted, more than 480 held samples ask for a cut of 80, so a surplus goes in
    // small portions.
    if (now == operation::put && buf->buf->len > buf->samples_per_frame + buf->wanted)
        shrink(buf, buf->samples_per_frame / 2);
}

uint32_t excess_of(const pjmedia_delay_buf* buf)
{
    // With a capacity of 3200, 3120 held and frames of 160, needed is 3280 and 80 samples have to
    // go.
    const uint32_t needed = buf->buf->len + buf->samples_per_frame;
    return needed > buf->buf->capacity ? needed - buf->buf->capacity : 0;
}

void make_room(pjmedia_delay_buf* buf)
{
    if (buf->wsola && excess_of(buf) > 0)
        shrink(buf, excess_of(buf));
    // Measured again, since shrink may have freed all, some or none of the room.
    const uint32_t excess = excess_of(buf);
    if (excess == 0)
        return;
    // Moving the read pointer gives up the oldest samples. This counts as one overflow, however
    // many are lost.
    pjmedia_circ_buf_adv_read_ptr(buf->buf, excess);
    buf->overflows++;
    PJ_LOG(4, buf->name, "%sDropping %u eldest samples, buf_cnt=%u",
           buf->wsola ? "Shrinking failed or insufficient. " : "", excess, buf->buf->len);
}

/// For a buffer that holds less than a frame: makes the missing sound. False when there is none to be had.
bool stretch(pjmedia_delay_buf* buf, int16_t* frame)
{
    if (!buf->wsola)
        return false;
    pj_status_t status = pjmedia_wsola_generate(buf->wsola, frame);
    // The caller's frame serves as scratch space here. The made sound goes behind what the buffer
    // still holds, so that the older samples are read first.
    if (status == PJ_SUCCESS)
        status = pjmedia_circ_buf_write(buf->buf, frame, buf->samples_per_frame);
    if (status != PJ_SUCCESS)
        PJ_LOG(4, buf->name, "Error generating frame, status=%d", status);
    return status == PJ_SUCCESS;
}

}  // namespace

pj_status_t pjmedia_delay_buf_create(pj_pool_t* pool, const char* name, uint32_t clock_rate, uint32_t samples_per_frame,
                                     uint32_t channel_count, uint32_t max_delay_ms, uint32_t options,
                                     pjmedia_delay_buf** out)
{
    if (!pool || !out || clock_rate == 0 || samples_per_frame == 0 || channel_count == 0)
        return pj_invalid_arg();
    const auto frame_ms = static_cast<uint32_t>(uint64_t{samples_per_frame} * 1000 / clock_rate / channel_count);
    // A frame shorter than a millisecond comes out as 0, which the divisions by frame_ms below
    // could not bear.
    if (frame_ms == 0)
        return pj_invalid_arg();

    auto* buf = pj_pool_new<pjmedia_delay_buf>(pool);
    if (!buf)
        return PJ_ENOMEM;
    pj_strncpy_status(buf->name, sizeof buf->name, name ? name : "delaybuf");
    buf->samples_per_frame = samples_per_frame;
    buf->frame_ms = frame_ms;
    buf->channel_count = channel_count;
    // A delay shorter than one frame means the default, or a single frame if that is longer. With
    // frames of 640 samples and 20 ms, 0 becomes 400 ms: a capacity of 12800, of which 6400 are
    // wanted at first.
    if (max_delay_ms < frame_ms)
        max_delay_ms = std::max(frame_ms, DEFAULT_MAX_DELAY_MS);
    const auto capacity = static_cast<uint32_t>(uint64_t{samples_per_frame} * max_delay_ms / frame_ms);
    buf->wanted = capacity / 2;

    if (const pj_status_t status = pjmedia_circ_buf_create(pool, capacity, &buf->buf))
        return status;
    if (!(options & PJMEDIA_DELAY_BUF_SIMPLE_FIFO)) {
        if (const pj_status_t status = pjmedia_wsola_create(pool, clock_rate, samples_per_frame, &buf->wsola))
            return status;
    }
    PJ_LOG(4, buf->name, "%s", buf->wsola ? "Using delay buffer with WSOLA." : "Using simple FIFO delay buffer.");
    if (const pj_status_t status = pj_lock_create_recursive_mutex(pool, buf->name, &buf->lock))
        return status;
    buf->counted_since = pj_now();
    PJ_LOG(4, buf->name,
           "Delay buffer created, clock_rate %u, samples_per_frame %u, channel_count %u, max_delay %u, options %u, "
           "max_cnt %u, max_delay %u",
           clock_rate, samples_per_frame, channel_count, max_delay_ms, options, capacity, max_delay_ms);
    *out = buf;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_delay_buf_put(pjmedia_delay_buf* buf, int16_t* frame)
{
    if (!buf || !frame)
        return pj_invalid_arg();

    const pj_lock_guard lock(buf->lock);
    if (buf->wsola) {
        // Runs before the frame is stored, so its check of the length sees only what was left
        // over.
        follow(buf, operation::put);
        if (const pj_status_t status = pjmedia_wsola_save(buf->wsola, frame))
            return status;
    }
    make_room(buf);
    return pjmedia_circ_buf_write(buf->buf, frame, buf->samples_per_frame);
}

pj_status_t pjmedia_delay_buf_get(pjmedia_delay_buf* buf, int16_t* frame)
{
    if (!buf || !frame)
        return pj_invalid_arg();

    const pj_lock_guard lock(buf->lock);
    if (buf->wsola)
        follow(buf, operation::get);
    if (buf->buf->len < buf->samples_per_frame) {
        buf->underflows++;
        // After a successful stretch the buffer holds at least a frame, and the ordinary read
        // below serves the call.
        if (!stretch(buf, frame)) {
            // With 100 of 160 samples held, the last 60 become silence and the read fills the
            // first 100.
            const uint32_t held = buf->buf->len;
            std::fill(frame + held, frame + buf->samples_per_frame, int16_t{0});
            return pjmedia_circ_buf_read(buf->buf, frame, held);
        }
    }
    return pjmedia_circ_buf_read(buf->buf, frame, buf->samples_per_frame);
}

pj_status_t pjmedia_delay_buf_reset(pjmedia_delay_buf* buf)
{
    if (!buf)
        return pj_invalid_arg();

    const pj_lock_guard lock(buf->lock);
    // Starts a new learning period, but wanted keeps what was learnt so far.
    buf->until_learning_ms = LEARN_PERIOD_MS;
    buf->underflows = 0;
    pjmedia_circ_buf_reset(buf->buf);
    if (buf->wsola)
        pjmedia_wsola_reset(buf->wsola);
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
    // Whole events in a second, rounded down: 5 in 10 seconds give 0. Before the first millisecond
    // has passed the answer is 0 too, which avoids dividing by zero.
    const auto per_second = [&](uint64_t total) { return static_cast<uint32_t>(msec ? total * 1000 / msec : 0); };
    *underflows = per_second(buf->underflows);
    *overflows = per_second(buf->overflows);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_delay_buf_destroy(pjmedia_delay_buf* buf)
{
    // Only the lock needs destroying here, as the buffer's own memory came from the pool. Neither
    // side may still be using it.
    return buf ? pj_lock_destroy(buf->lock) : pj_invalid_arg();
}
