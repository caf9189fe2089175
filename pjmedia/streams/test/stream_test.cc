/// Audio streams: two people talk.

#include <algorithm>

#include <gmock/gmock.h>

#include "audio_call.h"

TEST(AudioStream, EachHearsTheOther)
{
    struct {
        uint32_t clock_rate;
        uint16_t frame_ms;
        uint8_t frames_per_packet;
    } const cases[] = {{16000, 60, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.clock_rate << " Hz, " << c.frame_ms << " ms");
        test_talk talk(c.clock_rate, c.frame_ms);
        talk.alice.voice = talk.bob.voice = spoken_words(c.clock_rate);
        std::ranges::rotate(talk.bob.voice, talk.bob.voice.begin() + talk.bob.voice.size() / 2);
        talk.begin();
        talk.set_frames_per_packet(c.frames_per_packet);
        talk.run(11'000);
        const auto by_bob = talk.compare(talk.alice.voice, talk.bob.heard);
        const auto by_alice = talk.compare(talk.bob.voice, talk.alice.heard);
        EXPECT_GE(by_bob.percent, 93);
        EXPECT_GE(by_alice.percent, 93);
    }
}
