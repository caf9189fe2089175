/*
 * Puts an audio_chain between simulated devices and a test that plays the part of a call. The
 * fixture plugs in the devices, lets the device manager pass each selection on to the chain, and
 * opens a microphone and a speaker whose callbacks do no more than count frames. Two things then
 * move a test along: sound->tick() makes the devices work, and let_time_pass() advances the clock
 * by which the chain notices silence. Results come from other threads, so the tests poll for them
 * with happens() and compare counters or the reports that the manager has passed on.
 */
#include <ko/audio_chain.h>

#include <atomic>
#include <tuple>

#include <gmock/gmock.h>
#include <testing/happens.h>
#include <testing/simulated_sound/simulated_sound.h>
#include <testing/test_clock.h>

using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

constexpr audio_format FORMAT{.clock_rate = 16000, .samples_per_frame = 320};
// Not zero, so that a frame from the device can be told from a frame of silence. The sink looks at
// the first sample alone.
constexpr int16_t SOUND = 1234;

/// A call that uses microphone "m1" and speaker "s1".
struct AudioChain : testing::Test {
    std::shared_ptr<simulated_sound> sound = std::make_shared<simulated_sound>();
    std::shared_ptr<device_manager_base> manager;
    std::unique_ptr<audio_chain> chain;
    std::shared_ptr<platform_capture_driver> microphone;
    std::shared_ptr<platform_playback_driver> speaker;

    std::atomic<int> heard{0};   ///< frames with sound that the sink got
    std::atomic<int> silent{0};  ///< the others
    std::atomic<int> asked{0};   ///< frames that the source gave
    std::mutex busy;             ///< whoever holds it keeps the sink waiting

    std::mutex mutex;  ///< guards the next one
    std::vector<std::tuple<std::string, int32_t, int32_t>> reports;

    // The order matters: the devices are there before the manager is made, the chain needs the
    // manager, and open() needs the chain. "m2" and "s2" lie idle until a test selects them.
    AudioChain()
    {
        sound->microphone = [](std::span<int16_t> samples, const audio_format&) { std::ranges::fill(samples, SOUND); };
        for (const char* id : {"m1", "m2"})
            sound->list->plug_in(DEVICE_AUDIO_CAPTURE, id);
        for (const char* id : {"s1", "s2"})
            sound->list->plug_in(DEVICE_AUDIO_PLAYBACK, id);
        manager = device_manager_create(sound->list, nullptr);
        chain = std::make_unique<audio_chain>(sound, manager);
        manager->set_audio_device_callback([this](const std::string& capture_id, const std::string& render_id) {
            return chain->select_devices(capture_id, render_id);
        });
        manager->set_device_status_callback(
            [this](device_type, const std::string& id, int32_t status, int32_t context) {
                const std::lock_guard lock(mutex);
                reports.emplace_back(id, status, context);
            });
        open();
    }

    // Asks the chain for its drivers anew, so that a test can let go of the first pair and begin a
    // second call.
    void open()
    {
        microphone = chain->capture_driver();
        speaker = chain->playback_driver();
        EXPECT_EQ(microphone->init(FORMAT,
                                   [this](void* frame, const audio_format&) {
                                       // Taken before the frame is counted: while a test holds it,
                                       // the microphone's frames have to wait in the chain.
                                       const std::lock_guard lock(busy);
                                       (*static_cast<int16_t*>(frame) == SOUND ? heard : silent)++;
                                       return 0;
                                   }),
                  0);
        EXPECT_EQ(speaker->init(FORMAT,
                                [this](void* frame, const audio_format&) {
                                    std::fill_n(static_cast<int16_t*>(frame), FORMAT.samples_per_frame, SOUND);
                                    asked++;
                                    return 0;
                                }),
                  0);
    }

    void start()
    {
        EXPECT_EQ(microphone->start(), 0);
        EXPECT_EQ(speaker->start(), 0);
    }

    /// The devices run until it is so.
    template <class IsSo>
    testing::AssertionResult happens_meanwhile(IsSo is_so)
    {
        // One tick for each time the condition is checked. A condition that also calls
        // let_time_pass() thereby fixes how much time goes by per tick.
        return happens([&] {
            sound->tick();
            return is_so();
        });
    }

    bool is_reported(const std::string& id, int32_t status, int32_t context)
    {
        const std::lock_guard lock(mutex);
        return std::ranges::find(reports, std::tuple(id, status, context)) != reports.end();
    }
};

TEST_F(AudioChain, MovesWholeFramesBothWays)
{
    start();
    EXPECT_TRUE(happens_meanwhile([&] { return heard > 5 && asked > 5; }));
    EXPECT_EQ(microphone->stop(), 0);
    EXPECT_EQ(speaker->stop(), 0);
    // Once stop() has returned the sink may not be called again, so a further tick must leave the
    // count alone. The device itself may close a little later, which is why that is waited for.
    const int before = heard;
    sound->tick();
    EXPECT_EQ(heard, before);
    EXPECT_TRUE(happens([&] { return !sound->is_running("m1"); }));
    EXPECT_THAT(sound->take_played(), testing::Contains(SOUND));
}

TEST_F(AudioChain, WhatAMicrophoneHandsOverLateIsHeardWhole)
{
    constexpr int FRAMES = 10;
    start();
    // start() can return before the device runs, and all of the ticks below have to reach it.
    ASSERT_TRUE(happens([&] { return sound->is_running("m1"); }));
    {
        const std::lock_guard lock(busy);
        for (int i = 0; i < FRAMES; i++)
            sound->tick();
    }
    // Nothing ticks any more, so the count can reach ten just from frames that were kept while the
    // sink was stuck. A single dropped frame leaves it at nine.
    EXPECT_TRUE(happens([&] { return heard == FRAMES; })) << heard;
}

TEST_F(AudioChain, ADeviceThatCantBeOpenedIsReportedAndOpenedOnceItCan)
{
    // start() still has to return 0 for both directions: a device that can't be opened is reported
    // through the manager and doesn't end the call.
    sound->refuse("m1", device_failure::IN_USE);
    start();
    EXPECT_FALSE(sound->is_running("m1"));
    // Meanwhile the call goes on with silence.
    EXPECT_TRUE(happens_meanwhile([&] {
        // A frame lasts 320 / 16000 s = 20 ms, so each check lets one frame's time pass, and more
        // than 50 silent frames stand for about a second of the call.
        let_time_pass(20ms);
        return silent > 50 && is_reported("m1", DEVICE_CAPTURE_IN_USE, DEVICE_CONTEXT_START);
    }));
    EXPECT_EQ(heard, 0);

    sound->refuse("m1", device_failure::NONE);
    EXPECT_TRUE(happens_meanwhile([&] {
        let_time_pass(10ms);
        return heard > 10;
    }));
    // From here on the device delivers. If the feeder went on beside it, the sink would get
    // silence between the sounds and this count would grow.
    const int before = silent;
    EXPECT_TRUE(happens_meanwhile([&] { return heard > 20; }));
    EXPECT_EQ(silent, before);
    // On a busy machine time may pass without a frame for the speaker: then that counts as a problem, too.
    EXPECT_TRUE(chain->stats()->figures().issues & device_issue_to_flags(DEVICE_CAPTURE_IN_USE));
}

TEST_F(AudioChain, ADeviceThatFallsSilentIsReportedAndStartedAnew)
{
    start();
    EXPECT_TRUE(happens_meanwhile([&] { return heard > 5 && asked > 5; }));
    sound->set_silent("m1", true);
    EXPECT_TRUE(happens_meanwhile([&] {
        let_time_pass(10ms);
        return silent > 5 && is_reported("m1", DEVICE_CAPTURE_OTHER, DEVICE_CONTEXT_STREAMING);
    }));

    sound->set_silent("m1", false);
    // Counts afresh, so that frames from before the silence can't pass for the device's return.
    heard = 0;
    EXPECT_TRUE(happens_meanwhile([&] {
        let_time_pass(10ms);
        return heard > 10;
    }));
    // The speaker ran all the time; trouble with the microphone must not be blamed on it.
    EXPECT_FALSE(is_reported("s1", DEVICE_PLAYBACK_OTHER, DEVICE_CONTEXT_STREAMING));
}

TEST_F(AudioChain, ADeviceThatSaysNothingForAMomentIsHeardAtOnceAfterwards)
{
    // Ticks and advances the clock by 10 ms per check, and returns the time that this took by the
    // test's clock.
    const auto passes_until = [&](auto is_so) {
        auto passed = 0ms;
        EXPECT_TRUE(happens_meanwhile([&] {
            let_time_pass(10ms);
            passed += 10ms;
            return is_so(passed);
        }));
        return passed;
    };
    // Keeps the microphone silent for the given time, then lets it speak and measures how long the
    // sink waits for the first sound. For 1500 ms that is 150 checks of silence.
    const auto is_heard_after = [&](std::chrono::milliseconds silence) {
        passes_until([&](auto passed) { return passed >= silence; });
        heard = 0;
        sound->set_silent("m1", false);
        return passes_until([&](auto) { return heard > 0; });
    };
    sound->set_silent("m1", true);
    start();
    EXPECT_LT(is_heard_after(1500ms), 1000ms) << "it was slow to begin";
    // Now the device has already delivered when it falls silent, whereas above it was silent from
    // its start.
    sound->set_silent("m1", true);
    EXPECT_LT(is_heard_after(700ms), 1000ms) << "it stood still";
}

TEST_F(AudioChain, ADeviceThatTakesLongToOpenIsNotInterrupted)
{
    // Real time, while each check below advances the test's clock by 50 ms. The watchdog must not
    // take a device that is still opening for one that has fallen silent.
    sound->habits.opening = 100ms;  // five seconds by the clock of the test
    start();
    EXPECT_TRUE(happens_meanwhile([&] {
        let_time_pass(50ms);
        return heard > 50 && asked > 50;
    }));
    EXPECT_FALSE(is_reported("m1", DEVICE_CAPTURE_OTHER, DEVICE_CONTEXT_STREAMING));
}

TEST_F(AudioChain, AnotherDeviceTakesOverInMidCall)
{
    start();
    EXPECT_TRUE(happens_meanwhile([&] { return heard > 5 && asked > 5; }));
    sound->pull_out(DEVICE_AUDIO_CAPTURE, "m1");
    EXPECT_TRUE(happens([&] { return !sound->is_running("m1"); }));

    heard = 0;
    // The manager calls the chain's select_devices() through the callback set in the constructor.
    // "s1" stays as it was.
    EXPECT_EQ(manager->set_selected_audio_devices("m2", "s1"), 0);
    EXPECT_TRUE(happens_meanwhile([&] { return heard > 5; }));
    EXPECT_TRUE(sound->is_running("m2"));
    EXPECT_EQ(manager->set_selected_audio_devices("m2", "s2"), 0);
    EXPECT_TRUE(happens([&] { return sound->is_running("s2") && !sound->is_running("s1"); }));
    // One for each selection above; pulling the device out doesn't count as a switch.
    EXPECT_EQ(chain->stats()->figures().switch_count, 2);
}

TEST_F(AudioChain, SilenceTakesOverAtOnceWhenTheNewDeviceCantBeOpened)
{
    start();
    EXPECT_TRUE(happens_meanwhile([&] { return heard > 5; }));
    sound->refuse("m2", device_failure::IN_USE);
    const standing_clock clock;
    EXPECT_EQ(manager->set_selected_audio_devices("m2", "s1"), 0);
    auto passed = 0ms;
    // No ticks here: silence has to come from the passing of time alone, and `passed` adds up what
    // the test lets go by.
    EXPECT_TRUE(happens([&] {
        let_time_pass(20ms);
        passed += 20ms;
        return silent > 0;
    }));
    EXPECT_LT(passed, 2s) << "only the watchdog noticed";
}

TEST_F(AudioChain, WhatIsChosenBetweenCallsIsOpenedInTheNextOne)
{
    const auto stats = chain->stats();
    // While a call holds its driver, the chain hands out the same one again.
    EXPECT_EQ(chain->capture_driver(), microphone);
    EXPECT_EQ(chain->stats(), stats);
    microphone = nullptr;
    speaker = nullptr;
    // The figures of a finished call stay readable after its drivers are gone, until the next call
    // opens and gets its own.
    EXPECT_EQ(chain->stats(), stats);

    EXPECT_EQ(manager->set_selected_audio_devices("m2", "s2"), 0);
    open();
    start();
    EXPECT_TRUE(happens([&] { return sound->is_running("m2") && sound->is_running("s2"); }));
    EXPECT_NE(chain->stats(), stats);
}

}  // namespace
