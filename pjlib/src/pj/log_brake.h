#pragma once

/// Keeps floods out of the log: peers and strangers can make the engine log thousands of lines a second.

#include <atomic>
#include <cstdint>

/// Lines are alike when they have their sender and their format in common. Of a kind, so many may come at once, and so
/// many a second for as long as it lasts; the others are counted. Of a flood nothing more is written until it ends, but
/// how much it was each time that this has doubled. Takes neither a lock nor memory, so threads that meet in a kind may
/// miscount a bit.
class log_brake {
public:
    static constexpr uint32_t MOST_ALIKE = 100;
    static constexpr uint32_t MOST_PER_SECOND = 3;
    static constexpr uint32_t FLOOD_PER_SECOND = 30;

    struct verdict {
        bool is_written = true;
        uint32_t left_out = 0;  ///< of that kind: to be told before the line
    };
    verdict look_at(const char* sender, const char* format);

private:
    struct kind {
        std::atomic<uintptr_t> name{0};  ///< 0: not used yet
        std::atomic<uint32_t> since{0};  ///< seconds on the engine's clock
        std::atomic<uint32_t> count{0};  ///< falls with time
        std::atomic<uint32_t> left_out{0};
        std::atomic<uint32_t> left_out_before{0};  ///< until the last second began
    };
    kind* find(uintptr_t name, uint32_t now);

    kind kinds_[1024];
};
