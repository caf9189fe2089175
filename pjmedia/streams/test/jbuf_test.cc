/// The audio jitter buffer: packets come as networks bring them, and a device takes a frame every 20 ms.

#include "audio/jbuf.h"

#include <sstream>

#include <gmock/gmock.h>

#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/codec.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

using std::chrono::milliseconds;
using testing::ElementsAre;

namespace {

// Drives the jitter buffer by hand with frames whose payload is text, and writes down what comes
// out as one character for each frame time. The fixture makes a buffer from its current settings,
// put hands in a frame, and get moves the clock by 20 ms before it takes one out. On top of these,
// run turns a line of arrivals into a line of sounds that can be compared at a glance. Changed
// settings need another begin, because they are read only there.
constexpr uint32_t FRAME_MS = 20;

/// Frames are texts: with a V they have a voice, with an F they carry error correction for the one before.
pj_status_t has_letter(const pjmedia_frame* frame, char letter, bool* out)
{
    *out = std::string_view(static_cast<const char*>(frame->buf), frame->size).find(letter) != std::string::npos;
    return PJ_SUCCESS;
}
// The buffer asks the codec only through these two calls. The search tells capitals from small
// letters, so "itself" carries no error correction although it has an f.
const pjmedia_codec_op TEXT_CODEC_OPERATIONS = {
    .has_voice = [](pjmedia_codec*, const pjmedia_frame* frame, bool* out) { return has_letter(frame, 'V', out); },
    .has_fec = [](pjmedia_codec*, const pjmedia_frame* frame, bool* out) { return has_letter(frame, 'F', out); },
};

class Jbuf : public testing::Test {
protected:
    Jbuf()
    {
        codec_.op = &TEXT_CODEC_OPERATIONS;
        param.max_disorder_distance = 4;
        param.disorder_hist_percentile = 100;
        param.disorder_hist_reset_interval = 30;
        param.min_elastic_frames = 1;
        param.min_elastic_ratio = 1.5F;
        param.max_playout_dist = 8;
        param.target_disorder_algo = JBUF_TARGET_DISORDER;
        param.fill_from_fec = true;
        // ASSERT macros return from the function that they stand in, which a constructor doesn't
        // allow, so the setup is in a method of its own.
        begin();
    }
    /// With the settings as they are now.
    void begin()
    {
        // Each call makes an empty buffer from the same pool. Frames may have at most 40 bytes.
        ASSERT_EQ(
            pjmedia_jbuf_create(pool_, "test", 40, FRAME_MS, 16000, pjmedia_jbuf_capacity(param, FRAME_MS), &jbuf),
            PJ_SUCCESS);
        pjmedia_jbuf_set_codec(jbuf, &codec_);
        ASSERT_EQ(pjmedia_jbuf_set_prefetch(jbuf, param), PJ_SUCCESS);
    }

    // The text lives only as long as this call, so what is played later must come from the
    // buffer's own copy.
    pj_status_t put(uint32_t number, std::string text = "V sound", uint32_t bits = PJMEDIA_AUDIO_FRAME_REGULAR,
                    bool is_answer = false)
    {
        pjmedia_frame frame;
        frame.type = PJMEDIA_FRAME_AUDIO;
        frame.buf = text.data();
        frame.size = frame.capacity = text.size();
        frame.frame_seq = number;
        // With 3 frames in a packet, frames 45 to 47 all belong to packet 15.
        frame.rtp_seq = static_cast<uint16_t>(number / frames_per_packet);
        frame.bit_info = bits;
        return pjmedia_jbuf_put(jbuf, frame, is_answer);
    }
    /// One frame time: the last digit of the frame that is played, or a sign for what is played in its place.
    char get()
    {
        // Time passes before the frame is taken, so whatever was put in before is up to one frame
        // time old by now.
        let_time_pass(milliseconds(FRAME_MS));
        char text[100];
        played = {};
        played.buf = text;
        played.capacity = sizeof text;
        pjmedia_jbuf_sample_delay(jbuf);
        const pjmedia_jb_frame_type type = pjmedia_jbuf_get(jbuf, &played);
        played_text.assign(text, played.size);
        // Indexed by the frame type, so the signs must stay in the order of the enumeration, and a
        // new type needs a sign here.
        constexpr char SIGNS[] = {'-', ' ', 'p', 'd', 'n', 'e'};
        return type == PJMEDIA_JB_NORMAL_FRAME ? static_cast<char>('0' + played.frame_seq % 10) : SIGNS[type];
    }
    /// What comes in each frame time, separated by blanks: numbers with commas between them, or a dot for nothing.
    std::string run(const std::string& arrivals)
    {
        std::istringstream ticks(arrivals);
        std::string sound;
        for (std::string tick; ticks >> tick;) {
            // A dot becomes an empty list, so nothing is put in but a frame is still taken.
            // Results of put are ignored, since some arrivals are meant to be refused.
            std::istringstream numbers(tick == "." ? "" : tick);
            for (std::string number; std::getline(numbers, number, ',');)
                put(static_cast<uint32_t>(std::stoul(number)));
            sound += get();
        }
        return sound;
    }
    /// So many frames in their order, one each frame time.
    void run_smoothly(uint32_t first, uint32_t end)
    {
        for (; first < end; first++) {
            put(first);
            get();
        }
    }
    std::vector<uint16_t> missing(const jb_nack_query& query)
    {
        // Room for six numbers. The result tells how many were filled in.
        std::vector<uint16_t> seqs(6);
        seqs.resize(build_audio_nack_seqs(jbuf, query, seqs));
        return seqs;
    }

    pjmedia_jbuf_param param;
    pjmedia_jbuf* jbuf = nullptr;
    uint32_t frames_per_packet = 1;
    pjmedia_frame played;
    std::string played_text;

private:
    test_pool pool_;
    pjmedia_codec codec_;
};

}  // namespace

TEST_F(Jbuf, PlaysFramesInTheirOrder)
{
    // One character is played for each group of arrivals. In "out of order", 13 comes in the
    // fourth frame time and is played in that same one, just in time. In "one is lost", 13 is
    // given up when its turn comes, though 14 is there. In "too late", the second 11 comes after
    // 11 and 12 were played, and changes nothing.
    struct {
        const char* what;
        const char* arrivals;
        const char* played;
    } const cases[] = {
        {"as they come", "10 11 12 13 14", "01234"},
        {"three in a packet", "10,11,12 . . 13,14,15 . .", "012345"},
        {"out of order", "10,11,12 15 14 13 . .", "012345"},
        {"one is lost", "10,11,12 . . 14,15 .  .", "012-45"},
        {"late at first: playout waits until it has some to spare", "10 . . 11 12 13 14 15", "0dddd123"},
        {"the sender begins anew", "5000,5001 5002 10,11 12 13", "01201"},
        {"a frame comes twice", "10,10,11 11 12", "012"},
        {"too late", "10,11,12,13 . . 11 14", "01234"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        begin();
        EXPECT_EQ(run(c.arrivals), c.played);
    }
}

TEST_F(Jbuf, ComesBackAfterAnOutage)
{
    run_smoothly(100, 150);
    // The sender went on counting during these 400 frame times, so it is at 150 + 400 = 550 when
    // it is heard again.
    for (int i = 0; i < 400; i++)
        get();
    std::string sound;
    for (uint32_t number = 550; number < 570; number++)
        sound += run(std::to_string(number));
    // 550 is played in the third frame time, once 551 and 552 have come as well. Two frames, 568
    // and 569, are still held at the end.
    EXPECT_EQ(sound, "dd012345678901234567");

    EXPECT_EQ(put(4000), PJ_SUCCESS) << "so far ahead that the sender must have begun anew";
    // This is 4000. The held 568 would show as 8.
    EXPECT_EQ(get(), '0');
}

/// While the network was gone, the peer was taken off the speaker.
TEST_F(Jbuf, HasNoOldSoundForWhoListensAgain)
{
    run_smoothly(0, 50);
    for (uint32_t number = 50; number < 90; number++) {
        put(number);
        let_time_pass(milliseconds(FRAME_MS));
    }
    // Playing on from the oldest frame that waits, 50, would give 0123.
    EXPECT_EQ(run("90 91 92 93"), "9012");
}

TEST_F(Jbuf, MakesRoomForWhatIsNew)
{
    for (uint32_t number = 0; number < 100; number++)
        put(number);
    EXPECT_EQ(put(150), PJ_SUCCESS);
    pjmedia_jbuf_state state;
    pjmedia_jbuf_query_state(jbuf, &state);
    // Frames 0 to 50 went, which leaves the 100 numbers from 51 to 150. So the next digit is that
    // of 51.
    EXPECT_EQ(state.discard, 51);
    EXPECT_EQ(get(), '1');
    EXPECT_EQ(put(151, std::string(41, 'x')), PJ_EINVAL) << "longer than a frame may be";
}

TEST_F(Jbuf, MakesLostFramesFromTheNextOne)
{
    put(10);
    put(12, "F next");
    EXPECT_EQ(get(), '0');
    EXPECT_EQ(get(), '1');
    // The buffer hands out the data of 12 in the place of 11 and marks it, so that the decoder
    // knows to use the error correction in it. Frame 12 itself is still played afterwards.
    EXPECT_TRUE(played.fec_fill);
    EXPECT_EQ(played_text, "F next");

    // A copy gives way to the frame itself, but to no other copy.
    put(15, "copy", PJMEDIA_AUDIO_FRAME_FEC_COPY);
    EXPECT_EQ(put(15, "late copy", PJMEDIA_AUDIO_FRAME_FEC_COPY), PJ_EIGNORED);
    EXPECT_EQ(put(15, "itself"), PJ_SUCCESS);
    // 13 and 14 stay lost: 15 carries nothing for the frame before it.
    EXPECT_EQ(run(". . . ."), "2--5");
    EXPECT_EQ(played_text, "itself");
}

TEST_F(Jbuf, LeavesOutSilentFramesWhenItHoldsTooMuch)
{
    run_smoothly(0, 50);
    for (uint32_t number = 50; number < 80; number++)
        put(number, number < 55 ? "Voice" : "noise");
    // 55 and 61 are missing from the line. Both are without voice, while 50 to 54 are played in
    // full although the buffer is just as full then.
    EXPECT_EQ(run(". . . . . . . . . . . . . . . . . . . . ."), "012346789023456789012") << "one frame each 200 ms";
}

TEST_F(Jbuf, WaitsForFramesThatWereAskedForAgain)
{
    run_smoothly(0, 50);
    put(51);
    put(52);
    pj_timestamp deadline = pj_now();
    // 70 ms cover the two frame times that are waited for, 40 ms, and the answer comes within
    // them.
    pj_timestamp_add_msec(&deadline, 70);
    pjmedia_jbuf_set_nack_deadline(jbuf, 50, deadline);
    EXPECT_EQ(run(". ."), "nn");
    EXPECT_EQ(put(50, "V answer", PJMEDIA_AUDIO_FRAME_REGULAR, true), PJ_SUCCESS);
    EXPECT_EQ(run(". . ."), "012");

    put(54);
    // Five frame times, 100 ms, have passed since the deadline was set to 70 ms, so it holds
    // nothing back any more and 53 counts as lost.
    pjmedia_jbuf_set_nack_deadline(jbuf, 50, deadline);
    EXPECT_EQ(run(". ."), "-4") << "its time is over";
}

TEST_F(Jbuf, ListsPacketsThatAreMissing)
{
    param.fill_from_fec = false;
    begin();
    run_smoothly(0, 20);
    for (const uint32_t number : {20, 21, 23, 24, 27, 28, 29, 30, 32})
        put(number);
    // Frame 20 is the next to be played. An answer takes 60 ms, three frame times, and 22 is due
    // before that, while 25 is not.
    EXPECT_THAT(missing({.rtt_us = 60'000}), ElementsAre(25, 26, 31)) << "22 would come too late";
    EXPECT_THAT(missing({}), ElementsAre()) << "each is asked for once";
    put(35);
    EXPECT_THAT(missing({.min_age_ms = 50}), ElementsAre()) << "they may only be late";
    // Only the clock moves here. No frame is taken, so 33 and 34 grow older without coming closer
    // to being played.
    let_time_pass(milliseconds(60));
    EXPECT_THAT(missing({.min_age_ms = 50}), ElementsAre(33, 34));
    EXPECT_THAT(missing({.rtt_us = 10'000'000}), ElementsAre());

    frames_per_packet = 3;  // 45 to 47 are packet 15, 54 to 56 are packet 18
    begin();
    for (const uint32_t number : {45, 46, 47, 54, 55, 56})
        put(number);
    // Six frames are missing, 48 to 53, but they are listed as two packets, each once.
    EXPECT_THAT(missing({}), ElementsAre(16, 17));
}

TEST_F(Jbuf, TreatsSilenceAsNoLoss)
{
    param.dtx_delay_state_reset = true;
    begin();
    run_smoothly(0, 20);
    pjmedia_jbuf_mark_dtx(jbuf, true, 1);
    EXPECT_EQ(run(". . . . ."), "ddddd");
    // Frame times without a packet don't count as an empty buffer while the sender is known to be
    // silent.
    EXPECT_EQ(jbuf->counters.empty, 0);
    EXPECT_FALSE(pjmedia_jbuf_dtx_ended(jbuf));

    pjmedia_jbuf_mark_dtx(jbuf, false, 40);
    EXPECT_TRUE(pjmedia_jbuf_dtx_ended(jbuf));
    EXPECT_EQ(pjmedia_jbuf_get_dtx_status(jbuf), PJMEDIA_JBUF_DTX_ENDED);
}

TEST_F(Jbuf, KeepsADelayThatIsAskedFor)
{
    run_smoothly(0, 50);
    pjmedia_jbuf_set_min_delay(jbuf, 90);
    std::string sound;
    for (uint32_t number = 50; number < 70; number++)
        sound += run(std::to_string(number));
    // 90 / 20 is 4.5, rounded up to 5. The first frame, 50, is played in the eighth frame time,
    // when 57 has come.
    EXPECT_EQ(sound, "ppppppp0123456789012") << "90 ms are 5 frames; it would hold 3 otherwise";
}
