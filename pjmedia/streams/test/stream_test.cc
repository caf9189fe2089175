/// Audio streams: two people talk.

#include <algorithm>
#include <cstdlib>
#include <new>
#include <thread>

#include <gmock/gmock.h>

#include "allocations.h"
#include "audio/aqs.h"
#include "audio_call.h"

namespace {

/// The same losses and delays in every run.
class bad_luck {
public:
    uint32_t next(uint32_t bound)
    {
        state_ = state_ * 1664525 + 1013904223;
        // The upper half of the state is used, since the lowest bits of such a generator repeat
        // after a few steps. The multiplication is meant to wrap at 32 bits.
        return state_ / 65536 % bound;
    }

private:
    uint32_t state_ = 1;
};

// One in ten on average, not at regular distances, so two losses in a row happen too.
void lose_every_tenth(test_network* network, bad_luck* luck)
{
    network->loses = [luck](int) { return luck->next(10) == 0; };
}

}  // namespace

TEST(AudioStream, EachHearsTheOther)
{
    struct {
        uint32_t clock_rate;
        uint16_t frame_ms;
        uint8_t frames_per_packet;
    } const cases[] = {{16000, 60, 1}, {8000, 60, 2}, {24000, 20, 3}, {48000, 20, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.clock_rate << " Hz, " << c.frame_ms << " ms");
        test_talk talk(c.clock_rate, c.frame_ms);
        talk.alice.voice = talk.bob.voice = spoken_words(c.clock_rate);
        // Bob is 5 seconds ahead in the same text, so at no time do both say the same, and hearing
        // oneself wouldn't pass for hearing the other.
        std::ranges::rotate(talk.bob.voice, talk.bob.voice.begin() + c.clock_rate * 5);
        talk.begin();
        talk.set_frames_per_packet(c.frames_per_packet);
        talk.run(5'000);
        // Two frames of 60 ms in a packet make 5,000 / 60 / 2 = 41 packets, three of 20 ms make
        // 83.
        const int packets = 5'000 / c.frame_ms / c.frames_per_packet;
        EXPECT_NEAR(talk.alice.transport.network.packets, packets, 10) << "with those of RTCP";
        for (const auto& [speaker, listener] : {std::pair(&talk.alice, &talk.bob), {&talk.bob, &talk.alice}}) {
            const auto understood = talk.compare(speaker->voice, listener->heard);
            EXPECT_GE(understood.percent, 85);
            // A packet can leave only when its last frame is recorded, so its whole length is
            // added to what the way and the buffer may take: 160 ms for one frame of 60 ms, 220 ms
            // for two.
            EXPECT_LE(understood.delay_ms, 100 + c.frame_ms * c.frames_per_packet);
        }
    }
}

/// Everybody chooses the length of his frames, and may change it during the call.
TEST(AudioStream, HearsFramesOfAnyLength)
{
    constexpr uint32_t RATE = 16000;  // here a long frame doesn't consist of short ones
    test_talk talk(RATE, 60);
    talk.alice.voice = spoken_words(RATE);
    talk.begin();
    for (const uint16_t frame_ms : {20, 10, 40, 60}) {
        SCOPED_TRACE(frame_ms);
        // Each person hears as many samples as he speaks, so the length of what was heard also
        // tells the position in the voice.
        const size_t start = talk.alice.heard.size();
        talk.alice.change_frames(talk.endpoint(), frame_ms);
        // 2,520 ms are a whole number of frames for each length: 126 of 20 ms, 252 of 10, 63 of 40
        // and 42 of 60.
        talk.run(2'520);
        const samples said(talk.alice.voice.begin() + static_cast<ptrdiff_t>(start),
                           talk.alice.voice.begin() + static_cast<ptrdiff_t>(talk.alice.heard.size()));
        const samples heard(talk.bob.heard.begin() + static_cast<ptrdiff_t>(start), talk.bob.heard.end());
        const auto understood = talk.compare(said, heard);
        EXPECT_GE(understood.percent, 80);
        EXPECT_LE(understood.delay_ms, 200);
    }
}

TEST(AudioStream, TakesNoMemoryPerFrame)
{
    test_talk talk;
    talk.alice.voice = spoken_words(16000);
    talk.estimate_bandwidth();
    talk.begin();
    // What is allocated once at the start, such as buffers that grow to their size, is over before
    // the counting begins.
    talk.run(1'000);
    talk.on_port_call = [](bool begins) { counts_allocations = begins; };
    // The fake transport copies packets into vectors and maps. Its work happens inside the calls
    // that are counted, so counting stops for that time and goes on afterwards.
    talk.alice.transport.on_use = [](bool begins) { counts_allocations = !begins; };
    talk.run(2'000);
    talk.on_port_call = talk.alice.transport.on_use = nullptr;
    EXPECT_EQ(allocations, 0);
}

TEST(AudioStream, AsksForLostPacketsAgain)
{
    test_talk talk;
    talk.alice.voice = spoken_words(16000);
    talk.begin();
    bad_luck luck;
    lose_every_tenth(&talk.alice.transport.network, &luck);
    // Asked only for packets that aren't lost, from the same luck, which gives 40 to 89 ms.
    talk.alice.transport.network.delay_ms = [&luck](int) { return 40 + static_cast<int>(luck.next(50)); };
    // A request takes 20 ms to Alice and the answer 40 to 89 ms back, so 200 ms in the buffer
    // leave time for it before the frame is due.
    pjmedia_stream_set_jbuf_min_delay(talk.bob.other, 200, 400);
    talk.run(11'000);
    EXPECT_GE(talk.compare(talk.alice.voice, talk.bob.heard).percent, 90);

    const pjmedia_stream_rx_counters counters = pjmedia_stream_get_counters(talk.bob.other).rx;
    EXPECT_GE(counters.retransmits_requested, 10);
    // Answers go the same bad way and are lost as well, about one in ten.
    EXPECT_GE(counters.retransmits_received, counters.retransmits_requested * 3 / 4);
    // Only Alice's way loses packets. Bob's requests all arrive, so both sides must count the same
    // number.
    EXPECT_EQ(pjmedia_stream_get_counters(talk.alice.own).tx.retransmits_sent, counters.retransmits_requested);
}

TEST(AudioStream, MendsLossesInManyWays)
{
    struct {
        const char* what;
        void (*set)(pjmedia_stream_tuning*);
        uint32_t resend_interval_ms;
        uint32_t (*count)(const pjmedia_stream_rx_counters&);  ///< packets or frames that it brought
    } const cases[] = {
        {"earlier frames in each packet",
         [](pjmedia_stream_tuning* tuning) {
             // Asking again is switched off in the first three cases, so that the losses can only
             // be mended by what the case is about.
             tuning->nack.is_on = false;
             tuning->fec.fec_mode = PJMEDIA_STREAM_FEC_SEND;
             tuning->fec.fec_frames = 2;
             tuning->fec.opus_fec_cache_size = 16;
         },
         0, [](const pjmedia_stream_rx_counters& counters) { return counters.fec_ext_frames; }},
        {"parity packets",
         [](pjmedia_stream_tuning* tuning) {
             tuning->nack.is_on = false;
             // One switch is for the feature, the other for the sending side, and this case sets
             // both.
             tuning->fec.enable_audio_oob_fec_feature = tuning->fec.enable_audio_oob_fec_for_sender = true;
             tuning->fec.audio_oob_fec_ratio = 1;
             tuning->fec.audio_oob_fec_min_pkts = 1;
             tuning->fec.audio_oob_fec_max_pkts = 2;
         },
         0, [](const pjmedia_stream_rx_counters& counters) { return counters.ulp_fec_packets; }},
        {"every packet twice", [](pjmedia_stream_tuning* tuning) { tuning->nack.is_on = false; }, 60,
         [](const pjmedia_stream_rx_counters& counters) { return counters.late_packets; }},
        {"asked for as soon as the next one comes",
         [](pjmedia_stream_tuning* tuning) { tuning->nack.audio_nack_algo_mask = AUDIO_NACK_ON_GAP; }, 0,
         [](const pjmedia_stream_rx_counters& counters) { return counters.retransmits_received; }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        test_talk talk;
        talk.alice.voice = spoken_words(16000);
        // Must come before begin, since the tuning is part of the info that the streams are begun
        // with. The resend interval and the buffer's delay are set on the streams themselves.
        c.set(&talk.info.tuning);
        talk.begin();
        pjmedia_stream_set_rtx_resend_interval(talk.alice.own, c.resend_interval_ms);
        pjmedia_stream_set_jbuf_min_delay(talk.bob.other, 120, 400);
        bad_luck luck;
        // The luck is new for each case, so each starts from the same series of numbers.
        lose_every_tenth(&talk.alice.transport.network, &luck);
        talk.run(11'000);
        EXPECT_GE(talk.compare(talk.alice.voice, talk.bob.heard).percent, 87) << "it would be 80";
        // Good sound alone could come from concealing the gaps. The counter proves that the means
        // in question was at work.
        EXPECT_GT(c.count(pjmedia_stream_get_counters(talk.bob.other).rx), 5);
    }
}

TEST(AudioStream, GoesOnAfterAnOutage)
{
    test_talk talk;
    talk.alice.voice = spoken_words(16000);
    talk.begin();
    talk.run(1'000);
    // The transport itself returns an error for RTP, unlike a loss, which the sender wouldn't
    // notice.
    talk.alice.transport.is_refusing = true;
    talk.run(4'000);
    talk.alice.transport.is_refusing = false;
    talk.run(6'500);
    // 16,000 * 11 / 2 samples are 5.5 seconds, and the outage ended after 1,000 + 4,000 ms.
    const auto after = talk.compare(talk.alice.voice, talk.bob.heard, 16000 * 11 / 2);
    EXPECT_GE(after.percent, 95) << "from half a second after it";
    EXPECT_LE(after.delay_ms, 200);

    // The next one lasts until somebody hangs up because of it.
    const auto missing_ms = [&] { return pjmedia_stream_get_counters(talk.bob.other).rx.gaps[AUDIO_GAP_ALL].total_ms; };
    const uint32_t before = missing_ms();
    EXPECT_NEAR(before, 4'000, 300);
    talk.alice.transport.is_refusing = true;
    talk.run(3'000);
    // No packet has ended this gap yet, but its time must already be in the total. Otherwise a
    // call that ends during an outage would report none.
    EXPECT_NEAR(missing_ms() - before, 3'000, 300);
}

/// Hardly any silence can be left out, so all is played a little faster until the voice is in time again.
TEST(AudioStream, CatchesUpWithWhoSpeaksWithoutPauses)
{
    constexpr int LATEST_MS = 1'200, SLOW_FROM_MS = 2'000;
    for (const uint16_t frame_ms : {60, 20, 10}) {
        SCOPED_TRACE(frame_ms);
        test_talk talk(16000, frame_ms);
        const samples words = spoken_words(16000);
        constexpr size_t PIECE = 960;
        // Only pieces of 60 ms with a loud sample are kept, and the words start over until there
        // are 25 seconds. The test runs for 24, so the voice doesn't end before it.
        for (size_t at = 0; talk.alice.voice.size() < 16000 * 25; at = (at + PIECE) % words.size()) {
            const auto piece = std::span(words).subspan(at, std::min(PIECE, words.size() - at));
            if (*std::ranges::max_element(piece) > 1500)
                talk.alice.voice.insert(talk.alice.voice.end(), piece.begin(), piece.end());
        }
        // Packets come later and later, then all at once.
        talk.alice.transport.network.delay_ms = [frame_ms](int packet) {
            const int late = packet * frame_ms - SLOW_FROM_MS;
            // With frames of 20 ms, packet 101 is made at 2,020 ms and takes 25 + 1,180 ms, packet
            // 150 is made at 3,000 ms and takes 25 + 200. Both arrive at 3,225 ms, and so do those
            // between them.
            return 25 + (late > 0 && late < LATEST_MS ? LATEST_MS - late : 0);
        };
        talk.begin();
        talk.run(4'000);
        pjmedia_jbuf_state state;
        pjmedia_stream_get_jbuf_state(talk.bob.other, &state);
        // More than a second of sound came at once. The size is in frames, so it is multiplied by
        // their length.
        EXPECT_GT(state.size * frame_ms, 900);
        talk.run(20'000);
        pjmedia_stream_get_jbuf_state(talk.bob.other, &state);
        EXPECT_LE(state.size * frame_ms, 300);
        // Among short frames are some between two words, which may be left out.
        EXPECT_LE((state.shrink_discard + state.discard) * frame_ms, frame_ms < 60 ? LATEST_MS / 2 : 0);
    }
}

TEST(AudioStream, LosesNothingWhenTheMicrophoneIsLate)
{
    test_talk talk;
    talk.alice.voice = spoken_words(16000);
    talk.begin();
    talk.run(1'000);
    for (int i = 0; i < 4; i++) {
        pj_timestamp recorded[5];
        // For 300 ms Bob listens on time while Alice's device delivers nothing. Then her five
        // frames come at once, each with the time at which it was recorded.
        for (pj_timestamp& time : recorded) {
            let_time_pass(std::chrono::milliseconds(60));
            time = pj_now();
            talk.bob.listen(talk.frame_size);
        }
        for (const pj_timestamp& time : recorded)
            talk.alice.speak(talk.frame_size, time);
        talk.run(1'000);
    }
    talk.run(4'000);
    const auto all = talk.compare(talk.alice.voice, talk.bob.heard, 16000);
    EXPECT_GE(all.percent, 95);
    // The buffer has to bridge the 300 ms of a late burst, so more delay is allowed here than in
    // other tests.
    EXPECT_LE(all.delay_ms, 400);
}

TEST(AudioStream, SendsSilenceWhileMuted)
{
    test_talk talk;
    talk.alice.voice = spoken_words(16000);
    talk.begin();
    talk.run(1'000);
    pjmedia_stream_mute(talk.alice.own);
    talk.run(3'000);
    pjmedia_stream_unmute(talk.alice.own);
    talk.run(3'000);
    const auto loudest = [&](size_t from, size_t to) {
        return *std::max_element(talk.bob.heard.begin() + from, talk.bob.heard.begin() + to);
    };
    // Muted from 1 to 4 seconds. The first half second is left out, because sound from before is
    // still on its way or in the buffer.
    EXPECT_LT(loudest(16000 * 3 / 2, 16000 * 4), 50);
    // The voice is back from 4 seconds on, and the same half second is granted.
    EXPECT_GT(loudest(16000 * 9 / 2, 16000 * 7), 5000);
}

TEST(AudioStream, SendsLittleDuringSilence)
{
    test_talk talk;
    talk.info.param.setting.dtx = true;
    const samples words = spoken_words(16000);
    talk.alice.voice.assign(words.begin(), words.begin() + 16000 * 3 / 2);
    // Filled up with zeros: words until 1.5 seconds, silence until 6, then the same words again.
    talk.alice.voice.resize(16000 * 6);
    talk.alice.voice.insert(talk.alice.voice.end(), words.begin(), words.begin() + 16000 * 3 / 2);
    talk.begin();
    talk.run(2'500);
    // Taken one second into the silence, so that the end of the speech doesn't count. The next 3
    // seconds lie in the silence entirely.
    const int before = talk.alice.transport.network.packets;
    talk.run(3'000);
    EXPECT_LT(talk.alice.transport.network.packets - before, 15) << "of 50 frames";
    talk.run(2'500);
    const auto after = talk.compare(talk.alice.voice, talk.bob.heard, 16000 * 6);
    EXPECT_GE(after.percent, 85);
    EXPECT_LE(after.delay_ms, 400);
    const pjmedia_stream_rx_counters counters = pjmedia_stream_get_counters(talk.bob.other).rx;
    EXPECT_GT(counters.dtx.frames, 0);
    // The numbers of frames that weren't sent must not look like missing packets to the listener.
    EXPECT_EQ(counters.retransmits_requested, 0) << "nothing was lost";
}

TEST(AudioStream, TravelsBehindPictures)
{
    test_talk talk;
    talk.alice.voice = spoken_words(16000);
    talk.begin();
    pjmedia_stream_piggyback_set_params(talk.alice.own, true, 80);
    pjmedia_stream_piggyback_set_video_enabled(talk.alice.own, true);
    const int before = talk.alice.transport.network.packets;
    talk.on_step = [&] {
        uint8_t packet[1000];
        // The size goes in as the room that there is and comes out as the length of the packet.
        // Five bytes are too few, and the refusal must leave the packet waiting, because the
        // second call is to get it.
        size_t size = 5;
        EXPECT_NE(pjmedia_stream_get_unsent_packet_for_video(talk.alice.own, packet, &size), PJ_SUCCESS);
        size = sizeof packet;
        if (pjmedia_stream_get_unsent_packet_for_video(talk.alice.own, packet, &size) == PJ_SUCCESS)
            audio_piggyback(talk.bob.other, packet, size);
    };
    talk.run(5'000);
    EXPECT_LT(talk.alice.transport.network.packets - before, 10) << "only RTCP";
    EXPECT_GE(talk.compare(talk.alice.voice, talk.bob.heard).percent, 90);
    talk.on_step = nullptr;

    // When none comes, the sound goes alone.
    pjmedia_stream_piggyback_set_params(talk.alice.own, true, 200);
    talk.run(5'000);
    // The switch is at 5 seconds and the comparison starts at 6, which leaves out the change
    // itself.
    EXPECT_GE(talk.compare(talk.alice.voice, talk.bob.heard, 16000 * 6).percent, 90);
}

TEST(AudioStream, ReportsToItsPeer)
{
    test_talk talk;
    talk.alice.voice = spoken_words(16000);
    talk.begin();
    bad_luck luck;
    // The first packets up to number 50 are spared. After that one in four is lost.
    talk.alice.transport.network.loses = [&luck](int packet) { return packet > 50 && luck.next(4) == 0; };
    talk.run(12'000);
    pjmedia_rtcp_stat stat;
    ASSERT_EQ(pjmedia_stream_get_rtcp_stat(talk.alice.other, &stat), PJ_SUCCESS);
    // In microseconds: 20 ms there and 20 ms back are the least that is possible.
    EXPECT_GE(stat.rtt.raw.total.last, 40'000);
    EXPECT_LE(stat.rtt.raw.total.last, 100'000);
    // RTCP gives the fraction lost in parts of 256, so one in four is 64. Each report covers only
    // a short time, hence the wide range.
    EXPECT_NEAR(stat.tx.fraction_lost, 64, 50);
    EXPECT_GT(get_cur_rx_bitrate(talk.bob.other), 5'000);
    EXPECT_GT(get_cur_tx_bitrate(talk.alice.own), 5'000);

    bool is_setup_error = false;
    EXPECT_FALSE(rtcp_bye_ko_call_terminated(talk.bob.other, &is_setup_error));
    // The goodbye is sent once, so it must not be lost by bad luck.
    talk.alice.transport.network.loses = [](int) { return false; };
    pjmedia_stream_send_rtcp_bye(talk.alice.own, "KO_CALL_TERMINATED");
    // One frame time of 60 ms is enough for a packet that travels for 20 ms.
    talk.run(60);
    EXPECT_TRUE(rtcp_bye_ko_call_terminated(talk.bob.other, &is_setup_error));
}

TEST(AudioStream, TellsWhatItCanReceive)
{
    struct {
        const char* what;
        bool in_headers;
    } const cases[] = {{"in RTCP", false}, {"in the headers of its packets", true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        test_talk talk;
        talk.alice.voice = spoken_words(16000);
        talk.estimate_bandwidth();
        pjmedia_stream_tuning& tuning = talk.info.tuning;
        tuning.enable_fast_remb = c.in_headers;
        tuning.enable_loss_info_ext = tuning.rtp_hdr_loss_info_if_consume = c.in_headers;
        tuning.loss_info_ext_int_msec = 1000;
        // Extensions are numbered from 1, so number n has bit n - 1 in the mask.
        if (c.in_headers)
            talk.info.rtp_ext_mask |= 1 << (PJMEDIA_RTP_EXT_FAST_REMB - 1) | 1 << (PJMEDIA_RTP_EXT_LOSS_INFO - 1);
        talk.begin();
        pjmedia_stream_set_rtcp_interval(talk.bob.own, 30'000);
        bad_luck luck;
        lose_every_tenth(&talk.alice.transport.network, &luck);
        talk.run(6'000);
        const pjmedia_rtcp_stat& stat = talk.alice.session.stat;
        EXPECT_GT(stat.peer.rx_estimate, 6'000);
        EXPECT_LE(stat.peer.rx_estimate, 150'000);
        EXPECT_GT(stat.tx.remb.total.count, 2);
        EXPECT_GE(stat.tx.remb.total.min, 6'000) << "nothing was told before there was an estimate";
        // Losses are told only in the headers, the estimate in both cases.
        EXPECT_EQ(stat.tx.told_losses.count > 0, c.in_headers);
    }
}

TEST(AudioStream, KnowsWhoSpeaksAndHowItIsHeard)
{
    test_talk talk;
    pjmedia_stream_tuning& tuning = talk.info.tuning;
    tuning.voice.speaker_status_events = tuning.voice.speaker_status_rx = tuning.voice.compute_rx_audio_level = true;
    tuning.aqs_config.aqs_bitmap = AQS_BY_GAPS | AQS_BY_PRESENT_GAPS;
    tuning.aqs_config.aqs_trigger_gap_in_ms = 1000;
    talk.alice.voice = spoken_words(16000);
    talk.begin();
    talk.run(900);
    // The speaker's own stream and the one that plays her at the other end must agree. A status of
    // 0 means talking, and a lower level is louder.
    for (const pjmedia_stream* stream : {talk.alice.own, talk.bob.other}) {
        EXPECT_EQ(pjmedia_stream_get_speaker_status(stream), 0);
        EXPECT_LT(pjmedia_stream_get_audio_level(stream), 50);
    }
    // Bob has no voice in this test, so Alice sees him as silent.
    EXPECT_NE(pjmedia_stream_get_speaker_status(talk.alice.other), 0);

    // Only Alice's way is cut. Bob's word about how he hears her still gets through.
    talk.alice.transport.network.loses = [](int) { return true; };
    talk.run(600);
    EXPECT_EQ(talk.alice.session.stat.tx.peer_aqs, 2) << "nothing is heard for more than 240 ms";
    talk.alice.transport.network.loses = [](int) { return false; };
    talk.run(5'000);
    // The verdict is taken back once the sound is good again, it doesn't stick.
    EXPECT_EQ(talk.alice.session.stat.tx.peer_aqs, 0);
}

TEST(AudioStream, RestsWhileTheRelayHoldsItBack)
{
    test_talk talk;
    talk.info.tuning.capping.enable_audio_capping_on_duvezar = talk.info.tuning.capping.enable_valid_pause_check = true;
    talk.info.tuning.capping.audio_capping_pause_sn_window_msec = 500;
    talk.alice.voice = spoken_words(16000);
    talk.begin();
    talk.run(1'200);  // 20 packets
    // The pause names the last packet before it. Some 20 have come by now, so a pause after number
    // 5 is out of date and is refused.
    pjmedia_stream_capping_pause(talk.bob.other, 5);
    EXPECT_FALSE(pjmedia_stream_is_capping_paused(talk.bob.other)) << "later packets came";
    // Set before the pause, since any later packet that came through would end it.
    talk.alice.transport.network.loses = [](int) { return true; };
    pjmedia_stream_capping_pause(talk.bob.other, 20);
    talk.run(3'000);
    EXPECT_TRUE(pjmedia_stream_is_capping_paused(talk.bob.other));
    EXPECT_TRUE(pjmedia_stream_is_jbuf_in_dtx(talk.bob.other));

    talk.alice.transport.network.loses = [](int) { return false; };
    talk.run(1'000);
    EXPECT_FALSE(pjmedia_stream_is_capping_paused(talk.bob.other));
    const pjmedia_stream_rx_counters counters = pjmedia_stream_get_counters(talk.bob.other).rx;
    // The outdated pause isn't counted, and the 3 seconds without packets show up as a pause and
    // not as a gap.
    EXPECT_EQ(counters.pauses, 1);
    EXPECT_NEAR(counters.paused_ms, 3'000, 100);
    EXPECT_EQ(counters.gaps[AUDIO_GAP_ALL].count, 0);
}

TEST(AudioStream, IsUsedByAllThreadsOfACall)
{
    test_talk talk;
    talk.alice.voice = talk.bob.voice = spoken_words(16000);
    talk.info.tuning.voice.speaker_status_events = talk.info.tuning.voice.speaker_status_rx = true;
    talk.begin();
    // Nobody moves the test clock here, so the threads run in real time.
    talk.clock.reset();
    std::atomic<bool> is_over{false};
    // Declared after the talk and the flag, so the threads are joined before either of them is
    // destroyed.
    std::vector<std::jthread> threads;
    const auto repeat = [&](auto work) {
        threads.emplace_back([&is_over, work] {
            while (!is_over) {
                work();
                std::this_thread::yield();
            }
        });
    };
    // For each person the microphone, the speaker and the network have a thread of their own, as
    // in a call. Two more threads change the settings and read the statistics meanwhile.
    for (test_person* person : {&talk.alice, &talk.bob}) {
        repeat([&talk, person] { person->speak(talk.frame_size); });
        repeat([&talk, person] { person->listen(talk.frame_size); });
        repeat([person] { person->transport.receive(); });
    }
    repeat([&talk] {
        pjmedia_codec_param param = talk.info.param;
        param.setting.frm_per_pkt = 2;
        pjmedia_stream_modify_codec(talk.alice.own, param);
        pjmedia_stream_update_info(talk.alice.own, talk.info, 13775);
        pjmedia_stream_update_info(talk.bob.other, talk.info, 13767 | PJMEDIA_STREAM_UPDATE_JITTER_BUFFER);
        // Bob's stream is paused and resumed again and again while his other threads use it.
        // Alice's is only resumed, so that must do no harm to a stream that already runs.
        pjmedia_stream_pause(talk.bob.other, PJMEDIA_DIR_BOTH);
        pjmedia_stream_resume(talk.bob.other, PJMEDIA_DIR_BOTH);
        pjmedia_stream_resume(talk.alice.own, PJMEDIA_DIR_BOTH);
    });
    repeat([&talk] {
        for (pjmedia_stream* stream : {talk.alice.own, talk.bob.other}) {
            pjmedia_stream_stat stat;
            pjmedia_stream_get_stat(stream, &stat);
            pjmedia_stream_get_counters(stream);
            pjmedia_codec_stat codec;
            pjmedia_stream_get_codec_stat(stream, PJMEDIA_DIR_BOTH, &codec);
            pjmedia_stream_get_playout_position_ms(stream);
            stream_reset_stat(stream);
        }
    });
    // Must not be an ASSERT: that would return with the flag still false, and joining the threads
    // would then never end.
    EXPECT_TRUE(happens([&] { return talk.alice.transport.network.packets > 300; }));
    is_over = true;
}
