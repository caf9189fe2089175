/// Sound on its whole way: from a call's sound port through the drivers and the sound server into the room, and back.

#include <gtest/gtest.h>

#include <ko/audio_chain.h>
#include <ko/computer_sound.h>
#include <ko/virtual_audio_dev.h>
#include <pjmedia/ports/test/test_media_port.h>
#include <pjmedia/snd_port.h>
#include <testing/test_pool.h>

#include "sound_server.h"

using namespace std::chrono_literals;

TEST(SoundRoad, ACallHearsWhatItSaysAlsoWhenItsMicrophoneIsPulledOutAndReplaced)
{
    // Comes before the sound system, because it sets the environment in which the client library
    // looks for its server.
    sound_server server;
    const std::shared_ptr<sound_system> sound = computer_sound_create();
    const std::shared_ptr<device_manager_base> manager = device_manager_create(sound->devices(), nullptr);
    const auto chain = std::make_shared<audio_chain>(sound, manager);
    manager->set_audio_device_callback([&](const std::string& microphone, const std::string& speaker) {
        return chain->select_devices(microphone, speaker);
    });
    manager->start_watching({});
    // The factories keep copies of the chain's pointer, so the chain lives at least until they are
    // replaced at the end.
    set_platform_capture_driver_factory([=] { return chain->capture_driver(); });
    set_platform_playback_driver_factory([=] { return chain->playback_driver(); });

    test_pool pool;
    // Has to be set before the subsystem is initialised, which is when it sets up its drivers.
    pjmedia_aud_set_built_in_driver(virtual_audio_factory_create);
    ASSERT_EQ(pjmedia_aud_subsys_init(pool.factory()), PJ_SUCCESS);
    test_media_port call(16000, 320);
    call.voice = simulated_tone(500, 8000);
    pjmedia_snd_port* port = nullptr;
    ASSERT_EQ(pjmedia_snd_port_create2(pool, sound_port_param(16000), &port), PJ_SUCCESS);
    ASSERT_EQ(pjmedia_snd_port_connect(port, &call), PJ_SUCCESS);
    // The call speaks with an amplitude of 8000; half of it must come back.
    EXPECT_TRUE(happens([&] { return call.hears(500) > 4000; }));

    EXPECT_TRUE(server.control("load-module module-remap-source source_name=second master=room.monitor"));
    EXPECT_TRUE(happens([&] { return manager->enumerate_devices(DEVICE_AUDIO_CAPTURE).size() == 2; }));
    // Modules are numbered in the order of loading, from 0: the protocol, the room, then the first
    // microphone. Unloading by name would take "second" away too, as it comes from the same
    // module.
    EXPECT_TRUE(server.control("unload-module 2"));
    EXPECT_TRUE(happens([&] { return manager->enumerate_devices(DEVICE_AUDIO_CAPTURE).size() == 1; }));
    EXPECT_EQ(manager->set_selected_audio_devices("second", "room"), 0);
    const size_t before = call.heard().size();
    EXPECT_TRUE(happens([&] {
        const std::vector<int16_t> heard = call.heard();
        // Waits for more than 3200 new samples, 200 ms, and measures the last 1600 of them. The
        // gap of the switch thus lies outside the measured part.
        return heard.size() > before + 3200 && amplitude_of(std::span(heard).last(1600), 500, 16000) > 6000;
    }));

    // The port goes first, as it uses the drivers that the chain gave out. The chain's figures can
    // still be read afterwards.
    EXPECT_EQ(pjmedia_snd_port_disconnect(port), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_snd_port_destroy(port), PJ_SUCCESS);
    EXPECT_EQ(chain->stats()->figures().switch_count, 1);
    manager->stop_watching();
    pjmedia_aud_subsys_shutdown();
    pjmedia_aud_set_built_in_driver(nullptr);
    set_platform_capture_driver_factory({});
    set_platform_playback_driver_factory({});
}
