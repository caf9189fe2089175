/// The tables of RTCP sessions.

#include <pjmedia/rtcp_registrar.h>

#include <string>

#include <gtest/gtest.h>

#include <pj/status.h>
#include <pj/string.h>
#include <testing/test_pool.h>

#include "rtcp_peer.h"

namespace {

// The registrar's calls take no handle, so its tables are shared by the whole process and are
// built and taken down around each test. The destructor's body runs before pool_ is destroyed, so
// the tables go before the memory they were given.
class RtcpRegistrar : public testing::Test {
protected:
    RtcpRegistrar() { EXPECT_EQ(pjmedia_rtcp_registrar_init(pool_), PJ_SUCCESS); }
    ~RtcpRegistrar() override { pjmedia_rtcp_registrar_destroy(); }

    static pjmedia_rtcp_setting setting_of(const std::string& jid, uint32_t ssrc = 1)
    {
        pjmedia_rtcp_setting setting = rtcp_test_setting(ssrc);
        pj_strncpy_status(setting.peer_name, sizeof setting.peer_name, jid.c_str());
        return setting;
    }

    test_pool pool_;
};

}  // namespace

TEST_F(RtcpRegistrar, FreedPlacesAreTakenAgain)
{
    pjmedia_rtcp_session* sessions[PJMEDIA_RTCP_MAX_SESSIONS];
    for (size_t i = 0; i < PJMEDIA_RTCP_MAX_SESSIONS; i++) {
        const pjmedia_rtcp_setting setting = setting_of("peer" + std::to_string(i));
        ASSERT_EQ(pjmedia_rtcp_registrar_register(&setting, true, 0, &sessions[i]), PJ_SUCCESS);
    }
    const pjmedia_rtcp_setting setting = setting_of("another");
    pjmedia_rtcp_session* session;
    // Every place of this table is taken, but the call with false goes to the table of video
    // sessions, which has places of its own.
    EXPECT_EQ(pjmedia_rtcp_registrar_register(&setting, true, 0, &session), PJ_ETOOMANY);
    EXPECT_EQ(pjmedia_rtcp_registrar_register(&setting, false, 0, &session), PJ_SUCCESS);

    // Taking out an unknown name succeeds but frees nothing, as the next call shows.
    EXPECT_EQ(pjmedia_rtcp_registrar_unregister(true, "nobody", 0), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_rtcp_registrar_register(&setting, true, 0, &session), PJ_ETOOMANY);
    EXPECT_EQ(pjmedia_rtcp_registrar_unregister(true, "peer5", 0), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_rtcp_registrar_register(&setting, true, 0, &session), PJ_SUCCESS);
    // The freed place itself is handed out again, so an old pointer to the session of peer5 now
    // leads to another peer.
    EXPECT_EQ(session, sessions[5]);
    EXPECT_STREQ(session->peer_name, "another");
}

TEST_F(RtcpRegistrar, MovedSessionKeepsWhatItKnows)
{
    pjmedia_rtcp_sender sender;
    EXPECT_EQ(pjmedia_rtcp_registrar_get_video_sender(0, &sender), PJ_ENOTREADY);
    EXPECT_EQ(pjmedia_rtcp_registrar_get_video_sender(2, &sender), PJ_EINVAL);

    const pjmedia_rtcp_setting low = setting_of("peer", 10);
    const pjmedia_rtcp_setting high = setting_of("peer", 20);
    pjmedia_rtcp_session* first;
    ASSERT_EQ(pjmedia_rtcp_registrar_register(&low, false, 0, &first), PJ_SUCCESS);
    // Number 3 is missing. From 1 to 5 there are four steps, which is the expected count checked
    // after the move, with one of them lost.
    for (const uint16_t seq : {1, 2, 4, 5}) {
        const pjmedia_rtcp_rx_packet packet{.seq = seq, .update_lost = true};
        pjmedia_rtcp_update_rx_rtp(first, &packet);
    }
    // The length 3 counts 32-bit words less one, so the packet has 16 bytes: 8 of header and SSRC,
    // 5 of the CNAME item and 3 zeros that end and pad the chunk.
    uint8_t sdes[] = {0x81, 202, 0, 3, 0, 0, 0, 9, 1, 3, 'a', 'b', 'c', 0, 0, 0};
    pjmedia_rtcp_parse_compound(first, sdes, sizeof sdes, false, true, 0);

    pjmedia_rtcp_session* moved;
    EXPECT_EQ(pjmedia_rtcp_registrar_remap_session("peer", &high, 0, 0, &moved), PJ_EINVAL);
    EXPECT_EQ(pjmedia_rtcp_registrar_remap_session("peer", &high, 1, 0, &moved), PJ_ENOTFOUND);
    ASSERT_EQ(pjmedia_rtcp_registrar_remap_session("peer", &high, 0, 1, &moved), PJ_SUCCESS);
    EXPECT_EQ(moved->stat.rx.lost, 1u);
    EXPECT_EQ(moved->reception.loss_ring.expected, 4u);
    EXPECT_EQ(moved->sender->ssrc, 20u);
    EXPECT_EQ(pj_str_view(moved->peer_sdes.cname), "abc");
    // The text lies inside the session, so a plain copy would leave this pointer in the old place.
    EXPECT_EQ(moved->peer_sdes.cname.ptr, moved->peer_sdes_text);

    EXPECT_EQ(pjmedia_rtcp_registrar_remap_session("peer", &high, 0, 1, &moved), PJ_ENOTFOUND);
    ASSERT_EQ(pjmedia_rtcp_registrar_get_video_sender(0, &sender), PJ_SUCCESS);
    // The sender of index 0 stays after its session has moved away.
    EXPECT_EQ(sender.ssrc, 10u);
}

TEST_F(RtcpRegistrar, RelaySessionIsMadeAnewEachTime)
{
    const pjmedia_rtcp_setting setting = setting_of("relay");
    pjmedia_rtcp_session* session;
    ASSERT_EQ(pjmedia_rtcp_registrar_get_hbh_srtp_rtcp_session(&setting, &session), PJ_SUCCESS);
    // A mark that must be gone after the second call, while the lock has to be there again.
    session->peer_ssrc = 5;
    ASSERT_EQ(pjmedia_rtcp_registrar_get_hbh_srtp_rtcp_session(&setting, &session), PJ_SUCCESS);
    EXPECT_EQ(session->peer_ssrc, 0u);
    EXPECT_NE(session->lock, nullptr);
}
