/// What users of receive-side estimators share.

#include <pj/log.h>
#include <pjmedia/bwe.h>
#include <pjmedia/sender_bwe.h>
#include <pjmedia/transport_feedback_util.h>

// Hands bitrate limits and arrival reports to a receive-side estimator and brings its result back
// to the sender. Limits go to the stream as a question whose answer is returned. Feedback is read
// from the ring of sent packets, told to the stream in batches and then processed, and an
// estimate, if there is one, becomes the sender's remote bitrate.
pj_status_t bwe_stream_configure_bitrates(rbwe_stream* stream, uint32_t min, uint32_t max)
{
    if (stream)
        PJ_LOG(4, "bwe.cc", "bwe_stream_configure_bitrates min %u, max %u", min, max);
    return pj_ask(stream, &rbwe_stream_op::configure_bitrates, -1, min, max);
}

void bwe_process_feedback_ring(const tfb_send_buffer* buffer, uint32_t first, uint32_t last, rbwe* bwe,
                               rbwe_stream* stream, sender_bwe* sender)
{
    rbwe_packet_info told[100];  // handed over together: whoever sends waits for the buffer meanwhile
    size_t count = 0;
    // Both ends are included, so `first == last` means one packet. `last` must be an index below
    // TFB_MAX_SENT_PACKETS, or the walk would never meet it.
    for (uint32_t i = first;; i = (i + 1) % TFB_MAX_SENT_PACKETS) {
        const tfb_sent_packet& packet = buffer->packets[i];
        if (packet.arrival_time_ms > 0)
            told[count++] = {
                .ssrc = packet.ssrc,
                .seq = packet.seq,
                .size = packet.size,
                .send_time_ms = packet.send_time_ms,
                .arrival_time_ms = packet.arrival_time_ms,
            };
        // With 250 arrived packets the batches are 100, 100 and 50.
        if (count == std::size(told) || i == last) {
            if (bwe)
                pj_tell(stream, &rbwe_stream_op::incoming_packets, {told, count});
            count = 0;
        }
        if (i == last)
            break;
    }
    bwe_process(bwe);

    if (const uint32_t estimate = bwe_get_estimate(bwe); estimate != RBWE_NO_ESTIMATE)
        sender_bwe_set_remote_bitrate(sender, estimate);
}
