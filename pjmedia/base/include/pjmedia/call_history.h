#pragma once

/// What earlier calls left on disk: who took part in the last one, and how video went between two networks.
///
/// There are two histories, each with a file of its own: of both kinds, and a more detailed one of video calls between
/// two. Each lives in a call's pool and has a lock, so any thread may ask it. What is added is on disk after a save,
/// which waits for that.

#include <pj/types.h>

/// By which a text, mostly an address, is remembered.
uint32_t ko_history_hash(const char* text);

// ---- the call history ----

struct ko_voip_history;

struct ko_call_participants_record {
    uint32_t identifier = 0;  ///< the hashes of all user JIDs, joined by exclusive or: their order doesn't matter
    uint32_t count = 0;
};

struct ko_call_transport_record {
    uint32_t self_ip_hash = 0;
    uint32_t peer_ip_hash = 0;
    uint32_t video_tx_bitrate = 0;  ///< bits per second
    uint32_t video_rx_bitrate = 0;
    uint32_t avg_rtt = 0;        ///< ms
    uint32_t video_tx_loss = 0;  ///< percent
};

/// For the report of the call.
struct ko_voip_history_stats {
    uint32_t loaded_count = 0;            ///< records that were there
    uint32_t participant_count = 0;       ///< of these calls' participants, before the last one was added
    uint32_t found_by_self_ip_count = 0;  ///< by the last query
    uint32_t found_by_both_ips_count = 0;
    bool has_asked_by_self_ip = false;
    bool has_asked_by_both_ips = false;
    uint32_t bitrate_by_self_ip = 0;  ///< bits per second, of the last query that found something
    uint32_t bitrate_by_both_ips = 0;
    bool is_participants_record_saved = false;
    bool is_transport_record_saved = false;
};

/// Reads the history in this directory, which may have none yet.
pj_status_t ko_voip_history_create(pj_pool_t* pool, const char* directory, ko_voip_history** out);

enum ko_redial_status : int32_t { KO_REDIAL_UNKNOWN = 0, KO_REDIAL = 1, KO_NO_REDIAL = 2 };
/// Whether the last call was with the same people, at most `max_interval` seconds ago. PJ_ENOTFOUND when there was
/// none.
pj_status_t ko_voip_history_get_call_redial_status(ko_voip_history* history,
                                                   const ko_call_participants_record& participants,
                                                   uint32_t max_interval, ko_redial_status* out);
/// Adds a record; of its kind the `max_count` newest stay. 0: none.
pj_status_t ko_voip_history_add_participants(ko_voip_history* history, const ko_call_participants_record& record,
                                             uint32_t max_count);
pj_status_t ko_voip_history_add_transport(ko_voip_history* history, const ko_call_transport_record& record,
                                          uint32_t max_count);
pj_status_t ko_voip_history_save(ko_voip_history* history);

/// What the last video call between these public addresses sent, in bits per second. Without a peer's address any
/// peer counts. PJ_ENOTFOUND when there was none.
pj_status_t ko_voip_history_get_last_video_tx_bitrate(ko_voip_history* history, const char* self_ip,
                                                      const char* peer_ip, uint32_t* out);
ko_voip_history_stats ko_voip_history_get_stats(ko_voip_history* history);

// ---- the detailed history ----

struct ko_calling_history;

struct ko_detailed_transport_record : ko_call_transport_record {
    uint32_t is_p2p = 0;   ///< 1 when the call took a direct path
    uint32_t min_rtt = 1;  ///< ms, at least 1
    uint32_t max_rtt = 1;
};

/// At most `max_count` records are kept, at least 1.
pj_status_t ko_calling_history_create(pj_pool_t* pool, const char* directory, uint32_t max_count,
                                      ko_calling_history** out);
pj_status_t ko_calling_history_add(ko_calling_history* history, const ko_detailed_transport_record& record);
pj_status_t ko_calling_history_save(ko_calling_history* history);
/// Of the last call between these addresses over the same kind of path, in ms. PJ_ENOTFOUND when there was none.
pj_status_t ko_calling_history_get_last_min_rtt(ko_calling_history* history, const char* self_ip, const char* peer_ip,
                                                bool is_p2p, uint32_t* out);
