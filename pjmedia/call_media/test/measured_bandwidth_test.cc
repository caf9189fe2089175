/// What probing finds after video has begun.

#include "measured_bandwidth.h"

#include <gtest/gtest.h>

#include <ko/voip_params.h>
#include <pj/status.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/transport_p2p.h>
#include <testing/simulated_call/simulated_call.h>

namespace {

struct simulated_sender : sender_bwe {
    uint32_t bitrate = 0;
};
// Both functions cast the bare sender_bwe they get to simulated_sender, so this table must only be
// given to objects of that type.
constexpr sender_bwe_op SENDER_OPERATIONS = {
    .get_sender_bitrate = [](sender_bwe* bwe) { return static_cast<simulated_sender*>(bwe)->bitrate; },
    .set_init_bitrate = [](sender_bwe* bwe, uint32_t bitrate) -> pj_status_t {
        static_cast<simulated_sender*>(bwe)->bitrate = bitrate;
        return PJ_SUCCESS;
    },
};

TEST(MeasuredBandwidth, CorrectsWhatVideoSends)
{
    simulated_call call;
    pjmedia_endpt* endpoint = nullptr;
    ASSERT_EQ(pjmedia_endpt_create(call.pool.factory(), nullptr, 0, &endpoint), PJ_SUCCESS);
    transport_p2p*& transport = call.media.transport;
    ASSERT_EQ(ko_transport_p2p_create({.endpoint = endpoint, .system_context = &call.context}, &transport), PJ_SUCCESS);
    ko_init_bwe_params& params = call.params->media.init_bwe;
    params.stop_probing_after_call_start = true;
    ko_transport_configure_initial_bwe(transport, call.params->media, {.enabled = true, .for_video_call = true});
    pj_initial_bwe* bwe = ko_transport_get_initial_bwe(transport);
    // Under scheme 1 the lower value wins: 300'000 with 100'000 measured gives 100'000, but with
    // 400'000 measured it stays 300'000. Scheme 2 takes the 400'000 as well, and scheme 0 leaves
    // the bitrate alone yet still ends the probing. With no current bitrate, nothing measured or a
    // call that is ending, the bitrate stays and probing goes on.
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
        call.media.sender_bwe[0] = &sender;
        params.bwe_clamp_scheme_after_call_start = c.scheme;
        call.is_ending = c.is_ending;

        // A measurement may have ended the probing in the round before, so it is started anew;
        // otherwise the check of goes_on would tell of that round.
        pj_initial_bwe_restart(bwe, transport);
        ko_init_bwe_cb(bwe, c.measured, &call);
        EXPECT_EQ(sender.bitrate, c.expected);
        // Stopping succeeds only while probing still runs, so the status tells whether the
        // callback has ended it.
        EXPECT_EQ(pj_initial_bwe_stop(bwe) == PJ_SUCCESS, c.goes_on);

        // The callback above may have changed the bitrate; the one for a single side must come to
        // the same result from the same start.
        sender.bitrate = c.current;
        ko_one_side_init_bwe_cb2(ko_transport_get_one_side_bwe(transport), c.measured, &call);
        EXPECT_EQ(sender.bitrate, c.expected);
    }
    ko_transport_p2p_destroy(transport);
    pjmedia_endpt_destroy(endpoint);
}

}  // namespace
