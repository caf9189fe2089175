/// Header extensions.

#include <pjmedia/rtp_ext.h>

#include <functional>
#include <thread>

#include <gmock/gmock.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtp_extenders.h>

#include "pjmedia/rtp/test/rtp_packets.h"
#include "testing/test_pool.h"

using bytes = std::vector<uint8_t>;
using testing::ElementsAre;

namespace {

// Tests hang extenders on session, cut the bytes these produce out of a finished packet with
// next_extension(), and give them to read() for the way back.
class RtpExt : public testing::Test {
protected:
    RtpExt() { pjmedia_rtp_session_setup(&session, 111, 5, 0, nullptr); }

    // Args is deduced from the signature of create alone and ends with the output pointer. The
    // values have a pack of their own, so that 160'000 can be converted to whatever type the
    // parameter has.
    template <class... Args>
    pjmedia_rtp_extender* make(pj_status_t (*create)(pj_pool_t*, Args...), auto... args)
    {
        pjmedia_rtp_extender* ext = nullptr;
        EXPECT_EQ(create(pool, args..., &ext), PJ_SUCCESS);
        return ext;
    }

    pj_status_t add(pjmedia_rtp_extender* ext) { return pjmedia_rtp_session_add_extender(&session, ext, pool); }

    /// The extension of the next packet with its header; empty when the packet has none.
    bytes next_extension()
    {
        const bytes packet = make_rtp_packet(session, {1, 2, 3});
        // 12 bytes of fixed header and 3 of payload make 15; a longer packet, and only such a one,
        // must have the extension bit set.
        EXPECT_EQ(packet.size() > 15, (packet[0] & PJMEDIA_RTP_EXTENSION_BIT) != 0);
        return {packet.begin() + 12, packet.end() - 3};
    }

    // What comes in with info is what the stream accepts. Reading has to succeed also for elements
    // that are unknown or malformed.
    pjmedia_rtp_ext_info read(bytes extension, pjmedia_rtp_ext_info info = {})
    {
        byte_cursor cursor;
        byte_cursor_init(&cursor, extension.data(), extension.size());
        EXPECT_EQ(pjmedia_rtp_ext_read_header(&cursor, &info), PJ_SUCCESS);
        return info;
    }

    test_pool pool;
    pjmedia_rtp_session session;
};

}  // namespace

TEST_F(RtpExt, EachKindTravels)
{
    EXPECT_EQ(rtp_ext_register_transport_seq_num(), PJ_SUCCESS);
    EXPECT_EQ(rtp_ext_register_fast_remb(), PJ_SUCCESS);
    EXPECT_EQ(rtp_ext_register_fast_rr(), PJ_SUCCESS);
    EXPECT_EQ(rtp_ext_register_probing(), PJ_SUCCESS);
    EXPECT_EQ(rtp_ext_register_fast_ramp(), PJ_SUCCESS);

    using info = pjmedia_rtp_ext_info;
    // No time passes since a moment that lies ahead.
    pj_timestamp later = pj_now();
    // An hour ahead, so elapsed time comes out as 0, such as the four zero bytes after 1, 2, 3, 4
    // in the fast receiver report.
    pj_timestamp_add_msec(&later, 3'600'000);

    const struct {
        const char* name;
        std::function<pjmedia_rtp_extender*()> create;
        // The element without container header and padding. Its first byte has the kind in the
        // upper half and the length less one in the lower: 0xDF is kind 13 with 16 bytes.
        bytes element;
        // Some kinds share a number, and this tells the reader which one is meant: 9 is probing or
        // fast ramp, 13 the transport sequence number, fast REMB or fast receiver report.
        info accept;
        std::function<bool(const info&)> arrived;
    } cases[] = {
        {"audio level",
         [&] {
             auto* ext = make(audio_level_extender_create);
             rtp_extender_set_enabled(ext, true);
             // The level fills the low seven bits, and voice is the top one.
             audio_level_extender_set_level(ext, true, 30);
             return ext;
         },
         {0x10, 0x80 | 30},
         {},
         [](const info& i) { return i.flags & PJMEDIA_RTP_HAS_AUDIO_LEVEL && i.has_voice && i.audio_level == 30; }},
        {"frame info",
         [&] {
             auto* ext = make(media_frame_info_extender_create);
             // The bit 0x80 stays behind: the byte on the wire is 0x01.
             media_frame_info_extender_set(ext, 0x81);
             return ext;
         },
         {0x30, 0x01},
         {},
         [](const info& i) {
             return rtp_ext_info_get_frame_flags(&i, true) == 1 && rtp_ext_info_get_frame_flags(&i, false) == 5;
         }},
        {"initial bandwidth",
         [&] { return make(initial_bandwidth_extender_create, 160'000, 9'000'000, true); },
         {0x51, 20, 255},
         {},
         [](const info& i) { return i.initial_uplink == 20 && i.initial_downlink == 255; }},
        {"short offset",
         [&] { return make(short_offset_extender_create, 90'000, 0x80000000, &later, false, false); },
         {0x61, 0x80, 0x00},
         {},
         [](const info& i) { return i.flags & PJMEDIA_RTP_HAS_OFFSET && i.short_offset == INT16_MIN; }},
        {"piggyback",
         [&] { return make(audio_piggyback_extender_create); },
         {0x71, 0, 3},
         {},
         [](const info& i) { return i.piggyback_offset == 3; }},
        {"LTR index, short",
         [&] {
             auto* ext = make(ltr_index_extender_create);
             ltr_index_extender_set_frame(ext, false, true, false);
             ltr_index_extender_set_enable(ext, true);
             ltr_index_extender_set_field_a(ext, 5);
             // In the short form this flag is the top bit of the byte that holds field b: 0x80 |
             // 6.
             ltr_index_extender_set_flags(ext, true);
             ltr_index_extender_set_field_b(ext, 6);
             return ext;
         },
         {0x81, 5, 0x80 | 6},
         {.accept_ltr = true},
         [](const info& i) { return i.ltr_index == 5 && i.ltr_second == 6 && !i.has_ltr_id; }},
        {"LTR index, extended",
         [&] {
             auto* ext = make(ltr_index_extender_create);
             ltr_index_extender_set_frame(ext, true, false, true);
             ltr_index_extender_set_enable(ext, true);
             ltr_index_extender_set_field_a(ext, 200);
             ltr_index_extender_set_flags(ext, true);
             ltr_index_extender_set_field_b(ext, 6);
             // The id and the sequence number follow field b in the extended form, as 7, 0x12,
             // 0x34.
             ltr_index_extender_set(ext, 7, 0x1234, true);
             return ext;
         },
         {0x85, 0x0F, 200, 6, 7, 0x12, 0x34},
         {.accept_ltr = true, .ltr_extended_form = true},
         [](const info& i) {
             return i.ltr_index == 200 && i.ltr_second == 6 && i.ltr_id == 7 && i.ltr_rtp_seq == 0x1234;
         }},
        {"probing",
         [&] {
             auto* ext = make(probing_extender_create);
             rtp_extender_set_enabled(ext, true);
             probing_extender_set_cluster(ext, 4, 9);
             return ext;
         },
         {0x91, 4, 9},
         {},
         [](const info& i) { return i.probe_cluster == 4 && i.probe_index == 9; }},
        {"fast ramp",
         [&] {
             auto* ext = make(fast_ramp_extender_create, true);
             fast_ramp_extender_set_mode(ext, true, true);
             // 2 and 1 go into the top two pairs of bits of one byte: 0x80 + 0x10 = 0x90.
             fast_ramp_extender_set_state(ext, 2, 1);
             // Time is sent in steps of 16 ms, so 320 becomes 20.
             fast_ramp_extender_set_timing(ext, false, 320, &later);
             // Both share 16 bits: (1 << 13) + 0x0203 = 0x2203.
             fast_ramp_extender_set_rate(ext, 1, 0x0203);
             return ext;
         },
         {0x93, 0x90, 20, 0x22, 0x03},
         {.accept_fast_ramp = true},
         [](const info& i) {
             return i.ramp_state_a == 2 && i.ramp_state_b == 1 && i.ramp_time_ms == 320 && !i.ramp_has_clock &&
                    i.ramp_stop == 1 && i.ramp_rate == 0x0203;
         }},
        {"fast ramp without time",
         [&] {
             auto* ext = make(fast_ramp_extender_create, false);
             fast_ramp_extender_set_mode(ext, true, false);
             // A time of 0 is sent as one step and read as 16 ms.
             fast_ramp_extender_set_timing(ext, false, 0, &later);
             return ext;
         },
         {0x91, 0, 1},
         {.accept_fast_ramp = true},
         [](const info& i) { return i.ramp_time_ms == 16 && i.ramp_rate == 0; }},
        {"CRC",
         [&] {
             auto* ext = make(crc_extender_create);
             rtp_extender_set_enabled(ext, true);
             crc_extender_set_crc(ext, 0x1234);
             return ext;
         },
         {0xA1, 0x12, 0x34},
         {},
         [](const info& i) {
             uint16_t crc = 0;
             return rtp_ext_info_get_crc(&i, &crc) == PJ_SUCCESS && crc == 0x1234;
         }},
        {"loss info",
         [&] {
             auto* ext = make(loss_info_extender_create, 0);
             // A run of 16 is sent as 15, and it goes before the fraction.
             loss_info_extender_set(ext, 64, 16);
             return ext;
         },
         {0xB1, 15, 64},
         {},
         [](const info& i) { return i.loss_fraction == 64 && i.longest_loss_run == 15; }},
        {"transport sequence number",
         [&] {
             auto* ext = make(transport_seq_num_extender_create);
             transport_seq_num_extender_set(ext, 0x1234);
             return ext;
         },
         {0xD1, 0x12, 0x34},
         {.accept_transport_seq_num = true},
         [](const info& i) { return i.transport_seq_num == 0x1234; }},
        {"fast REMB",
         [&] {
             auto* ext = make(fast_remb_extender_create, 1000, true);
             fast_remb_extender_set_enable(ext, true);
             fast_remb_extender_set_bitrate(ext, 0x00010203, false);
             return ext;
         },
         {0xD3, 0, 1, 2, 3},
         {.accept_fast_remb = true},
         [](const info& i) { return i.fast_remb == 0x00010203; }},
        {"fast receiver report",
         [&] {
             auto* ext = make(fast_rr_extender_create, 1000, 0);
             fast_rr_extender_set_enable(ext, true);
             // The leading 7 says that all parts are there. The LSR with its delay alone is marked
             // 4, as KindsHaveTheirOwnSchedules shows.
             fast_rr_extender_set_report(ext, {0x01020304, later}, 25, 0x050607, 0x08090A, false);
             return ext;
         },
         {0xDF, 7, 1, 2, 3, 4, 0, 0, 0, 0, 25, 5, 6, 7, 8, 9, 10},
         {.accept_fast_rr = true},
         [](const info& i) {
             return i.fast_rr_lsr == 0x01020304 && i.fast_rr_loss == 25 && i.fast_rr_total_lost == 0x050607 &&
                    i.fast_rr_bitrate == 0x08090A;
         }},
        {"stream subscription",
         [&] {
             auto* ext = make(stream_subscription_extender_create, 60'000);
             // The first byte is the subscribed bit with the count, 0x80 | 2, and then come two
             // bytes of version, which starts at 1.
             stream_subscription_extender_update(ext, {{0x01020304, 5}, 2, true});
             return ext;
         },
         {0xEA, 0x82, 0, 1, 1, 2, 3, 4, 0, 0, 0, 5},
         {},
         [](const info& i) {
             return i.subscribed && i.subscription_count == 2 && i.subscription_version == 1 &&
                    i.subscription_ssrc[0] == 0x01020304 && i.subscription_ssrc[1] == 5;
         }},
    };

    for (const auto& each : cases) {
        // A fresh session drops the extender of the case before; otherwise elements would pile up
        // in the container.
        pjmedia_rtp_session_setup(&session, 111, 5, 0, nullptr);
        pjmedia_rtp_session_use_zero_rate(&session, pool);
        add(each.create());
        bytes expected = each.element;
        // The container header counts whole words: 17 bytes grow to 20, that is 5 words.
        expected.resize((expected.size() + 3) / 4 * 4);
        expected.insert(expected.begin(), {'k', 'o', 0, static_cast<uint8_t>(expected.size() / 4)});

        const bytes extension = next_extension();
        EXPECT_EQ(extension, expected) << each.name;
        const info received = read(extension, each.accept);
        EXPECT_TRUE(received.flags & PJMEDIA_RTP_HAS_SIGNATURE) << each.name;
        EXPECT_TRUE(each.arrived(received)) << each.name;
    }
}

TEST_F(RtpExt, SeveralKindsShareAContainer)
{
    auto* level = make(audio_level_extender_create);
    auto* piggyback = make(audio_piggyback_extender_create);
    rtp_extender_set_enabled(level, true);
    add(level);
    // Alone, the level goes out under its own letters and with no element header. The second kind
    // brings in a container, 0xDE 0xBE, where 2 + 3 bytes are padded to 8.
    EXPECT_THAT(next_extension(), ElementsAre('A', 'L', 0, 1, 0, 0, 0, 0));
    add(piggyback);
    EXPECT_THAT(next_extension(), ElementsAre(0xDE, 0xBE, 0, 2, 0x10, 0, 0x71, 0, 3, 0, 0, 0));

    rtp_extender_set_enabled(level, false);
    EXPECT_THAT(next_extension(), ElementsAre(0xDE, 0xBE, 0, 1, 0x71, 0, 3, 0));
    // With both kinds off, the container's bare header remains.
    audio_piggyback_extender_set_enable(piggyback, false);
    EXPECT_THAT(next_extension(), ElementsAre(0xDE, 0xBE, 0, 0));

    // Three reports of 17 bytes with their headers are too much for one packet.
    for (int i = 0; i < 3; ++i) {
        auto* report = make(fast_rr_extender_create, 0, 0);
        fast_rr_extender_set_enable(report, true);
        fast_rr_extender_set_report(report, {}, 0, 0, 0, true);
        add(report);
    }
    // The packet goes out with no extension at all, not with as many reports as would fit.
    EXPECT_THAT(next_extension(), ElementsAre());

    // The level, the piggyback and three reports already take five places, disabled or not.
    for (size_t i = 5; i < RTP_EXT_MULTI_MAX_ELEMENTS; ++i)
        EXPECT_EQ(add(make(crc_extender_create)), PJ_SUCCESS);
    EXPECT_EQ(add(make(crc_extender_create)), PJ_ETOOMANY);
}

TEST_F(RtpExt, ARemappedPeerGetsItsOwnId)
{
    const pjmedia_rtp_remap remap = {true, 96, 98, 100, 3};
    pjmedia_rtp_session_setup(&session, 111, 5, 0, &remap);
    // Zero-rate containers are refused for a remapped peer. The RFC one takes the last number of
    // remap, 3, as the element's id: 0x31 where the zero-rate one has 0xD1.
    EXPECT_EQ(pjmedia_rtp_session_use_zero_rate(&session, pool), PJ_EINVAL);
    ASSERT_EQ(pjmedia_rtp_session_use_rfc_bede(&session, pool), PJ_SUCCESS);
    // Unlike the zero-rate container, this one sends nothing while it is empty.
    EXPECT_THAT(next_extension(), ElementsAre());
    auto* seq = make(transport_seq_num_extender_create);
    transport_seq_num_extender_set(seq, 0x1234);
    add(seq);
    EXPECT_THAT(next_extension(), ElementsAre(0xBE, 0xDE, 0, 1, 0x31, 0x12, 0x34, 0));
}

TEST_F(RtpExt, AnEmptyContainerTellsWhoSpeaks)
{
    ASSERT_EQ(pjmedia_rtp_session_use_zero_rate(&session, pool), PJ_SUCCESS);
    EXPECT_THAT(next_extension(), ElementsAre('k', 'o', 0, 0));
    EXPECT_EQ(read(next_extension()).flags, PJMEDIA_RTP_HAS_SIGNATURE);
    // The container itself hangs on the session here, and its bare header can be switched off.
    EXPECT_EQ(multi_ext_zero_rate_set_send_empty(session.extender, false), PJ_SUCCESS);
    EXPECT_THAT(next_extension(), ElementsAre());
}

TEST_F(RtpExt, ReadsAroundWhatItDoesNotKnow)
{
    // Padding, an unknown element, a malformed one (a time offset of one byte), a known one.
    const auto info = read({0xBE, 0xDE, 0, 2, 0x00, 0x40, 9, 0x20, 9, 0xA1, 0x12, 0x34});
    // The malformed 0x20, 9 sets no flag. It and the unknown 0x40, 9 are stepped over by their
    // stated lengths, so the CRC behind them is found.
    EXPECT_EQ(info.flags, PJMEDIA_RTP_HAS_CRC);
    EXPECT_EQ(info.crc, 0x1234);
    // A kind that the stream doesn't accept.
    rtp_ext_register_fast_remb();
    // The kind is registered, but accept_fast_remb isn't set in info, so the bytes are passed
    // over.
    EXPECT_EQ(read({'f', 'r', 0, 1, 1, 2, 3, 4}).flags, 0u);
    // More SSRCs than there is room for.
    const auto subscription =
        read({'S', 'S', 0, 7, 6, 0, 1, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0, 5, 0, 0, 0, 6, 0});
    // The bytes tell of 6; the count is cut to the four places of the array, so it can serve as a
    // bound for it.
    EXPECT_EQ(subscription.subscription_count, 4);
    EXPECT_THAT(subscription.subscription_ssrc, ElementsAre(1, 2, 3, 4));
}

TEST_F(RtpExt, KindsHaveTheirOwnSchedules)
{
    auto* frame_info = make(media_frame_info_extender_create);
    add(frame_info);
    media_frame_info_extender_set(frame_info, 0x80);
    // 0x80 goes out one packet later, as the plain byte 0, while 0x81 in EachKindTravels left with
    // the first.
    EXPECT_THAT(next_extension(), ElementsAre());
    EXPECT_THAT(next_extension(), ElementsAre('V', 'O', 0, 1, 0, 0, 0, 0));

    // Assigned directly, the new extender replaces the old one instead of sharing a container with
    // it. With UINT32_MAX as the interval, time alone won't cause a second sending during the
    // test.
    session.extender = make(fast_remb_extender_create, UINT32_MAX, false);
    fast_remb_extender_set_enable(session.extender, true);
    fast_remb_extender_set_bitrate(session.extender, 7, false);
    EXPECT_THAT(next_extension(), ElementsAre('f', 'r', 0, 1, 0, 0, 0, 7));
    fast_remb_extender_set_bitrate(session.extender, 8, false);
    EXPECT_THAT(next_extension(), ElementsAre());
    // The true forces a sending even though 7 went out already, and the next packet takes the
    // latest value, 10. Setting 8 without it sent nothing.
    fast_remb_extender_set_bitrate(session.extender, 9, true);
    fast_remb_extender_set_bitrate(session.extender, 10, false);
    EXPECT_THAT(next_extension(), ElementsAre('f', 'r', 0, 1, 0, 0, 0, 10));
    // With no bitrate to tell, even a forced sending leaves the packet without an extension.
    fast_remb_extender_set_bitrate(session.extender, RTP_EXT_NO_BITRATE, true);
    EXPECT_THAT(next_extension(), ElementsAre());

    // What was reported once isn't repeated, and leaves no traces in the next packet.
    session.extender = make(fast_rr_extender_create, UINT32_MAX, 0);
    fast_rr_extender_set_enable(session.extender, true);
    fast_rr_extender_set_report(session.extender, {}, 1, 2, 3, false);
    // 4 bytes of header and 16 of the report, which needs no element header outside a container.
    EXPECT_EQ(next_extension().size(), 20u);
    EXPECT_THAT(next_extension(), ElementsAre());
    // Only the LSR part is sent, so 1, 2 and 3 from the last report must not show up. Its 1 + 8
    // bytes are padded to 12.
    fast_rr_extender_set_lsr(session.extender, {}, true);
    EXPECT_THAT(next_extension(), ElementsAre('f', 'r', 0, 3, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));

    session.extender = make(loss_info_extender_create, UINT32_MAX);
    EXPECT_THAT(next_extension(), ElementsAre());
    session.extender = make(stream_subscription_extender_create, UINT32_MAX);
    EXPECT_THAT(next_extension(), ElementsAre());
}

TEST_F(RtpExt, FourSubscriptionsFollowInTwoVersions)
{
    auto* subscription = make(stream_subscription_extender_create, 600);
    add(subscription);
    // One packet tells of three SSRCs in 1 + 2 + 3 * 4 = 15 bytes. A fourth would make 19, more
    // than the 16 that the length of a container element can state; it follows as version 2.
    stream_subscription_extender_update(subscription, {{1, 2, 3, 4}, 4, true});
    auto info = read(next_extension());
    EXPECT_EQ(info.subscription_version, 1);
    EXPECT_THAT(info.subscription_ssrc, ElementsAre(1, 2, 3, 0));

    // The second part comes after some time. Until then every packet has to repeat version 1, as
    // one without it would read as version 0 and end the loop.
    while (info.subscription_version == 1) {
        std::this_thread::yield();
        info = read(next_extension());
    }
    EXPECT_EQ(info.subscription_version, 2);
    EXPECT_EQ(info.subscription_count, 1);
    EXPECT_EQ(info.subscription_ssrc[0], 4u);

    stream_subscription_extender_update(subscription, {{5}, 1, false});
    // Versions go on across updates: the two parts of the first were 1 and 2.
    EXPECT_EQ(read(next_extension()).subscription_version, 3);
}
