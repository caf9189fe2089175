/// What RTP headers and RTCP reports cost.

#include <cstring>

#include <pj/pool.h>
#include <pj/time.h>
#include <pjmedia/rtp.h>
#include <pjmedia/rtp_extenders.h>
#include <srtp2/srtp.h>

#include "testing/bench/bench.h"

/// A packet's header with three extensions, written and read, beside what it takes to protect the packet.
BENCH(rtp_packet)
{
    constexpr size_t PAYLOAD_SIZE = 1200;
    constexpr int64_t ROUNDS = 100'000;
    pj_caching_pool factory;
    pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
    pj_pool_t* pool = pj_pool_create(&factory, "bench", 4096, 4096);

    pjmedia_rtp_session sender, receiver;
    // Sender and receiver have a session each, so the sequence numbers that one gives out and the
    // other checks don't mix.
    pjmedia_rtp_session_setup(&sender, 111, 5, 0, nullptr);
    pjmedia_rtp_session_setup(&receiver, 111, 6, 0, nullptr);
    const pj_timestamp start = pj_now();
    pjmedia_rtp_extender *frame_info = nullptr, *offset = nullptr, *piggyback = nullptr;
    media_frame_info_extender_create(pool, &frame_info);
    short_offset_extender_create(pool, 90'000, 0, &start, true, false, &offset);
    audio_piggyback_extender_create(pool, &piggyback);
    for (pjmedia_rtp_extender* extender : {frame_info, offset, piggyback})
        pjmedia_rtp_session_add_extender(&sender, extender, pool);

    // Aligned because libsrtp works on 32-bit words. The extra bytes hold the header with its
    // extensions and the tag that protection appends.
    alignas(4) uint8_t packet[PAYLOAD_SIZE + 100] = {};
    size_t size = 0;
    const auto write_and_read = [&] {
        const void* header = nullptr;
        size_t header_size = 0;
        pjmedia_rtp_get_header_size(&sender);
        // The payload type -1 takes the session's own, 111. The step of 3000 ticks is a thirtieth
        // of a second at 90,000 Hz.
        pjmedia_rtp_encode_rtp(&sender, -1, false, PAYLOAD_SIZE, 3000, &header, &header_size);
        std::memcpy(packet, header, header_size);
        size = header_size + PAYLOAD_SIZE;
        // Works on the copy in the packet, so it has to follow the copying and needs the full
        // size.
        pjmedia_rtp_update_header_ext(&sender, packet, size);

        pjmedia_rtp_ext_info info;
        pjmedia_rtp_packet received;
        rtp_seq_status status;
        pjmedia_rtp_decode_rtp(&receiver, packet, size, &info, &received);
        pjmedia_rtp_session_update2(&receiver, received.header, &status, true);
        bench_keep(info.frame_info);
    };
    // Has to run before the protection is measured, which takes the packet and its size from the
    // last round here.
    const double ours = bench_nanoseconds(write_and_read, ROUNDS);

    uint8_t key[SRTP_MAX_KEY_LEN] = {1};
    srtp_policy_t policy = {};
    policy.ssrc.type = ssrc_any_outbound;
    policy.key = key;
    srtp_crypto_policy_set_aes_cm_128_hmac_sha1_32(&policy.rtp);
    srtp_crypto_policy_set_rtcp_default(&policy.rtcp);
    srtp_t protection = nullptr;
    srtp_init();
    srtp_create(&protection, &policy);
    uint16_t seq = 0;
    const auto protect = [&] {
        // libsrtp refuses to protect the same sequence number twice, so each round needs a new
        // one. The 100,000 rounds pass 65,535 once, which it takes for an ordinary wrap.
        write_be16(packet + 2, ++seq);
        // Protecting adds the length of the tag to this variable, so each round starts from the
        // plain size.
        int length = static_cast<int>(size);
        srtp_protect(protection, packet, &length);
    };
    // The headers may take a tenth of the time of the protection: if that takes 2000 ns, 200 ns
    // are allowed.
    bench_report("RTP packet with three extensions, written and read", ours, bench_at_most,
                 bench_nanoseconds(protect, ROUNDS) / 10, "ns");
    srtp_dealloc(protection);
    srtp_shutdown();
    pj_pool_release(pool);
    pj_caching_pool_destroy(&factory);
}
