#pragma once

/// RTCP between this client and its relay server, under keys that only the two know.
///
/// The relay tells on it which packets of this client's streams it misses, what it can take, and which streams it holds
/// back. When the channel cannot be set up, a call goes on without it.

#include <pj/sync.h>
#include <pj/types.h>

struct pjmedia_rtcp_session;
struct pjmedia_stream_pause_list;
struct pjmedia_transport;
struct srtp_crypto;

/// Keys between this client and its relay. Wiped at the end of the call.
struct ko_hbh_keys {
    uint8_t master_salt[14] = {};
    uint32_t master_salt_len = 0;
    uint8_t master_key[16] = {};
    uint32_t master_key_len = 0;
    uint8_t srtcp_key[30] = {};  ///< made from both: 16 bytes of key, then 14 of salt
    uint32_t srtcp_key_len = 0;
};

/// The channel of one call.
struct hbh_srtp_relay_state {
    pj_mutex_t* lock = nullptr;
    pjmedia_rtcp_session* session PJ_GUARDED_BY(lock) = nullptr;  ///< the registrar's; none until the channel is set up
    bool is_attached PJ_GUARDED_BY(lock) = false;
    int token PJ_GUARDED_BY(lock) = 0;  ///< of the attachment
};

pj_status_t hbh_srtp_relay_init(pj_pool_t* pool, hbh_srtp_relay_state* state);
/// After the channel was detached.
void hbh_srtp_relay_cleanup(hbh_srtp_relay_state* state);
/// None until the channel is set up.
pjmedia_rtcp_session* hbh_srtp_relay_session(const hbh_srtp_relay_state& state);

// ---- setting up; what exists already is left as it is ----

/// Makes the SRTCP key from the master key and salt. Without those its length is 0, and that is no error.
pj_status_t derive_hbh_srtp_key(ko_hbh_keys* keys);
/// For the SRTP transport; refers to the keys.
srtp_crypto hbh_srtp_crypto_setting_init(const ko_hbh_keys& keys);
/// Makes the key and gives it to the SRTP transport; nothing without a transport.
pj_status_t create_srtp_context_for_hbh_srtcp(pjmedia_transport* transport_srtp, ko_hbh_keys* keys);
/// `transport` is the one that streams attach to.
pj_status_t create_and_attach_hbh_srtp_rtcp_session(pjmedia_transport* transport, hbh_srtp_relay_state* state);
void detach_hbh_srtp_from_transport(pjmedia_transport* transport, hbh_srtp_relay_state* state);

// ---- what the relay tells ----

/// The packets of `ssrc` that the relay misses are told by a PJMEDIA_EVENT_NACK_RECEIVED whose publisher is the
/// stream. PJ_ETOOMANY when there is no room.
pj_status_t hbh_srtp_fb_subscribe(uint32_t ssrc, void* stream);
pj_status_t hbh_srtp_fb_unsubscribe(uint32_t ssrc);

/// Bits per second that the relay can take, as it told last; 0: nothing yet.
pj_status_t hbh_srtp_get_remb(const pjmedia_rtcp_session* session, uint32_t* bitrate);
/// The streams that it holds back, as it told last.
pj_status_t hbh_srtp_get_stream_pause_stats(const pjmedia_rtcp_session* session, pjmedia_stream_pause_list* out);
