/// Mixes what the ports of a call say, for each of them.

#include <pjmedia/conference.h>

#include <algorithm>
#include <span>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/running_stat.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/sync.h>
#include <pj/time.h>
#include <pjmedia/audiodev.h>
#include <pjmedia/delay_buf.h>
#include <pjmedia/errors.h>
#include <pjmedia/port.h>
#include <pjmedia/snd_port.h>

#include "conf_port.h"

// Runs a conference in which each tick of the master port mixes the sound of all sources
// separately for each listener. A request for a playback frame clears the old mixes, reads the
// sources, adds each to its listeners' sums, fills the speaker's frame and then delivers the other
// mixes. A captured frame goes into a delay buffer that the next tick reads, or straight to the
// listeners when there is none. One recursive mutex guards the slots, but is released while a port
// takes a frame, so slots must be looked up again afterwards. Removing a port waits for such a
// delivery to end.
struct pjmedia_conf {
    uint32_t options = 0;
    conf_format format;
    // Its owner points back to this struct, which therefore must stay where it was allocated.
    pjmedia_port master;
    pjmedia_snd_port* snd_port = nullptr;  ///< the bridge's own, if any
    int16_t* samples = nullptr;            ///< one frame, for the thread that mixes

    pj_mutex_t* mutex = nullptr;  ///< guards what is in the slots, too
    std::span<conf_port*> slots;  ///< none where a slot is free
    // The sound slot counts as well.
    uint32_t port_count PJ_GUARDED_BY(mutex) = 0;
    pjmedia_conf_mix_settings settings PJ_GUARDED_BY(mutex);
    // Gets one value per tick: of the sources that had sound, the percentage that was mixed.
    running_stat mixed_percent PJ_GUARDED_BY(mutex);
};

namespace {

constexpr char SENDER[] = "conference";
// The most the microphone's buffer is asked to hold: with frames of 20 ms, 320 ms.
constexpr uint32_t DELAY_FRAMES = 16;
constexpr uint32_t RAMP_MS = 2;

/// Lets go of a mutex that the scope around holds.
class mutex_release {
public:
    // Unlocks one level only, so the mutex, being recursive, must be held just once for others to
    // get in. The destructor locks again on every way out of the scope, which the guard further up
    // relies on.
    explicit mutex_release(pj_mutex_t* mutex) : mutex_(mutex) { pj_mutex_unlock(mutex_); }
    ~mutex_release() { pj_mutex_lock(mutex_); }
    mutex_release(const mutex_release&) = delete;
    mutex_release& operator=(const mutex_release&) = delete;

private:
    pj_mutex_t* mutex_;
};

conf_port* port_in(const pjmedia_conf* conf, int32_t slot) PJ_UNDER(conf->mutex)
{
    return slot >= 0 && static_cast<size_t>(slot) < conf->slots.size() ? conf->slots[slot] : nullptr;
}

// ---- delivery; the mutex is released while the port takes the frame ----

/// A port that still takes another thread's frame misses this one.
pj_status_t deliver(pjmedia_conf* conf, conf_port* port, int16_t* samples, const pj_timestamp& timestamp)
{
    // The test and the setting of the flag both happen under the mutex, so two threads cannot both
    // claim the port. The frame is dropped rather than waited for, which keeps a slow port from
    // holding up the mix.
    if (port->is_taking_frame)
        return PJ_EBUSY;
    port->is_taking_frame = 1;
    pj_status_t status = PJ_SUCCESS;
    {
        const mutex_release released(conf->mutex);
        status = conf_port_write(port, samples, timestamp);
    }
    // By now the mutex is held again. A thread that waits to remove the port must retake it before
    // freeing the record, so the record still exists while notify_all runs.
    port->is_taking_frame = 0;
    port->is_taking_frame.notify_all();
    return status;
}

/// Afterwards nothing uses the port's record, which its owner is about to free.
void wait_until_delivered(pjmedia_conf* conf, conf_port* port)
{
    // The delivering thread needs the mutex to clear its flag, so waiting with it held would never
    // end. The slot must be empty already, or a new delivery could begin meanwhile.
    const mutex_release released(conf->mutex);
    port->is_taking_frame.wait(1);
}

// ---- mixing; under the mutex ----

void add_to_mix(conf_port* sink, std::span<const int16_t> samples)
{
    // The first source overwrites the sums of the last frame, which saves clearing them. Sums have
    // 32 bits and may exceed the 16-bit range until take_mix scales them.
    if (!sink->has_mix) {
        std::ranges::copy(samples, sink->mix);
        sink->has_mix = true;
        return;
    }
    for (size_t i = 0; i < samples.size(); i++)
        sink->mix[i] += samples[i];
}

/// Makes samples of 16 bits from the mix. When it is too loud for them it is turned down within the first milliseconds,
/// which clicks less than at once, and then up again little by little.
void take_mix(const pjmedia_conf* conf, conf_port* sink, int16_t* out)
{
    const std::span<const int32_t> mix(sink->mix, conf->format.samples_per_frame);
    const auto [low, high] = std::ranges::minmax(mix);
    // Gains are in 128ths. A peak of 65534 gives 32767 * 128 / 65534 = 64, half the volume; the
    // louder of the two extremes decides.
    int32_t gain = CONF_FULL_GAIN;
    if (high > INT16_MAX)
        gain = INT16_MAX * CONF_FULL_GAIN / high;
    if (low < INT16_MIN)
        gain = std::min(gain, INT16_MAX * CONF_FULL_GAIN / -low);
    // A falling gain applies at once, a rising one covers about one part in frames_per_sec + 1 of
    // the way. With 50 frames a second, from 64 towards 128: (128 + 50 * 65) / 51 = 66. Adding 1
    // to the old gain makes up for the rounding down, without which 127 would never reach 128.
    if (gain >= sink->mix_gain) {
        const auto frames_per_sec = static_cast<int32_t>(conf->format.clock_rate / conf->format.samples_per_frame);
        gain = (gain + frames_per_sec * (sink->mix_gain + 1)) / (frames_per_sec + 1);
    }
    const auto ramp = static_cast<int32_t>(std::min<size_t>(mix.size(), conf->format.clock_rate * RAMP_MS / 1000));
    // Stores the new gain for the next frame and keeps the difference for the ramp.
    const int32_t change = gain - std::exchange(sink->mix_gain, gain);
    // Starts at the old gain and moves evenly to the new one: from 128 to 64 over 32 samples,
    // number 0 gets 128 and number 16 gets 96. The old gain may be too high for this frame, hence
    // the clamp.
    for (int32_t i = 0; i < ramp; i++) {
        const int32_t scaled = mix[i] * (gain - change * (ramp - i) / ramp) >> CONF_GAIN_SHIFT;
        *out++ = static_cast<int16_t>(std::clamp<int32_t>(scaled, INT16_MIN, INT16_MAX));
    }
    // No clamp is needed here, as the gain is at most what brings the peak down to 32767.
    for (const int32_t sample : mix.subspan(ramp))
        *out++ = static_cast<int16_t>(sample * gain >> CONF_GAIN_SHIFT);
}

// Counts of one tick. Ports without listeners are visited too, while only sources that had sound
// but were left out count as skipped.
struct mix_count {
    uint32_t visited = 0;
    uint32_t mixed = 0;
    uint32_t skipped = 0;
};

/// Whether the port's speaker is silent, as far as that matters. When all others were left out, the last one is heard
/// anyway.
bool is_gated(const pjmedia_conf* conf, const pjmedia_port* port, const mix_count& count) PJ_UNDER(conf->mutex)
{
    if (!conf->settings.only_speaking || conf->port_count <= conf->settings.gate_threshold)
        return false;
    // The port at hand is already in the visited count. In a bridge of four whose sound slot is
    // not read, the third visited port is the last chance for anyone to be heard.
    if (count.mixed == 0 && count.visited == conf->port_count - 1)
        return false;
    // A port that cannot tell whether its speaker is silent is not gated.
    return port->is_speaker_silent && port->is_speaker_silent(port);
}

/// Reads a frame from the port. False when it is not to be mixed.
bool read_source(pjmedia_conf* conf, conf_port* port, mix_count* count) PJ_UNDER(conf->mutex)
{
    // The microphone's buffer is subject to neither the stream limit nor the gate, though it uses
    // up one of the streams once mixed.
    if (port->delay_buf)
        return pjmedia_delay_buf_get(port->delay_buf, conf->samples) == PJ_SUCCESS;

    bool is_audio = false;
    // The port is read before the limits are checked, so a source that is left out still moves on
    // in time and does not return with old sound.
    if (conf_port_read(port, conf->samples, &is_audio) != PJ_SUCCESS || !is_audio)
        return false;
    // Slots are visited in order, so with too many speakers the lower slots win.
    if (count->mixed < conf->settings.max_streams && !is_gated(conf, port->port, *count))
        return true;
    count->skipped++;
    return false;
}

void mix_sources(pjmedia_conf* conf) PJ_UNDER(conf->mutex)
{
    mix_count count;
    // A reference to the slot, next to a copy of its pointer, shows after the read whether the
    // same port is still there.
    for (conf_port*& slot : conf->slots) {
        conf_port* const port = slot;
        // The sound slot has no port, and without a delay buffer there is nothing to read from it.
        if (!port || (!port->port && !port->delay_buf))
            continue;
        count.visited++;
        // A port may leave while it gives a frame.
        if (port->listener_count == 0 || !read_source(conf, port, &count) || slot != port)
            continue;
        count.mixed++;
        // A listed sink is never a free slot, because remove_port takes its number off all lists.
        for (const int32_t sink : std::span(port->listeners, port->listener_count))
            add_to_mix(conf->slots[sink], {conf->samples, conf->format.samples_per_frame});
    }
    // A tick without sound adds nothing to the average, and would divide by zero. Three mixed and
    // two skipped give 60.
    if (count.mixed + count.skipped > 0)
        running_stat_add(&conf->mixed_percent, static_cast<int32_t>(count.mixed * 100 / (count.mixed + count.skipped)));
}

void give_to_speaker(pjmedia_conf* conf, pjmedia_frame* frame) PJ_UNDER(conf->mutex)
{
    // The sound slot can be removed like any other, and the device then gets silence.
    conf_port* speaker = conf->slots[PJMEDIA_CONF_SOUND_SLOT];
    const size_t size = std::min(frame->capacity, conf->format.samples_per_frame * sizeof(int16_t));
    const bool hears = speaker && speaker->has_mix;
    if (hears)
        take_mix(conf, speaker, conf->samples);
    else
        std::fill_n(conf->samples, conf->format.samples_per_frame, int16_t{0});
    std::copy_n(reinterpret_cast<const char*>(conf->samples), size, static_cast<char*>(frame->buf));
    frame->size = size;
    // The buffer holds zeros when nothing was mixed, but the type also tells the device that there
    // was no sound.
    frame->type = hears ? PJMEDIA_FRAME_AUDIO : PJMEDIA_FRAME_NONE;
}

// ---- the master port ----

pj_status_t conf_master_get_frame(pjmedia_port* master, pjmedia_frame* frame)
{
    if (!frame || !frame->buf)
        return pj_invalid_arg();
    auto* conf = static_cast<pjmedia_conf*>(master->owner);
    const pj_mutex_guard lock(conf->mutex);
    for (conf_port* port : conf->slots) {
        if (port)
            port->has_mix = false;
    }
    // All sources are read before any mix is taken, since a sum is complete only after the last of
    // them.
    mix_sources(conf);
    // Comes before the deliveries, during which the mutex is open and the slots may change.
    give_to_speaker(conf, frame);
    const pj_timestamp now = pj_now();                 // the frame's own time is that of the speaker
    for (conf_port*& slot : conf->slots.subspan(1)) {  // a port may leave while another takes its frame
        // A port added during a delivery has no mix yet and waits for the next tick.
        if (!slot || !slot->has_mix)
            continue;
        take_mix(conf, slot, conf->samples);
        // The result is ignored, so a port that is busy or fails does not keep the others from
        // their frames.
        deliver(conf, slot, conf->samples, now);
    }
    return PJ_SUCCESS;
}

pj_status_t conf_master_put_frame(pjmedia_port* master, pjmedia_frame* frame)
{
    auto* conf = static_cast<pjmedia_conf*>(master->owner);
    if (!frame || !frame->buf || frame->size != conf->format.samples_per_frame * sizeof(int16_t))
        return pj_invalid_arg(PJMEDIA_ENCSAMPLESPFRAME);

    const pj_mutex_guard lock(conf->mutex);
    conf_port*& microphone = conf->slots[PJMEDIA_CONF_SOUND_SLOT];
    if (!microphone)
        return PJ_EGONE;
    // With nobody listening the sound is discarded, so the delay buffer does not fill up unread.
    if (microphone->listener_count == 0)
        return PJ_SUCCESS;
    auto* samples = static_cast<int16_t*>(frame->buf);
    if (microphone->delay_buf)
        return pjmedia_delay_buf_put(microphone->delay_buf, samples);
    // Listeners may come and go while one of them takes the frame.
    for (uint32_t i = 0; microphone && i < microphone->listener_count; i++) {
        // The listener without a port is the sound slot itself, which has nothing to deliver to.
        conf_port* listener = conf->slots[microphone->listeners[i]];
        if (listener->port)
            deliver(conf, listener, samples, frame->timestamp);
    }
    return PJ_SUCCESS;
}

pj_status_t conf_master_destroy(pjmedia_port* master)
{
    return pjmedia_conf_destroy(static_cast<pjmedia_conf*>(master->owner));
}

pj_status_t create_master_port(pjmedia_conf* conf)
{
    const pj_str_t name = pj_str_of("Conf");
    conf->master.owner = conf;
    conf->master.get_frame = conf_master_get_frame;
    conf->master.put_frame = conf_master_put_frame;
    conf->master.on_destroy = conf_master_destroy;
    const conf_format& format = conf->format;
    return pjmedia_port_info_init(&conf->master.info, &name, PJMEDIA_SIG_CONF_PORT, format.clock_rate,
                                  format.channel_count, 16, format.samples_per_frame);
}

// ---- ports come and go ----

pj_status_t create_sound_slot(pjmedia_conf* conf, pj_pool_t* pool) PJ_UNDER(conf->mutex)
{
    const conf_format& format = conf->format;
    conf_port* port = nullptr;
    if (const pj_status_t status = conf_port_create(pool, format, static_cast<uint32_t>(conf->slots.size()),
                                                    conf->options, nullptr, "Master/sound", &port))
        return status;
    conf->slots[PJMEDIA_CONF_SOUND_SLOT] = port;
    // Set rather than increased, as this is the first port of a new bridge.
    conf->port_count = 1;
    // Without a delay buffer, mixing passes over this slot and captured frames go to the listeners
    // directly.
    if (conf->options & PJMEDIA_CONF_DIRECT_CAPTURE)
        return PJ_SUCCESS;
    const uint32_t frame_ms = format.samples_per_frame * 1000 / format.channel_count / format.clock_rate;
    return pjmedia_delay_buf_create(pool, "Master/sound", format.clock_rate, format.samples_per_frame,
                                    format.channel_count, DELAY_FRAMES * frame_ms, PJMEDIA_DELAY_BUF_SIMPLE_FIFO,
                                    &port->delay_buf);
}

/// The bridge's own, on the default devices.
pj_status_t create_sound_port(pjmedia_conf* conf, pj_pool_t* pool)
{
    const auto& [clock_rate, channels, samples] = conf->format;
    const pj_status_t status =
        conf->options & PJMEDIA_CONF_NO_MIC
            ? pjmedia_snd_port_create_player(pool, -1, clock_rate, channels, samples, 16, 0, &conf->snd_port)
            : pjmedia_snd_port_create(pool, -1, -1, clock_rate, channels, samples, 16, 0, &conf->snd_port);
    if (status != PJ_SUCCESS)
        return status;
    // The device's name only replaces the label of the slot, so a failure here is no reason to
    // give up.
    pjmedia_aud_dev_info device;
    if (pjmedia_aud_dev_get_info(PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV, &device) == PJ_SUCCESS)
        pj_strdup2(pool, &conf->slots[PJMEDIA_CONF_SOUND_SLOT]->name, device.name);
    // Comes last, because from here on the device's threads may call the master port.
    return pjmedia_snd_port_connect(conf->snd_port, &conf->master);
}

/// Under the mutex. False when the source was not connected to the sink.
bool remove_listener(conf_port* source, int32_t sink)
{
    int32_t* const end = source->listeners + source->listener_count;
    // Connecting refuses duplicates, so at most one entry goes and the count drops by one or zero.
    const bool was_there = std::remove(source->listeners, end, sink) != end;
    source->listener_count -= was_there;
    return was_there;
}

void remove_port(pjmedia_conf* conf, int32_t slot) PJ_UNDER(conf->mutex)
{
    // The order matters. Emptying the slot stops new deliveries, and clearing the lists keeps
    // mixing from following a number to nothing. Only then may the wait open the mutex to other
    // threads, and the record is destroyed after the last delivery.
    conf_port* const port = std::exchange(conf->slots[slot], nullptr);
    conf->port_count--;
    for (conf_port* source : conf->slots) {
        if (source)
            remove_listener(source, slot);
    }
    wait_until_delivered(conf, port);
    conf_port_destroy(port);
}

}  // namespace

pjmedia_conf_mix_settings fill_conf_bridge_params(const ko_media_params& params)
{
    // The values are given by position, so they must follow the order of the fields.
    return {params.max_streams_to_mix_grp_call, params.mix_stream_with_speech_status, params.conf_mix_cnt_limt};
}

pj_status_t pjmedia_conf_create(pj_pool_t* pool, uint32_t max_ports, uint32_t clock_rate, uint32_t channel_count,
                                uint32_t samples_per_frame, uint32_t bits_per_sample, uint32_t options,
                                const pjmedia_conf_mix_settings& settings, pjmedia_conf** out) PJ_UNCHECKED
{
    // A frame must hold whole samples of every channel and last one second at most. The nonzero
    // checks also protect the divisions by rate, channels and frame length further on.
    if (!pool || !out || max_ports == 0 || clock_rate == 0 || channel_count == 0 || samples_per_frame == 0 ||
        samples_per_frame % channel_count != 0 || samples_per_frame > clock_rate * channel_count ||
        bits_per_sample != 16)
        return pj_invalid_arg();
    PJ_LOG(4, SENDER, "Creating conference bridge with %u ports, sampling rate: %u, samples_per_frame: %u", max_ports,
           clock_rate, samples_per_frame);

    auto* conf = pj_pool_new<pjmedia_conf>(pool);
    auto* slots = static_cast<conf_port**>(pj_pool_calloc(pool, max_ports, sizeof(conf_port*)));
    auto* samples = static_cast<int16_t*>(pj_pool_calloc(pool, samples_per_frame, sizeof(int16_t)));
    if (!conf || !slots || !samples)
        return PJ_ENOMEM;
    conf->options = options;
    conf->format = {clock_rate, channel_count, samples_per_frame};
    conf->samples = samples;
    conf->slots = {slots, max_ports};
    conf->settings = settings;
    if (const pj_status_t status = create_master_port(conf))
        return status;
    if (const pj_status_t status = create_sound_slot(conf, pool))
        return status;
    // Must exist before the sound port is connected, since the master port's callbacks lock it.
    // Until then no other thread knows the bridge.
    if (const pj_status_t status = pj_mutex_create_recursive(pool, "conf", &conf->mutex))
        return status;
    if (!(options & PJMEDIA_CONF_NO_DEVICE)) {
        if (const pj_status_t status = create_sound_port(conf, pool)) {
            // Also releases a sound port that was created but could not be connected.
            pjmedia_conf_destroy(conf);
            return status;
        }
    }
    *out = conf;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_conf_destroy(pjmedia_conf* conf)
{
    if (!conf)
        return pj_invalid_arg();
    // The device goes first and without the mutex held: one of its threads may be inside a
    // callback that needs the mutex to finish.
    if (conf->snd_port) {
        pjmedia_snd_port_disconnect(conf->snd_port);
        pjmedia_snd_port_destroy(conf->snd_port);
    }
    {
        // The inner scope ends the lock before the mutex is destroyed.
        const pj_mutex_guard lock(conf->mutex);
        for (size_t slot = 0; slot < conf->slots.size(); slot++) {
            if (conf->slots[slot])
                remove_port(conf, static_cast<int32_t>(slot));
        }
    }
    return pj_mutex_destroy(conf->mutex);
}

pjmedia_port* pjmedia_conf_get_master_port(pjmedia_conf* conf)
{
    // Given out only when the bridge has no device of its own, which would otherwise drive the
    // same port.
    if (conf && conf->options & PJMEDIA_CONF_NO_DEVICE)
        return &conf->master;
    pj_invalid_arg();
    return nullptr;
}

pj_status_t pjmedia_conf_add_port(pjmedia_conf* conf, pj_pool_t* pool, pjmedia_port* port, const char* name,
                                  int32_t* slot)
{
    if (!conf || !pool || !port)
        return pj_invalid_arg();

    conf_port* created = nullptr;
    // Done before locking, so that setting up resamplers does not hold up the mix. It reads only
    // what stays fixed after the bridge is created.
    if (const pj_status_t status = conf_port_create(pool, conf->format, static_cast<uint32_t>(conf->slots.size()),
                                                    conf->options, port, name, &created))
        return status;
    const pj_mutex_guard lock(conf->mutex);
    // Takes the lowest free slot, so the number of a removed port may soon stand for another.
    const auto free_slot = std::ranges::find(conf->slots, nullptr);
    if (free_slot == conf->slots.end()) {
        conf_port_destroy(created);
        return PJ_ETOOMANY;
    }
    *free_slot = created;
    conf->port_count++;
    if (slot)
        *slot = static_cast<int32_t>(free_slot - conf->slots.begin());
    return PJ_SUCCESS;
}

pj_status_t pjmedia_conf_remove_port(pjmedia_conf* conf, int32_t slot)
{
    if (!conf)
        return pj_invalid_arg();
    const pj_mutex_guard lock(conf->mutex);
    if (!port_in(conf, slot))
        return pj_invalid_arg();
    remove_port(conf, slot);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_conf_connect_port(pjmedia_conf* conf, int32_t source, int32_t sink, int32_t level)
{
    // Connections have no level of their own; only 0 is accepted.
    if (!conf || level != 0)
        return pj_invalid_arg();
    const pj_mutex_guard lock(conf->mutex);
    conf_port* from = port_in(conf, source);
    const conf_port* to = port_in(conf, sink);
    if (!from || !to)
        return pj_invalid_arg();
    const std::span listeners(from->listeners, from->listener_count);
    // Connecting twice succeeds without a second entry, which would add the source to the sink's
    // mix twice.
    if (std::ranges::find(listeners, sink) != listeners.end())
        return PJ_SUCCESS;
    // Needs no check for room: the entries are distinct slots, and the list was allocated with one
    // place for each.
    from->listeners[from->listener_count++] = sink;
    PJ_LOG(4, SENDER, "Port %d (%.*s) transmitting to port %d (%.*s)", source, static_cast<int>(from->name.slen),
           from->name.ptr, sink, static_cast<int>(to->name.slen), to->name.ptr);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_conf_disconnect_port(pjmedia_conf* conf, int32_t source, int32_t sink)
{
    if (!conf)
        return pj_invalid_arg();
    const pj_mutex_guard lock(conf->mutex);
    conf_port* from = port_in(conf, source);
    const conf_port* to = port_in(conf, sink);
    if (!from || !to)
        return pj_invalid_arg();
    // Disconnecting what was not connected counts as success.
    if (!remove_listener(from, sink))
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "Port %d (%.*s) stop transmitting to port %d (%.*s)", source, static_cast<int>(from->name.slen),
           from->name.ptr, sink, static_cast<int>(to->name.slen), to->name.ptr);
    // Without listeners the buffer is neither filled nor read. What it still holds is thrown away,
    // or the next listener would first hear old sound.
    if (from->delay_buf && from->listener_count == 0)
        pjmedia_delay_buf_reset(from->delay_buf);
    return PJ_SUCCESS;
}

void pjmedia_conf_set_mix_limits(pjmedia_conf* conf, const pjmedia_conf_mix_settings& settings)
{
    if (!conf) {
        pj_invalid_arg();
        return;
    }
    // The lock keeps the limits from changing in the middle of a tick.
    const pj_mutex_guard lock(conf->mutex);
    conf->settings = settings;
}

void pjmedia_conf_reset_mix_stats(pjmedia_conf* conf)
{
    if (!conf) {
        pj_invalid_arg();
        return;
    }
    const pj_mutex_guard lock(conf->mutex);
    conf->mixed_percent = {};
}

pj_status_t pjmedia_conf_get_avg_mixed_pct(pjmedia_conf* conf, int32_t* percent)
{
    if (!conf || !percent)
        return pj_invalid_arg();
    // Yields -1 until a tick with sound has been counted, also after a reset.
    const pj_mutex_guard lock(conf->mutex);
    *percent = conf->mixed_percent.count != 0 ? conf->mixed_percent.mean : -1;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_conf_get_delay_buf_stats(pjmedia_conf* conf, uint32_t* underflows, uint32_t* overflows)
{
    if (!conf || !underflows || !overflows)
        return pj_invalid_arg();
    const pj_mutex_guard lock(conf->mutex);
    const conf_port* microphone = conf->slots[PJMEDIA_CONF_SOUND_SLOT];
    *underflows = *overflows = 0;
    // With direct capture or no sound slot there is no buffer, and both counts are reported as
    // zero.
    if (!microphone || !microphone->delay_buf)
        return PJ_SUCCESS;
    return pjmedia_delay_buf_get_stats(microphone->delay_buf, underflows, overflows);
}
