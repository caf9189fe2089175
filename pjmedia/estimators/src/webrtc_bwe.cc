/// The receive-side estimators as calls have them: shared by streams and threads, with bounds that follow the streams.

#include <memory>
#include <mutex>
#include <optional>

#include <ko/params/bwe.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>
#include <pjmedia/receive_estimators.h>

#include "path_delay_estimator.h"
#include "rbe_single_stream.h"

namespace {

// Puts two kinds of bandwidth estimator behind the operation tables of an rbwe and its streams. A
// create function chooses the estimator, attach_stream hands out streams, and their operations
// find the way back through the stream's owner. Packets, round-trip times and resets reach the
// estimator under the owner's mutex. The bounds of the streams are summed in the owner, and the
// sum of the minimums is also the floor of a given estimate. An owner without an estimator takes
// the same calls, but estimates nothing.
constexpr char SENDER[] = "bwe_webrtc.cc";

/// Which streams feed an estimator: `bwe_mode`.
enum bwe_mode : int32_t {
    BWE_MODE_AUDIO = 0,
    BWE_MODE_VIDEO = 1,
    BWE_MODE_BOTH = 2,
    BWE_MODE_ALIGNED = 3,   ///< as one stream, on the time that sender reports tell
    BWE_MODE_COMBINED = 4,  ///< one judgement from both
};

/// `action_on_rtp_marker`
enum bwe_marker_action : uint8_t {
    BWE_MARKER_RESETS_TIMESTAMPS = 1,
    BWE_MARKER_RESETS = 2,
};

// In aligned mode the packets of all streams go in under this one SSRC, so that the estimator sees
// a single stream.
constexpr uint32_t ALIGNED_SSRC = 1;

int64_t now_ms()
{
    const pj_timestamp zero;
    const pj_timestamp now = pj_now();
    return static_cast<int64_t>(pj_elapsed_msec64(&zero, &now));
}

struct webrtc_stream : rbwe_stream {
    uint32_t clock_rate = 0;  ///< Hz, of its RTP timestamps
    // The share of this stream in the owner's totals. Configuring and detaching subtract exactly
    // this, so it may change only together with them.
    uint32_t min = 0;
    uint32_t max = 0;
    uint32_t offset = 0;  ///< from its own timestamps to the common ones
};

/// What estimates. The owner serialises its use.
class estimator {
public:
    virtual ~estimator() = default;
    virtual void add_packet(const webrtc_stream& stream, const rbwe_packet_info& packet, int64_t now) = 0;
    virtual void process(int64_t) {}
    virtual std::optional<uint32_t> estimate() = 0;
    virtual void set_estimate(uint32_t bitrate, int64_t now) = 0;
    // False refuses the bounds; the caller then keeps its totals as they were.
    virtual bool set_bounds(uint32_t min, uint32_t max) = 0;
    virtual void set_rtt(uint32_t rtt_ms) = 0;
    virtual void reset() = 0;
    virtual void reset_timestamps() = 0;
    virtual void set_stream_offset(webrtc_stream&, uint32_t, uint32_t) {}
};

/// By RTP timestamps, which all streams have at one frequency here.
class timestamp_estimator : public estimator {
public:
    timestamp_estimator(uint32_t frequency, const ko_bwe_params& params)
        : is_aligned_(params.webrtc.bwe_mode == BWE_MODE_ALIGNED),
          streams_(frequency, {
                                  .reset_forgets_rate = params.webrtc.reset_rcc_on_bwe_reset,
                                  .reset_keeps_detectors = params.webrtc.reset_oud_timestamp_on_bwe_reset,
                                  .combines_streams = params.webrtc.bwe_mode == BWE_MODE_COMBINED,
                                  .new_stream_forgets_rate = params.reset_bwe_on_stream_active,
                              })
    {
    }

    void add_packet(const webrtc_stream& stream, const rbwe_packet_info& packet, int64_t now) override
    {
        // Milliseconds become ticks of the common frequency: at 16,000 Hz, 250 ms are 4000 ticks.
        // Adding the offset wraps at 32 bits, as RTP timestamps do.
        const auto timestamp =
            static_cast<uint32_t>(packet.send_time_ms * streams_.sampling_frequency() / 1000) + stream.offset;
        streams_.add_packet(is_aligned_ ? ALIGNED_SSRC : packet.ssrc, timestamp, packet.size,
                            stream.is_audio && !is_aligned_, packet.arrival_time_ms, now);
    }
    void process(int64_t now) override { streams_.process(now); }
    std::optional<uint32_t> estimate() override { return streams_.latest_estimate(); }
    void set_estimate(uint32_t bitrate, int64_t now) override { streams_.set_estimate(bitrate, now); }
    bool set_bounds(uint32_t min, uint32_t max) override { return streams_.set_min_max(min, max); }
    void set_rtt(uint32_t rtt_ms) override { streams_.set_rtt(rtt_ms); }
    void reset() override { streams_.reset(); }
    void reset_timestamps() override { streams_.reset_timestamps(); }

    /// Moves the stream's timestamps so that they go on where those of the last report, mostly the other stream's, led.
    void set_stream_offset(webrtc_stream& stream, uint32_t ntp_time, uint32_t rtp_timestamp) override
    {
        // Only aligned streams need an offset, and the clock rate is a divisor below.
        if (!is_aligned_ || stream.clock_rate == 0)
            return;
        // The report's timestamp on the common scale: 90,000 ticks of a 90,000 Hz clock become
        // 16,000 at 16,000 Hz. The product is taken in 64 bits, since it would overflow 32.
        const uint32_t common =
            static_cast<uint32_t>(uint64_t{rtp_timestamp} * streams_.sampling_frequency() / stream.clock_rate) +
            stream.offset;
        uint32_t expected = common;
        // The NTP time counts in 1/65536 s, so a difference of 32,768 is half a second, or 8000
        // ticks at 16,000 Hz. For the first report, or one whose time hasn't moved on, expected
        // stays equal to common: the offset is kept and the report becomes the new reference.
        if (last_ntp_time_ != 0 && ntp_time > last_ntp_time_)
            expected = last_timestamp_ + static_cast<uint32_t>(uint64_t{ntp_time - last_ntp_time_} *
                                                               streams_.sampling_frequency() / 65536);
        // Unsigned on purpose of wrapping: where expected lies behind common, the difference wraps
        // and moves the offset back.
        stream.offset += expected - common;
        last_ntp_time_ = ntp_time;
        last_timestamp_ = expected;
    }

private:
    bool is_aligned_;
    rbe_single_stream streams_;
    uint32_t last_ntp_time_ = 0;  ///< of the last sender report; 0: there was none
    uint32_t last_timestamp_ = 0;
};

/// By the times at which packets were sent and came.
class path_estimator : public estimator {
public:
    explicit path_estimator(uint32_t min) { path_->set_min(min); }

    void add_packet(const webrtc_stream&, const rbwe_packet_info& packet, int64_t now) override
    {
        path_->add_packet(packet.send_time_ms, packet.arrival_time_ms, packet.size, now);
    }
    std::optional<uint32_t> estimate() override { return path_->latest_estimate(); }
    void set_estimate(uint32_t bitrate, int64_t now) override { path_->set_estimate(bitrate, now); }
    // Only the minimum counts here; the maximum is ignored and no bounds are refused.
    bool set_bounds(uint32_t min, uint32_t) override
    {
        path_->set_min(min);
        return true;
    }
    void set_rtt(uint32_t rtt_ms) override { path_->set_rtt(rtt_ms); }
    // Destroys the old object and builds a new one in its place, which the optional makes
    // possible.
    void reset() override { path_.emplace(true); }
    void reset_timestamps() override { path_->reset_timestamps(); }

private:
    std::optional<delay_based_bwe> path_{true};
};

struct webrtc_bwe : rbwe {
    std::mutex mutex;                 ///< guards the rest, and the streams
    std::unique_ptr<estimator> impl;  ///< none: nothing is estimated
    // Streams are allocated from it, so it has to outlive them.
    pj_pool_t* pool = nullptr;
    int32_t mode = 0;
    uint8_t marker_action = 0;
    uint32_t no_estimate = 0;  ///< the answer when there is none
    uint32_t min = 0;          ///< what the streams need together
    uint32_t max = 0;
};

/// Calls `use(bwe, estimator)` under the lock, when something is estimated.
template <class Use>
void with_estimator(rbwe* base, Use use)
{
    // The cast holds because BWE_OP is only ever installed by create(), on a webrtc_bwe. The mutex
    // is held while `use` runs and isn't recursive, so `use` must not call an operation that locks
    // it again.
    auto* bwe = static_cast<webrtc_bwe*>(base);
    const std::lock_guard lock(bwe->mutex);
    if (bwe->impl)
        use(*bwe, *bwe->impl);
}

// ---- operations of a stream ----

void webrtc_stream_incoming_packets(rbwe_stream* base, std::span<const rbwe_packet_info> packets)
{
    with_estimator(base->owner, [&](webrtc_bwe&, estimator& impl) {
        // One reading of the clock serves the whole batch.
        const int64_t now = now_ms();
        // A copy, since the span is read-only and the arrival time may be replaced.
        for (rbwe_packet_info packet : packets) {
            // An arrival time of zero or less counts as missing; the packet is then taken to have
            // come now.
            if (packet.arrival_time_ms < 1)
                packet.arrival_time_ms = now;
            impl.add_packet(*static_cast<webrtc_stream*>(base), packet, now);
        }
    });
}

pj_status_t webrtc_stream_configure_bitrates(rbwe_stream* base, uint32_t min, uint32_t max)
{
    auto* stream = static_cast<webrtc_stream*>(base);
    auto* bwe = static_cast<webrtc_bwe*>(base->owner);
    const std::lock_guard lock(bwe->mutex);
    // Swaps this stream's old share for the new one: with a total of 80,000, of which 30,000 are
    // its own, a new minimum of 50,000 makes 100,000.
    const uint32_t total_min = bwe->min - stream->min + min;
    const uint32_t total_max = bwe->max - stream->max + max;
    // The estimator is asked before anything is stored, so after a refusal the totals still equal
    // the sum of the shares. Without an estimator the bounds are stored all the same.
    if (bwe->impl && !bwe->impl->set_bounds(total_min, total_max))
        return -1;
    bwe->min = total_min;
    bwe->max = total_max;
    stream->min = min;
    stream->max = max;
    PJ_LOG(3, SENDER, "BWE: setting bitrates: min=%d/max=%d total min=%d/max=%d", min, max, total_min, total_max);
    return PJ_SUCCESS;
}

/// The estimator's own bounds stay: the next stream sets them.
void webrtc_stream_detach(rbwe_stream* base)
{
    auto* stream = static_cast<webrtc_stream*>(base);
    auto* bwe = static_cast<webrtc_bwe*>(base->owner);
    const std::lock_guard lock(bwe->mutex);
    bwe->min -= stream->min;
    bwe->max -= stream->max;
    // With its shares at zero, a second detach subtracts nothing, and the stream could be
    // configured again.
    stream->min = stream->max = 0;
    PJ_LOG(4, SENDER, "webrtc_bwe_detach_stream %s ", base->is_audio ? "audio" : "video");
}

void webrtc_stream_set_offset(rbwe_stream* base, uint32_t ntp_time, uint32_t rtp_timestamp)
{
    with_estimator(base->owner, [&](webrtc_bwe&, estimator& impl) {
        impl.set_stream_offset(*static_cast<webrtc_stream*>(base), ntp_time, rtp_timestamp);
    });
}

void webrtc_stream_set_bitrate(rbwe_stream* base, uint32_t bitrate)
{
    with_estimator(base->owner, [&](webrtc_bwe&, estimator& impl) {
        const int64_t now = now_ms();
        // This only ever raises the estimate. None at all counts as 0, so that any bitrate above 0
        // is then taken.
        if (impl.estimate().value_or(0) >= bitrate)
            return;
        PJ_LOG(3, SENDER, "Setting WebRTC bwe to %dkbps", bitrate / 1000);
        impl.set_estimate(bitrate, now);
    });
}

constexpr rbwe_stream_op STREAM_OP = {
    .detach = webrtc_stream_detach,
    .set_stream_offset = webrtc_stream_set_offset,
    .incoming_packets = webrtc_stream_incoming_packets,
    .configure_bitrates = webrtc_stream_configure_bitrates,
    .set_bitrate = webrtc_stream_set_bitrate,
};

// ---- operations of the estimator ----

void webrtc_bwe_destroy(rbwe* base)
{
    auto* bwe = static_cast<webrtc_bwe*>(base);
    const std::lock_guard lock(bwe->mutex);
    // Taking the lock first lets a call that is still running finish. Only the estimator is freed;
    // the bwe itself stays in its pool, and later calls find no estimator and do nothing with it.
    bwe->impl.reset();
    PJ_LOG(4, SENDER, "webrtc_bwe_destroy");
}

rbwe_stream* webrtc_bwe_attach_stream(rbwe* base, uint32_t clock_rate, bool is_audio)
{
    auto* bwe = static_cast<webrtc_bwe*>(base);
    // Audio mode turns video streams away and video mode audio ones; the other modes take both.
    // The mode is set in create() and doesn't change afterwards, so it can be read before locking.
    if (bwe->mode == (is_audio ? BWE_MODE_VIDEO : BWE_MODE_AUDIO))
        return nullptr;
    const std::lock_guard lock(bwe->mutex);
    // PJLIB pools don't lock by themselves; under the mutex, two streams attached at once can't
    // allocate at the same time.
    auto* stream = pj_pool_new<webrtc_stream>(bwe->pool);
    if (!stream) {
        PJ_LOG(1, SENDER, "Failed to allocate bwe stream data");
        return nullptr;
    }
    stream->op = &STREAM_OP;
    stream->owner = bwe;
    stream->is_audio = is_audio;
    stream->clock_rate = clock_rate;
    return stream;
}

void webrtc_bwe_update_rtt(rbwe* base, uint32_t rtt_ms)
{
    // A round-trip time of 0 isn't passed on, so the estimator keeps the one it has.
    if (rtt_ms != 0)
        with_estimator(base, [&](webrtc_bwe&, estimator& impl) { impl.set_rtt(rtt_ms); });
}

void webrtc_bwe_process(rbwe* base)
{
    with_estimator(base, [](webrtc_bwe&, estimator& impl) { impl.process(now_ms()); });
}

uint32_t webrtc_bwe_get_estimate(rbwe* base)
{
    // Read without the lock, as it is set before the bwe is handed out.
    uint32_t result = static_cast<webrtc_bwe*>(base)->no_estimate;
    with_estimator(base, [&](webrtc_bwe& bwe, estimator& impl) {
        // The floor applies only to a real estimate: 40,000 with a total minimum of 64,000 gives
        // 64,000, but without an estimate the answer stays no_estimate, however high the minimum.
        if (const std::optional<uint32_t> estimate = impl.estimate())
            result = std::max(*estimate, bwe.min);
    });
    return result;
}

uint32_t webrtc_bwe_get_last_estimate(rbwe* base)
{
    // Answers with the total minimum of the streams and doesn't ask the estimator, so it is 0
    // while no stream has set one.
    auto* bwe = static_cast<webrtc_bwe*>(base);
    const std::lock_guard lock(bwe->mutex);
    return bwe->min;
}

// For callers that already hold the lock, such as the marker's handler, which would block itself
// by calling webrtc_bwe_reset().
void reset(estimator& impl)
{
    PJ_LOG(3, SENDER, "BWE reset");
    impl.reset();
}

void webrtc_bwe_reset(rbwe* base)
{
    with_estimator(base, [](webrtc_bwe&, estimator& impl) { reset(impl); });
}

void webrtc_bwe_on_rx_rtp_marker(rbwe* base)
{
    with_estimator(base, [](webrtc_bwe& bwe, estimator& impl) {
        // With other values, such as 0, a marker changes nothing.
        if (bwe.marker_action == BWE_MARKER_RESETS_TIMESTAMPS) {
            PJ_LOG(4, SENDER, "BWE reset_timestamp");
            impl.reset_timestamps();
        } else if (bwe.marker_action == BWE_MARKER_RESETS) {
            reset(impl);
        }
    });
}

constexpr rbwe_op BWE_OP = {
    .destroy = webrtc_bwe_destroy,
    .attach_stream = webrtc_bwe_attach_stream,
    .update_rtt = webrtc_bwe_update_rtt,
    .process = webrtc_bwe_process,
    .get_estimate = webrtc_bwe_get_estimate,
    .get_last_estimate = webrtc_bwe_get_last_estimate,
    .reset = webrtc_bwe_reset,
    .transport_changed = [](rbwe*) { PJ_LOG(3, SENDER, "BWE transport changed"); },  // goes on as it is
    .on_rx_rtp_marker = webrtc_bwe_on_rx_rtp_marker,
};

webrtc_bwe* create(pj_pool_t* pool, const ko_bwe_params& params, std::unique_ptr<estimator> impl)
{
    // If this fails, the estimator passed in is freed along with the parameter that owns it.
    auto* bwe = pj_pool_new<webrtc_bwe>(pool);
    if (!bwe) {
        PJ_LOG(4, SENDER, "bwe alloc failed");
        return nullptr;
    }
    bwe->op = &BWE_OP;
    bwe->impl = std::move(impl);
    bwe->pool = pool;
    bwe->mode = params.webrtc.bwe_mode;
    bwe->marker_action = params.webrtc.action_on_rtp_marker;
    return bwe;
}

}  // namespace

rbwe* webrtc_bwe_create(pj_pool_t* pool, uint32_t sampling_frequency, const ko_bwe_params& params)
{
    PJ_LOG(4, SENDER, "webrtc_bwe_create sampling_freq %d", sampling_frequency);
    std::unique_ptr<estimator> impl;
    // Other values of bwe_impl still give a usable bwe: it takes streams and sums their bounds,
    // but its estimate is 0.
    if (params.bwe_impl == 2)
        impl = std::make_unique<timestamp_estimator>(sampling_frequency, params);
    return create(pool, params, std::move(impl));
}

rbwe* webrtc_bwe_local_create(pj_pool_t* pool, uint32_t min, const ko_bwe_params& params)
{
    PJ_LOG(4, SENDER, "webrtc_bwe_local_create min_bps %d", min);
    webrtc_bwe* bwe = create(pool, params, std::make_unique<path_estimator>(min));
    // Tells "no estimate" apart from a bitrate, where webrtc_bwe_create() leaves the answer at 0.
    if (bwe)
        bwe->no_estimate = RBWE_NO_ESTIMATE;
    return bwe;
}
