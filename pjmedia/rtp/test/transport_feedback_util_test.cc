/// Transport-wide feedback from receiver to sender.

#include <gmock/gmock.h>

#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/transport_feedback_util.h>

#include "testing/test_pool.h"

using testing::ElementsAre;

namespace {

// One receiver and one sender of feedback, joined by exchange(). Both live in the same pool and
// are made anew for each test.
class TransportFeedbackUtil : public testing::Test {
protected:
    TransportFeedbackUtil() { EXPECT_EQ(tfb_create(pool_, &received_, &sent_), PJ_SUCCESS); }
    ~TransportFeedbackUtil() override { tfb_destroy(&received_, &sent_); }

    pj_timestamp time(uint32_t ms) const
    {
        pj_timestamp now = sent_->time_base;
        pj_timestamp_add_msec(&now, ms);
        return now;
    }

    /// Tells the sender about all packets that came. Returns the share of lost ones.
    float exchange()
    {
        uint8_t rtcp[1200];
        size_t length = 0;
        float loss_ratio = 0;
        EXPECT_EQ(tfb_build_rtcp(received_, {1, 2, 3}, rtcp, &length, &loss_ratio), PJ_SUCCESS);
        tfb_times times;
        EXPECT_EQ(tfb_parse_rtcp({rtcp, length}, packets_, &packet_count_, &times), PJ_SUCCESS);
        EXPECT_EQ(times.delay, 3u);
        return loss_ratio;
    }
    std::span<const pjmedia_feedback_packet> packets() const { return {packets_, packet_count_}; }

    test_pool pool_;
    tfb_receive_state* received_ = nullptr;
    tfb_send_buffer* sent_ = nullptr;
    pjmedia_feedback_packet packets_[PJMEDIA_RTCP_MAX_FEEDBACK];
    uint32_t packet_count_ = 0;
};

}  // namespace

TEST_F(TransportFeedbackUtil, SenderLearnsWhenItsPacketsCame)
{
    // Two streams take turns; the second one is numbered by the buffer. The clock of the receiver wraps on the way.
    constexpr int64_t START_US = (1 << 24) - 25000;
    for (uint16_t i = 0; i < 6; i++) {
        const uint32_t ssrc = i % 2 ? 20 : 10;
        uint16_t seq = static_cast<uint16_t>(65534 + i);
        // With a pointer the buffer picks the number and writes it to seq, which the receiver must
        // then use.
        ASSERT_EQ(tfb_send_buffer_add(sent_, ssrc, seq, 100, time(10u * i), i % 2 ? &seq : nullptr), PJ_SUCCESS);
        if (i != 2)
            tfb_append_feedback(received_, ssrc, seq, START_US + 10000 * i);
    }
    // The first stream misses its middle packet and the numbers of the second stream's packets, as does the other.
    EXPECT_FLOAT_EQ(exchange(), 5.0f / 10);
    // Each stream spans five numbers: 65534 to 2 with three missing, and 65535 to 3 with two
    // missing.
    ASSERT_EQ(packet_count_, 5u);

    uint32_t first = 0;
    uint32_t last = 0;
    ASSERT_EQ(tfb_get_feedbacks(sent_, packets(), &first, &last), PJ_SUCCESS);
    EXPECT_EQ(first, 0u);
    EXPECT_EQ(last, 5u);
    std::vector<int64_t> arrivals;
    for (uint32_t i = first; i <= last; i++)
        arrivals.push_back(sent_->packets[i].arrival_time_ms);
    // Arrivals stand in the order of sending, and the packet that was not reported stays 0. 33529
    // ms is the receiver's 16752216 µs plus one turn of 2^24 µs; the steps of 10 ms go on across
    // the wrap.
    EXPECT_THAT(arrivals, ElementsAre(33529, 33539, 0, 33559, 33569, 33579));

    // Number 6 was never sent. Setting 4 drops the packets up to and including 4, so 4 itself is
    // unknown afterwards, and feedback about a dropped packet is ignored.
    EXPECT_EQ(tfb_set_base_seq(sent_, 6), PJ_EINVAL);
    EXPECT_EQ(tfb_set_base_seq(sent_, 4), PJ_SUCCESS);
    EXPECT_EQ(tfb_set_base_seq(sent_, 4), PJ_EINVAL);
    EXPECT_EQ(sent_->count, 1u);
    EXPECT_EQ(tfb_get_feedbacks(sent_, packets().first(1), &first, &last), PJ_EIGNORED);
}

TEST_F(TransportFeedbackUtil, LossesAreCountedOnce)
{
    for (const uint16_t seq : {10, 11, 14})
        tfb_append_feedback(received_, 1, seq, 1000);
    // 10 to 14 are five numbers, without 12 and 13.
    EXPECT_FLOAT_EQ(exchange(), 2.0f / 5);
    // 13 comes late, after it was counted as lost.
    for (const uint16_t seq : {15, 13, 17})
        tfb_append_feedback(received_, 1, seq, 2000);
    // The range goes on behind 14: of 15, 16 and 17 only 16 is missing. The late 13 is still told
    // to the sender, but changes neither side of the ratio.
    EXPECT_FLOAT_EQ(exchange(), 1.0f / 3);
    EXPECT_EQ(packet_count_, 3u);
}

TEST_F(TransportFeedbackUtil, ReceiverKeepsALimitedRange)
{
    // The pending packets of one stream may span 339 numbers, in either direction; from 100 down,
    // the number wraps to 65298. At a distance of 339 only one of the two is kept.
    const struct {
        int distance;
        uint32_t kept;
    } cases[] = {{338, 2}, {339, 1}, {-338, 2}, {-339, 1}};
    for (const auto& c : cases) {
        tfb_append_feedback(received_, 1, 100, 1000);
        EXPECT_EQ(tfb_append_feedback(received_, 1, static_cast<uint16_t>(100 + c.distance), 1000), PJ_SUCCESS);
        exchange();
        EXPECT_EQ(packet_count_, c.kept) << c.distance;
    }

    // Stream 1 still holds its place after the exchanges, so these fill the rest; a further stream
    // is refused until a reset.
    for (uint32_t ssrc = 2; ssrc <= TFB_MAX_STREAMS; ssrc++)
        EXPECT_EQ(tfb_append_feedback(received_, ssrc, 1, 1000), PJ_SUCCESS);
    EXPECT_EQ(tfb_append_feedback(received_, 9, 1, 1000), PJ_EINVAL);
    tfb_reset_all(received_, nullptr);
    EXPECT_EQ(tfb_append_feedback(received_, 9, 1, 1000), PJ_SUCCESS);
}

TEST_F(TransportFeedbackUtil, NothingToTellAndNoRoom)
{
    uint8_t rtcp[24];
    size_t length = 0;
    float loss_ratio = 0;
    EXPECT_EQ(tfb_build_rtcp(received_, {}, rtcp, &length, &loss_ratio), PJ_EIGNORED);
    tfb_append_feedback(received_, 1, 1, 1000);
    tfb_append_feedback(received_, 2, 1, 1000);
    // One body takes 16 bytes of header, 2 of chunk and 1 of delta, padded to 20, and 4 bytes go
    // before it. So 24 bytes hold one of the two streams, and that is still a success.
    EXPECT_EQ(tfb_build_rtcp(received_, {}, rtcp, &length, &loss_ratio), PJ_SUCCESS);
    EXPECT_EQ(length, 24u);

    // Only the losses are asked for.
    tfb_append_feedback(received_, 1, 2, 1000);
    tfb_append_feedback(received_, 1, 5, 1000);
    EXPECT_EQ(tfb_build_rtcp(received_, {}, {}, &length, &loss_ratio), PJ_SUCCESS);
    EXPECT_FLOAT_EQ(loss_ratio, 0.5f);
}

TEST_F(TransportFeedbackUtil, SentPacketsMakeRoomWhenTheyAreOld)
{
    for (size_t i = 0; i < TFB_MAX_SENT_PACKETS; i++)
        ASSERT_EQ(tfb_send_buffer_add(sent_, 1, static_cast<uint16_t>(i), 100, time(i < 10 ? 0 : 5000), nullptr),
                  PJ_SUCCESS);
    // A full buffer gives up a packet only at the age of 10 s. At 10000 ms the ten from time 0 go
    // and one comes, which leaves 9 fewer.
    EXPECT_EQ(tfb_send_buffer_add(sent_, 1, 0, 100, time(9999), nullptr), PJ_ETOOSMALL);
    EXPECT_EQ(tfb_send_buffer_add(sent_, 1, 0, 100, time(10000), nullptr), PJ_SUCCESS);
    EXPECT_EQ(sent_->count, TFB_MAX_SENT_PACKETS - 9);
}

/// Whoever tells less than everything tells of losses that never were.
TEST_F(TransportFeedbackUtil, AReaderTakesAllThatAWriterCanTell)
{
    for (uint32_t ssrc = 1; ssrc <= TFB_MAX_STREAMS; ssrc++)
        for (uint16_t seq = 0; seq < 339; seq++)
            tfb_append_feedback(received_, ssrc, seq, 1000 * seq);
    // Each received packet costs at least one byte of delta, so 1356 of them need more than the
    // 1200 bytes of exchange().
    uint8_t rtcp[4000];
    size_t length = 0;
    float loss_ratio = 0;
    EXPECT_EQ(tfb_build_rtcp(received_, {}, rtcp, &length, &loss_ratio), PJ_SUCCESS);
    tfb_times times;
    EXPECT_EQ(tfb_parse_rtcp({rtcp, length}, packets_, &packet_count_, &times), PJ_SUCCESS);
    EXPECT_EQ(packet_count_, 4 * 339u);
}

/// 24 bits of microseconds wrap every 17 seconds.
TEST_F(TransportFeedbackUtil, ArrivalsGoOnAfterASilence)
{
    int64_t last_ms = 0;
    uint32_t now_ms = 0;
    // A turn is 16777 ms. The pauses lie below half a turn, above it, just under a full one and
    // beyond two: by the 24 bits alone, 40000 ms look like 6446.
    for (const uint32_t silence_ms : {0, 20, 8000, 9000, 16000, 40000}) {
        now_ms += silence_ms;
        uint16_t seq = 0;
        ASSERT_EQ(tfb_send_buffer_add(sent_, 1, 0, 100, time(now_ms), &seq), PJ_SUCCESS);
        tfb_append_feedback(received_, 1, seq, now_ms * int64_t{1000});
        exchange();
        uint32_t first = 0;
        uint32_t last = 0;
        ASSERT_EQ(tfb_get_feedbacks(sent_, packets(), &first, &last), PJ_SUCCESS);
        const int64_t arrival_ms = sent_->packets[first].arrival_time_ms;
        if (last_ms > 0) {
            EXPECT_NEAR(arrival_ms - last_ms, silence_ms, 1);
        }
        last_ms = arrival_ms;
    }
}

/// A participant could hold up everybody's media with them.
TEST_F(TransportFeedbackUtil, APacketTellsOfNoMoreThanWasSent)
{
    // One run of 3,400 lost packets, which costs 20 bytes; then the same once more.
    const std::vector<uint8_t> part = {0, 0, 0,    20,   0, 0, 0, 1, 0,    0,    0, 1,
                                       0, 0, 0x0D, 0x48, 0, 0, 0, 0, 0x0D, 0x48, 0, 0};
    std::vector<uint8_t> packet = part;
    tfb_times times;
    // 0x0D48 is 3400, both as status count and as length of the run. The limit holds for the sum
    // of the parts: 3400 pass, 6800 do not.
    EXPECT_EQ(tfb_parse_rtcp(packet, packets_, &packet_count_, &times), PJ_SUCCESS);
    packet.insert(packet.end(), part.begin(), part.end());
    EXPECT_EQ(tfb_parse_rtcp(packet, packets_, &packet_count_, &times), PJ_EINVAL);
}
