/*
 * Plays through a simulated speaker that is served at uneven times, and checks that it neither
 * inserts silence nor keeps old sound waiting.
 */
#include <gtest/gtest.h>
#include <testing/simulated_sound/simulated_sound.h>

using namespace std::chrono_literals;

TEST(SimulatedSound, ASpeakerWhoseClockIsLatePlaysAllThatItsDriverGivesInTime)
{
    constexpr audio_format FORMAT{.clock_rate = 16000, .samples_per_frame = 320};
    simulated_sound sound;
    int silent = 0;
    // The voice consists of ones, so a block that begins with zero is silence the device put in
    // itself.
    sound.listener = [&](std::span<const int16_t> samples, const audio_format&) { silent += samples[0] == 0; };
    sound.list->plug_in(DEVICE_AUDIO_PLAYBACK, "speaker");
    std::unique_ptr<audio_render_client> client;
    ASSERT_FALSE(sound.open_render(
        "speaker", FORMAT, [] {}, &client));
    ASSERT_FALSE(client->start());

    const std::vector<int16_t> voice(16000, 1);
    auto now = std::chrono::system_clock::now();
    const auto play = [&](std::chrono::milliseconds late) {
        sound.serve(now += late);
        uint32_t room = 0;
        client->get_room(&room);
        client->write(voice.data(), room);
        return room;
    };
    play(100ms);
    // The first round was served before anything had been written, so its silence doesn't count.
    silent = 0;
    for (int i = 0; i < 10; i++)
        play(i % 2 == 0 ? 100ms : 60ms);
    EXPECT_EQ(silent, 0);
    for (int i = 0; i < 200; i++)
        play(20ms);
    // 20 ms at 16000 Hz are 320 samples, exactly one frame.
    EXPECT_EQ(play(20ms), FORMAT.samples_per_frame);  // nothing lies in wait any more
    EXPECT_EQ(silent, 0);
}
