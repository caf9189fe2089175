/// Two engines call each other.

#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <gmock/gmock.h>

#include "engine_fixture.h"

namespace {

constexpr char CALL_ID[] = "A";

/// Makes the second process, before the engine starts in either.
struct two_processes {
    two_processes()
    {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends), 0);
        callee_process = fork();
        to_peer = ends[is_caller() ? 0 : 1];
        close(ends[is_caller() ? 1 : 0]);
    }
    bool is_caller() const { return callee_process != 0; }

    pid_t callee_process = 0;  ///< 0 in that process itself
    int to_peer = -1;
};

/// Two engines, each in a process of its own, on the two ends of a socket. Every test runs in both.
///
/// Each process plays the service for what its own engine sends: it hands the stanza over, with what the service adds,
/// and acknowledges it.
class TwoEngines : two_processes, public engine_fixture {
protected:
    using two_processes::is_caller;

    TwoEngines()
    {
        if (!is_caller())
            set_text(settings.self_device_raw_jid, PEER);
        settings.audio_video_switch = true;
        ko_call_register_feature_query_callback([](ko_platform_features* features) { features->vpx = true; });
    }
    /// The callee's process ends with its test; the caller's tells how that one went.
    ~TwoEngines() override
    {
        if (!is_caller()) {
            ko_call_end(0);
            _exit(HasFailure());
        }
        shutdown(to_peer, SHUT_WR);
        for (char rest[8192]; recv(to_peer, rest, sizeof rest, 0) > 0;) {
            // until the callee is through, too
        }
        close(to_peer);
        int status = 0;
        waitpid(callee_process, &status, 0);
        EXPECT_EQ(status, 0) << "the callee's side failed";
    }

    /// Both sides of a call that is answered.
    testing::AssertionResult begin_call()
    {
        if (is_caller()) {
            EXPECT_EQ(start_call(CALL_ID), PJ_SUCCESS);
        } else {
            EXPECT_TRUE(carry_until(kCallStateReceivedCall));
            EXPECT_EQ(ko_call_accept(), PJ_SUCCESS);
        }
        return carry_until(kCallStateCallActive);
    }

    /// Carries stanzas both ways until that is so. False when the peer has nothing more to say.
    testing::AssertionResult carry_until(const std::function<bool()>& is_done)
    {
        for (;;) {
            serve();
            if (is_done())
                return testing::AssertionSuccess();
            pollfd incoming = {to_peer, POLLIN, 0};
            char text[8192];
            const ssize_t length = poll(&incoming, 1, 20'000) == 1 ? recv(to_peer, text, sizeof text, 0) : -1;
            if (length <= 0)
                return testing::AssertionFailure() << "in state " << call_state_name(ko_call_get_call_state());
            deliver({text, static_cast<size_t>(length)});
        }
    }
    testing::AssertionResult carry_until(ko_call_state state)
    {
        return carry_until([state] { return ko_call_get_call_state() == state; });
    }

private:
    static inline const std::string SETTINGS = "<voip_settings uncompressed='1'>\"{}\"</voip_settings>";
    static std::string relays(int transaction_id)
    {
        return "<relay call-id='A' transaction-id='" + std::to_string(transaction_id) +
               "'><token>AA</token><te>0A000001 1F90</te></relay><voip_settings "
               "uncompressed='1'>\"{}\"</voip_settings>";
    }

    void serve()
    {
        for (; served_ < sent().size(); served_++) {
            std::string text = sent()[served_].text;
            const std::string tag = sent_tags()[served_];
            if (tag == "offer")
                text.insert(text.rfind("</offer>"), relays(1));
            if (text.find(" voip_settings='") != text.npos)  // it asks for them
                text.replace(text.rfind("/>"), text.npos, ">" + SETTINGS + "</" + tag + ">");
            ASSERT_EQ(send(to_peer, text.data(), text.size(), MSG_NOSIGNAL), static_cast<ssize_t>(text.size()));
            acknowledge(tag);
        }
    }
    void acknowledge(const std::string& tag)
    {
        const std::string ack = tag == "offer" ? relays(1) : tag == "accept" ? "<accept call-id='A'/>" + relays(2) : "";
        if (!ack.empty()) {
            EXPECT_EQ(receive_ack(tag, "<ack>" + ack + "</ack>", 0, peer()), PJ_SUCCESS);
        }
    }
    void deliver(std::string_view text)
    {
        SCOPED_TRACE(text);
        EXPECT_EQ(text.starts_with("<offer") ? receive_offer(text, peer()) : receive_message(text, peer()), PJ_SUCCESS);
    }
    const char* peer() const { return is_caller() ? PEER : SELF; }

    size_t served_ = 0;
};

/// From the offer to the end, through every message that an ordinary call has.
TEST_F(TwoEngines, GoThroughAWholeCall)
{
    using testing::ElementsAre;
    ASSERT_TRUE(begin_call());
    if (is_caller()) {
        EXPECT_EQ(ko_call_mute(true), PJ_SUCCESS);
        EXPECT_TRUE(carry_until(kCallStateNone));
        EXPECT_THAT(told_states(), ElementsAre(kCallStateCalling, kCallStatePreacceptReceived, kCallStateAcceptReceived,
                                               kCallStateCallActive, kCallStateNone));
    } else {
        ASSERT_TRUE(carry_until([] { return count_events(KO_EVENT_MUTE_STATE_CHANGED) == 1; }));
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
        EXPECT_TRUE(carry_until(kCallStateNone));
        EXPECT_THAT(told_states(),
                    ElementsAre(kCallStateReceivedCall, kCallStateAcceptSent, kCallStateCallActive, kCallStateNone));
    }
}

TEST_F(TwoEngines, AgreeOnVideo)
{
    ASSERT_TRUE(begin_call());
    if (is_caller()) {
        EXPECT_EQ(ko_call_video_request_upgrade(), PJ_SUCCESS);
        ASSERT_TRUE(carry_until([] { return ctx()->video.is_enabled; }));
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    } else {
        ASSERT_TRUE(carry_until([] {
            return std::ranges::count(numbers_of(KO_EVENT_PEER_VIDEO_STATE_CHANGED), kVideoStateUpgradeRequest) == 1;
        }));
        EXPECT_EQ(ko_call_video_upgrade_asymmetric(true), PJ_SUCCESS);
        EXPECT_TRUE(ctx()->video.is_enabled);
    }
    EXPECT_TRUE(carry_until(kCallStateNone));
}

TEST_F(TwoEngines, OneTurnsTheOtherDown)
{
    if (is_caller()) {
        ASSERT_EQ(start_call(CALL_ID), PJ_SUCCESS);
        ASSERT_TRUE(carry_until([] { return count_events(KO_EVENT_CALL_REJECT_RECEIVED) == 1; }));
        EXPECT_EQ(ctx()->outcome.result, kCallResultPeerBusy);
    } else {
        ASSERT_TRUE(carry_until(kCallStateReceivedCall));
        EXPECT_EQ(ko_call_reject("busy"), PJ_SUCCESS);
        EXPECT_TRUE(carry_until(kCallStateNone));
    }
}

}  // namespace
