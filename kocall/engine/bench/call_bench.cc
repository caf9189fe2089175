/// What a whole engine costs in a voice call, beside the parts that it can't do without.

#include <algorithm>
#include <cstdlib>
#include <thread>

#include <pj/log.h>
#include <testing/speech.h>

#include "kocall/engine/bench/bare_call.h"
#include "kocall/engine/test/two_engines.h"
#include "testing/bench/bench.h"

namespace {

constexpr std::chrono::seconds TIME_TO_SETTLE{3}, DURATION{10};

uint64_t monotonic_us()
{
    return static_cast<uint64_t>(clock_microseconds(CLOCK_MONOTONIC));
}

/// A side that is easy to hear: it beeps when a second of the clock begins, which all processes have in common.
void beep(std::span<int16_t> frame, uint32_t clock_rate)
{
    constexpr uint64_t SECOND = 1'000'000, DURATION_US = 100'000;
    const uint64_t now = monotonic_us() % SECOND;
    for (size_t i = 0; i < frame.size(); i++)
        frame[i] = static_cast<int16_t>(now >= DURATION_US ? i % 2 : i * 1000 / clock_rate % 2 ? 8000 : -8000);
}

/// When it hears the beeps, in ms after they were due.
class beep_listener {
public:
    void hear(const std::vector<int16_t>& samples)
    {
        const bool is_loud = std::ranges::any_of(samples, [](int16_t sample) { return std::abs(sample) > 1000; });
        if (is_loud && quiet_frames_ > 10)
            delays_.push_back(static_cast<double>(monotonic_us() % 1'000'000) / 1000);
        quiet_frames_ = is_loud ? 0 : quiet_frames_ + 1;
    }
    double median()
    {
        std::ranges::sort(delays_);
        return delays_.empty() ? 1000 : delays_[delays_.size() / 2];
    }

private:
    int quiet_frames_ = 0;
    std::vector<double> delays_;
};

/// One side speaks and is measured, the other one beeps.
class measured_call : public TwoEngines {
public:
    void TestBody() override
    {
        pj_log_set_level(1);  // the engine has raised it
        const std::vector<int16_t> speech = spoken_words(bare_call::RATE);
        beep_listener ear;
        headset().has_a_clock = true;
        headset().microphone = [&, position = size_t{0}](std::span<int16_t> frame, uint32_t clock_rate) mutable {
            ear.hear(headset().take_played());
            if (!is_caller())
                return beep(frame, clock_rate);
            for (int16_t& sample : frame)
                sample = speech[position++ % speech.size()];
        };
        if (!begin_call())
            std::abort();
        if (is_caller()) {
            measure_work(speech);
            ko_call_end(1);
        }
        if (!carry_until(kCallStateNone))
            std::abort();
        headset().microphone = nullptr;
        if (is_caller()) {
            constexpr double CODEC_MS = 60, DEVICE_MS = 20, JITTER_FRAMES = 3;
            bench_report("a call: from mouth to ear", ear.median(), bench_at_most,
                         DEVICE_MS + CODEC_MS + JITTER_FRAMES * CODEC_MS + DEVICE_MS, "ms");
        }
    }

private:
    /// Both run at the same time, so that they meet the same machine.
    static void measure_work(const std::vector<int16_t>& speech)
    {
        std::this_thread::sleep_for(TIME_TO_SETTLE);
        const double before = process_microseconds();
        const double parts = bare_call(speech).run(DURATION);
        const double engine = process_microseconds() - before - parts;
        const double seconds = std::chrono::duration<double>(DURATION).count();
        bench_report("a call: a whole engine, for a second of talk", engine / seconds, bench_at_most,
                     1.5 * parts / seconds, "us");
    }
};

}  // namespace

BENCH(call)
{
    pj_test_clock.is_used = false;  // else all who wait look at the clock each 2 ms
    measured_call().TestBody();
}
