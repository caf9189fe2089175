/// Sound from microphone to speaker, through everything between them.

#include <gtest/gtest.h>

#include <thread>

#include <pj/thread.h>
#include <pjmedia/conference.h>
#include <pjmedia/snd_port.h>
#include <testing/test_pool.h>

#include "test_media_port.h"
#include "testing/happens.h"

namespace {

// Sends tones through device, sound port, resamplers and conference bridge together, and measures
// who hears which. The class test_call builds a call of one simulated device and two media ports
// and takes it down in its destructor; a test ticks the device, or lets threads do so, and then
// compares the loudness of each tone. Another test leaves the sound port out and has the bridge
// open the devices. As each party has a tone of its own, the tones in a mix tell whose voices are
// in it.
constexpr uint32_t CLOCK_RATE = 16000;
constexpr double OWN_TONE = 440;

/// A call of one device and two others, who say a tone each. Everyone hears everyone else.
class test_call {
public:
    // Keeps no reference to the audio devices, but its streams run on them, so they must outlive
    // the call.
    test_call(simulated_audio& audio, uint32_t device_rate, uint32_t other_rate, uint32_t options)
        : others_{{other_rate, other_rate / 50}, {other_rate, other_rate / 50}}
    {
        pjmedia_aud_subsys_init(pool_.factory());
        audio.plug_in();
        audio.microphone = simulated_tone(OWN_TONE, 4000);

        constexpr uint32_t frame = CLOCK_RATE / 50;
        // The bridge opens no device here; its master port is handed to the sound port instead,
        // which then drives it.
        EXPECT_EQ(pjmedia_conf_create(pool_, 34, CLOCK_RATE, 1, frame, 16,
                                      PJMEDIA_CONF_NO_DEVICE | PJMEDIA_CONF_USE_LINEAR, {.max_streams = 31}, &conf_),
                  0);
        pjmedia_snd_port_param param = sound_port_param(CLOCK_RATE);
        param.device_clock_rate = device_rate;
        param.device_samples_per_frame = device_rate / 50;
        param.options = options;
        EXPECT_EQ(pjmedia_snd_port_create2(pool_, param, &snd_port_), 0);
        EXPECT_EQ(pjmedia_snd_port_connect(snd_port_, pjmedia_conf_get_master_port(conf_)), 0);

        for (test_media_port& other : others_) {
            other.voice = simulated_tone(tone_of(other), 4000);
            EXPECT_EQ(pjmedia_conf_add_port(conf_, pool_, &other, nullptr, nullptr), 0);
        }
        // Slot 0 is the master port, and the other two get 1 and 2 in the order they were added.
        // These are all six pairs of different slots; none leads back to itself, so nobody hears
        // their own voice.
        for (const auto& [source, sink] : {std::pair{0, 1}, {0, 2}, {1, 0}, {1, 2}, {2, 0}, {2, 1}})
            EXPECT_EQ(pjmedia_conf_connect_port(conf_, source, sink, 0), 0);
    }
    ~test_call()
    {
        // The sound port calls into the bridge's master port, so it is disconnected and destroyed
        // before the bridge. The media ports and the pool are members and go only after this body.
        EXPECT_EQ(pjmedia_snd_port_disconnect(snd_port_), 0);
        EXPECT_EQ(pjmedia_snd_port_destroy(snd_port_), 0);
        EXPECT_EQ(pjmedia_conf_destroy(conf_), 0);
        pjmedia_aud_subsys_shutdown();
    }

    // Tells the two apart by address, so it works only for the elements of others_.
    double tone_of(const test_media_port& other) const { return &other == others_ ? 700 : 1000; }
    std::span<test_media_port> others() { return others_; }

private:
    test_pool pool_;
    pjmedia_conf* conf_ = nullptr;
    pjmedia_snd_port* snd_port_ = nullptr;
    test_media_port others_[2];
};

TEST(SoundRoad, EveryoneHearsEveryoneButThemselves)
{
    struct {
        uint32_t device_rate;
        uint32_t other_rate;
    } cases[] = {{CLOCK_RATE, CLOCK_RATE}, {48000, CLOCK_RATE}, {8000, 48000}, {48000, 8000}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "device " << c.device_rate << ", others " << c.other_rate);
        simulated_audio audio;
        test_call call(audio, c.device_rate, c.other_rate, 0);
        // These are 2 s of sound, of which the first half is thrown away. Two voices of 4000 add
        // up to 8000 at most, so the mix does not clip.
        for (int i = 0; i < 100; i++)
            audio.tick();

        const std::vector<int16_t> played = test_media_port::second_half(audio.take_played());
        const auto expect_tones = [](double own, const auto& loudness) {
            // The own tone has to be missing and the two others present at full level, which also
            // shows that mixing does not make them quieter.
            for (const double tone : {OWN_TONE, 700.0, 1000.0})
                EXPECT_NEAR(loudness(tone), tone == own ? 0 : 4000, 400) << "of " << own << " hears " << tone;
        };
        expect_tones(OWN_TONE, [&](double tone) { return amplitude_of(played, tone, c.device_rate); });
        for (test_media_port& other : call.others())
            expect_tones(call.tone_of(other), [&](double tone) { return other.hears(tone); });
    }
}

TEST(SoundRoad, ABridgeMayOpenTheDevicesItself)
{
    for (const uint32_t options : {0u, uint32_t{PJMEDIA_CONF_NO_MIC}}) {
        test_pool pool;
        pjmedia_aud_subsys_init(pool.factory());
        simulated_audio audio;
        audio.plug_in();
        audio.microphone = simulated_tone(OWN_TONE, 4000);
        test_media_port other(CLOCK_RATE, CLOCK_RATE / 50);
        other.voice = simulated_tone(700, 4000);
        pjmedia_conf* conf = nullptr;
        // Two slots are enough: the bridge's own device is slot 0 and the added port becomes slot
        // 1.
        ASSERT_EQ(pjmedia_conf_create(pool, 2, CLOCK_RATE, 1, CLOCK_RATE / 50, 16, options, {.max_streams = 31}, &conf),
                  0);
        EXPECT_EQ(pjmedia_conf_add_port(conf, pool, &other, nullptr, nullptr), 0);
        EXPECT_EQ(pjmedia_conf_connect_port(conf, 0, 1, 0), 0);
        EXPECT_EQ(pjmedia_conf_connect_port(conf, 1, 0, 0), 0);
        for (int i = 0; i < 20; i++)
            audio.tick();
        EXPECT_NEAR(amplitude_of(test_media_port::second_half(audio.take_played()), 700, CLOCK_RATE), 4000, 100);
        // Without a microphone slot 0 can still be connected as a source, but it brings only
        // silence.
        EXPECT_NEAR(other.hears(OWN_TONE), options == 0 ? 4000 : 0, 100);
        EXPECT_EQ(pjmedia_conf_destroy(conf), 0);
        // Nobody but the bridge knows of these streams, so destroying it has to close them.
        EXPECT_EQ(audio.open_streams, 0);
        pjmedia_aud_subsys_shutdown();
    }
}

TEST(SoundRoad, ACallMayEndWhileTheDeviceRuns)
{
    for (const uint32_t options : {0u, uint32_t{PJMEDIA_SND_PORT_BUFFERED_CAPTURE}}) {
        simulated_audio audio;
        std::atomic<bool> is_over{false};
        // The device threads outlast all ten calls, so each call is set up and taken down while
        // they run. The different rates keep resamplers busy on both sides of the bridge.
        std::thread speaker([&] { run_until(is_over, [&] { audio.play(); }); });
        std::thread microphone([&] { run_until(is_over, [&] { audio.capture(); }); });
        for (int i = 0; i < 10; i++) {
            test_call call(audio, 48000, 8000, options);
            // Waits until captured sound has crossed the bridge; otherwise the call might end
            // before any frame was under way.
            EXPECT_TRUE(happens([&] { return !call.others()[0].heard().empty(); }));
        }
        is_over = true;
        speaker.join();
        microphone.join();
    }
}

}  // namespace
