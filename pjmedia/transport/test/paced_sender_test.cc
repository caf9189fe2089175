/// The pacer: order, pace and probes.

#include "shaping/paced_sender.h"

#include <string>

#include <gtest/gtest.h>
#include <pjmedia/utils/real_time_clock.h>

#include "testing/test_clock.h"

namespace {

/// Notes the numbers of what the pacer sends, as letters.
struct fake_sender {
    // The functions capture nothing and find their object through user_data. The sender therefore
    // has to outlive the pacer, and each test declares it first.
    pacer_packet_sender operations()
    {
        return {.user_data = this,
                .send_packet =
                    [](void* self, const paced_packet& packet, int32_t) {
                        auto* sender = static_cast<fake_sender*>(self);
                        if (sender->refuses)
                            return false;
                        sender->sent += static_cast<char>(packet.seq);
                        return true;
                    },
                .send_padding =
                    [](void* self, size_t bytes, int32_t) {
                        static_cast<fake_sender*>(self)->padding += bytes;
                        return bytes;
                    }};
    }
    std::string sent;
    size_t padding = 0;
    bool refuses = false;
};

void step(paced_sender& pacer, int msec)
{
    // Time passes before the pacer runs, since what it may send depends on the time since its last
    // run.
    let_time_pass(std::chrono::milliseconds(msec));
    pacer.process();
}

}  // namespace

TEST(PacedSender, SendsByPriorityThenRetransmissionsThenByAge)
{
    fake_sender sender;
    paced_sender pacer(sender.operations());
    // In 5 ms this rate carries 6250 bytes. The five packets have 50 together, so only their order
    // is tested and not the pace.
    pacer.set_estimated_bitrate(10'000'000);
    // The letters give the order expected, not that of insertion. The last one has the highest
    // priority, the retransmission comes before older packets, and of two equally old ones the
    // first inserted goes first.
    pacer.insert_packet({.priority = 2, .seq = 'd', .capture_ms = 20, .size = 10});
    pacer.insert_packet({.priority = 2, .seq = 'c', .capture_ms = 10, .size = 10});
    pacer.insert_packet({.priority = 2, .seq = 'b', .capture_ms = 30, .size = 10, .is_retransmission = true});
    pacer.insert_packet({.priority = 2, .seq = 'e', .capture_ms = 20, .size = 10});
    pacer.insert_packet({.priority = 0, .seq = 'a', .capture_ms = 40, .size = 10});
    EXPECT_FALSE(pacer.insert_packet({.priority = 0, .seq = 'd', .size = 10})) << "it waits already";

    sender.refuses = true;
    step(pacer, 5);
    // What the sender refuses stays in the queue and keeps its place.
    EXPECT_EQ(pacer.queue_size_packets(), 5u);
    sender.refuses = false;
    step(pacer, 5);
    EXPECT_EQ(sender.sent, "abcde");
    // Once sent, a number may be inserted again.
    EXPECT_TRUE(pacer.insert_packet({.seq = 'd', .size = 10}));
}

TEST(PacedSender, SendsAtAMultipleOfTheEstimate)
{
    fake_sender sender;
    paced_sender pacer(sender.operations());
    pacer.set_estimated_bitrate(400'000);
    const int64_t start = real_time_clock_instance()->milliseconds();
    uint16_t seq = 0;
    for (int i = 0; i < 200; ++i) {
        // Few enough wait for the pace not to rise.
        while (pacer.queue_size_packets() < 20)
            pacer.insert_packet({.priority = 2, .seq = seq++, .size = 1000});
        step(pacer, 5);
    }
    const auto msec = static_cast<double>(real_time_clock_instance()->milliseconds() - start);
    // 1000 bytes are 8000 bits, and bits per ms are kbit/s: 125 packets in 1000 ms make 1000,
    // which is 2.5 times the estimate of 400.
    EXPECT_NEAR(static_cast<double>(sender.sent.size()) * 8000 / msec, 1000, 50) << "kbit/s";

    // Without an estimate the queue is gone within two seconds all the same.
    pacer.set_estimated_bitrate(1);
    // 420 steps of 5 ms are 2.1 s. At the estimate of 1 bit/s a single packet would take hours.
    for (int i = 0; i < 420; ++i)
        step(pacer, 5);
    EXPECT_EQ(pacer.queue_size_packets(), 0u);
}

TEST(PacedSender, SendsProbesAtTheirOwnRate)
{
    fake_sender sender;
    paced_sender pacer(sender.operations());
    // At this rate 10'000 bytes would take 80 s, so whatever leaves quickly below is a probe.
    pacer.set_estimated_bitrate(1000);
    pacer.create_probe_cluster(800'000, 2);
    // A string rather than a literal, whose closing zero would become a fourth packet.
    for (const char letter : std::string("abc"))
        pacer.insert_packet({.priority = 2, .seq = static_cast<uint16_t>(letter), .size = 10'000});

    pacer.process();
    EXPECT_EQ(sender.sent, "a");
    EXPECT_GT(pacer.time_until_next_process(), 50) << "10,000 bytes are 100 ms";
    step(pacer, 100);
    EXPECT_EQ(sender.sent, "ab");
    EXPECT_LE(pacer.time_until_next_process(), 5) << "the probes are over";
}
