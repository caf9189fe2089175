/// How many bits may go now, and when there may be more.

#include "shaping/send_bucket.h"

#include <algorithm>

#include <pj/log.h>

int64_t send_bucket::bits_in(double bits_per_second, int64_t ticks) const
{
    return static_cast<int64_t>(bits_per_second * static_cast<double>(tick_us_ * ticks) / 1'000'000);
}

void send_bucket::start(int32_t bits_per_second)
{
    rate_ = bits_per_second;
    max_per_tick_ = bits_in(rate_ * burst_, 1);
    const int64_t per_tick = bits_in(rate_, 1);
    const auto held_back = static_cast<int64_t>(static_cast<double>(per_tick) / burst_);
    std::fill_n(sent_, ticks_, held_back);
    sent_[0] = 0;
    current_ = 0;
    available_ = per_tick * ticks_ - held_back * (ticks_ - 1);
    PJ_LOG(4, "ko_traffic_shaper.c",
           "starting traffic shaper in bucket mode: max bits %lld set bits %lld available bits %lld per tick %lld",
           static_cast<long long>(per_tick), static_cast<long long>(held_back), static_cast<long long>(available_),
           static_cast<long long>(max_per_tick_));
}

void send_bucket::set_rate(int32_t bits_per_second)
{
    const int64_t change = bits_in(static_cast<double>(bits_per_second) - rate_, ticks_);
    const int64_t others = ticks_ - 1;
    const int64_t share = others > 0 ? change / others : 0;
    for (uint32_t i = 0; i < ticks_; ++i)
        if (i != current_)
            sent_[i] += share;
    available_ += change - share * others;
    rate_ = bits_per_second;
    max_per_tick_ = bits_in(rate_ * burst_, 1);
}

void send_bucket::advance(int64_t now_us)
{
    if (tick_start_us_ == 0)
        tick_start_us_ = now_us;
    const int64_t passed = (now_us - tick_start_us_) / tick_us_;
    tick_start_us_ += passed * tick_us_;
    for (int64_t i = std::min<int64_t>(passed, ticks_); i > 0; --i) {
        current_ = (current_ + 1) % ticks_;
        available_ += sent_[current_];
        sent_[current_] = 0;
    }
}

bool send_bucket::has_room_for(int64_t bits) const
{
    return bits <= max_per_tick_ - sent_[current_] && bits <= available_;
}

void send_bucket::charge(int64_t bits)
{
    available_ -= bits;
    sent_[current_] += bits;
}

int64_t send_bucket::time_until_room_for(int64_t bits, int64_t now_us) const
{
    if (has_room_for(bits))
        return 0;
    int64_t time = std::max<int64_t>(tick_start_us_ + tick_us_ - now_us, 0);
    int64_t available = available_;
    for (uint32_t i = 1; i < ticks_; ++i) {
        available += sent_[(current_ + i) % ticks_];
        if (available >= bits)
            break;
        time += tick_us_;
    }
    return time;
}
