/// Against losses: parity packets, packets that are sent again, and sound that travels behind pictures.

#include <algorithm>
#include <cstring>

#include <pj/log.h>
#include <pj/status.h>
#include <pjmedia/rtp_extenders.h>

#include "audio_stream.h"

namespace {

// Covers losses of sound in three ways: parity packets on an RTP session of their own, packets
// that the transport sends again on request, and unsent frames handed out as finished packets to
// travel with video. Packets from the usual sending path and from take_packet both pass through
// audio_stream_on_sent, which feeds them to stream_fec_add_packet, so parity protects either kind.
// The cache's lock covers the work on waiting frames, the answers to NACKs and the change of most
// settings. The functions at the end only change settings that the sending code reads at its next
// frame or packet.
constexpr char const* SENDER = AUDIO_STREAM_SENDER;

/// Puts a header in front of the parity and sends both.
pj_status_t send_fec_packet(pjmedia_stream* stream, std::span<const uint8_t> parity)
{
    // The size is tested before the header is encoded, so parity that doesn't fit into fec_packet
    // is refused before anything is written.
    audio_sender* sender = stream->sender;
    const size_t room = pjmedia_rtp_get_header_size(&sender->rtp.fec);
    const void* header = nullptr;
    size_t length = 0;
    if (room + parity.size() > sizeof sender->fec_packet)
        return PJ_ETOOBIG;
    if (const pj_status_t status =
            pjmedia_rtp_encode_rtp(&sender->rtp.fec, -1, true, parity.size(), 0, &header, &length)) {
        PJ_LOG(3, SENDER, "send_fec_packets encode_rtp() error %d for fec packets", status);
        return status;
    }
    uint8_t* packet = sender->fec_packet;
    std::memcpy(packet, header, length);
    // Parity carries the media session's current RTP time instead of its own session's. Both
    // fields are raw header bytes, so they are copied without a change of byte order.
    std::memcpy(reinterpret_cast<pjmedia_rtp_header*>(packet)->timestamp, sender->rtp.media.next.header.timestamp,
                sizeof(pjmedia_rtp_header::timestamp));
    std::memcpy(packet + length, parity.data(), parity.size());
    const size_t size = length + parity.size();
    const pj_status_t status = pjmedia_transport_call(stream->transport, &pjmedia_transport_op::send_rtp, packet, size,
                                                      sender->attached.fec.token);
    if (status != PJ_SUCCESS) {
        PJ_LOG(3, SENDER, "send_fec_packets pjmedia_transport_send_rtp() error with status %d", status);
        return status;
    }
    // Parity counts only once the transport has taken it.
    sender->counters.ulp_fec_packets++;
    sender->counters.rtp_bytes += static_cast<uint32_t>(size) + AUDIO_BELOW_RTP;
    return PJ_SUCCESS;
}

void audio_stream_send_fec_packets(pjmedia_stream* stream)
{
    pjmedia_rtp_fec_sender* fec = stream->sender->fec;
    // One media packet can complete several parity packets, so the loop runs until none is left. A
    // parity packet that can't be sent is dropped and the next one still gets its turn. The caller
    // has to make sure that there is a FEC sender.
    while (pjmedia_rtp_fec_sender_has_fec(fec)) {
        const uint8_t* parity = nullptr;
        size_t size = 0;
        const pj_status_t status = pjmedia_rtp_fec_sender_get_fec_packet(fec, &parity, &size);
        if (status != PJ_SUCCESS || size == 0) {
            PJ_LOG(3, SENDER,
                   "pjmedia_rtp_fec_sender_get_fec_packet() status %d, size %zu, pjmedia_rtp_fec_sender_reset", status,
                   size);
            // Leaves the loop and starts the FEC sender afresh, instead of asking again for a
            // packet that it failed to deliver.
            pjmedia_rtp_fec_sender_reset(fec);
            return;
        }
        send_fec_packet(stream, {parity, size});
    }
}

// Each failure raises the total and exactly one of the four reasons, so the reasons add up to
// retransmits_failed.
void count_failure(pjmedia_stream_tx_counters* counters, pj_status_t status)
{
    counters->retransmits_failed++;
    switch (status) {
        case PJ_ETOOMANY:
            counters->failed_too_many++;
            return;
        case PJ_EIGNORED:
            counters->failed_ignored++;
            return;
        case PJ_ENOTFOUND:
            counters->failed_not_found++;
            return;
        default:
            counters->failed_other++;
    }
}

/// The frames that wait become a packet in the caller's buffer.
pj_status_t take_packet(pjmedia_stream* stream, std::span<stream_cache_entry* const> entries, uint8_t* buffer,
                        size_t* size)
{
    // On entry `size` is the room in the buffer, on success the length of the packet. A failure
    // leaves it alone, which the caller's loop needs, as it tries again with the same variable.
    audio_sender* sender = stream->sender;
    // The extensions decide how long the header gets, so they are set before its size is asked.
    // The payload is then written behind that gap, and the header goes in last.
    audio_stream_set_extensions(stream, *entries[0]);
    const size_t header_size = pjmedia_rtp_get_header_size(&sender->rtp.media);
    if (header_size >= *size)
        return PJ_ETOOSMALL;
    const size_t most = std::max<size_t>(stream->info.param.info.max_frames_per_packet, 1);
    audio_packet packet = {.payload = buffer + header_size};
    if (const pj_status_t status = stream_cache_repack(stream, entries.first(std::min(most, entries.size())),
                                                       *size - header_size, PJMEDIA_AUDIO_FRAME_REGULAR, &packet))
        return status;
    if (const pj_status_t status = stream_build_rtp_packet(stream, packet, buffer, header_size))
        return status;
    *size = header_size + packet.size;
    pjmedia_rtp_update_header_ext(&sender->rtp.media, buffer, *size);  // no transport does it
    // From here on the packet counts as sent, for parity, RTCP and the byte count, although it
    // only lies in the caller's buffer.
    audio_stream_on_sent(stream, buffer, *size, header_size, packet.frames);
    // Only the frames that went into this packet are marked. The others stay unsent for the next
    // call or the next flush.
    for (stream_cache_entry* entry : entries.first(packet.frames))
        ko_stream_cache_mark_sent(entry, STREAM_CACHE_PIGGYBACKED);
    sender->counters.piggybacked_packets++;
    // This packet bypasses send_rtp, so it is passed to the transport's cache explicitly when the
    // setting asks for it.
    if (stream->info.tuning.fec.audio_piggyback_enable_cache)
        pjmedia_transport_call(stream->transport, &pjmedia_transport_op::save_pkt_tx_cache,
                               static_cast<const void*>(buffer), *size);
    return PJ_SUCCESS;
}

// Returns PJ_EIGNORED while piggybacking is not possible and PJ_ENOTFOUND when no frame waits.
pj_status_t pjmedia_stream_get_unsent_packet(pjmedia_stream* stream, uint8_t* buffer, size_t* size)
{
    audio_sender* sender = stream->sender;
    const ko_stream_cache_guard lock(sender->cache);
    if (!sender->piggyback.is_possible)
        return PJ_EIGNORED;
    stream_cache_entry* found[AUDIO_MAX_FRAMES];
    size_t count = 0;
    ko_stream_cache_get_unsent(sender->cache, 0, found, &count);

    // A packet that travels inside another one has no empty extension.
    pjmedia_rtp_extender* extender = sender->rtp.media.extender;
    // The extender belongs to the media session, which the usual packets use too. The change is
    // therefore undone below whatever the result, and nothing in between may return early.
    const bool has_container = extender && rtp_ext_is_multi(extender);
    if (has_container)
        multi_ext_zero_rate_set_send_empty(extender, false);
    pj_status_t status = PJ_ENOTFOUND;
    // PJ_EIGNORED means that no packet can begin with the first frame, so the next try begins one
    // frame later: of frames 7, 8 and 9 the second try gets 8 and 9. Every other result ends the
    // search.
    for (std::span<stream_cache_entry*> entries(found, count); !entries.empty(); entries = entries.subspan(1)) {
        status = take_packet(stream, entries, buffer, size);
        if (status != PJ_EIGNORED)
            break;
    }
    if (has_container)
        multi_ext_zero_rate_set_send_empty(extender, true);
    const bool is_too_large = status == PJ_ETOOBIG || status == PJ_ETOOSMALL;  // many pictures leave no room
    if (status != PJ_SUCCESS && status != PJ_ENOTFOUND && !is_too_large)
        PJ_LOG(3, SENDER, "pjmedia_stream_get_unsent_packet: error repacking with status %d", status);
    return status;
}

}  // namespace

// Does nothing without a FEC sender or while the setting is off. Parity that this packet completes
// goes out at once.
void stream_fec_add_packet(pjmedia_stream* stream, const uint8_t* packet, size_t size)
{
    pjmedia_rtp_fec_sender* fec = stream->sender->fec;
    if (!fec || !stream->info.tuning.fec.enable_audio_oob_fec_for_sender)
        return;
    pjmedia_rtp_fec_sender_add_media_packet(fec, packet, size, 0, true);
    audio_stream_send_fec_packets(stream);
}

void stream_resend_nacked(pjmedia_stream* stream, std::span<const uint16_t> seqs)
{
    const ko_stream_cache_guard lock(stream->sender->cache);
    pjmedia_stream_tx_counters& counters = stream->sender->counters;
    // Counts requests, not packets. A request for three packets of which one is not found adds 1
    // here, 2 to retransmits_sent, and 1 each to retransmits_failed and failed_not_found.
    counters.nacks_received++;
    for (const uint16_t seq : seqs) {
        size_t size = 0;
        const pj_status_t status = pjmedia_transport_call(stream->transport, &pjmedia_transport_op::resend_rtp,
                                                          kMediaTypeAudio, seq, 0U, &size, stream->info.tx_ssrc.media);
        if (status != PJ_SUCCESS) {
            count_failure(&counters, status);
            // One packet that can't be sent again doesn't keep the others back.
            continue;
        }
        counters.retransmits_sent++;
        counters.rtp_bytes += static_cast<uint32_t>(size) + AUDIO_BELOW_RTP;
    }
}

void pjmedia_stream_piggyback_set_params(pjmedia_stream* stream, bool enabled, uint32_t timeout_ms)
{
    audio_sender* sender = stream->sender;
    audio_beside_video& piggyback = sender->piggyback;
    const ko_stream_cache_guard lock(sender->cache);
    // stream_cache_flush adds the timeout to the age that it allows a frame even when piggybacking
    // is off. Zero takes that extra time away, and it makes a second call to disable, with
    // whatever timeout, count as no change.
    const uint32_t timeout = enabled ? timeout_ms : 0;
    if (piggyback.is_possible == enabled && piggyback.timeout_ms == timeout)
        return;
    piggyback.is_possible = enabled;
    piggyback.timeout_ms = timeout;
    PJ_LOG(3, SENDER, "pjmedia_stream_piggyback_set_params: enable_piggyback %d, audio_piggyback_timeout_msec %u",
           enabled, timeout);
}

void pjmedia_stream_piggyback_set_video_enabled(pjmedia_stream* stream, bool enabled)
{
    // Works without the cache's lock: the exchange is atomic and yields the old value, so only a
    // real change is logged.
    if (stream->sender && stream->sender->piggyback.is_on.exchange(enabled) != enabled)
        PJ_LOG(3, SENDER, "pjmedia_stream_piggyback_set_video_enabled: video_enabled %d", enabled);
}

pj_status_t pjmedia_stream_get_unsent_packet_for_video(pjmedia_stream* stream, uint8_t* buffer, size_t* size)
{
    if (!stream || !stream->sender || !size)
        return pj_invalid_arg();
    // The mark is set before the flag is read. The other way round, teardown could begin between
    // the two and not notice this call.
    const audio_busy_mark busy(stream->get_unsent_packet_event);
    if (stream->destroying) {
        PJ_LOG(4, SENDER, "pjmedia_stream_get_unsent_packet failed, stream is destroying");
        return PJ_EIGNORED;
    }
    return pjmedia_stream_get_unsent_packet(stream, buffer, size);
}

void pjmedia_stream_enable_sending_fec(pjmedia_stream* stream, bool enabled)
{
    const audio_settings_guard lock(stream);
    bool& is_enabled = stream->info.tuning.fec.enable_audio_oob_fec_for_sender;
    if (is_enabled == enabled)
        return;
    PJ_LOG(4, SENDER, "pjmedia_stream_enable_sending_fec: %d", enabled);
    is_enabled = enabled;
    // Parity starts afresh, because no packets were added while the setting was off. Turning it
    // off needs no reset, as stream_fec_add_packet then returns early.
    if (enabled && stream->sender->fec)
        pjmedia_rtp_fec_sender_reset(stream->sender->fec);
}

pj_status_t pjmedia_stream_set_fec_params(pjmedia_stream* stream, float ratio, uint8_t min_packets, uint8_t max_packets)
{
    if (!stream || !stream->sender || !stream->sender->fec)
        return PJ_EINVAL;
    // Packets are added to the FEC sender under this lock when frames are flushed, so its
    // protection doesn't change in the middle of that.
    const ko_stream_cache_guard lock(stream->sender->cache);
    pjmedia_rtp_fec_sender_set_protection(stream->sender->fec, {.fec_ratio = ratio,
                                                                .block_max_frames = max_packets,
                                                                .min_fec_packets = min_packets,
                                                                .fec_mode = PJMEDIA_RTP_FEC_RANDOM});
    return PJ_SUCCESS;
}

void pjmedia_stream_set_rtx_resend_interval(pjmedia_stream* stream, uint32_t msec)
{
    const ko_stream_cache_guard lock(stream->sender->cache);
    // send_earlier_packet turns this time into a distance in packets: with 60 ms packets, 180
    // repeats the packet three before the current one. A value shorter than one packet, such as 0,
    // turns the repetition off.
    stream->sender->rtx_interval_ms = msec;
}
