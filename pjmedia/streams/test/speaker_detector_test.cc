/// Whether somebody talks.

#include "audio/speaker_detector.h"

#include <string_view>

#include <gtest/gtest.h>

#include <testing/test_pool.h>

// Feeds the detector with frames of 20 ms and checks when its state turns and how its levels
// follow the input. A change of state needs an unbroken run of frames, while the levels are moving
// averages in whole numbers.
TEST(SpeakerDetector, WaitsUntilItIsSure)
{
    test_pool pool;
    speaker_detector* detector = nullptr;
    ASSERT_EQ(speaker_detector_create(pool, 20, 100, &detector), 0);
    EXPECT_EQ(speaker_detector_get_level(detector), 127);

    // The cases go on with the same detector, so their order matters. Five frames of voice aren't
    // enough, one silent frame starts the count again, and only the sixth in a row turns the
    // state. Back to silence it takes the 21st frame, more than 400 ms.
    struct {
        const char* what;
        std::string_view frames;  ///< v voice, . none
        speaker_state expected;
    } const cases[] = {
        {"100 ms of voice", "vvvvv", SPEAKER_SILENT},
        {"interrupted", ".vvvvv", SPEAKER_SILENT},
        {"longer", "v", SPEAKER_TALKING},
        {"400 ms of silence", "....................", SPEAKER_TALKING},
        {"interrupted", "v....................", SPEAKER_TALKING},
        {"longer", ".", SPEAKER_SILENT},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        for (const char frame : c.frames)
            speaker_detector_update(detector, frame == 'v', nullptr);
        EXPECT_EQ(speaker_detector_get_state(detector), c.expected);
    }
}

TEST(SpeakerDetector, SmoothsTheLevelOfEachState)
{
    speaker_detector detector = {.frame_ms = 20};
    const uint8_t loud = 40, quiet = 67;
    speaker_detector_update(&detector, true, &loud);
    speaker_detector_update(&detector, true, &loud);
    // Each frame counts a quarter. From 0 the first gives 40 / 4 = 10, the second (40 + 30) / 4 =
    // 17, rounded down.
    EXPECT_EQ(speaker_detector_get_level(&detector), (40 + 3 * (40 / 4)) / 4);
    speaker_detector_update(&detector, false, &quiet);
    // Silence is averaged apart from voice and starts from 127: (67 + 3 * 127) / 4 = 112.
    EXPECT_EQ(detector.silence_level, 112);
    speaker_detector_reset(&detector);
    EXPECT_EQ(speaker_detector_get_state(&detector), SPEAKER_SILENT);
    EXPECT_EQ(speaker_detector_get_level(&detector), 127);
}
