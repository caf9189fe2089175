/// Plays a queue of tones.

#include <pjmedia/tonegen.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include <pj/lock.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/port.h>

namespace {

constexpr size_t MAX_TONES = 32;
constexpr int DEFAULT_VOLUME = 12288;

/// A sine wave without a sine: each sample turns a pointer a little further.
struct oscillator {
    float step = 0;
    float sine = 0;
    float cosine = 0;

    oscillator() = default;
    oscillator(int frequency, uint32_t clock_rate, int amplitude)
        : step(static_cast<float>(2 * std::sin(frequency * std::numbers::pi / clock_rate))),
          cosine(static_cast<float>(-amplitude))
    {
    }
    int next()
    {
        sine -= step * cosine;
        cosine += step * sine;
        return static_cast<int>(std::clamp(sine, -32768.0F, 32767.0F));
    }
};

struct queued_tone {
    int frequency_1 = 0;
    int frequency_2 = 0;
    int volume = 0;
    uint32_t on = 0;   ///< samples of one channel
    uint32_t end = 0;  ///< the same, with the silence behind it
};

}  // namespace

struct pjmedia_tonegen : pjmedia_port {
    uint32_t options = 0;
    uint32_t clock_rate = 0;
    uint32_t channel_count = 0;
    uint32_t samples_per_frame = 0;
    pj_lock_t* lock = nullptr;  ///< guards everything below

    uint32_t play_options = 0;
    queued_tone queue[MAX_TONES];
    size_t count = 0;
    size_t current = 0;
    uint32_t position = 0;    ///< samples of one channel, in the current tone
    bool is_running = false;  ///< the oscillators have played since the queue was empty
    oscillator first;
    oscillator second;
};

namespace {

pjmedia_tonegen* tonegen_of(pjmedia_port* port)
{
    const bool is_tonegen = port && port->info.signature == PJMEDIA_SIG_TONE_GENERATOR;
    return is_tonegen ? static_cast<pjmedia_tonegen*>(port) : nullptr;
}

void empty_queue(pjmedia_tonegen* tonegen)
{
    tonegen->count = tonegen->current = 0;
    tonegen->position = 0;
    tonegen->is_running = false;
}

/// Goes past a tone that has ended. False when none is left to play.
bool find_current_tone(pjmedia_tonegen* tonegen)
{
    if (tonegen->count == 0)
        return false;
    if (tonegen->position < tonegen->queue[tonegen->current].end)
        return true;
    tonegen->position = 0;
    if (++tonegen->current < tonegen->count)
        return true;
    tonegen->current = 0;
    if ((tonegen->options | tonegen->play_options) & PJMEDIA_TONEGEN_LOOP)
        return true;
    empty_queue(tonegen);
    return false;
}

void start_tone(pjmedia_tonegen* tonegen, const queued_tone& tone)
{
    if (tonegen->count == 1 && tonegen->is_running)
        return;  // a single tone that is repeated goes on without a break in its wave
    tonegen->first = {tone.frequency_1, tonegen->clock_rate, tone.volume};
    tonegen->second = {tone.frequency_2, tonegen->clock_rate, tone.volume};
    tonegen->is_running = true;
}

int next_sample(pjmedia_tonegen* tonegen, const queued_tone& tone)
{
    const int first = tonegen->first.next();
    if (tone.frequency_2 == 0)
        return first;
    const int second = tonegen->second.next();
    return tonegen->play_options & PJMEDIA_TONEGEN_MULTIPLY ? first * second >> 15 : (first + second) >> 1;
}

/// Without it the loudspeaker clicks.
void fade(std::span<int16_t> samples, bool is_out)
{
    const auto count = static_cast<int>(samples.size());
    for (int i = 0; i < count; i++)
        samples[i] = static_cast<int16_t>(samples[i] * (is_out ? count - 1 - i : i) / count);
}

/// `samples` holds a part of the tone's sound.
void play_tone(pjmedia_tonegen* tonegen, const queued_tone& tone, std::span<int16_t> samples)
{
    const uint32_t channels = tonegen->channel_count;
    const auto count = static_cast<uint32_t>(samples.size()) / channels;
    for (uint32_t i = 0; i < count; i++)
        std::fill_n(&samples[i * channels], channels, static_cast<int16_t>(next_sample(tonegen, tone)));

    if (tone.end == tone.on)
        return;  // the next tone follows at once
    if (tonegen->position == 0)
        fade(samples.first(std::min(tonegen->clock_rate / 1000, count) * channels), false);
    else if (tonegen->position + count == tone.on)
        fade(samples.last(std::min(tonegen->clock_rate / 500, count) * channels), true);
}

void fill(pjmedia_tonegen* tonegen, std::span<int16_t> samples)
{
    const uint32_t channels = tonegen->channel_count;
    while (!samples.empty() && find_current_tone(tonegen)) {
        const queued_tone& tone = tonegen->queue[tonegen->current];
        if (tonegen->position == 0)
            start_tone(tonegen, tone);
        const bool sounds = tonegen->position < tone.on;
        const uint32_t left = (sounds ? tone.on : tone.end) - tonegen->position;
        const std::span<int16_t> part = samples.first(std::min(size_t{left} * channels, samples.size()));
        if (sounds)
            play_tone(tonegen, tone, part);
        else
            std::ranges::fill(part, int16_t{0});
        tonegen->position += static_cast<uint32_t>(part.size()) / channels;
        samples = samples.subspan(part.size());
    }
    std::ranges::fill(samples, int16_t{0});
}

pj_status_t tonegen_get_frame(pjmedia_port* port, pjmedia_frame* frame)
{
    pjmedia_tonegen* tonegen = tonegen_of(port);
    if (!tonegen || !frame)
        return pj_invalid_arg();

    const pj_lock_guard lock(tonegen->lock);
    if (!find_current_tone(tonegen)) {
        frame->type = PJMEDIA_FRAME_NONE;
        return PJ_SUCCESS;
    }
    const size_t room = frame->capacity / sizeof(int16_t) / tonegen->channel_count * tonegen->channel_count;
    const std::span samples(static_cast<int16_t*>(frame->buf), std::min<size_t>(tonegen->samples_per_frame, room));
    fill(tonegen, samples);
    find_current_tone(tonegen);  // what ended with the frame is no longer in the way of new tones
    frame->type = PJMEDIA_FRAME_AUDIO;
    frame->size = samples.size_bytes();
    return PJ_SUCCESS;
}

pj_status_t tonegen_destroy(pjmedia_port* port)
{
    pjmedia_tonegen* tonegen = tonegen_of(port);
    if (!tonegen)
        return pj_invalid_arg();
    pj_lock_acquire(tonegen->lock);  // a frame may be under way
    pj_lock_release(tonegen->lock);
    return pj_lock_destroy(tonegen->lock);
}

}  // namespace

pj_status_t pjmedia_tonegen_create(pj_pool_t* pool, const pjmedia_tonegen_setting& setting, pjmedia_port** out)
{
    const uint32_t channels = setting.channel_count;
    if (!pool || !out || setting.clock_rate == 0 || (channels != 1 && channels != 2) ||
        setting.samples_per_frame < channels || setting.samples_per_frame % channels != 0 ||
        setting.bits_per_sample != 16)
        return pj_invalid_arg();

    auto* tonegen = pj_pool_new<pjmedia_tonegen>(pool);
    if (!tonegen)
        return PJ_ENOMEM;
    const pj_str_t name = pj_strdup3(pool, setting.name ? setting.name : "tonegen");
    if (const pj_status_t status =
            pjmedia_port_info_init(&tonegen->info, &name, PJMEDIA_SIG_TONE_GENERATOR, setting.clock_rate, channels,
                                   setting.bits_per_sample, setting.samples_per_frame))
        return status;
    tonegen->get_frame = tonegen_get_frame;
    tonegen->on_destroy = tonegen_destroy;
    tonegen->options = setting.options;
    tonegen->clock_rate = setting.clock_rate;
    tonegen->channel_count = channels;
    tonegen->samples_per_frame = setting.samples_per_frame;
    const auto create_lock =
        setting.options & PJMEDIA_TONEGEN_NO_LOCK ? pj_lock_create_null_mutex : pj_lock_create_simple_mutex;
    if (const pj_status_t status = create_lock(pool, "tonegen", &tonegen->lock))
        return status;
    *out = tonegen;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_tonegen_play(pjmedia_port* port, const pjmedia_tone_desc* tones, size_t count, uint32_t options)
{
    pjmedia_tonegen* tonegen = tonegen_of(port);
    if (!tonegen || !tones || count == 0)
        return pj_invalid_arg();

    const pj_lock_guard lock(tonegen->lock);
    if (count > MAX_TONES - tonegen->count)
        return PJ_ETOOMANY;
    tonegen->play_options = options;
    for (const pjmedia_tone_desc& tone : std::span(tones, count)) {
        const auto samples = [&](int msec) {
            return static_cast<uint32_t>(uint64_t{tonegen->clock_rate} * static_cast<uint32_t>(std::max(msec, 0)) /
                                         1000);
        };
        const uint32_t on = samples(tone.on_ms);
        const uint32_t end = on + samples(tone.off_ms);
        if (end == 0)
            continue;  // a queue of nothing but these would never fill a frame
        const int volume = tone.volume != 0 ? std::min(std::abs(int{tone.volume}), 32767) : DEFAULT_VOLUME;
        tonegen->queue[tonegen->count++] = {tone.frequency_1, tone.frequency_2, volume, on, end};
    }
    return PJ_SUCCESS;
}

pj_status_t pjmedia_tonegen_rewind(pjmedia_port* port)
{
    pjmedia_tonegen* tonegen = tonegen_of(port);
    if (!tonegen)
        return pj_invalid_arg();
    const pj_lock_guard lock(tonegen->lock);
    empty_queue(tonegen);
    return PJ_SUCCESS;
}

// ---- ringback ----

#define TONEGEN_RINGBACK(calling_code, frequency_1, frequency_2, is_modulated, ...)           \
    {calling_code,  frequency_1, frequency_2, std::initializer_list<int>{__VA_ARGS__}.size(), \
     {__VA_ARGS__}, is_modulated},
static constexpr tonegen_ringback_entry RINGBACK_TONES[] = {
#include "ringback_tones.def"
};
#undef TONEGEN_RINGBACK

const tonegen_ringback_entry& tonegen_ringback_lookup(std::string_view number)
{
    const auto* found = std::ranges::find_if(
        RINGBACK_TONES, [&](const tonegen_ringback_entry& entry) { return number.starts_with(entry.calling_code); });
    return found != std::end(RINGBACK_TONES) ? *found : RINGBACK_TONES[0];
}
