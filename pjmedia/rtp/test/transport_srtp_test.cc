/// The SRTP transport, against peers, strangers and changes of keys.

#include <pjmedia/transport_srtp.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <ko/params/transport_srtp.h>
#include <pj/big_endian.h>
#include <pj/thread.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/errors.h>
#include <pjmedia/utils/srtp_error.h>

#include "testing/test_pool.h"

namespace {

using bytes = std::vector<uint8_t>;

constexpr uint32_t SSRC = 0xCAFEBABE;

// Bytes that count up from first, wrapping after 255. Different starts give different keys, and
// such a row is easy to find in memory, which remembers() relies on.
bytes key_of(uint8_t first)
{
    bytes key(PJMEDIA_SRTP_KEY_LENGTH);
    for (uint8_t& byte : key)
        byte = first++;
    return key;
}

// size must be at least 12, the length of the fixed RTP header that is written here.
bytes rtp_packet(uint16_t seq, size_t size = 200, uint32_t ssrc = SSRC)
{
    bytes packet(size, 0xAB);
    packet[0] = 0x80;
    packet[1] = 15;
    write_be16(&packet[2], seq);
    write_be32(&packet[4], 0xDECAFBAD);
    write_be32(&packet[8], ssrc);
    return packet;
}

/// A generic NACK.
bytes rtcp_packet(uint32_t ssrc, size_t size = 16)
{
    // Filled with room for at least 16 bytes and cut afterwards, so that the header can be written
    // even for the sizes below 8 that a test asks for.
    bytes packet(std::max(size, size_t{16}), 0);
    packet[0] = 0x81;
    packet[1] = 205;
    write_be16(&packet[2], static_cast<uint16_t>(size / 4 - 1));
    write_be32(&packet[4], ssrc);
    packet.resize(size);
    return packet;
}

/// The transport below: keeps what is sent, and delivers what the test gives it.
struct fake_network : pjmedia_transport {
    fake_network()
    {
        static constexpr pjmedia_transport_op OPERATIONS = {
            .attach =
                [](pjmedia_transport* transport, const pjmedia_transport_user* new_user, uint8_t, uint32_t, int*) {
                    fake_network* self = static_cast<fake_network*>(transport);
                    // The lock is needed because a test detaches on one thread while another asks
                    // attached_user(); sent has no such guard.
                    const std::lock_guard lock(self->mutex);
                    self->user = *new_user;
                    ++self->attached;
                    // The user is stored and counted even when the status is a failure; a test
                    // that sets one has to take the count back.
                    return self->attach_status;
                },
            .detach =
                [](pjmedia_transport* transport, void*, uint8_t, int) {
                    fake_network* self = static_cast<fake_network*>(transport);
                    const std::lock_guard lock(self->mutex);
                    if (--self->attached == 0)
                        self->user.reset();
                },
            .send_rtp2 =
                [](pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t, int) {
                    static_cast<fake_network*>(transport)->sent.assign(packet, packet + size);
                    return PJ_SUCCESS;
                },
            .send_rtcp2 =
                [](pjmedia_transport* transport, const pj_sockaddr*, const void* packet, size_t size) {
                    const auto* data = static_cast<const uint8_t*>(packet);
                    static_cast<fake_network*>(transport)->sent.assign(data, data + size);
                    return PJ_SUCCESS;
                },
            .destroy =
                [](pjmedia_transport* transport) {
                    static_cast<fake_network*>(transport)->is_destroyed = true;
                    return PJ_SUCCESS;
                },
        };
        op = &OPERATIONS;
    }

    // Takes a copy, because the receiver gets a writable pointer and tests deliver the same packet
    // again. The packet must have the 12 bytes of the header, as the SSRC is read from it.
    void deliver_rtp(bytes packet)
    {
        if (const auto receiver = attached_user())
            receiver->rtp_cb(receiver->user_data, packet.data(), packet.size(), packet[1] & 0x7F,
                             read_be32(&packet[8]));
    }
    void deliver_rtcp(bytes packet)
    {
        if (const auto receiver = attached_user())
            receiver->rtcp_cb(receiver->user_data, packet.data(), packet.size(), false, read_be32(&packet[4]));
    }
    // Returns a copy, so that the lock is free again while the callback runs. A callback that asks
    // for the user itself, as the one of slow_user does, would otherwise wait for its own thread.
    std::optional<pjmedia_transport_user> attached_user()
    {
        const std::lock_guard lock(mutex);
        return user;
    }

    std::mutex mutex;
    std::optional<pjmedia_transport_user> user;
    int attached = 0;
    pj_status_t attach_status = PJ_SUCCESS;
    bytes sent;
    bool is_destroyed = false;
};

/// One side of a call: an SRTP transport with a user that keeps what comes.
class srtp_side {
public:
    explicit srtp_side(ko_transport_srtp_params params = {})
    {
        EXPECT_EQ(pjmedia_endpt_create(pool_.factory(), nullptr, 0, &endpoint), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_transport_srtp_create(endpoint, &network, nullptr, params, &transport, nullptr), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_transport_srtp_start(transport, {}), PJ_SUCCESS);
        const pjmedia_transport_user user = {
            .user_data = this,
            .rtp_cb = [](void* self, uint8_t* packet, size_t size, uint8_t,
                         uint32_t) { static_cast<srtp_side*>(self)->received.assign(packet, packet + size); },
            .rtcp_cb =
                [](void* self, uint8_t* packet, size_t size, bool, uint32_t) {
                    static_cast<srtp_side*>(self)->received.assign(packet, packet + size);
                    return size;
                }};
        EXPECT_EQ(transport->op->attach(transport, &user, 15, SSRC, nullptr), PJ_SUCCESS);
    }
    // The transport goes before the endpoint it was made with. It is null when a test has
    // destroyed it already.
    ~srtp_side()
    {
        if (transport)
            transport->op->destroy(transport);
        pjmedia_endpt_destroy(endpoint);
    }

    pj_status_t add(srtp_direction direction, const bytes& key, const char* participant = "peer", uint32_t ssrc = SSRC)
    {
        return pjmedia_transport_srtp_add(
            transport,
            {.direction = direction, .key = key, .participant = participant, .ssrcs = {ssrc}, .ssrc_count = 1});
    }
    /// The packet as it goes out; empty when it is refused.
    bytes protect(bytes packet)
    {
        // Without this, a refused packet would return the one sent before.
        network.sent.clear();
        transport->op->send_rtp(transport, packet.data(), packet.size(), 0);
        return network.sent;
    }
    bytes protect_rtcp(const bytes& packet)
    {
        network.sent.clear();
        transport->op->send_rtcp(transport, packet.data(), packet.size());
        return network.sent;
    }
    /// What the user gets; empty when nothing.
    bytes receive(const bytes& packet)
    {
        received.clear();
        network.deliver_rtp(packet);
        return received;
    }
    bytes receive_rtcp(const bytes& packet)
    {
        received.clear();
        network.deliver_rtcp(packet);
        return received;
    }
    transport_srtp_stats stats()
    {
        transport_srtp_stats stats;
        pjmedia_transport_srtp_get_stats(transport, &stats);
        return stats;
    }
    srtcp_counters hbh_counters()
    {
        srtcp_counters counters;
        pjmedia_transport_srtp_get_srtcp_counters(transport, &counters);
        return counters;
    }
    /// Whether the transport's own memory has those bytes anywhere.
    bool remembers(const bytes& secret)
    {
        // Walks the pools in use and searches their blocks from start to end, handed out or not,
        // so a key that was left behind unwiped is found too. Pools that are no longer on the used
        // list are not searched.
        auto* factory = static_cast<pj_caching_pool*>(pool_.factory());
        for (pj_pool_t* pool : pj_list_items<pj_pool_t>(&factory->used_list)) {
            for (pj_pool_block* block : pj_list_items<pj_pool_block>(&pool->block_list)) {
                if (std::search(block->buf, block->end, secret.begin(), secret.end()) != block->end)
                    return true;
            }
        }
        return false;
    }

    pjmedia_endpt* endpoint = nullptr;
    fake_network network;
    pjmedia_transport* transport = nullptr;
    bytes received;

private:
    test_pool pool_;
};

}  // namespace

TEST(TransportSrtp, ProtectsWithTheKeysThatThePublishedVectorsDerive)
{
    // Master key and salt of the published key derivation; the packet was made with the session keys told there.
    const bytes master = {0xE1, 0xF9, 0x7A, 0x0D, 0x3E, 0x01, 0x8B, 0xE0, 0xD6, 0x4F, 0xA3, 0x2C, 0x06, 0xDE, 0x41,
                          0x39, 0x0E, 0xC6, 0x75, 0xAD, 0x49, 0x8A, 0xFE, 0xEB, 0xB6, 0x96, 0x0B, 0x3A, 0xAB, 0xE6};
    // 12 bytes of header stay readable, 16 of payload are encrypted and 4 of tag follow: 32 in
    // all.
    const bytes protected_packet = {0x80, 0x0F, 0x12, 0x34, 0xDE, 0xCA, 0xFB, 0xAD, 0xCA, 0xFE, 0xBA,
                                    0xBE, 0x4E, 0x55, 0xDC, 0x4C, 0xE7, 0x99, 0x78, 0xD8, 0x8C, 0xA4,
                                    0xD2, 0x15, 0x94, 0x9D, 0x24, 0x02, 0xB7, 0x8D, 0x6A, 0xCC};
    srtp_side side;
    ASSERT_EQ(side.add(SRTP_OUTGOING, master, "self"), PJ_SUCCESS);
    ASSERT_EQ(side.add(SRTP_INCOMING, master, "peer"), PJ_SUCCESS);
    const bytes packet = rtp_packet(0x1234, 28);
    EXPECT_EQ(side.protect(packet), protected_packet);
    EXPECT_EQ(side.receive(protected_packet), packet);

    // The other suite has the long tag.
    ASSERT_EQ(pjmedia_transport_srtp_add(
                  side.transport,
                  {.direction = SRTP_OUTGOING, .key = master, .suite = PJMEDIA_SRTP_SUITE_80, .participant = "self"}),
              PJ_SUCCESS);
    // Both suites use the same cipher and the same HMAC, cut to 4 or to 10 bytes. So the shorter
    // packet is the beginning of the longer one.
    const bytes with_long_tag = side.protect(packet);
    ASSERT_EQ(with_long_tag.size(), packet.size() + 10);
    EXPECT_TRUE(std::equal(protected_packet.begin(), protected_packet.end(), with_long_tag.begin()));
}

TEST(TransportSrtp, TakesPacketsUpToItsLimit)
{
    srtp_side side;
    const bytes key = key_of(1);
    side.add(SRTP_OUTGOING, key, "self");
    side.add(SRTP_INCOMING, key, "peer");

    bytes packet = rtp_packet(1, PJMEDIA_SRTP_MAX_PACKET);
    EXPECT_EQ(side.receive(side.protect(packet)), packet);
    packet = rtp_packet(2, PJMEDIA_SRTP_MAX_PACKET + 1);
    // Calls the operation itself, as protect() drops the status. The refused packet counts among
    // tx_packets but not among the protected ones.
    EXPECT_EQ(side.transport->op->send_rtp(side.transport, packet.data(), packet.size(), 0), PJ_ETOOBIG);
    EXPECT_EQ(side.stats().tx_packets, 2u);
    EXPECT_EQ(side.stats().tx_protected_packets, 1u);

    // 8 bytes are the RTCP header with its SSRC, the least that can be protected. At the other
    // end, 1470 is the last size that passes.
    struct {
        size_t size;
        pj_status_t status;
    } const cases[] = {{0, PJ_ETOOSMALL},  {7, PJ_ETOOSMALL},  {8, PJ_SUCCESS},
                       {1468, PJ_SUCCESS}, {1470, PJ_SUCCESS}, {1471, PJ_ETOOBIG}};
    for (const auto& [size, status] : cases) {
        packet = rtcp_packet(SSRC, size);
        EXPECT_EQ(side.transport->op->send_rtcp(side.transport, packet.data(), size), status) << size;
        if (status == PJ_SUCCESS) {
            EXPECT_EQ(side.receive_rtcp(side.network.sent), packet) << size;
        }
    }
}

TEST(TransportSrtp, DropsWhatItCannotTrust)
{
    srtp_side side;
    const bytes key = key_of(1);
    side.add(SRTP_OUTGOING, key, "self");
    side.add(SRTP_INCOMING, key, "peer");
    const bytes good = side.protect(rtp_packet(1));

    bytes forged = good;
    // Byte 50 lies in the payload, so only the tag can tell. The forgery carries number 1 like the
    // good packet, which still passes afterwards: a failed check must not mark a number as seen.
    forged[50] ^= 1;
    EXPECT_TRUE(side.receive(forged).empty());
    EXPECT_TRUE(side.receive(side.protect(rtp_packet(2, 200, SSRC + 1))).empty()) << "nobody's SSRC";
    EXPECT_FALSE(side.receive(good).empty());
    EXPECT_TRUE(side.receive(good).empty()) << "a second time";
    EXPECT_EQ(side.stats().rx_packets, 4u);
    EXPECT_EQ(side.stats().rx_accepted_packets, 1u);
    EXPECT_EQ(side.stats().rx_duplicates, 1u);

    pjmedia_transport_srtp_remove(side.transport, "peer");
    EXPECT_TRUE(side.receive(side.protect(rtp_packet(3))).empty());
}

TEST(TransportSrtp, OldKeysHoldForAWhileAfterAChange)
{
    // With 60 s the old keys still hold; with 0 they end at once; with 1 ms they are over after a
    // sleep of 2 ms.
    struct {
        uint32_t threshold_ms;
        uint32_t wait_ms;
        bool is_accepted;
    } const cases[] = {{60'000, 0, true}, {0, 0, false}, {1, 2, false}};
    for (const auto& [threshold_ms, wait_ms, is_accepted] : cases) {
        srtp_side side({.old_key_valid_threshold = threshold_ms});
        side.add(SRTP_OUTGOING, key_of(1), "self");
        side.add(SRTP_INCOMING, key_of(1), "peer");
        const bytes rtp = rtp_packet(1);
        const bytes rtcp = rtcp_packet(SSRC);
        // Protected before the change but not delivered yet, so a refusal later cannot come from
        // replay protection.
        const bytes old_rtp = side.protect(rtp);
        const bytes old_rtcp = side.protect_rtcp(rtcp);

        // Has to come before the new keys. Where a key is replaced without this call, as in the
        // next test, it is gone at once.
        srtp_release_old_contexts(side.transport);
        side.add(SRTP_OUTGOING, key_of(2), "self");
        side.add(SRTP_INCOMING, key_of(2), "peer");
        EXPECT_FALSE(side.receive(side.protect(rtp_packet(2))).empty()) << "the new keys";
        pj_thread_sleep(wait_ms);
        EXPECT_EQ(side.receive(old_rtp), is_accepted ? rtp : bytes()) << threshold_ms;
        EXPECT_EQ(side.receive_rtcp(old_rtcp), is_accepted ? rtcp : bytes()) << threshold_ms;

        srtp_release_old_contexts(side.transport);
        EXPECT_TRUE(side.receive_rtcp(old_rtcp).empty()) << "older than the old ones";
    }
}

TEST(TransportSrtp, KeepsNoKeyThatIsOutOfUse)
{
    srtp_side side;
    side.add(SRTP_INCOMING, key_of(1));
    // Shows that the search can find a key at all; without it the checks for absence would prove
    // little.
    EXPECT_TRUE(side.remembers(key_of(1)));
    side.add(SRTP_INCOMING, key_of(101));
    EXPECT_FALSE(side.remembers(key_of(1)));
    EXPECT_TRUE(side.remembers(key_of(101)));
    pjmedia_transport_srtp_stop(side.transport);
    EXPECT_FALSE(side.remembers(key_of(101)));

    // A start that fails leaves nothing either.
    const bytes good = key_of(1), bad(16);
    // The good key comes first, and the bad one, 16 bytes long, makes the start fail. What was
    // taken from the first has to be undone as well.
    const srtp_crypto cryptos[] = {{.key = good, .participant = "peer"}, {.key = bad, .participant = "other"}};
    EXPECT_EQ(pjmedia_transport_srtp_start(side.transport, cryptos), PJMEDIA_SRTP_EINKEYLEN);
    EXPECT_FALSE(side.remembers(good));
}

TEST(TransportSrtp, NewSsrcsOfTheSameKeysKeepTheSession)
{
    srtp_side side;
    side.add(SRTP_OUTGOING, key_of(1), "self");
    side.add(SRTP_INCOMING, key_of(1), "peer");
    const bytes packet = side.protect(rtp_packet(1));
    side.receive(packet);
    // The same key with another SSRC changes only who is let in: packet 2 is dropped because its
    // SSRC is no longer listed.
    side.add(SRTP_INCOMING, key_of(1), "peer", SSRC + 1);
    EXPECT_TRUE(side.receive(side.protect(rtp_packet(2))).empty());
    side.add(SRTP_INCOMING, key_of(1), "peer", SSRC);
    // The packet from the beginning again. The replay window still has number 1, though the SSRCs
    // changed twice in between.
    side.receive(packet);
    EXPECT_EQ(side.stats().rx_duplicates, 1u) << "a new session would not know the packet";
}

TEST(TransportSrtp, NumbersMayWrapRightAfterAChangeOfKeys)
{
    srtp_side side;
    side.add(SRTP_OUTGOING, key_of(1), "self");
    side.add(SRTP_INCOMING, key_of(1), "peer");
    // The sender steps from 65535 to 2 and so to rollover counter 1. The receiver sees 2 as its
    // first packet and cannot know of the wrap; a guess of 0 alone would fail the tag, which
    // covers the counter.
    side.protect(rtp_packet(65'535));  // lost
    for (const uint16_t seq : {2, 3}) {
        const bytes packet = rtp_packet(seq);
        EXPECT_EQ(side.receive(side.protect(packet)), packet) << seq;
    }
}

/// For as long as nobody wants a picture, the relay keeps it to itself.
TEST(TransportSrtp, AStreamThatWasHeldBackForLongComesAgain)
{
    for (const bool is_first : {false, true}) {
        srtp_side side;
        side.add(SRTP_OUTGOING, key_of(1), "self");
        side.add(SRTP_INCOMING, key_of(1), "peer");
        const bytes early = side.protect(rtp_packet(1));
        if (!is_first)
            side.receive(early);
        // Each turn passes 65535 once, between 60000 and 10, so the sender ends at rollover
        // counter 5 while the receiver has seen none of it. The steps stay below 32768, beyond
        // which a jump would be taken for a step back.
        constexpr int TURNS = 5;
        for (int i = 0; i < TURNS; i++)
            for (const uint16_t seq : {30'000, 60'000, 10})
                side.protect(rtp_packet(seq));
        uint16_t seq = 20;
        // Packets from 20 on are tried until one passes; 40 only ends the loop if none does. At
        // most four may be refused, one fewer than the turns that were missed.
        while (side.receive(side.protect(rtp_packet(seq))).empty() && seq < 40)
            seq++;
        EXPECT_LT(seq, 20 + TURNS) << is_first;
        EXPECT_FALSE(side.receive(side.protect(rtp_packet(50))).empty()) << is_first;
    }
}

TEST(TransportSrtp, ARefusedKeyLeavesTheGoodOneInPlace)
{
    srtp_side side;
    side.add(SRTP_OUTGOING, key_of(1), "self");
    side.add(SRTP_INCOMING, key_of(1), "peer");
    // The refusal must come before the old session is let go, otherwise packet 1 below would find
    // no key.
    EXPECT_EQ(side.add(SRTP_INCOMING, bytes(16), "peer"), PJMEDIA_SRTP_EINKEYLEN);
    EXPECT_FALSE(side.receive(side.protect(rtp_packet(1))).empty());
}

TEST(TransportSrtp, RelayTellsTheRolloverCounterOfStreamsThatItHeldBack)
{
    for (const bool is_first : {false, true}) {
        srtp_side side;
        side.add(SRTP_OUTGOING, key_of(1), "self");
        side.add(SRTP_INCOMING, key_of(1), "peer");
        EXPECT_EQ(pjmedia_transport_srtp_update_trov_roc(side.transport, SSRC, 0), PJ_SUCCESS) << "nothing new";
        const bytes early = side.protect(rtp_packet(1));
        if (!is_first)
            side.receive(early);
        // 60000 to 20000 and 50000 to 10000 each pass 65535, which brings the sender's counter to
        // 2.
        for (const uint16_t seq : {30'000, 60'000, 20'000, 50'000, 10'000})  // two turns
            side.protect(rtp_packet(seq));
        const bytes late = rtp_packet(10'001);
        const bytes protected_late = side.protect(late);
        // The receiver does not know of the two wraps, so the tag does not match. The same packet
        // passes once the counter is told, so the refusal has not used up its number.
        EXPECT_TRUE(side.receive(protected_late).empty()) << is_first;

        EXPECT_EQ(pjmedia_transport_srtp_update_trov_roc(side.transport, SSRC, 2), PJ_SUCCESS) << is_first;
        EXPECT_EQ(side.receive(protected_late), late) << is_first;
        uint32_t roc = 0;
        EXPECT_EQ(pjmedia_transport_srtp_get_roc(side.transport, SSRC, &roc), PJ_SUCCESS);
        EXPECT_EQ(roc, 2u);
        // The counter may not go back, and an SSRC without an incoming stream is not found.
        // Neither refusal harms the stream, as 10002 shows.
        EXPECT_EQ(pjmedia_transport_srtp_update_trov_roc(side.transport, SSRC, 1), PJ_ETOOSMALL);
        EXPECT_EQ(pjmedia_transport_srtp_update_trov_roc(side.transport, SSRC + 1, 1), PJ_ENOTFOUND);
        EXPECT_FALSE(side.receive(side.protect(rtp_packet(10'002))).empty()) << is_first;
    }
}

TEST(TransportSrtp, RtcpWithTheRelayHasItsOwnKeys)
{
    srtp_side side;
    side.add(SRTP_OUTGOING, key_of(1), "self");
    const bytes nack = rtcp_packet(PJMEDIA_HBH_SSRC);
    // The key for media does not serve PJMEDIA_HBH_SSRC. The sends are repeated because a refused
    // one has to give back what it took, or the packet after them might not go out.
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(side.transport->op->send_rtcp(side.transport, nack.data(), nack.size()), PJ_ENOTFOUND);
    EXPECT_FALSE(side.protect(rtp_packet(1)).empty()) << "no buffer was lost";

    const bytes key = key_of(2);
    const srtp_crypto crypto = {.key = key, .participant = "local", .ssrcs = {PJMEDIA_HBH_SSRC}, .ssrc_count = 1};
    // One call sets both directions: the same crypto protects the NACK and opens it again.
    ASSERT_EQ(pjmedia_transport_srtp_add_contexts_for_hbh_srtcp(side.transport, crypto), PJ_SUCCESS);
    EXPECT_FALSE(side.protect(rtp_packet(2)).empty()) << "media go on with their own keys";
    const bytes protected_nack = side.protect_rtcp(nack);
    EXPECT_EQ(side.receive_rtcp(protected_nack), nack);
    srtcp_counters counters = side.hbh_counters();
    // The five refused sends are not counted. The bytes are those of the protected packet, with
    // what SRTCP adds.
    EXPECT_EQ(counters.tx_nack, 1u);
    EXPECT_EQ(counters.rx_nack, 1u);
    EXPECT_EQ(counters.tx_bytes, protected_nack.size());
    EXPECT_EQ(counters.rx_bytes, protected_nack.size());

    // New keys for what comes in: what goes out keeps the old ones.
    const bytes new_key = key_of(3);
    srtp_crypto changed = crypto;
    changed.key = new_key;
    ASSERT_EQ(pjmedia_transport_srtp_reset_contexts_for_hbh_srtcp(side.transport, changed, true, false), PJ_SUCCESS);
    // Sent with the second key and checked with the third, so it counts as failed. Once both
    // directions are deleted there is no key to check with, and a packet counts as dropped
    // instead.
    EXPECT_TRUE(side.receive_rtcp(side.protect_rtcp(nack)).empty());
    EXPECT_EQ(side.hbh_counters().rx_failed, 1u);
    pjmedia_transport_srtp_delete_contexts_for_hbh_srtcp(side.transport, true, true);
    EXPECT_TRUE(side.receive_rtcp(protected_nack).empty());
    EXPECT_EQ(side.hbh_counters().rx_dropped, 1u);
}

TEST(TransportSrtp, RefusesKeysThatItCannotUse)
{
    srtp_side side;
    const bytes key = key_of(1);
    const bytes short_key(16);
    // The suite has to be a full, known name; the last two cases leave it at its default. An empty
    // participant is reported with the same status as a key of the wrong length.
    struct {
        srtp_crypto crypto;
        pj_status_t status;
    } const cases[] = {
        {{.key = key, .suite = "", .participant = "peer"}, PJMEDIA_SRTP_ENOTSUPCRYPTO},
        {{.key = key, .suite = "AES_CM_128", .participant = "peer"}, PJMEDIA_SRTP_ENOTSUPCRYPTO},
        {{.key = short_key, .participant = "peer"}, PJMEDIA_SRTP_EINKEYLEN},
        {{.key = key, .participant = ""}, PJMEDIA_SRTP_EINKEYLEN},
    };
    for (const auto& [crypto, status] : cases)
        EXPECT_EQ(pjmedia_transport_srtp_add(side.transport, crypto), status) << crypto.suite;

    // Nor is a transport made that is to have such keys, or must have some and gets none.
    pjmedia_transport* transport = nullptr;
    pjmedia_srtp_setting setting;
    setting.use = PJMEDIA_SRTP_MANDATORY;
    EXPECT_EQ(pjmedia_transport_srtp_create(side.endpoint, &side.network, &setting, {}, &transport, nullptr),
              PJMEDIA_SRTP_ESDPREQCRYPTO);
    setting.cryptos = {&cases[2].crypto, 1};
    EXPECT_EQ(pjmedia_transport_srtp_create(side.endpoint, &side.network, &setting, {}, &transport, nullptr),
              PJMEDIA_SRTP_EINKEYLEN);
}

TEST(TransportSrtp, FirstOfTwoUsersGetsThePacketsUntilBothAreGone)
{
    srtp_side side;
    side.add(SRTP_OUTGOING, key_of(1), "self");
    side.add(SRTP_INCOMING, key_of(1), "peer");
    // No callbacks are given, so a packet that went to this user would not show up in received.
    const pjmedia_transport_user second;
    EXPECT_EQ(side.transport->op->attach(side.transport, &second, 15, SSRC, nullptr), PJ_SUCCESS);
    side.network.attach_status = PJ_ETOOMANY;
    EXPECT_EQ(side.transport->op->attach(side.transport, &second, 15, SSRC, nullptr), PJ_ETOOMANY);
    // The network counted the failed attach too. Taking it back leaves two users, one detach
    // leaves one, and the destroy below brings the count to 0.
    side.network.attached--;

    side.transport->op->detach(side.transport, nullptr, 15, 0);
    EXPECT_FALSE(side.receive(side.protect(rtp_packet(1))).empty());

    // The end takes the last user off the member, which others may go on using.
    side.transport->op->destroy(std::exchange(side.transport, nullptr));
    EXPECT_FALSE(side.network.attached_user());
    EXPECT_TRUE(side.network.is_destroyed);
}

TEST(TransportSrtp, DetachWaitsForTheCallbackThatIsRunning)
{
    srtp_side side;
    side.add(SRTP_OUTGOING, key_of(1), "self");
    side.add(SRTP_INCOMING, key_of(1), "peer");
    // The first user gets the packets, so side has to go before the slow one can have them.
    side.transport->op->detach(side.transport, &side, 15, 0);

    struct slow_user {
        fake_network* network;
        std::atomic<bool> is_inside{false};
        std::atomic<bool> is_done{false};
    } user = {&side.network};
    const pjmedia_transport_user record = {.user_data = &user,
                                           .rtp_cb = [](void* data, uint8_t*, size_t, uint8_t, uint32_t) {
                                               auto* self = static_cast<slow_user*>(data);
                                               self->is_inside = true;
                                               self->is_inside.notify_all();
                                               // Stays inside until the transport has detached from
                                               // the network. If detach() waited for the callback
                                               // first and left the network afterwards, both would
                                               // wait for ever.
                                               while (self->network->attached_user())
                                                   std::this_thread::yield();
                                               self->is_done = true;
                                           }};
    side.transport->op->attach(side.transport, &record, 15, SSRC, nullptr);
    std::thread worker([&, packet = side.protect(rtp_packet(1))] { side.network.deliver_rtp(packet); });
    // Detaches only when the callback is certainly running; earlier, there might be nothing to
    // wait for.
    user.is_inside.wait(false);
    side.transport->op->detach(side.transport, &user, 15, 0);
    // is_done is set last in the callback, so it tells that detach() did not return early. A real
    // user may free its data right after that.
    EXPECT_TRUE(user.is_done);
    worker.join();
}

TEST(TransportSrtp, ThreadsSendReceiveAndChangeKeysAtOnce)
{
    srtp_side side({.old_key_valid_threshold = 2000});
    side.add(SRTP_OUTGOING, key_of(1), "self");
    side.add(SRTP_INCOMING, key_of(1), "peer");
    std::atomic<bool> stop{false};
    std::thread sender([&] {
        // received and network.sent have no lock, so only this thread may call protect() and
        // receive(). A packet that falls between the changes of the two directions may be dropped,
        // which the loop does not mind.
        for (uint16_t seq = 1; !stop; ++seq)
            side.receive(side.protect(rtp_packet(seq)));
    });
    for (uint8_t round = 0; round < 100; ++round) {
        srtp_release_old_contexts(side.transport);
        side.add(SRTP_OUTGOING, key_of(round), "self");
        side.add(SRTP_INCOMING, key_of(round), "peer");
        side.stats();
    }
    // Both directions have the same key after the last round, so a packet can get through even if
    // the sender thread started late. Stopping before that could end the test without a single one
    // accepted.
    while (side.stats().rx_accepted_packets == 0)
        std::this_thread::yield();
    stop = true;
    sender.join();
}

TEST(SrtpErrors, HaveTexts)
{
    EXPECT_STREQ(pjmedia_srtp_strerror(7), "authentication failure");
    // A number without a text of its own gets one that names it.
    EXPECT_STREQ(pjmedia_srtp_strerror(25), "Unknown libsrtp error 25");
}
