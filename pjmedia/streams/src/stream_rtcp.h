#pragma once

/// RTCP as streams of sound and of pictures have it in common.

#include <cstdint>

#include <pjmedia/rtcp.h>
#include <pjmedia/stream.h>

struct ko_trov_mcs;
struct rbwe;
struct rbwe_stream;
struct sender_bwe;
struct tfb_send_buffer;

/// A stream's name in RTCP: letters and digits in the shape of an address.
void make_cname(char (&cname)[20]);

/// The estimators of a stream; each may be none.
struct stream_estimators {
    rbwe* receive = nullptr;
    rbwe_stream* receive_stream = nullptr;
    sender_bwe* send = nullptr;
};

/// For a buffer of `size` bytes, which becomes the length.
pj_status_t copy_report(const void* packet, size_t length, uint8_t* buffer, size_t* size);

// With the lock of the session held.

/// `server` is the session with the server of a group call that knows the times; none in other calls.
pjmedia_peer_times get_peer_times(const pjmedia_rtcp_session& session, ko_trov_mcs* server);
/// Puts what that session knows of a peer in place of what the reports tell. `ssrc` is one of the peer's. The losses
/// between the peer and the server are known only by what the peer receives: `approximates_loss` counts that.
void use_media_control_stats(ko_trov_mcs* server, uint32_t ssrc, bool approximates_loss, pjmedia_rtcp_stat* stat);

/// What a peer may send, in bits per second: the estimator's word, but at most so much; 0 is no limit. False when there
/// is none.
bool read_estimate(rbwe* estimator, uint32_t most_kbps, uint32_t* bitrate);
/// Hands on what the peer's last packet says about the way. `log_name` stands in front of log lines.
void tell_receive_estimator(const stream_estimators& estimators, pjmedia_rtcp_session* session,
                            const pjmedia_peer_times& times, const char* log_name);
/// The peer told when it received which packets. Returns how many; 0 when nothing came of it.
uint32_t take_transport_feedback(tfb_send_buffer* sent, pjmedia_rtcp_session* session,
                                 const stream_estimators& estimators, bool estimates_here);
