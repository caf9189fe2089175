/// Microphones and speakers that exist in memory only.

#include "testing/simulated_sound/simulated_sound.h"

#include <algorithm>
#include <cmath>
#include <thread>
#include <utility>

/// An open device.
struct simulated_stream {
    // The first four members are filled by position when open() makes the stream, so their order
    // must match the arguments there.
    const std::string id;
    const device_type type;
    const audio_format format;
    const sound_system::event_callback on_event;

    // For the clock alone.

    std::chrono::system_clock::time_point next_frame = std::chrono::system_clock::now();
    double frames_ahead = 1;  ///< that a speaker asks for: as many as it lately had to play at once
    // Counts from opening, not from start(), and includes lost frames.
    int64_t frames = 0;       ///< so far

    std::mutex mutex{};  ///< guards the rest
    bool is_started = false;
    bool is_gone = false;
    std::vector<int16_t> samples{};  ///< captured and not fetched, or played
    uint32_t room = 0;               ///< of a speaker, in samples of each channel

    // Runs the call under the stream's lock. Once the device is gone the call is skipped, so its
    // outputs stay untouched and the client sees NOT_FOUND.
    template <class Call>
    device_error use(Call call)
    {
        const std::lock_guard lock(mutex);
        if (is_gone)
            return {device_failure::NOT_FOUND, 0, "The device is gone"};
        call();
        return {};
    }
};

namespace {

// The client owns the stream: simulated_sound keeps only a weak pointer, so destroying the client
// closes the device.
class render_client : public audio_render_client {
public:
    explicit render_client(std::shared_ptr<simulated_stream> stream) : stream_(std::move(stream)) {}

    device_error start() override
    {
        return stream_->use([this] { stream_->is_started = true; });
    }
    uint32_t buffer_size() override { return 2 * stream_->format.samples_per_frame; }
    device_error get_room(uint32_t* count) override
    {
        return stream_->use([&] { *count = stream_->room; });
    }
    device_error write(const void* samples, uint32_t count) override
    {
        return stream_->use([&] {
            const auto* first = static_cast<const int16_t*>(samples);
            // The count is per channel: 480 of stereo append 960 values.
            stream_->samples.insert(stream_->samples.end(), first, first + count * stream_->format.channel_count);
            // The count must not exceed the room, or the unsigned number wraps. The room is 0
            // until the started device has had its first tick.
            stream_->room -= count;
        });
    }

private:
    const std::shared_ptr<simulated_stream> stream_;
};

class capture_client : public audio_capture_client {
public:
    explicit capture_client(std::shared_ptr<simulated_stream> stream) : stream_(std::move(stream)) {}

    device_error start() override
    {
        return stream_->use([this] { stream_->is_started = true; });
    }
    uint32_t buffer_size() override { return stream_->format.samples_per_frame; }
    device_error get_packet(const void** samples, uint32_t* count) override
    {
        return stream_->use([&] {
            // Takes everything captured since the last fetch, which may be several frames or none.
            // The packet lives in the client, so the pointer holds until release_packet() or the
            // next fetch, while ticks go on filling the stream.
            packet_ = std::exchange(stream_->samples, {});
            *samples = packet_.data();
            *count = static_cast<uint32_t>(packet_.size()) / stream_->format.channel_count;
        });
    }
    void release_packet() override { packet_.clear(); }

private:
    const std::shared_ptr<simulated_stream> stream_;
    std::vector<int16_t> packet_;
};

}  // namespace

// ---- what the test does ----

void simulated_sound::tick()
{
    // Works on a snapshot, since the tick of a stream takes mutex_ itself.
    for (const auto& stream : open_streams())
        tick(*stream);
}

void simulated_sound::run_by_itself()
{
    constexpr std::chrono::milliseconds STEP{10};
    // The step need not match the frame length: serve() works out from the time whether no frame,
    // one or several are due.
    clock_.emplace([this] { serve(std::chrono::system_clock::now()); }, STEP, STEP);
}

/// On the clock's thread. It may come late, but the devices must not fall behind those of the peer, and a driver that
/// is in time must be heard.
void simulated_sound::serve(std::chrono::system_clock::time_point now)
{
    for (const auto& stream : open_streams()) {
        // A fast clock has shorter frames: 20 ms with an error of 0.0001 become 19.998 ms.
        const auto frame = std::chrono::duration_cast<std::chrono::system_clock::duration>(
            std::chrono::duration<double, std::milli>(stream->format.frame_msec() * (1 - habits.clock_error)));
        // Dividing durations gives whole frames: 45 ms behind with frames of 20 ms means 2 are
        // due.
        const auto due = static_cast<double>((now - stream->next_frame) / frame);
        // Set before the ticks, which derive the speaker's room from it. It jumps up at once and
        // sinks by 2 % a call: after 5 due frames it is 4.9, and from the twelfth call on 3.92, so
        // that a speaker asks for 4 frames instead of 5.
        stream->frames_ahead = std::max({due, 0.98 * stream->frames_ahead, 1.0});
        // Moves on by whole frames instead of jumping to now, so the remainder carries over and
        // lateness doesn't add up.
        for (; stream->next_frame + frame <= now; stream->next_frame += frame) {
            frame_time = stream->next_frame + frame;
            // A lost frame still uses up its time, but causes no event. What was written to a
            // speaker stays queued.
            if (!loses_frame(*stream))
                tick(*stream);
        }
    }
}

bool simulated_sound::loses_frame(simulated_stream& stream) const
{
    const int64_t number = stream.frames++;
    const std::chrono::milliseconds time(number * stream.format.frame_msec());
    // The stall lies at the end of each period. With a period of 1000 ms and a stall of 100 ms, a
    // frame at 940 ms is lost and one at 1000 ms is heard again.
    if (habits.stall_period.count() > 0 && time % habits.stall_period > habits.stall_period - habits.stall)
        return true;
    // With a period of 50 the frames 49, 99 and so on are lost. The check for 0 also keeps the
    // remainder from dividing by zero.
    return stream.type == DEVICE_AUDIO_CAPTURE && habits.lost_period > 0 &&
           number % habits.lost_period == habits.lost_period - 1;
}

void simulated_sound::tick(simulated_stream& stream)
{
    // Needs both locks: the lookup in silent_ may insert an entry, which is false for an id never
    // set.
    const auto is_working = [&] { return stream.is_started && !silent_[stream.id]; };
    {
        const std::lock_guard system(mutex_);
        const std::lock_guard lock(stream.mutex);
        if (!is_working())
            return;
    }
    std::vector<int16_t> frame(stream.format.samples_per_frame * stream.format.channel_count);
    // Runs without locks, so the test's function may call back into this object. Hence the state
    // is checked again afterwards. Without a function the zeros of the frame remain.
    if (stream.type == DEVICE_AUDIO_CAPTURE && microphone)
        microphone(frame, stream.format);
    {
        const std::lock_guard system(mutex_);
        const std::lock_guard lock(stream.mutex);
        if (!is_working())
            return;
        if (stream.type == DEVICE_AUDIO_CAPTURE) {
            stream.samples.insert(stream.samples.end(), frame.begin(), frame.end());
        } else {
            const auto end = stream.samples.begin() + std::min(stream.samples.size(), frame.size());
            // The listener runs under both locks and must not call methods that take them, such as
            // take_played() or those of the client.
            if (listener) {
                std::copy(stream.samples.begin(), end, frame.begin());  // the rest is silence: the driver was late
                listener(frame, stream.format);
            } else {
                // Without a listener no silence is filled in: only samples that were really
                // written are kept.
                played_.insert(played_.end(), stream.samples.begin(), end);
            }
            stream.samples.erase(stream.samples.begin(), end);
            const auto left = static_cast<uint32_t>(stream.samples.size()) / stream.format.channel_count;
            const uint32_t wanted =
                static_cast<uint32_t>(std::ceil(stream.frames_ahead)) * stream.format.samples_per_frame;
            // With frames_ahead at 2.3 and 480 samples a frame, 1440 are wanted; if 480 are left,
            // the room is 960. More left than wanted gives 0 instead of wrapping.
            stream.room = wanted > left ? wanted - left : 0;
        }
    }
    // Called after the locks are released, because a handler may fetch or write samples at once,
    // and that locks the stream.
    stream.on_event();
}

std::vector<int16_t> simulated_sound::take_played()
{
    const std::lock_guard lock(mutex_);
    return std::exchange(played_, {});
}

void simulated_sound::refuse(const std::string& id, device_failure cause)
{
    const std::lock_guard lock(mutex_);
    // Replaces an earlier cause and matters to later openings; streams already open go on.
    refusals_[id] = cause;
}

void simulated_sound::set_silent(const std::string& id, bool is_silent)
{
    const std::lock_guard lock(mutex_);
    silent_[id] = is_silent;
}

void simulated_sound::pull_out(device_type type, const std::string& id)
{
    // The list comes first, so that a driver that reacts to the event by opening the device again
    // no longer finds it.
    list->pull_out(type, id);
    for (const auto& stream : open_streams()) {
        if (stream->id != id)
            continue;
        {
            const std::lock_guard lock(stream->mutex);
            stream->is_gone = true;
        }
        // Wakes the driver, whose next call through use() then fails.
        stream->on_event();
    }
}

bool simulated_sound::is_running(const std::string& id)
{
    for (const auto& stream : open_streams()) {
        const std::lock_guard lock(stream->mutex);
        if (stream->id == id && stream->is_started && !stream->is_gone)
            return true;
    }
    return false;
}

std::vector<std::shared_ptr<simulated_stream>> simulated_sound::open_streams()
{
    const std::lock_guard lock(mutex_);
    std::vector<std::shared_ptr<simulated_stream>> open;
    // Collects the living streams and drops the closed ones in one pass. The strong pointers keep
    // a stream alive for the caller even if its client goes meanwhile.
    std::erase_if(streams_, [&](const std::weak_ptr<simulated_stream>& weak) {
        auto stream = weak.lock();
        if (stream)
            open.push_back(std::move(stream));
        return weak.expired();
    });
    return open;
}

// ---- what drivers do ----

device_error simulated_sound::open(device_type type, const std::string& id, const audio_format& format,
                                   event_callback on_event, std::shared_ptr<simulated_stream>* out)
{
    device_info info;
    if (const device_error error = list->get_device_info(id, type, &info))
        return error;
    // Sleeps before taking the lock, so a slow opening doesn't hold up the other devices.
    std::this_thread::sleep_for(habits.opening);
    const std::lock_guard lock(mutex_);
    // One count for all devices together: with failing_starts at 2, the first two attempts fail
    // and the third gets through. An unknown id returned earlier and doesn't count.
    if (opened_++ < habits.failing_starts)
        return {device_failure::IN_USE, 0, "Not yet"};
    if (const device_failure cause = refusals_[id]; cause != device_failure::NONE)
        return {cause, 0, "Refused"};
    *out = std::make_shared<simulated_stream>(id, type, format, std::move(on_event));
    streams_.push_back(*out);
    return {};
}

device_error simulated_sound::open_render(const std::string& id, const audio_format& format, event_callback on_event,
                                          std::unique_ptr<audio_render_client>* out)
{
    std::shared_ptr<simulated_stream> stream;
    const device_error error = open(DEVICE_AUDIO_PLAYBACK, id, format, std::move(on_event), &stream);
    // On failure the caller's pointer is left as it was.
    if (!error)
        *out = std::make_unique<render_client>(std::move(stream));
    return error;
}

device_error simulated_sound::open_capture(const std::string& id, const audio_format& format, event_callback on_event,
                                           std::unique_ptr<audio_capture_client>* out)
{
    std::shared_ptr<simulated_stream> stream;
    const device_error error = open(DEVICE_AUDIO_CAPTURE, id, format, std::move(on_event), &stream);
    if (!error)
        *out = std::make_unique<capture_client>(std::move(stream));
    return error;
}
