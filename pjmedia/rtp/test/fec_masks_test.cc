/// Which packets are protected.

#include "fec_masks.h"

#include <gtest/gtest.h>

using namespace fec;

TEST(FecMasks, ProtectEveryPacketOfAnyBlock)
{
    for (const mask_pattern pattern : {mask_pattern::random, mask_pattern::bursty, mask_pattern::interleaved}) {
        for (size_t packets = 1; packets <= MAX_PACKETS; ++packets) {
            // Packets fill the mask from the top bit down: for 3 packets, bits 63 to 61 are set.
            // The count starts at 1 because a shift by 64 is undefined.
            const packet_mask all = ~packet_mask{0} << (64 - packets);
            for (size_t rows = 1; rows <= packets; ++rows) {
                packet_mask masks[MAX_PACKETS];
                make_masks(pattern, packets, rows, masks);
                packet_mask together = 0;
                for (size_t row = 0; row < rows; ++row) {
                    EXPECT_NE(masks[row], 0);
                    together |= masks[row];
                }
                // Equality also catches a row that names a packet beyond the end of the block.
                EXPECT_EQ(together, all) << packets << " packets, " << rows << " rows";
            }
        }
    }
}
