/// The registry of audio devices.

#include <gtest/gtest.h>

#include <pj/status.h>
#include <pjmedia/audiodev.h>
#include <testing/simulated_devices/audio_devices.h>
#include <testing/test_pool.h>

namespace {

class AudioDevices : public testing::Test {
protected:
    AudioDevices() { EXPECT_EQ(pjmedia_aud_subsys_init(pool_.factory()), PJ_SUCCESS); }
    ~AudioDevices() override { pjmedia_aud_subsys_shutdown(); }

    static std::string name_of(int32_t id)
    {
        pjmedia_aud_dev_info info;
        const pj_status_t status = pjmedia_aud_dev_get_info(id, &info);
        return status ? std::to_string(status) : info.name;
    }

    static pj_status_t open(pjmedia_dir dir, int32_t rec_id, int32_t play_id, pjmedia_aud_stream** out)
    {
        pjmedia_aud_param param;
        param.dir = dir;
        param.rec_id = rec_id;
        param.play_id = play_id;
        return pjmedia_aud_stream_create(&param, nullptr, nullptr, nullptr, out);
    }

    test_pool pool_;
    simulated_audio first_;
    simulated_audio second_;
};

TEST_F(AudioDevices, IdsLeadToTheDevicesOfAllDrivers)
{
    EXPECT_EQ(name_of(PJMEDIA_AUD_DEFAULT_CAPTURE_DEV), std::to_string(PJMEDIA_EAUD_NODEFDEV));
    first_.devices = {{.name = "Speaker", .input_count = 0}};
    second_.devices = {{.name = "Microphone", .output_count = 0}, {.name = "Headset"}};
    ASSERT_EQ(first_.plug_in(), PJ_SUCCESS);
    ASSERT_EQ(second_.plug_in(), PJ_SUCCESS);

    EXPECT_EQ(pjmedia_aud_dev_count(), 3);
    const std::pair<int32_t, std::string> cases[] = {
        {0, "Speaker"},
        {2, "Headset"},
        {3, std::to_string(PJMEDIA_EAUD_INVDEV)},
        {PJMEDIA_AUD_DEFAULT_CAPTURE_DEV, "Microphone"},
        {PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV, "Speaker"},
        {PJMEDIA_AUD_INVALID_DEV, std::to_string(PJ_EINVAL)},
        {-9, "Headset"},
    };
    for (const auto& [id, name] : cases)
        EXPECT_EQ(name_of(id), name) << id;

    pjmedia_aud_param param;
    ASSERT_EQ(pjmedia_aud_dev_default_param(2, &param), PJ_SUCCESS);
    EXPECT_EQ(param.rec_id, 2);
    EXPECT_EQ(param.play_id, 2);
}

TEST_F(AudioDevices, AStreamForBothDirectionsNeedsDevicesOfOneDriver)
{
    first_.devices = {{}, {}};
    second_.devices = {{}, {}};
    first_.plug_in();
    second_.plug_in();

    pjmedia_aud_stream* stream = nullptr;
    EXPECT_EQ(open(PJMEDIA_DIR_BOTH, 1, 2, &stream), PJMEDIA_EAUD_INVDEV);
    ASSERT_EQ(open(PJMEDIA_DIR_BOTH, 2, 3, &stream), PJ_SUCCESS);
    EXPECT_EQ(second_.last_param.rec_id, 0);
    EXPECT_EQ(second_.last_param.play_id, 1);

    pjmedia_aud_param param;
    ASSERT_EQ(pjmedia_aud_stream_get_param(stream, &param), PJ_SUCCESS);
    EXPECT_EQ(param.rec_id, 2);
    EXPECT_EQ(param.play_id, 3);
    EXPECT_EQ(pjmedia_aud_stream_destroy(stream), PJ_SUCCESS);
    EXPECT_EQ(second_.open_streams, 0);
}

TEST_F(AudioDevices, ARefreshNumbersTheDevicesAnewAndForgetsADriverThatFails)
{
    first_.devices = {{.name = "Gone"}, {.name = "Gone too"}};
    second_.devices = {{.name = "Old"}};
    first_.plug_in();
    second_.plug_in();
    EXPECT_FALSE(pjmedia_aud_dev_need_refresh());

    first_.info_status = PJMEDIA_EAUD_SYSERR;
    second_.devices = {{.name = "New"}, {.name = "Old"}};
    second_.devices_changed = true;
    EXPECT_TRUE(pjmedia_aud_dev_need_refresh());
    EXPECT_EQ(pjmedia_aud_dev_refresh(), PJ_SUCCESS);
    EXPECT_FALSE(pjmedia_aud_dev_need_refresh());

    EXPECT_FALSE(first_.is_plugged_in);
    EXPECT_EQ(pjmedia_aud_dev_count(), 2);
    EXPECT_EQ(name_of(0), "New");
    EXPECT_EQ(name_of(PJMEDIA_AUD_DEFAULT_PLAYBACK_DEV), "New");
    EXPECT_EQ(pjmedia_aud_dev_refresh(), PJ_SUCCESS);
    EXPECT_EQ(name_of(1), "Old");
}

TEST_F(AudioDevices, DevicesBeyondTheTableAreLeftOut)
{
    first_.devices.resize(70);
    second_.devices.resize(1);
    first_.plug_in();
    EXPECT_EQ(second_.plug_in(), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_aud_dev_count(), PJMEDIA_AUD_DEV_MAX_DEVS);
    EXPECT_EQ(name_of(63), first_.devices[63].name);
}

TEST_F(AudioDevices, OnlyTheLastShutdownEndsTheDrivers)
{
    pjmedia_aud_subsys_init(nullptr);
    first_.plug_in();
    pjmedia_aud_subsys_shutdown();
    EXPECT_TRUE(first_.is_plugged_in);
    pjmedia_aud_subsys_shutdown();
    EXPECT_FALSE(first_.is_plugged_in);

    EXPECT_EQ(name_of(0), std::to_string(PJMEDIA_EAUD_INIT));
    pjmedia_aud_stream* stream = nullptr;
    EXPECT_EQ(open(PJMEDIA_DIR_BOTH, 0, 0, &stream), PJMEDIA_EAUD_INIT);
}

TEST_F(AudioDevices, StatusesHaveTextsThatFitTheBuffer)
{
    char buffer[100];
    EXPECT_EQ(pj_str_view(pj_strerror(PJMEDIA_EAUD_BADLATENCY, buffer, sizeof buffer)),
              "Bad audio latency setting (PJMEDIA_EAUD_BADLATENCY)");
    EXPECT_EQ(pj_str_view(pj_strerror(420013, buffer, sizeof buffer)), "Unknown pjmedia-audiodev error 420013");
    EXPECT_EQ(pj_str_view(pjmedia_audiodev_strerror(420013, buffer, 8)), "Unknown");
}

}  // namespace
