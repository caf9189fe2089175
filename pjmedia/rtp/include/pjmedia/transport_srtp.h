#pragma once

/// The SRTP transport: protects what the streams of a call send, and unprotects what their peers sent.
///
/// It lies over the network transport and under the splitter. Each participant has a context with its keys, found by
/// the SSRCs of its streams. After a change of keys the old ones are still tried for a short time. RTCP between this
/// client and its relay has keys of its own; its packets carry SSRC 1.
///
/// Operations may be called from any thread. Statuses of the SRTP library come back as PJMEDIA_SRTP_ERRNO_START plus
/// the library's own.

#include <span>
#include <string_view>

#include <pjmedia/transport.h>

struct ko_transport_srtp_params;
struct ko_ts_logger;
struct pjmedia_endpt;

constexpr std::string_view PJMEDIA_SRTP_SUITE_32 = "AES_CM_128_HMAC_SHA1_32";  ///< what calls use
constexpr std::string_view PJMEDIA_SRTP_SUITE_80 = "AES_CM_128_HMAC_SHA1_80";
constexpr size_t PJMEDIA_SRTP_KEY_LENGTH = 30;  ///< of both suites: 16 bytes of key, then 14 of salt

/// The SSRC of RTCP between this client and its relay.
constexpr uint32_t PJMEDIA_HBH_SSRC = 1;
/// Room for the greatest RTP or RTCP packet that is taken, before protection.
constexpr size_t PJMEDIA_SRTP_MAX_PACKET = 1470;

enum srtp_direction : int32_t {
    SRTP_OUTGOING = 1,
    SRTP_INCOMING = 2,
};

/// The keys of one participant in one direction. Key and texts are only referred to; the transport copies what it
/// needs, and wipes it.
struct srtp_crypto {
    srtp_direction direction = SRTP_INCOMING;
    std::span<const uint8_t> key;  ///< secret; PJMEDIA_SRTP_KEY_LENGTH bytes
    std::string_view suite = PJMEDIA_SRTP_SUITE_32;
    std::string_view participant;  ///< JID text, 1 to 80 characters
    uint32_t ssrcs[9] = {};
    uint8_t ssrc_count = 0;
    bool allow_repeated_tx = false;  ///< the same packet may be protected twice
};

// ---- life ----

/// Starts the SRTP library, for as long as the process lives. It stops its ciphers with its last session, and when they
/// can't start again for want of a descriptor or of memory, no later call has sound: one session always stays.
pj_status_t pjmedia_srtp_init();

enum pjmedia_srtp_use : int32_t {
    PJMEDIA_SRTP_DISABLED = 0,
    PJMEDIA_SRTP_OPTIONAL = 1,
    PJMEDIA_SRTP_MANDATORY = 2,
};

struct pjmedia_srtp_setting {
    pjmedia_srtp_use use = PJMEDIA_SRTP_OPTIONAL;
    bool close_member = true;              ///< the member transport is destroyed with this one
    std::span<const srtp_crypto> cryptos;  ///< what will be used: tested, not started. Keys may be missing.
};

/// No setting means the default one. `user_data` is the call's system context.
pj_status_t pjmedia_transport_srtp_create(pjmedia_endpt* endpoint, pjmedia_transport* member,
                                          const pjmedia_srtp_setting* setting, const ko_transport_srtp_params& params,
                                          pjmedia_transport** out, void* user_data);

/// Packets pass only after the start. Ends what ran before; calls start without keys and add them as they come.
pj_status_t pjmedia_transport_srtp_start(pjmedia_transport* transport, std::span<const srtp_crypto> cryptos);
/// Forgets all keys.
pj_status_t pjmedia_transport_srtp_stop(pjmedia_transport* transport);

// ---- keys ----

/// Adds a participant, or gives it new keys or SSRCs.
pj_status_t pjmedia_transport_srtp_add(pjmedia_transport* transport, const srtp_crypto& crypto);
pj_status_t pjmedia_transport_srtp_remove(pjmedia_transport* transport, std::string_view participant);
/// Forgets the keys before the present ones. Comes before each change of keys: the time for which the then old keys
/// are tried starts here.
void srtp_release_old_contexts(pjmedia_transport* transport);

// Keys between this client and its relay. Incoming and outgoing ones are made from the same record, whatever its
// direction.

/// Adds what is missing.
pj_status_t pjmedia_transport_srtp_add_contexts_for_hbh_srtcp(pjmedia_transport* transport, const srtp_crypto& crypto);
pj_status_t pjmedia_transport_srtp_delete_contexts_for_hbh_srtcp(pjmedia_transport* transport, bool incoming,
                                                                 bool outgoing);
/// Replaces the chosen ones.
pj_status_t pjmedia_transport_srtp_reset_contexts_for_hbh_srtcp(pjmedia_transport* transport, const srtp_crypto& crypto,
                                                                bool incoming, bool outgoing);

// ---- rollover counters ----

// PJ_ENOTFOUND when no context has the SSRC; the library fails before the first packet of a stream.

pj_status_t pjmedia_transport_srtp_get_roc(pjmedia_transport* transport, uint32_t ssrc, uint32_t* roc);
/// Holds for the next packet of that SSRC.
pj_status_t pjmedia_transport_srtp_set_roc(pjmedia_transport* transport, uint32_t ssrc, uint32_t roc);
/// Takes the counter that the relay told for the next packet, which may be the first. PJ_ETOOSMALL when it is behind.
pj_status_t pjmedia_transport_srtp_update_trov_roc(pjmedia_transport* transport, uint32_t ssrc, uint32_t roc);

// ---- statistics ----

struct transport_srtp_stats {
    pj_timestamp start;  ///< since then it is counted
    uint32_t rx_packets = 0;
    uint32_t rx_bytes = 0;
    uint32_t rx_max_packet = 0;        ///< bytes
    uint32_t rx_accepted_packets = 0;  ///< unprotected
    uint32_t rx_accepted_bytes = 0;
    pj_timestamp rx_last_accepted = {};  ///< 0: never
    uint32_t rx_duplicates = 0;
    uint32_t rtcp_rejected = 0;
    uint32_t tx_packets = 0;
    uint32_t tx_bytes = 0;
    uint32_t tx_max_packet = 0;  ///< bytes
    uint32_t tx_protected_packets = 0;
};

/// RTCP between this client and its relay.
struct srtcp_counters {
    uint32_t rx_bytes = 0;
    uint32_t rx_dropped = 0;  ///< nobody was there to take them
    uint32_t rx_failed = 0;   ///< could not be unprotected
    uint32_t rx_remb = 0;
    uint32_t rx_nack = 0;
    uint32_t rx_server_allocation = 0;
    uint32_t rx_stream_pause = 0;
    uint32_t tx_nack = 0;
    uint32_t tx_bytes = 0;
};

void pjmedia_transport_srtp_get_stats(pjmedia_transport* transport, transport_srtp_stats* out);
void pjmedia_transport_srtp_get_srtcp_counters(pjmedia_transport* transport, srtcp_counters* out);
/// Clears both, but the time of the last accepted packet.
void pjmedia_transport_srtp_reset_stats(pjmedia_transport* transport);

/// What the transport tells the time-series logger. The first comes from the call engine.
enum transport_srtp_event : int32_t {
    TRANSPORT_SRTP_REKEY_TIME = 0,      ///< ms from the request for new keys to their coming
    TRANSPORT_SRTP_SRTCP_REJECTED = 1,  ///< so far
    TRANSPORT_SRTP_RTP_DUPLICATES = 2,  ///< so far
};

/// PJ_EIGNORED without a logger.
pj_status_t pjmedia_transport_srtp_set_ts_logger(pjmedia_transport* transport, ko_ts_logger* logger);
void pjmedia_transport_srtp_log_event(pjmedia_transport* transport, transport_srtp_event event, pj_timestamp time,
                                      int32_t value, bool ignore_duplicate);
/// Gives the logger's registers back.
void pjmedia_transport_srtp_flush_ts_logger(pjmedia_transport* transport);
