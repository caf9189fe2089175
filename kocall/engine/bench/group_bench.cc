/// What an engine does in a call of 32.

#include <algorithm>
#include <thread>

#include <pj/log.h>

#include "kocall/engine/bench/bare_call.h"
#include "kocall/engine/test/large_call.h"
#include "reports/call_reports.h"
#include "testing/bench/bench.h"

namespace {

constexpr int PEOPLE = 32;
constexpr std::chrono::seconds TIME_TO_SETTLE{3}, DURATION{10};

class measured_call : public large_call {
public:
    explicit measured_call(bool has_video) : large_call(PEOPLE, has_video)
    {
        pj_log_set_level(1);  // the engine has raised it
        headset().microphone = [this, position = size_t{0}](std::span<int16_t> frame, uint32_t) mutable {
            for (int16_t& sample : frame)
                sample = speech[position++ % speech.size()];
        };
    }

    ~measured_call() override { end_calls(); }  // before the words go

    /// The ms for which a report at the end of the call holds the engine's mutexes.
    static double report()
    {
        clear();
        const ko_stream_mutex_guard lock;
        return milliseconds_of([] { prepare_ko_call_fieldstats(ctx(), kReportCallEnd); });
    }
    static double milliseconds_of(void (*work)())
    {
        const auto start = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    }

    const std::vector<int16_t> speech = spoken_words(bare_call::RATE);
};

}  // namespace

/// The engine and the least program get the same packets at the same time.
BENCH(large_call_voices)
{
    pj_test_clock.is_used = false;
    measured_call call(false);
    call.come_in();
    const auto others = call.others();
    std::vector<bare_call::peer> voices;
    for (const auto& each : others)
        voices.push_back({each.voice, each.key});
    bare_call parts(call.speech, voices);
    call.let_sing(others, parts.port());
    std::this_thread::sleep_for(TIME_TO_SETTLE);
    const double before = process_microseconds();
    const double least = parts.run(DURATION);
    const double engine = process_microseconds() - before - least;
    const double seconds = std::chrono::duration<double>(DURATION).count();
    bench_report("a call of 32 who all speak, for a second", engine / seconds, bench_at_most, 1.5 * least / seconds,
                 "us");
}

BENCH(large_call_pictures)
{
    constexpr int REPORTS = 25;
    pj_test_clock.is_used = false;
    measured_call call(true);
    call.come_in();
    call.let_sing();
    if (!happens([] { return large_call::sees_everybody(); }))
        std::abort();
    std::vector<double> times;
    for (int i = 0; i < REPORTS; i++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(37));  // at any moment between two pictures
        times.push_back(measured_call::report());
    }
    std::ranges::sort(times);
    bench_report("a report on a call of 32 with pictures", times[REPORTS / 2], bench_at_most, 5, "ms");
    bench_report("ending that call", measured_call::milliseconds_of([] { ko_call_end(1); }), bench_at_most, 100, "ms");
}
