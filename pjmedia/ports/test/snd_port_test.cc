/// The sound port, between devices and the bridge.

#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include <pj/status.h>
#include <pj/thread.h>
#include <pjmedia/errors.h>
#include <pjmedia/snd_port.h>
#include <testing/simulated_devices/audio_devices.h>
#include <testing/test_pool.h>

#include "test_media_port.h"
#include "testing/happens.h"

namespace {

// Drives a sound port from both ends: simulated_audio plays the device, whose ticks stand for its
// callbacks, and test_media_port plays the bridge. Tests set param_ first, then create the port,
// connect a media port and let the device tick. Captured sound ends up in heard(), played sound in
// take_played(). With buffered capture the media port is served from another thread, so those
// tests wait with happens() before they look. A media port has to be disconnected before it goes
// out of scope.
constexpr uint32_t CLOCK_RATE = 16000;
constexpr uint32_t FRAME = CLOCK_RATE / 50;

// Holds the audio system, a simulated device and at most one sound port. The destructor's body
// runs before the members go, so the port is destroyed first, then the subsystem is shut down, and
// only then do the device and the pool vanish.
class SoundPort : public testing::Test {
protected:
    SoundPort()
    {
        pjmedia_aud_subsys_init(pool_.factory());
        EXPECT_EQ(audio_.plug_in(), PJ_SUCCESS);
    }
    ~SoundPort() override
    {
        destroy();
        pjmedia_aud_subsys_shutdown();
    }

    // A failed assertion leaves only this method, not the test that called it; port_ is then
    // whatever the failed call left there.
    void create() { ASSERT_EQ(pjmedia_snd_port_create2(pool_, param_, &port_), PJ_SUCCESS); }

    void destroy()
    {
        // The pointer is cleared as it is handed over, so a test may destroy its port early and
        // the fixture's destructor then finds nothing left to do.
        if (port_)
            pjmedia_snd_port_destroy(std::exchange(port_, nullptr));
    }

    // Changes only the parameters, so it has no effect on a port that exists already. It replaces
    // the device flags rather than adding to them.
    void ask_for_echo_cancelling()
    {
        param_.base.flags = PJMEDIA_AUD_DEV_CAP_EC;
        param_.echo.options = PJMEDIA_ECHO_SUPPORTED;
        param_.echo.algorithm = PJMEDIA_ECHO_CLASSIC;
    }

    pjmedia_snd_port_stat stat()
    {
        pjmedia_snd_port_stat stat;
        EXPECT_EQ(pjmedia_snd_port_get_stat(port_, &stat), PJ_SUCCESS);
        return stat;
    }

    test_pool pool_;
    simulated_audio audio_;
    pjmedia_snd_port_param param_ = sound_port_param(CLOCK_RATE);
    pjmedia_snd_port* port_ = nullptr;
};

TEST_F(SoundPort, JoinsTheDeviceToTheMediaPortAtAnyRate)
{
    // Ticks come faster than real time. Even if the clock thread did not run at all meanwhile, 30
    // frames would fit into the buffer and none would be lost.
    constexpr int FRAMES = 30;  // fewer than buffered capture holds
    for (const uint32_t options : {0u, uint32_t{PJMEDIA_SND_PORT_BUFFERED_CAPTURE}}) {
        for (const uint32_t device_rate : {0u, 8000u, 48000u}) {
            SCOPED_TRACE(testing::Message() << "options " << options << ", device rate " << device_rate);
            param_.options = options;
            // Zero stands for the media port's own rate; the frame size then becomes zero as well.
            param_.device_clock_rate = device_rate;
            param_.device_samples_per_frame = device_rate / 50;
            create();
            test_media_port media_port(CLOCK_RATE, FRAME);
            media_port.voice = simulated_tone(700, 5000);
            audio_.microphone = simulated_tone(440, 8000);
            audio_.take_played();

            ASSERT_EQ(pjmedia_snd_port_connect(port_, &media_port), PJ_SUCCESS);
            for (int i = 0; i < FRAMES; i++)
                audio_.tick();
            // With buffered capture the last frames may still be on their way when the ticks are
            // over. The played side needs no such wait, as it is filled within the tick.
            EXPECT_TRUE(happens([&] { return media_port.heard().size() >= FRAMES * FRAME; }));

            EXPECT_NEAR(media_port.hears(440), 8000, 500);
            // The media port's own voice must not find its way back into what it hears.
            EXPECT_LT(media_port.hears(700), 200);
            const uint32_t rate = device_rate > 0 ? device_rate : CLOCK_RATE;
            const std::vector<int16_t> played = audio_.take_played();
            EXPECT_EQ(played.size(), FRAMES * rate / 50);
            EXPECT_NEAR(amplitude_of(test_media_port::second_half(played), 700, rate), 5000, 400);
            pjmedia_snd_port_disconnect(port_);
            destroy();
        }
    }
    EXPECT_EQ(audio_.open_streams, 0);
}

TEST_F(SoundPort, TakesOnlyMediaPortsOfItsFormat)
{
    create();
    struct {
        uint32_t clock_rate;
        uint32_t channel_count;
        uint32_t bits;
        uint32_t samples_per_frame;
        pj_status_t status;
    } cases[] = {
        {8000, 1, 16, FRAME, PJMEDIA_ENCCLOCKRATE},     {CLOCK_RATE, 1, 16, FRAME / 2, PJMEDIA_ENCSAMPLESPFRAME},
        {CLOCK_RATE, 2, 16, FRAME, PJMEDIA_ENCCHANNEL}, {CLOCK_RATE, 1, 8, FRAME, PJMEDIA_ENCBITS},
        {CLOCK_RATE, 1, 16, FRAME, PJ_SUCCESS},
    };
    for (const auto& c : cases) {
        test_media_port media_port(CLOCK_RATE, FRAME);
        // Overwrites the valid format the constructor has set. Each refused case differs from the
        // sound port in exactly one value, so the status tells which check caught it.
        pjmedia_port_info_init(&media_port.info, &media_port.info.name, 0, c.clock_rate, c.channel_count, c.bits,
                               c.samples_per_frame);
        EXPECT_EQ(pjmedia_snd_port_connect(port_, &media_port), c.status) << &c - cases;
        audio_.tick();
        // A refused media port must not get frames either, and the same sound port has to accept
        // the fitting one at the end.
        EXPECT_EQ(media_port.heard().size(), c.status ? 0 : FRAME) << &c - cases;
        pjmedia_snd_port_disconnect(port_);
    }
}

TEST_F(SoundPort, FramesOfTheDeviceMustLastAsLongAsThoseOfTheMediaPort)
{
    struct {
        uint32_t clock_rate;
        uint32_t samples_per_frame;
        // 480 samples at 48 kHz last 10 ms instead of 20, and 319 at 16 kHz are one short. At
        // 11'025 Hz 20 ms would be 220.5 samples, so 220 are accepted. This case has to come last,
        // because its port is used below.
        pj_status_t status;
    } cases[] = {{48000, 480, PJ_EINVAL}, {CLOCK_RATE, FRAME - 1, PJ_EINVAL}, {11025, 220, PJ_SUCCESS}};
    for (const auto& c : cases) {
        param_.device_clock_rate = c.clock_rate;
        param_.device_samples_per_frame = c.samples_per_frame;
        EXPECT_EQ(pjmedia_snd_port_create2(pool_, param_, &port_), c.status) << c.clock_rate;
    }
    test_media_port media_port(CLOCK_RATE, FRAME);
    pjmedia_snd_port_connect(port_, &media_port);
    audio_.tick();
    EXPECT_EQ(media_port.heard().size(), FRAME);
    pjmedia_snd_port_disconnect(port_);
}

TEST_F(SoundPort, ADeviceThatDoesNotOpenLeavesNothingBehind)
{
    audio_.stream_status = PJMEDIA_EAUD_NOTREADY;
    // Buffered capture gives the port more to set up, and so more to take down again when the
    // stream fails.
    param_.options = PJMEDIA_SND_PORT_BUFFERED_CAPTURE;
    EXPECT_EQ(pjmedia_snd_port_create2(pool_, param_, &port_), PJMEDIA_EAUD_NOTREADY);
    EXPECT_EQ(port_, nullptr);
}

TEST_F(SoundPort, PlaysSilenceWhenTheMediaPortGivesNothing)
{
    create();
    test_media_port media_port(CLOCK_RATE, FRAME);
    media_port.voice = simulated_tone(700, 5000);
    pjmedia_snd_port_connect(port_, &media_port);
    // One frame of tone goes first, so that a port which played an old buffer again would be
    // caught. Without a voice the media port marks the frame as empty and leaves its buffer
    // untouched.
    audio_.tick();
    media_port.voice = nullptr;
    audio_.take_played();
    audio_.tick();
    EXPECT_EQ(audio_.take_played(), std::vector<int16_t>(FRAME));
    pjmedia_snd_port_disconnect(port_);
}

/// Falling asleep and waking up would be heard in the own voice.
TEST_F(SoundPort, TheEchoCancellerStaysAwakeInSilence)
{
    ask_for_echo_cancelling();
    create();
    test_media_port media_port(CLOCK_RATE, FRAME);
    pjmedia_snd_port_connect(port_, &media_port);
    for (int i = 0; i < 300; i++)
        audio_.tick();
    EXPECT_EQ(stat().echo_frames_checked, 300);
    pjmedia_snd_port_disconnect(port_);
}

TEST_F(SoundPort, EchoIsCancelledByTheDeviceOrElseByTheSoftware)
{
    constexpr uint32_t EC = PJMEDIA_AUD_DEV_CAP_EC, TAIL = PJMEDIA_AUD_DEV_CAP_EC_TAIL;
    ask_for_echo_cancelling();
    audio_.settings = {{EC, 1}, {TAIL, 0}};
    create();
    EXPECT_TRUE(audio_.last_param.flags & EC);
    // A likelihood of -1 means that no software canceller runs; the device does the work here.
    // Once the software does it, the value starts at 0.
    EXPECT_EQ(stat().echo.likelihood, -1);
    // A tail of 0 ms switches cancelling off, any other length in this test switches it on and is
    // passed to the device.
    EXPECT_EQ(pjmedia_snd_port_set_ec(port_, pool_, 0, 0, param_.echo), PJ_SUCCESS);
    EXPECT_EQ(audio_.settings[EC], 0);
    EXPECT_EQ(pjmedia_snd_port_set_ec(port_, pool_, 100, 0, param_.echo), PJ_SUCCESS);
    EXPECT_EQ(audio_.settings[EC], 1);
    EXPECT_EQ(audio_.settings[TAIL], 100);
    destroy();

    param_.echo.options |= PJMEDIA_ECHO_USE_SW_ECHO;
    create();
    // The flag is still set in param_, but the port must keep it from the device, or echo would be
    // cancelled twice.
    EXPECT_FALSE(audio_.last_param.flags & EC);
    EXPECT_EQ(stat().echo.likelihood, 0);
    EXPECT_EQ(pjmedia_snd_port_set_ec(port_, pool_, 0, 0, param_.echo), PJ_SUCCESS);
    EXPECT_EQ(stat().echo.likelihood, -1);
}

TEST_F(SoundPort, BufferedCaptureDropsWhatALateClockLeavesNoRoomFor)
{
    param_.options = PJMEDIA_SND_PORT_BUFFERED_CAPTURE;
    create();
    test_media_port media_port(CLOCK_RATE, FRAME);
    pjmedia_snd_port_connect(port_, &media_port);

    // The clock hangs in the media port with the first frame.
    static std::atomic<int> frames;
    static std::atomic<bool> is_held;
    frames = 0;
    is_held = true;
    media_port.put_frame = [](pjmedia_port*, pjmedia_frame*) {
        frames++;
        while (is_held)
            pj_thread_sleep(1);
        return PJ_SUCCESS;
    };
    audio_.capture();
    // The first frame must have left the buffer before more arrive. Then 32 of the next 35 find
    // room and 3 are dropped.
    ASSERT_TRUE(happens([] { return frames > 0; }));
    for (int i = 0; i < 35; i++)
        audio_.capture();
    EXPECT_EQ(stat().buffer_overflows, 3);

    // The clock thread stays in put_frame until this is cleared. Then the 32 waiting frames follow
    // the first one, which makes 33.
    is_held = false;
    EXPECT_TRUE(happens([] { return frames >= 33; }));
    pjmedia_snd_port_disconnect(port_);
    EXPECT_EQ(frames, 33);
    pjmedia_snd_port_reset_health(port_);
    EXPECT_EQ(stat().buffer_overflows, 0);
}

TEST_F(SoundPort, AClockThatNeverCatchesUpStillLetsGoOfTheMediaPort)
{
    param_.options = PJMEDIA_SND_PORT_BUFFERED_CAPTURE;
    create();
    test_media_port media_port(CLOCK_RATE, FRAME);
    // While one frame is handled, the next one comes.
    static std::atomic<int> frames;
    static simulated_audio* audio;
    frames = 0;
    audio = &audio_;
    media_port.put_frame = [](pjmedia_port*, pjmedia_frame*) {
        frames++;
        audio->capture();
        return PJ_SUCCESS;
    };
    pjmedia_snd_port_connect(port_, &media_port);
    // One frame is enough to start: handling it captures the next, so the buffer never runs empty.
    // A disconnect that waited for an empty buffer would not return.
    audio_.capture();
    EXPECT_TRUE(happens([] { return frames >= 100; })) << "for frame 100 after " << frames;
    EXPECT_EQ(pjmedia_snd_port_disconnect(port_), PJ_SUCCESS);
}

TEST_F(SoundPort, AMediaPortMayGoOnceItIsDisconnected)
{
    ask_for_echo_cancelling();
    for (const uint32_t options : {0u, uint32_t{PJMEDIA_SND_PORT_BUFFERED_CAPTURE}}) {
        param_.options = options;
        create();
        std::atomic<bool> is_over{false};
        std::thread speaker([&] { run_until(is_over, [&] { audio_.play(); }); });
        std::thread microphone([&] { run_until(is_over, [&] { audio_.capture(); }); });
        for (int i = 0; i < 20; i++) {
            const auto media_port = std::make_unique<test_media_port>(CLOCK_RATE, FRAME);
            // From here to the end of the test only EXPECT is used: an ASSERT would return while
            // the threads are joinable, and that ends the whole process.
            media_port->voice = simulated_tone(700, 5000);
            EXPECT_EQ(pjmedia_snd_port_connect(port_, media_port.get()), PJ_SUCCESS);
            // The tail goes through 0, 50 and 100 ms, so the canceller is switched off, on and
            // changed while both device threads are busy.
            EXPECT_EQ(pjmedia_snd_port_set_ec(port_, pool_, i % 3 * 50, 40, param_.echo), PJ_SUCCESS);
            EXPECT_TRUE(happens([&] { return !media_port->heard().empty(); }));
            EXPECT_EQ(pjmedia_snd_port_disconnect(port_), PJ_SUCCESS);
        }
        // The port goes while the threads still play and capture, so destroying it is put to the
        // same test as disconnecting.
        destroy();
        is_over = true;
        speaker.join();
        microphone.join();
    }
}

TEST_F(SoundPort, TellsWhatTheDeviceKnowsAboutItself)
{
    audio_.stats = {{PJMEDIA_AUD_DEV_CAP_LAST_ISSUE, 3},
                    {PJMEDIA_AUD_DEV_CAP_PERMISSION, 1},
                    {PJMEDIA_AUD_DEV_CAP_FIRST_OUTPUT_DURATION, 12.5}};
    create();
    // The array is filled with -1 to tell a figure the device does not know from a real zero.
    double stats[PJMEDIA_SND_PORT_DEVICE_STATS] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
    EXPECT_EQ(pjmedia_snd_port_get_device_stats(port_, stats), PJ_SUCCESS);
    EXPECT_EQ(std::vector(std::begin(stats), std::end(stats)),
              (std::vector<double>{-1, 3, -1, -1, 1, -1, -1, -1, -1, 12.5}));
    pjmedia_snd_port_close_audio_stream(port_);
    // The port itself still exists, but without a stream there is no device to ask.
    EXPECT_EQ(pjmedia_snd_port_get_device_stats(port_, stats), PJ_EINVAL);
}

}  // namespace
