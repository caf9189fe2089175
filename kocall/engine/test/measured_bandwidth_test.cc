/// What probing finds after video has begun.

#include <memory>

#include <pjmedia/sender_bwe.h>

#include "engine_fixture.h"
#include "signaling/transport_events.h"

namespace {

// Holds the bitrate as a plain number, so that a test can set what video sends and read back what
// the engine's callbacks made of it.
struct simulated_sender : sender_bwe {
    uint32_t bitrate = 0;
};
constexpr sender_bwe_op SENDER_OPERATIONS = {
    .get_sender_bitrate = [](sender_bwe* bwe) { return static_cast<simulated_sender*>(bwe)->bitrate; },
    .set_init_bitrate = [](sender_bwe* bwe, uint32_t bitrate) -> pj_status_t {
        static_cast<simulated_sender*>(bwe)->bitrate = bitrate;
        return PJ_SUCCESS;
    },
};

class MeasuredBandwidth : public engine_fixture {};

TEST_F(MeasuredBandwidth, CorrectsWhatVideoSends)
{
    ASSERT_EQ(start_call("A"), PJ_SUCCESS);
    transport_p2p* transport = ctx()->media.transport;
    pj_initial_bwe* bwe = ko_transport_get_initial_bwe(transport);
    // Scheme 0 leaves the bitrate alone, 1 only lowers it (400'000 measured leaves 300'000), and 2
    // raises it as well. With no bitrate yet, an ending call or nothing measured, nothing is set
    // and probing goes on.
    struct {
        int32_t scheme;
        uint32_t current;
        int32_t measured;
        bool is_ending;
        uint32_t expected;
        bool goes_on;  ///< probing
    } cases[] = {
        {0, 300'000, 100'000, false, 300'000, false},
        {1, 300'000, 100'000, false, 100'000, false},
        {1, 300'000, 400'000, false, 300'000, false},
        {2, 300'000, 400'000, false, 400'000, false},
        {2, 0, 400'000, false, 0, true},
        {2, 300'000, 100'000, true, 300'000, true},
        {2, 300'000, 0, false, 300'000, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        simulated_sender sender{{&SENDER_OPERATIONS}, c.current};
        const auto call = std::make_unique<ko_call_ctx>();
        call->media.sender_bwe[0] = &sender;
        call->media.transport = transport;
        call->voip_params.media.init_bwe.bwe_clamp_scheme_after_call_start = c.scheme;
        call->is_ending = c.is_ending;

        // The row before may have stopped probing, and then goes_on could not be told.
        pj_initial_bwe_restart(bwe, transport);
        ko_init_bwe_cb(bwe, c.measured, call.get());
        EXPECT_EQ(sender.bitrate, c.expected);
        // Stopping succeeds only while probing still runs, so its result tells whether the
        // callback has ended it.
        EXPECT_EQ(pj_initial_bwe_stop(bwe) == PJ_SUCCESS, c.goes_on);

        // Undoes what the first callback set, as one-sided probing must come to the same result by
        // itself.
        sender.bitrate = c.current;
        ko_one_side_init_bwe_cb2(ko_transport_get_one_side_bwe(transport), c.measured, call.get());
        EXPECT_EQ(sender.bitrate, c.expected);
    }
}

}  // namespace
