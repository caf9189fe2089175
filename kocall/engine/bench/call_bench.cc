/// What a whole engine costs in a voice call, beside the parts that it can't do without.

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <memory>
#include <thread>

#include <netinet/in.h>
#include <sys/socket.h>

#include <opus/opus.h>

#include <pj/log.h>
#include <pjmedia/echo.h>
#include <testing/speech.h>
#include <testing/test_pool.h>

#include "kocall/engine/test/two_engines.h"
#include "pjmedia/codecs/bench/turns.h"
#include "testing/bench/bench.h"
#include "testing/bench/srtp_library.h"

namespace {

constexpr uint32_t RATE = 16000, DEVICE_FRAME = RATE / 50;
constexpr int FRAME = RATE * 60 / 1000;  // of the codec
constexpr std::chrono::seconds TIME_TO_SETTLE{3}, DURATION{10};

/// The least that one side can do: Opus, the echo canceller and SRTP, on the threads of a speaker, a microphone and a
/// socket, each of which wakes up when a real one does. It talks to itself.
class bare_call {
public:
    explicit bare_call(const std::vector<int16_t>& speech) : speech_(speech)
    {
        int error = 0;
        encoder_ = opus_encoder_create(RATE, 1, OPUS_APPLICATION_VOIP, &error);
        opus_encoder_ctl(encoder_, OPUS_SET_SIGNAL(OPUS_SIGNAL_VOICE));
        opus_encoder_ctl(encoder_, OPUS_SET_INBAND_FEC(1));
        opus_encoder_ctl(encoder_, OPUS_SET_COMPLEXITY(1));
        opus_encoder_ctl(encoder_, OPUS_SET_BITRATE(25000));
        decoder_ = opus_decoder_create(RATE, 1, &error);
        const pjmedia_echo_settings settings = {.options = PJMEDIA_ECHO_USE_SW_ECHO | PJMEDIA_ECHO_SUPPORTED,
                                                .algorithm = PJMEDIA_ECHO_CLASSIC,
                                                .noise_suppression = true};
        pjmedia_echo_create2(pool_, RATE, 1, DEVICE_FRAME, 200, &settings, &echo_);

        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address;
        bind(socket_, reinterpret_cast<sockaddr*>(&address), length);
        getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &length);
        if (connect(socket_, reinterpret_cast<sockaddr*>(&address), length) != 0)
            std::abort();
    }
    ~bare_call()
    {
        close(socket_);
        opus_encoder_destroy(encoder_);
        opus_decoder_destroy(decoder_);
        pjmedia_echo_destroy(echo_);
        srtp_dealloc(sending_);
        srtp_dealloc(receiving_);
    }
    bare_call(const bare_call&) = delete;

    /// The microseconds that its threads worked.
    double run(std::chrono::seconds duration)
    {
        std::atomic<double> total = 0;
        const auto measured = [&](auto work) {
            return std::thread([&total, work] {
                const double start = thread_microseconds();
                work();
                total += thread_microseconds() - start;
            });
        };
        const auto end = std::chrono::steady_clock::now() + duration;
        const auto each_frame = [end](auto work) {
            int frame = 0;
            for (auto next = std::chrono::steady_clock::now(); next < end; next += std::chrono::milliseconds(20)) {
                std::this_thread::sleep_until(next);
                work(frame++ % DEVICE_FRAMES);
            }
        };
        std::thread speaker = measured([&] { each_frame([this](int part) { play(part); }); });
        std::thread microphone = measured([&] { each_frame([this](int part) { capture(part); }); });
        std::thread network = measured([this] { receive(); });
        speaker.join();
        microphone.join();
        shutdown(socket_, SHUT_RDWR);
        network.join();
        return total;
    }

private:
    static constexpr int DEVICE_FRAMES = 3, HEADER = 12;
    struct packet {
        uint8_t bytes[1500] = {};
        int size = 0;
    };

    void play(int part)
    {
        if (part == 0) {
            const std::lock_guard lock(mutex_);
            const uint8_t* payload = arrived_.size > HEADER ? arrived_.bytes + HEADER : nullptr;
            bench_keep(opus_decode(decoder_, payload, payload ? arrived_.size - HEADER : 0, heard_, FRAME, 0));
        }
        pjmedia_echo_playback(echo_, heard_ + part * DEVICE_FRAME);
    }
    void capture(int part)
    {
        bool flag = false;
        std::copy_n(&speech_[position_], DEVICE_FRAME, said_ + part * DEVICE_FRAME);
        position_ = (position_ + DEVICE_FRAME) % (speech_.size() - DEVICE_FRAME);
        pjmedia_echo_capture(echo_, said_ + part * DEVICE_FRAME, &flag);
        if (part < DEVICE_FRAMES - 1)
            return;
        packet out;
        bench_make_packet(out.bytes);
        out.size = HEADER + opus_encode(encoder_, said_, FRAME, out.bytes + HEADER, BENCH_PACKET_SIZE);
        srtp_protect(sending_, out.bytes, &out.size);
        send(socket_, out.bytes, static_cast<size_t>(out.size), 0);
    }
    void receive()
    {
        packet in;
        while ((in.size = static_cast<int>(recv(socket_, in.bytes, sizeof in.bytes, 0))) > 0) {
            srtp_unprotect(receiving_, in.bytes, &in.size);
            const std::lock_guard lock(mutex_);
            arrived_ = in;
        }
    }

    const std::vector<int16_t>& speech_;
    size_t position_ = 0;
    test_pool pool_;
    OpusEncoder* encoder_ = nullptr;
    OpusDecoder* decoder_ = nullptr;
    pjmedia_echo_state* echo_ = nullptr;
    srtp_t sending_ = bench_make_srtp_session(ssrc_any_outbound);
    srtp_t receiving_ = bench_make_srtp_session(ssrc_any_inbound);
    const int socket_ = socket(AF_INET, SOCK_DGRAM, 0);
    int16_t said_[FRAME] = {}, heard_[FRAME] = {};
    std::mutex mutex_;  ///< guards the next
    packet arrived_;
};

uint64_t nanoseconds_of(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return static_cast<uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(now.tv_nsec);
}
double process_microseconds()
{
    return static_cast<double>(nanoseconds_of(CLOCK_PROCESS_CPUTIME_ID)) / 1000;
}
uint64_t monotonic_us()
{
    return nanoseconds_of(CLOCK_MONOTONIC) / 1000;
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
        pj_log_set_level(1);
        const std::vector<int16_t> speech = spoken_words(RATE);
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
