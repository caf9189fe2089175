/// What a whole engine costs in a video call, beside coding the same pictures and sound.

#include <cstdlib>
#include <thread>

#include <pthread.h>

#include <pjmedia/vid_stream.h>
#include <testing/speech.h>

#include "kocall/engine/bench/bare_call.h"
#include "kocall/engine/test/two_engines.h"
#include "pjmedia/codecs/test/video_codec.h"
#include "state/group_call.h"

namespace {

constexpr int WIDTH = 640, HEIGHT = 360, PICTURES_A_SECOND = 30;
// The camera films for 5 + 10 + 1 s. The margin covers the set-up between settling and measuring,
// and keeps the camera's thread alive until its clock has been read for the last time.
constexpr std::chrono::seconds TIME_TO_SETTLE{5}, DURATION{10}, MARGIN{1};

using film = std::vector<i420_picture>;

film make_film()
{
    film pictures;
    // 90 pictures, numbers 0 to 89. The loop after it adds 88 down to 1, which makes 178; neither
    // end comes twice in a row when the film starts over.
    for (int number = 0; number < 3 * PICTURES_A_SECOND; number++)
        pictures.push_back(moving_picture(WIDTH, HEIGHT, number));
    // It goes back the same way, so that it can begin anew without a jump.
    for (size_t i = pictures.size() - 1; i-- > 1;)
        pictures.push_back(pictures[i]);
    return pictures;
}

template <class Work>
void for_each_picture(const film& pictures, std::chrono::seconds duration, Work&& work)
{
    const auto end = std::chrono::steady_clock::now() + duration;
    size_t number = 0;
    // The step is 33,333 us, so 10 s hold about 300 pictures. Whoever falls behind doesn't skip
    // any: sleep_until() returns at once until the lag is made up.
    for (auto next = std::chrono::steady_clock::now(); next < end;
         next += std::chrono::microseconds(std::chrono::seconds(1)) / PICTURES_A_SECOND) {
        std::this_thread::sleep_until(next);
        work(pictures[number++ % pictures.size()]);
    }
}

/// Codes pictures with the engine's settings.
class bare_film {
public:
    explicit bare_film(const pjmedia_vid_codec_param& settings)
        : format_(settings.enc_fmt.id), encoder_(format_), decoder_(format_)
    {
        // The settings have to be in place before open().
        encoder_.param = settings;
        encoder_.param.stream_id = 1;  // the engine has the encoder of the first stream
        if (encoder_.open() || decoder_.open())
            std::abort();
    }
    /// The microseconds that it takes.
    double run(const film& pictures, std::chrono::seconds duration)
    {
        // Encoder and decoder are called on this thread, whose clock therefore counts both.
        const double start = thread_microseconds();
        for_each_picture(pictures, duration, [this](const i420_picture& picture) {
            coded_picture coded = encoder_.encode(picture);
            decoder_.read(format_, coded);
            decoder_.take(coded);
        });
        return thread_microseconds() - start;
    }

private:
    // Declared before the encoder and the decoder, which are constructed from it.
    uint32_t format_;
    video_encoder encoder_;
    video_decoder decoder_;
};

/// Both sides speak, and show the same film. One of them is measured.
class measured_video_call : public TwoEngines {
public:
    // Runs on both sides. Each films and speaks, but only the caller measures and hangs up; the
    // other one waits until the call is over.
    void TestBody() override
    {
        // The width and the rate repeat WIDTH and PICTURES_A_SECOND as text, so they have to
        // change together.
        further_settings =
            R"(, "vid_rc": {"max_encode_width": "640", "max_fps": "30", "min_target_bitrate": "1000000"})";
        simulated_video_driver::usual_height = HEIGHT;
        const std::vector<int16_t> speech = spoken_words(bare_call::RATE);
        headset().has_a_clock = true;
        headset().microphone = [&, position = size_t{0}](std::span<int16_t> frame, uint32_t) mutable {
            for (int16_t& sample : frame)
                sample = speech[position++ % speech.size()];
        };
        const film pictures = make_film();
        if (!begin_call(true))
            std::abort();
        std::thread camera([&] { for_each_picture(pictures, TIME_TO_SETTLE + DURATION + MARGIN, show); });
        if (is_caller())
            measure_work(pictures, speech, &camera);
        // The thread reads `pictures` and feeds the engine's camera, so it is done before the call
        // ends.
        camera.join();
        if (is_caller())
            ko_call_end(1);
        if (!carry_until(kCallStateNone))
            std::abort();
        // The function refers to `speech`, which is gone when this method returns.
        headset().microphone = nullptr;
    }

private:
    static void show(const i420_picture& picture)
    {
        // Without a camera stream the picture is dropped.
        if (const auto camera = simulated_video_driver::usual->stream("camera")) {
            camera->set_picture(picture);
            camera->tick();
        }
    }
    // Needs the "screen" stream to exist, so it is asked only after the time to settle.
    static uint32_t count_seen() { return simulated_video_driver::usual->stream("screen")->picture_count(); }

    /// All run at the same time, so that they meet the same machine. The simulated camera is not the engine's work.
    static void measure_work(const film& pictures, const std::vector<int16_t>& speech, std::thread* camera)
    {
        std::this_thread::sleep_for(TIME_TO_SETTLE);
        pjmedia_vid_codec_param settings;
        {
            // Held just to copy the settings; during the measurement it would hold up the engine.
            const ko_stream_mutex_guard lock;
            pjmedia_vid_stream_get_codec_param(call_get_self_video_stream(ctx()), &settings);
        }
        // Both are made before the first reading, so that their set-up isn't taken for the
        // engine's work.
        bare_film coding(settings);
        bare_call voice(speech);
        clockid_t camera_clock;
        pthread_getcpuclockid(camera->native_handle(), &camera_clock);
        const auto engine_and_parts = [&] { return process_microseconds() - clock_microseconds(camera_clock); };

        const uint32_t seen = count_seen();
        const double before = engine_and_parts();
        double voice_parts = 0;
        // Each run() blocks for the whole duration, so the voice gets a thread of its own while
        // the film is coded on this one. `voice_parts` may be read only after the join.
        std::thread talk([&] { voice_parts = voice.run(DURATION); });
        const double film_parts = coding.run(pictures, DURATION);
        talk.join();
        const double parts = film_parts + voice_parts;
        // The process did the engine's work and that of the parts. If it took 9,000,000 us and the
        // parts 5,000,000, the engine took 4,000,000: 400,000 for a second, where 1.2 * 500,000 =
        // 600,000 are allowed.
        const double engine = engine_and_parts() - before - parts;
        const double seconds = std::chrono::duration<double>(DURATION).count();
        // At least 27 of the 30 pictures have to be shown.
        bench_report("a video call: pictures shown in a second", (count_seen() - seen) / seconds, bench_at_least,
                     0.9 * PICTURES_A_SECOND, "");
        bench_report("a video call: a whole engine, for a second", engine / seconds, bench_at_most,
                     1.2 * parts / seconds, "us");
    }
};

}  // namespace

BENCH(video_call)
{
    pj_test_clock.is_used = false;  // else all who wait look at the clock each 2 ms
    measured_video_call().TestBody();
}
