/// What parity packets cost.

#include <pjmedia/rtp_fec.h>

#include <vector>

#include <pj/big_endian.h>

#include "testing/bench/bench.h"
#include "testing/test_pool.h"

/// Parity over a full block, from the first packet in to the last parity out, beside the bare XOR of what it protects.
BENCH(fec)
{
    constexpr size_t PACKETS = 48;
    constexpr size_t SIZE = 1200;
    constexpr int64_t ROUNDS = 5'000;
    std::vector<std::vector<uint8_t>> media(PACKETS, std::vector<uint8_t>(SIZE, 0x55));
    for (size_t i = 0; i < PACKETS; ++i) {
        // The first byte of a plain RTP header: version 2, without padding, extension or
        // contributing sources. The sequence number follows in bytes 2 and 3.
        media[i][0] = 0x80;
        write_be16(&media[i][2], static_cast<uint16_t>(i));
    }

    for (const auto type : {PJMEDIA_RTP_FEC_FIRST_GENERATION, PJMEDIA_RTP_FEC_SECOND_GENERATION}) {
        test_pool pool;
        pjmedia_rtp_fec_sender* sender = nullptr;
        // A ratio of 0.25 asks for about 12 parity packets over the 48. As a block has one frame,
        // the mark on the last packet completes it.
        pjmedia_rtp_fec_sender_create(
            pool, {.fec_ratio = 0.25f, .block_max_frames = 1, .fec_type = type, .fec_mode = PJMEDIA_RTP_FEC_RANDOM},
            &sender);
        std::vector<std::vector<size_t>> rows;  // the packets that each parity packet protects
        const auto protect = [&](auto&& on_parity) {
            for (size_t i = 0; i < PACKETS; ++i)
                pjmedia_rtp_fec_sender_add_media_packet(sender, media[i].data(), SIZE, 0, i + 1 == PACKETS);
            const uint8_t* data;
            size_t size;
            // Takes all parity out, so that the next round starts with none left over.
            while (pjmedia_rtp_fec_sender_get_fec_packet(sender, &data, &size) == PJ_SUCCESS)
                on_parity(data);
        };
        // One round outside the measurement, to learn which packets each parity covers; the bare
        // XOR then does the same amount of work.
        protect([&](const uint8_t* parity) {
            std::vector<size_t>& row = rows.emplace_back();
            for (size_t i = 0; i < PACKETS; ++i) {
                // The mask starts at byte 12, with the first packet in the highest bit. Packet 10,
                // for example, is bit 0x20 of byte 13.
                if (parity[12 + i / 8] & (0x80 >> i % 8))
                    row.push_back(i);
            }
        });

        const auto xor_rows = [&] {
            for (const std::vector<size_t>& row : rows) {
                // Starts from zero for each row; 1200 bytes are exactly 150 words.
                uint64_t sum[SIZE / 8] = {};
                for (const size_t packet : row) {
                    const auto* words = reinterpret_cast<const uint64_t*>(media[packet].data());
                    for (size_t i = 0; i < SIZE / 8; ++i)
                        sum[i] ^= words[i];
                }
                bench_keep(sum);
            }
        };
        // Both times are for the whole block and go from nanoseconds to microseconds. Parity may
        // take twice as long as the XOR: 20 us where that takes 10.
        bench_report(
            type == PJMEDIA_RTP_FEC_SECOND_GENERATION ? "parity over 48 packets, second generation"
                                                      : "parity over 48 packets, first generation",
            bench_nanoseconds([&] { protect([](const uint8_t* parity) { bench_keep(parity); }); }, ROUNDS) / 1000,
            bench_at_most, 2 * bench_nanoseconds(xor_rows, ROUNDS) / 1000, "us");
    }
}
