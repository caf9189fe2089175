/// Speech through Opus, as streams send and receive it.

#include <algorithm>
#include <cmath>
#include <random>
#include <thread>

#include <gtest/gtest.h>
#include <opus/opus.h>

#include <pj/status.h>
#include <pjmedia/audio_codecs.h>
#include <pjmedia/endpoint.h>
#include <testing/speech.h>
#include <testing/test_pool.h>

#include "opus/opus_complexity.h"
#include "opus/opus_packet.h"

namespace {

using samples = std::vector<int16_t>;
using packet = std::vector<uint8_t>;

// Drives the Opus codec through pjmedia's operation table and measures what comes back. A test
// builds an opus_codec, changes its `param` and then calls open, which hands the settings over;
// later changes go through modify. Sound goes in as frames of `frame_size` samples. join makes one
// packet of several frames, split takes it apart again, and decode appends what it hears to a
// growing buffer, which clearness compares with the original. The last test feeds opus_complexity
// with made-up times and needs no codec.
constexpr size_t LARGEST_PACKET = 1470;

// The frame borrows the bytes, so the packet must outlive it and may not be resized meanwhile.
pjmedia_frame frame_of(packet& bytes)
{
    pjmedia_frame frame;
    frame.type = PJMEDIA_FRAME_AUDIO;
    frame.buf = bytes.data();
    frame.size = frame.capacity = bytes.size();
    frame.bit_info = PJMEDIA_AUDIO_FRAME_REGULAR;
    return frame;
}

// Owns an endpoint and one mono codec of its manager. Copies are forbidden, because the destructor
// gives both back and a second owner would do so again.
class opus_codec {
public:
    explicit opus_codec(uint32_t clock_rate, uint16_t frame_ms = 20)
    {
        // The order matters: the manager belongs to the endpoint, and it can find the codec by
        // name only after Opus has been registered.
        EXPECT_EQ(pjmedia_endpt_create(pool_.factory(), nullptr, 0, &endpoint_), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_codec_opus_init(endpoint_), PJ_SUCCESS);
        const pjmedia_codec_info info = {
            .encoding_name = pj_str_of("opus"), .clock_rate = clock_rate, .channel_cnt = 1};
        EXPECT_EQ(pjmedia_codec_mgr_get_default_param(manager(), &info, &param), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_codec_mgr_alloc_codec(manager(), &info, &codec_), PJ_SUCCESS);
        param.info.frm_ptime = frame_ms;
        param.max_bandwidth = 4;
        // In samples, not bytes: 16000 Hz and 20 ms give 320, 48000 Hz and 60 ms give 2880.
        frame_size = clock_rate * frame_ms / 1000;
    }
    ~opus_codec()
    {
        pjmedia_codec_mgr_dealloc_codec(manager(), codec_);
        pjmedia_endpt_destroy(endpoint_);
    }
    opus_codec(const opus_codec&) = delete;

    void open() { ASSERT_EQ(codec_->op->open(codec_, &param), PJ_SUCCESS); }
    pjmedia_codec* operator*() const { return codec_; }
    const pjmedia_codec_op* operator->() const { return codec_->op; }

    // `sound` must hold `frame_size` samples. With `output` the caller can read the frame's type
    // and level afterwards, but its buf points into the returned packet and dangles once that is
    // dropped.
    packet encode(const int16_t* sound, pjmedia_frame* output = nullptr)
    {
        pjmedia_frame input, own_output;
        input.buf = const_cast<int16_t*>(sound);
        input.size = frame_size * sizeof *sound;
        output = output ? output : &own_output;
        packet bytes(LARGEST_PACKET);
        output->buf = bytes.data();
        EXPECT_EQ(codec_->op->encode(codec_, &input, bytes.size(), output), 1);
        bytes.resize(output->size);
        return bytes;
    }
    std::vector<packet> encode_all(const samples& sound)
    {
        std::vector<packet> packets;
        // A rest shorter than a frame is left out: 1000 samples at 320 a frame give packets at 0,
        // 320 and 640, and the last 40 samples are not sent.
        for (size_t at = 0; at + frame_size <= sound.size(); at += frame_size)
            packets.push_back(encode(&sound[at]));
        return packets;
    }

    /// Without bytes, the frame is concealed.
    void decode(packet bytes, samples* sound, bool from_fec = false)
    {
        // Each call adds one frame, lost or not, so that what is heard stays in step with what was
        // said.
        const size_t at = sound->size();
        // Growing may move the samples, so the address for the output is taken afterwards.
        sound->resize(at + frame_size);
        pjmedia_frame output;
        output.buf = &(*sound)[at];
        pjmedia_frame input = frame_of(bytes);
        // Set when `bytes` is the packet after a lost one: the codec then rebuilds the lost frame
        // from the copy inside.
        input.inband_fec = from_fec;
        const size_t capacity = frame_size * sizeof(int16_t);
        EXPECT_EQ(bytes.empty() ? codec_->op->recover(codec_, capacity, &output)
                                : codec_->op->decode(codec_, &input, capacity, &output),
                  PJ_SUCCESS);
        EXPECT_EQ(output.size, capacity);
    }

    pjmedia_codec_stat stat()
    {
        pjmedia_codec_stat stat;
        EXPECT_EQ(codec_->op->get_stats(codec_, PJMEDIA_DIR_BOTH, &stat), PJ_SUCCESS);
        return stat;
    }

    pjmedia_codec_param param;
    size_t frame_size = 0;

private:
    pjmedia_codec_mgr* manager() const { return pjmedia_endpt_get_codec_mgr(endpoint_); }

    test_pool pool_;
    pjmedia_endpt* endpoint_ = nullptr;
    pjmedia_codec* codec_ = nullptr;
};

/// The same place in both sounds, in decibels: how far the sound is above what differs from it.
double clearness_at(const samples& said, const samples& heard, size_t delay, size_t from, size_t to)
{
    // Starting at 1 keeps the division and the logarithm defined for silence and for equal sounds.
    // A sample of 1000 heard as 900 adds 1,000,000 to the sound and 10,000 to the error, which is
    // about 20 dB.
    double sound = 1, error = 1;
    // `delay` may not exceed the length of `heard`, as the difference is unsigned and would wrap.
    for (size_t i = from; i < std::min({to, said.size(), heard.size() - delay}); i++) {
        const double difference = said[i] - heard[i + delay];
        sound += double(said[i]) * said[i];
        error += difference * difference;
    }
    return 10 * std::log10(sound / error);
}

/// Codecs let the sound wait for some milliseconds. How long shows in the middle of a word.
double clearness(const samples& said, const samples& heard)
{
    // In samples, so 75 ms at 8000 Hz but 12.5 ms at 48000 Hz.
    constexpr size_t LONGEST_DELAY = 600;
    const size_t loudest = static_cast<size_t>(std::ranges::max_element(said) - said.begin());
    size_t best = 0;
    double highest = -100;
    for (size_t delay = 0; delay < LONGEST_DELAY; delay++) {
        // A delay is tried on at most 10,000 samples from the loudest one on. The whole sound is
        // measured once, with the delay that won.
        const double each = clearness_at(said, heard, delay, loudest, loudest + 10'000);
        if (each > highest)
            best = delay;
        highest = std::max(highest, each);
    }
    return clearness_at(said, heard, best, 0, said.size());
}

/// One packet out of these frames, as a stream sends it.
packet join(const opus_codec& codec, std::span<packet> frames)
{
    EXPECT_EQ(codec->repack_init(*codec, 1), PJ_SUCCESS);
    for (packet& bytes : frames) {
        const pjmedia_frame frame = frame_of(bytes);
        EXPECT_EQ(codec->repack_add(*codec, 1, &frame, LARGEST_PACKET), PJ_SUCCESS);
    }
    packet joined(LARGEST_PACKET);
    pjmedia_frame output = frame_of(joined);
    // Goes in as the room there is and comes back as the length of the packet.
    size_t size = joined.size();
    EXPECT_EQ(codec->repack_out(*codec, 1, PJMEDIA_AUDIO_FRAME_REGULAR, &size, &output), PJ_SUCCESS);
    joined.resize(size);
    return joined;
}

// Returns copies of the frames, so nothing points into `joined` afterwards. Times are appended to
// `times`, which is not cleared.
std::vector<packet> split(const opus_codec& codec, packet joined, std::vector<uint64_t>* times = nullptr)
{
    pjmedia_frame frames[48];
    uint32_t count = std::size(frames);
    const pj_timestamp last = {100'000};
    uint32_t frame_ms = codec.param.info.frm_ptime;
    EXPECT_EQ(codec->parse(*codec, joined.data(), joined.size(), &last, &frame_ms, &count, frames), PJ_SUCCESS);
    std::vector<packet> packets;
    for (const pjmedia_frame& frame : std::span(frames).first(count)) {
        const auto* bytes = static_cast<const uint8_t*>(frame.buf);
        packets.emplace_back(bytes, bytes + frame.size);
        if (times)
            times->push_back(frame.timestamp.u64);
    }
    return packets;
}

}  // namespace

// The joined packets go two ways: taken apart and decoded frame by frame, and whole into libopus
// itself. Both must give the same samples.
TEST(Opus, SpeechPassesAtEachRateInPacketsOfAnyLength)
{
    const struct {
        uint32_t clock_rate;
        uint16_t frame_ms;
        size_t frames_per_packet;
        int32_t application;
    } cases[] = {{8000, 20, 3, 0},  {16000, 20, 1, 0}, {16000, 20, 6, 0}, {16000, 60, 2, 0}, {24000, 20, 2, 0},
                 {24000, 60, 1, 0}, {48000, 20, 3, 0}, {48000, 60, 1, 0}, {48000, 40, 1, 1}, {16000, 60, 1, 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.clock_rate << " Hz, " << c.frames_per_packet << " x " << c.frame_ms
                                        << " ms, application " << c.application);
        const samples said = spoken_words(c.clock_rate);
        opus_codec codec(c.clock_rate, c.frame_ms);
        codec.param.application = c.application;
        codec.open();
        std::vector<packet> frames = codec.encode_all(said);
        // Frames that don't fill a last packet are dropped: 100 frames in packets of 6 leave 96.
        frames.resize(frames.size() / c.frames_per_packet * c.frames_per_packet);

        samples heard, heard_by_library;
        int error = 0;
        OpusDecoder* library = opus_decoder_create(static_cast<opus_int32>(c.clock_rate), 1, &error);
        for (size_t i = 0; i < frames.size(); i += c.frames_per_packet) {
            const auto group = std::span(frames).subspan(i, c.frames_per_packet);
            const packet joined = join(codec, group);
            std::vector<uint64_t> times;
            for (const packet& frame : split(codec, joined, &times))
                codec.decode(frame, &heard);
            ASSERT_EQ(times.size(), c.frames_per_packet);
            // Times count samples at the codec's clock rate: from the first to the last of six 20
            // ms frames at 16000 Hz it is 5 x 320 = 1600.
            EXPECT_EQ(times.back() - times.front(), (c.frames_per_packet - 1) * codec.frame_size);

            samples part(codec.frame_size * c.frames_per_packet);
            ASSERT_EQ(opus_decode(library, joined.data(), static_cast<opus_int32>(joined.size()), part.data(),
                                  static_cast<int>(part.size()), 0),
                      static_cast<int>(part.size()));
            heard_by_library.insert(heard_by_library.end(), part.begin(), part.end());
        }
        opus_decoder_destroy(library);
        EXPECT_EQ(heard, heard_by_library) << "any other decoder hears the same";
        EXPECT_GT(clearness(said, heard), 3.5);
    }
}

/// A frame is lost now and then. Its successor brings a copy when the encoder was told to expect that.
TEST(Opus, LostFramesAreConcealedOrRebuilt)
{
    const samples said = spoken_words(16000);
    double clear_enough[2] = {};
    for (const bool has_fec : {false, true}) {
        opus_codec codec(16000);
        codec.param.setting.enc_fmtp.param[3].val = pj_str_of("10");  // percent
        codec.open();
        EXPECT_EQ(codec->modify(*codec, &codec.param), PJ_SUCCESS);
        const std::vector<packet> frames = codec.encode_all(said);
        samples heard;
        for (size_t i = 0; i < frames.size(); i++) {
            // Frames 5, 15, 25 and so on are lost, but not the very last one, which has no
            // successor to bring a copy.
            const bool is_lost = i % 10 == 5 && i + 1 < frames.size();
            // With FEC the successor is decoded twice, first for the copy of the lost frame and in
            // the next turn for its own sound.
            if (!is_lost)
                codec.decode(frames[i], &heard);
            else if (has_fec)
                codec.decode(frames[i + 1], &heard, true);
            else
                codec.decode({}, &heard);
        }
        clear_enough[has_fec] = clearness(said, heard);
        const pjmedia_codec_stat stat = codec.stat();
        EXPECT_GT(stat.enc.fec_packets, frames.size() / 2);
        EXPECT_EQ(has_fec ? stat.dec.fec_frames : stat.dec.plc_frames, (frames.size() + 4) / 10);
    }
    EXPECT_GT(clear_enough[false], 2);
    EXPECT_GT(clear_enough[true], clear_enough[false] + 0.3);
}

TEST(Opus, SilenceIsNotSent)
{
    opus_codec codec(16000);
    codec.param.setting.dtx = true;
    codec.open();
    const samples silence(codec.frame_size);
    pjmedia_frame output;
    // The first frames of a silence may still be sent. What counts is the last of the 20, whose
    // fields stay in `output`.
    for (int i = 0; i < 20; i++)
        codec.encode(silence.data(), &output);
    EXPECT_EQ(output.type, PJMEDIA_FRAME_NONE);
    EXPECT_EQ(output.audio_level, 127);
    int32_t is_silent = 0;
    EXPECT_EQ(codec->ctl(*codec, &is_silent), PJ_SUCCESS);
    EXPECT_EQ(is_silent, 1);
}

/// The service's wishes and the rate control come while the user talks.
TEST(Opus, SettingsChangeWhileFramesAreEncoded)
{
    const samples said = spoken_words(16000);
    opus_codec codec(16000);
    codec.open();
    std::atomic<bool> is_done = false;
    std::thread control([&] {
        pjmedia_codec_param param = codec.param;
        for (uint32_t i = 0; !is_done; i++) {
            param.info.avg_bps = 8000 + i % 15 * 1000;
            param.setting.dtx = i % 2;
            param.setting.enc_fec = i % 3;
            codec->modify(*codec, &param);
            codec.stat();
        }
        // One known value after the loop gives the check after join something certain to compare
        // with.
        param.info.avg_bps = 9000;
        codec->modify(*codec, &param);
    });
    codec.encode_all(said);
    is_done = true;
    control.join();
    EXPECT_EQ(codec.stat().enc.cur_bitrate, 9000u);

    // What isn't told stays as it is.
    codec.param.setting.enc_fmtp.cnt = 0;
    codec.param.info.avg_bps = 12000;
    codec->modify(*codec, &codec.param);
    EXPECT_EQ(codec.stat().enc.cur_bitrate, 12000u);

    // For low delay there is no speech part, which the first bit of a packet tells.
    EXPECT_FALSE(codec.encode(&said[8000])[0] & 0x80);
    codec.param.application = 2;
    codec->modify(*codec, &codec.param);
    EXPECT_TRUE(codec.encode(&said[8000])[0] & 0x80);
    EXPECT_EQ(codec.stat().enc.cur_bitrate, 12000u);
}

// Damages good packets and decodes whatever parse still finds in them. Such a frame must come out
// at its full length, which decode checks. The fixed seed makes a failure repeatable.
TEST(Opus, BentPacketsDoNoHarm)
{
    const samples said = spoken_words(48000);
    opus_codec codec(48000);
    codec.open();
    std::vector<packet> frames = codec.encode_all(said);
    std::mt19937 random(1);
    samples heard;
    for (size_t i = 0; i + 3 < frames.size(); i += 3) {
        packet joined = join(codec, std::span(frames).subspan(i, 3));
        joined.resize(random() % joined.size() + 1);
        joined[random() % joined.size()] ^= static_cast<uint8_t>(random());
        // The low three bits of the first byte hold the stereo flag and the code for the number of
        // frames, so this changes how the rest is read.
        joined[0] ^= static_cast<uint8_t>(random() % 8);
        pjmedia_frame parsed[48];
        uint32_t count = std::size(parsed);
        const pj_timestamp time = {1};
        uint32_t frame_ms = 20;
        codec->parse(*codec, joined.data(), joined.size(), &time, &frame_ms, &count, parsed);
        for (const pjmedia_frame& frame : std::span(parsed).first(count))
            codec.decode({static_cast<uint8_t*>(frame.buf), static_cast<uint8_t*>(frame.buf) + frame.size}, &heard);
    }
}

/// Packets have a size that they may not pass, and frames that must travel alone.
TEST(Opus, JoinsAsManyFramesAsFit)
{
    const samples said = spoken_words(16000);
    opus_codec codec(16000);
    codec.open();
    std::vector<packet> frames = codec.encode_all(said);
    const packet three = join(codec, std::span(frames).subspan(100, 3));
    codec->repack_init(*codec, 1);
    for (size_t i = 100; i < 103; i++) {
        const pjmedia_frame frame = frame_of(frames[i]);
        EXPECT_EQ(codec->repack_add(*codec, 1, &frame, three.size()), PJ_SUCCESS) << i;
    }
    const pjmedia_frame next = frame_of(frames[103]);
    EXPECT_EQ(codec->repack_add(*codec, 1, &next, three.size()), PJ_ETOOBIG);

    packet out(LARGEST_PACKET);
    pjmedia_frame output = frame_of(out);
    // One byte too few for three frames, so repack_out_fit takes two and reports 1, the index of
    // the last one taken.
    size_t size = three.size() - 1;
    int32_t last = -1;
    EXPECT_EQ(codec->repack_out_fit(*codec, 1, PJMEDIA_AUDIO_FRAME_REGULAR, 0, &last, &size, &output), PJ_SUCCESS);
    EXPECT_EQ(last, 1);
    // The shorter length was written here, so the full room is set again. Taking two frames out
    // has not used them up: repack_out still gives three.
    size = out.size();
    EXPECT_EQ(codec->repack_out(*codec, 1, PJMEDIA_AUDIO_FRAME_REGULAR, &size, &output), PJ_SUCCESS);
    EXPECT_EQ(packet(out.begin(), out.begin() + static_cast<ptrdiff_t>(size)), three) << "the refused one left nothing";

    // 60 ms of this kind are three frames already.
    opus_codec long_codec(48000, 60);
    long_codec.open();
    std::vector<packet> long_frames = long_codec.encode_all(spoken_words(48000));
    long_codec->repack_init(*long_codec, 1);
    const pjmedia_frame first = frame_of(long_frames[10]), second = frame_of(long_frames[11]);
    // The limit of 0 refuses nothing here, so the error for the second frame comes from the kind
    // of frames, not from their size.
    EXPECT_EQ(long_codec->repack_add(*long_codec, 1, &first, 0), PJ_SUCCESS);
    EXPECT_EQ(long_codec->repack_add(*long_codec, 1, &second, 0), PJ_EINVALIDOP);
}

TEST(OpusComplexity, FollowsTheTimeThatEncodingTakes)
{
    opus_complexity complexity;
    complexity.begin(8, 10);
    const auto run = [&](uint32_t seconds, uint32_t load_pct) {
        // Fifty frames of 20 ms make a second. One percent of 20 ms is 200 microseconds, so a load
        // of 9 is passed as 1800.
        for (uint32_t i = 0; i < seconds * 50; i++)
            complexity.add(20, 200 * load_pct);
        return complexity.current();
    };
    EXPECT_EQ(run(10, 9), 8) << "within the budget";
    // 100,000 microseconds for 500 ms are 20 percent, twice the budget of 10, and the complexity
    // falls from 8 to 4.
    complexity.add(500, 100'000);
    EXPECT_EQ(complexity.current(), 4);
    EXPECT_EQ(run(4, 1), 6) << "one step for two good seconds";
    EXPECT_EQ(run(10, 1), 8) << "never above where it began";

    // What was too much ten times is given up.
    for (int i = 0; i < 10; i++) {
        // After an overload come eight good seconds, long enough for four steps of two seconds.
        // After ten rounds even a good minute ends at 7, one below the start.
        complexity.add(500, 100'000);
        run(8, 1);
    }
    EXPECT_EQ(run(60, 1), 7);
}
