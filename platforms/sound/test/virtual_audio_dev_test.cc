/*
 * Tests the audio device that joins pjmedia to the platform's capture and playback drivers, with
 * fakes in place of both. The fixture registers factories that hand out its own fakes, then starts
 * the audio subsystem with the virtual device as the built-in one. Opening a stream makes the
 * device pass its callbacks to the fakes; a test calls these as the platform would, and looks at
 * the timestamps that reach the framework. It all happens on the test's thread, so nothing is
 * locked.
 */
#include <ko/virtual_audio_dev.h>

#include <vector>

#include <gmock/gmock.h>
#include <ko/platform_drivers.h>
#include <testing/test_pool.h>

using testing::ElementsAre;

namespace {

/// One direction of the platform.
template <class Interface>
struct fake_driver : Interface {
    audio_format format;
    // Kept so that a test can call it and thereby act as the device.
    audio_frame_callback callback;
    std::vector<std::string> calls;
    // What start() answers; a test sets it to let one direction fail.
    int32_t start_result = 0;

    int32_t init(const audio_format& its, audio_frame_callback its_callback) override
    {
        format = its;
        callback = std::move(its_callback);
        return 0;
    }
    int32_t start() override
    {
        calls.push_back("start");
        return start_result;
    }
    int32_t stop() override
    {
        calls.push_back("stop");
        return 0;
    }
    audio_driver_state get_state() override { return kAudioDriverInitialized; }
};

struct fake_microphone : fake_driver<platform_capture_driver> {
    bool has_builtin_effect(audio_effect) override { return false; }
};
using fake_speaker = fake_driver<platform_playback_driver>;

struct VirtualAudioDev : testing::Test {
    const std::shared_ptr<fake_microphone> microphone = std::make_shared<fake_microphone>();
    const std::shared_ptr<fake_speaker> speaker = std::make_shared<fake_speaker>();
    test_pool pool;
    std::vector<uint64_t> timestamps;

    VirtualAudioDev()
    {
        // The same fake each time, so a test can look into the object that the stream uses.
        set_platform_capture_driver_factory([this] { return microphone; });
        set_platform_playback_driver_factory([this] { return speaker; });
        pjmedia_aud_set_built_in_driver(virtual_audio_factory_create);
        EXPECT_EQ(pjmedia_aud_subsys_init(pool.factory()), PJ_SUCCESS);
    }

    ~VirtualAudioDev() override
    {
        // In the reverse order of the constructor. The factories are global and refer to this
        // fixture, so they must be gone before it is.
        pjmedia_aud_subsys_shutdown();
        pjmedia_aud_set_built_in_driver(nullptr);
        set_platform_capture_driver_factory({});
        set_platform_playback_driver_factory({});
    }

    pj_status_t open(const pjmedia_aud_param& param, pjmedia_aud_stream** stream)
    {
        // Captures nothing, so that it can become a plain C function pointer; the fixture arrives
        // as `self`. Both directions use it and so write to one list, in the order of their calls.
        const auto keep_timestamp = [](void* self, pjmedia_frame* frame) {
            static_cast<VirtualAudioDev*>(self)->timestamps.push_back(frame->timestamp.u64);
            return pj_status_t{PJ_SUCCESS};
        };
        return pjmedia_aud_stream_create(&param, keep_timestamp, keep_timestamp, this, stream);
    }
};

TEST_F(VirtualAudioDev, CarriesFramesBetweenThePlatformAndTheFramework)
{
    pjmedia_aud_param param;
    ASSERT_EQ(pjmedia_aud_dev_default_param(0, &param), PJ_SUCCESS);
    EXPECT_EQ(param.clock_rate, 8000u);
    param.channel_count = 2;
    param.samples_per_frame = 320;

    pjmedia_aud_stream* stream = nullptr;
    ASSERT_EQ(open(param, &stream), PJ_SUCCESS);
    // The framework counts the samples of all channels together, the platform those of one: 320
    // for two channels become 160.
    EXPECT_EQ(microphone->format,
              (audio_format{.channel_count = 2, .bits_per_sample = 16, .clock_rate = 8000, .samples_per_frame = 160}));
    std::vector<int16_t> samples(320);
    microphone->callback(samples.data(), microphone->format);
    microphone->callback(samples.data(), microphone->format);
    speaker->callback(samples.data(), speaker->format);
    // Timestamps advance by the samples of one channel, hence 160 and not 320 for the second
    // frame. The speaker has a count of its own and begins at 0.
    EXPECT_THAT(timestamps, ElementsAre(0, 160, 0));

    EXPECT_EQ(pjmedia_aud_stream_start(stream), PJ_SUCCESS);
    // Destroyed without being stopped first: the stream has to stop its drivers itself.
    EXPECT_EQ(pjmedia_aud_stream_destroy(stream), PJ_SUCCESS);
    EXPECT_THAT(microphone->calls, ElementsAre("start", "stop"));  // nothing calls the stream any more
}

TEST_F(VirtualAudioDev, FailsWithItsDrivers)
{
    pjmedia_aud_param param;
    ASSERT_EQ(pjmedia_aud_dev_default_param(0, &param), PJ_SUCCESS);
    pjmedia_aud_stream* stream = nullptr;
    ASSERT_EQ(open(param, &stream), PJ_SUCCESS);
    microphone->start_result = DEVICE_CAPTURE_IN_USE;
    EXPECT_EQ(pjmedia_aud_stream_start(stream), 420014);
    // A stream starts in both directions or not at all: when the microphone fails, the speaker
    // that had been started is stopped again.
    EXPECT_THAT(speaker->calls, ElementsAre("start", "stop"));
    // A stream that failed to start still exists and has to be destroyed.
    EXPECT_EQ(pjmedia_aud_stream_destroy(stream), PJ_SUCCESS);

    set_platform_capture_driver_factory({});
    param.dir = PJMEDIA_DIR_RENDER;
    EXPECT_EQ(open(param, &stream), PJMEDIA_EAUD_SYSERR);
}

}  // namespace
