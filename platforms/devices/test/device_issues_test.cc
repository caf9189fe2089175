/*
 * Checks how device issues are translated: into codes for the microphone or the speaker, from
 * system error numbers into codes for each kind of device, and into flags for statistics. The
 * first two tests run through rows of numbers, and a failure prints the input of its row.
 */
#include <ko/device_issues.h>

#include <cerrno>

#include <gtest/gtest.h>

TEST(DeviceIssues, AProblemWithSoundIsToldForItsDirectionOnly)
{
    // A general sound issue has a code for either side, an issue of one side gives 0 for the
    // other, and what is no sound issue gives 0 for both.
    struct {
        int32_t issue, of_microphone, of_speaker;
    } const cases[] = {
        {DEVICE_AUDIO_NOT_FOUND, 128, 129},
        {DEVICE_AUDIO_OUT_OF_MEMORY, 143, 144},
        {DEVICE_AUDIO_OTHER, 253, 254},
        {DEVICE_CAPTURE_NOT_FOUND, 128, 0},
        {DEVICE_PLAYBACK_OTHER, 0, 254},
        {DEVICE_OKAY, 0, 0},
        {DEVICE_VIDEO_TIMEOUT, 0, 0},
        {200, 0, 0},
        {256, 0, 0},
    };
    for (const auto& [issue, of_microphone, of_speaker] : cases) {
        EXPECT_EQ(device_issue_pick_code(issue, true), of_microphone) << issue;
        EXPECT_EQ(device_issue_pick_code(issue, false), of_speaker) << issue;
    }
}

TEST(DeviceIssues, WhatThePlatformSaysBecomesACodeOfEachKindOfDevice)
{
    // EIO and ENOMEM differ for sound but share 127 for cameras.
    struct {
        int os_errno;
        int32_t microphone, speaker, camera;
    } const cases[] = {
        {ENODEV, 128, 129, 2}, {EBUSY, 134, 135, 5},     {EACCES, 137, 138, 6},
        {EIO, 253, 254, 127},  {ETIMEDOUT, 140, 141, 7}, {ENOMEM, 143, 144, 127},
    };
    for (const auto& [os_errno, microphone, speaker, camera] : cases) {
        const device_failure cause = device_error_from_os(os_errno).cause;
        EXPECT_EQ(device_failure_to_issue(cause, DEVICE_AUDIO_CAPTURE), microphone) << os_errno;
        EXPECT_EQ(device_failure_to_issue(cause, DEVICE_AUDIO_PLAYBACK), speaker) << os_errno;
        EXPECT_EQ(device_failure_to_issue(cause, DEVICE_VIDEO_CAPTURE), camera) << os_errno;
    }
}

TEST(DeviceIssues, StatisticsCountVideoAndSoundApart)
{
    EXPECT_EQ(device_issue_to_flags(DEVICE_AUDIO_TIMEOUT), 0x8000u);
    EXPECT_EQ(device_issue_to_flags(DEVICE_CAPTURE_OUT_OF_MEMORY), 0x80000u);
    // Each function leaves the other's kind at 0: this one counts sound, the next one video.
    EXPECT_EQ(device_issue_to_flags(DEVICE_VIDEO_TIMEOUT), 0u);
    EXPECT_EQ(device_status_to_flags(DEVICE_VIDEO_TIMEOUT), 0x40u);
    EXPECT_EQ(device_status_to_flags(DEVICE_CAPTURE_NOT_FOUND), 0u);
}
