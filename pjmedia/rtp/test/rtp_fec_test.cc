/// Packets that are lost and rebuilt.

#include <pjmedia/rtp_fec.h>

#include <map>
#include <vector>

#include <gmock/gmock.h>
#include <pj/big_endian.h>
#include <pj/status.h>

#include "testing/test_pool.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using bytes = std::vector<uint8_t>;

// Runs media packets through a sender, takes the parity it makes and feeds that, with some media
// packets left out, to a receiver whose callback collects what it rebuilds. The bytes of a media
// packet follow from its sequence number, so a lost one can be made again and compared whole. The
// two SSRCs differ so that a rebuilt packet shows which generation rebuilt it. Each block here
// ends with the last packet of a frame, since parity is looked for only after a frame is complete.
// The wrappers keep the C objects and their pools together.
constexpr uint32_t MEDIA_SSRC = 0x11111111;
constexpr uint32_t FEC_SSRC = 0x22222222;
constexpr auto FIRST = PJMEDIA_RTP_FEC_FIRST_GENERATION;
constexpr auto SECOND = PJMEDIA_RTP_FEC_SECOND_GENERATION;

// Members that are not named here, such as min_fec_packets, keep their defaults; a case that needs
// another value sets it on the result. With max_frames at 1, the first complete frame closes the
// block.
pjmedia_rtp_fec_setting setting_for(pjmedia_rtp_fec_type type, float ratio, uint8_t max_frames = 1)
{
    return {.fec_ratio = ratio,
            .block_max_frames = max_frames,
            .fec_type = type,
            .fec_mode = PJMEDIA_RTP_FEC_RANDOM,
            .fec_ssrc = FEC_SSRC,
            .media_ssrc = MEDIA_SSRC};
}

/// Packets of different numbers differ in all that parity covers.
bytes media_packet(uint16_t seq, size_t size)
{
    bytes packet(size);
    // Both the first value and the step depend on the number: for seq 2, byte 4 is 62 + 4 * 3 =
    // 74. The timestamp in bytes 4 to 7 keeps this pattern, so it differs between packets too. The
    // writes below need a size of at least 12.
    for (size_t i = 0; i < size; ++i)
        packet[i] = static_cast<uint8_t>(seq * 31 + i * (seq % 7 + 1));
    // Version 2 without padding, extension or sources. Left to the pattern, these bits would often
    // announce parts that the packet does not have, and the sender would refuse it.
    packet[0] = 0x80;
    packet[1] = 97;
    write_be16(&packet[2], seq);
    write_be32(&packet[8], MEDIA_SSRC);
    return packet;
}

class fec_sender {
public:
    explicit fec_sender(const pjmedia_rtp_fec_setting& setting) { pjmedia_rtp_fec_sender_create(pool_, setting, &it_); }
    operator pjmedia_rtp_fec_sender*() { return it_; }

    pj_status_t add(const bytes& packet, bool ends_frame = false, size_t fec_packets = 0)
    {
        // The C function takes the parity count before the frame end, the reverse of add(). A
        // count of 0 leaves the amount to the ratio.
        return pjmedia_rtp_fec_sender_add_media_packet(it_, packet.data(), packet.size(), fec_packets, ends_frame);
    }
    std::vector<bytes> take()
    {
        std::vector<bytes> all;
        const uint8_t* data;
        size_t size;
        while (pjmedia_rtp_fec_sender_has_fec(it_)) {
            EXPECT_EQ(pjmedia_rtp_fec_sender_get_fec_packet(it_, &data, &size), PJ_SUCCESS);
            // Copied at once, so the result does not depend on how long the sender keeps its
            // buffer.
            all.emplace_back(data, data + size);
        }
        return all;
    }

private:
    test_pool pool_;
    pjmedia_rtp_fec_sender* it_ = nullptr;
};

class fec_receiver {
public:
    explicit fec_receiver(const pjmedia_rtp_fec_setting& setting)
    {
        // The callback gets this object's address, so a receiver must stay where it was made; a
        // copy would still report to the first one.
        pjmedia_rtp_fec_receiver_create(pool_, setting, on_recovered, this, &it_);
    }
    operator pjmedia_rtp_fec_receiver*() { return it_; }

    pj_status_t add(const bytes& packet)
    {
        return pjmedia_rtp_fec_receiver_add_media_packet(it_, packet.data(), packet.size());
    }
    // Stands in for the RTP decoder: only the number and the SSRC are filled in. The payload comes
    // by value because the cursor wants writable bytes, and callers feed the same parity several
    // times. Header and payload live only until the call returns.
    pj_status_t add_parity(uint16_t seq, bytes payload, uint32_t ssrc = FEC_SSRC)
    {
        pjmedia_rtp_header header = {};
        write_be16(header.seq, seq);
        write_be32(header.ssrc, ssrc);
        pjmedia_rtp_packet packet;
        packet.header = &header;
        byte_cursor_init(&packet.payload, payload.data(), payload.size());
        return pjmedia_rtp_fec_receiver_add_fec_packet(it_, packet);
    }

    std::vector<bytes> rebuilt;
    // What the callback returns. Anything but success refuses the packet, which is then not added
    // to rebuilt.
    pj_status_t answer = PJ_SUCCESS;

private:
    static pj_status_t on_recovered(void* user_data, uint8_t* packet, size_t size)
    {
        auto* self = static_cast<fec_receiver*>(user_data);
        // The copy has to come before the fill below, or rebuilt would hold nothing but 0xEE.
        if (self->answer == PJ_SUCCESS)
            self->rebuilt.emplace_back(packet, packet + size);
        std::fill(packet, packet + size, uint8_t{0xEE});  // the packet is the callback's
        return self->answer;
    }

    test_pool pool_;
    pjmedia_rtp_fec_receiver* it_ = nullptr;
};

/// The packet as each generation rebuilds it.
bytes with_ssrc(bytes packet, pjmedia_rtp_fec_type type)
{
    // The receiver's generation decides, not the sender's: the first puts the FEC SSRC into a
    // rebuilt packet, the second the media SSRC.
    write_be32(&packet[8], type == SECOND ? MEDIA_SSRC : FEC_SSRC);
    return packet;
}

/// Whether parity protects the packet, by its mask.
bool protects(const bytes& parity, uint16_t seq)
{
    // The cast makes the distance wrap: with base 65533, number 1 has index 4. A number before the
    // base becomes a huge index and fails the range check.
    const auto index = static_cast<uint16_t>(seq - read_be16(&parity[2]));
    const size_t mask_bits = parity[0] & 0x40 ? 48 : 16;
    // Bits count from the highest down: index 9 is bit 0x40 of byte 13. The range check comes
    // first, so payload behind a short mask is never read as mask.
    return index < mask_bits && parity[12 + index / 8] & (0x80 >> index % 8);
}

}  // namespace

TEST(RtpFec, ParityTravelsAsItShould)
{
    // Worked by hand: the timestamps give 1 ^ 2 ^ 4 = 7, and the lengths count what follows the 12
    // fixed bytes. Mask 0xD0 has bits 0, 1 and 3, for 10, 11 and 13. Shorter packets act as if
    // filled with zeros, so the last payload byte is 0x20 alone. The marker bit in 0xE1 ends the
    // frame although ends_frame stays false.
    fec_sender sender(setting_for(FIRST, 0.33f));
    sender.add({0x80, 0x61, 0, 10, 0, 0, 1, 1, 9, 9, 9, 9, 0x01, 0x02, 0x03});
    sender.add({0x80, 0x61, 0, 11, 0, 0, 1, 2, 9, 9, 9, 9, 0x10});
    sender.add({0x81, 0xE1, 0, 13, 0, 0, 1, 4, 9, 9, 9, 9, 0x20, 0x20, 0x20, 0x20});
    EXPECT_THAT(sender.take(), ElementsAre(bytes{0x01, 0xE1, 0, 10, 0, 0, 1, 7, 0, 3 ^ 1 ^ 4, 0, 4, 0xD0, 0x00,  //
                                                 0x31, 0x22, 0x23, 0x20}));

    // Numbers that span more than 16 need the long mask.
    sender.add({0x80, 0x61, 0, 10, 0, 0, 1, 1, 9, 9, 9, 9, 0x01});
    // Number 26 has index 16, the first that a short mask cannot hold. It sets the top bit of the
    // third mask byte, and 0x40 in the first byte announces the long mask.
    sender.add({0x80, 0xE1, 0, 26, 0, 0, 1, 2, 9, 9, 9, 9, 0x02});
    EXPECT_THAT(sender.take(),
                ElementsAre(bytes{0x40, 0x80, 0, 10, 0, 0, 0, 3, 0, 0, 0, 1, 0x80, 0x00, 0x80, 0, 0, 0, 0x03}));
}

/// All blocks run over the end of the sequence numbers, and each generation reads the other's parity.
TEST(RtpFec, RebuildsSingleLossesAndDoubleOnesThatAMaskSeparates)
{
    // The fourth packet already has number 0, so even the smallest block wraps.
    constexpr uint16_t START = 65533;
    struct {
        pjmedia_rtp_fec_type sender;
        pjmedia_rtp_fec_type receiver;
        pjmedia_rtp_fec_mode mode;
        uint16_t packets;
        float ratio;
    } const cases[] = {
        {FIRST, FIRST, PJMEDIA_RTP_FEC_RANDOM, 4, 0.5f},   {FIRST, SECOND, PJMEDIA_RTP_FEC_BURSTY, 12, 0.25f},
        {FIRST, FIRST, PJMEDIA_RTP_FEC_RANDOM, 48, 0.2f},  {SECOND, FIRST, PJMEDIA_RTP_FEC_RANDOM, 12, 0.25f},
        {SECOND, SECOND, PJMEDIA_RTP_FEC_BURSTY, 7, 0.5f}, {SECOND, SECOND, PJMEDIA_RTP_FEC_RANDOM, 20, 0.2f},
    };
    for (const auto& c : cases) {
        pjmedia_rtp_fec_setting setting = setting_for(c.sender, c.ratio);
        setting.fec_mode = c.mode;
        fec_sender sender(setting);
        std::vector<bytes> media;
        for (uint16_t i = 0; i < c.packets; ++i) {
            // Sizes vary between 40 and 70 bytes, so the length must be rebuilt as well as the
            // content.
            media.push_back(media_packet(static_cast<uint16_t>(START + i), 40 + i * 7 % 31));
            sender.add(media.back(), i + 1 == c.packets);
        }
        const std::vector<bytes> parity = sender.take();
        // With a single parity packet no two losses could be told apart.
        ASSERT_GE(parity.size(), 2u);

        // Tells which parity packets cover a media packet. Two losses with equal rows occur in
        // exactly the same sums, so neither can be solved. If rows are {1, 0} and {1, 1}, the
        // second parity yields one packet, and with that the first yields the other.
        const auto rows_of = [&](size_t packet) {
            std::vector<bool> rows;
            for (const bytes& row : parity)
                rows.push_back(protects(row, static_cast<uint16_t>(START + packet)));
            return rows;
        };
        fec_receiver receiver(setting_for(c.receiver, 0));
        size_t separated = 0;
        for (size_t a = 0; a < media.size(); ++a) {
            // Starting at a includes the pair of a packet with itself, which is the single loss.
            for (size_t b = a; b < media.size(); ++b) {
                SCOPED_TRACE(testing::Message() << media.size() << " packets without " << a << " and " << b);
                const bool is_separated = a == b || rows_of(a) != rows_of(b);
                separated += a != b && is_separated;
                std::vector<bytes> expected;
                if (is_separated)
                    expected.push_back(with_ssrc(media[a], c.receiver));
                if (is_separated && a != b)
                    expected.push_back(with_ssrc(media[b], c.receiver));

                // The pairs share one receiver and the same numbers. Without the reset, packets
                // held from the previous pair would fill the gaps of this one.
                pjmedia_rtp_fec_receiver_reset(receiver);
                receiver.rebuilt.clear();
                for (size_t i = 0; i < media.size(); ++i) {
                    if (i != a && i != b)
                        receiver.add(media[i]);
                }
                // Parity numbers wrap as well: 65535, then 0, 1 and so on.
                for (size_t i = 0; i < parity.size(); ++i)
                    receiver.add_parity(static_cast<uint16_t>(65535 + i), parity[i]);
                // Which of two losses is solved first depends on the masks, so the order is left
                // open.
                ASSERT_THAT(receiver.rebuilt, testing::UnorderedElementsAreArray(expected));
            }
        }
        // Fails if no pair was separable; the double losses would then have checked only that
        // nothing is rebuilt.
        EXPECT_GT(separated, 0u);
    }
}

TEST(RtpFec, OrderAndCopiesDoNotMatter)
{
    for (const auto type : {FIRST, SECOND}) {
        fec_sender sender(setting_for(type, 0.1f));
        std::vector<bytes> media;
        for (uint16_t seq = 0; seq < 8; ++seq) {
            media.push_back(media_packet(seq, 100));
            sender.add(media.back(), seq == 7);
        }
        const std::vector<bytes> parity = sender.take();
        ASSERT_EQ(parity.size(), 1u);

        fec_receiver receiver(setting_for(type, 0));
        // Parity comes before its media, and twice. Counting the copy as another parity packet, or
        // a repeated media packet as another sum, would spoil the result.
        receiver.add_parity(0, parity[0]);
        receiver.add_parity(0, parity[0]);
        // Packets 2 and 4 come twice and 3 is missing. Only with 5, the last to arrive, is 3 the
        // single unknown.
        for (const size_t i : {7, 2, 4, 2, 0, 6, 1, 4, 5})
            receiver.add(media[i]);
        EXPECT_THAT(receiver.rebuilt, ElementsAre(with_ssrc(media[3], type)));

        receiver.add(media[3]);  // it was only late
        receiver.add_parity(0, parity[0]);
        EXPECT_EQ(receiver.rebuilt.size(), 1u);
    }
}

/// How many parity packets wait after each frame.
TEST(RtpFec, ParityComesWhenABlockIsWorthIt)
{
    struct {
        const char* what;
        pjmedia_rtp_fec_type type;
        float ratio;
        uint8_t max_frames;
        uint8_t min_parity;
        uint16_t frame_packets;
        size_t asked_for;
        // Its length also sets how many frames are sent.
        std::vector<size_t> parity;
    } const cases[] = {
        {"a ratio of 0 still protects", FIRST, 0, 3, 0, 1, 0, {0, 0, 1}},
        {"a ratio of 0 is none", SECOND, 0, 3, 0, 1, 0, {0, 0, 0, 0}},
        {"the last frame that a block may have", FIRST, 0.1f, 3, 0, 1, 0, {0, 0, 1, 0, 0, 1}},
        {"a packet of parity is too much for few packets", FIRST, 0.25f, 8, 0, 3, 0, {0, 0, 2}},
        {"here it is not", SECOND, 0.25f, 8, 0, 3, 0, {1, 1}},
        {"strong protection waits for packets", SECOND, 0.5f, 8, 0, 1, 0, {0, 0, 0, 2}},
        {"too little parity", FIRST, 0.5f, 8, 3, 2, 0, {0, 0, 3}},
        {"no matter here", SECOND, 0.5f, 8, 3, 5, 0, {3}},
        {"as many as asked for", FIRST, 0.1f, 8, 0, 5, 3, {3, 3}},
        {"never more than media packets", FIRST, 0.1f, 8, 0, 2, 9, {2}},
        {"asked in vain", SECOND, 0.1f, 8, 0, 5, 3, {1, 1}},
        {"a block takes no more", FIRST, 0.25f, 2, 0, 60, 0, {12}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        pjmedia_rtp_fec_setting setting = setting_for(c.type, c.ratio, c.max_frames);
        // With at least 3 wanted, a ratio of 0.5 and frames of 2, four packets would give just 2
        // parity packets, so the block waits for the sixth.
        setting.min_fec_packets = c.min_parity;
        fec_sender sender(setting);
        uint16_t seq = 0;
        std::vector<size_t> parity;
        for (size_t frame = 0; frame < c.parity.size(); ++frame) {
            // Each add must succeed, even in the frame of 60 packets. Its 12 parity packets are a
            // quarter of 48, the reach of the long mask, not of 60.
            for (uint16_t i = 1; i <= c.frame_packets; ++i)
                EXPECT_EQ(sender.add(media_packet(seq++, 50), i == c.frame_packets, c.asked_for), PJ_SUCCESS);
            // Emptied after each frame, so parity is counted only in the frame that produced it.
            parity.push_back(sender.take().size());
        }
        EXPECT_EQ(parity, c.parity);
    }
}

TEST(RtpFec, NewProtectionHoldsFromTheNextBlockOrAtOnce)
{
    for (const auto type : {FIRST, SECOND}) {
        fec_sender sender(setting_for(type, 0.1f, 4));
        uint16_t seq = 0;
        const auto parity_after_frame = [&] {
            sender.add(media_packet(seq++, 50), true);
            return sender.take().size();
        };
        EXPECT_EQ(parity_after_frame() + parity_after_frame() + parity_after_frame(), 0u);
        pjmedia_rtp_fec_sender_set_protection(sender, setting_for(type, 0.5f, 2));
        // The fourth frame completes a block begun under the old setting. The first generation
        // still makes the 1 packet of the old ratio; the second already applies 0.5 to the four
        // packets and makes 2.
        EXPECT_EQ(parity_after_frame(), type == FIRST ? 1u : 2u);
        EXPECT_EQ(parity_after_frame(), 0u);
        // Two frames now fill a block, and half of two packets is 1.
        EXPECT_EQ(parity_after_frame(), 1u);

        pjmedia_rtp_fec_setting off;
        pjmedia_rtp_fec_sender_set_protection(sender, off);
        // One parity packet still comes after the default setting. The sum leaves open which of
        // the two frames brings it.
        EXPECT_EQ(parity_after_frame() + parity_after_frame(), 1u);
    }
}

TEST(RtpFec, SendersRefuseWhatTheyCannotProtect)
{
    test_pool pool;
    pjmedia_rtp_fec_sender* none = nullptr;
    // Default settings succeed but yield no sender, so callers have to look at the pointer and not
    // just at the status.
    EXPECT_EQ(pjmedia_rtp_fec_sender_create(pool, {}, &none), PJ_SUCCESS);
    EXPECT_EQ(none, nullptr);

    fec_sender sender(setting_for(SECOND, 0.1f));
    const uint8_t* data;
    // Starts at 1 to show that the failing call sets it to 0.
    size_t size = 1;
    EXPECT_EQ(pjmedia_rtp_fec_sender_get_fec_packet(sender, &data, &size), PJ_ENOTFOUND);
    EXPECT_EQ(size, 0u);

    EXPECT_EQ(sender.add(media_packet(1, 1501)), PJ_ETOOBIG);
    // Each one breaks a single rule of the RTP header. The first is a byte shorter than the fixed
    // 12; 0x82 announces two sources, 8 bytes, where only 4 follow.
    const bytes not_rtp[] = {
        bytes(11, 0x80),
        {0x40, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},              // another version
        {0x82, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1},  // sources beyond the end
        {0x90, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 0, 1},  // an extension beyond the end
        {0xA0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},           // padding of no length
        {0xA0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2},           // too much padding
    };
    for (const bytes& packet : not_rtp)
        EXPECT_EQ(sender.add(packet), PJ_EINVAL);

    // Parity for these would be longer than a packet may be.
    EXPECT_EQ(sender.add(media_packet(1, 1499), true), PJ_SUCCESS);
    EXPECT_THAT(sender.take(), IsEmpty());
    sender.add(media_packet(1, 1498));
    sender.add(media_packet(2, 1499), true);
    const std::vector<bytes> parity = sender.take();
    ASSERT_EQ(parity.size(), 1u);
    // 1498 - 12 + 14 is exactly the limit. The longer packet of the same block is left out instead
    // of costing the other its protection.
    EXPECT_EQ(parity[0].size(), 1500u);
    EXPECT_TRUE(protects(parity[0], 1));
    EXPECT_FALSE(protects(parity[0], 2));

    // No mask reaches so far. The next block is whole again.
    sender.add(media_packet(1, 50));
    // From 1 to 49 is index 48, one beyond the last mask bit.
    EXPECT_EQ(sender.add(media_packet(49, 50), true), PJ_ETOOMANY);
    EXPECT_THAT(sender.take(), IsEmpty());
    sender.add(media_packet(50, 50), true);
    EXPECT_EQ(sender.take().size(), 1u);
}

TEST(RtpFec, ReceiversOfTheSecondGenerationTakeParityForTheirMediaOnly)
{
    struct {
        uint32_t own_fec_ssrc;
        uint32_t parity_ssrc;
        bool is_taken;
    } const cases[] = {{FEC_SSRC, FEC_SSRC, true}, {MEDIA_SSRC, MEDIA_SSRC, true}, {MEDIA_SSRC, FEC_SSRC, false}};
    fec_sender sender(setting_for(SECOND, 0.1f));
    const bytes media = media_packet(7, 50);
    // Parity of a single packet is enough to rebuild it without any other media.
    sender.add(media, true);
    const bytes parity = sender.take().at(0);

    fec_receiver receiver(setting_for(SECOND, 0));
    for (const auto& c : cases) {
        pjmedia_rtp_fec_setting setting = setting_for(SECOND, 0);
        setting.fec_ssrc = c.own_fec_ssrc;
        // Has to forget packet 7 as well, which the previous case rebuilt; otherwise it would
        // count as present and the second case would rebuild nothing.
        EXPECT_EQ(pjmedia_rtp_fec_receiver_reconfigure(receiver, setting), PJ_SUCCESS);
        receiver.rebuilt.clear();
        receiver.add_parity(1, parity, c.parity_ssrc);
        // The bool serves as the element count: one copy of media or none.
        EXPECT_EQ(receiver.rebuilt, std::vector<bytes>(c.is_taken, media));
    }
    EXPECT_EQ(pjmedia_rtp_fec_receiver_reconfigure(fec_receiver(setting_for(FIRST, 0)), {}), PJ_ENOTSUP);
}

TEST(RtpFec, RebuiltPacketsThatAreRefusedAreOfferedAgain)
{
    fec_sender sender(setting_for(FIRST, 0.1f));
    fec_receiver receiver(setting_for(FIRST, 0));
    const bytes lost = media_packet(1, 50);
    const bytes next = media_packet(2, 50);
    sender.add(lost, true);
    receiver.answer = PJ_EIGNORED;
    receiver.add_parity(1, sender.take().at(0));
    receiver.answer = PJ_SUCCESS;
    // Any later packet gives the receiver a chance to offer the refused one again. The one after
    // it shows that an accepted packet is not offered twice.
    receiver.add(next);
    receiver.add(media_packet(3, 50));
    EXPECT_THAT(receiver.rebuilt, ElementsAre(with_ssrc(lost, FIRST)));

    // What the callback did to its packet does no harm to the next parity.
    receiver.rebuilt.clear();
    sender.add(lost);
    // Packet 1 was itself rebuilt and then overwritten by the callback. Packet 4 comes out right
    // only if the receiver kept its own copy of 1 for the sum.
    sender.add(media_packet(4, 60), true);
    receiver.add_parity(2, sender.take().at(0));
    EXPECT_THAT(receiver.rebuilt, ElementsAre(with_ssrc(media_packet(4, 60), FIRST)));
}

TEST(RtpFec, DamagedParityIsDropped)
{
    fec_sender sender(setting_for(FIRST, 0.1f));
    sender.add(media_packet(1, 50));
    // Number 20 has index 19, which forces the long mask, so cuts at any length also fall inside
    // its six bytes.
    sender.add(media_packet(20, 50), true);
    const bytes parity = sender.take().at(0);

    fec_receiver receiver(setting_for(FIRST, 0));
    receiver.add(media_packet(1, 50));
    // Parity that is cut short is dropped without an error; only oversized input below is
    // reported.
    for (size_t size = 0; size < parity.size(); ++size)
        EXPECT_EQ(receiver.add_parity(1, bytes(parity.begin(), parity.begin() + static_cast<int>(size))), PJ_SUCCESS);
    bytes without_mask = parity;
    std::fill_n(without_mask.begin() + 12, 6, uint8_t{0});
    receiver.add_parity(1, without_mask);
    bytes of_long_packet = parity;
    // Byte 8 is the high byte of the length sum. The flipped bit adds 16384, so the lost packet
    // would seem far longer than the 1500 bytes allowed.
    of_long_packet[8] ^= 0x40;
    receiver.add_parity(1, of_long_packet);
    // With the 12 bytes of its RTP header this makes 1501.
    EXPECT_EQ(receiver.add_parity(1, bytes(1489)), PJ_ETOOBIG);
    EXPECT_EQ(receiver.add(bytes(1501)), PJ_ETOOBIG);
    EXPECT_EQ(receiver.add(bytes(11)), PJ_ETOOSMALL);
    EXPECT_THAT(receiver.rebuilt, IsEmpty());

    // The damaged ones used the same number 1, so they must not have marked it as seen.
    receiver.add_parity(1, parity);
    EXPECT_EQ(receiver.rebuilt.size(), 1u);
}

/// Numbers come again after 65,536 packets; parity that waited so long must not meet them.
TEST(RtpFec, ParityOfAnEarlierRoundIsForgotten)
{
    fec_sender sender(setting_for(FIRST, 0.1f));
    for (uint16_t seq = 10; seq < 13; ++seq)
        sender.add(media_packet(seq, 50), seq == 12);
    fec_receiver receiver(setting_for(FIRST, 0));
    receiver.add_parity(1, sender.take().at(0));
    // The last two packets are 10 and 11 of the next round. Old parity, if still held, would find
    // only 12 missing and build it from the wrong packets.
    for (uint32_t seq = 13; seq < 65536 + 12; ++seq)
        receiver.add(media_packet(static_cast<uint16_t>(seq), 20));
    EXPECT_THAT(receiver.rebuilt, IsEmpty());
}

/// Parity has sequence numbers of its own, far from those of the many media packets that are held.
TEST(RtpFec, ParityLeavesTheMediaPacketsInPlace)
{
    fec_sender sender(setting_for(FIRST, 0.1f));
    fec_receiver receiver(setting_for(FIRST, 0));
    for (uint16_t seq = 0; seq < 100; ++seq) {
        const bytes packet = media_packet(seq, 50);
        // Only the last ten packets are protected, and all but 95 of them must still be held when
        // the parity arrives.
        if (seq >= 90)
            sender.add(packet, seq == 99);
        if (seq != 95)
            receiver.add(packet);
    }
    // Were 30000 taken for a media number, packets 90 to 99 would look long outdated.
    receiver.add_parity(30000, sender.take().at(0));
    EXPECT_THAT(receiver.rebuilt, ElementsAre(with_ssrc(media_packet(95, 50), FIRST)));
}
