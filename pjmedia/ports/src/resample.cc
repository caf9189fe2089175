/// Resamplers, which use libsamplerate.

#include <pjmedia/resample.h>

#include <algorithm>
#include <atomic>

#include <samplerate.h>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/errors.h>

// Converts audio frame by frame, so that each call takes one input frame of fixed size and fills
// one output frame of fixed size. Creation picks a converter from the two quality flags, which a
// process-wide default may override, and takes all buffers from the caller's pool. Each run turns
// the samples into floats, converts them behind what the previous run left over, and evens out the
// count: too few frames are padded at the front, and a few too many are kept for the next run.
// That remainder and the converter's own state make the order of calls matter, so one resampler
// serves one stream.
struct pjmedia_resample {
    SRC_STATE* converter = nullptr;
    uint32_t channel_count = 0;
    uint32_t input_frames = 0;  ///< a frame here has one sample of each channel
    uint32_t output_frames = 0;
    uint32_t surplus = 0;  ///< frames at the start of `output` that the last call left over
    float* input = nullptr;
    float* output = nullptr;
};

namespace {

constexpr char SENDER[] = "resample";
constexpr int32_t LIBRARY = 2;
constexpr uint32_t MAX_SURPLUS = 8;  ///< frames
constexpr uint32_t MAX_FRAMES = 1U << 24;

// Read when a resampler is created; those that exist keep their converter. Atomic, as the setter
// may run on another thread.
std::atomic<uint32_t> default_library{0};

struct quality {
    bool high = false;
    bool large_filter = false;
};

quality with_default_library(quality asked)
{
    // The numbers 3 to 6 replace both flags of the caller; the others leave them as asked.
    switch (default_library) {
        case 1:
            PJ_LOG(2, SENDER, "libresample not available, trying SRC");
            return asked;
        case 3:
            return {true, true};
        case 4:
            return {true, false};
        case 5:
            return {false, true};
        case 6:
            return {false, false};
        default:
            return asked;
    }
}

int converter_type(quality asked)
{
    if (asked.high)
        return asked.large_filter ? SRC_SINC_BEST_QUALITY : SRC_SINC_MEDIUM_QUALITY;
    return asked.large_filter ? SRC_SINC_FASTEST : SRC_LINEAR;
}

pj_status_t create_converter(pjmedia_resample* resample, quality asked)
{
    int error = 0;
    resample->converter = src_new(converter_type(asked), static_cast<int>(resample->channel_count), &error);
    if (resample->converter) {
        // The ratio comes from the rounded frame sizes, not from the rates, so that input and
        // output don't drift apart over many frames. Setting it here also keeps the first run from
        // gliding towards it.
        error = src_set_ratio(resample->converter, double(resample->output_frames) / resample->input_frames);
        if (error == 0)
            return PJ_SUCCESS;
        resample->converter = src_delete(resample->converter);
    }
    PJ_LOG(4, SENDER, "Error creating resample: %s", src_strerror(error));
    return PJMEDIA_ERROR;
}

pj_status_t create(pj_pool_t* pool, quality asked, uint32_t channel_count, double ratio, uint32_t samples_per_frame,
                   pjmedia_resample** out)
{
    auto* resample = pj_pool_new<pjmedia_resample>(pool);
    if (!resample)
        return PJ_ENOMEM;
    resample->channel_count = channel_count;
    resample->input_frames = samples_per_frame / channel_count;
    // Rounds to the nearest frame: 220 frames from 11,025 to 8,000 Hz give 159.6, so 160. The
    // limit is checked while this is still a double, because converting one that is out of range
    // to an integer is undefined.
    const double output_frames = resample->input_frames * ratio + 0.5;
    if (resample->input_frames > MAX_FRAMES || output_frames > MAX_FRAMES) {
        PJ_LOG(4, SENDER, "Integer overflow in out_samples");
        return PJMEDIA_ERROR;
    }
    resample->output_frames = static_cast<uint32_t>(output_frames);

    const auto allocate = [&](uint32_t frames) {
        return static_cast<float*>(pj_pool_calloc(pool, size_t{frames} * channel_count, sizeof(float)));
    };
    resample->input = allocate(resample->input_frames);
    // Room for the remainder of the last run, one full frame and the extra frames that a run may
    // ask for: at most 8 + wanted + 8.
    resample->output = allocate(resample->output_frames + 2 * MAX_SURPLUS);
    if (!resample->input || !resample->output)
        return PJ_ENOMEM;
    if (const pj_status_t status = create_converter(resample, asked))
        return status;
    *out = resample;
    return PJ_SUCCESS;
}

}  // namespace

void pjmedia_resample_set_default_library(uint32_t number)
{
    default_library = number < 7 ? number : 0;
}

pj_status_t pjmedia_resample_create(pj_pool_t* pool, bool high_quality, bool large_filter, uint32_t channel_count,
                                    uint32_t rate_in, uint32_t rate_out, uint32_t samples_per_frame,
                                    pjmedia_resample** out)
{
    // The default library applies here alone; callers of pjmedia_resample_create_multi() get
    // exactly the flags they pass.
    const quality asked = with_default_library({high_quality, large_filter});
    return pjmedia_resample_create_multi(pool, LIBRARY, asked.high, asked.large_filter, channel_count, rate_in,
                                         rate_out, samples_per_frame, out);
}

pj_status_t pjmedia_resample_create_multi(pj_pool_t* pool, int32_t library, bool high_quality, bool large_filter,
                                          uint32_t channel_count, uint32_t rate_in, uint32_t rate_out,
                                          uint32_t samples_per_frame, pjmedia_resample** out)
{
    // With fewer samples than channels a frame would be empty, and the ratio would divide by zero.
    if (!pool || !out || rate_in == 0 || rate_out == 0 || channel_count == 0 || samples_per_frame < channel_count)
        return pj_invalid_arg();
    if (library != LIBRARY) {
        PJ_LOG(1, SENDER, "no converters available for %d", library);
        return PJ_EBUG;
    }
    const pj_status_t status =
        create(pool, {high_quality, large_filter}, channel_count, double(rate_out) / rate_in, samples_per_frame, out);
    PJ_LOG(4, SENDER,
           "pjmedia_resample_create_multi rate_in=%u rate_out=%u library=%d, high_quality=%d, large_filter=%d, "
           "status=%d",
           rate_in, rate_out, library, high_quality, large_filter, status);
    return status;
}

void pjmedia_resample_run(pjmedia_resample* resample, const int16_t* input, int16_t* output)
{
    if (!resample) {
        pj_invalid_arg();
        return;
    }
    const uint32_t channels = resample->channel_count;
    const uint32_t wanted = resample->output_frames;
    src_short_to_float_array(input, resample->input, static_cast<int>(resample->input_frames * channels));
    SRC_DATA data = {};
    data.data_in = resample->input;
    // New frames go behind the remainder, so that the two form one unbroken run of sound.
    data.data_out = resample->output + resample->surplus * channels;
    data.input_frames = resample->input_frames;
    // Asks for a little more than a frame, since the converter doesn't yield the same number each
    // time.
    data.output_frames = wanted + MAX_SURPLUS;
    data.src_ratio = double(wanted) / resample->input_frames;
    src_process(resample->converter, &data);
    const uint32_t made = resample->surplus + static_cast<uint32_t>(data.output_frames_gen);

    // Too little comes at the beginning, while the filter fills: the first sample is held.
    const uint32_t missing = made < wanted ? std::min(wanted - made, wanted - 1) : 0;
    int16_t* const first = output + missing * channels;
    // With 160 wanted and 100 made, the 100 go to the end of the frame and the first of them is
    // repeated 60 times before them. At least one frame is taken from the buffer even if none was
    // made, so there is something to repeat.
    src_float_to_short_array(resample->output, first, static_cast<int>((wanted - missing) * channels));
    for (uint32_t i = 0; i < missing; i++)
        std::copy_n(first, channels, output + i * channels);

    // Up to 16 frames may be over, but 8 are kept at most: more would not fit in the buffer with
    // the next run's output.
    resample->surplus = made > wanted ? std::min(made - wanted, MAX_SURPLUS) : 0;
    std::copy_n(resample->output + wanted * channels, resample->surplus * channels, resample->output);
}

void pjmedia_resample_destroy(pjmedia_resample* resample)
{
    // Frees the converter alone, as the rest belongs to the pool. The pointer becomes null, so a
    // second call does nothing.
    if (resample && resample->converter)
        resample->converter = src_delete(resample->converter);
}
