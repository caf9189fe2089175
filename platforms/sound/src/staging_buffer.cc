/// Sound on its way between a device and callbacks that want whole frames.

#include "staging_buffer.h"

#include <algorithm>
#include <cstring>
#include <utility>

// Keeps samples at the start of a block of fixed size: append adds behind them, drop moves the
// rest to the front, and take gives the memory away, so nothing can be added afterwards.
staging_buffer::staging_buffer(uint32_t block_size, uint32_t capacity)
    : block_size_(block_size), capacity_(capacity), bytes_(size_t{capacity} * block_size)
{
}

uint32_t staging_buffer::append(const void* samples, uint32_t count)
{
    const uint32_t kept = std::min(count, capacity_);
    // With room for 320 and 100 held, 400 new ones give kept 320 and overflow 100; the result is
    // 100 + 400 - 320 = 180 lost.
    const uint32_t overflow = std::max(count_ + kept, capacity_) - capacity_;
    drop(overflow);
    if (samples)
        memcpy(end(), static_cast<const uint8_t*>(samples) + (count - kept) * block_size_, kept * block_size_);
    else
        memset(end(), 0, kept * block_size_);
    count_ += kept;
    return overflow + count - kept;
}

void staging_buffer::drop(uint32_t count)
{
    count_ -= count;
    // The two ranges may overlap, which memcpy does not allow.
    memmove(front(), front() + count * block_size_, count_ * block_size_);
}

std::vector<uint8_t> staging_buffer::take()
{
    bytes_.resize(count_ * block_size_);
    count_ = 0;
    return std::exchange(bytes_, {});
}
