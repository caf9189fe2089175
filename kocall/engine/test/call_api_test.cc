/// What the application may ask for in each state.

#include <ko/call_api.h>

#include <gmock/gmock.h>

#include "engine_fixture.h"
#include "state/call_state.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class CallApi : public engine_fixture {
protected:
    // Puts the call into a state without the messages and media that would lead there.
    static void set_state(ko_call_state state)
    {
        const ko_stream_mutex_guard lock;
        change_call_state(ctx(), state);
    }
};

TEST_F(CallApi, EachStateAllowsItsOwnAnswers)
{
    // Accepting works in three of these states. Rejecting works only where a call was received
    // without its offer, and there accepting fails.
    const struct {
        ko_call_state state;
        pj_status_t accept;
        pj_status_t reject;
    } cases[] = {
        {kCallStateNone, KO_ECALL_NOT_ACTIVE, KO_ECALL_INVALID_STATE},
        {kCallStateCalling, PJ_EBUG, KO_ECALL_INVALID_STATE},
        {kCallStateReceivedCall, PJ_SUCCESS, KO_ECALL_INVALID_STATE},
        {kCallStateCallActive, PJ_SUCCESS, KO_ECALL_INVALID_STATE},
        {kCallStateRejoining, PJ_SUCCESS, KO_ECALL_INVALID_STATE},
        {kCallStateReceivedCallWithoutOffer, PJ_EBUG, PJ_SUCCESS},
    };
    for (const auto& [state, accept, reject] : cases) {
        SCOPED_TRACE(call_state_name(state));
        // The row without a state is tested with no call at all.
        if (state != kCallStateNone) {
            ASSERT_EQ(start_call("A"), PJ_SUCCESS);
            set_state(state);
        }
        EXPECT_EQ(ko_call_accept(), accept);
        // This runs on the same call right after the accept, so where accepting succeeded the
        // rejection is judged in whatever state that left.
        EXPECT_EQ(ko_call_reject("busy"), reject);
        // A call left over would make the start in the next round fail.
        ko_call_end(0);
    }
}

TEST_F(CallApi, AStartNamesItsParticipants)
{
    // An empty list, one of 32 entries and one with a null entry all fail before the application
    // is told anything.
    EXPECT_EQ(start_call("A", {}), PJ_EINVAL);
    EXPECT_EQ(start_call("A", std::vector<const char*>(32, PEER)), PJ_EINVAL);
    const ko_call_participant_jid* nobody = nullptr;
    ko_call_start_request request;
    request.participants = &nobody;
    request.participant_count = 1;
    EXPECT_EQ(ko_call_start(&request), PJ_EINVAL);
    EXPECT_TRUE(events().empty());

    EXPECT_EQ(start_call("A", {"200@@", "300@@"}), PJ_SUCCESS);
    // With two peers the offer goes to the address of the call and not to a user.
    EXPECT_EQ(sent().back().target, "A@call");
}

/// A device that can't read its key tells how far it is.
TEST_F(CallApi, OffersWithoutACallAreTurnedAway)
{
    // The second number is chosen so that its hexadecimal digits are easy to find in the message.
    const ko_offer_retry retry = {2, 0x01020304};
    const auto reject = [&](const char* reason) {
        return ko_call_reject_without_call_ctx_from_raw_jids("B", false, with_user_domain("200@@").c_str(), nullptr,
                                                             reason, retry);
    };
    EXPECT_EQ(reject("enc"), PJ_SUCCESS);
    // The reason must match as a whole: "encx" only begins like "enc", so the retry data stay out.
    EXPECT_EQ(reject("encx"), PJ_SUCCESS);
    ASSERT_THAT(sent_tags(), ElementsAre("reject", "reject"));
    EXPECT_THAT(sent()[0].text, HasSubstr("01020304"));
    EXPECT_THAT(sent()[1].text, Not(HasSubstr("01020304")));
}

}  // namespace
