/// The echo canceller that uses webrtc-audio-processing.

#include "echo_backend.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include <webrtc/modules/audio_processing/include/audio_processing.h>

#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>

#include "echo_finder.h"

// The installed library knows one canceller, the classic one. Both back ends run on it. It takes blocks of 10 ms: of
// 16-bit samples at four rates only, of floats at any. Calls may run at 24 kHz.
//
// Its filter spans 128 ms, and learns a room anew whenever what it gets as played shifts against what is captured. So
// it gets both in step here, and played sound only when its echo is due.

static constexpr int64_t KEPT_BLOCKS = 128;  ///< more than the finder's longest delay

/// May be used by a playback and a capture thread at a time.
struct echo_backend {
    std::unique_ptr<webrtc::AudioProcessing> processing;
    size_t samples_per_frame = 0;
    webrtc::StreamConfig format;  ///< of one block
    webrtc::EchoCancellation::SuppressionLevel suppression = webrtc::EchoCancellation::kHighSuppression;  ///< at most

    std::mutex mutex;
    std::vector<std::vector<float>> played PJ_GUARDED_BY(mutex);  ///< the last blocks, from -1 to 1, in turn
    int64_t played_count PJ_GUARDED_BY(mutex) = 0;

    // ---- for the capture thread ----

    int64_t next_played = INT64_MIN / 2;  ///< the number of the block that goes with the next captured one
    /// Blocks that are played by then and go with later ones: devices come in bursts, so it is an average, once over a
    /// fifth of a second and once over five.
    float lead = 0;
    float usual_lead = 0;
    int64_t least_lead = KEPT_BLOCKS;  ///< in the last seconds, and in those before
    int64_t earlier_least_lead = KEPT_BLOCKS;
    int paired_blocks = 0;
    float missing = 0;  ///< the share of blocks that were captured before theirs was played
    echo_finder finder;
    int blocks_held_back = 0;   ///< for the filter
    std::vector<float> latest;  ///< played
    std::vector<float> reference;
    std::vector<float> captured;
    bool does_filter_suffice = false;  ///< since the reference was last shifted
    int looks_at_both = 0;             ///< in a row, at which hardly any of the captured sound was echo
};

namespace {

using webrtc::AudioProcessing;
using webrtc::EchoCancellation;

constexpr char SENDER[] = "echo_webrtc";
constexpr uint32_t MIN_CLOCK_RATE = 8000;
constexpr uint32_t MAX_CLOCK_RATE = 48000;
constexpr int BLOCK_MS = 10;
// With this one reported, the filter learns rooms well whose echo comes after 10 to 120 ms.
constexpr int REPORTED_DELAY_MS = 40;
constexpr int SHORTEST_DELAY_MS = 15;
constexpr int USUAL_DELAY_MS = 50;
constexpr int LONGEST_DELAY_MS = 110;
/// What the filter takes away when it knows the room.
constexpr int GOOD_FILTER_DB = 12;
/// What is taken away in all, at least, when nobody speaks here.
constexpr int ECHO_ALONE_DB = 15;
/// After four seconds without an echo there is a headset.
constexpr int HEADSET_LOOKS = 16;
constexpr float SAMPLE_SCALE = 32768;

void read_block(const int16_t* samples, std::vector<float>* block)
{
    std::transform(samples, samples + block->size(), block->begin(),
                   [](int16_t sample) { return sample / SAMPLE_SCALE; });
}

void write_block(const std::vector<float>& block, int16_t* samples)
{
    std::ranges::transform(block, samples, [](float sample) {
        return static_cast<int16_t>(std::lround(std::clamp(sample * SAMPLE_SCALE, -SAMPLE_SCALE, SAMPLE_SCALE - 1)));
    });
}

void enable_noise_suppression(AudioProcessing* processing, webrtc::NoiseSuppression::Level level)
{
    webrtc::NoiseSuppression* suppression = processing->noise_suppression();
    if (suppression->set_level(level) || suppression->Enable(true))
        PJ_LOG(3, SENDER, "Unable to create WebRTC noise suppressor");
}

void enable_gain_control(AudioProcessing* processing, const pjmedia_echo_settings& settings)
{
    webrtc::GainControl* gain = processing->gain_control();
    if (gain->set_mode(webrtc::GainControl::kAdaptiveDigital) || gain->set_target_level_dbfs(settings.gain_target) ||
        gain->set_compression_gain_db(settings.highest_gain) || gain->enable_limiter(settings.limits_gain) ||
        gain->Enable(true))
        PJ_LOG(3, SENDER, "Unable to create WebRTC gain control");
}

pj_status_t create_backend(uint32_t clock_rate, uint32_t samples_per_frame, const pjmedia_echo_settings& settings,
                           EchoCancellation::SuppressionLevel suppression, webrtc::NoiseSuppression::Level noise_level,
                           echo_backend** out) PJ_UNCHECKED
{
    if (clock_rate < MIN_CLOCK_RATE || clock_rate > MAX_CLOCK_RATE)
        return PJ_ENOTSUP;

    webrtc::Config config;
    config.Set(new webrtc::ExtendedFilter(true));
    auto backend = std::make_unique<echo_backend>();
    backend->processing.reset(AudioProcessing::Create(config));
    if (!backend->processing)
        return PJ_ENOMEM;
    backend->samples_per_frame = samples_per_frame;
    const int rate = static_cast<int>(clock_rate);
    backend->format = {rate, 1};
    backend->suppression = suppression;
    backend->played.assign(KEPT_BLOCKS, std::vector<float>(backend->format.num_frames()));
    backend->latest.resize(backend->format.num_frames());
    backend->reference.resize(backend->format.num_frames());
    backend->captured.resize(backend->format.num_frames());

    EchoCancellation* canceller = backend->processing->echo_cancellation();
    if (canceller->set_suppression_level(EchoCancellation::kLowSuppression) || canceller->enable_metrics(true) ||
        canceller->enable_delay_logging(true) || canceller->Enable(true) ||
        backend->processing->Initialize(rate, rate, rate, AudioProcessing::kMono, AudioProcessing::kMono,
                                        AudioProcessing::kMono))
        return PJ_ENOTSUP;
    if (settings.noise_suppression)
        enable_noise_suppression(backend->processing.get(), noise_level);
    if (settings.gain_control)
        enable_gain_control(backend->processing.get(), settings);
    *out = backend.release();
    return PJ_SUCCESS;
}

void destroy(echo_backend* backend)
{
    delete backend;
}

pj_status_t process_played(echo_backend* backend, const int16_t* samples)
{
    const std::lock_guard lock(backend->mutex);
    read_block(samples, &backend->played[backend->played_count++ % KEPT_BLOCKS]);
    return PJ_SUCCESS;
}

/// The next captured block goes with a later one of the played blocks, or with an earlier one.
void shift_pairs(echo_backend* backend, int64_t blocks)
{
    backend->next_played += blocks;
    backend->lead -= static_cast<float>(blocks);
    backend->usual_lead -= static_cast<float>(blocks);
    backend->least_lead -= blocks;
    backend->does_filter_suffice = false;
}

/// A speaker whose clock is faster than the microphone's gets ever more in advance, and at last the echo would come
/// before what was played.
void follow_clocks(echo_backend* backend) PJ_UNDER(backend->mutex)
{
    constexpr int PERIOD = 200;  // blocks; longer than any burst
    backend->least_lead = std::min(backend->least_lead, backend->played_count - backend->next_played);
    if (++backend->paired_blocks % PERIOD != 0)
        return;
    const int64_t needless = std::min(backend->least_lead, backend->earlier_least_lead) - 1;
    if (needless > 1)
        shift_pairs(backend, needless);
    backend->earlier_least_lead = std::exchange(backend->least_lead, KEPT_BLOCKS);
}

/// Finds the played blocks that go with the next captured one.
void pair_blocks(echo_backend* backend)
{
    constexpr float SOON = 0.05F, SLOWLY = 0.002F;
    constexpr float SHIFT = 1.5F;
    constexpr float FEW = 0.02F;
    constexpr int64_t LONGEST_BURST = 8;
    const std::lock_guard lock(backend->mutex);
    const int64_t count = backend->played_count;
    int64_t& next = backend->next_played;
    if (next > count + LONGEST_BURST || next < count - KEPT_BLOCKS / 2) {
        next = count - 1;  // one of them stood still for a while
        backend->lead = backend->usual_lead = 1;
    }
    backend->missing += FEW * (static_cast<float>(next >= count) - backend->missing);
    if (backend->missing > 2 * FEW) {  // again and again, it wasn't played yet
        shift_pairs(backend, -1);
        backend->missing = 0;
    }
    backend->lead += SOON * (static_cast<float>(count - next) - backend->lead);
    backend->usual_lead += SLOWLY * (backend->lead - backend->usual_lead);
    const float shift = backend->lead - backend->usual_lead;
    if (shift > SHIFT)  // the microphone has lost something
        shift_pairs(backend, std::lround(shift));
    if (std::abs(shift) > SHIFT)  // else the speaker got less in advance, and still plays in step
        backend->usual_lead = backend->lead;
    follow_clocks(backend);

    const auto copy_played = [&](int64_t number, std::vector<float>* block) PJ_UNDER(backend->mutex) {
        if (number < count)
            *block = backend->played[(number + KEPT_BLOCKS) % KEPT_BLOCKS];
        else
            std::ranges::fill(*block, 0.0F);
    };
    copy_played(next, &backend->latest);
    copy_played(next - backend->blocks_held_back, &backend->reference);
    next++;
}

void hold_back_until_echo(echo_backend* backend, int delay_ms)
{
    const int left_ms = delay_ms - BLOCK_MS * backend->blocks_held_back;
    const int blocks = std::max(0, delay_ms - USUAL_DELAY_MS) / BLOCK_MS;
    if ((left_ms >= SHORTEST_DELAY_MS && left_ms <= LONGEST_DELAY_MS) || blocks == backend->blocks_held_back)
        return;
    PJ_LOG(4, SENDER, "The echo comes after %d ms", delay_ms);
    backend->blocks_held_back = blocks;
    backend->does_filter_suffice = false;
}

/// There are none yet when the suppression was changed a moment ago.
void read_metrics(echo_backend* backend)
{
    constexpr int UNKNOWN = -100;
    EchoCancellation::Metrics metrics;
    if (backend->processing->echo_cancellation()->GetMetrics(&metrics))
        return;
    if (metrics.a_nlp.instant >= GOOD_FILTER_DB)
        backend->does_filter_suffice = true;
    const int taken_db = metrics.echo_return_loss_enhancement.instant;
    if (taken_db > UNKNOWN)
        backend->looks_at_both = taken_db < ECHO_ALONE_DB ? backend->looks_at_both + 1 : 0;
}

/// What goes beyond the filter takes the near speaker's words along when both speak. So there is no more of it than the
/// room needs: hardly any with a headset and while both speak, and less once the filter does most of the work.
void choose_suppression(echo_backend* backend)
{
    constexpr int SURE = 4;  // looks
    read_metrics(backend);
    EchoCancellation::SuppressionLevel level = backend->suppression;
    if (!backend->finder.delay_ms() || backend->looks_at_both >= SURE)
        level = EchoCancellation::kLowSuppression;
    else if (backend->does_filter_suffice)
        level = std::min(level, EchoCancellation::kModerateSuppression);
    EchoCancellation* canceller = backend->processing->echo_cancellation();
    if (level != canceller->suppression_level())  // it forgets its metrics
        canceller->set_suppression_level(level);
}

pj_status_t process_captured(echo_backend* backend, int16_t* samples, bool* flag)
{
    read_block(samples, &backend->captured);
    pair_blocks(backend);
    if (backend->finder.add(backend->latest, backend->captured)) {
        if (const std::optional<int> delay_ms = backend->finder.delay_ms())
            hold_back_until_echo(backend, *delay_ms);
        choose_suppression(backend);
    }
    if (backend->finder.looks_without_trace() > HEADSET_LOOKS)  // even the filter alone would take words along
        std::ranges::fill(backend->reference, 0.0F);
    float* const reference = backend->reference.data();
    float* const block = backend->captured.data();
    if (backend->processing->ProcessReverseStream(&reference, backend->format, backend->format, &reference))
        return PJ_EUNKNOWN;
    backend->processing->set_stream_delay_ms(REPORTED_DELAY_MS);
    if (backend->processing->ProcessStream(&block, backend->format, backend->format, &block))
        return PJ_EUNKNOWN;
    write_block(backend->captured, samples);
    *flag = *flag || backend->processing->echo_cancellation()->stream_has_echo();
    return PJ_SUCCESS;
}

/// Calls `process` with the offset of each whole block of a frame. What is left at the frame's end stays as it is.
template <class Process>
pj_status_t for_each_block(const echo_backend* backend, const Process& process)
{
    const size_t block_size = backend->format.num_frames();
    for (size_t offset = 0; offset + block_size <= backend->samples_per_frame; offset += block_size) {
        if (const pj_status_t status = process(offset))
            return status;
    }
    return PJ_SUCCESS;
}

pj_status_t take_playback(echo_backend* backend, const int16_t* played)
{
    return for_each_block(backend, [&](size_t offset) { return process_played(backend, played + offset); });
}

pj_status_t take_capture(echo_backend* backend, int16_t* captured, bool* flag)
{
    return for_each_block(backend, [&](size_t offset) { return process_captured(backend, captured + offset, flag); });
}

void notify(echo_backend*) {}

// ---- the classic one ----

pj_status_t classic_create(uint32_t clock_rate, uint32_t channel_count, uint32_t samples_per_frame,
                           const pjmedia_echo_settings& settings, echo_backend** out)
{
    const bool is_selected = settings.algorithm == PJMEDIA_ECHO_CLASSIC;
    if (!is_selected)
        PJ_LOG(3, SENDER, "WebRTC V2 AEC is not selected but enabled by default");
    if (channel_count > 1) {
        PJ_LOG(3, SENDER, "WebRTC V2 AEC doesn't support stereo");
        return PJ_ENOTSUP;
    }
    constexpr EchoCancellation::SuppressionLevel LEVELS[] = {
        EchoCancellation::kLowSuppression, EchoCancellation::kModerateSuppression, EchoCancellation::kHighSuppression};
    const size_t strongest = std::size(LEVELS) - 1;
    const auto suppression = LEVELS[is_selected ? std::min<size_t>(settings.nlp_mode, strongest) : strongest];
    return create_backend(clock_rate, samples_per_frame, settings, suppression, webrtc::NoiseSuppression::kLow, out);
}

void classic_reset(echo_backend* backend)
{
    if (backend->processing->Initialize() == AudioProcessing::kNoError)
        PJ_LOG(4, SENDER, "WebRTC AEC reset succeeded");
}

void log_delay(int median, int deviation, float poor)
{
    PJ_LOG(4, SENDER, "WebRTC delay metric: median=%d, std=%d, frac of poor delay=%.02f", median, deviation, poor);
}

pj_status_t classic_get_stat(echo_backend* backend, pjmedia_echo_stat*)
{
    int median = 0, deviation = 0;
    float poor = 0;
    if (backend->processing->echo_cancellation()->GetDelayMetrics(&median, &deviation, &poor))
        return PJ_EUNKNOWN;
    log_delay(median, deviation, poor);
    return PJ_SUCCESS;
}

// ---- the newer one ----

pj_status_t aec3_create(uint32_t clock_rate, uint32_t channel_count, uint32_t samples_per_frame,
                        const pjmedia_echo_settings& settings, echo_backend** out)
{
    if (settings.algorithm != PJMEDIA_ECHO_AEC3)
        return pj_invalid_arg(PJ_EINVALIDOP);
    if (channel_count > 1) {
        PJ_LOG(3, SENDER, "WebRTC AEC doesn't support stereo");
        return PJ_ENOTSUP;
    }
    PJ_LOG(3, SENDER, "The library has no AEC3: the classic canceller stands in");
    return create_backend(clock_rate, samples_per_frame, settings, EchoCancellation::kModerateSuppression,
                          webrtc::NoiseSuppression::kModerate, out);
}

void aec3_reset(echo_backend*)
{
    PJ_LOG(4, SENDER, "WebRTC AEC reset succeeded");
}

pj_status_t aec3_get_stat(echo_backend*, pjmedia_echo_stat*)
{
    log_delay(0, 0, 0);
    return PJ_SUCCESS;
}

}  // namespace

const pjmedia_echo_op CLASSIC_ECHO_BACKEND = {
    .name = "WebRTC V2 aec audio processing",
    .create = classic_create,
    .destroy = destroy,
    .reset = classic_reset,
    .playback = take_playback,
    .capture = take_capture,
    .get_stat = classic_get_stat,
    .notify = notify,
};

const pjmedia_echo_op AEC3_ECHO_BACKEND = {
    .name = "WebRTC M89 aec3 audio processing",
    .create = aec3_create,
    .destroy = destroy,
    .reset = aec3_reset,
    .playback = take_playback,
    .capture = take_capture,
    .get_stat = aec3_get_stat,
    .notify = notify,
};
