/*
 * Gives figures a common SRTP workload: one fixed key, one SSRC and plain RTP headers. A bare
 * libsrtp session covers one direction, while a pjmedia transport is started with both. Either
 * then works on packets from bench_make_packet, whose sequence counter is shared by the whole
 * process.
 */
#pragma once

/// The SRTP library by itself, for figures that are compared with it.

#include <cstring>

#include <pj/big_endian.h>
#include <pjmedia/transport_srtp.h>
#include <srtp2/srtp.h>

constexpr uint32_t BENCH_SSRC = 0x1234;
constexpr int BENCH_PACKET_SIZE = 1200;
constexpr uint8_t BENCH_SRTP_KEY[PJMEDIA_SRTP_KEY_LENGTH] = {1, 2, 3};

/// The next packet of a stream.
inline void bench_make_packet(uint8_t* packet)
{
    static uint16_t seq = 0;
    packet[0] = 0x80;
    packet[1] = 96;
    // A fresh number each time, because libsrtp's replay check refuses a repeated one. Timestamp
    // and payload stay as the caller left them.
    write_be16(packet + 2, ++seq);
    write_be32(packet + 8, BENCH_SSRC);
}

inline srtp_t bench_make_srtp_session(srtp_ssrc_type_t direction, const uint8_t* with_key = BENCH_SRTP_KEY)
{
    uint8_t key[PJMEDIA_SRTP_KEY_LENGTH];
    // The policy wants a pointer to mutable bytes, so the constant key is copied.
    std::memcpy(key, with_key, sizeof key);
    srtp_policy_t policy = {};
    policy.ssrc.type = direction;
    policy.key = key;
    srtp_crypto_policy_set_aes_cm_128_hmac_sha1_32(&policy.rtp);
    srtp_crypto_policy_set_rtcp_default(&policy.rtcp);
    srtp_t session = nullptr;
    srtp_create(&session, &policy);
    return session;
}

/// Both directions with that key.
inline pj_status_t bench_start_srtp(pjmedia_transport* transport)
{
    const srtp_crypto cryptos[] = {
        {.direction = SRTP_OUTGOING,
         .key = BENCH_SRTP_KEY,
         .participant = "self",
         .ssrcs = {BENCH_SSRC},
         .ssrc_count = 1},
        {.direction = SRTP_INCOMING,
         .key = BENCH_SRTP_KEY,
         .participant = "peer",
         .ssrcs = {BENCH_SSRC},
         .ssrc_count = 1},
    };
    return pjmedia_transport_srtp_start(transport, cryptos);
}
