/// Chooses the sampling rates of the devices and the bridge.

#include <algorithm>
#include <iterator>
#include <span>

#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/sound_device.h>

namespace {

// Chooses the clock rates of the sound device and the conference bridge and derives the samples of
// a 20 ms frame for each. set_audio_device_rates has to come first: it stores the usable device
// rates in the call's sound_rates, and configure_audio_pipeline_sampling_rates returns PJ_EBUG
// while that list is empty. The latter combines the list with the call's negotiated rates and the
// encoder parameters, and writes its results next to the list. It also turns off software sound
// processing at bridge rates which that can't handle.
constexpr char SENDER[] = "ko_call_media";
constexpr int32_t MAX_RATE = 1000000;
constexpr uint32_t FRAME_MS = 20;

/// `rates` are ko_audio_rate.
bool is_known_to_all(uint32_t rates, int32_t rate)
{
    // Rates without a bit of their own, such as 44100, count as unknown and can only be taken as
    // the fallback.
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

int32_t choose_device_rate(const ko_sound_rates& sound, uint32_t known_rates, bool is_super_wideband)
{
    const std::span rates(sound.of_device, sound.of_device_count);
    // Searches from the back, so the last match wins, which is the highest if the list ascends.
    // From 8000, 16000, 44100 and 48000, with only 8000 and 16000 known, it takes 16000. The
    // fallback below needs a list that isn't empty, which the caller has checked.
    const auto best = std::find_if(rates.rbegin(), rates.rend(), [&](int32_t rate) {
        return is_super_wideband ? rate == 24000 : is_known_to_all(known_rates, rate);
    });
    if (best != rates.rend())
        return *best;
    PJ_LOG(3, SENDER,
           "configure_audio_pipeline_sampling_rates: not preset sampling rate available, choose the highest rate");
    return rates.back();
}

uint32_t choose_bridge_rate(uint32_t known_rates, bool is_super_wideband)
{
    if (is_super_wideband)
        return 24000;
    // Either of the two high rates is enough for 32000. A call that knows only 8000 still gets a
    // bridge at 16000.
    return known_rates & (KO_AUDIO_RATE_24000 | KO_AUDIO_RATE_48000) ? 32000 : 16000;
}

}  // namespace

pj_status_t set_audio_device_rates(ko_system_context* context, std::span<const int32_t> rates)
{
    ko_sound_rates& sound = media_of(context).sound_rates;
    sound.of_device_count = 0;
    // Looks at no more entries than the array has room for, invalid ones included, so the count
    // can't run past its end.
    for (size_t i = 0; i < std::min(rates.size(), std::size(sound.of_device)); i++) {
        PJ_LOG(3, SENDER, "init_audio_device_sampling_rates rate[%zu] = %d", i, rates[i]);
        if (rates[i] >= 1 && rates[i] <= MAX_RATE)
            sound.of_device[sound.of_device_count++] = rates[i];
        else
            PJ_LOG(2, SENDER, "init_audio_device_sampling_rates: invalid sampling rate %d", rates[i]);
    }
    return sound.of_device_count > 0 ? PJ_SUCCESS : PJ_ENOTSUP;
}

pj_status_t configure_audio_pipeline_sampling_rates(ko_system_context* context)
{
    ko_sound_rates& sound = media_of(context).sound_rates;
    ko_voip_params* voip_params = ko_system_context_get_voip_params(context);
    ko_media_params& params = voip_params->media;
    if (sound.of_device_count == 0)
        return PJ_EBUG;
    const ko_call_info_view call = call_info_of(context);

    sound.device_clock_rate = static_cast<uint32_t>(choose_device_rate(sound, call.audio_rates, params.force_swb));
    sound.conf_clock_rate = choose_bridge_rate(call.audio_rates, params.force_swb);
    const uint32_t encoder_rate = params.encode.sampling_rate;
    // A rate outside this range, such as 0, leaves the choices above alone. A valid one sets the
    // bridge in any case, but the device only when audio_sampling_rate is 0.
    if (encoder_rate >= 8000 && encoder_rate <= 48000) {
        sound.conf_clock_rate = encoder_rate;
        if (voip_params->audio_sampling_rate == 0)
            sound.device_clock_rate = encoder_rate;
    }

    constexpr uint32_t processed_rates[] = {8000, 16000, 24000, 32000};
    // choose_bridge_rate yields only 16000, 24000 or 32000, so it takes an encoder rate, such as
    // 48000, to get in here.
    if (std::ranges::find(processed_rates, sound.conf_clock_rate) == std::end(processed_rates)) {
        PJ_LOG(3, SENDER, "do not use software aec/agc/ns, the sampling rate %u is not supported",
               sound.conf_clock_rate);
        params.aec.enable = 0;
        params.agc.enable = 0;
        params.ns.enable = 0;
    }

    // Multiplying first keeps the precision: 44100 gives 882, while dividing first would give 880.
    // MAX_RATE keeps the product at 20 million, well within 32 bits.
    sound.device_samples_per_frame = sound.device_clock_rate * FRAME_MS / 1000;
    sound.conf_samples_per_frame = sound.conf_clock_rate * FRAME_MS / 1000;
    PJ_LOG(3, SENDER,
           "configure_audio_pipeline_sampling_rates negotiated_audio_sampling_rates 0x%X, audio_device_sampling_rate "
           "%u, audio_device_samples_per_frame %u conf_bridge_sampling_rate %u, conf_bridge_samples_per_frame %u, "
           "encoder sampling_rate %u, frame_length_ms %d",
           call.audio_rates, sound.device_clock_rate, sound.device_samples_per_frame, sound.conf_clock_rate,
           sound.conf_samples_per_frame, encoder_rate, params.encode.frame_length_ms);
    return PJ_SUCCESS;
}
