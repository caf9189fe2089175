/// The RTCP packet retransmitter.

#include "video/rtcp_pkt_retxr.h"

#include <algorithm>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtcp_stat.h>

namespace {

// Keeps the latest packet of each kind in a slot, and hands it out again at intervals until its
// repeats are used up. The sender takes a number with next_seq(), builds the packet, gives it to
// keep() and then polls the retransmit functions. The receiver asks is_dup() with the number of
// what arrived. Both sides use the same slots but different fields, so one object serves both
// directions.
constexpr char SENDER[] = "rtcp_pkt_retxr";

std::span<const uint8_t> retransmit(ko_rtcp_pkt_retxr* retxr, retxr_kind kind)
{
    retxr_slot& slot = retxr->slots[kind];
    const pj_timestamp now = pj_now();
    // The wait counts from the last time the packet went out, first or repeated, so repeats keep
    // at least `retx_time_ms` between them.
    if (slot.left <= 0 || slot.length == 0 || pj_elapsed_msec(&slot.sent_at, &now) < retxr->config.retx_time_ms)
        return {};
    slot.left--;
    slot.sent_at = now;
    slot.sent_again++;
    PJ_LOG(3, SENDER, "Retransmitting RTCP %u with sequence number %u", kind, slot.tx_seq);
    // The span points into the slot, so it has to be used before the next keep() of that kind
    // writes over it.
    return {slot.buf, slot.length};
}

}  // namespace

pj_status_t ko_rtcp_pkt_retxr_create(pj_pool_t* pool, const ko_rtcp_pkt_retxr_config& config, size_t buf_size,
                                     ko_rtcp_pkt_retxr** out)
{
    auto* retxr = pj_pool_new<ko_rtcp_pkt_retxr>(pool);
    if (!retxr)
        return PJ_ENOMEM;
    retxr->config = config;
    retxr->buf_size = buf_size;
    for (retxr_slot& slot : retxr->slots) {
        // 0 is a valid number, so an empty slot needs this mark to let the first packet count as
        // new.
        slot.rx_seq = PJMEDIA_RTCP_NO_SEQ;
        slot.buf = static_cast<uint8_t*>(pj_pool_calloc(pool, 1, buf_size));
        if (!slot.buf)
            return PJ_ENOMEM;
    }
    *out = retxr;
    return PJ_SUCCESS;
}

void ko_rtcp_pkt_retxr_update_config(ko_rtcp_pkt_retxr* retxr, const ko_rtcp_pkt_retxr_config& config)
{
    retxr->config = config;
    // A lower limit also cuts the repeats of feedback that is waiting; a higher one takes effect
    // with the next packet that is kept.
    for (const retxr_kind kind : {RETXR_PLI, RETXR_NACK})
        retxr->slots[kind].left = std::min(retxr->slots[kind].left, config.num_retx);
}

uint32_t ko_rtcp_pkt_retxr_next_seq(ko_rtcp_pkt_retxr* retxr, retxr_kind kind)
{
    uint32_t& seq = retxr->slots[kind].tx_seq;
    // Skips the value that stands for no number: the one before it is followed by 0.
    return seq = (seq + 1) % PJMEDIA_RTCP_NO_SEQ;
}

void ko_rtcp_pkt_retxr_keep(ko_rtcp_pkt_retxr* retxr, retxr_kind kind, std::span<const uint8_t> packet)
{
    retxr_slot& slot = retxr->slots[kind];
    // A packet that doesn't fit leaves the slot unchanged.
    if (packet.size() > retxr->buf_size)
        return;
    std::ranges::copy(packet, slot.buf);
    slot.length = packet.size();
    slot.left = retxr->config.num_retx;
    // The first wait begins here, so the packet should be sent right after it is kept.
    slot.sent_at = pj_now();
}

std::span<const uint8_t> ko_rtcp_pkt_retxr_retransmit_feedback(ko_rtcp_pkt_retxr* retxr)
{
    // At most one packet comes out of each call. A PLI that goes out starts its wait again, which
    // lets a NACK that is due have the next call.
    const std::span<const uint8_t> pli = retransmit(retxr, RETXR_PLI);
    return pli.empty() ? retransmit(retxr, RETXR_NACK) : pli;
}

std::span<const uint8_t> ko_rtcp_pkt_retxr_retransmit_report(ko_rtcp_pkt_retxr* retxr)
{
    return retransmit(retxr, RETXR_REPORT);
}

void ko_rtcp_pkt_retxr_stop_feedback(ko_rtcp_pkt_retxr* retxr)
{
    // Takes away the repeats only. The numbering goes on, and reports aren't affected.
    retxr->slots[RETXR_PLI].left = retxr->slots[RETXR_NACK].left = 0;
}

bool ko_rtcp_pkt_retxr_is_dup(ko_rtcp_pkt_retxr* retxr, retxr_kind kind, uint32_t seq)
{
    constexpr uint32_t FIRST_AFTER_WRAP = 400;  // and as many before it
    retxr_slot& slot = retxr->slots[kind];
    const uint32_t last = slot.rx_seq;
    // Without numbers on either packet nothing can be told apart, so each one passes as new.
    if (seq == PJMEDIA_RTCP_NO_SEQ && last == PJMEDIA_RTCP_NO_SEQ) {
        PJ_LOG(1, SENDER,
               "Sender did not include sequence number but feature enabled on receiver. Likely sender/receiver "
               "mismatch");
        return false;
    }
    // A small number after one close to the end is a later packet, not an old one: with the last
    // one 5 below the end, 3 is new. Without a wrap, 8 after 10 counts as a duplicate.
    const bool has_wrapped = seq < FIRST_AFTER_WRAP && last > PJMEDIA_RTCP_NO_SEQ - FIRST_AFTER_WRAP;
    if (last == PJMEDIA_RTCP_NO_SEQ || has_wrapped || seq > last) {
        slot.rx_seq = seq;
        return false;
    }
    slot.duplicates++;
    return true;
}

void ko_rtcp_pkt_retxr_get_stat(const ko_rtcp_pkt_retxr* retxr, ko_rtcp_pkt_retxr_stat* out)
{
    const retxr_slot& pli = retxr->slots[RETXR_PLI];
    const retxr_slot& nack = retxr->slots[RETXR_NACK];
    *out = {.pli_sent_again = pli.sent_again,
            .nack_sent_again = nack.sent_again,
            .pli_duplicates = pli.duplicates,
            .nack_duplicates = nack.duplicates};
}
