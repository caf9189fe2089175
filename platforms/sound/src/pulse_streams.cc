/// Open microphones and speakers of the sound server.

#include "pulse_streams.h"

#include <algorithm>
#include <utility>

#include <pj/status.h>

using namespace std::chrono_literals;

namespace {

// Opens playback and record streams on a shared connection to the sound server and offers them as
// device clients. open_client checks the id and format, makes the client and hands it out only
// once the server has accepted its stream. Both kinds of client rest on pulse_stream, which
// creates the library's stream, waits for the server's verdict and runs later calls under the
// library's lock. State changes and buffer events come back through callbacks, and on_event passes
// them to the owner. Streams begin corked, so sound runs only after open and then start.
constexpr auto LONGEST_WAIT = 2s;

/// Sound goes on with another device only when the application says so. Otherwise the stream of a microphone that is
/// pulled out would go on with what the speaker plays.
constexpr auto FLAGS =
    static_cast<pa_stream_flags_t>(PA_STREAM_START_CORKED | PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE);
constexpr uint32_t SERVERS_CHOICE = UINT32_MAX;

// Two locks are at work: the connection's guard covers the library and failure_, while mutex_
// covers only is_settled_, so that open can wait without holding up the library.
class pulse_stream {
public:
    pulse_stream(std::shared_ptr<pulse_connection> connection, const audio_format& format,
                 sound_system::event_callback on_event)
        : connection_(std::move(connection)), format_(format), on_event_(std::move(on_event))
    {
    }
    ~pulse_stream();
    // The library's callbacks keep the address of this object, so it can't be copied.
    pulse_stream(const pulse_stream&) = delete;
    pulse_stream& operator=(const pulse_stream&) = delete;

    /// `connect` gets the new stream.
    template <class Connect>
    device_error open(Connect connect)
    {
        // One limit serves both waits, for the connection and for the stream: together they get
        // two seconds, not two each.
        const pj_time_limit limit(LONGEST_WAIT);
        if (const device_error error = connection_->wait_until_ready(limit))
            return error;
        {
            // The guard must end before the wait below. on_state runs under the same lock and
            // could not settle the stream while it is held here.
            const pulse_connection::guard library(*connection_);
            if (!create() || connect(stream_) < 0)
                return last_error();
        }
        return wait_until_ready(limit);
    }

    device_error start()
    {
        return use([this] {
            // Zero uncorks. An operation only means that the request is on its way: nobody waits
            // for the server's answer, and giving up the reference does not cancel it.
            pa_operation* operation = pa_stream_cork(stream_, 0, nullptr, nullptr);
            if (operation)
                pa_operation_unref(operation);
            return operation != nullptr;
        });
    }

    /// Runs a call of the library, which returns whether it succeeded.
    template <class Call>
    device_error use(Call call)
    {
        // The state is checked under the same lock as the call, so the stream can't fail between
        // the two. Once it has failed, the call is skipped and the stored failure_ comes back each
        // time.
        const pulse_connection::guard library(*connection_);
        return pa_stream_get_state(stream_) == PA_STREAM_READY && call() ? device_error() : last_error();
    }

    pa_stream* get() { return stream_; }
    // Samples are those of each channel: with 16-bit stereo a block is 4 bytes, so 160 samples are
    // 640 bytes.
    uint32_t to_bytes(uint32_t samples) const { return samples * format_.block_size(); }
    uint32_t to_samples(size_t bytes) const { return static_cast<uint32_t>(bytes / format_.block_size()); }
    uint32_t frame_bytes() const { return format_.frame_bytes(); }
    /// What the server made of the wishes for its buffer.
    pa_buffer_attr buffer()
    {
        // The library owns the attributes, so they are copied while the lock is held. They are
        // there only after the stream has opened.
        const pulse_connection::guard library(*connection_);
        return *pa_stream_get_buffer_attr(stream_);
    }

private:
    bool create();
    device_error wait_until_ready(const pj_time_limit& limit);
    void on_state();
    /// Under the library's lock. A stream that has failed has no context any more.
    device_error last_error()
    {
        return failure_ ? failure_ : device_error_from_pulse(pa_context_errno(connection_->context()));
    }

    // Shared, because the destructor still needs the connection's lock.
    const std::shared_ptr<pulse_connection> connection_;
    const audio_format format_;
    const sound_system::event_callback on_event_;
    pa_stream* stream_ = nullptr;
    device_error failure_;  ///< why the device is gone; guarded by the library's lock

    std::mutex mutex_;  ///< guards is_settled_
    std::condition_variable settled_;
    bool is_settled_ = false;  ///< open, or refused
};

/// A server that was slow to open the stream would keep it, and the device with it, for as long as the process runs:
/// only an open one can be closed.
void close_when_settled(pa_stream* stream, void*)
{
    // Gets no pulse_stream, since that may be gone by now. It runs once from the destructor and,
    // if the server has not answered yet, again at each change of state until it has.
    const pa_stream_state_t state = pa_stream_get_state(stream);
    if (state == PA_STREAM_CREATING)
        return;
    // Disconnecting changes the state too. With the callback still set, that would lead back here
    // and give up the reference twice.
    pa_stream_set_state_callback(stream, nullptr, nullptr);
    pa_stream_disconnect(stream);
    pa_stream_unref(stream);
}

pulse_stream::~pulse_stream()
{
    // There is none when the connection was never ready or create() failed.
    if (!stream_)
        return;
    const pulse_connection::guard library(*connection_);
    // These callbacks point to this object, so they are removed under the lock, before its memory
    // goes.
    pa_stream_set_write_callback(stream_, nullptr, nullptr);
    pa_stream_set_read_callback(stream_, nullptr, nullptr);
    // Set before the direct call: a stream that is still being created stays behind with this
    // callback, which closes it later.
    pa_stream_set_state_callback(stream_, close_when_settled, nullptr);
    close_when_settled(stream_, nullptr);
}

bool pulse_stream::create()
{
    // The cast loses nothing, as open_client refuses more than PA_CHANNELS_MAX channels.
    const pa_sample_spec samples{PA_SAMPLE_S16LE, format_.clock_rate, static_cast<uint8_t>(format_.channel_count)};
    pa_proplist* properties = pa_proplist_new();
    pa_proplist_sets(properties, PA_PROP_MEDIA_ROLE, "phone");
    stream_ = pa_stream_new_with_proplist(connection_->context(), "Call", &samples, nullptr, properties);
    // The stream has its own copy of the properties.
    pa_proplist_free(properties);
    if (!stream_)
        return false;

    pa_stream_set_state_callback(
        stream_, [](pa_stream*, void* self) { static_cast<pulse_stream*>(self)->on_state(); }, this);
    // Serves both directions. The size is ignored, because the clients ask for it themselves in
    // get_room() and get_packet(). on_event_ runs with the library's lock held.
    const auto on_buffer = [](pa_stream*, size_t, void* self) { static_cast<pulse_stream*>(self)->on_event_(); };
    pa_stream_set_write_callback(stream_, on_buffer, this);
    pa_stream_set_read_callback(stream_, on_buffer, this);
    return true;
}

void pulse_stream::on_state()
{
    const pa_stream_state_t state = pa_stream_get_state(stream_);
    if (state == PA_STREAM_CREATING)
        return;
    // Kept now, while the stream still has its context; last_error() reads it later.
    if (state != PA_STREAM_READY)
        failure_ = device_error_from_pulse(pa_context_errno(pa_stream_get_context(stream_)));
    {
        const std::lock_guard lock(mutex_);
        is_settled_ = true;
    }
    settled_.notify_all();
    if (state != PA_STREAM_READY)
        on_event_();  // the next call fails
}

device_error pulse_stream::wait_until_ready(const pj_time_limit& limit)
{
    {
        std::unique_lock lock(mutex_);
        // A stream that is still being created at this point is left to close_when_settled, once
        // the destructor has run.
        if (!pj_wait(settled_, lock, limit, [this] { return is_settled_; }))
            return DEVICE_TIMED_OUT;
    }
    // Settled can also mean refused. The empty call turns the state into a result: no error when
    // ready, else failure_.
    return use([] { return true; });
}

// ---- speakers ----

class pulse_playback : public audio_render_client {
public:
    pulse_playback(std::shared_ptr<pulse_connection> connection, const audio_format& format,
                   sound_system::event_callback on_event)
        : stream_(std::move(connection), format, std::move(on_event))
    {
    }

    device_error open(const std::string& id)
    {
        const device_error error = stream_.open([&](pa_stream* stream) {
            pa_buffer_attr wishes;
            // The server's own choice of the start: without one, sound after a gap would be swallowed.
            wishes.maxlength = wishes.prebuf = wishes.minreq = wishes.fragsize = SERVERS_CHOICE;
            // Two frames, so that one can play while the next is on its way. With 20 ms of 16-bit
            // mono at 8000 Hz that is 2 * 320 = 640 bytes, or 40 ms.
            wishes.tlength = 2 * stream_.frame_bytes();
            return pa_stream_connect_playback(stream, id.c_str(), &wishes, FLAGS, nullptr, nullptr);
        });
        // The server may grant another length than the wish, so its answer counts.
        if (!error)
            buffer_size_ = stream_.to_samples(stream_.buffer().tlength);
        return error;
    }

    device_error start() override { return stream_.start(); }
    uint32_t buffer_size() override { return buffer_size_; }

    device_error get_room(uint32_t* count) override
    {
        return stream_.use([&] {
            // The server may ask for more than the target length, hence the cap at buffer_size_
            // below.
            const size_t bytes = pa_stream_writable_size(stream_.get());
            *count = std::min(stream_.to_samples(bytes), buffer_size_);
            // The library reports failure as the largest size_t; *count means nothing then.
            return bytes != static_cast<size_t>(-1);
        });
    }

    device_error write(const void* samples, uint32_t count) override
    {
        return stream_.use([&] {
            // Without a function to free them, the library copies the samples, so the caller may
            // reuse its memory at once. Offset 0 puts them right behind those written before.
            return pa_stream_write(stream_.get(), samples, stream_.to_bytes(count), nullptr, 0, PA_SEEK_RELATIVE) == 0;
        });
    }

private:
    pulse_stream stream_;
    uint32_t buffer_size_ = 0;
};

// ---- microphones ----

class pulse_record : public audio_capture_client {
public:
    pulse_record(std::shared_ptr<pulse_connection> connection, const audio_format& format,
                 sound_system::event_callback on_event)
        : stream_(std::move(connection), format, std::move(on_event))
    {
    }

    device_error open(const std::string& id)
    {
        const device_error error = stream_.open([&](pa_stream* stream) {
            pa_buffer_attr wishes;
            wishes.tlength = wishes.prebuf = wishes.minreq = SERVERS_CHOICE;
            // One frame per piece, so that events come about as often as frames are due.
            wishes.fragsize = stream_.frame_bytes();
            wishes.maxlength = 4 * stream_.frame_bytes();  // else minutes of old sound pile up when nobody takes it
            return pa_stream_connect_record(stream, id.c_str(), &wishes, FLAGS);
        });
        // For recording the size of a piece counts; tlength matters only to playback.
        if (!error)
            buffer_size_ = stream_.to_samples(stream_.buffer().fragsize);
        return error;
    }

    device_error start() override { return stream_.start(); }
    uint32_t buffer_size() override { return buffer_size_; }

    device_error get_packet(const void** samples, uint32_t* count) override
    {
        return stream_.use([&] {
            size_t bytes = 0;
            // An empty buffer gives null and 0 bytes. Null with a size is a gap in the recording,
            // which staging_buffer::append() can take as silence.
            const bool is_read = pa_stream_peek(stream_.get(), samples, &bytes) == 0;
            *count = stream_.to_samples(bytes);
            return is_read;
        });
    }

    void release_packet() override
    {
        // Until this is done, peeking shows the same packet again. The result is ignored, since a
        // failed stream also fails the next get_packet().
        stream_.use([&] { return pa_stream_drop(stream_.get()) == 0; });
    }

private:
    pulse_stream stream_;
    uint32_t buffer_size_ = 0;
};

template <class Client, class Interface>
device_error open_client(std::shared_ptr<pulse_connection> connection, const std::string& id,
                         const audio_format& format, sound_system::event_callback on_event,
                         std::unique_ptr<Interface>* out)
{
    if (id.empty())
        return device_error_from_pulse(PA_ERR_NOENTITY);
    // create() always asks for 16-bit samples, and with no channels the block size that
    // to_samples() divides by would be 0.
    if (format.bits_per_sample != 16 || format.channel_count == 0 || format.channel_count > PA_CHANNELS_MAX)
        return device_error_from_pulse(PA_ERR_NOTSUPPORTED);
    auto client = std::make_unique<Client>(std::move(connection), format, std::move(on_event));
    const device_error error = client->open(id);
    // After an error *out stays as it was, and the client's destructor closes the stream.
    if (!error)
        *out = std::move(client);
    return error;
}

}  // namespace

device_error open_pulse_playback(std::shared_ptr<pulse_connection> connection, const std::string& id,
                                 const audio_format& format, sound_system::event_callback on_event,
                                 std::unique_ptr<audio_render_client>* out)
{
    return open_client<pulse_playback>(std::move(connection), id, format, std::move(on_event), out);
}

device_error open_pulse_record(std::shared_ptr<pulse_connection> connection, const std::string& id,
                               const audio_format& format, sound_system::event_callback on_event,
                               std::unique_ptr<audio_capture_client>* out)
{
    return open_client<pulse_record>(std::move(connection), id, format, std::move(on_event), out);
}
