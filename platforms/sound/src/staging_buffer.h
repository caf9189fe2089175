#pragma once

/// Sound on its way between a device, which takes and gives pieces of any size, and callbacks that want whole frames.

#include <cstdint>
#include <vector>

/// Counts are samples of each channel. It takes memory only when it is made.
class staging_buffer {
public:
    staging_buffer(uint32_t block_size, uint32_t capacity);

    uint32_t count() const { return count_; }
    uint8_t* front() { return bytes_.data(); }
    /// Where the next samples go; grow() adds what was written there.
    uint8_t* end() { return bytes_.data() + count_ * block_size_; }
    void grow(uint32_t count) { count_ += count; }

    /// Without samples it is silence. When not all has room, the oldest goes: returns how much.
    uint32_t append(const void* samples, uint32_t count);
    void drop(uint32_t count);
    std::vector<uint8_t> take();

private:
    const uint32_t block_size_;
    const uint32_t capacity_;
    std::vector<uint8_t> bytes_;
    uint32_t count_ = 0;
};
