/// Relays and their keys.

#include "signaling/relays.h"

#include <memory>

#include "engine_fixture.h"

namespace {

// Feeds relay lists to a started call and checks which ones it takes over. The constructor
// prepares a smallest list with one relay and one token; the tests alter info_ and pass it on
// through set_up, which holds the stream mutex for the call. What was accepted stays in the call's
// context from one set_up to the next, so the order of the steps matters.
class Relays : public engine_fixture {
protected:
    Relays()
    {
        EXPECT_EQ(start_call("A"), PJ_SUCCESS);
        info_->relays.count = info_->token_count = 1;
        info_->relays.entries[0].endpoints[0] = {.ipv4 = pj_htonl(0x7F000001), .ipv4_port = pj_htons(9)};
        info_->tokens[0].length = 1;
        info_->transaction_id = 0;
    }

    pj_status_t set_up()
    {
        const ko_stream_mutex_guard lock;
        return setup_relays_and_start_binds(ctx(), *info_);
    }

    std::unique_ptr<signaling_relay_info> info_ = std::make_unique<signaling_relay_info>();
};

TEST_F(Relays, OnlyNewerOnesCount)
{
    // The two refused lists do not use up number 5: the one with 8 tokens is still accepted under
    // it. After that, 5 again and the older 4 are ignored, and the 8 tokens stay.
    const struct {
        int32_t transaction_id;
        uint8_t token_count;
        pj_status_t status;
    } steps[] = {{0, 1, PJ_SUCCESS}, {5, 9, PJ_EINVAL},   {5, 0, PJ_EINVAL},
                 {5, 8, PJ_SUCCESS}, {5, 1, PJ_EIGNORED}, {4, 1, PJ_EIGNORED}};
    for (const auto& [transaction_id, token_count, status] : steps) {
        info_->transaction_id = transaction_id;
        info_->token_count = token_count;
        EXPECT_EQ(set_up(), status) << transaction_id << " with " << int{token_count};
    }
    EXPECT_EQ(ctx()->relays.token_count, 8);
}

TEST_F(Relays, TheirKeyMayChange)
{
    info_->trov_mi_tag_len = 4;
    EXPECT_EQ(set_up(), PJ_EBUG) << "tags need a key";
    info_->trov_mi_tag_len = 0;

    info_->hbh_key_length = 30;
    for (const uint8_t last : {1, 1, 2}) {
        // A number that does not rise would be ignored, and the key with it.
        info_->transaction_id++;
        info_->hbh_key[29] = last;
        EXPECT_EQ(set_up(), PJ_SUCCESS);
    }
    // Of the last bytes 1, 1, 2 just the third differs from the one before, which makes one
    // mismatch, and the newer key wins.
    EXPECT_EQ(ctx()->relays.hbh_key_mismatches, 1U);
    EXPECT_EQ(ctx()->media.hbh_keys.master_key[15], 2);
}

}  // namespace
