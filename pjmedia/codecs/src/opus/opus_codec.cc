/// Opus: sound becomes frames, and frames become sound.

#include "opus_codec.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string_view>
#include <utility>

#include <ko/os.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/utils/audio_level.h>

namespace {

// Turns PCM into Opus packets and back with libopus, and splits and joins packets, behind the
// table of operations at the end. Opening makes the encoder, the decoder and two packet builders
// in the codec's pool; closing clears the first two pointers, which the operations that need them
// test. encoder_mutex guards the encoder and its figures, figures_mutex the decoder's figures;
// where both are held, encoder_mutex comes first. The decoder runs under neither, so parsing,
// decoding and recovering must not overlap with opening or closing. Received packets go through
// parse, then each frame through decode, or recover for a lost one.
constexpr char const* SENDER = OPUS_SENDER;
constexpr uint32_t HIGHEST_BITRATE = 51000;
/// The frames of one packet, each with a header of its own.
constexpr size_t OPUS_SPLIT_ROOM = 1500 + 2 * OPUS_MOST_FRAMES;

// Requests that only some builds of the library know. Others go on without them.
constexpr int SET_VAD_THRESHOLD = 4090;
constexpr int SET_NON_SPEECH_BITRATE = 4092;
constexpr int SET_FEC_LOSS_THRESHOLD = 4103;

opus_codec_data* data_of(pjmedia_codec* codec)
{
    return static_cast<opus_codec_data*>(codec->codec_data);
}

// A frame without a buffer gives an empty packet, whatever its size says, so callers need to test
// only for emptiness.
opus_packet_bytes packet_of(const pjmedia_frame& frame)
{
    return {static_cast<const uint8_t*>(frame.buf), frame.buf ? frame.size : 0};
}

// Gives 0 when the library refuses the request, since its result isn't looked at. The encoder must
// exist.
int32_t encoder_value(opus_codec_data* data, int request)
{
    opus_int32 value = 0;
    opus_encoder_ctl(data->encoder, request, &value);
    return value;
}

/// The named setting, when it is there and within its bounds.
std::optional<int32_t> find_setting(const pjmedia_codec_fmtp& settings, std::string_view name, int32_t least,
                                    int32_t most)
{
    // The count is cut to the array's length, so a larger one can't lead past its end.
    for (const auto& param :
         std::span(settings.param).first(std::min<size_t>(settings.cnt, std::size(settings.param)))) {
        const pj_str_t wanted = pj_str_of(name);
        // Names are compared without regard to case.
        if (pj_stricmp(&param.name, &wanted) != 0)
            continue;
        const std::string_view text = pj_str_view(param.val);
        int32_t value = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        // The whole text must be a number: "20" passes, "20ms" and an empty text don't.
        if (error == std::errc() && end == text.data() + text.size() && value >= least && value <= most)
            return value;
        // The first entry of that name decides. When its value is bad, a later one of the same
        // name isn't tried, and the caller uses its default.
        return {};
    }
    return {};
}

// Microseconds of work for each millisecond of sound are the same as milliseconds for each second:
// 40000 us spent on 10000 ms of sound give 4 ms/s.
uint32_t per_second_of_sound(uint64_t usec, uint64_t audio_ms)
{
    return audio_ms ? static_cast<uint32_t>(usec / audio_ms) : 0;
}

// ---- settings; the caller holds the encoder's mutex ----

/// Closes the period in which the encoder had its present bitrate.
void account_bitrate(opus_codec_data* data)
{
    // The bitrate is read from the encoder, so this must run before a change; afterwards the new
    // rate would be booked for the old period.
    const pj_timestamp time = pj_now();
    const uint64_t msec = pj_elapsed_msec64(&data->last_bitrate_change, &time);
    // Adds rate times duration, from which average_bitrate gets a mean weighted by time: 20000 bps
    // for 3000 ms and 30000 bps for 1000 ms make 90000000 / 4000 = 22500 bps. A negative rate
    // would become a huge unsigned number, hence the lower bound of 0.
    data->encoded.bitrate_ms +=
        static_cast<uint64_t>(std::max(encoder_value(data, OPUS_GET_BITRATE_REQUEST), 0)) * msec;
    data->encoded.bitrate_for_ms += msec;
    data->last_bitrate_change = time;
}

// Gives 0 while no time has been booked. The running period is missing until account_bitrate
// closes it, so callers do that first.
uint32_t average_bitrate(const opus_codec_data& data)
{
    const auto& encoded = data.encoded;
    return encoded.bitrate_for_ms ? static_cast<uint32_t>(encoded.bitrate_ms / encoded.bitrate_for_ms) : 0;
}

void set_max_bandwidth(opus_codec_data* data, int32_t index)
{
    // The library numbers its bandwidths one after another from narrowband, so index 0 is
    // narrowband, 2 wideband and 4 fullband.
    const int32_t wanted = OPUS_BANDWIDTH_NARROWBAND + index;
    if (encoder_value(data, OPUS_GET_MAX_BANDWIDTH_REQUEST) == wanted)
        return;
    PJ_LOG(3, SENDER, "Setting Opus maximum bandwidth to %s", opus_bandwidth_name(index));
    opus_encoder_ctl(data->encoder, OPUS_SET_MAX_BANDWIDTH(wanted));
}

int application_of(int32_t mode)
{
    switch (mode) {
        case 1:
            return OPUS_APPLICATION_AUDIO;
        case 2:
            return OPUS_APPLICATION_RESTRICTED_LOWDELAY;
        default:
            // An unknown mode doesn't stop the caller: what pj_invalid_arg returns is dropped, and
            // speech mode is used as for 0.
            if (mode != 0)
                pj_invalid_arg();
            return OPUS_APPLICATION_VOIP;
    }
}

void set_bitrate(opus_codec_data* data, int32_t bitrate)
{
    // Must come before the change, as it reads the old bitrate from the encoder.
    account_bitrate(data);
    opus_encoder_ctl(data->encoder, OPUS_SET_BITRATE(bitrate));
    data->is_bitrate_auto = bitrate == OPUS_AUTO;
}

void update_bitrate(opus_codec_data* data, const pjmedia_codec_param& param)
{
    // When the setting is missing, the present mode stays. An encoder on auto therefore ignores
    // new rates until "auto_bitrate" is given as 0.
    if (find_setting(param.setting.enc_fmtp, "auto_bitrate", 0, 1).value_or(data->is_bitrate_auto)) {
        if (data->is_bitrate_auto)
            return;
        PJ_LOG(4, SENDER, "Updating bitrate to auto");
        set_bitrate(data, OPUS_AUTO);
        return;
    }
    const auto* rate = std::ranges::find(OPUS_RATES, param.max_bandwidth, &opus_rate::bandwidth);
    // A bandwidth that isn't in the table gives a cap of 0, hence a target of 0, and the bitrate
    // is left alone.
    const uint32_t cap = rate == std::end(OPUS_RATES) ? 0 : std::min(param.info.max_bps, rate->avg_bps);
    // The lowest of three rates wins: an average of 32000, a maximum of 40000 and a table rate of
    // 24000 give 24000.
    const uint32_t target = std::min(param.info.avg_bps, cap);
    // A target out of bounds is dropped, not moved to the nearest bound. The comparison with the
    // encoder's rate counts only for a fixed bitrate: coming from auto, the rate must be set even
    // if the library happens to report the same number.
    if (target == 0 || target < param.info.min_bps || target > HIGHEST_BITRATE ||
        (!data->is_bitrate_auto && std::cmp_equal(target, encoder_value(data, OPUS_GET_BITRATE_REQUEST))))
        return;
    PJ_LOG(4, SENDER, "Updating bitrate to %ubps", target);
    set_bitrate(data, static_cast<int32_t>(target));
}

/// Sets a value of the encoder's. False when it had that one already.
bool update_value(opus_codec_data* data, int get_request, int set_request, int32_t wanted)
{
    // Also false when the library refuses the value, so callers log only changes that took effect.
    return encoder_value(data, get_request) != wanted &&
           opus_encoder_ctl(data->encoder, set_request, wanted) == OPUS_OK;
}

// ---- opening ----

int32_t decoder_gain_of(const pjmedia_codec_param& param)
{
    // The library counts the gain in 1/256 dB, so 512 means 2 dB. The bounds are those of a signed
    // 16-bit number; a value outside them counts as no gain.
    return find_setting(param.setting.dec_fmtp, "decoder_gain", INT16_MIN, INT16_MAX).value_or(0);
}

// Expects the clock rate, channel count and frame length in `data` already. The memory comes from
// the codec's pool and isn't given back by closing, so each new opening takes more of it.
pj_status_t open_encoder(opus_codec_data* data, const pjmedia_codec_param& param)
{
    auto* encoder = static_cast<OpusEncoder*>(
        pj_pool_calloc(data->pool, 1, static_cast<size_t>(opus_encoder_get_size(static_cast<int>(data->channel_cnt)))));
    if (!encoder) {
        PJ_LOG(1, SENDER, "malloc error");
        return PJ_ENOMEM;
    }
    const int error = opus_encoder_init(encoder, static_cast<opus_int32>(data->clock_rate),
                                        static_cast<int>(data->channel_cnt), application_of(param.application));
    if (error != OPUS_OK) {
        PJ_LOG(1, SENDER, "encoder_init error: %d", error);
        return PJ_EINVAL;
    }
    // Set only after the library accepted the encoder, and before the settings below, since
    // encoder_value and set_max_bandwidth reach it through `data`.
    data->encoder = encoder;

    const pjmedia_codec_fmtp& settings = param.setting.enc_fmtp;
    // A complexity outside 1 to 10 becomes 1 as if it were missing; it isn't moved to the nearest
    // bound.
    const int32_t complexity = find_setting(settings, "encoder_complexity", 1, 10).value_or(1);
    const bool is_vbr = !find_setting(settings, "cbr", 0, 1).value_or(0);
    // Unlike in update_bitrate, a missing setting means auto here, as there is no earlier mode to
    // keep.
    data->is_bitrate_auto = find_setting(settings, "auto_bitrate", 0, 1).value_or(1);
    data->complexity.begin(complexity, param.max_cpu_pct);

    opus_encoder_ctl(encoder, OPUS_SET_SIGNAL(OPUS_SIGNAL_VOICE));
    opus_encoder_ctl(encoder, OPUS_SET_INBAND_FEC(param.setting.enc_fec));
    // Read before the new value is set, for the log line below.
    const int32_t old_complexity = encoder_value(data, OPUS_GET_COMPLEXITY_REQUEST);
    opus_encoder_ctl(encoder, OPUS_SET_COMPLEXITY(complexity));
    const uint32_t bitrate = param.info.avg_bps;
    // Outside these bounds no rate is set, and the encoder keeps the one it has from its
    // initialisation.
    if (!data->is_bitrate_auto && bitrate >= param.info.min_bps && bitrate <= HIGHEST_BITRATE)
        opus_encoder_ctl(encoder, OPUS_SET_BITRATE(static_cast<opus_int32>(bitrate)));
    opus_encoder_ctl(encoder, OPUS_SET_VBR(is_vbr));
    opus_encoder_ctl(encoder, OPUS_SET_DTX(param.setting.dtx));
    // For this and the next two values 0 means not given, and the library's own behaviour stays.
    // Their results aren't looked at, because a library that doesn't know the request refuses it.
    if (param.setting.non_speech_bitrate)
        opus_encoder_ctl(encoder, SET_NON_SPEECH_BITRATE, int{param.setting.non_speech_bitrate});
    if (param.fec_loss_threshold)
        opus_encoder_ctl(encoder, SET_FEC_LOSS_THRESHOLD, param.fec_loss_threshold);
    if (param.setting.vad_threshold)
        opus_encoder_ctl(encoder, SET_VAD_THRESHOLD, int{param.setting.vad_threshold});
    opus_encoder_ctl(encoder, OPUS_SET_FORCE_CHANNELS(static_cast<opus_int32>(data->channel_cnt)));
    set_max_bandwidth(data, param.max_bandwidth);
    // The first period for the average bitrate begins here, after the bitrate was set.
    data->last_bitrate_change = pj_now();

    char rate_text[16] = "auto";
    if (!data->is_bitrate_auto)
        pj_ansi_snprintf(rate_text, sizeof rate_text, "%ubps", bitrate);
    PJ_LOG(4, SENDER,
           "opus settings: encoder complexity: %d (was %d), bitrate: %s, frame length: %ums, sample_rate: %u, VBR: %d, "
           "DTX: %d, FEC: %d, channels: %u, decoder gain: %d, FEC: %d, PLC: %d, vad_threshold: %d, "
           "non_speech_bitrate: %d, max_cpu_pct: %d",
           complexity, old_complexity, rate_text, data->frame_ms, data->clock_rate, is_vbr, param.setting.dtx,
           param.setting.enc_fec, data->channel_cnt, decoder_gain_of(param), param.setting.dec_fec, param.setting.plc,
           param.setting.vad_threshold, param.setting.non_speech_bitrate, param.max_cpu_pct);
    return PJ_SUCCESS;
}

// Works like open_encoder and has to come after it only because open_all makes the decoder last.
// The gain is set only if it isn't 0, the library's default.
pj_status_t open_decoder(opus_codec_data* data, const pjmedia_codec_param& param)
{
    auto* decoder = static_cast<OpusDecoder*>(
        pj_pool_calloc(data->pool, 1, static_cast<size_t>(opus_decoder_get_size(static_cast<int>(data->channel_cnt)))));
    if (!decoder) {
        PJ_LOG(1, SENDER, "malloc error");
        return PJ_ENOMEM;
    }
    const int error =
        opus_decoder_init(decoder, static_cast<opus_int32>(data->clock_rate), static_cast<int>(data->channel_cnt));
    if (error != OPUS_OK) {
        PJ_LOG(1, SENDER, "decoder_init error: %d", error);
        return PJ_EINVAL;
    }
    data->decoder = decoder;
    const int32_t gain = decoder_gain_of(param);
    if (gain != 0)
        opus_decoder_ctl(decoder, OPUS_SET_GAIN(gain));
    if (param.setting.vad_threshold)
        opus_decoder_ctl(decoder, SET_VAD_THRESHOLD, int{param.setting.vad_threshold});
    return PJ_SUCCESS;
}

// Logs the totals and clears both pointers. A second call finds no encoder and does no harm; the
// codec can then be opened again. The totals aren't cleared, so they go on after a new opening
// unless opus_codec_reset_stats is called.
pj_status_t opus_codec_close(pjmedia_codec* codec)
{
    opus_codec_data* data = data_of(codec);
    // Both locks, in the same order as in opus_codec_reset_stats; the opposite order in one of
    // them could block both threads for good.
    const pj_mutex_guard encoder_lock(data->encoder_mutex);
    const pj_mutex_guard figures_lock(data->figures_mutex);
    if (data->encoder) {
        // Books the last period while the encoder can still be asked for its bitrate.
        account_bitrate(data);
        const auto& encoded = data->encoded;
        const uint32_t(&bandwidths)[OPUS_BANDWIDTHS] = encoded.frames_of_bandwidth;
        PJ_LOG(4, SENDER,
               "opus_codec_close: fec_cnt: %u, plc_cnt: %u, avg encode time: %u ms/s, avg decode time: %u ms/s, "
               "avg_target_bitrate: %ubps, BW frame counts: NB/MB/WB/SWB/FB: %u/%u/%u/%u/%u, SWB duration: %u ms",
               data->decoded.fec_cnt, data->decoded.plc_cnt, per_second_of_sound(encoded.encode_usec, encoded.audio_ms),
               per_second_of_sound(data->decoded.decode_usec, data->decoded.audio_ms), average_bitrate(*data),
               bandwidths[0], bandwidths[1], bandwidths[2], bandwidths[3], bandwidths[4],
               data->frame_ms * bandwidths[3]);
    }
    // Nothing is freed, as the memory belongs to the pool. The null pointers are what makes later
    // calls refuse to work.
    data->encoder = nullptr;
    data->decoder = nullptr;
    return PJ_SUCCESS;
}

// May return with the encoder already made; opus_codec_open clears what is left of a failed
// attempt.
pj_status_t open_all(opus_codec_data* data, const pjmedia_codec_param& param)
{
    if (const pj_status_t status = open_encoder(data, param))
        return status;
    data->split_frames = static_cast<uint8_t*>(pj_pool_alloc(data->pool, OPUS_SPLIT_ROOM));
    if (!data->split_frames || !data->joiner.create(data->pool) || !data->splitter.create(data->pool)) {
        PJ_LOG(1, SENDER, "malloc error");
        return PJ_ENOMEM;
    }
    return open_decoder(data, param);
}

pj_status_t opus_codec_open(pjmedia_codec* codec, const pjmedia_codec_param* param)
{
    opus_codec_data* data = data_of(codec);
    // A codec that is open must be closed first. The frame length must be one that
    // pjmedia_codec_opus_has_frame_length accepts.
    if (!param || data->encoder || !pjmedia_codec_opus_has_frame_length(param->info.frm_ptime))
        return pj_invalid_arg();
    PJ_LOG(4, SENDER, "Using sample rate: %u", param->info.clock_rate);
    const pj_mutex_guard lock(data->encoder_mutex);
    // These three go first, since open_encoder and open_decoder size and configure themselves by
    // them.
    data->clock_rate = param->info.clock_rate;
    data->channel_cnt = param->info.channel_cnt;
    data->frame_ms = param->info.frm_ptime;
    sliding_window_meter_init(&data->output_rate, 1000);
    const pj_status_t status = open_all(data, *param);
    // Without this, a failure after the encoder was made would leave a codec that looks open and
    // refuses the next attempt.
    if (status != PJ_SUCCESS) {
        data->encoder = nullptr;
        data->decoder = nullptr;
    }
    return status;
}

/// While frames are being encoded on another thread.
pj_status_t opus_codec_modify(pjmedia_codec* codec, const pjmedia_codec_param* param)
{
    // Changes only what can change during a stream. Clock rate, channels, frame length and
    // complexity stay as they were.
    opus_codec_data* data = data_of(codec);
    if (!param)
        return pj_invalid_arg();
    const pj_mutex_guard lock(data->encoder_mutex);
    // Before opening, and after closing, the new settings are dropped and the call still succeeds.
    if (!data->encoder)
        return PJ_SUCCESS;

    const pjmedia_codec_fmtp& settings = param->setting.enc_fmtp;
    // A value that is missing or out of range leaves the encoder as it is; no default is put in
    // its place.
    const auto loss = find_setting(settings, "packet_loss_perc", 0, 100);
    if (loss && update_value(data, OPUS_GET_PACKET_LOSS_PERC_REQUEST, OPUS_SET_PACKET_LOSS_PERC_REQUEST, *loss))
        PJ_LOG(4, SENDER, "Updating encoder packet loss perc: %d%%", *loss);
    const auto cbr = find_setting(settings, "cbr", 0, 1);
    // The setting asks for a constant bitrate while the library's switch is for a variable one, so
    // "cbr" 1 sets VBR to 0.
    if (cbr && update_value(data, OPUS_GET_VBR_REQUEST, OPUS_SET_VBR_REQUEST, !*cbr))
        PJ_LOG(4, SENDER, "Updating VBR setting to: %d", !*cbr);
    set_max_bandwidth(data, param->max_bandwidth);
    update_bitrate(data, *param);
    const int application = application_of(param->application);
    // Compared first, because the reset throws away what the encoder knows of the sound so far. It
    // keeps the other settings, so they needn't be set again.
    if (encoder_value(data, OPUS_GET_APPLICATION_REQUEST) != application) {
        PJ_LOG(4, SENDER, "Updating app_mode to %d", application);
        opus_encoder_ctl(data->encoder, OPUS_RESET_STATE);  // after the first frame the library refuses it otherwise
        opus_encoder_ctl(data->encoder, OPUS_SET_APPLICATION(application));
    }
    // The old value in the log is just the opposite of the new one, as update_value is true only
    // after a change of this switch.
    if (update_value(data, OPUS_GET_DTX_REQUEST, OPUS_SET_DTX_REQUEST, param->setting.dtx))
        PJ_LOG(4, SENDER, "DTX change: %d -> %d", !param->setting.dtx, param->setting.dtx);
    if (update_value(data, OPUS_GET_INBAND_FEC_REQUEST, OPUS_SET_INBAND_FEC_REQUEST, param->setting.enc_fec))
        PJ_LOG(4, SENDER, "Updating Opus in-band FEC switch to %d", param->setting.enc_fec);
    return PJ_SUCCESS;
}

// ---- encoding ----

void account_encoding(opus_codec_data* data, pj_timestamp start, pj_timestamp end, opus_packet_bytes packet)
{
    // Stays 0 when the clock ran backwards. The frame is still counted, so its sound enters the
    // average with no time for it.
    uint32_t usec = 0;
    if (end.u64 >= start.u64) {
        usec = pj_elapsed_usec(&start, &end);
    } else {
        PJ_LOG(1, SENDER, "update_encode_time, end %llu is before start %llu.",
               static_cast<unsigned long long>(end.u64), static_cast<unsigned long long>(start.u64));
        ko_os_set_first_error(KO_FIRST_ERROR_ENCODE_TIME);
    }
    // Only frames with sound arrive here, as opus_codec_encode returns earlier for silence. So
    // neither the average time nor the bandwidth counts include silence.
    data->encoded.audio_ms += data->frame_ms;
    data->encoded.encode_usec += usec;
    data->encoded.frames_of_bandwidth[opus_packet_bandwidth(packet)]++;
    // The meter is told how long the work took for this much sound. When it answers true, its
    // complexity goes to the encoder and holds from the next frame on.
    if (data->complexity.add(data->frame_ms, usec))
        opus_encoder_ctl(data->encoder, OPUS_SET_COMPLEXITY(data->complexity.current()));

    sliding_window_meter_add(&data->output_rate, static_cast<uint32_t>(packet.size() * 8), &end);
    // Limits this log line to about one a second; between two of them the meter still gets each
    // frame.
    if (pj_elapsed_msec64(&data->last_rate_log, &end) > 1000) {
        data->last_rate_log = end;
        PJ_LOG(3, SENDER, "Encoded output bitrate: %u bps, last frame: %zu Bytes",
               sliding_window_meter_get_rate(&data->output_rate, &end), packet.size());
    }
}

/// Silence that isn't sent.
void fill_silence(opus_codec_data* data, pjmedia_frame* output)
{
    constexpr uint8_t SILENCE = 127;
    data->encoded.non_voice_frames++;
    output->type = PJMEDIA_FRAME_NONE;
    // A fixed size, not the number of bytes that the encoder wrote. With bit_info 0,
    // opus_codec_repack_add passes over this frame, so silence doesn't get into a joined packet.
    output->size = 1;
    output->bit_info = 0;
    output->audio_level = SILENCE;
    output->has_voice = output->inband_fec = false;
}

// The encoded bytes already lie in the output's buffer. Type and size must be set before
// packet_of, which reads them back from the output.
void fill_sound(opus_codec_data* data, const pjmedia_frame& input, size_t size, pjmedia_frame* output)
{
    output->type = PJMEDIA_FRAME_AUDIO;
    output->size = size;
    output->bit_info = PJMEDIA_AUDIO_FRAME_REGULAR;
    const opus_packet_bytes packet = packet_of(*output);
    // A packet that can't be judged counts as one without voice.
    if (opus_packet_has_voice(packet, &output->has_voice) != PJ_SUCCESS)
        output->has_voice = false;
    output->inband_fec = opus_packet_has_fec(packet);
    // Measured on the samples that went in, as the packet itself doesn't tell the level.
    output->audio_level = static_cast<uint8_t>(pjmedia_frame_audio_level(&input));
    (output->has_voice ? data->encoded.voice_frames : data->encoded.non_voice_frames)++;
    data->encoded.fec_packets += output->inband_fec;
}

// Returns 1, not PJ_SUCCESS, when a frame was made, and that includes silence that needn't be
// sent. Callers tell the two apart by the output's type.
pj_status_t opus_codec_encode(pjmedia_codec* codec, const pjmedia_frame* input, size_t capacity, pjmedia_frame* output)
{
    constexpr pj_status_t MADE_A_FRAME = 1;
    // With DTX the library gives packets of at most two bytes when nothing has to be sent.
    constexpr int LONGEST_SILENCE = 2;  // bytes

    opus_codec_data* data = data_of(codec);
    const pj_mutex_guard lock(data->encoder_mutex);
    if (!data->encoder || !input->buf || !output->buf)
        return pj_invalid_arg(PJ_EUNKNOWN);
    output->timestamp = input->timestamp;
    // The library wants samples for each channel: 3840 bytes of stereo are 3840 / 2 / 2 = 960,
    // which is 20 ms at 48 kHz. The number must make a frame length that Opus knows, or encoding
    // fails.
    const size_t samples = input->size / sizeof(int16_t) / data->channel_cnt;
    // Both times are taken right around the library's call, so filling the output isn't counted.
    const pj_timestamp start = pj_now();
    const int size = opus_encode(data->encoder, static_cast<const opus_int16*>(input->buf), static_cast<int>(samples),
                                 static_cast<uint8_t*>(output->buf), static_cast<opus_int32>(capacity));
    const pj_timestamp end = pj_now();
    // Negative values are the library's errors. The size is set to 0 so that nobody takes old
    // bytes in the buffer for a packet.
    if (size <= 0) {
        PJ_LOG(1, SENDER, "opus_codec_encode error: %d, num_samples: %zu, output_buf_len: %zu", size, samples,
               capacity);
        output->size = 0;
        output->bit_info = 0;
        return PJ_EUNKNOWN;
    }
    if (size <= LONGEST_SILENCE) {
        fill_silence(data, output);
        return MADE_A_FRAME;
    }
    fill_sound(data, *input, static_cast<size_t>(size), output);
    account_encoding(data, start, end, packet_of(*output));
    return MADE_A_FRAME;
}

// ---- packets that came in ----

/// How long the frames are into which such a packet is split; 0: shorter than any that a stream takes. An encoder makes
/// longer frames out of several short ones now and then. So it stays at the present length wherever that can be.
uint32_t choose_frame_ms(opus_packet_bytes packet, int count, uint32_t present)
{
    // Lengths are compared at 48 kHz whatever the codec's own rate, because there even the
    // shortest Opus frame of 2.5 ms is a whole number of samples, 120.
    constexpr uint32_t CLOCK_KHZ = 48;
    constexpr uint32_t LENGTHS[] = {10, 20, 40, 60};
    const auto coded = static_cast<uint32_t>(opus_packet_get_samples_per_frame(packet.data(), CLOCK_KHZ * 1000));
    const uint32_t total = coded * static_cast<uint32_t>(count);
    // A length fits when it is made of whole coded frames and divides the packet without a rest.
    // For three coded frames of 20 ms, coded is 960 and total 2880: 40 ms fails as 2880 % 1920 is
    // 960, 10 ms fails as 480 % 960 isn't 0, and 20 and 60 ms fit. A length of 0 is sorted out
    // before it is used as a divisor.
    const auto fits = [&](uint32_t msec) {
        const uint32_t wanted = msec * CLOCK_KHZ;
        return wanted > 0 && wanted % coded == 0 && total % wanted == 0;
    };
    if (fits(present))
        return present;
    // The lengths are in rising order, so the first that fits is the shortest. Two coded frames of
    // 2.5 ms make only 5 ms, which none fits, and the result is 0.
    const auto* shortest = std::ranges::find_if(LENGTHS, fits);
    return shortest == std::end(LENGTHS) ? 0 : *shortest;
}

// The frame only points to the buffer and doesn't own it, so it is good for as long as those bytes
// stay unchanged. The other fields of the frame are cleared.
void fill_received(pjmedia_frame* frame, void* buffer, size_t size, size_t capacity, uint64_t timestamp)
{
    *frame = {};
    frame->type = PJMEDIA_FRAME_AUDIO;
    frame->buf = buffer;
    frame->size = size;
    frame->capacity = capacity;
    frame->timestamp.u64 = timestamp;
    frame->bit_info = PJMEDIA_AUDIO_FRAME_REGULAR;
}

/// Each frame becomes a packet of its own, of so many that were coded. One that finds no room is left out.
uint32_t split(opus_codec_data* data, int coded_per_frame, uint32_t capacity, uint64_t timestamp,
               uint32_t samples_per_frame, pjmedia_frame* frames)
{
    // Counts the frames to be made, not the coded ones: six coded frames of 10 ms at two per frame
    // make three of 20 ms.
    const auto total = static_cast<uint32_t>(data->splitter.frame_count() / coded_per_frame);
    if (total > capacity)
        PJ_LOG(2, SENDER, "Warning: received frames per packet don't fit into array: %u", total);
    // The frames are written one behind the other into a single buffer, which the next packet that
    // has to be split overwrites. They must be used before that.
    std::span<uint8_t> room(data->split_frames, OPUS_SPLIT_ROOM);
    uint32_t count = 0;
    for (uint32_t i = 0; i < std::min(total, capacity); i++) {
        size_t size = 0;
        if (data->splitter.write(static_cast<int>(i) * coded_per_frame, coded_per_frame, room, &size) != PJ_SUCCESS)
            continue;
        // Counted apart from i, so that a frame that failed leaves no hole in the array.
        fill_received(&frames[count++], room.data(), size, size,
                      timestamp - uint64_t{total - 1 - i} * samples_per_frame);
        room = room.subspan(size);
    }
    return count;
}

// Two arguments go both ways: frame_ms brings the present frame length and returns the chosen one,
// frame_cnt brings the room in `frames` and returns how many were filled.
pj_status_t opus_codec_parse(pjmedia_codec* codec, void* packet, size_t size, const pj_timestamp* timestamp,
                             uint32_t* frame_ms, uint32_t* frame_cnt, pjmedia_frame* frames)
{
    opus_codec_data* data = data_of(codec);
    if (!packet || !timestamp || !frame_ms || !frame_cnt || *frame_cnt == 0 || !frames || !data->decoder)
        return pj_invalid_arg();
    // Set to 0 at once, so that each failure below reports no frames.
    const uint32_t capacity = std::exchange(*frame_cnt, 0);
    const opus_packet_bytes bytes(static_cast<const uint8_t*>(packet), size);
    const int coded_frames = opus_packet_read(bytes).count;
    const uint32_t length = coded_frames > 0 ? choose_frame_ms(bytes, coded_frames, *frame_ms) : 0;
    if (length == 0)
        return PJ_EINVAL;
    *frame_ms = length;
    const uint32_t samples_per_frame = data->clock_rate * length / 1000;
    // At least 1, since choose_frame_ms takes only lengths made of whole coded frames. At 16 kHz a
    // length of 20 ms is 320 samples; with coded frames of 10 ms, 160 samples each, that makes 2.
    const int coded_per_frame =
        static_cast<int>(samples_per_frame) /
        opus_packet_get_samples_per_frame(bytes.data(), static_cast<opus_int32>(data->clock_rate));
    {
        const pj_mutex_guard lock(data->figures_mutex);
        data->decoded.frames_per_packet = static_cast<uint32_t>(coded_frames / coded_per_frame);
    }
    // The packet is one frame already, so it is handed on without a copy. That frame points into
    // the caller's packet, while split ones point into split_frames.
    if (coded_frames == coded_per_frame) {
        fill_received(frames, packet, size, size, timestamp->u64);
        *frame_cnt = 1;
        return PJ_SUCCESS;
    }

    // The frames of the previous packet are still in the splitter and would otherwise be counted
    // and written again.
    data->splitter.clear();
    if (const pj_status_t status = data->splitter.add(bytes, 0)) {
        PJ_LOG(1, SENDER, "opus_repacketizer_cat error: %d", status);
        return PJ_EINVAL;
    }
    *frame_cnt = split(data, coded_per_frame, capacity, timestamp->u64, samples_per_frame, frames);
    return PJ_SUCCESS;
}

// ---- decoding ----

/// Without a packet, as much sound as there is room for is concealed. Returns the number of samples, or the library's
/// error.
int decode_frame(opus_codec_data* data, opus_packet_bytes packet, bool from_fec, size_t capacity, pjmedia_frame* output)
{
    // Room is counted in samples for each channel: 3840 bytes of stereo hold 960. For concealment
    // and for FEC the library makes as much sound as it is given room for, so the capacity must
    // match the length of the lost frame.
    const size_t room = capacity / data->channel_cnt / sizeof(int16_t);
    return opus_decode(data->decoder, packet.empty() ? nullptr : packet.data(), static_cast<opus_int32>(packet.size()),
                       static_cast<opus_int16*>(output->buf), static_cast<int>(room), from_fec);
}

pj_status_t opus_codec_recover(pjmedia_codec* codec, size_t capacity, pjmedia_frame* output)
{
    opus_codec_data* data = data_of(codec);
    if (!data->decoder || !output || !output->buf)
        return pj_invalid_arg();
    {
        const pj_mutex_guard lock(data->figures_mutex);
        // Counted before the attempt, so failed ones are included.
        data->decoded.plc_cnt++;
    }
    const int samples = decode_frame(data, {}, false, capacity, output);
    output->type = PJMEDIA_FRAME_AUDIO;
    output->has_voice = false;
    // An error is negative and would turn into a huge size, so it becomes 0.
    output->size = static_cast<size_t>(std::max(samples, 0)) * data->channel_cnt * sizeof(int16_t);
    return samples > 0 ? PJ_SUCCESS : PJ_EUNKNOWN;
}

pj_status_t opus_codec_decode(pjmedia_codec* codec, const pjmedia_frame* input, size_t capacity, pjmedia_frame* output)
{
    opus_codec_data* data = data_of(codec);
    if (!data->decoder || !input || !output || !output->buf)
        return pj_invalid_arg();
    const opus_packet_bytes packet = packet_of(*input);
    {
        const pj_mutex_guard lock(data->figures_mutex);
        data->decoded.fec_packets += opus_packet_has_fec(packet);
    }
    const pj_timestamp start = pj_now();
    // An empty packet would make the library conceal, and the result would count as a decoded
    // frame. It is treated as an error here, so it goes to opus_codec_recover and counts as
    // concealed.
    const int samples = packet.empty() ? OPUS_BAD_ARG : decode_frame(data, packet, input->inband_fec, capacity, output);
    const pj_timestamp end = pj_now();
    // Set before the fallback, because opus_codec_recover leaves the timestamp alone.
    output->timestamp = input->timestamp;
    // That function locks figures_mutex itself, so the lock must not be held here; the block above
    // has already let go of it.
    if (samples <= 0)
        return opus_codec_recover(codec, capacity, output);

    output->type = PJMEDIA_FRAME_AUDIO;
    output->size = static_cast<size_t>(samples) * data->channel_cnt * sizeof(int16_t);
    if (opus_packet_has_voice(packet, &output->has_voice) != PJ_SUCCESS)
        output->has_voice = false;
    const pj_mutex_guard lock(data->figures_mutex);
    // Turns samples into milliseconds: 320 at 16 kHz are 320 * 1000 / 16000 = 20.
    data->decoded.audio_ms += static_cast<uint32_t>(samples) * 1000 / data->clock_rate;
    data->decoded.decode_usec += pj_elapsed_usec(&start, &end);
    // Counts frames that were rebuilt out of FEC data, whereas fec_packets counts packets that
    // carry such data, whether or not it was used.
    data->decoded.fec_cnt += input->inband_fec;
    return PJ_SUCCESS;
}

// ---- statistics ----

pj_status_t opus_codec_get_stats(pjmedia_codec* codec, uint32_t directions, pjmedia_codec_stat* out)
{
    // Fills only the directions that were asked for and leaves the rest of `out` untouched. The
    // two locks are taken one after the other, so the halves may be from slightly different
    // moments.
    opus_codec_data* data = data_of(codec);
    if (!out)
        return pj_invalid_arg();
    if (directions & PJMEDIA_DIR_ENCODING) {
        const pj_mutex_guard lock(data->encoder_mutex);
        // Fails the whole call, so when both directions are wanted the decoder's figures aren't
        // filled in either. Those alone can still be read after closing.
        if (!data->encoder)
            return pj_invalid_arg();
        // Brings the average up to now. This changes the totals, so even reading them needs the
        // encoder's lock.
        account_bitrate(data);
        const auto& encoded = data->encoded;
        out->enc.is_valid = true;
        out->enc.avg_encode_time = per_second_of_sound(encoded.encode_usec, encoded.audio_ms);
        out->enc.avg_target_bitrate = average_bitrate(*data);
        out->enc.cur_bitrate = static_cast<uint32_t>(encoder_value(data, OPUS_GET_BITRATE_REQUEST));
        out->enc.complexity = data->complexity.current();
        out->enc.library = data->library;
        out->enc.clock_rate = data->clock_rate;
        out->enc.fec_packets = encoded.fec_packets;
        out->enc.voice_frames = encoded.voice_frames;
        out->enc.non_voice_frames = encoded.non_voice_frames;
        // Index 3 is superwideband; one frame lasts frame_ms.
        out->enc.swb_duration_ms = data->frame_ms * encoded.frames_of_bandwidth[3];
    }
    if (directions & PJMEDIA_DIR_DECODING) {
        const pj_mutex_guard lock(data->figures_mutex);
        const auto& decoded = data->decoded;
        out->dec.avg_decode_time = per_second_of_sound(decoded.decode_usec, decoded.audio_ms);
        out->dec.plc_frames = decoded.plc_cnt;
        out->dec.fec_frames = decoded.fec_cnt;
        out->dec.fec_packets = decoded.fec_packets;
        out->dec.frames_per_packet = decoded.frames_per_packet;
    }
    return PJ_SUCCESS;
}

pj_status_t opus_codec_reset_stats(pjmedia_codec* codec)
{
    opus_codec_data* data = data_of(codec);
    const pj_mutex_guard encoder_lock(data->encoder_mutex);
    data->encoded = {};
    // Starts a new period. Otherwise the time before the reset would be booked into the fresh
    // average.
    data->last_bitrate_change = pj_now();
    const pj_mutex_guard figures_lock(data->figures_mutex);
    // The number of frames in a packet describes the last packet and isn't a sum, so it outlives
    // the reset. The other figures become 0.
    data->decoded = {.frames_per_packet = data->decoded.frames_per_packet};
    return PJ_SUCCESS;
}

// Tells whether the encoder is in a DTX pause at present. Despite the general name it sets
// nothing, and the incoming value isn't read.
pj_status_t opus_codec_ctl(pjmedia_codec* codec, int32_t* value)
{
    opus_codec_data* data = data_of(codec);
    const pj_mutex_guard lock(data->encoder_mutex);
    if (!value || !data->encoder)
        return pj_invalid_arg();
    *value = encoder_value(data, OPUS_GET_IN_DTX_REQUEST);
    return PJ_SUCCESS;
}

// Judges by the packet's bytes alone, so the codec needn't be open. The same goes for
// opus_codec_has_fec.
pj_status_t opus_codec_has_voice(pjmedia_codec*, const pjmedia_frame* frame, bool* out)
{
    return frame && out ? opus_packet_has_voice(packet_of(*frame), out) : pj_invalid_arg();
}

pj_status_t opus_codec_has_fec(pjmedia_codec*, const pjmedia_frame* frame, bool* out)
{
    if (!frame || !out)
        return pj_invalid_arg();
    *out = opus_packet_has_fec(packet_of(*frame));
    return PJ_SUCCESS;
}

// ---- packets that go out ----

constexpr int32_t JOINER = 1;

// Only the lowest bit of `which` counts. Without it the caller gets the splitter, which
// opus_codec_parse clears and fills for its own use, so frames gathered there don't outlast the
// next packet that is split.
opus_packet_builder& builder_of(pjmedia_codec* codec, int32_t which)
{
    return which & JOINER ? data_of(codec)->joiner : data_of(codec)->splitter;
}

// Begins a new packet. Writing doesn't empty a builder, so without this call the old frames would
// go out again. The builders are made by opening, and before that the call is refused.
pj_status_t opus_codec_repack_init(pjmedia_codec* codec, int32_t which)
{
    if (!builder_of(codec, which).is_created())
        return pj_invalid_arg();
    builder_of(codec, which).clear();
    return PJ_SUCCESS;
}

pj_status_t opus_codec_repack_add(pjmedia_codec* codec, int32_t which, const pjmedia_frame* frame, size_t size_limit)
{
    opus_packet_builder& builder = builder_of(codec, which);
    // A size limit is accepted only for the joiner.
    if (!frame || !builder.is_created() || (size_limit != 0 && !(which & JOINER)))
        return pj_invalid_arg();
    // Frames that carry neither flag, such as the silence from opus_codec_encode, are passed over
    // with PJ_EIGNORED, which a caller can tell from a real failure.
    if (!(frame->bit_info & (PJMEDIA_AUDIO_FRAME_FEC_COPY | PJMEDIA_AUDIO_FRAME_REGULAR)))
        return PJ_EIGNORED;
    // A frame of several shorter ones could not be told from its neighbours.
    const opus_packet_bytes packet = packet_of(*frame);
    // A packet of several frames is thus taken only into an empty builder.
    if (builder.frame_count() > 0 && opus_packet_read(packet).count > 1)
        return PJ_EINVALIDOP;
    return builder.add(packet, size_limit);
}

// `size` brings the room in the output's buffer and returns the length of the packet. The output's
// fields are filled even when writing failed, so callers must look at the status.
pj_status_t write_frames(const opus_packet_builder& builder, uint32_t bit_info, int first, int count, size_t* size,
                         pjmedia_frame* output)
{
    const pj_status_t status = builder.write(first, count, {static_cast<uint8_t*>(output->buf), *size}, size);
    output->type = PJMEDIA_FRAME_AUDIO;
    output->size = *size;
    // A result of less than two bytes gets no flags, so opus_codec_repack_add wouldn't take it as
    // sound.
    output->bit_info = *size >= 2 ? bit_info : 0;
    return status;
}

// Writes all that was gathered as one packet. The frames stay in the builder, so they can be
// written again or in ranges.
pj_status_t opus_codec_repack_out(pjmedia_codec* codec, int32_t which, uint32_t bit_info, size_t* size,
                                  pjmedia_frame* output)
{
    const opus_packet_builder& builder = builder_of(codec, which);
    if (!size || !output || !output->buf)
        return pj_invalid_arg();
    return builder.frame_count() == 0 ? PJ_EIGNORED
                                      : write_frames(builder, bit_info, 0, builder.frame_count(), size, output);
}

// `last` is part of the range, and a negative one means up to the end.
pj_status_t opus_codec_repack_out_range(pjmedia_codec* codec, int32_t which, uint32_t bit_info, int32_t first,
                                        int32_t last, size_t* size, pjmedia_frame* output)
{
    const opus_packet_builder& builder = builder_of(codec, which);
    if (!size || !output || !output->buf || first < 0 || (last >= 0 && last < first))
        return pj_invalid_arg();
    if (first >= builder.frame_count())
        return PJ_EINVALIDOP;
    // Trimmed to what is there: of five frames, first 1 and last 3 give end 4 and three frames,
    // while last 9 gives end 5 and four frames.
    const int32_t end = last < 0 ? builder.frame_count() : std::min(last + 1, builder.frame_count());
    return write_frames(builder, bit_info, first, end - first, size, output);
}

// Packs as many frames as fit into `size` bytes, beginning with `first`, and reports the last one.
// To spread the frames over several packets, call it again with `*last` + 1 until PJ_EINVALIDOP
// says that none are left, and set `size` to the full room again each time.
pj_status_t opus_codec_repack_out_fit(pjmedia_codec* codec, int32_t which, uint32_t bit_info, int32_t first,
                                      int32_t* last, size_t* size, pjmedia_frame* output)
{
    const opus_packet_builder& builder = builder_of(codec, which);
    if (!last || !size || !output || !output->buf || first < 0)
        return pj_invalid_arg();
    if (first >= builder.frame_count())
        return PJ_EINVALIDOP;
    int count = 0;
    // Asks for the size of the whole packet with one more frame, as its header grows too and the
    // frames' sizes alone don't add up to it.
    while (first + count < builder.frame_count() && builder.size(first, count + 1) <= *size)
        count++;
    // Not even the first frame fits. `last` and `size` keep their values, so a caller can try
    // again with more room.
    if (count == 0)
        return PJ_ETOOBIG;
    *last = first + count - 1;
    // The last frame is part of the range: first 2 and a count of 3 give 4.
    return write_frames(builder, bit_info, first, count, size, output);
}

}  // namespace

// Callers reach the functions above through this table. `init` has nothing to prepare, since
// opening makes all that the codec needs.
const pjmedia_codec_op OPUS_CODEC_OPERATIONS = {
    .init = [](pjmedia_codec*, pj_pool_t*) -> pj_status_t { return PJ_SUCCESS; },
    .open = opus_codec_open,
    .close = opus_codec_close,
    .modify = opus_codec_modify,
    .parse = opus_codec_parse,
    .encode = opus_codec_encode,
    .decode = opus_codec_decode,
    .recover = opus_codec_recover,
    .get_stats = opus_codec_get_stats,
    .reset_stats = opus_codec_reset_stats,
    .ctl = opus_codec_ctl,
    .has_voice = opus_codec_has_voice,
    .has_fec = opus_codec_has_fec,
    .repack_init = opus_codec_repack_init,
    .repack_add = opus_codec_repack_add,
    .repack_out = opus_codec_repack_out,
    .repack_out_range = opus_codec_repack_out_range,
    .repack_out_fit = opus_codec_repack_out_fit,
};
