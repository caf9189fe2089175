/// Finds the echo of what the speaker plays in what the microphone hears.

#include "echo_finder.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <utility>

// Both sounds are compared by the phases of their frequencies alone. An echo turns each of them in step with its delay,
// however loud it is there, and a transform back makes a peak of that. What comes from elsewhere turns them at random.

namespace {

using complex = std::complex<float>;

constexpr size_t RATE = 4000;
constexpr size_t BLOCK = RATE / 100;
constexpr size_t WINDOW = 4096;  ///< samples of played sound; of captured sound it takes the newer half
constexpr size_t LONGEST_DELAY = WINDOW / 2;
constexpr int PERIOD = 25;                        ///< blocks from one look to the next
constexpr float SILENCE = 0.001F;                 ///< rms; full scale is 1
constexpr float VOICE = 0.01F;                    ///< the same; what lies between is the noise of a room
constexpr size_t LOWEST = WINDOW * 100 / RATE;    ///< below, rooms hum
constexpr size_t HIGHEST = WINDOW * 1850 / RATE;  ///< above, the low rate distorts
constexpr float FAINT = 0.1F;                     ///< of the usual power; fainter frequencies hardly count

// How much of the likeness is that of the last look. The short memory notices soon when the delay has changed; the long
// one finds the echo below the voice of who speaks here.
constexpr float SHORT_MEMORY = 0.3F;
constexpr float LONG_MEMORY = 0.07F;
// Times the rms of all delays. Two voices that have nothing to do with each other reach 7 now and then.
constexpr float LOWEST_PEAK = 8;

constexpr int SAME_MS = 30;     ///< devices come and go by that much
constexpr int TIMES_SURE = 4;   ///< looks that found it
constexpr int VAIN_LOOKS = 10;  ///< until there is none

std::vector<complex> make_roots()
{
    std::vector<complex> roots;
    for (size_t i = 0; i < WINDOW / 2; i++)
        roots.push_back(std::polar(1.0F, -2 * std::numbers::pi_v<float> * static_cast<float>(i) / WINDOW));
    return roots;
}

/// Each sample becomes the average of those that it stands for.
void append(std::span<const float> block, std::vector<float>* samples)
{
    std::shift_left(samples->begin(), samples->end(), BLOCK);
    const auto added = samples->end() - BLOCK;
    for (size_t i = 0; i < BLOCK; i++) {
        const size_t first = i * block.size() / BLOCK;
        const size_t end = (i + 1) * block.size() / BLOCK;
        float sum = 0;
        for (size_t k = first; k < end; k++)
            sum += block[k];
        added[i] = sum / static_cast<float>(end - first);
    }
}

/// The discrete Fourier transform, in place.
void transform(std::vector<complex>& values, const std::vector<complex>& roots)
{
    const size_t count = values.size();
    for (size_t i = 1, reversed = 0; i < count; i++) {
        size_t bit = count / 2;
        for (; reversed & bit; bit /= 2)
            reversed ^= bit;
        reversed ^= bit;
        if (i < reversed)
            std::swap(values[i], values[reversed]);
    }
    for (size_t half = 1; half < count; half *= 2) {
        const size_t step = count / 2 / half;
        for (size_t first = 0; first < count; first += 2 * half) {
            for (size_t k = 0; k < half; k++) {
                complex& low = values[first + k];
                complex& high = values[first + k + half];
                const complex root = roots[k * step];
                const complex turned(high.real() * root.real() - high.imag() * root.imag(),
                                     high.real() * root.imag() + high.imag() * root.real());
                high = low - turned;
                low += turned;
            }
        }
    }
}

struct peak {
    int delay_ms = 0;
    float height = 0;  ///< times the rms of all
};

/// `part` gives the value at a delay.
template <class Part>
peak find_peak(const std::vector<complex>& values, Part part)
{
    float energy = 0;
    size_t highest = 0;
    for (size_t i = 0; i < LONGEST_DELAY; i++) {
        energy += part(values[i]) * part(values[i]);
        if (part(values[i]) > part(values[highest]))
            highest = i;
    }
    return {static_cast<int>(highest * 1000 / RATE),
            energy > 0 ? part(values[highest]) / std::sqrt(energy / LONGEST_DELAY) : 0};
}

bool is_same(std::optional<int> delay_ms, std::optional<int> other)
{
    return delay_ms && other && std::abs(*delay_ms - *other) < SAME_MS;
}

}  // namespace

echo_finder::echo_finder()
    : played_(WINDOW),
      captured_(WINDOW / 2),
      values_(WINDOW),
      lately_(WINDOW / 2),
      for_long_(WINDOW / 2),
      roots_(make_roots())
{
}

bool echo_finder::add(std::span<const float> played, std::span<const float> captured)
{
    append(played, &played_);
    append(captured, &captured_);
    if (++new_blocks_ < PERIOD)
        return false;
    new_blocks_ = 0;
    if (!take_sounds())
        return false;
    compare();
    judge(find_delay());
    return true;
}

/// Both sounds, as two parts of the same values: one transform serves them. False when one of them is silent.
bool echo_finder::take_sounds()
{
    float energy = 0;
    for (size_t i = 0; i < WINDOW; i++) {
        energy += played_[i] * played_[i];
        values_[i] = played_[i];
    }
    for (size_t i = 0; i < captured_.size(); i++) {
        const float share = static_cast<float>(i) / static_cast<float>(captured_.size());
        values_[WINDOW / 2 + i].imag(captured_[i] * (1 - std::cos(2 * std::numbers::pi_v<float> * share)));
    }
    is_voice_played_ = energy > WINDOW * VOICE * VOICE;
    return energy > WINDOW * SILENCE * SILENCE &&
           std::ranges::any_of(captured_, [](float sample) { return sample != 0; });  // else the microphone is muted
}

void echo_finder::compare()
{
    transform(values_, roots_);
    const auto played = [this](size_t i) { return values_[i] + std::conj(values_[WINDOW - i]); };
    const auto captured = [this](size_t i) { return (values_[i] - std::conj(values_[WINDOW - i])) * complex(0, -1); };
    float power = 0;
    for (size_t i = LOWEST; i < HIGHEST; i++)
        power += std::norm(played(i));
    power /= HIGHEST - LOWEST;
    for (size_t i = LOWEST; i < HIGHEST; i++) {
        const complex common = captured(i) * std::conj(played(i));
        const float size = std::abs(common);
        const float weight = std::norm(played(i)) / (std::norm(played(i)) + FAINT * power);
        const complex likeness = size > 0 ? weight / size * common : 0;
        lately_[i] += SHORT_MEMORY * (likeness - lately_[i]);
        for_long_[i] += LONG_MEMORY * (likeness - for_long_[i]);
    }
}

/// Again one transform serves both.
std::optional<int> echo_finder::find_delay()
{
    std::ranges::fill(values_, complex());
    for (size_t i = LOWEST; i < HIGHEST; i++) {
        values_[i] = std::conj(lately_[i]) + complex(0, 1) * std::conj(for_long_[i]);
        values_[WINDOW - i] = lately_[i] + complex(0, 1) * for_long_[i];
    }
    transform(values_, roots_);
    const peak last = find_peak(values_, [](const complex& value) { return value.real(); });
    const peak long_known = find_peak(values_, [](const complex& value) { return value.imag(); });
    if (last.height > LOWEST_PEAK) {
        if (is_same(last.delay_ms, seen_) && !is_same(last.delay_ms, long_known.delay_ms))
            for_long_ = lately_;  // it has changed
        return last.delay_ms;
    }
    return long_known.height > LOWEST_PEAK ? std::optional(long_known.delay_ms) : std::nullopt;
}

void echo_finder::judge(std::optional<int> delay_ms)
{
    if (delay_ms)
        looks_without_trace_ = 0;
    else if (is_voice_played_)
        looks_without_trace_++;
    if (delay_ms) {
        times_seen_ = is_same(delay_ms, seen_) ? times_seen_ + 1 : 1;
        seen_ = delay_ms;
    }
    if (delay_ms && times_seen_ >= TIMES_SURE) {
        delay_ms_ = delay_ms;
        looks_in_vain_ = 0;
    } else if (++looks_in_vain_ >= VAIN_LOOKS) {
        delay_ms_.reset();
    }
}
