/// Random messages and wishes, in thousands.

#include <random>
#include <thread>

#include "engine_fixture.h"
#include "state/call_media.h"
#include "state/engine_state.h"

namespace {

/// Peers, the service and the user do anything at any time. Each --gtest_random_seed is another storm.
class CallStorm : public engine_fixture {
protected:
    // Counts turns; a turn may deliver its message twice. Ids change every 40 turns, so 600 turns
    // go through 15 generations of them: turn 85 uses A2, B2 or C2, with A in four of six cases.
    static constexpr int MESSAGES = 600;

    // The same seed gives the same row of choices. A generator isn't made for use by two threads
    // at once, so each thread of the storm has its own.
    class chooser {
    public:
        explicit chooser(uint32_t seed) : random_(seed) {}
        // Gives 0 to sides - 1. Zero sides would divide by zero.
        uint32_t roll(size_t sides) { return static_cast<uint32_t>(random_() % sides); }
        template <class T, size_t N>
        const T& pick(const T (&choices)[N])
        {
            return choices[roll(N)];
        }

    private:
        std::mt19937 random_;
    };

    /// A call that is over doesn't come back: each id is used for some time only.
    static std::string call_id(chooser& dice, int turn) { return "AAAABC"[dice.roll(6)] + std::to_string(turn / 40); }

    static std::string group_info(chooser& dice, int turn)
    {
        static constexpr const char* STATES[] = {"connected", "receipt", "invited", "left"};
        std::string text = "<group_info media='audio' transaction-id='" + std::to_string(turn) +
                           "'><user jid='100@@' state='connected'><device jid='100.0:1@@'/></user>";
        // Each of the others is missing in one of four cases, so participants appear and vanish
        // between updates. The self user is always there and connected. The turn serves as
        // transaction id, so later lists carry higher ones.
        for (const char* user : {"200", "300", "400"})
            if (dice.roll(4) > 0)
                text += "<user jid='" + std::string(user) + "@@' state='" + dice.pick(STATES) + "'><device jid='" +
                        user + "@@'/></user>";
        return text + "</group_info>";
    }

    static void send_anything(chooser& dice, int turn)
    {
        static constexpr const char* SENDERS[] = {PEER, PEER, PEER, "200.0:3@@", "300@@", "100.0:2@@"};
        // Each text needs exactly one asterisk, which is replaced by the id and the creator of the
        // call. The first five entries are the accepts and preaccepts: they are drawn more often
        // than the others, so a new message of another kind belongs behind them.
        static constexpr const char* MESSAGES_OF_PEERS[] = {
            "<accept *><audio enc='opus' rate='16000'/></accept>",
            "<accept *><audio enc='opus' rate='16000'/><video dec='VP8' enc='vp8'/></accept>",
            "<preaccept *><audio enc='opus' rate='16000'/></preaccept>",
            "<preaccept *><audio enc='opus' rate='16000'/><video dec='VP8' enc='vp8'/></preaccept>",
            "<preaccept *><audio enc='opus' rate='44100'/></preaccept>",
            "<reject */>",
            "<reject * reason='busy'/>",
            "<reject * reason='enc' count='1'/>",
            "<terminate */>",
            "<terminate * reason='timeout' joinable='1'/>",
            "<transport *><net medium='1' protocol='1'/><te priority='1'>0A0000011F90</te></transport>",
            "<video * state='1' device_orientation='1'/>",
            "<video * state='3' device_orientation='1'/>",
            "<video * state='4'/>",
            "<video * state='0'/>",
            "<mute_v2 * mute-state='1'/>",
            "<mute_v2 * request-state='1'/>",
            "<interruption * state='begin'/>",
            "<interruption * state='end' type='1'/>",
            "<relaylatency * transaction-id='1'><te latency='5'>0A0000011F90</te></relaylatency>",
            "<enc_rekey * transaction-id='4'><encopt keygen='2'/><enc count='0'>0102</enc></enc_rekey>",
            "<flowcontrol * transaction-id='1' bitrate='500' width='640' fps='15'/>",
            "<screen_share * screenshare_state='1' version='2'/>",
        };
        static const std::string SETTINGS =
            R"(<voip_settings uncompressed='1'>"{"options": {"enable_pending_call": "1"}}"</voip_settings>)";
        const std::string id = call_id(dice, turn);
        const std::string relay = "<relay transaction-id='" + std::to_string(turn) + "' call-id='" + id +
                                  "'><token>AA</token><te2 relay_id='1' token_id='0'>0A000001 1F90</te2></relay>";
        const char* sender = dice.pick(SENDERS);
        // Nine of the fourteen sides fall to the default, the messages of peers. Offers,
        // acknowledgements and group updates share the other five.
        switch (dice.roll(14)) {
            case 0: {
                // Kinds 0 and 1 are calls between two, the latter with video. Kinds 2 and 3 carry
                // a list of participants in place of a key, and 3 is joinable as well.
                const uint32_t kind = dice.roll(4);
                receive_offer("<offer call-id='" + id + "' call-creator='" + sender + "' joinable='" +
                                  (kind == 3 ? "1" : "0") + "'><audio enc='opus' rate='16000'/>" +
                                  (kind == 1 ? "<video enc='vp8' dec='VP8'/>" : "") +
                                  (kind >= 2 ? group_info(dice, turn) : "<enc>" + std::string(64, 'A') + "</enc>") +
                                  SETTINGS + relay + "</offer>",
                              sender);
                break;
            }
            case 1:
            case 2:
                receive_ack("offer",
                            "<ack><user jid='200@@'><device jid='200@@'/></user>" + relay + SETTINGS + "</ack>");
                break;
            case 3:
                receive_ack("accept", "<ack><accept call-id='" + id + "'/>" + relay + SETTINGS + "</ack>");
                break;
            case 4:
                receive_message("<group_update call-id='" + id + "'>" + group_info(dice, turn) + "</group_update>",
                                id + "@call");
                break;
            default: {
                // Half of the time only the first five are in the draw, otherwise all 23. Each
                // accept or preaccept so has a chance of about 12 in 100, and each other message
                // about 2 in 100, which lets more calls get beyond ringing.
                std::string message = MESSAGES_OF_PEERS[dice.roll(dice.roll(2) ? 5 : std::size(MESSAGES_OF_PEERS))];
                // Without an asterisk find would return npos and replace would throw.
                message.replace(message.find('*'), 1, "call-id='" + id + "' call-creator='100.0:1@@'");
                receive_message(message, sender);
                // One message in four arrives twice, since the engine has to bear duplicates.
                if (dice.roll(4) == 0)
                    receive_message(message, sender);
            }
        }
    }

    static void do_anything(chooser& dice, int turn)
    {
        // Results are ignored, because many wishes don't fit the state of the call and are
        // refused. Rejecting and ending are rolled once more, which leaves each 1 turn in 48;
        // otherwise few calls would live long enough to get into trouble.
        switch (dice.roll(12)) {
            case 0:
                start_call(call_id(dice, turn).c_str(), {PEER}, dice.roll(2));
                break;
            case 1:
                start_call_to_devices(call_id(dice, turn).c_str(), {PEER, "200.0:3@@"});
                break;
            case 2:
                start_call(call_id(dice, turn).c_str(), {PEER, "300@@"});
                break;
            case 3:
            case 4:
                ko_call_accept();
                break;
            case 5:
                if (dice.roll(4) == 0)
                    ko_call_reject("");
                break;
            case 6:
                if (dice.roll(4) == 0)
                    ko_call_end(static_cast<int32_t>(dice.roll(2)));
                break;
            case 7:
                ko_call_mute(dice.roll(2));
                break;
            case 8:
                ko_call_video_request_upgrade();
                break;
            case 9:
                ko_call_video_cancel_upgrade(0);
                break;
            case 10:
                ko_call_video_turn_camera_off();
                break;
            // Reads the information while the other thread may be changing the call.
            default:
                ko_call_info info;
                ko_call_get_call_info(&info);
        }
    }
};

TEST_F(CallStorm, LeavesNothingBehind)
{
    const auto seed = static_cast<uint32_t>(GTEST_FLAG_GET(random_seed));
    // The lowest four bits of the seed switch one setting each, so 16 successive seeds try all
    // combinations. Seed 5 turns on the callee buffer and the group call buffer, and leaves the
    // caller buffer and the setup errors off.
    settings.enable_callee_message_buffer = seed % 2;
    settings.enable_caller_message_buffer = seed / 2 % 2;
    settings.enable_group_call_buffer = seed / 4 % 2;
    settings.group_call_buffer_process_delay = 1;
    settings.group_call_buffer_participants_threshold = 1;
    settings.joinable_log_option = 1;
    settings.report_setup_errors = seed / 8 % 2;
    // Has to come before the memory is measured: what is made here stays, and would otherwise look
    // like something left behind by the calls.
    ASSERT_EQ(init_video_codecs_and_devices(), PJ_SUCCESS) << "these stay for the life of the process";
    const size_t memory_before = used_memory();

    // Atomic because events may come from either thread. Every 200th one ends the call from within
    // the callback, while the engine is still busy with what caused the event.
    std::atomic<uint32_t> told = 0;  // by the engine to the application, which sometimes ends the call then
    set_on_event([&told](ko_call_event_id) {
        if (++told % 200 == 0)
            ko_call_end(0);
    });

    std::atomic<int> turn = 0;
    std::thread user([&turn, seed] {
        // The inverted seed gives the user other choices than the messages get, yet still
        // repeatable ones. How the two threads interleave isn't repeatable.
        chooser dice(~seed);
        for (int now = 0; now < MESSAGES;) {
            do_anything(dice, now);
            // One wish for each turn at most. The messages never wait for the user: if turn moves
            // from 7 to 10 during a slow wish, 8 and 9 pass without one. The loop ends because
            // turn finally reaches MESSAGES.
            while (turn == now)
                std::this_thread::yield();
            now = turn;
        }
    });
    for (chooser dice(seed); turn < MESSAGES; ++turn)
        send_anything(dice, turn);
    user.join();

    // The callback refers to a local variable and ends calls itself, so it is removed before the
    // last calls are ended.
    set_on_event(nullptr);
    end_calls();
    EXPECT_EQ(ctx()->pool, nullptr);
    EXPECT_EQ(pj_timer_heap_count(ko_call_engine().call_timer_heap), 0U);
    // Messages kept by the fixture take memory as well, and have to go before the comparison.
    forget_messages();
    EXPECT_EQ(used_memory(), memory_before);
}

}  // namespace
