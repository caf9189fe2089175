/// Stanzas from other devices.

#include <algorithm>
#include <iterator>
#include <memory>
#include <span>
#include <vector>

#include <ko/call_ctx.h>
#include <pj/log.h>

#include "kocall/engine/src/stanzas/incoming_stanza.h"
#include "kocall/engine/test/stanza_text.h"
#include "testing/test_pool.h"

namespace {

// These pieces are shared by the offer, the messages and the acks below. Where a call id is given
// it is A throughout, so that the parts of a message agree until the breaker changes them.
#define SETTINGS "<voip_settings uncompressed='1' jid='123@@'>\"{}\"</voip_settings>"
#define RELAY                                                                                                 \
    "<relay call-id='A' transaction-id='6' self_pid='1' peer_pid='2' uuid='U' participant_uuid='P' "          \
    "trov_mi_tag_len='4'><token>AA</token><key>01</key><hbh_key>\"AQIDBAUGBwgJCgsMDQ4PEBESExQVFhcYGRobHB0e\"" \
    "</hbh_key><te2 relay_id='9' token_id='0' xtoken_id='-1' protocol='1'>0A0000011F90</te2>"                 \
    "<participant jid='123@@' pid='7'/></relay>"
#define VIDEO "<video call-id='A' enc='vp8' dec='VP8' voip_settings='video'/>"
#define GROUP                                                                                                 \
    "<group_info call-id='A' call-creator='5@@' media='audio' link-token='T' connected-limit='8'>"            \
    "<user jid='5@@' state='connected' type='admin' phash='H'><device jid='5.0:1@@' pid='2' platform='p'>"    \
    "<video dec='VP8'/><capability ver='1'>01</capability><metadata peer_abtest_bucket='b'/></device></user>" \
    "</group_info>"
#define SIDE                                                                                                      \
    "<audio enc='opus' rate='16000'/><net medium='2' protocol='1'/><encopt keygen='2'/><enc>4B</enc>"             \
    "<capability ver='1'>0104FF</capability><metadata peer_abtest_bucket='b'/><te priority='1'>0A0000011F90</te>" \
    "<userrate interval='1'/><client self_bad_asn='1'/><rte>0A0000031F90</rte>"

/// Whole messages of all kinds.
constexpr const char* OFFER =
    "<offer call-id='A' call-creator='123@@' joinable='1' group-jid='5-6@room' "
    "scheduled-id='S' device_class='1'>" SIDE VIDEO RELAY GROUP SETTINGS "<silence reason='privacy'/></offer>";
// The input picks an entry by remainder, so adding or removing one changes which message an
// existing input stands for.
constexpr const char* MESSAGES[] = {
    "<accept call-id='A' call-creator='5@@'>" SIDE VIDEO RELAY SETTINGS
    "<relaylatency><te latency='1'>0A0000011F90</te></relaylatency></accept>",
    "<preaccept call-id='A'>" SIDE VIDEO "</preaccept>",
    "<reject call-id='A' reason='enc' count='2'><registration>01020304</registration></reject>",
    "<terminate call-id='A' reason='timeout' joinable='1'/>",
    "<transport call-id='A'>" SIDE "</transport>",
    "<relaylatency call-id='A' transaction-id='3'><te latency='2' ul_bw='1'>0A0000011F90</te></relaylatency>",
    "<interruption call-id='A' state='end' type='1'/>",
    "<mute_v2 call-id='A' mute-state='0'/>",
    "<video call-id='A' state='3' enc='vp8' device_orientation='1' voip_settings='video'>" SETTINGS "</video>",
    "<group_update call-id='A'>" GROUP RELAY SETTINGS "</group_update>",
    "<group_update call-id='A'><group_info media='audio'><participant jid='7.0:2@@' type='admin'/></group_info>"
    "</group_update>",
    "<enc_rekey call-id='A'><enc>0102</enc></enc_rekey>",
    "<call_relay call-id='A'><relay><te2>0A0000011F90</te2></relay></call_relay>",
};
// The type goes into the arguments beside the parsed text, so both must describe the same kind of
// ack. Several entries share a type to cover its different shapes.
struct {
    const char* type;
    const char* text;
} constexpr ACKS[] = {
    {"offer", "<ack>" RELAY SETTINGS "</ack>"},
    {"offer", "<ack>" GROUP RELAY SETTINGS "</ack>"},
    {"offer", "<ack><user jid='123@@'><device jid='123@@'/></user>" RELAY SETTINGS "</ack>"},
    {"offer", "<ack><error call-id='A' jid='5.0:1@@' code='404'/></ack>"},
    {"video", "<ack>" VIDEO SETTINGS "</ack>"},
    {"accept", "<ack><accept call-id='A'/><error call-id='A' jid='5.0:1@@'/>" RELAY SETTINGS "</ack>"},
    {"lobby", "<ack><error call-id='A'/>" GROUP "</ack>"},
    {"link_create", "<ack><link_create token='T' media='video'/></ack>"},
    {"link_query", "<ack><error token='T'/><link_query token='T' media='audio' link_creator='5@@'/></ack>"},
    {"link_join", "<ack><error token='T'/>" GROUP SETTINGS "</ack>"},
    {"remove_user", "<ack><error call-id='A' jid='5@@'/><user call-id='A' jid='5@@'/></ack>"},
};

// Replacements for attribute values, and also unusual senders. Some numbers sit at an edge: 255 is
// the last to fit in 8 bits, 65536 the first beyond 16, 4294967296 the first beyond 32.
constexpr std::string_view TEXTS[] = {"",
                                      "0",
                                      "1",
                                      "-1",
                                      "255",
                                      "65536",
                                      "101b",
                                      "end",
                                      "h.264",
                                      "invited",
                                      "4294967296",
                                      "9@user.example",
                                      "7:1@lid",
                                      "call",
                                      "AA@call",
                                      "5-6@room",
                                      "1:@user.example"};

/// The bytes say how the message is broken; where they end, the rest stays whole.
class breaker {
public:
    // The bytes are viewed, not copied, so the input must outlive the breaker.
    breaker(pj_pool_t* pool, std::span<const uint8_t> bytes) : pool_(pool), rest_(bytes) {}

    // Zero at the end is what keeps the rest whole: each step of the copy takes a zero as "no
    // change".
    uint8_t byte() { return rest_.empty() ? 0 : take(1)[0]; }

    // Rebuilds the tree from the pool and leaves the original untouched. Bytes are spent in a
    // fixed order: the attributes, the data, then for each child its change followed by whatever
    // its copies need. Tags are always kept.
    ko_xmpp_element* copy(const ko_xmpp_element* element)
    {
        ko_xmpp_element* out = nullptr;
        ko_xmpp_element_create(pool_, &out, pj_str_view(element->tag));
        for (const ko_xmpp_attr* attr : pj_list_items<ko_xmpp_attr>(&element->attrs))
            copy_attr(out, *attr);
        copy_data(out, {element->data, element->data_length});
        for (const ko_xmpp_element* child : pj_list_items<ko_xmpp_element>(&element->children)) {
            const uint8_t change = byte();  // 1: without it
            // 0 and 2 give one copy, 3 gives two, and 69 gives 68, the highest count; 70 gives -1
            // and so none. Each copy reads its own bytes, so the repeated children can differ.
            for (int count = change == 0 ? 1 : change % 70 - 1; count > 0; count--)
                ko_xmpp_element_add_child(out, copy(child));
        }
        return out;
    }

private:
    void copy_attr(ko_xmpp_element* out, const ko_xmpp_attr& attr)
    {
        const std::string_view name = pj_str_view(attr.name);
        // 0 keeps the value, and 1 to 17 take one from TEXTS: 5 gives TEXTS[4], "255". From 18 to
        // 100 the attribute is left out, and above that its text comes from the input, so 103
        // takes three bytes.
        const uint8_t change = byte();
        if (change == 0) {
            ko_xmpp_element_add_attr(pool_, out, name, pj_str_view(attr.text));
        } else if (change <= std::size(TEXTS)) {
            ko_xmpp_element_add_attr(pool_, out, name, TEXTS[change - 1]);
        } else if (change > 100) {
            const std::span<const uint8_t> text = take(change - 100);
            ko_xmpp_element_add_attr(pool_, out, name, {reinterpret_cast<const char*>(text.data()), text.size()});
        }
    }

    void copy_data(ko_xmpp_element* out, std::span<const uint8_t> data)
    {
        // An element without data spends no byte and never gains data.
        const uint8_t change = data.empty() ? 0 : byte();
        if (change > 0) {
            // Small sizes go byte by byte and larger ones in steps of eight: 50 gives 49 bytes,
            // 101 gives 8 and 255 gives 1240. Both 1 and 100 ask for none.
            const size_t size = change < 100 ? change - 1 : (change - 100) * 8;
            data = take(size);
        }
        // In a block of its own: reading beyond it is noticed.
        blocks_.emplace_back(data.begin(), data.end());
        if (!data.empty())
            ko_xmpp_element_set_data(out, blocks_.back().data(), data.size());
    }

    // Gives fewer bytes than asked for when the input runs short, so callers must use the size of
    // the result.
    std::span<const uint8_t> take(size_t count)
    {
        const auto taken = rest_.first(std::min(count, rest_.size()));
        rest_ = rest_.subspan(taken.size());
        return taken;
    }

    pj_pool_t* pool_;
    std::span<const uint8_t> rest_;
    // Growing the outer vector moves the inner ones but not their heap blocks, so data pointers
    // already handed to elements stay valid.
    std::vector<std::vector<uint8_t>> blocks_;
};

/// All of them are read once, and live as long as the process.
struct whole_messages {
    // Must be declared before offer, whose initializer already allocates from it.
    test_pool pool;
    const ko_xmpp_element* offer = stanza_from_text(pool, OFFER);
    std::vector<const ko_xmpp_element*> messages;
    std::vector<const ko_xmpp_element*> acks;

    whole_messages()
    {
        for (const char* text : MESSAGES)
            messages.push_back(stanza_from_text(pool, text));
        // Keeps the order of ACKS, since one index picks both the type and the parsed ack.
        for (const auto& ack : ACKS)
            acks.push_back(stanza_from_text(pool, ack.text));
    }
};

}  // namespace

/// Whatever the service or a peer sends is read or refused.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size)
{
    static const whole_messages whole;
    // One context serves the whole process, so what an input leaves in it is met by the next.
    static const auto ctx = std::make_unique<ko_call_ctx>();
    pj_log_set_log_func([](int, const char*, int) {});

    // Holds the broken copies of this input only; the whole messages have a pool of their own.
    test_pool pool;
    breaker in(pool, {bytes, size});
    // Chooses both sender and handler. Below 200 the sender is an ordinary device, and the
    // remainder by 4 gives an ack for 0, an offer for 1 and another message for 2 or 3. So 203 is
    // a message from TEXTS[203 % 17], the last entry.
    const uint8_t way = in.byte();
    const std::string_view sender = way < 200 ? "123.0:4@user.example" : TEXTS[way % std::size(TEXTS)];
    const uint8_t kind = in.byte();
    if (way % 4 == 0) {
        const size_t index = kind % std::size(ACKS);
        ko_xmpp_ack_args args;
        sender.copy(args.peer_jid_text, sizeof args.peer_jid_text);
        std::string_view(ACKS[index].type).copy(args.type, sizeof args.type);
        // The byte that picks the ack also picks the error: 150 means entry 150 % 11 = 7,
        // link_create, with 403. Each of the three ranges is wider than the table, so every ack
        // can meet every error.
        args.error = kind < 100 ? 0 : kind < 200 ? 403 : 207;
        args.ack = in.copy(whole.acks[index]);
        handle_incoming_xmpp_ack(ctx.get(), &args);
        return 0;
    }

    ko_xmpp_msg_args args;
    sender.copy(args.peer_jid_text, sizeof args.peer_jid_text);
    if (way % 4 == 1) {
        args.payload = in.copy(whole.offer);
        const ko_xmpp_offer_extra extra;
        handle_incoming_xmpp_offer(ctx.get(), &args, &extra);
        return 0;
    }
    args.payload = in.copy(whole.messages[kind % std::size(MESSAGES)]);
    handle_incoming_xmpp_msg(ctx.get(), &args);
    // The receipt handler gets the same arguments and the same tree, after the message handler is
    // done with them.
    handle_incoming_xmpp_receipt(ctx.get(), &args);
    return 0;
}
