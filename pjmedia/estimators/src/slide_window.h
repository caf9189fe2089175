#pragma once

/// The last samples of something, at most 64.

#include <algorithm>
#include <cstdint>
#include <optional>

#include <pj/status.h>

class slide_window {
public:
    static constexpr uint32_t MAX = 64;

    /// A window of 0 or more than MAX samples takes none.
    explicit slide_window(uint32_t capacity) : capacity_(capacity <= MAX ? capacity : 0)
    {
        if (capacity_ == 0)
            pj_invalid_arg();
    }

    void push(int32_t value);
    uint32_t count() const { return count_; }
    /// The newest sample is of age 0; `age` is below the count.
    int32_t at(uint32_t age) const { return values_[(next_ + capacity_ - 1 - age) % capacity_]; }
    /// 0 without samples, as the next one.
    float average() const { return count_ ? static_cast<float>(sum_) / static_cast<float>(count_) : 0; }
    int32_t min() const { return count_ ? *std::min_element(values_, values_ + count_) : 0; }

private:
    uint32_t capacity_;
    uint32_t count_ = 0;
    uint32_t next_ = 0;
    int64_t sum_ = 0;
    int32_t values_[MAX] = {};
};

/// By how much `values` rose per unit of `times`, over the last `count` samples. None with fewer of them, and when all
/// are of the same time.
std::optional<float> rtt_slope(const slide_window& times, const slide_window& values, uint32_t count);
/// True when in each of the last `count` samples what was sent is at least what was received.
bool is_recent_tx_rate_greater(const slide_window& sent, const slide_window& received, uint32_t count);
