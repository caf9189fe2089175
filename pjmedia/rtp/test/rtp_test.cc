/// RTP headers and sessions.

#include <pjmedia/rtp.h>

#include <gmock/gmock.h>
#include <pj/time.h>
#include <pjmedia/errors.h>
#include <pjmedia/rtp_extenders.h>

#include "pjmedia/rtp/test/rtp_packets.h"
#include "testing/test_pool.h"

using bytes = std::vector<uint8_t>;

// Checks sessions from both ends: the headers written for outgoing packets, the parts found in
// received ones and the counters that follow them, and last the lag computed from RTP timestamps.
// Sending walks one session through consecutive packets, so each expected header depends on the
// calls before it. Receiving decodes the same bytes through two functions that differ in how they
// treat damage.
TEST(RtpSession, WritesTheHeaderOfEachPacket)
{
    const pjmedia_rtp_remap remap = {true, 96, 98, 100, 3};
    pjmedia_rtp_session session;
    // The number given is the one before the first packet, so sending starts at 0xFFFF and wraps.
    // The map turns the default type 111 into 96 and 97 into 98, and leaves 120 alone.
    pjmedia_rtp_session_setup(&session, 111, 0x01020304, 0xFFFE, &remap);
    const struct {
        int pt;
        bool marker;
        size_t payload_length;
        bytes header;
    } packets[] = {
        {-1, true, 5, {0x80, 0x80 | 96, 0xFF, 0xFF, 0, 0, 0x03, 0xC0, 1, 2, 3, 4}},
        {97, false, 0, {}},
        {97, false, 5, {0x80, 98, 0x00, 0x00, 0, 0, 0x0B, 0x40, 1, 2, 3, 4}},
        {120, false, 5, {0x80, 120, 0x00, 0x01, 0, 0, 0x0F, 0x00, 1, 2, 3, 4}},
    };
    for (const auto& packet : packets) {
        const void* header = nullptr;
        size_t length = 0;
        // The timestamp advances by 960 on each call, even for the empty payload, which gets no
        // header and uses no sequence number. So the third call writes 3 * 960 = 0x0B40 but
        // sequence number 0.
        pjmedia_rtp_encode_rtp(&session, packet.pt, packet.marker, packet.payload_length, 960, &header, &length);
        const auto* first = static_cast<const uint8_t*>(header);
        EXPECT_EQ(bytes(first, first + length), packet.header) << packet.pt;
    }

    // Both values are replaced by another SSRC at setup.
    for (const uint32_t ssrc : {0u, 0xFFFFFFFFu}) {
        pjmedia_rtp_session_setup(&session, 111, ssrc, 0, nullptr);
        EXPECT_NE(pjmedia_rtp_ssrc(&session.next.header), ssrc);
    }
}

TEST(RtpSession, SplitsReceivedPackets)
{
    constexpr uint8_t PADDED = 0xA0, EXTENDED = 0x90;
    // Puts the 12 fixed header bytes in front, so a case lists only what follows them.
    const auto packet = [](uint8_t first, bytes rest) {
        rest.insert(rest.begin(), {first, 111, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3});
        return rest;
    };
    struct outcome {
        pj_status_t status;
        bytes payload, piggyback;
        bool operator==(const outcome&) const = default;
    };
    const outcome bad_length = {PJMEDIA_RTP_EINLEN, {}, {}};
    const struct {
        const char* name;
        bytes packet;
        // tolerant is the result of the call with pointer and length, strict that of the cursor
        // call. Padding longer than the packet, for instance, stays in the payload for the first
        // and is an error for the second.
        outcome tolerant, strict;
    } cases[] = {
        {"short", bytes(11, 0x80), bad_length, bad_length},
        {"version", packet(0x40, {7}), {PJMEDIA_RTP_EINVER, {}, {}}, {PJMEDIA_RTP_EINVER, {}, {}}},
        {"no payload", packet(0x80, {}), {0, {}, {}}, {0, {}, {}}},
        {"sources", packet(0x81, {0, 0, 0, 9, 7}), {0, {7}, {}}, {0, {7}, {}}},
        {"sources cut off", packet(0x81, {}), bad_length, bad_length},
        {"padding", packet(PADDED, {7, 0, 2}), {0, {7}, {}}, {0, {7}, {}}},
        {"too much padding", packet(PADDED, {7, 0, 4}), {0, {7, 0, 4}, {}}, bad_length},
        {"unknown extension", packet(EXTENDED, {'?', '?', 0, 1, 1, 2, 3, 4, 7}), {0, {7}, {}}, {0, {7}, {}}},
        {"extension cut off", packet(EXTENDED, {'?', '?', 0, 2, 1, 2, 3, 4, 7}), bad_length, bad_length},
        {"element cut off", packet(EXTENDED, {'k', 'o', 0, 1, 0, 0, 0x11, 2, 7}), {0, {7}, {}}, bad_length},
        {"piggyback", packet(EXTENDED, {'A', 'P', 0, 1, 0, 2, 0, 0, 7, 8, 9}), {0, {7, 8}, {9}}, {0, {7, 8}, {9}}},
        {"after piggyback", packet(0x80, {7, 8}), {0, {7, 8}, {}}, {0, {7, 8}, {}}},
        {"all piggyback", packet(EXTENDED, {'A', 'P', 0, 1, 0, 0, 0, 0, 7}), {0, {7}, {}}, {0, {}, {7}}},
        {"far piggyback", packet(EXTENDED, {'A', 'P', 0, 1, 9, 9, 0, 0, 7}), {0, {7}, {}}, {0, {7}, {}}},
    };

    pjmedia_rtp_session session;
    for (const auto& each : cases) {
        bytes copy = each.packet;
        pjmedia_rtp_ext_info info, strict_info;
        pjmedia_rtp_packet out;
        pj_status_t status = pjmedia_rtp_decode_rtp(&session, copy.data(), copy.size(), &info, &out);
        // After a failure the output is cleared, so only the status is compared and not what was
        // filled in before the error.
        if (status != PJ_SUCCESS)
            out = {};
        EXPECT_EQ((outcome{status, bytes_of(out.payload), bytes_of(out.piggyback)}), each.tolerant) << each.name;

        byte_cursor cursor;
        byte_cursor_init(&cursor, copy.data(), copy.size());
        status = pjmedia_rtp_decode_rtp_cursor(&session, &cursor, &strict_info, &out);
        if (status != PJ_SUCCESS)
            out = {};
        // A piggyback offset beyond the payload, such as 0x0909 for one byte, leaves everything as
        // payload in both calls.
        EXPECT_EQ((outcome{status, bytes_of(out.payload), bytes_of(out.piggyback)}), each.strict) << each.name;
    }
}

TEST(RtpSession, CountsReceivedPackets)
{
    pjmedia_rtp_session sender, receiver;
    pjmedia_rtp_session_setup(&sender, 111, 5, 0, nullptr);
    pjmedia_rtp_session_setup(&receiver, 111, 1, 0, nullptr);
    const auto receive = [&](bool check_pt) {
        const bytes packet = make_rtp_packet(sender, {1});
        rtp_seq_status status;
        pjmedia_rtp_session_update2(&receiver, reinterpret_cast<const pjmedia_rtp_header*>(packet.data()), &status,
                                    check_pt);
        return status;
    };
    EXPECT_EQ(receive(true).flags, 0);

    // Another payload type does not count, and neither does it disturb the order.
    sender.default_pt = 110;
    EXPECT_EQ(receive(true).flags, PJMEDIA_RTP_SEQ_BAD | PJMEDIA_RTP_SEQ_BAD_PT);
    // The packet with type 110 used up a sequence number without being counted.
    EXPECT_EQ(receiver.received, 1u);
    write_be32(sender.next.header.ssrc, 6);
    const rtp_seq_status status = receive(false);
    EXPECT_EQ(status.flags, PJMEDIA_RTP_SEQ_NEW_SSRC);
    // The refused packet was not recorded, so the next one is two numbers on, even though its SSRC
    // is new.
    EXPECT_EQ(status.diff, 2);
    EXPECT_EQ(receiver.received, 2u);
    // The new SSRC was adopted with the packet before, so it is not reported again.
    EXPECT_EQ(receive(false).flags, 0);
}

TEST(RtpTime, TellsHowFarAPacketLags)
{
    const pj_timestamp now = pj_now();
    pj_timestamp minute_ago = now;
    pj_timestamp_sub_msec(&minute_ago, 60'000);
    pj_timestamp day_ago = now;
    pj_timestamp_sub_msec(&day_ago, 86'400'000);
    for (const bool precise : {false, true}) {
        // At 90 ticks per millisecond the packet belongs 59 seconds after the base, and 60 have
        // passed, so it lags by about 1000 ms.
        EXPECT_NEAR(rtp_ts_delta_ms(&minute_ago, 59'000 * 90, 90'000, precise), 1000, 500);
        // The product, 7,775,910,000, does not fit in 32 bits. The u suffix makes it wrap as a
        // timestamp does, and the lag must still come out right.
        EXPECT_NEAR(rtp_ts_delta_ms(&day_ago, 86'399'000u * 90, 90'000, precise), 1000, 500);
        // 60,000 ms do not fit in 16 bits, so the lag stops at the largest value, and below at the
        // smallest for a packet a minute early.
        EXPECT_EQ(rtp_ts_delta_ms(&minute_ago, 0, 90'000, precise), INT16_MAX);
        EXPECT_EQ(rtp_ts_delta_ms(&now, 60'000 * 90, 90'000, precise), INT16_MIN);
        // A clock rate of 0 gives 0 instead of a division by zero.
        EXPECT_EQ(rtp_ts_delta_ms(&now, 1, 0, precise), 0);
    }
}
