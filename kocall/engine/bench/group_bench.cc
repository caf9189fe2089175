/// What an engine does in a call of 32.

#include <algorithm>
#include <cstdio>
#include <thread>

#include <pj/log.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/vid_stream.h>
#include <testing/relay/relay_process.h>

#include "kocall/engine/bench/bare_call.h"
#include "kocall/engine/bench/choir.h"
#include "kocall/engine/test/engine_fixture.h"
#include "reports/call_reports.h"
#include "testing/bench/bench.h"

namespace {

using std::chrono::steady_clock;

constexpr int PEOPLE = 32;
constexpr std::chrono::seconds TIME_TO_SETTLE{3}, DURATION{10};

/// One engine and 31 others, who all speak at once. They know the call's keys from it.
class large_call : relay_process, choir, public engine_fixture {
public:
    explicit large_call(bool has_video) : has_video_(has_video)
    {
        pj_log_set_level(1);  // the engine has raised it
        ko_call_register_feature_query_callback([](ko_platform_features* features) { features->vpx = true; });
        headset().has_a_clock = true;
        headset().microphone = [this, position = size_t{0}](std::span<int16_t> frame, uint32_t) mutable {
            for (int16_t& sample : frame)
                sample = speech[position++ % speech.size()];
        };
    }
    ~large_call() override
    {
        end_calls();
        headset().microphone = nullptr;
    }
    void TestBody() override {}

    void begin()
    {
        const std::string video = has_video_ ? "<video enc='vp8' dec='VP8'/>" : "";
        receive_offer("<offer call-id='A' call-creator='200@@'><audio enc='opus' rate='16000'/>" + video +
                      group_info(0, "receipt") + SETTINGS + "</offer>");
        ko_call_accept();
        receive_message("<group_update call-id='A'>" + group_info(1, "connected") + relays() + "</group_update>",
                        "A@call");
    }

    std::vector<singer> others() const
    {
        std::vector<singer> all;
        const ko_stream_mutex_guard lock;
        for (const ko_call_participant* each : ko_participants(ctx()->group_call)) {
            if (each->info.is_self)
                continue;
            singer& next = all.emplace_back();
            next.voice = each->device.ssrcs.audio.media;
            next.video = each->device.ssrcs.video[0].media;
            std::copy_n(each->keys.e2e_key, sizeof next.key, next.key);
        }
        return all;
    }
    /// They begin, which makes the call active. What they send goes to the second port, too.
    void let_sing(const std::vector<singer>& singers, uint16_t second_port = 0)
    {
        song all = {
            .count = singers.size(), .has_pictures = has_video_, .relay_port = udp_port, .second_port = second_port};
        std::ranges::copy(singers, all.singers);
        std::snprintf(all.token, sizeof all.token, "%s", relay_client_token("A", "choir", PEOPLE - 1).c_str());
        sing(all);
        if (!happens([] { return ko_call_get_call_state() == kCallStateCallActive; }))
            std::abort();
    }

    static bool sees_everybody()
    {
        const ko_stream_mutex_guard lock;
        for (const ko_call_participant* each : ko_participants(ctx()->group_call)) {
            pjmedia_vid_stream_stat stat;
            pjmedia_vid_stream* const stream = each->media->vid_stream_slot[0].vid_stream;
            if (!each->info.is_self &&
                (pjmedia_vid_stream_get_stream_stat(stream, &stat) != PJ_SUCCESS || stat.dec.decoded.count == 0))
                return false;
        }
        return true;
    }

    /// The ms for which a report at the end of the call holds the engine's mutexes.
    static double report()
    {
        clear();
        const ko_stream_mutex_guard lock;
        const auto start = steady_clock::now();
        prepare_ko_call_fieldstats(ctx(), kReportCallEnd);
        return std::chrono::duration<double, std::milli>(steady_clock::now() - start).count();
    }

    const std::vector<int16_t> speech = spoken_words(bare_call::RATE);

private:
    static constexpr char SETTINGS[] = "<voip_settings uncompressed='1'>\"{}\"</voip_settings>";

    std::string group_info(int transaction_id, const std::string& own_state) const
    {
        std::string text = "<group_info media='" + std::string(has_video_ ? "video" : "audio") + "' transaction-id='" +
                           std::to_string(transaction_id) + "' rekey='" + std::to_string(transaction_id) + "'>";
        for (int i = 0; i < PEOPLE; i++) {
            const std::string user = std::to_string((i + 1) * 100);
            text += "<user jid='" + user + "@@' state='" + (i == 0 ? own_state : "connected") + "'><device jid='" +
                    user + (i == 0 ? ".0:1" : "") + "@@' pid='" + std::to_string(i) + "'/></user>";
        }
        return text + "</group_info>";
    }
    std::string relays() const
    {
        char address[13];
        std::snprintf(address, sizeof address, "7F000001%04X", udp_port);
        return "<relay call-id='A' transaction-id='1' self_pid='0'><token>\"" + relay_client_token("A", "self", 0) +
               "\"</token><te2 relay_id='0' token_id='0'>" + address + "</te2></relay>" + SETTINGS;
    }

    bool has_video_;
};

}  // namespace

/// The engine and the least program get the same packets at the same time.
BENCH(large_call_voices)
{
    pj_test_clock.is_used = false;
    large_call call(false);
    call.begin();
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
    large_call call(true);
    call.begin();
    call.let_sing(call.others());
    if (!happens([] { return large_call::sees_everybody(); }))
        std::abort();
    std::vector<double> times;
    for (int i = 0; i < REPORTS; i++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(37));  // at any moment between two pictures
        times.push_back(large_call::report());
    }
    std::ranges::sort(times);
    bench_report("a report on a call of 32 with pictures", times[REPORTS / 2], bench_at_most, 5, "ms");

    const auto start = steady_clock::now();
    ko_call_end(1);
    bench_report("ending that call", std::chrono::duration<double, std::milli>(steady_clock::now() - start).count(),
                 bench_at_most, 100, "ms");
}
