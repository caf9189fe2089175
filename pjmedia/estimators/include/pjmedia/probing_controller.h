#pragma once

/// Probing: a short burst of marked video packets, a cluster, whose arrival tells how much the path gives. Nothing
/// begins a cluster yet, so that no packet is marked.
///
/// The sender's side is used under the lock of the stream that sends, the receiver's under that of the one that
/// receives.

#include <pj/types.h>

struct ko_vid_rc_params;
struct pjmedia_rtp_extender;

enum probing_state : int32_t {
    PROBING_IDLE = 0,  ///< or the last cluster failed
    PROBING_RUNNING = 1,
    PROBING_SENT = 2,
};

/// Begins empty, with `state` at PROBING_RUNNING.
struct probing_cluster {
    probing_state state = PROBING_IDLE;
    uint8_t id = 0;
    uint8_t packet_count = 0;
    uint32_t bytes = 0;
    pj_timestamp first_time;
    pj_timestamp last_time;
};

/// The newest cluster that came in.
struct probing_received {
    uint8_t id = 0;
    uint8_t packet_count = 0;
    uint8_t last_index = 0;
    uint32_t bytes = 0;
    uint32_t first_size = 0;
    int64_t first_send_ms = 0;  ///< on the sender's clock
    int64_t last_send_ms = 0;
    pj_timestamp start = {};
};

struct ko_probing_controller {
    const ko_vid_rc_params* params = nullptr;
    pjmedia_rtp_extender* extenders[2] = {};  ///< of the streams that send; may be none
    probing_cluster sent;
    uint32_t finished_count = 0;
    uint32_t succeeded_count = 0;
    pj_timestamp last_finish;
    probing_received received;
};

/// False for no controller, as the next one.
bool probing_controller_is_active(const ko_probing_controller* controller);
/// The cluster has packets on their way.
bool probing_controller_has_pending(const ko_probing_controller* controller);
/// The packets that follow belong to the cluster.
pj_status_t probing_controller_mark_packets(ko_probing_controller* controller);
pj_status_t probing_controller_on_packet_sent(ko_probing_controller* controller, uint32_t size);
/// PJ_EINVAL when the cluster was too small, or took too long to tell anything.
pj_status_t probing_controller_finish_cluster(ko_probing_controller* controller);
/// PJ_EIGNORED for a packet of an earlier cluster.
pj_status_t probing_controller_on_probe_received(ko_probing_controller* controller, uint32_t size, int64_t send_ms,
                                                 uint8_t cluster_id, uint8_t index);
