/*
 * Runs ranges of a ring of sent packets through bwe_process_feedback_ring and records what two
 * estimators get from it. Packets that arrived go to the stream of the receiving estimator, whose
 * owner pointer leads back to the recorder of sizes. The estimate read from that recorder is then
 * passed to the sending estimator as the remote bitrate. The ring and the recorders live through
 * all the calls, so later checks build on earlier ones.
 */
#include <memory>
#include <vector>

#include <gmock/gmock.h>
#include <pjmedia/bwe.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/transport_feedback_util.h>

namespace {

using testing::ElementsAre;

struct recording_bwe : rbwe {
    std::vector<uint32_t> sizes;
    uint32_t estimate = 0;
};
struct recording_sender : sender_bwe {
    uint32_t remote_bitrate = 0;
};

const rbwe_op bwe_op = {
    .get_estimate = [](rbwe* bwe) { return static_cast<recording_bwe*>(bwe)->estimate; },
};
const rbwe_stream_op stream_op = {
    .incoming_packets =
        [](rbwe_stream* stream, std::span<const rbwe_packet_info> packets) {
            for (const rbwe_packet_info& packet : packets)
                static_cast<recording_bwe*>(stream->owner)->sizes.push_back(packet.size);
        },
};
const sender_bwe_op sender_op = {
    .set_remote_bitrate =
        [](sender_bwe* bwe, uint32_t bitrate) {
            static_cast<recording_sender*>(bwe)->remote_bitrate = bitrate;
            return PJ_SUCCESS;
        },
};

TEST(Bwe, FeedbackAboutSentPacketsReachesBothEstimators)
{
    const auto buffer = std::make_unique<tfb_send_buffer>();
    // A packet's size is its index, so the recorded sizes tell which entries were taken and in
    // what order.
    for (uint32_t i = 0; i < TFB_MAX_SENT_PACKETS; ++i)
        buffer->packets[i] = {.size = i, .arrival_time_ms = 1};
    buffer->packets[0].arrival_time_ms = 0;  // nobody told of it

    recording_bwe bwe;
    bwe.op = &bwe_op;
    rbwe_stream stream{.op = &stream_op, .owner = &bwe};
    recording_sender sender;
    sender.op = &sender_op;

    bwe.estimate = 300'000;
    // The range wraps at the end of the ring: 3399, 0, 1. Entry 0 is left out because its arrival
    // time is zero.
    bwe_process_feedback_ring(buffer.get(), 3399, 1, &bwe, &stream, &sender);
    EXPECT_THAT(bwe.sizes, ElementsAre(3399, 1));
    EXPECT_EQ(sender.remote_bitrate, 300'000);

    bwe.estimate = RBWE_NO_ESTIMATE;
    bwe_process_feedback_ring(buffer.get(), 7, 7, &bwe, &stream, &sender);
    EXPECT_THAT(bwe.sizes, ElementsAre(3399, 1, 7));
    EXPECT_EQ(sender.remote_bitrate, 300'000) << "no estimate is no rate";

    // 7 to 256 are 250 packets, both ends counted. The call after it has no stream and adds none.
    bwe_process_feedback_ring(buffer.get(), 7, 256, &bwe, &stream, nullptr);
    bwe_process_feedback_ring(buffer.get(), 7, 8, nullptr, nullptr, &sender);
    ASSERT_EQ(bwe.sizes.size(), 3 + 250);
    EXPECT_EQ(bwe.sizes.back(), 256);
}

}  // namespace
