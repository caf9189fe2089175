/// Chooses the sampling rates of the devices and the bridge.

#include <algorithm>
#include <iterator>
#include <span>

#include <pj/log.h>
#include <pj/status.h>

#include "state/call_media.h"
#include "state/engine_state.h"

namespace {

// Asks the application for its device rates, then picks one rate for the device and one for the
// conference bridge and derives the frame sizes from them. init_audio_device_sampling_rates must
// have filled the list before configure_audio_pipeline_sampling_rates runs, which otherwise
// returns PJ_EBUG. The choice depends on the rates left in ctx->audio.rates and on the media
// parameters, so both have to be settled by then.
constexpr char SENDER[] = "ko_call_media";
// Keeps the frame size computation in range: 1000000 times 20 still fits easily into 32 bits.
constexpr int32_t MAX_RATE = 1000000;
constexpr uint32_t FRAME_MS = 20;

bool is_known_to_all(const ko_call_ctx* ctx, int32_t rate)
{
    const uint32_t rates = ctx->audio.rates;
    switch (rate) {
        case 8000:
            return rates & KO_AUDIO_RATE_8000;
        case 16000:
            return rates & KO_AUDIO_RATE_16000;
        case 24000:
            return rates & KO_AUDIO_RATE_24000;
        case 48000:
            return rates & KO_AUDIO_RATE_48000;
        default:
            return false;
    }
}

/// The application names the better rates last.
int32_t choose_device_rate(const ko_call_ctx* ctx)
{
    // The list must not be empty, since the fallback takes its last entry.
    const std::span rates(ctx->audio.device_rates, ctx->audio.device_rate_count);
    const bool is_super_wideband = ctx->voip_params.media.force_swb;
    // Searched from the end: with 8000, 16000 and 48000 offered and only 8000 and 16000 in the
    // mask, the result is 16000. Under force_swb nothing but 24000 matches.
    const auto best = std::find_if(rates.rbegin(), rates.rend(), [&](int32_t rate) {
        return is_super_wideband ? rate == 24000 : is_known_to_all(ctx, rate);
    });
    if (best != rates.rend())
        return *best;
    PJ_LOG(3, SENDER,
           "configure_audio_pipeline_sampling_rates: not preset sampling rate available, choose the highest rate");
    return rates.back();
}

uint32_t choose_bridge_rate(const ko_call_ctx* ctx)
{
    if (ctx->voip_params.media.force_swb)
        return 24000;
    // Either of the two high rates raises the bridge to 32000, the highest rate for which the
    // software processing below stays on.
    return ctx->audio.rates & (KO_AUDIO_RATE_24000 | KO_AUDIO_RATE_48000) ? 32000 : 16000;
}

}  // namespace

pj_status_t init_audio_device_sampling_rates(ko_call_ctx* ctx, int32_t configured_rate)
{
    const ko_sampling_rates_callback get_rates = ko_call_engine().callbacks.sampling_rates;
    if (!get_rates) {
        PJ_LOG(1, SENDER, "init_audio_device_sampling_rates: sampling_rates_func is not registered");
        return PJ_EBUG;
    }
    ko_call_audio_state& audio = ctx->audio;
    int32_t rates[std::size(decltype(audio.device_rates){})] = {};
    constexpr int32_t capacity = std::size(rates);
    // Goes in as the room in the array and comes back as the number of rates. A larger number is
    // cut to the capacity; zero or less leaves the list empty, which ends in PJ_ENOTSUP.
    int32_t count = capacity;
    if (const pj_status_t status = get_rates(rates, &count, configured_rate)) {
        PJ_LOG(1, SENDER, "init_audio_device_sampling_rates: sampling_rates_func failed, status: %d", status);
        return status;
    }

    // Reset only after the callback succeeded, so a failure keeps the earlier list. Valid rates
    // are packed: 0, 16000 and 48000 give two entries.
    audio.device_rate_count = 0;
    for (int32_t i = 0; i < std::min(count, capacity); i++) {
        PJ_LOG(3, SENDER, "init_audio_device_sampling_rates rate[%d] = %d", i, rates[i]);
        if (rates[i] >= 1 && rates[i] <= MAX_RATE)
            audio.device_rates[audio.device_rate_count++] = rates[i];
        else
            PJ_LOG(2, SENDER, "init_audio_device_sampling_rates: invalid sampling rate %d", rates[i]);
    }
    return audio.device_rate_count > 0 ? PJ_SUCCESS : PJ_ENOTSUP;
}

pj_status_t configure_audio_pipeline_sampling_rates(ko_call_ctx* ctx)
{
    ko_call_audio_state& audio = ctx->audio;
    ko_media_params& params = ctx->voip_params.media;
    if (audio.device_rate_count == 0)
        return PJ_EBUG;

    audio.device_clock_rate = static_cast<uint32_t>(choose_device_rate(ctx));
    audio.conf_clock_rate = choose_bridge_rate(ctx);
    const uint32_t encoder_rate = params.encode.sampling_rate;
    // An encoder rate within these bounds overrides the bridge rate, even the one from force_swb.
    // The device follows only when audio_sampling_rate is 0; otherwise the two may differ.
    if (encoder_rate >= 8000 && encoder_rate <= 48000) {
        audio.conf_clock_rate = encoder_rate;
        if (ctx->voip_params.audio_sampling_rate == 0)
            audio.device_clock_rate = encoder_rate;
    }

    // choose_bridge_rate yields only rates from this list, so it takes an encoder rate such as
    // 48000 to switch the processing off.
    constexpr uint32_t processed_rates[] = {8000, 16000, 24000, 32000};
    if (std::ranges::find(processed_rates, audio.conf_clock_rate) == std::end(processed_rates)) {
        PJ_LOG(3, SENDER, "do not use software aec/agc/ns, the sampling rate %u is not supported",
               audio.conf_clock_rate);
        params.aec.enable = 0;
        params.agc.enable = 0;
        params.ns.enable = 0;
    }

    // 16000 Hz gives 320 samples in 20 ms, 48000 gives 960. The division rounds down, so 11025
    // gives 220.
    audio.device_samples_per_frame = audio.device_clock_rate * FRAME_MS / 1000;
    audio.conf_samples_per_frame = audio.conf_clock_rate * FRAME_MS / 1000;
    PJ_LOG(3, SENDER,
           "configure_audio_pipeline_sampling_rates negotiated_audio_sampling_rates 0x%X, audio_device_sampling_rate "
           "%u, audio_device_samples_per_frame %u conf_bridge_sampling_rate %u, conf_bridge_samples_per_frame %u, "
           "encoder sampling_rate %u, frame_length_ms %d",
           audio.rates, audio.device_clock_rate, audio.device_samples_per_frame, audio.conf_clock_rate,
           audio.conf_samples_per_frame, encoder_rate, params.encode.frame_length_ms);
    return PJ_SUCCESS;
}
