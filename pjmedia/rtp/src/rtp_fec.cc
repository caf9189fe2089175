/// Forward error correction as streams use it.

#include <pjmedia/rtp_fec.h>

#include <algorithm>
#include <cstring>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include "fec_decoder.h"
#include "fec_encoder.h"

// Protects outgoing RTP packets with parity packets and rebuilds lost ones at the other end. The
// sender gathers media packets into a block, decides at a frame's end whether the block is worth
// its parity, and then holds that parity until the caller has taken all of it, which clears the
// block for the next one. The receiver feeds media and parity to one decoder and passes what it
// rebuilds to a callback. Both sides pick their generation from the setting at creation and keep
// it. Its constants steer rounding, block length and SSRC checks.
static_assert(PJMEDIA_RTP_FEC_MAX_HEADER == fec::LONG_HEADER_SIZE);

namespace {

constexpr char SENDER[] = "rtp_fec.c";

/// Where the two generations differ.
struct fec_generation {
    const char* name;               ///< in the log
    // A ratio of 0.25 becomes 64 + 1 = 65 in the first generation, while 64.5 is cut back to 64 in
    // the second.
    double rate_rounding;           ///< added before the rate is cut to a whole number
    int32_t max_excess;             ///< a block may end early when its parity is less than this above the rate
    bool counts_packets;            ///< heeds the least number of parity packets, and the number asked for a frame
    bool applies_settings_at_once;  ///< and not with the next block
    bool interleaves_long_blocks;
    bool checks_ssrc;
};
constexpr fec_generation FIRST_GENERATION = {
    .name = "m55",
    .rate_rounding = 1,
    .max_excess = 12,
    .counts_packets = true,
    .applies_settings_at_once = false,
    .interleaves_long_blocks = false,
    .checks_ssrc = false,
};
constexpr fec_generation SECOND_GENERATION = {
    .name = "m89",
    .rate_rounding = 0.5,
    .max_excess = 50,
    .counts_packets = false,
    .applies_settings_at_once = true,
    .interleaves_long_blocks = true,
    .checks_ssrc = true,
};

const fec_generation* generation_of(const pjmedia_rtp_fec_setting& setting)
{
    // Any type other than the second generation is treated as the first.
    return setting.fec_type == PJMEDIA_RTP_FEC_SECOND_GENERATION ? &SECOND_GENERATION : &FIRST_GENERATION;
}

/// A setting as blocks are protected by it.
struct fec_protection {
    int32_t rate = 0;  ///< parity packets for 256 media packets, 0 to 255
    uint32_t max_frames = 0;
    size_t min_parity = 0;
    bool is_bursty = false;
};

fec_protection protection_of(const pjmedia_rtp_fec_setting& setting, const fec_generation& generation)
{
    const double rate = static_cast<double>(setting.fec_ratio * 256) + generation.rate_rounding;
    // The clamp comes before the cast: a ratio of 1 gives 256.5 or 257 and ends as 255, and a
    // negative one ends as 0. A least parity of 0 makes the later test for it pass for any block.
    return {
        .rate = static_cast<int32_t>(std::clamp(rate, 0.0, 255.0)),
        .max_frames = setting.block_max_frames,
        .min_parity = generation.counts_packets ? setting.min_fec_packets : size_t{0},
        .is_bursty = setting.fec_mode != PJMEDIA_RTP_FEC_RANDOM,
    };
}

/// At least one for any rate.
size_t count_parity(size_t packets, int32_t rate)
{
    // Adding 128 rounds to the nearest whole number, so 10 packets at rate 64 give 768 / 256 = 3.
    // One packet at rate 10 would round to 0 and is raised to 1.
    return rate == 0 ? 0 : std::max((packets * static_cast<size_t>(rate) + 128) / 256, size_t{1});
}

/// True when header and padding lie within the packet.
bool is_rtp_packet(const uint8_t* packet, size_t size)
{
    // The size is tested first, so that the fixed header can be read from here on.
    if (size < PJMEDIA_RTP_HEADER_SIZE || packet[0] >> 6 != 2)
        return false;
    size_t needed = PJMEDIA_RTP_HEADER_SIZE + 4 * (packet[0] & 0x0F);
    if (packet[0] & PJMEDIA_RTP_EXTENSION_BIT) {
        // The four bytes that open the extension must be there before its length is read from
        // them.
        if (size < needed + 4)
            return false;
        // The length counts words of 4 bytes after the opening four, so a length of 3 adds 16
        // bytes.
        needed += 4 + size_t{4} * read_be16(packet + needed + 2);
    }
    // The last byte counts the padding including itself, so 0 is not a valid value.
    if (packet[0] & PJMEDIA_RTP_PADDING_BIT) {
        if (packet[size - 1] == 0)
            return false;
        needed += packet[size - 1];
    }
    return needed <= size;
}

}  // namespace

// ---- sender ----

struct pjmedia_rtp_fec_sender {
    const fec_generation* generation = nullptr;
    fec_protection next;     ///< as last set
    // Copied from next at the first packet of a block, or at each packet when settings apply at
    // once.
    fec_protection current;  ///< of the block
    fec::encoder block;
    uint32_t frames = 0;  ///< whole ones in the block
};

namespace {

/// Whether a block is worth its parity at the end of a frame.
bool is_block_complete(const pjmedia_rtp_fec_sender& sender)
{
    const fec_protection& protection = sender.current;
    const fec_generation& generation = *sender.generation;
    // A new maximum that applies at once may be below what is there.
    if (sender.frames == protection.max_frames ||
        (generation.applies_settings_at_once && sender.frames > protection.max_frames))
        return true;

    const size_t packets = sender.block.block_size();
    const size_t parity = count_parity(packets, protection.rate);
    // Rounding makes small blocks dearer than the rate. Three packets at rate 64 get one parity
    // packet, which is 85 in 256 and an excess of 21: the second generation may stop there, the
    // first waits. With a fourth packet the excess is 0 and suits both.
    const int32_t excess = static_cast<int32_t>(parity * 256 / packets) - protection.rate;
    // High rates need at least four packets, and frames that average two packets or more need one
    // on top. Two frames of two packets at rate 100 must therefore wait for a fifth packet.
    const size_t min_packets = (protection.rate > 80 ? 4 : 1) + (packets >= 2 * size_t{sender.frames} ? 1 : 0);
    return excess < generation.max_excess && packets >= min_packets && parity >= protection.min_parity;
}

fec::mask_pattern pattern_of(const pjmedia_rtp_fec_sender& sender)
{
    constexpr size_t LONG_BLOCK = 13;
    // From 13 packets on, the generation alone picks the pattern and the bursty mode no longer
    // counts.
    if (sender.block.block_size() >= LONG_BLOCK)
        return sender.generation->interleaves_long_blocks ? fec::mask_pattern::interleaved : fec::mask_pattern::random;
    return sender.current.is_bursty ? fec::mask_pattern::bursty : fec::mask_pattern::random;
}

}  // namespace

pj_status_t pjmedia_rtp_fec_sender_create(pj_pool_t* pool, const pjmedia_rtp_fec_setting& setting,
                                          pjmedia_rtp_fec_sender** out)
{
    *out = nullptr;
    // Success with a null sender means that protection is off, so callers must test the pointer as
    // well as the status.
    if (setting.fec_mode == PJMEDIA_RTP_FEC_OFF)
        return PJ_SUCCESS;

    auto* sender = pj_pool_new<pjmedia_rtp_fec_sender>(pool);
    if (!sender)
        return PJ_ENOMEM;
    // This must come before the log line and the call below, which both read through it.
    sender->generation = generation_of(setting);
    PJ_LOG(4, SENDER, "webrtc_%s_ulpfec_sender_create", sender->generation->name);
    pjmedia_rtp_fec_sender_set_protection(sender, setting);
    *out = sender;
    return PJ_SUCCESS;
}

void pjmedia_rtp_fec_sender_reset(pjmedia_rtp_fec_sender* sender)
{
    // Only the block and its frame count go. The protection last set stays in force for the next
    // block.
    sender->block.clear();
    sender->frames = 0;
}

void pjmedia_rtp_fec_sender_set_protection(pjmedia_rtp_fec_sender* sender, const pjmedia_rtp_fec_setting& setting)
{
    // A setting with the mode off leaves the earlier protection in place. The generation stays
    // too, whatever type the new setting names.
    if (setting.fec_mode != PJMEDIA_RTP_FEC_OFF)
        sender->next = protection_of(setting, *sender->generation);
}

pj_status_t pjmedia_rtp_fec_sender_add_media_packet(pjmedia_rtp_fec_sender* sender, const void* packet, size_t size,
                                                    size_t fec_packets, bool ends_frame)
{
    const auto* bytes = static_cast<const uint8_t*>(packet);
    if (size > fec::MAX_PACKET_SIZE) {
        PJ_LOG(2, SENDER, "webrtc_%s_ulpfec_sender_add_media_packet packet too big %zu", sender->generation->name,
               size);
        return PJ_ETOOBIG;
    }
    if (!is_rtp_packet(bytes, size)) {
        PJ_LOG(2, SENDER, "webrtc_%s_ulpfec_sender_add_media_packet fail to parse the packet",
               sender->generation->name);
        return PJ_EINVAL;
    }

    // The first generation fixes the protection with a block's first packet, so a change in
    // mid-block waits for the next one.
    if (sender->block.block_size() == 0 || sender->generation->applies_settings_at_once)
        sender->current = sender->next;
    // A refused packet is only logged and the call goes on, so that the end of a frame still
    // counts and can close a full block.
    if (!sender->block.add(packet, size))
        PJ_LOG(3, "ulpfec.c", "AddRtpPacketAndGenerateFec: Can't add media packets for the frame. Max is %zu",
               fec::MAX_PACKETS);
    // Either the caller or the marker bit can end a frame. Until then the packet is just gathered.
    if (!ends_frame && !(bytes[1] & PJMEDIA_RTP_MARKER_BIT))
        return PJ_SUCCESS;

    sender->frames++;
    // A number asked for a frame skips the test of the block and replaces the number derived from
    // the rate. The second generation ignores it.
    const bool is_asked_for = fec_packets > 0 && sender->generation->counts_packets;
    if (!is_asked_for && !is_block_complete(*sender))
        return PJ_SUCCESS;
    const size_t parity = is_asked_for ? fec_packets : count_parity(sender->block.block_size(), sender->current.rate);
    const bool is_protected = sender->block.protect(pattern_of(*sender), parity);
    // At rate 0, or when protection fails, no parity is left to take. The block would then never
    // be cleared by the last take, so it is cleared here.
    if (!sender->block.has_parity())
        pjmedia_rtp_fec_sender_reset(sender);
    return is_protected ? PJ_SUCCESS : PJ_ETOOMANY;
}

bool pjmedia_rtp_fec_sender_has_fec(const pjmedia_rtp_fec_sender* sender)
{
    return sender->block.has_parity();
}

pj_status_t pjmedia_rtp_fec_sender_get_fec_packet(pjmedia_rtp_fec_sender* sender, const uint8_t** data, size_t* size)
{
    *size = 0;
    if (!sender->block.has_parity())
        return PJ_ENOTFOUND;
    // The caller gets a pointer and not a copy, so it should be done with the bytes before it uses
    // the sender again.
    const fec::packet_data& packet = sender->block.take_parity();
    *data = packet.data;
    *size = packet.size;
    // The last parity packet ends the block. Parity should be drained before more media is added,
    // which would otherwise join the old block.
    if (!sender->block.has_parity())
        pjmedia_rtp_fec_sender_reset(sender);
    return PJ_SUCCESS;
}

// ---- receiver ----

struct pjmedia_rtp_fec_receiver {
    const fec_generation* generation = nullptr;
    // Both SSRCs matter only to the generation that checks them. Equal values mean that parity
    // travels on the media's own SSRC.
    uint32_t fec_ssrc = 0;
    uint32_t media_ssrc = 0;
    // Called without a test for null, so it has to be set at creation.
    pjmedia_rtp_fec_recovered_cb callback = nullptr;
    void* user_data = nullptr;
    fec::decoder decoder;
};

namespace {

void hand_over_rebuilt(pjmedia_rtp_fec_receiver* receiver)
{
    while (auto* rebuilt = receiver->decoder.first_due()) {
        // The decoder still needs the packet as it was.
        uint8_t copy[fec::MAX_PACKET_SIZE];
        std::memcpy(copy, rebuilt->data, rebuilt->size);
        // A packet that the callback turns down stays due and is offered again after the next
        // media or parity packet.
        if (receiver->callback(receiver->user_data, copy, rebuilt->size) != PJ_SUCCESS)
            return;
        rebuilt->is_due = false;
    }
}

}  // namespace

pj_status_t pjmedia_rtp_fec_receiver_create(pj_pool_t* pool, const pjmedia_rtp_fec_setting& setting,
                                            pjmedia_rtp_fec_recovered_cb callback, void* user_data,
                                            pjmedia_rtp_fec_receiver** out)
{
    auto* receiver = pj_pool_new<pjmedia_rtp_fec_receiver>(pool);
    *out = receiver;
    if (!receiver)
        return PJ_ENOMEM;
    receiver->generation = generation_of(setting);
    PJ_LOG(4, SENDER, "webrtc_%s_ulpfec_receiver_create", receiver->generation->name);
    receiver->fec_ssrc = setting.fec_ssrc;
    receiver->media_ssrc = setting.media_ssrc;
    receiver->callback = callback;
    receiver->user_data = user_data;
    return PJ_SUCCESS;
}

void pjmedia_rtp_fec_receiver_reset(pjmedia_rtp_fec_receiver* receiver)
{
    PJ_LOG(4, SENDER, "webrtc_%s_ulpfec_receiver_reset", receiver->generation->name);
    receiver->decoder.reset();
}

pj_status_t pjmedia_rtp_fec_receiver_reconfigure(pjmedia_rtp_fec_receiver* receiver,
                                                 const pjmedia_rtp_fec_setting& setting)
{
    if (!receiver)
        return pj_invalid_arg();
    if (!receiver->generation->checks_ssrc)
        return PJ_ENOTSUP;
    receiver->fec_ssrc = setting.fec_ssrc;
    receiver->media_ssrc = setting.media_ssrc;
    // What the decoder has gathered belongs to the old SSRCs and must not be mixed with packets of
    // the new ones.
    pjmedia_rtp_fec_receiver_reset(receiver);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_rtp_fec_receiver_add_media_packet(pjmedia_rtp_fec_receiver* receiver, const void* packet,
                                                      size_t size)
{
    if (size > fec::MAX_PACKET_SIZE) {
        PJ_LOG(2, SENDER, "webrtc_%s_ulpfec_receiver_add_media_packet too big %zu", receiver->generation->name, size);
        return PJ_ETOOBIG;
    }
    if (size < PJMEDIA_RTP_HEADER_SIZE)
        return PJ_ETOOSMALL;
    receiver->decoder.add_media(packet, size);
    // A media packet may be the last piece that earlier parity was waiting for, so rebuilt packets
    // can come up here as well.
    hand_over_rebuilt(receiver);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_rtp_fec_receiver_add_fec_packet(pjmedia_rtp_fec_receiver* receiver,
                                                    const pjmedia_rtp_packet& packet)
{
    const size_t size = byte_cursor_remaining(&packet.payload);
    // The payload must leave room for a fixed RTP header within the largest packet.
    if (size + PJMEDIA_RTP_HEADER_SIZE > fec::MAX_PACKET_SIZE) {
        PJ_LOG(2, SENDER, "webrtc_%s_ulpfec_receiver_add_fec_packet too big %zu", receiver->generation->name, size);
        return PJ_ETOOBIG;
    }

    uint32_t protected_ssrc = pjmedia_rtp_ssrc(packet.header);
    if (receiver->generation->checks_ssrc) {
        // Parity on an SSRC of its own is for the media by agreement.
        if (receiver->fec_ssrc != receiver->media_ssrc)
            protected_ssrc = receiver->media_ssrc;
        // Reached with a foreign SSRC only when parity and media share one. Such parity is dropped
        // without an error.
        if (protected_ssrc != receiver->media_ssrc)
            return PJ_SUCCESS;
    }
    receiver->decoder.add_parity(pjmedia_rtp_seq(packet.header), protected_ssrc, byte_cursor_ptr(&packet.payload),
                                 size);
    hand_over_rebuilt(receiver);
    return PJ_SUCCESS;
}
