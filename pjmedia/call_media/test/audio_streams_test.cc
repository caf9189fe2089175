/// The sound of a call, from the microphone to the peer's ear and back.

#include <atomic>
#include <thread>

#include <gmock/gmock.h>
#include <ko/call_status.h>
#include <pjmedia/sound_health.h>

#include "sound_call.h"

using testing::ElementsAre;

namespace {

// A tone fed in at 8000 has to come out above 2000. Where voices have only 4000, the bound is
// halved to 1000 too. Between 200 and 2000 a result counts neither as heard nor as silent.
constexpr double LOUD = 2000;
constexpr double SILENT = 200;

TEST_F(SoundOfACall, EachHearsTheOther)
{
    add("200@@", 1);
    audio_.microphone = simulated_tone(440, 8000);
    ASSERT_EQ(start(), PJ_SUCCESS);
    // The index is that of the participant. Index 0 is the own side, whose stream carries the
    // microphone, and index 1 is the one just added.
    test_peer& peer = join(1);
    // The two directions use different frequencies, so a side that merely got its own sound back
    // would not pass.
    peer.voice = simulated_tone(1000, 8000);
    // A step of talk counts as 60 ms, so 40 steps are 2.4 s of sound. More than 20 packets must
    // have arrived by then, half a packet per step.
    talk(40);
    EXPECT_GT(amplitude(peer.heard, 440), LOUD);
    EXPECT_GT(amplitude(audio_.take_played(), 1000), LOUD);
    EXPECT_THAT(call_.events(), ElementsAre(KO_MEDIA_ABOUT_TO_CREATE_SOUND_PORT, KO_MEDIA_SOUND_PORT_CREATED,
                                            KO_MEDIA_AUDIO_STREAM_STARTED, KO_MEDIA_AUDIO_STREAM_STARTED));
    EXPECT_GT(call_.media.callback_counters.rec_sample_count, 0U);
    EXPECT_GT(summarise_participant_media(call_.group.participants[1].media).rx_audio_packet_count, 20U);
    // A start with nothing left to do must succeed without a fifth event, so callers may repeat it
    // freely.
    EXPECT_EQ(start(), PJ_SUCCESS) << "again";
    EXPECT_EQ(call_.events().size(), 4U);
}

TEST_F(SoundOfACall, WhoLeavesIsSilentAndWhoComesBackIsHeard)
{
    add("200@@", 1);
    ASSERT_EQ(start(), PJ_SUCCESS);
    join(1);
    add("300@@", 2);
    ASSERT_EQ(start(), PJ_SUCCESS);
    audio_.microphone = simulated_tone(440, 8000);
    // Both voices are mixed into one playback. At 4000 each they add up to at most 8000, the level
    // of the single voice in the test above.
    peers_[0].voice = simulated_tone(1000, 4000);
    test_peer& third = join(2);
    third.voice = simulated_tone(1500, 4000);
    talk(40);
    samples played = audio_.take_played();
    EXPECT_GT(amplitude(played, 1000), LOUD / 2);
    EXPECT_GT(amplitude(played, 1500), LOUD / 2);
    // This peer joined before the third was added, so its sound shows that the second start kept
    // the first connection working.
    EXPECT_GT(amplitude(peers_[0].heard, 440), LOUD) << "also after the settings changed";

    // The one in the middle leaves.
    simulated_participant& second = call_.group.participants[1];
    {
        // Taking down a single participant's stream is done with the stream mutex held, whereas
        // disconnect_and_destroy_audio_stream is called without it further down.
        const ko_stream_mutex_guard lock;
        disconnect_and_destroy_audio_stream_for_participant(&call_.context, snapshot(1));
    }
    second.seen.is_connected = false;
    talk(20);
    // The first 20 steps let sound that was already under way play out. It is thrown away, so that
    // only the next 20 steps are measured.
    audio_.take_played();
    talk(20);
    played = audio_.take_played();
    EXPECT_LT(amplitude(played, 1000), SILENT);
    EXPECT_GT(amplitude(played, 1500), LOUD / 2);

    second.seen.is_connected = true;
    ASSERT_EQ(start(), PJ_SUCCESS);
    talk(40);
    EXPECT_GT(amplitude(audio_.take_played(), 1000), LOUD / 2);
}

// Each broken microphone is checked every 1020 ms for a minute, which makes 58 checks, the last at
// 59160 ms. Only 4 of them may ask for a restart.
TEST_F(SoundOfACall, AMicrophoneThatNoNewStartHelpsIsStartedMoreAndMoreRarely)
{
    constexpr int16_t MUTED = 0, BROKEN = INT16_MAX;
    constexpr uint32_t CHECK_MS = 1020;
    call_.params->restart_audio_on_white_noise = 1;
    ASSERT_EQ(start(), PJ_SUCCESS);
    for (const int16_t sample : {MUTED, BROKEN}) {
        // The sample is captured by value because the function outlives this round of the loop.
        audio_.microphone = [sample](std::span<int16_t> frame, uint32_t) { std::ranges::fill(frame, sample); };
        // What was learnt about the muted microphone must not count against the next one, or its
        // number of restarts would depend on the order.
        call_.media.sound_health = {};
        call_.media.callback_counters.clear();
        int restarts = 0;
        uint32_t since_restart_ms = 0;
        for (uint32_t active_ms = CHECK_MS; active_ms <= 60'000; active_ms += CHECK_MS) {
            talk(CHECK_MS / 60);
            since_restart_ms += CHECK_MS;
            if (check_sound_device(&call_.context, active_ms, since_restart_ms)) {
                restarts++;
                // The check is given both the whole active time and the time since the last
                // restart, so only the latter begins again at zero.
                since_restart_ms = 0;
            }
        }
        EXPECT_EQ(restarts, 4) << sample;
    }
}

TEST_F(SoundOfACall, GoesOnWhereItWasWhenAllStreamsAreMadeAnew)
{
    add("200@@", 1);
    audio_.microphone = simulated_tone(440, 8000);
    ASSERT_EQ(start(), PJ_SUCCESS);
    test_peer& peer = join(1);
    const auto count_packets = [this] {
        return summarise_participant_media(call_.group.participants[1].media).rx_audio_packet_count;
    };
    talk(20);
    const uint32_t before = count_packets();
    EXPECT_GT(before, 0U);
    ASSERT_EQ(disconnect_and_destroy_audio_stream(&call_.context), PJ_SUCCESS);
    EXPECT_EQ(call_get_streams_state(&call_.group, false), kStreamsStateNone);
    ASSERT_EQ(start(), PJ_SUCCESS);
    // The count must carry on from the streams that were destroyed. One that began at zero would
    // fall below the earlier value.
    EXPECT_GE(count_packets(), before);
    // The peer is kept, with all it remembers of earlier packets. Only its recording is emptied,
    // so that sound from before the restart cannot pass the test.
    peer.heard.clear();
    talk(40);
    EXPECT_GT(amplitude(peer.heard, 440), LOUD) << "packets with numbers that were used before are refused";
}

TEST_F(SoundOfACall, WhoIsMutedSendsSilence)
{
    add("200@@", 1);
    // Set before the start, so the stream has to be muted as it is made.
    call_.group.participants[0].seen.is_muted = true;
    audio_.microphone = simulated_tone(440, 8000);
    ASSERT_EQ(start(), PJ_SUCCESS);
    test_peer& peer = join(1);
    talk(40);
    EXPECT_LT(amplitude(peer.heard, 440), SILENT);
    EXPECT_THAT(call_.messages(), ElementsAre("mute 1"));
    pjmedia_stream_unmute(call_.group.participants[0].media.audio_stream);
    // The recording still holds the 40 silent steps, so the tone fills at most 80 of 120 steps.
    talk(80);
    EXPECT_GT(amplitude(peer.heard, 440), LOUD);
}

TEST_F(SoundOfACall, NothingIsLeftOfADeviceThatDoesNotOpen)
{
    add("200@@", 1);
    for (const pj_status_t cause : {pj_status_t{KO_ECALL_AUDIO_ACCESS_DENIED}, pj_status_t{PJ_EUNKNOWN}}) {
        audio_.stream_status = cause;
        EXPECT_EQ(start(), cause);
        // A failed start has to take back what it had built, since the next round and the final
        // start use the same call again.
        EXPECT_EQ(call_.media.conf_bridge, nullptr);
        EXPECT_EQ(call_.media.snd_port, nullptr);
        EXPECT_EQ(call_.media.tones, nullptr);
        EXPECT_EQ(call_.group.participants[0].media.audio_stream, nullptr);
    }
    EXPECT_EQ(call_.events().back(), KO_MEDIA_AUDIO_INIT_ERROR);
    audio_.stream_status = PJ_SUCCESS;
    EXPECT_EQ(start(), PJ_SUCCESS);
    EXPECT_EQ(call_get_streams_state(&call_.group, false), kStreamsStateAll);
}

TEST_F(SoundOfACall, MayEndInsideEachEvent)
{
    add("200@@", 1);
    // The events come at later and later stages, so each round leaves the start with more to undo
    // when the call ends under it.
    for (const ko_media_event_code code :
         {KO_MEDIA_ABOUT_TO_CREATE_SOUND_PORT, KO_MEDIA_SOUND_PORT_CREATED, KO_MEDIA_AUDIO_STREAM_STARTED}) {
        call_.has_ended = false;
        call_.on_event = [&](ko_media_event_code event) {
            if (event == code)
                end_call();
        };
        EXPECT_EQ(start(), KO_ECALL_NOT_ACTIVE) << code;
        EXPECT_EQ(call_.media.conf_bridge, nullptr);
        EXPECT_EQ(call_.group.participants[0].media.audio_stream, nullptr);
    }
}

/// Devices, network and events run on threads of their own.
TEST_F(SoundOfACall, MayEndInTheMiddleOfEverything)
{
    add("200@@", 1);
    add("300@@", 2);
    // The device now asks for sound by itself, which is why talk is not used here.
    audio_.has_a_clock = true;
    audio_.microphone = simulated_tone(440, 8000);
    call_.params->media.audio_encode_offload = true;
    ASSERT_EQ(start(), PJ_SUCCESS);
    join(1);
    join(2);
    std::atomic<bool> is_over{false};
    std::thread network([&] {
        while (!is_over) {
            run_network();
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    });
    for (int i = 0; i < 3; i++) {
        // The count is taken anew in each round, so 3200 more samples must be played after every
        // restart but the last. The call therefore ends right after a start.
        EXPECT_TRUE(happens([&, heard = call_.media.callback_counters.play_sample_count.load()] {
            return call_.media.callback_counters.play_sample_count > heard + 3200;
        }));
        EXPECT_EQ(disconnect_and_destroy_audio_stream(&call_.context), PJ_SUCCESS);
        EXPECT_EQ(start(), PJ_SUCCESS);
    }
    end_call();
    // The network thread is told to stop only after the call has ended, so packets may still come
    // in during the teardown. It must be joined before is_over goes out of scope.
    is_over = true;
    network.join();
}

TEST_F(SoundOfACall, IgnoresEventsOfStreamsThatAreGone)
{
    add("200@@", 1);
    ASSERT_EQ(start(), PJ_SUCCESS);
    std::deque<simulated_participant>& participants = call_.group.participants;
    const auto publish = [](pjmedia_stream* publisher, const char* speaker) {
        pjmedia_event event;
        pjmedia_event_init_with_name(&event, PJMEDIA_EVENT_SPEAKING_STATE_CHANGED, speaker, nullptr, publisher);
        pjmedia_event_set_data<PJMEDIA_EVENT_SPEAKING_STATE_CHANGED>(&event, 1);
        pjmedia_event_publish(nullptr, publisher, &event, PJMEDIA_EVENT_PUBLISH_POST);
    };
    pjmedia_stream* gone;
    {
        const ko_stream_mutex_guard lock;  // the event waits for it
        // The stream itself lives on, but no participant points to it by the time the handler gets
        // the lock.
        gone = std::exchange(participants[1].media.audio_stream, nullptr);
        publish(gone, "200@@");
    }
    publish(participants[0].media.audio_stream, "100@@");
    const auto is_speaking = [&](size_t index) {
        const ko_stream_mutex_guard lock;
        return participants[index].speaking_state == 1;
    };
    // The second event serves as a marker. Once it has taken effect, the first, posted earlier, is
    // expected to have been handled too.
    EXPECT_TRUE(happens([&] { return is_speaking(0); }));
    EXPECT_FALSE(is_speaking(1));
    // Gives the stream back to its participant, as nothing else would refer to it after the test.
    participants[1].media.audio_stream = gone;
}

}  // namespace
