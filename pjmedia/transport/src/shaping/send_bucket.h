#pragma once

/// A budget of bits: so many in a sliding window, and so many in each of its ticks. What was sent in a tick may be sent
/// anew when the window has moved past it.

#include <cstddef>
#include <cstdint>

class send_bucket {
public:
    static constexpr uint32_t MAX_TICKS = 256;

    /// A tick may carry `burst` times its average. The window has 1 to MAX_TICKS ticks.
    send_bucket(uint32_t tick_ms, uint32_t ticks, float burst)
        : tick_us_(tick_ms * int64_t{1000}), ticks_(ticks), burst_(burst)
    {
    }

    /// Begins with most of the window's bits at hand; the others come tick by tick.
    void start(int32_t bits_per_second);
    /// The difference comes, or goes, in the course of the next window.
    void set_rate(int32_t bits_per_second);
    int32_t rate() const { return rate_; }

    void advance(int64_t now_us);
    bool has_room_for(int64_t bits) const;
    /// Also when there is no room.
    void charge(int64_t bits);
    /// Microseconds until there may be room; 0 when there is.
    int64_t time_until_room_for(int64_t bits, int64_t now_us) const;

private:
    int64_t bits_in(double bits_per_second, int64_t ticks) const;

    int64_t tick_us_;
    uint32_t ticks_;
    double burst_;

    int32_t rate_ = 0;
    int64_t max_per_tick_ = 0;
    int64_t available_ = 0;         ///< below 0 after what had to go without room
    int64_t sent_[MAX_TICKS] = {};  ///< by tick, round and round: what becomes available again
    uint32_t current_ = 0;
    int64_t tick_start_us_ = 0;  ///< 0: no tick has begun
};
