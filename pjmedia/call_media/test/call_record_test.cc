/// What a video call leaves for later ones.

#include "call_record.h"

#include <pjmedia/transport_p2p.h>

#include "pjmedia/streams/test/video_call.h"

TEST(CallRecord, TellsHowFastTheVideoWent)
{
    test_video_call ends;
    ends.begin(PJMEDIA_FORMAT_VP8);
    ends.run(3000);

    simulated_call& call = ends.media_call();
    call.is_video_call = true;
    // Both ends of one video are put into a single call: the own stream at index 0, the other
    // end's at index 1.
    call.add("100@@", 1).media.vid_stream_slot[0].vid_stream = ends.alice.own;
    call.add("200@@", 2).media.vid_stream_slot[0].vid_stream = ends.alice.other;
    ko_detailed_transport_record record;
    EXPECT_EQ(make_call_transport_record(&call.context, &record), PJ_ENOTFOUND) << "there is no transport";

    ASSERT_EQ(
        ko_transport_p2p_create({.endpoint = ends.endpoint(), .system_context = &call.context}, &call.media.transport),
        PJ_SUCCESS);
    pj_sockaddr address;
    pj_sockaddr_init(PJ_AF_INET, &address, "198.51.100.1", 0);
    ko_transport_set_rte_address(call.media.transport, address);
    ko_candidate peer;
    pj_sockaddr_init(PJ_AF_INET, &peer.address, "203.0.113.7", 5000);
    ko_transport_p2p_add_remote_candidates(call.media.transport, &peer, 1);

    EXPECT_EQ(make_call_transport_record(&call.context, &record), PJ_SUCCESS);
    // The hash is that of the address as text, without a port: the peer's 5000 leaves no trace in
    // it.
    EXPECT_EQ(record.self_ip_hash, ko_history_hash("198.51.100.1"));
    EXPECT_EQ(record.peer_ip_hash, ko_history_hash("203.0.113.7"));
    pjmedia_rtcp_stat sent;
    EXPECT_EQ(pjmedia_vid_stream_get_rtcp_stat(ends.alice.own, &sent), PJ_SUCCESS);
    // The video ran for 3 s, so 375,000 octets sent would mean 1,000,000 bits per second, give or
    // take 10,000.
    EXPECT_NEAR(record.video_tx_bitrate, sent.sent.octets * 8.0 / 3, 10'000);
    EXPECT_NEAR(record.video_rx_bitrate, record.video_tx_bitrate, record.video_tx_bitrate / 4.0);
    EXPECT_EQ(record.video_tx_loss, 0);
    EXPECT_EQ(record.min_rtt, 1);
    // The transport was created on the endpoint of `ends`, so it has to go before `ends` does.
    ko_transport_p2p_destroy(call.media.transport);
}
