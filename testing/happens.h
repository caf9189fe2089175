#pragma once

/// Waits for what other threads do.
///
///     ASSERT_TRUE(happens([&] { return frames > 100; })) << frames << " frames";

#include <chrono>
#include <thread>

#include <gtest/gtest.h>

/// By the system's clock, whatever the test does with time. Fails after ten seconds.
template <class IsSo>
testing::AssertionResult happens(IsSo is_so)
{
    constexpr std::chrono::seconds LONGEST{10};
    const auto end = std::chrono::steady_clock::now() + LONGEST;
    while (!is_so()) {
        if (std::chrono::steady_clock::now() > end)
            return testing::AssertionFailure() << "waited in vain ";
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return testing::AssertionSuccess();
}
