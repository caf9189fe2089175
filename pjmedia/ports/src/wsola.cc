/// Makes sound shorter without a change of pitch.

#include <pjmedia/wsola.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include <pj/pool.h>
#include <pj/status.h>

struct pjmedia_wsola {
    uint32_t longest_period = 0;  ///< samples
    uint32_t overlap = 0;         ///< samples over which one period fades into the other
    float* window = nullptr;      ///< rises over the overlap
};

namespace {

constexpr uint32_t OVERLAP_MS = 5;

float* create_window(pj_pool_t* pool, uint32_t size)
{
    auto* window = static_cast<float*>(pj_pool_calloc(pool, size, sizeof(float)));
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

/// The last place from `begin` to `end` (which counts too) where the sound resembles the pattern most.
int16_t* find_pitch(const pjmedia_wsola* wsola, const int16_t* pattern, int16_t* begin, int16_t* end)
{
    int16_t* best = begin;
    int64_t best_correlation = 0;
    for (int16_t* candidate = begin; candidate <= end; candidate++) {
        const int64_t value = correlation(pattern, candidate, wsola->overlap);
        if (value >= best_correlation) {
            best = candidate;
            best_correlation = value;
        }
    }
    return best;
}

}  // namespace

pj_status_t pjmedia_wsola_create(pj_pool_t* pool, uint32_t clock_rate, uint32_t longest_period, pjmedia_wsola** out)
{
    if (!pool || !out || clock_rate > UINT16_MAX || longest_period == 0 || longest_period >= clock_rate)
        return pj_invalid_arg();

    auto* wsola = pj_pool_new<pjmedia_wsola>(pool);
    if (!wsola)
        return PJ_ENOMEM;
    wsola->longest_period = longest_period;
    wsola->overlap = std::clamp(clock_rate * OVERLAP_MS / 1000, 1U, longest_period);
    wsola->window = create_window(pool, wsola->overlap);
    if (!wsola->window)
        return PJ_ENOMEM;
    *out = wsola;
    return PJ_SUCCESS;
}

uint32_t pjmedia_wsola_shorten(const pjmedia_wsola* wsola, int16_t* sound, uint32_t size, uint32_t count)
{
    const uint32_t overlap = wsola->overlap;
    if (size <= overlap + count)
        return 0;
    int16_t* const begin = sound + count;
    int16_t* const end = sound + std::min(count + wsola->longest_period, size - overlap);
    const int16_t* const match = find_pitch(wsola, sound, begin, end);
    for (uint32_t i = 0; i < overlap; i++)
        sound[i] = static_cast<int16_t>(sound[i] * wsola->window[overlap - 1 - i] + match[i] * wsola->window[i]);
    std::copy(match + overlap, static_cast<const int16_t*>(sound + size), sound + overlap);
    return static_cast<uint32_t>(match - sound);
}
