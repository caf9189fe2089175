/// Fits the frames of one port to those of the bridge.

#include "conf_port.h"

#include <algorithm>
#include <numeric>

#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/time.h>
#include <pjmedia/conference.h>
#include <pjmedia/delay_buf.h>
#include <pjmedia/errors.h>
#include <pjmedia/port.h>
#include <pjmedia/resample.h>

namespace {

// Converts sound between the bridge's frame format and a port's, in clock rate, channel count and
// frame length. Creation settles both formats and sets up queues and resamplers only where they
// differ; a queue capacity of zero then tells reading and writing to pass the caller's buffer
// straight through. Reading pulls port frames into one queue, fits their channels, and resamples
// one bridge frame out of it. Writing resamples into the other queue, fits the channels there, and
// hands on whole port frames. Resampling thus happens in the bridge's channel count, and leftovers
// stay queued for the next call.
template <class T>
bool allocate(pj_pool_t* pool, uint32_t count, T** out)
{
    *out = static_cast<T*>(pj_pool_calloc(pool, count, sizeof(T)));
    return *out != nullptr;
}

// Derives the frame length from its duration, rounded to the nearest sample: at 11025 Hz, 19954 us
// give 219.99 and so 220 samples, where cutting off would lose one. A frame may last one second at
// most.
pj_status_t format_of(const pjmedia_port* port, const conf_format& bridge, conf_format* out)
{
    const pjmedia_audio_format_detail& aud = port->info.fmt.aud;
    // Whole microseconds may be a little less than the frame.
    const uint64_t frames = (uint64_t{aud.clock_rate} * aud.frame_time_usec + 500'000) / 1'000'000;
    if (port->info.fmt.detail_type != PJMEDIA_TYPE_AUDIO || frames == 0 || frames > aud.clock_rate ||
        aud.channel_count == 0)
        return pj_invalid_arg();
    // fit_channels can only spread one channel or fold several into one, so two channels against
    // four are refused here.
    if (aud.channel_count != bridge.channel_count && aud.channel_count != 1 && bridge.channel_count != 1)
        return PJMEDIA_ENCCHANNEL;
    *out = {aud.clock_rate, aud.channel_count, static_cast<uint32_t>(frames) * aud.channel_count};
    return PJ_SUCCESS;
}

pj_status_t create_resamplers(pj_pool_t* pool, uint32_t options, conf_port* port)
{
    const conf_format& bridge = port->bridge;
    // Example: a port at 11025 Hz and a bridge frame of 320 samples at 16000 Hz make 220.5,
    // rounded to 221 samples per mix. The resamplers then get 221 * 16000 / 320 = 11050 Hz, at
    // which 221 samples in give exactly 320 out.
    const uint32_t bridge_frames = bridge.samples_per_frame / bridge.channel_count;
    // The port's rate, but for what keeps whole samples going in and out with each frame.
    const auto rate =
        static_cast<uint32_t>((uint64_t{port->frames_per_mix} * bridge.clock_rate + bridge_frames / 2) / bridge_frames);
    const bool is_good = !(options & PJMEDIA_CONF_USE_LINEAR);
    const bool has_large_filter = !(options & PJMEDIA_CONF_SMALL_FILTER);
    // Input is one mix period already fitted to the bridge's channels. If the second resampler
    // fails, this one stays in the record, and conf_port_create destroys it.
    if (const pj_status_t status =
            pjmedia_resample_create(pool, is_good, has_large_filter, bridge.channel_count, rate, bridge.clock_rate,
                                    port->frames_per_mix * bridge.channel_count, &port->rx_resample))
        return status;
    return pjmedia_resample_create(pool, is_good, has_large_filter, bridge.channel_count, bridge.clock_rate, rate,
                                   bridge.samples_per_frame, &port->tx_resample);
}

/// One side gives frames of this length and the other takes frames of that: more than this is never left over.
uint32_t queue_capacity(const conf_port& port)
{
    // With port frames of 480 and 320 per mix, the greatest common divisor is 160 and the room
    // 640: 160 may be left when 480 more arrive. The larger channel count applies because
    // fit_channels works in place, before or after the samples grow.
    const uint32_t port_frames = port.format.samples_per_frame / port.format.channel_count;
    return (port_frames + port.frames_per_mix - std::gcd(port_frames, port.frames_per_mix)) *
           std::max(port.format.channel_count, port.bridge.channel_count);
}

pj_status_t create_conversion(pj_pool_t* pool, uint32_t options, conf_port* port)
{
    const conf_format& format = port->format;
    const conf_format& bridge = port->bridge;
    const uint64_t scaled = uint64_t{format.clock_rate} * (bridge.samples_per_frame / bridge.channel_count);
    port->frames_per_mix = static_cast<uint32_t>((scaled + bridge.clock_rate / 2) / bridge.clock_rate);
    // Equal formats leave both capacities at zero, which selects the direct path. A different
    // frame length alone needs the queues but no resampler.
    if (format.clock_rate == bridge.clock_rate && format.channel_count == bridge.channel_count &&
        format.samples_per_frame == bridge.samples_per_frame)
        return PJ_SUCCESS;

    port->rx.capacity = port->tx.capacity = queue_capacity(*port);
    if (!allocate(pool, port->rx.capacity, &port->rx.samples) || !allocate(pool, port->tx.capacity, &port->tx.samples))
        return PJ_ENOMEM;
    return format.clock_rate != bridge.clock_rate ? create_resamplers(pool, options, port) : PJ_SUCCESS;
}

/// Doubles a single channel, or adds up several into one. Returns the new number of samples.
uint32_t fit_channels(int16_t* samples, uint32_t count, uint32_t from, uint32_t to)
{
    if (from == to)
        return count;
    const uint32_t frames = count / from;
    // Runs from the end because the result overlaps its input: for two channels, sample 1 goes to
    // places 2 and 3 before sample 0 fills 0 and 1. The buffer must have room for the larger
    // result.
    if (from == 1) {
        for (uint32_t i = frames; i-- > 0;)
            std::fill_n(samples + i * to, to, samples[i]);
        return frames * to;
    }
    for (uint32_t i = 0; i < frames; i++) {
        // The channels are added, not averaged, so 20000 and 20000 make 40000 and are cut to
        // 32767. Going forwards is right here, since place i is written only after the samples at
        // i * from and beyond were reached.
        const int sum = std::accumulate(samples + i * from, samples + (i + 1) * from, 0);
        samples[i] = static_cast<int16_t>(std::clamp(sum, -32768, 32767));
    }
    return frames;
}

void drop_eldest(conf_sample_queue* queue, uint32_t count)
{
    // Moves the rest to the front, so the samples in a queue begin at index 0. The count must not
    // exceed what is queued, or the unsigned subtraction wraps.
    std::copy(queue->samples + count, queue->samples + queue->count, queue->samples);
    queue->count -= count;
}

pj_status_t get_frame(pjmedia_port* port, int16_t* samples, uint32_t count, bool* is_audio)
{
    pjmedia_frame frame;
    frame.buf = samples;
    frame.size = frame.capacity = count * sizeof(int16_t);
    const pj_status_t status = pjmedia_port_get_frame(port, &frame);
    *is_audio = frame.type == PJMEDIA_FRAME_AUDIO;
    return status;
}

pj_status_t put_frame(pjmedia_port* port, int16_t* samples, uint32_t count, const pj_timestamp& timestamp)
{
    pjmedia_frame frame;
    frame.type = PJMEDIA_FRAME_AUDIO;
    frame.buf = samples;
    frame.size = frame.capacity = count * sizeof(int16_t);
    frame.timestamp = timestamp;
    return pjmedia_port_put_frame(port, &frame);
}

/// A port that failed to take its frames left some here: the eldest make room.
void append_to_tx(conf_port* port, const int16_t* samples)
{
    const uint32_t channels = port->bridge.channel_count;
    conf_sample_queue& tx = port->tx;
    // Room is needed for the wider of the two forms, since the bridge's channels are written first
    // and folded afterwards. When the port took every whole frame before, what remains fits and
    // nothing is dropped.
    const uint32_t needed = tx.count + port->frames_per_mix * std::max(port->format.channel_count, channels);
    if (needed > tx.capacity)
        drop_eldest(&tx, std::min(needed - tx.capacity, tx.count));

    int16_t* const place = tx.samples + tx.count;
    const uint32_t count = port->frames_per_mix * channels;
    if (port->tx_resample)
        pjmedia_resample_run(port->tx_resample, samples, place);
    else
        std::copy_n(samples, count, place);
    tx.count += fit_channels(place, count, channels, port->format.channel_count);
}

}  // namespace

pj_status_t conf_port_create(pj_pool_t* pool, const conf_format& bridge, uint32_t max_ports, uint32_t resample_options,
                             pjmedia_port* port, const char* name, conf_port** out)
{
    conf_format format = bridge;
    if (port) {
        if (const pj_status_t status = format_of(port, bridge, &format))
            return status;
    }
    // The listener list has one entry for each slot of the bridge. A null port stands for the
    // sound device, which uses the bridge's format and must come with a name, as there is no port
    // to take one from.
    auto* created = pj_pool_new<conf_port>(pool);
    if (!created || !allocate(pool, max_ports, &created->listeners) ||
        !allocate(pool, bridge.samples_per_frame, &created->mix))
        return PJ_ENOMEM;
    created->port = port;
    created->format = format;
    created->bridge = bridge;
    if (name)
        pj_strdup2(pool, &created->name, name);
    else
        pj_strdup(pool, &created->name, &port->info.name);
    if (const pj_status_t status = create_conversion(pool, resample_options, created)) {
        // Releases a resampler that was made before the failure; the memory itself belongs to the
        // pool.
        conf_port_destroy(created);
        return status;
    }
    *out = created;
    return PJ_SUCCESS;
}

void conf_port_destroy(conf_port* port)
{
    // Neither the record nor the pjmedia_port is freed here.
    if (port->delay_buf)
        pjmedia_delay_buf_destroy(port->delay_buf);
    pjmedia_resample_destroy(port->rx_resample);
    pjmedia_resample_destroy(port->tx_resample);
}

pj_status_t conf_port_read(conf_port* port, int16_t* samples, bool* is_audio)
{
    conf_sample_queue& rx = port->rx;
    if (rx.capacity == 0)
        return get_frame(port->port, samples, port->format.samples_per_frame, is_audio);

    const uint32_t needed = port->frames_per_mix * port->bridge.channel_count;
    *is_audio = rx.count > 0;
    // Port frames shorter than a mix period take several rounds, longer ones serve several calls.
    // On failure the frames already queued stay for the next call.
    while (rx.count < needed) {
        int16_t* const place = rx.samples + rx.count;
        bool has_sound = false;
        if (const pj_status_t status = get_frame(port->port, place, port->format.samples_per_frame, &has_sound))
            return status;
        // A frame without sound still takes up its time, and its buffer may hold anything, so
        // zeros go into the queue.
        if (!has_sound)
            std::fill_n(place, port->format.samples_per_frame, int16_t{0});
        *is_audio |= has_sound;
        rx.count +=
            fit_channels(place, port->format.samples_per_frame, port->format.channel_count, port->bridge.channel_count);
    }
    if (port->rx_resample)
        pjmedia_resample_run(port->rx_resample, rx.samples, samples);
    else
        std::copy_n(rx.samples, needed, samples);
    drop_eldest(&rx, needed);
    return PJ_SUCCESS;
}

pj_status_t conf_port_write(conf_port* port, int16_t* samples, const pj_timestamp& timestamp)
{
    const uint32_t size = port->format.samples_per_frame;
    if (port->tx.capacity == 0)
        return put_frame(port->port, samples, size, timestamp);

    append_to_tx(port, samples);
    const uint32_t frame_ms = size * 1000 / port->format.channel_count / port->format.clock_rate;
    pj_timestamp frame_time = timestamp;
    pj_status_t status = PJ_SUCCESS;
    uint32_t taken = 0;
    // Nothing is handed over until a whole port frame has gathered. A frame that the port refuses
    // still counts as taken and is not offered again, but those behind it stay queued.
    for (; status == PJ_SUCCESS && port->tx.count - taken >= size; taken += size) {
        status = put_frame(port->port, port->tx.samples + taken, size, frame_time);
        pj_timestamp_add_msec(&frame_time, frame_ms);
    }
    drop_eldest(&port->tx, taken);
    return status;
}
