/// Identifiers.

#include <gtest/gtest.h>

#include <string>

#include <ko/jid.h>
#include <ko/service.h>
#include <pj/status.h>
#include <testing/test_pool.h>

namespace {

const std::string AT_USERS = "@" + std::string(KO_SERVICE_USER_DOMAIN);
const std::string AT_GROUPS = "@" + std::string(KO_SERVICE_GROUP_DOMAIN);

std::string text_of(const pj_str_t& text)
{
    return std::string(pj_str_view(text));
}

}  // namespace

TEST(Jid, ReadsRawTexts)
{
    test_pool pool;
    struct {
        std::string text;
        pj_status_t status;
        ko_jid_type type = KO_JID_USER;
        std::string user = {};
        int32_t device = 0;
        std::string canonical = {};
        std::string raw_text = {};
    } const cases[] = {
        {"12345" + AT_USERS, 0, KO_JID_USER, "12345", 0, "12345" + AT_USERS, "12345" + AT_USERS},
        {"12345.0" + AT_USERS, 0, KO_JID_USER, "12345.0", 0, "12345.0" + AT_USERS, "12345.0" + AT_USERS},
        {"12345.0:7" + AT_USERS, 0, KO_JID_DEVICE, "12345", 7, "12345:7" + AT_USERS, "12345.0:7" + AT_USERS},
        {"12345.0:0" + AT_USERS, 0, KO_JID_DEVICE, "12345", 0, "12345:0" + AT_USERS, "12345" + AT_USERS},
        {"678:3@lid", 0, KO_JID_DEVICE, "678", 3, "678:3@lid", "678:3@lid"},
        {"123-45" + AT_GROUPS, 0, KO_JID_GROUP, "123-45", 0, "123-45" + AT_GROUPS, "123-45" + AT_GROUPS},
        {"AB12@call", 0, KO_JID_CALL, "AB12", 0, "AB12@call", "AB12@call"},
        {"call", 0, KO_JID_CALL_SERVER, "", 0, "call", "call"},
        {"@call", 0, KO_JID_CALL_SERVER, "", 0, "call", "call"},
        {"", PJ_EINVAL},
        {"12345", PJ_EINVAL},
        {"12345@elsewhere", PJ_EINVAL},
        {std::string(KO_SERVICE_USER_DOMAIN), PJ_EINVAL},
        {std::string(KO_SERVICE_GROUP_DOMAIN), PJ_EINVAL},
        {".0:7" + AT_USERS, PJ_EINVAL},
        {"12345:x" + AT_USERS, PJ_EINVAL},
        // Other identities that must not read as device 7, or as user 12345.
        {"12345:4294967303" + AT_USERS, PJ_EINVAL},
        {"12345:7x" + AT_USERS, PJ_EINVAL},
        {"12345:7:0" + AT_USERS, PJ_EINVAL},
        {std::string("12345\0", 6) + AT_USERS, PJ_EINVAL},
        {std::string(5000, '1') + AT_USERS, PJ_EINVAL},
        {std::string(5000, '1') + ":7" + AT_USERS, PJ_EINVAL},
    };
    for (const auto& c : cases) {
        const ko_jid* jid = nullptr;
        ASSERT_EQ(ko_jid_create_from_raw(pool, &jid, c.text), c.status) << c.text;
        if (c.status != PJ_SUCCESS) {
            EXPECT_EQ(jid, nullptr);
            continue;
        }
        const ko_jid* clone = nullptr;
        ASSERT_EQ(ko_jid_clone(pool, &clone, jid), PJ_SUCCESS);
        for (const ko_jid* each : {jid, clone}) {
            EXPECT_EQ(each->type, c.type) << c.text;
            EXPECT_EQ(text_of(each->user), c.user) << c.text;
            EXPECT_EQ(each->device, c.device) << c.text;
            EXPECT_EQ(text_of(each->text), c.canonical);
            EXPECT_EQ(text_of(each->raw_text), c.raw_text);
        }
        EXPECT_TRUE(ko_jid_equal_typed(jid, clone));
    }
}

TEST(Jid, ReadsUsersAndDevicesFromEitherText)
{
    test_pool pool;
    struct {
        std::string text;
        pj_status_t status;
        std::string user = {};
        std::string device = {};
    } const cases[] = {
        {"12345.0:7" + AT_USERS, 0, "12345" + AT_USERS, "12345:7" + AT_USERS},
        {"12345.0" + AT_USERS, 0, "12345" + AT_USERS, "12345:0" + AT_USERS},
        {"678@lid", 0, "678@lid", "678:0@lid"},
        {"call", PJ_EIGNORED},
        {"AB12@call", PJ_EIGNORED},
        {"123-45" + AT_GROUPS, PJ_EINVAL},
    };
    for (const auto& c : cases) {
        const ko_jid* user = nullptr;
        const ko_jid* device = nullptr;
        EXPECT_EQ(ko_call_user_jid_from_string(pool, &user, c.text), c.status) << c.text;
        EXPECT_EQ(ko_jid_create_device_from_raw(pool, &device, c.text), c.status) << c.text;
        if (c.status != PJ_SUCCESS)
            continue;
        EXPECT_EQ(text_of(user->text), c.user);
        EXPECT_EQ(text_of(device->text), c.device);

        const ko_jid* user_of_device = nullptr;
        ASSERT_EQ(ko_jid_user_from_device(pool, &user_of_device, device), PJ_SUCCESS);
        EXPECT_TRUE(ko_jid_equal(user_of_device, user));
    }
}

TEST(Jid, ShowsOnlyItsEndInLogs)
{
    test_pool pool;
    struct {
        std::string text;
        std::string shown;
    } const cases[] = {
        {"1234" + AT_USERS, "1234" + AT_USERS},
        {"123456789" + AT_USERS, "6789" + AT_USERS},
        {"123456789.0:7" + AT_USERS, "6789:7" + AT_USERS},
        {"123456789-1122" + AT_GROUPS, "6789-1122" + AT_GROUPS},
        {"ABCDEF@call", "ABCDEF@call"},
    };
    for (const auto& c : cases) {
        const ko_jid* jid = nullptr;
        ASSERT_EQ(ko_jid_create_from_raw(pool, &jid, c.text), PJ_SUCCESS);
        EXPECT_EQ(ko_jid_get_redacted(jid), c.shown);
    }
}

TEST(ParticipantJid, HasItsPrimaryDeviceFirst)
{
    test_pool pool;
    const ko_jid* user = nullptr;
    ASSERT_EQ(ko_jid_create_user(pool, &user, "1"), PJ_SUCCESS);
    const ko_jid* devices[3] = {};
    for (size_t i = 0; i < 3; i++)
        ASSERT_EQ(ko_jid_create_device(pool, &devices[i], "1", (int[]){3, 0, 5}[i]), PJ_SUCCESS);
    ko_privacy_token token;
    EXPECT_EQ(ko_call_participant_jid_set_privacy_token(&token, std::string(60, 't').data(), 60), PJ_SUCCESS);

    ko_call_participant_jid* jid = nullptr;
    EXPECT_EQ(ko_call_participant_jid_create2(pool, &jid, user, &token, 6, devices), PJ_EINVAL);
    ASSERT_EQ(ko_call_participant_jid_create2(pool, &jid, user, &token, 3, devices), PJ_SUCCESS);
    ko_call_participant_jid* clone = nullptr;
    ASSERT_EQ(ko_call_participant_jid_clone(pool, &clone, jid), PJ_SUCCESS);
    for (const ko_call_participant_jid* each : {jid, clone}) {
        ASSERT_EQ(each->device_count, 3u);
        EXPECT_EQ(each->devices[0]->device, 0);
        EXPECT_EQ(each->devices[1]->device, 3);
        EXPECT_EQ(each->devices[2]->device, 5);
        EXPECT_EQ(each->privacy_token.length, 60);
        EXPECT_EQ(each->privacy_token.data[59], 't');
    }
    EXPECT_NE(clone->devices[0], jid->devices[0]);

    EXPECT_EQ(ko_call_participant_jid_set_privacy_token(&token, std::string(61, 't').data(), 61), PJ_ETOOSMALL);
    EXPECT_EQ(token.length, 0);
}
