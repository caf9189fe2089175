/// RTCP with the relay server.

#include <pjmedia/hbh_srtp_relay.h>

#include <atomic>
#include <cstring>
#include <vector>

#include <gtest/gtest.h>
#include <ko/callbacks.h>
#include <pj/big_endian.h>
#include <pj/status.h>
#include <pjmedia/event.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtcp_registrar.h>
#include <pjmedia/transport.h>

#include "testing/test_pool.h"

namespace {

/// Keeps who attached.
struct fake_transport : pjmedia_transport {
    // Offers attach and detach only, so the code that is tested can't use any other operation on
    // it.
    fake_transport()
    {
        // Static because op keeps pointing to it after the constructor has returned.
        static constexpr pjmedia_transport_op OPERATIONS = {
            .attach =
                [](pjmedia_transport* self, const pjmedia_transport_user* new_user, uint8_t, uint32_t, int* token) {
                    // The first attach gives token 1, and detach subtracts the token it gets.
                    // After one attach the count is back at 0 only if that same token was handed
                    // back.
                    static_cast<fake_transport*>(self)->user = *new_user;
                    *token = ++static_cast<fake_transport*>(self)->attached;
                    return PJ_SUCCESS;
                },
            .detach = [](pjmedia_transport* self, void*, uint8_t,
                         int token) { static_cast<fake_transport*>(self)->attached -= token; },
        };
        op = &OPERATIONS;
    }
    // Takes the packet by value, so the callback gets bytes of its own that it may change.
    // Something must have attached before, or there is no callback to call.
    void deliver(std::vector<uint8_t> packet) { user.rtcp_cb(user.user_data, packet.data(), packet.size(), false, 1); }

    pjmedia_transport_user user;
    int attached = 0;
};

/// The relay misses packet 1000 and the third after it.
std::vector<uint8_t> nack(uint32_t media_ssrc)
{
    // Version 2 with format 1 in type 205 is a generic NACK, and length 3 means (3 + 1) * 4 = 16
    // bytes. The last two bytes are a bit mask of the packets after 1000: bit 0 stands for 1001,
    // so 4, which is bit 2, stands for 1003.
    std::vector<uint8_t> packet = {0x81, 205, 0, 3, 0, 0, 0, 1, 0, 0, 0, 0, 1000 >> 8, 1000 & 0xFF, 0, 4};
    write_be32(&packet[8], media_ssrc);
    return packet;
}

// The nack is a plain field, readable only once count has risen.
struct nack_receiver {
    pjmedia_event_nack nack;
    std::atomic<int> count{0};
};

pj_status_t on_event(const pjmedia_event* event, void* user_data)
{
    auto* receiver = static_cast<nack_receiver*>(user_data);
    // Stored before the count goes up, since the waiting test reads it as soon as it sees the new
    // count.
    receiver->nack = pjmedia_event_get_data<PJMEDIA_EVENT_NACK_RECEIVED>(event);
    ++receiver->count;
    receiver->count.notify_all();
    return PJ_SUCCESS;
}

}  // namespace

TEST(HbhSrtpRelay, TellsAStreamWhichOfItsPacketsTheRelayMisses)
{
    constexpr uint32_t SSRC = 0x1234;
    test_pool pool;
    // The event manager and the registrar come before the state that relies on them, and they go
    // after it at the end.
    ASSERT_EQ(pjmedia_event_mgr_create(pool, 0, nullptr), PJ_SUCCESS);
    ASSERT_EQ(pjmedia_rtcp_registrar_init(pool), PJ_SUCCESS);
    hbh_srtp_relay_state state;
    ASSERT_EQ(hbh_srtp_relay_init(pool, &state), PJ_SUCCESS);
    fake_transport transport;
    // The second call succeeds but finds the session attached already, so the transport sees a
    // single attach.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(create_and_attach_hbh_srtp_rtcp_session(&transport, &state), PJ_SUCCESS);
    EXPECT_EQ(transport.attached, 1);

    // Only its address matters, as the mark by which events are matched to the subscriber. It
    // never needs a value.
    int stream;
    nack_receiver receiver;
    pjmedia_event_subscribe(nullptr, on_event, &receiver, &stream);
    EXPECT_EQ(hbh_srtp_fb_subscribe(SSRC, &stream), PJ_SUCCESS);
    transport.deliver(nack(SSRC + 1));  // nobody's
    // Its length field promises 12 bytes and there are 11. The next packet is complete, but its
    // type is not that of a NACK.
    transport.deliver({0x80, 205, 0, 2, 0, 0, 0, 1, 0, 0, 0});
    transport.deliver({0x80, 200, 0, 2, 0, 0, 0, 1, 0, 0, 0, 0});
    transport.deliver(nack(SSRC));
    // Returns at once if the event has already come, otherwise it waits without a time limit. An
    // exact count of 1 then shows that the packets before raised none.
    receiver.count.wait(0);
    EXPECT_EQ(receiver.count, 1);
    EXPECT_EQ(receiver.nack.media_ssrc, SSRC);
    ASSERT_EQ(receiver.nack.count, 2);
    EXPECT_EQ(receiver.nack.seq[0], 1000);
    EXPECT_EQ(receiver.nack.seq[1], 1003);

    // What it can take: 0x20000 * 2^2 bits per second.
    transport.deliver({0x8F, 206, 0, 5, 0, 0, 0, 1, 0, 0, 0, 0, 'R', 'E', 'M', 'B', 1, 0x0A, 0, 0, 0, 0, 0, 1});
    uint32_t bitrate = 0;
    // The result can be read right after deliver(), without waiting as for the NACK. The bytes
    // 0x0A 0 0 hold a six-bit exponent of 2 and an 18-bit mantissa of 0x20000, which makes
    // 524,288.
    EXPECT_EQ(hbh_srtp_get_remb(state.session, &bitrate), PJ_SUCCESS);
    EXPECT_EQ(bitrate, 0x80000u);

    // The stream that it holds back.
    transport.deliver({0x89, 205, 0, 5, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0x77, 0x20, 1, 0, 3, 0, 0, 0, 4});
    pjmedia_stream_pause_list held_back;
    EXPECT_EQ(hbh_srtp_get_stream_pause_stats(hbh_srtp_relay_session(state), &held_back), PJ_SUCCESS);
    ASSERT_EQ(held_back.count, 1u);
    EXPECT_EQ(held_back.entries[0].ssrc, 0x77u);

    // Detached first, so that no packet can reach the session while it is cleaned up.
    detach_hbh_srtp_from_transport(&transport, &state);
    EXPECT_EQ(transport.attached, 0);
    pjmedia_event_unsubscribe(nullptr, on_event, &receiver, &stream);
    hbh_srtp_relay_cleanup(&state);
    pjmedia_rtcp_registrar_destroy();
    pjmedia_event_mgr_destroy(nullptr);
}

TEST(HbhSrtpRelay, HasRoomForSoManyStreams)
{
    constexpr uint32_t ROOM = 189;
    int stream;
    for (uint32_t ssrc = 1; ssrc <= ROOM; ++ssrc)
        EXPECT_EQ(hbh_srtp_fb_subscribe(ssrc, &stream), PJ_SUCCESS);
    // No state is passed to these functions, so the table is shared by the whole process and each
    // entry made here has to be removed again.
    EXPECT_EQ(hbh_srtp_fb_subscribe(ROOM + 1, &stream), PJ_ETOOMANY);
    // An SSRC that is known keeps its entry, so this works although the table is full.
    EXPECT_EQ(hbh_srtp_fb_subscribe(5, &stream), PJ_SUCCESS) << "again";
    for (uint32_t ssrc = 1; ssrc <= ROOM; ++ssrc)
        EXPECT_EQ(hbh_srtp_fb_unsubscribe(ssrc), PJ_SUCCESS);
    // The second subscription for 5 wasn't counted: one unsubscribe in the loop was enough to
    // remove it.
    EXPECT_EQ(hbh_srtp_fb_unsubscribe(5), PJ_ENOTFOUND);
}

TEST(HbhSrtpRelay, MakesNoKeyWithoutItsSecretsOrAHost)
{
    ko_hbh_keys keys;
    // Having no secrets is not an error; there is just no key, which its length of 0 tells.
    EXPECT_EQ(derive_hbh_srtp_key(&keys), PJ_SUCCESS);
    EXPECT_EQ(keys.srtcp_key_len, 0u);

    keys.master_salt_len = sizeof keys.master_salt;
    keys.master_key_len = sizeof keys.master_key;
    // Now there are secrets but no callback to derive from them. The key length must stay 0, so
    // that nobody takes the buffer for a key.
    EXPECT_EQ(derive_hbh_srtp_key(&keys), PJ_EINVAL);
    EXPECT_EQ(keys.srtcp_key_len, 0u);

    foundation_callbacks host;
    host.derive_sfu_key = [](const uint8_t*, size_t, const uint8_t*, size_t, const char*, size_t, uint8_t* out,
                             size_t length, void*) {
        std::memset(out, 7, length);
        return PJ_SUCCESS;
    };
    foundation_set_callbacks(&host);
    EXPECT_EQ(derive_hbh_srtp_key(&keys), PJ_SUCCESS);
    EXPECT_EQ(keys.srtcp_key_len, 30u);
    // The last of the 30 bytes shows that the callback filled the whole key.
    EXPECT_EQ(keys.srtcp_key[29], 7);
    // The callbacks belong to the process, so an empty set is put back for the tests that follow.
    const foundation_callbacks none;
    foundation_set_callbacks(&none);
}
