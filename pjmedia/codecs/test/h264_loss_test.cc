/// H.264 over a line that loses pictures, and long-term references.

#include <algorithm>

#include <gmock/gmock.h>
#include <pj/status.h>

#include "video_codec.h"

namespace {

/// A film over a line that loses pictures, with a receiver that tells what it has and what it needs.
struct lossy_call {
    // The cases below name these fields in their initializers, which C++ allows only in the order
    // of declaration.
    bool receiver_acknowledges = true;
    int temporal_layers = 1;
    int round_trip = 4;  ///< in pictures
    std::vector<int> lost;
    int length = 60;

    // Results.
    int recoveries = 0;      ///< by a picture from a long-term reference
    int key_pictures = 0;    ///< after the first one
    int wrong_pictures = 0;  ///< shown, but not those that were sent
    int not_shown = 0;       ///< but not lost either
    bool is_frozen = false;  ///< at the end

    // The results add up from their initial values, so each call can run only once. A failed
    // ASSERT ends just this function, and the caller goes on to its own checks.
    void run()
    {
        video_encoder encoder(PJMEDIA_FORMAT_H264);
        // `complete` gets every picture and shows what a receiver without losses would see.
        // `receiver` is compared with it and not with the original, so what coding costs doesn't
        // count as an error.
        video_decoder complete(PJMEDIA_FORMAT_H264), receiver(PJMEDIA_FORMAT_H264);
        encoder.param.common_param.enable_oh264_ltr = true;
        encoder.param.common_param.enable_ltr_ack = receiver_acknowledges;
        encoder.param.encoder_param.openh264.num_temporal_layers = temporal_layers;
        encoder.param.encoder_param.openh264.ltr_marking_period_in_frames = 10;
        // Longer than the whole film, so that a key picture after the first one can only be an
        // answer to a loss.
        encoder.param.enc_fmt.vid.key_frame_interval = 100;
        encoder.param.enc_fmt.vid.width = 160;
        encoder.param.enc_fmt.vid.height = 96;
        ASSERT_EQ(encoder.open(), PJ_SUCCESS);
        ASSERT_EQ(complete.open(), PJ_SUCCESS);
        ASSERT_EQ(receiver.open(), PJ_SUCCESS);

        // What the receiver sends back: either the acknowledgement of a reference or the request
        // for a picture made from one.
        struct message {
            int arrival;
            bool is_request;
            uint8_t ltr_index;
            uint16_t ltr_id;
        };
        std::vector<message> messages;
        // Far enough back for a request at picture 1 already: 1 + 4 is more than a round trip of
        // 4.
        int last_request = -round_trip;
        uint8_t last_ltr = 0;
        for (int number = 0; number < length; ++number) {
            vpx_encode_opt options;
            pjmedia_frame wishes;
            // A picture adds one message at most, and all travel equally long, so the first is
            // always the next to arrive and one for each picture is enough.
            if (!messages.empty() && messages.front().arrival <= number) {
                const message& next = messages.front();
                options.ack_ltr = !next.is_request;
                wishes.is_ltrp = next.is_request;
                wishes.ltrp_ref_index = next.ltr_index;
                wishes.ltrp_ref_id = next.ltr_id;
                messages.erase(messages.begin());
            }
            const coded_picture coded = encoder.encode(moving_picture(160, 96, number), options, wishes);
            ASSERT_EQ(encoder.status, PJ_SUCCESS);
            const pjmedia_frame& told = coded[0].frame;
            // This must come before lost pictures are skipped, or the complete decoder would miss
            // them too.
            const i420_picture sent = complete.decode(coded);
            ASSERT_EQ(complete.status, PJ_SUCCESS);
            recoveries += told.is_ltrp;
            key_pictures += number > 0 && told.bit_info & PJMEDIA_VIDEO_FRAME_KEY;
            if (std::ranges::find(lost, number) != lost.end())
                continue;

            const i420_picture shown = receiver.decode(coded);
            is_frozen = receiver.status != PJ_SUCCESS;
            not_shown += is_frozen;
            // One request for each round trip, since its answer can't come earlier. If picture 30
            // is lost, 31 fails and asks, the request arrives at 35, and 31 to 34 are the 4
            // pictures not shown.
            if (is_frozen && number - last_request > round_trip) {
                uint16_t id = 0;
                // The request names the reference that the receiver really holds, so that the
                // encoder can tell whether it is still the same one.
                receiver->hold_ltr_frame(*receiver, last_ltr, &id);
                messages.push_back({number + round_trip, true, last_ltr, id});
                last_request = number;
            }
            if (is_frozen)
                continue;
            wrong_pictures += shown != sent;
            // Only pictures that the receiver could decode get here, so it never acknowledges or
            // asks for a reference that it has lost.
            if (told.ltr_info_valid) {
                last_ltr = told.ltr_index;
                if (receiver_acknowledges)
                    messages.push_back({number + round_trip, false, told.ltr_index, told.ltr_rtp_id});
            }
        }
    }
};

TEST(h264_loss, one_picture_from_a_long_term_reference_mends_a_loss)
{
    const struct {
        const char* what;
        lossy_call call;
        int recoveries;
        int not_shown;
    } cases[] = {
        {"right after the key picture", {.lost = {1}}, 1, 4},
        {"several pictures", {.lost = {30, 31, 32}}, 1, 4},
        {"a new reference", {.lost = {11, 12, 13, 14}}, 1, 4},
        {"again before the next reference", {.lost = {30, 40}}, 2, 8},
        {"a long way", {.round_trip = 12, .lost = {30}}, 1, 12},
        {"with droppable pictures between", {.temporal_layers = 2, .lost = {30, 31}}, 1, 4},
    };
    // Each case is copied, because run() writes its results into the call.
    for (auto [what, call, recoveries, not_shown] : cases) {
        SCOPED_TRACE(what);
        call.run();
        EXPECT_FALSE(call.is_frozen);
        EXPECT_EQ(call.wrong_pictures, 0);
        EXPECT_EQ(call.key_pictures, 0);
        EXPECT_EQ(call.recoveries, recoveries);
        EXPECT_EQ(call.not_shown, not_shown);
    }
}

TEST(h264_loss, a_reference_that_the_receiver_lacks_is_replaced_by_a_key_picture)
{
    int key_pictures = 0;
    // The pairs cover pictures 10 to 29 without a gap, which is two whole periods of marking, so
    // wherever a reference is marked in there, some pair hits it.
    for (int lost = 10; lost < 30; lost += 2) {
        SCOPED_TRACE(lost);
        lossy_call call = {.receiver_acknowledges = false, .lost = {lost, lost + 1}};
        call.run();
        EXPECT_FALSE(call.is_frozen);
        EXPECT_EQ(call.wrong_pictures, 0);
        // Without acknowledgements the encoder can't know beforehand what the receiver lacks.
        // Either way one picture must mend the loss; which kind it is depends on where the loss
        // fell.
        EXPECT_EQ(call.key_pictures + call.recoveries, 1);
        key_pictures += call.key_pictures;
    }
    EXPECT_GT(key_pictures, 0);
}

}  // namespace
