/// Bursts of packets that measure a path.

#include <pjmedia/probing_controller.h>

#include <algorithm>

#include <ko/params/vid_rc.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtp_extenders.h>

namespace {

// Keeps the books for probing clusters in both directions. For sending, marking switches the
// packet extenders on, each sent packet adds to the cluster's size and times, and finishing
// switches them off and decides whether the burst was dense enough to count. For receiving, it
// gathers what arrives of the cluster with the highest id so far.
constexpr char SENDER[] = "probing_controller";
constexpr uint32_t MAX_CLUSTER_MS = 100;

void mark(ko_probing_controller* controller, bool is_on)
{
    for (pjmedia_rtp_extender* extender : controller->extenders) {
        if (extender)
            rtp_extender_set_enabled(extender, is_on);
    }
}

}  // namespace

bool probing_controller_is_active(const ko_probing_controller* controller)
{
    return controller && controller->params && controller->params->enable_bitrate_probing &&
           controller->sent.state == PROBING_RUNNING;
}

bool probing_controller_has_pending(const ko_probing_controller* controller)
{
    return probing_controller_is_active(controller) && controller->sent.bytes > 0;
}

pj_status_t probing_controller_mark_packets(ko_probing_controller* controller)
{
    if (!controller)
        return pj_invalid_arg();
    mark(controller, true);
    return PJ_SUCCESS;
}

pj_status_t probing_controller_on_packet_sent(ko_probing_controller* controller, uint32_t size)
{
    if (!controller)
        return pj_invalid_arg();
    probing_cluster& sent = controller->sent;
    sent.last_time = pj_now();
    // Zero stands for no packet yet, so the cluster's record has to start zeroed for its duration
    // to count from its own first packet.
    if (sent.first_time.u64 == 0)
        sent.first_time = sent.last_time;
    sent.bytes += size;
    sent.packet_count++;
    for (pjmedia_rtp_extender* extender : controller->extenders) {
        if (extender)
            probing_extender_set_cluster(extender, sent.id, sent.packet_count);
    }
    return PJ_SUCCESS;
}

pj_status_t probing_controller_finish_cluster(ko_probing_controller* controller)
{
    if (!controller || !controller->params)
        return pj_invalid_arg();
    controller->last_finish = pj_now();
    controller->finished_count++;
    // Comes before the checks, so that the marking ends even when the burst failed.
    mark(controller, false);

    probing_cluster& sent = controller->sent;
    // Stays idle unless both checks pass: an early return leaves finished_count raised and
    // succeeded_count as it was.
    sent.state = PROBING_IDLE;
    if (sent.packet_count < controller->params->bitrate_probing_min_pkts_for_cluster) {
        PJ_LOG(2, SENDER, "Did not send enough packets for latest probing cluster, %d", sent.packet_count);
        return PJ_EINVAL;
    }
    // At least 1 ms, or a burst sent within one tick would divide by zero in the log below. 12,500
    // bytes in 20 ms give 100,000 / 20 = 5000 kbps.
    const uint32_t duration_ms = std::max(pj_elapsed_msec(&sent.first_time, &sent.last_time), 1u);
    if (duration_ms > MAX_CLUSTER_MS) {
        PJ_LOG(2, SENDER, "Failed probing, cluster took too long to send, %dms", duration_ms);
        return PJ_EINVAL;
    }
    sent.state = PROBING_SENT;
    controller->succeeded_count++;
    PJ_LOG(3, SENDER, "Probing cluster sent, total %d pkts, %u bytes, %u ms, %dkbps", sent.packet_count, sent.bytes,
           duration_ms, sent.bytes * 8 / duration_ms);
    return PJ_SUCCESS;
}

pj_status_t probing_controller_on_probe_received(ko_probing_controller* controller, uint32_t size, int64_t send_ms,
                                                 uint8_t cluster_id, uint8_t index)
{
    if (!controller)
        return pj_invalid_arg();
    PJ_LOG(4, SENDER, "Received a probing packet, id: %d, idx: %d", cluster_id, index);
    probing_received& received = controller->received;
    // A straggler from an older cluster must not mix into the totals of the newer one.
    if (cluster_id < received.id)
        return PJ_EIGNORED;
    if (cluster_id > received.id) {
        // Members not named here go back to their initial values, so the totals below begin with
        // this packet.
        received = {.id = cluster_id, .first_size = size, .first_send_ms = send_ms};
        received.start = pj_now();
    }
    received.packet_count++;
    received.bytes += size;
    received.last_index = index;
    received.last_send_ms = send_ms;
    return PJ_SUCCESS;
}
