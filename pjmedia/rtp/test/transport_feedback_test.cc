/// The bodies of transport-wide feedback.

#include <gmock/gmock.h>

#include "transport_feedback.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

struct arrival {
    uint16_t seq;
    int64_t us;
};

std::vector<uint8_t> build(const transport_feedback& feedback)
{
    // build() returns the number of bytes it used, or 0 when they do not fit, so a failure gives
    // an empty vector.
    std::vector<uint8_t> body(1200);
    body.resize(feedback.build(body.data(), body.size()));
    return body;
}

/// Feedback from packet 100 and time 0.
std::vector<uint8_t> body_of(const std::vector<arrival>& arrivals)
{
    transport_feedback feedback;
    feedback.set_base(100, 0);
    for (const arrival& a : arrivals)
        EXPECT_TRUE(feedback.add_received_packet(a.seq, a.us)) << a.seq;
    return build(feedback);
}

}  // namespace

TEST(TransportFeedback, BytesOfABody)
{
    transport_feedback feedback;
    feedback.sender_ssrc = 1;
    feedback.media_ssrc = 0x0A0B0C0D;
    feedback.feedback_seq = 7;
    // The base time is kept in steps of 64 ms, so it reads back without the 100 µs. Deltas count
    // from it in steps of 250 µs: 3000 µs give 12.
    feedback.set_base(0xFFFF, 3 * 64000 + 100);
    // 3 ms behind the base time, then a lost packet, and one that came before the first.
    ASSERT_TRUE(feedback.add_received_packet(0xFFFF, 3 * 64000 + 3000));
    // An arrival 1000 µs before the last one gives -4, which takes the two-byte form 0xFFFC.
    ASSERT_TRUE(feedback.add_received_packet(1, 3 * 64000 + 2000));
    EXPECT_FALSE(feedback.add_received_packet(0, 3 * 64000 + 2000));

    const std::vector<uint8_t> body = build(feedback);
    // The chunk 0xD200 starts with the bits 11 01 00 10: two-bit symbols for small, lost and
    // large. Three zeros pad 21 bytes to 24.
    EXPECT_THAT(body, ElementsAre(0, 0, 0, 1, 0x0A, 0x0B, 0x0C, 0x0D, 0xFF, 0xFF, 0, 3, 0, 0, 3, 7,  //
                                  0xD2, 0, 12, 0xFF, 0xFC, 0, 0, 0));
    std::vector<uint8_t> tight(body.size() - 1);
    EXPECT_EQ(feedback.build(tight.data(), tight.size()), 0u);

    transport_feedback read;
    ASSERT_TRUE(read.parse(body.data(), body.size(), 0xFFFF));
    EXPECT_EQ(read.sender_ssrc, 1u);
    EXPECT_EQ(read.media_ssrc, 0x0A0B0C0Du);
    EXPECT_EQ(read.feedback_seq, 7);
    EXPECT_EQ(read.base_seq(), 0xFFFF);
    EXPECT_EQ(read.base_time_us(), 3 * 64000);
    EXPECT_THAT(read.statuses(), ElementsAre(transport_feedback::SMALL_DELTA, transport_feedback::NOT_RECEIVED,
                                             transport_feedback::LARGE_DELTA));
    EXPECT_THAT(read.deltas(), ElementsAre(12, -4));
}

TEST(TransportFeedback, ChunksSuitTheStatuses)
{
    const auto row = [](size_t count, int64_t step_us) {
        std::vector<arrival> arrivals;
        for (size_t i = 0; i < count; i++)
            arrivals.push_back({static_cast<uint16_t>(100 + i), static_cast<int64_t>(i) * step_us});
        return arrivals;
    };
    std::vector<arrival> late_large_delta = row(10, 1000);
    late_large_delta.push_back({110, 200000});
    std::vector<arrival> gap = row(1, 0);
    gap.push_back({120, 1000});

    // A leading 0 marks a run, 10 a vector of 14 one-bit symbols, 11 one of seven two-bit symbols.
    // So 0x2014 is 20 times symbol 1, and the gap is one arrival and 13 losses, then 6 losses and
    // one arrival.
    const struct {
        std::vector<arrival> arrivals;
        std::vector<uint8_t> chunks;
    } cases[] = {
        {row(3, 1000), {0xB8, 0}},                     // a vector of one bit each
        {row(20, 1000), {0x20, 20}},                   // a run
        {late_large_delta, {0xD5, 0x55, 0xD5, 0x80}},  // two bits each, because of the last one
        {gap, {0xA0, 0, 0x80, 0x80}},                  // one, 19 lost, one
    };
    for (const auto& c : cases) {
        const std::vector<uint8_t> body = body_of(c.arrivals);
        ASSERT_GT(body.size(), 16 + c.chunks.size());
        EXPECT_THAT(std::vector<uint8_t>(&body[16], &body[16 + c.chunks.size()]), ElementsAreArray(c.chunks));

        transport_feedback read;
        ASSERT_TRUE(read.parse(body.data(), body.size(), 0xFFFF));
        // The numbers start at 100, so a last one of 120 means 21 statuses; deltas exist only for
        // received packets.
        EXPECT_EQ(read.statuses().size(), c.arrivals.back().seq - 99u);
        EXPECT_EQ(read.deltas().size(), c.arrivals.size());
    }
}

TEST(TransportFeedback, TimesAreRoundedAndLimited)
{
    transport_feedback feedback;
    feedback.set_base(100, 0);
    EXPECT_TRUE(feedback.add_received_packet(100, 1125));
    // Counts from the rounded time, 1250 µs, so that errors do not add up: 1124 µs are under 4.5
    // steps and give 4; counted from 1125 it would be 5.
    EXPECT_TRUE(feedback.add_received_packet(101, 1250 + 1124));
    // A delta has to fit 16 signed bits. The refusal changes nothing, as 102 is accepted next.
    EXPECT_FALSE(feedback.add_received_packet(102, 2250 + 32768 * 250));
    EXPECT_TRUE(feedback.add_received_packet(102, 2250 + 32767 * 250));
    EXPECT_THAT(feedback.deltas(), ElementsAre(5, 4, 32767));
}

TEST(TransportFeedback, DamagedBodiesAreRefused)
{
    const std::vector<uint8_t> good = body_of({{100, 0}, {101, 100000}});
    ASSERT_EQ(good.size(), 24u);
    // Byte 11 is the low half of the status count; 0xFF in byte 10 makes the count 65282. 0x21 in
    // byte 16 starts a run of at least 256, for two statuses. Twenty bytes end before the last
    // delta does.
    const struct {
        const char* what;
        size_t length;
        size_t at;
        uint8_t value;
    } cases[] = {
        {"too short", 17, 0, 0},
        {"no statuses", 24, 11, 0},
        {"a run that is longer than the range", 24, 16, 0x21},
        {"chunks missing", 24, 10, 0xFF},
        {"deltas missing", 20, 0, 0},
    };
    for (const auto& c : cases) {
        std::vector<uint8_t> body(good.begin(), good.begin() + static_cast<ptrdiff_t>(c.length));
        body[c.at] = c.value;
        transport_feedback read;
        EXPECT_FALSE(read.parse(body.data(), body.size(), 0xFFFF)) << c.what;
    }
}
