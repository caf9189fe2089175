/*
 * Gives each test peer a session tied to a sender in the same object, so that a report built from
 * one peer's session can be handed to the read() of another.
 */
#pragma once

/// One end of an RTCP exchange, with a sender of its own.

#include <vector>

#include <pjmedia/rtcp.h>

constexpr uint32_t RTCP_TEST_CLOCK_RATE = 48000;

inline pjmedia_rtcp_setting rtcp_test_setting(uint32_t ssrc)
{
    pjmedia_rtcp_setting setting;
    pjmedia_rtcp_setting_default(&setting);
    setting.clock_rate = RTCP_TEST_CLOCK_RATE;
    // At 48000 Hz, 960 samples last 20 ms, and receive() moves the timestamp on by as much for
    // each number.
    setting.samples_per_frame = 960;
    setting.ssrc = ssrc;
    return setting;
}

struct rtcp_peer {
    rtcp_peer(const pjmedia_rtcp_setting& setting, uint32_t peer_ssrc)
    {
        session.peer_ssrc = peer_ssrc;
        pjmedia_rtcp_sender_init(&sender, &setting);
        pjmedia_rtcp_session_setup(&session, &setting, &sender, false);
        pjmedia_rtcp_session_reset_stats(&session);
    }
    // The session is set up with the address of sender, so a copied session would still use the
    // sender of the first peer.
    rtcp_peer(const rtcp_peer&) = delete;

    /// An audio packet of 100 bytes.
    void receive(uint16_t seq)
    {
        const pjmedia_rtcp_rx_packet packet{.seq = seq, .rtp_ts = seq * 960u, .payload_size = 100, .update_lost = true};
        pjmedia_rtcp_update_rx_rtp(&session, &packet);
    }
    void read(std::vector<uint8_t> compound, uint32_t features = 0, bool is_video = false)
    {
        pjmedia_rtcp_parse_compound(&session, compound.data(), compound.size(), false, is_video, features);
    }

    pjmedia_rtcp_sender sender;
    pjmedia_rtcp_session session;
};
