/// Which packets are protected.

#include "fec_masks.h"

#include <gtest/gtest.h>

using namespace webrtc2016;

TEST(FecMasks, ProtectEveryPacketOfAnyBlock)
{
    for (const fec_pattern pattern : {fec_pattern::random, fec_pattern::bursty, fec_pattern::interleaved}) {
        for (size_t packets = 1; packets <= FEC_MAX_PACKETS; ++packets) {
            const fec_mask all = ~fec_mask{0} << (64 - packets);
            for (size_t rows = 1; rows <= packets; ++rows) {
                fec_mask masks[FEC_MAX_PACKETS];
                fec_make_masks(pattern, packets, rows, masks);
                fec_mask together = 0;
                for (size_t row = 0; row < rows; ++row) {
                    EXPECT_NE(masks[row], 0);
                    together |= masks[row];
                }
                EXPECT_EQ(together, all) << packets << " packets, " << rows << " rows";
            }
        }
    }
}
