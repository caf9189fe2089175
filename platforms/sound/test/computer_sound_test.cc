/*
 * Tests the computer's sound system against a real PulseAudio server that each fixture starts for
 * itself. The speaker callback plays a tone into "room", "microphone" records the monitor of that
 * speaker, and the capture callback counts the frames in which the tone arrives. Tests change the
 * server's devices with pactl commands, or halt its process, and then wait until events, driver
 * states or counters show the effect. All of this runs in real time and on several threads, hence
 * the atomic counters and the polling with happens().
 */
#include <ko/computer_sound.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <mutex>
#include <numbers>
#include <span>

#include <gmock/gmock.h>

#include "audio_drivers.h"
#include "sound_server.h"

using namespace std::chrono_literals;
using testing::UnorderedElementsAre;

#ifdef __SANITIZE_THREAD__
/// The client library's own locks are partly atomic numbers that the sanitizer doesn't know.
extern "C" const char* __tsan_default_suppressions()
{
    // The sanitizer's runtime looks this function up by its name, so it needs C linkage and holds
    // for the whole test program.
    return "race:libpulsecommon\n";
}
#endif

namespace {

constexpr audio_format FORMAT{.clock_rate = 16000, .samples_per_frame = 320};

/// Plays a tone to the room, and listens.
struct ComputerSound : testing::Test {
    // Has to come first: its constructor sets the environment by which the client library finds
    // the server, and being destroyed last it outlives the driver.
    sound_server server;
    std::shared_ptr<sound_system> sound = computer_sound_create();
    std::shared_ptr<audio_driver> driver = audio_driver_create(sound);

    std::atomic<int> frames{0};  ///< that the microphone has captured
    std::atomic<int> loud{0};    ///< those in which the tone was heard
    std::atomic<int> played{0};

    void init(const std::string& microphone = "microphone", const std::string& speaker = "room")
    {
        driver->init_capture(microphone, FORMAT, [this](void* frame, const audio_format& format) {
            const std::span samples(static_cast<const int16_t*>(frame), format.samples_per_frame);
            frames++;
            // Adds one for a frame with a peak above 1000. The tone's peak is 8000, so it counts
            // even when it arrives much weaker, while silence doesn't.
            loud += *std::ranges::max_element(samples) > 1000;
            return 0;
        });
        driver->init_render(speaker, FORMAT, [this](void* frame, const audio_format& format) {
            const std::span samples(static_cast<int16_t*>(frame), format.samples_per_frame);
            // 500 Hz at 16000 samples per second is 32 samples per wave, so a frame of 320 holds
            // ten whole waves. That is why each frame can begin at i = 0 without a click at the
            // seam.
            for (size_t i = 0; i < samples.size(); i++)
                samples[i] = static_cast<int16_t>(8000 * std::sin(2 * std::numbers::pi * 500 * i / 16000));
            played++;
            return 0;
        });
    }

    void start()
    {
        // The speaker goes first, so that there is a tone to hear once the microphone opens.
        EXPECT_EQ(driver->start_render(), DEVICE_OKAY);
        EXPECT_EQ(driver->start_capture(), DEVICE_OKAY);
    }
};

std::chrono::milliseconds time_since(std::chrono::steady_clock::time_point start)
{
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
}

TEST_F(ComputerSound, SoundGoesFromTheSpeakerThroughTheRoomToTheMicrophone)
{
    init();
    const auto begin = std::chrono::steady_clock::now();
    start();
    EXPECT_TRUE(happens([&] { return loud > 0; }));
    RecordProperty("heard_after_ms", static_cast<int>(time_since(begin).count()));
    EXPECT_TRUE(happens([&] { return loud > 20; }));
    EXPECT_EQ(driver->stop_capture(), DEVICE_OKAY);
    EXPECT_EQ(driver->stop_render(), DEVICE_OKAY);
}

TEST_F(ComputerSound, DevicesComeAndGoWithTheirNames)
{
    std::mutex mutex;
    std::vector<std::string> events;
    const auto record = [&](device_type type, device_event_kind kind, const std::string& id) {
        const std::lock_guard lock(mutex);
        // Type, kind and id in one string: "10headset" is a speaker that came, "01microphone" a
        // microphone that went.
        events.push_back(std::to_string(type) + std::to_string(kind) + id);
    };
    const auto all_events = [&] {
        const std::lock_guard lock(mutex);
        return events;
    };
    // Exactly once: an event that is reported twice fails the test as well.
    const auto seen = [&](const std::string& event) { return std::ranges::count(all_events(), event) == 1; };
    const std::shared_ptr<platform_device_list> list = sound->devices();
    // The result is a failure, so false means success. The devices that are already there must
    // have been reported by the time it returns, since the next check doesn't wait.
    EXPECT_FALSE(list->start_watching({record, [](device_type, const std::string&) {}}));
    // What a speaker plays can be recorded too, but that is no microphone.
    EXPECT_THAT(all_events(), UnorderedElementsAre("00microphone", "10room"));
    EXPECT_EQ(list->get_default_device(DEVICE_AUDIO_CAPTURE), "microphone");

    // The description is not ASCII, to see that the name comes through as UTF-8.
    EXPECT_TRUE(
        server.control("load-module module-null-sink sink_name=headset sink_properties=device.description=耳机"));
    EXPECT_TRUE(happens([&] { return seen("10headset"); }));
    device_info info;
    EXPECT_FALSE(list->get_device_info("headset", DEVICE_AUDIO_PLAYBACK, &info));
    EXPECT_EQ(info.name, "耳机");
    EXPECT_TRUE(info.connected);

    EXPECT_TRUE(server.control("set-sink-volume room 50%"));  // nothing to report
    EXPECT_TRUE(server.control("unload-module module-remap-source"));
    EXPECT_TRUE(happens([&] { return seen("01microphone"); }));
    EXPECT_EQ(list->get_default_device(DEVICE_AUDIO_CAPTURE), "");
    // Two devices at the beginning, the headset, and the microphone that went. A fifth would be
    // the change of volume.
    EXPECT_EQ(all_events().size(), 4u);

    // When the server goes, its devices must be reported as gone too. The list then has to find
    // the new server without being told to watch again.
    server.end();
    EXPECT_TRUE(happens([&] { return seen("11room") && seen("11headset"); }));
    server.start();
    EXPECT_TRUE(happens([&] { return list->get_default_device(DEVICE_AUDIO_PLAYBACK) == "room"; }));
    // `record` refers to the mutex and the events of this function, so the watching ends before
    // they do.
    list->stop_watching();
}

TEST_F(ComputerSound, AnotherDeviceTakesOverWithoutAGap)
{
    // Both new devices exist before the call begins, so the time measured below is that of the
    // switch alone.
    EXPECT_TRUE(server.control("load-module module-remap-source source_name=second master=room.monitor"));
    EXPECT_TRUE(server.control("load-module module-null-sink sink_name=other norewinds=1"));
    init();
    start();
    EXPECT_TRUE(happens([&] { return loud > 5; }));

    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(driver->select_devices("second", "other"), DEVICE_OKAY);
    // Read after the switch has returned, so that both directions must move a frame with the new
    // devices. Loudness says nothing here: "second" listens to "room", but the tone now goes to
    // "other".
    const int captured = frames;
    const int asked = played;
    EXPECT_TRUE(happens([&] { return frames > captured && played > asked; }));
    RecordProperty("gap_ms", static_cast<int>(time_since(begin).count()));
    // The time includes select_devices() itself. 300 ms are 15 frames of 20 ms.
    EXPECT_LT(time_since(begin), 300ms);
}

TEST_F(ComputerSound, TellsWhatIsWrongWithADevice)
{
    init("nowhere", "");
    EXPECT_EQ(driver->start_capture(), DEVICE_CAPTURE_NOT_FOUND);
    EXPECT_EQ(driver->start_render(), DEVICE_PLAYBACK_NOT_FOUND);

    init();
    start();
    EXPECT_TRUE(happens([&] { return frames > 5; }));
    // A suspended source stays in place but delivers nothing, so the driver can tell by the
    // missing frames alone. The speaker must keep its own state meanwhile.
    EXPECT_TRUE(server.control("suspend-source microphone 1"));  // it falls silent
    EXPECT_TRUE(happens([&] { return driver->get_capture_state() == kAudioDriverFailed; }));
    EXPECT_EQ(driver->get_render_state(), kAudioDriverRunning);
    EXPECT_TRUE(server.control("suspend-source microphone 0"));
    EXPECT_EQ(driver->stop_capture(), DEVICE_OKAY);
    EXPECT_EQ(driver->start_capture(), DEVICE_OKAY);

    EXPECT_TRUE(server.control("unload-module module-remap-source"));  // it is pulled out
    EXPECT_TRUE(happens([&] { return driver->get_capture_state() == kAudioDriverFailed; }));

    // The halted process keeps its connections, so nothing is refused; requests just get no
    // answer. That has to end in a timeout and not in an endless wait.
    server.block();
    EXPECT_TRUE(happens([&] { return driver->get_render_state() == kAudioDriverFailed; }));
    EXPECT_EQ(driver->start_render(), DEVICE_PLAYBACK_TIMEOUT);
    server.go_on();
    EXPECT_EQ(driver->start_render(), DEVICE_OKAY);
}

/// Who gave up waiting doesn't know that the server opens the microphone later.
TEST_F(ComputerSound, NoMicrophoneStaysOpenBecauseTheServerStoodStill)
{
    init();
    start();
    EXPECT_TRUE(happens([&] { return frames > 5; }));
    EXPECT_EQ(driver->stop_capture(), DEVICE_OKAY);
    server.block();
    // The driver gives up, but its request may still lie in the server's queue and be carried out
    // once the server goes on.
    EXPECT_EQ(driver->start_capture(), DEVICE_CAPTURE_TIMEOUT);
    // The result isn't checked, since the server can't answer at this point.
    driver->stop_render();
    server.go_on();
    EXPECT_EQ(driver->start_render(), DEVICE_OKAY);  // the server has answered everything by now
    // Looks for recordings made by clients. The remapped microphone itself records from the room's
    // monitor, so the list need not be empty and is searched for the clients' protocol.
    EXPECT_TRUE(happens([&] { return !server.control("list short source-outputs | grep -q protocol-native"); }));
}

TEST_F(ComputerSound, StartsAndStopsAgainAndAgain)
{
    init();
    for (int i = 0; i < 200; i++) {
        const int before = frames;
        start();
        // Every tenth round waits for a frame. The others stop at once, perhaps before the device
        // has delivered anything, which is where starting and stopping can collide.
        if (i % 10 == 0) {
            EXPECT_TRUE(happens([&] { return frames > before; }));
        }
        EXPECT_EQ(driver->stop_capture(), DEVICE_OKAY);
        EXPECT_EQ(driver->stop_render(), DEVICE_OKAY);
    }
}

TEST(ComputerSoundWithoutServer, HasNoDevicesAndSaysWhy)
{
    // No fixture here, so no server is started, and neither folder exists in which the client
    // library would look for one. A sound_server made later sets both variables again.
    setenv("XDG_RUNTIME_DIR", "/nowhere", true);
    setenv("HOME", "/nowhere", true);
    const auto sound = computer_sound_create();
    EXPECT_EQ(sound->devices()->start_watching({}).cause, device_failure::NOT_FOUND);
    const auto driver = audio_driver_create(sound);
    // Preparing the driver needs no server; the failure shows when it is started.
    driver->init_capture("microphone", FORMAT, [](void*, const audio_format&) { return 0; });
    EXPECT_EQ(driver->start_capture(), DEVICE_CAPTURE_NOT_FOUND);
}

}  // namespace
