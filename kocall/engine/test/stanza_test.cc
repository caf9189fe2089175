/// Stanza trees.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <string>

#include <ko/service.h>
#include <pj/status.h>
#include <testing/test_pool.h>

#include "stanzas/message_header.h"
#include "stanzas/xmpp_node.h"

// Checks stanza trees from the bottom up: first the element functions, which report a status for
// what exceeds a limit, then xmpp_writer and xmpp_node, which write and read the same tree. After
// that come the message header, which splits a sender into user and device, and the names of
// client platforms. The tests share no state; those that build elements or ids take them from
// pools of their own.
TEST(Stanza, RefusesWhatExceedsItsLimits)
{
    test_pool pool;
    ko_xmpp_element* element = nullptr;
    EXPECT_EQ(ko_xmpp_element_create(pool, &element, std::string(33, 't')), PJ_EINVAL);
    EXPECT_EQ(element, nullptr);
    ASSERT_EQ(ko_xmpp_element_create(pool, &element, std::string(32, 't')), PJ_SUCCESS);

    // The longest name has 32 characters and the longest text 128. The last row gives its length
    // explicitly, so the zero byte is part of the text and has to be refused.
    struct {
        std::string name;
        std::string text;
        pj_status_t status;
    } const cases[] = {
        {std::string(32, 'n'), std::string(128, 'v'), PJ_SUCCESS},
        {std::string(33, 'n'), "", PJ_EINVAL},
        {"name", std::string(129, 'v'), PJ_EINVAL},
        {"name", std::string("admin\0", 6), PJ_EINVAL},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ko_xmpp_element_add_attr(pool, element, c.name, c.text), c.status);
    // Just the first case was added; a refused attribute leaves nothing behind.
    EXPECT_EQ(pj_list_size(&element->attrs), 1u);

    const std::string data(KO_XMPP_MAX_DATA + 1, 'd');
    EXPECT_EQ(ko_xmpp_element_set_data(element, data.data(), data.size()), PJ_EINVAL);
    EXPECT_EQ(ko_xmpp_element_set_data(element, data.data(), data.size() - 1), PJ_SUCCESS);
}

// The keys lie three levels below the element that is wiped. Their length has to remain 3 with
// each byte zero, as the comparison would also fail for data that was removed.
TEST(Stanza, LosesTheKeysOfAllItsElementsWhenWiped)
{
    test_pool pool;
    xmpp_writer root(pool, "offer");
    xmpp_writer to = root.add_child("destination").add_child("to");
    to.add_child("enc").set_data("key", 3);
    to.add_child("enc").set_data("key", 3);
    ko_xmpp_element_wipe_data(root.element());
    for (const xmpp_node& enc : xmpp_node(to.element()).children("enc"))
        EXPECT_TRUE(std::ranges::equal(enc.data(), std::array<uint8_t, 3>{}));
}

TEST(Stanza, ReadsAsItWasWritten)
{
    test_pool pool;
    xmpp_writer root(pool, "offer");
    {
        // The ids are gone when the tree is read, so set_jid must not leave the attributes
        // pointing into this pool.
        test_pool jid_pool;  // goes before the tree
        const ko_jid* jid = nullptr;
        ASSERT_EQ(ko_jid_create_device(jid_pool, &jid, "123", 4), PJ_SUCCESS);
        root.set_jid("to", jid);
        ASSERT_EQ(ko_jid_create_call(jid_pool, &jid, ""), PJ_SUCCESS);
        root.set_jid("from", jid);
    }
    // Two attributes whose names differ only in case. Lookup ignores case and takes the first, so
    // REASON finds "busy".
    root.set_text("Reason", "busy");
    root.set_text("reason", "later");
    root.set_number("low", INT64_MIN);
    // Read below as uint16_t, 65736 is cut to its low 16 bits, which gives 200 and not the
    // fallback 7.
    root.set_number("count", 65536 + 200);
    root.add_child("te").set_number("priority", 1);
    root.add_child("net");
    root.add_child("TE").set_number("priority", 2);
    // A tag of 33 characters is too long, so no child is made. The writer returned still has to
    // accept the text, and the tree ends up with three children: te, net and TE.
    root.add_child(std::string(33, 't')).set_text("name", "a child that could not be made takes everything");
    // The string dies at the end of this statement, so the bytes have to be copied.
    root.set_data(std::string("key").data(), 3);

    const xmpp_node node = root.element();
    EXPECT_EQ(node.text("to"), "123.0:4@" + std::string(KO_SERVICE_USER_DOMAIN));
    EXPECT_EQ(node.text("from"), "@call");
    EXPECT_EQ(node.text("REASON"), "busy");
    EXPECT_EQ(node.text("absent"), "");
    EXPECT_EQ(node.text("low"), "-9223372036854775808");
    EXPECT_EQ(node.number<uint16_t>("count", 7), 200);
    EXPECT_EQ(node.number("reason", -1), -1);
    int32_t value = 5;
    // A text that is no number and a missing attribute give different errors, and neither touches
    // the value, which stays 5.
    EXPECT_EQ(node.get("reason", &value), PJ_EINVAL);
    EXPECT_EQ(node.get("absent", &value), PJ_ENOTFOUND);
    EXPECT_EQ(value, 5);
    EXPECT_EQ(std::string(node.data().begin(), node.data().end()), "key");

    const std::vector<xmpp_node> endpoints = node.children("te");
    ASSERT_EQ(endpoints.size(), 2u);
    EXPECT_EQ(endpoints[1].number("priority", 0), 2);
    EXPECT_TRUE(node.child("net"));
    // A missing child is an empty node that can still be asked, so callers may chain lookups
    // without a check at each step.
    const xmpp_node none = node.child("absent");
    EXPECT_FALSE(none);
    EXPECT_FALSE(none.has("name"));
    EXPECT_TRUE(none.children("te").empty() && none.data().empty());
    EXPECT_EQ(pj_list_size(&root.element()->children), 3u);
}

TEST(MessageHeader, NamesUserAndDeviceOfTheSender)
{
    test_pool pool;
    const std::string at_users = "@" + std::string(KO_SERVICE_USER_DOMAIN);
    const std::string at_groups = "@" + std::string(KO_SERVICE_GROUP_DOMAIN);
    const std::string creator = "9" + at_users;
    // A sender without a device counts as device 0, so "12" becomes "12:0". The bare "call" is
    // accepted but names nobody. The creator may be empty but not malformed, and an id of 64
    // characters is too long.
    struct {
        std::string call_id;
        std::string sender;
        std::string creator;
        bool is_ok;
        std::string user = {};
        std::string device = {};
    } const cases[] = {
        {"id", "12.0:3" + at_users, creator, true, "12" + at_users, "12:3" + at_users},
        {"id", "12" + at_users, "", true, "12" + at_users, "12:0" + at_users},
        {"id", "call", creator, true, "", ""},
        {"id", "1-2" + at_groups, creator, false},
        {"id", "nobody", creator, false},
        {"id", "call", "nobody", false},
        {std::string(64, 'i'), "call", creator, false},
    };
    for (const auto& c : cases) {
        call_message_header header;
        ASSERT_EQ(call_message_header_init_from_jid(pool, &header, kCallMessageAccept, c.call_id, c.sender, nullptr,
                                                    c.creator),
                  c.is_ok)
            << c.sender;
        // A refused header is not looked at further; its rows give no expected user or device.
        if (!c.is_ok)
            continue;
        EXPECT_EQ(header.target_jid_text, c.sender);
        EXPECT_EQ(header.target_user_jid ? pj_str_view(header.target_user_jid->text) : "", c.user);
        EXPECT_EQ(header.target_device_jid ? pj_str_view(header.target_device_jid->text) : "", c.device);
        EXPECT_EQ(header.call_creator != nullptr, !c.creator.empty());
    }
}

TEST(ClientPlatform, IsReadFromAFullField)
{
    constexpr std::string_view NAME = KO_CLIENT_PLATFORMS[3];
    struct {
        // The name fills the field to the last byte and 'x' follows at once. A reader that looked
        // for a terminator would run into it and not recognise the name.
        char platform[NAME.size()];  // no room for a terminator
        char next = 'x';
    } record;
    NAME.copy(record.platform, sizeof record.platform);
    EXPECT_EQ(platform_from_text(record.platform), 3);
    EXPECT_EQ(platform_from_text("another"), 0);
    EXPECT_STREQ(platform_name(99), platform_name(0));
}
