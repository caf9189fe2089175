/// What streams learn from late packets, and what they remember of those that they asked for.

#include "packet_reordering.h"

#include <gtest/gtest.h>

#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtp.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

#include "nack_req_history.h"

using std::chrono::milliseconds;

namespace {

/// Packets as they come in: numbers in their order of arrival, one each `gap`.
class arrivals {
public:
    explicit arrivals(float percentage)
    {
        EXPECT_EQ(packet_reorder_buffer_create(pool_, "test", percentage, &buffer), PJ_SUCCESS);
        rtp_seq_session_init(&session_, 0, 0);
    }
    // The clock moves first, so the gap is the time since the packet before. The RTP session
    // judges the number, and the buffer gets that judgment along with it.
    pj_status_t add(uint16_t seq, milliseconds gap, bool is_recovered = false)
    {
        let_time_pass(gap);
        rtp_seq_status status;
        rtp_seq_session_update(&session_, seq, 0, &status);
        return packet_reorder_buffer_put(buffer, seq, status, is_recovered);
    }
    uint32_t target() const { return packet_reorder_buffer_get_target_delay(buffer); }

    packet_reorder_buffer* buffer = nullptr;

private:
    test_pool pool_;
    pjmedia_rtp_seq_session session_;
};

}  // namespace

TEST(PacketReordering, LearnsHowLateOvertakenPacketsCome)
{
    arrivals packets(95);
    // What is assumed before a packet has come. It falls to 0 once there is evidence.
    EXPECT_EQ(packets.target(), 10);
    uint16_t seq = 1;
    for (; seq < 100; seq++)
        packets.add(seq, milliseconds(20));
    EXPECT_EQ(packets.target(), 0) << "all come in order";
    for (; seq < 300; seq += 10) {
        // In each round of ten one packet is overtaken by its successor and comes 35 ms after it.
        packets.add(seq + 1, milliseconds(20));
        packets.add(seq, milliseconds(35));
        EXPECT_EQ(packets.add(seq, milliseconds(1)), PJ_EIGNORED) << "twice";
        for (int i = 2; i < 10; i++)
            packets.add(static_cast<uint16_t>(seq + i), milliseconds(20));
    }
    // Of 299 different packets 20 were late, almost 7 percent. To have 95 percent in time, the
    // delay must cover their 35 ms.
    EXPECT_EQ(packets.target(), 40);
    EXPECT_EQ(packet_reorder_buffer_get_target_delay(nullptr), 10);
}

TEST(PacketReordering, MayLeaveOutPacketsThatWereLostFirst)
{
    // The sign is a switch: below zero, packets that were recovered are left out of the
    // measurement.
    arrivals packets(-50);
    packets.add(1, milliseconds(0));
    packets.add(3, milliseconds(0));
    EXPECT_EQ(packets.add(2, milliseconds(50), true), PJ_EIGNORED);
    // The refused one left no trace, otherwise the same number would now count as coming twice and
    // be ignored.
    EXPECT_EQ(packets.add(2, milliseconds(50), false), PJ_SUCCESS);
    // With 0 percent a buffer can be made, but it refuses to measure.
    EXPECT_EQ(arrivals(0).add(1, milliseconds(0)), PJ_ENOTSUP);
}

TEST(NackReqHistory, KnowsWhatIsAwaited)
{
    test_pool pool;
    nack_req_history* history = nullptr;
    ASSERT_EQ(nack_req_history_create(pool, 2, &history), PJ_SUCCESS);
    const pj_timestamp start = pj_now();
    pj_timestamp time;
    EXPECT_EQ(nack_req_history_add(history, 7, start, 0, 100'000), PJ_SUCCESS);
    EXPECT_EQ(nack_req_history_add(history, 8, start, 4000, 900'000), PJ_SUCCESS);
    // There are two places and both are awaited, so a third request is turned away and the older
    // ones stay.
    EXPECT_EQ(nack_req_history_add(history, 9, start, 0, 900'000), PJ_ETOOSMALL);

    let_time_pass(milliseconds(10));
    // A packet that comes this soon after the request was already on its way, so it must not count
    // as an answer. Request 8 was added with 4000 and is believed at 10 ms, request 7 with 0 only
    // at 20 ms.
    EXPECT_FALSE(nack_req_history_find(history, 7, nullptr)) << "nobody answers so fast: it was only late";
    EXPECT_TRUE(nack_req_history_find(history, 8, nullptr)) << "on this way somebody does";
    let_time_pass(milliseconds(10));
    EXPECT_TRUE(nack_req_history_find(history, 7, nullptr));
    EXPECT_FALSE(nack_req_history_find(history, 9, nullptr));
    ASSERT_TRUE(nack_req_history_find(history, 8, &time));
    // The time of the request is given back, from which the time that the answer took can be told.
    EXPECT_EQ(time.u64, start.u64);

    let_time_pass(milliseconds(300));
    // After 320 ms the 100,000 microseconds of request 7 are over, those of 8 are not. A request
    // that has run out gives its place to a new one.
    EXPECT_FALSE(nack_req_history_find(history, 7, nullptr));
    EXPECT_TRUE(nack_req_history_find(history, 8, nullptr));
    EXPECT_EQ(nack_req_history_add(history, 9, time, 0, 0), PJ_SUCCESS) << "there is room again";
}
