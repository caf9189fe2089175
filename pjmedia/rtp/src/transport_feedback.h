#pragma once

/// Transport-wide feedback: which packets of a range arrived, and when. The sender of the packets estimates the
/// bandwidth from it.

#include <vector>

#include <pj/types.h>

/// The body of one feedback packet, that is everything behind its first four bytes. It is made once, either packet by
/// packet for sending or by parse(), and not used again.
class transport_feedback {
public:
    enum status : uint8_t {
        NOT_RECEIVED = 0,
        SMALL_DELTA = 1,  ///< 0 to 255 ticks
        LARGE_DELTA = 2,  ///< or a negative one
    };

    static constexpr int64_t TICK_US = 250;
    static constexpr int64_t BASE_TIME_UNIT_US = 64000;

    uint32_t sender_ssrc = 0;
    uint32_t media_ssrc = 0;
    uint8_t feedback_seq = 0;

    // ---- sending ----

    /// Begins the range. The time is cut to a multiple of BASE_TIME_UNIT_US.
    void set_base(uint16_t seq, int64_t time_us);

    /// Adds a packet behind all others; those that it leaves out count as not received. False when it is not newer than
    /// the last one, or too far from the others in number or time.
    bool add_received_packet(uint16_t seq, int64_t arrival_us);

    /// Writes the body, a multiple of four bytes. Returns its length, 0 when it is empty or does not fit.
    size_t build(uint8_t* buffer, size_t capacity) const;

    // ---- receiving ----

    /// False when the body is damaged, or tells of more than `most` packets; the object is of no use then.
    bool parse(const uint8_t* data, size_t length, size_t most);

    uint16_t base_seq() const { return base_seq_; }
    int64_t base_time_us() const { return base_time_ * BASE_TIME_UNIT_US; }
    /// One for each packet of the range.
    const std::vector<status>& statuses() const { return statuses_; }
    /// One for each received packet: ticks since the one before it, or since the base time.
    const std::vector<int16_t>& deltas() const { return deltas_; }

private:
    uint16_t base_seq_ = 0;
    int64_t base_time_ = 0;     ///< 24 bits of it travel
    int64_t last_time_us_ = 0;  ///< what the deltas add up to
    std::vector<status> statuses_;
    std::vector<int16_t> deltas_;
};
