/// Media-control messages of group calls.

#include <vector>

#include <gmock/gmock.h>

#include <pj/status.h>

#include <pjmedia/ko_trov_msg.h>

using testing::ElementsAreArray;

namespace {

using bytes = std::vector<uint8_t>;

// Hands back the status, and through rest the number of bytes behind the message; rest is set on
// failure too.
pj_status_t read(bytes data, trov_msg* msg, size_t* rest = nullptr)
{
    byte_cursor cursor;
    byte_cursor_init(&cursor, data.data(), data.size());
    const pj_status_t status = ko_trov_msg_read(&cursor, msg);
    if (rest)
        *rest = byte_cursor_remaining(&cursor);
    return status;
}

}  // namespace

TEST(TrovMsg, WrittenAndReadBack)
{
    const uint8_t packet[] = {0x80, 0x6F};
    trov_msg msg;
    // Two different bytes in a field show whether they are written in the right order.
    msg.timestamp = 0x0102;
    msg.seq = 0x0304;
    msg.bandwidth = 0x0506;
    msg.rollover_counter = 7;
    msg.bwe_config = {8, 0x090A};
    msg.participant_report = {100, 200, 3, 400, TROV_REPORT_CAMERA_OFF};

    // One msg serves for the cases: attributes picks the fields to be written, and alone picks the
    // writer that puts no packet behind the message.
    const struct {
        uint16_t attributes;
        bool alone;
        bytes message;
    } cases[] = {
        {0, false, {9, 1, 1, 2, 0, 0}},
        {TROV_SEQ, false, {9, 2, 1, 2, 0x01, 3, 4, 0}},
        {TROV_SEQ | TROV_BANDWIDTH | TROV_PARTICIPANT_REPORT | TROV_ROLLOVER_COUNTER,
         false,
         {9, 9, 1, 2, 0x6B, 3, 4, 5, 6, 8, 0, 100, 0, 200, 3, 1, 0x90, 4, 0, 0, 0, 7}},
        {TROV_PARTICIPANT_REPORT, true, {9, 5, 1, 2, 0x28, 8, 0, 100, 0, 200, 3, 1, 0x90, 4}},
        {TROV_BWE_CONFIG, true, {9, 3, 1, 2, 0x80, 1, 2, 8, 9, 10}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.attributes);
        msg.flags = c.attributes;
        bytes expected = c.message;
        if (!c.alone)
            expected.insert(expected.end(), std::begin(packet), std::end(packet));
        bytes written(expected.size());
        const auto write = [&](size_t room) {
            byte_cursor out;
            byte_cursor_init(&out, written.data(), room);
            return c.alone ? ko_trov_msg_write_standalone(&out, msg)
                           : ko_trov_msg_write_piggyback(&out, msg, packet, sizeof(packet));
        };
        // One byte short has to fail. The next write starts at the front with a new cursor, so
        // what this one left behind doesn't matter.
        EXPECT_EQ(write(expected.size() - 1), PJ_ETOOSMALL);
        ASSERT_EQ(write(expected.size()), PJ_SUCCESS);
        EXPECT_THAT(written, ElementsAreArray(expected));

        trov_msg got;
        size_t rest = 0;
        ASSERT_EQ(read(written, &got, &rest), PJ_SUCCESS);
        // The reader has to stop where the message ends: the two bytes of the packet are left, or
        // none when the message was alone.
        EXPECT_EQ(rest, c.alone ? 0 : sizeof(packet));
        EXPECT_EQ(got.timestamp, msg.timestamp);
        EXPECT_EQ(got.flags, msg.flags);
        // msg holds a value for this field in each case, so a 0 shows that it wasn't sent: without
        // TROV_SEQ, 0x0304 must not come back.
        EXPECT_EQ(got.seq, c.attributes & TROV_SEQ ? msg.seq : 0);
        EXPECT_EQ(got.rollover_counter, c.attributes & TROV_ROLLOVER_COUNTER ? 7u : 0);
        EXPECT_EQ(got.participant_report.rtt, c.attributes & TROV_PARTICIPANT_REPORT ? 400 : 0);
        EXPECT_EQ(got.bwe_config.min_remote_bwe, c.attributes & TROV_BWE_CONFIG ? 0x090A : 0);
    }

    byte_cursor out;
    uint8_t room[100];
    byte_cursor_init(&out, room, sizeof(room));
    // 100 bytes are room enough, so the refusal is about the flags and not about space.
    msg.flags = TROV_PARTICIPANT_ID;
    EXPECT_EQ(ko_trov_msg_write_piggyback(&out, msg, packet, sizeof(packet)), PJ_EINVAL);
    // The report by itself passed above; here TROV_SEQ beside it is what the standalone writer
    // refuses.
    msg.flags = TROV_PARTICIPANT_REPORT | TROV_SEQ;
    EXPECT_EQ(ko_trov_msg_write_standalone(&out, msg), PJ_EINVAL);
}

TEST(TrovMsg, ReportsOfTheServerHaveSeveralLengths)
{
    // The timestamp and the loss are the same in these messages, so they are compared with
    // constants; bitrate and index depend on the length. Where a message ends before them, the
    // defaults are expected: 0 and TROV_NO_BWE_CONFIG.
    const struct {
        const char* what;
        bytes message;
        uint16_t bitrate;
        uint8_t index;
    } cases[] = {
        {"no length", {9, 5, 0, 0, 0x10, 1, 2, 3, 4, 5, 6, 7, 8, 0}, 0x0607, 8},
        {"up to the losses", {9, 4, 0, 0, 0x18, 5, 1, 2, 3, 4, 5, 0}, 0, TROV_NO_BWE_CONFIG},
        {"without the index", {9, 5, 0, 0, 0x18, 7, 1, 2, 3, 4, 5, 6, 7, 0}, 0x0607, TROV_NO_BWE_CONFIG},
        {"longer than known", {9, 6, 0, 0, 0x18, 10, 1, 2, 3, 4, 5, 6, 7, 8, 9, 9}, 0x0607, 8},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        trov_msg msg;
        ASSERT_EQ(read(c.message, &msg), PJ_SUCCESS);
        EXPECT_EQ(msg.uplink_report.last_report_timestamp, 0x0102);
        EXPECT_EQ(msg.uplink_report.loss, 5);
        EXPECT_EQ(msg.uplink_report.bitrate, c.bitrate);
        EXPECT_EQ(msg.uplink_report.bwe_config_index, c.index);
    }
}

TEST(TrovMsg, WhatIsReadAndWhatIsRefused)
{
    // PJ_EIGNORED is for bytes that aren't taken for such a message, PJ_ETOOSMALL for one that
    // ends early, and PJ_EINVAL for one whose lengths contradict its content.
    const struct {
        const char* what;
        bytes message;
        pj_status_t status;
    } cases[] = {
        {"no attributes", {9, 0, 0, 0, 1, 2, 3}, PJ_SUCCESS},
        {"a report of an unknown kind", {9, 3, 0, 0, 0x09, 0, 1, 2, 0xAA, 0xAA}, PJ_SUCCESS},
        {"another packet", {0x80, 0, 0, 0}, PJ_EIGNORED},
        {"short header", {9, 0, 0}, PJ_EIGNORED},
        {"attributes missing", {9, 2, 0, 0, 0x01, 3}, PJ_ETOOSMALL},
        {"attribute cut", {9, 1, 0, 0, 0x01, 3, 4}, PJ_ETOOSMALL},
        {"more than its attributes", {9, 3, 0, 0, 0x01, 3, 4, 0, 0, 0}, PJ_EINVAL},
        {"two reports under one length", {9, 5, 0, 0, 0x38, 8, 0, 0, 0, 0, 0, 0, 0, 0}, PJ_EINVAL},
    };
    for (const auto& c : cases) {
        trov_msg msg;
        // Just the status is compared; EXPECT lets the remaining cases run after a failure.
        EXPECT_EQ(read(c.message, &msg), c.status) << c.what;
    }
}
