/// Makes sound longer or shorter without a change of pitch.

#include <pjmedia/wsola.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/circ_buf.h>

// Hands out sound a frame at a time, and can make up a missing frame by repeating recent sound, or
// cut a stretch out. pjmedia_wsola_save() and pjmedia_wsola_generate() share `buf` and hand out
// the frame behind the history: one appends a given frame first, the other has expand() lengthen
// the sound if it is too short. The history and one overlap stay in `buf` between calls, and
// expand() relies on that. Shortening works on the caller's sound and leaves `buf` alone.
struct pjmedia_wsola {
    uint32_t samples_per_frame = 0;
    uint32_t overlap = 0;             ///< samples over which one period fades into the other
    uint32_t history = 0;             ///< samples kept of what was handed out
    pjmedia_circ_buf* buf = nullptr;  ///< the history, then what is to be handed out
    float* window = nullptr;          ///< rises over the overlap
    int16_t* merged = nullptr;        ///< one overlap
    int16_t* scratch = nullptr;       ///< DISCARD_FRAMES
};

namespace {

// A last round of expand() starts below 2.5 frames and 2 overlaps and adds at most 1.5 frames. As
// an overlap is at most a frame, 6 frames hold the result.
constexpr uint32_t BUFFER_FRAMES = 6;
constexpr uint32_t DISCARD_FRAMES = 3;
constexpr uint32_t OVERLAP_MS = 5;

float* create_window(pj_pool_t* pool, uint32_t size)
{
    auto* window = static_cast<float*>(pj_pool_calloc(pool, size, sizeof(float)));
    // The first half of a Hann window twice as long. A weight and its mirror image add up to
    // slightly less than 1, so fade_over() cannot leave the range of int16_t.
    for (uint32_t i = 0; window && i < size; i++)
        window[i] = static_cast<float>(0.5 - 0.5 * std::cos(2 * std::numbers::pi * i / (2.0 * size - 1)));
    return window;
}

int64_t correlation(const int16_t* a, const int16_t* b, uint32_t count)
{
    int64_t sum = 0;
    for (uint32_t i = 0; i < count; i++)
        sum += a[i] * b[i];
    return sum;
}

enum class among_equals { first, last };

/// The place from `begin` to `end` (which counts too) where the sound resembles the pattern most.
int16_t* find_pitch(const pjmedia_wsola* wsola, const int16_t* pattern, int16_t* begin, int16_t* end,
                    among_equals preferred)
{
    int16_t* best = begin;
    int64_t best_correlation = 0;
    for (int16_t* candidate = begin; candidate <= end; candidate++) {
        const int64_t value = correlation(pattern, candidate, wsola->overlap);
        // Silence correlates with 0 everywhere. There expand() takes the first place and
        // pjmedia_wsola_shorten() the last, which is the longest stretch for both.
        if (value > best_correlation || (value == best_correlation && preferred == among_equals::last)) {
            best = candidate;
            best_correlation = value;
        }
    }
    return best;
}

/// `out` may be one of the two.
void fade_over(const pjmedia_wsola* wsola, const int16_t* from, const int16_t* to, int16_t* out)
{
    for (uint32_t i = 0; i < wsola->overlap; i++)
        out[i] = static_cast<int16_t>(from[i] * wsola->window[wsola->overlap - 1 - i] + to[i] * wsola->window[i]);
}

/// Lengthens the sound in the buffer by at least `count` samples.
pj_status_t expand(pjmedia_wsola* wsola, uint32_t count)
{
    pjmedia_circ_buf* buf = wsola->buf;
    if (const pj_status_t status = pjmedia_circ_buf_pack_buffer(buf))
        return status;
    const uint32_t min_distance = wsola->samples_per_frame / 2;
    const uint32_t max_distance = wsola->samples_per_frame * 3 / 2;
    for (uint32_t added = 0; added < count;) {
        int16_t* const pattern = buf->start + buf->len - wsola->overlap;
        // The search goes back as far as the history is long. With frames of 320 and an overlap of
        // 80, a buffer of 560 has its pattern at 480 and is searched from 0 to 320.
        const int16_t* const match =
            find_pitch(wsola, pattern, pattern - max_distance, pattern - min_distance, among_equals::first);
        const auto distance = static_cast<uint32_t>(pattern - match);
        if (buf->len + distance > buf->capacity)
            return PJ_ETOOBIG;
        fade_over(wsola, pattern, match, wsola->merged);
        // The copied stretch ends with the pattern's own samples, so this comes before the faded
        // ones overwrite them. The sound then ends as it did before, and the next frame fits on.
        std::copy_n(match + wsola->overlap, distance, pattern + wsola->overlap);
        std::copy_n(wsola->merged, wsola->overlap, pattern);
        buf->len += distance;
        added += distance;
    }
    return PJ_SUCCESS;
}

pj_status_t hand_out_frame(pjmedia_wsola* wsola, int16_t* frame)
{
    if (const pj_status_t status = pjmedia_circ_buf_copy(wsola->buf, wsola->history, frame, wsola->samples_per_frame))
        return status;
    return pjmedia_circ_buf_adv_read_ptr(wsola->buf, wsola->samples_per_frame);
}

}  // namespace

pj_status_t pjmedia_wsola_create(pj_pool_t* pool, uint32_t clock_rate, uint32_t samples_per_frame, pjmedia_wsola** out)
{
    if (!pool || !out || clock_rate > UINT16_MAX || samples_per_frame == 0 || samples_per_frame >= clock_rate)
        return pj_invalid_arg();

    auto* wsola = pj_pool_new<pjmedia_wsola>(pool);
    if (!wsola)
        return PJ_ENOMEM;
    wsola->samples_per_frame = samples_per_frame;
    wsola->overlap = std::clamp(clock_rate * OVERLAP_MS / 1000, 1U, samples_per_frame);
    wsola->history = samples_per_frame * 3 / 2;
    wsola->window = create_window(pool, wsola->overlap);
    wsola->merged = static_cast<int16_t*>(pj_pool_calloc(pool, wsola->overlap, sizeof(int16_t)));
    wsola->scratch = static_cast<int16_t*>(pj_pool_calloc(pool, DISCARD_FRAMES * samples_per_frame, sizeof(int16_t)));
    if (!wsola->window || !wsola->merged || !wsola->scratch)
        return PJ_ENOMEM;
    if (const pj_status_t status = pjmedia_circ_buf_create(pool, BUFFER_FRAMES * samples_per_frame, &wsola->buf))
        return status;
    pjmedia_wsola_reset(wsola);
    *out = wsola;
    return PJ_SUCCESS;
}

void pjmedia_wsola_reset(pjmedia_wsola* wsola)
{
    pjmedia_circ_buf_reset(wsola->buf);
    // The overlap held back delays the sound, but a later fade then changes only samples that were
    // not handed out yet.
    wsola->buf->len = wsola->history + wsola->overlap;
    std::fill_n(wsola->buf->start, wsola->buf->len, int16_t{0});
}

pj_status_t pjmedia_wsola_save(pjmedia_wsola* wsola, int16_t* frame)
{
    if (const pj_status_t status = pjmedia_circ_buf_write(wsola->buf, frame, wsola->samples_per_frame))
        return status;
    return hand_out_frame(wsola, frame);
}

pj_status_t pjmedia_wsola_generate(pjmedia_wsola* wsola, int16_t* frame)
{
    // With frames of 320 and an overlap of 80 this is 960. After a reset 560 are there, so 400 are
    // missing; silence gives 480 in one round.
    const uint32_t wanted = wsola->history + wsola->samples_per_frame + 2 * wsola->overlap;
    if (wsola->buf->len < wanted) {
        if (const pj_status_t status = expand(wsola, wanted - wsola->buf->len))
            return status;
    }
    return hand_out_frame(wsola, frame);
}

uint32_t pjmedia_wsola_shorten(const pjmedia_wsola* wsola, int16_t* sound, uint32_t size, uint32_t count)
{
    if (size <= wsola->overlap + count)
        return 0;
    int16_t* const begin = sound + count;
    // At least `count` samples go, and at most a frame more. Of 960 samples with a `count` of 160
    // and an overlap of 80, the match lies from 160 to 480.
    int16_t* const end = sound + std::min(count + wsola->samples_per_frame, size - wsola->overlap);
    int16_t* const match = find_pitch(wsola, sound, begin, end, among_equals::last);
    fade_over(wsola, sound, match, sound);
    std::copy(match + wsola->overlap, sound + size, sound + wsola->overlap);
    return static_cast<uint32_t>(match - sound);
}

pj_status_t pjmedia_wsola_discard(pjmedia_wsola* wsola, pjmedia_circ_buf* buf, uint32_t count)
{
    const uint32_t size = std::min(buf->len, DISCARD_FRAMES * wsola->samples_per_frame);
    pjmedia_circ_buf_copy(buf, 0, wsola->scratch, size);
    const uint32_t deleted = pjmedia_wsola_shorten(wsola, wsola->scratch, size, count);
    if (deleted == 0)
        return PJ_ETOOSMALL;

    // The shortened piece must end where the old one did, as the sound behind it stays in place.
    // If 200 of 960 samples go, the other 760 are written from the new read position on.
    pjmedia_circ_buf_adv_read_ptr(buf, deleted);
    pjmedia_circ_buf_region first, second;
    pjmedia_circ_buf_get_read_regions(buf, &first, &second);
    const uint32_t left = size - deleted;
    const uint32_t in_first = std::min(left, first.count);
    std::copy_n(wsola->scratch, in_first, first.samples);
    std::copy_n(wsola->scratch + in_first, left - in_first, second.samples);
    return PJ_SUCCESS;
}
