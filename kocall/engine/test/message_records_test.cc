/// Copies of messages, and where they go.

#include "records/message_records.h"

#include <ko/call_events.h>
#include <ko/voip_params.h>

#include "engine_fixture.h"
#include "stanzas/outgoing_stanza.h"

namespace {

class MessageRecords : public engine_fixture {};

// The update points into a pool, two strings and a parameter owner that all end with the inner
// block, while the clone goes to the outer pool. Every check after the block therefore reads
// through the copy alone, and a pointer taken over without its target would dangle there.
TEST_F(MessageRecords, CopiesOutliveTheirStanza)
{
    test_pool kept;
    const group_update_message* copy = nullptr;
    {
        test_pool pool;
        const std::string network = "{\"delay\":1}";
        const std::string encoder = "-numtl 2";
        // Declared after the two strings whose characters it borrows, so it is destroyed before
        // them.
        const owned_voip_params params = make_voip_params();
        params->tx_net_cond_params_in_json = network.c_str();
        params->media.vid_rc.encoder_param.openh264.openh264_param_configs = encoder.c_str();
        auto* update = pj_pool_new<group_update_message>(pool);
        update->type = kCallMessageGroupUpdate;
        update->target_jid = device_of(pool, PEER);
        update->voip_params = params.get();
        update->group_info.participant_count = 1;
        update->group_info.participants[0].jid = device_of(pool, "300@@");
        update->group_info.participants[0].device_count = 1;
        update->group_info.participants[0].devices[0].jid = device_of(pool, "300.0:2@@");
        // The type says group update, but the length covers only the header: such a record yields
        // null instead of a partial copy.
        EXPECT_EQ(call_info_clone(kept, update, sizeof(call_message_header)), nullptr);
        copy = static_cast<const group_update_message*>(call_info_clone(kept, update, sizeof *update));
    }
    ASSERT_NE(copy, nullptr);
    EXPECT_EQ(pj_str_view(copy->target_jid->user), "200");
    EXPECT_STREQ(copy->voip_params->tx_net_cond_params_in_json, "{\"delay\":1}");
    EXPECT_STREQ(copy->voip_params->media.vid_rc.encoder_param.openh264.openh264_param_configs, "-numtl 2");
    // The creator was never set, so the clone has to pass a null JID through without following it.
    EXPECT_EQ(copy->call_creator, nullptr);
    const group_participant_info& participant = message_group_info(copy)->participants[0];
    EXPECT_EQ(pj_str_view(participant.jid->user), "300");
    EXPECT_EQ(participant.devices[0].jid->device, 2);
}

TEST_F(MessageRecords, MessagesGoToThePeerOrToTheCall)
{
    auto call = std::make_unique<ko_call_ctx>();
    auto group = std::make_unique<ko_group_call>();
    call->group_call = group.get();
    // This is the only place that gives the call id, so the expected "CALL@call" can only come
    // from the text kept in the group call.
    call_id_make("CALL", group->call_id_text);
    EXPECT_TRUE(is_call_id_text(group->call_id_text));
    set_text(call->identities.peer_jid_text, "peer");

    // A heartbeat goes to the peer until the call exists on the server, a peer state goes to the
    // call in either case, and a link join goes to the bare "call". A target given by the caller
    // wins over these.
    const struct {
        bool is_created_on_server;
        call_message_type type;
        const char* given;
        const char* target;
    } cases[] = {
        {false, kCallMessageHeartbeat, nullptr, "peer"},      {true, kCallMessageHeartbeat, nullptr, "CALL@call"},
        {false, kCallMessagePeerState, nullptr, "CALL@call"}, {true, kCallMessageHeartbeat, "other", "other"},
        {false, kCallMessageLinkJoin, nullptr, "call"},
    };
    for (const auto& [is_created_on_server, type, given, target] : cases) {
        call->group.is_created_on_server = is_created_on_server;
        call_message_header message;
        message_target_jid(call.get(), type, &message, given);
        EXPECT_STREQ(message.target_jid_text, target) << call_message_type_name(type);
    }
}

TEST_F(MessageRecords, ARefusedCallOnlySendsItsEnd)
{
    auto call = std::make_unique<ko_call_ctx>();
    terminate_message terminate;
    set_text(terminate.target_jid_text, PEER);
    set_text(terminate.call_id, "CALL");
    set_text(call->identities.call_id, "CALL");
    test_pool pool;
    terminate.call_creator = device_of(pool, SELF);
    interruption_message interruption;
    // Copies target, call id and creator in one go. The types are set afterwards, because this
    // assignment would overwrite the interruption's own.
    static_cast<call_message_header&>(interruption) = terminate;
    terminate.type = kCallMessageTerminate;
    interruption.type = kCallMessageInterruption;

    // With 207 both messages go out. With 403 the interruption is dropped, though its sender still
    // gets PJ_SUCCESS, and only the terminate is sent, which makes three tags in all.
    for (const uint32_t code : {207U, 403U}) {
        call->outcome.offer_nack_code = code;
        EXPECT_EQ(ko_call_send_signaling_message(call.get(), interruption), PJ_SUCCESS);
        EXPECT_EQ(ko_call_send_signaling_message(call.get(), terminate), PJ_SUCCESS);
    }
    EXPECT_EQ(sent_tags(), (std::vector<std::string>{"interruption", "terminate", "terminate"}));

    // The code is still 403, but it holds back only messages with the refused call's own id.
    set_text(interruption.call_id, "OTHER");
    EXPECT_EQ(ko_call_send_signaling_message(call.get(), interruption), PJ_SUCCESS);
    EXPECT_EQ(sent_tags().back(), "interruption");
}

}  // namespace
