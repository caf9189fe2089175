/// Extensions with facts about their packet.

#include <pjmedia/rtp_extenders.h>

#include <algorithm>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pjmedia/rtp.h>

#include "rtp_ext_kinds.h"

namespace {

// Provides the extenders that put small facts about a packet into its header, and the readers that
// take them out again. Each sending kind is a record with its values and a table of functions:
// `get_len` decides whether it takes part, `build` writes what is known with the header, and
// `update` writes what is known only at sending. Setters store the values beforehand and do
// nothing for an extender of another kind. Readers store what they find in a common info record
// and set a flag there, so that a value counts only with its flag.
constexpr char SENDER[] = "rtp_ext";

/// Initial bandwidths travel in this unit.
constexpr uint32_t BANDWIDTH_UNIT_BPS = 8000;

struct audio_level_extender : pjmedia_rtp_extender {
    bool has_voice = false;
    // Only the low seven bits are sent.
    uint8_t level = 0;
    // The address of this table also identifies the kind: rtp_extender_as compares it before it
    // casts.
    static const pjmedia_rtp_ext_op OP;
};

/// The level is known only after the header was built.
pj_status_t audio_level_update(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t)
{
    const auto* level = static_cast<audio_level_extender*>(ext);
    // Voice takes the top bit: with voice and a level of 30 the byte is 0x9E.
    data[0] = static_cast<uint8_t>((level->has_voice ? 0x80 : 0) | (level->level & 0x7F));
    return PJ_SUCCESS;
}

// There is no `build`, so the byte stays 0 until the packet is updated.
const pjmedia_rtp_ext_op audio_level_extender::OP = {RTP_SIG_AUDIO_LEVEL, PJMEDIA_RTP_EXT_AUDIO_LEVEL,
                                                     rtp_extender_len_if_enabled<1>, nullptr, audio_level_update};

struct frame_info_extender : pjmedia_rtp_extender {
    // Keeps the extension out of one packet when no other flag is set. It is a mark for
    // frame_info_get_len and is not sent.
    static constexpr uint8_t SKIP_ZERO = 0x80;  ///< once

    uint8_t flags = 0;
    static const pjmedia_rtp_ext_op OP;
};

pj_status_t frame_info_get_len(pjmedia_rtp_extender* ext, size_t* length)
{
    auto* info = static_cast<frame_info_extender*>(ext);
    const bool skip = info->flags == frame_info_extender::SKIP_ZERO;
    // Asking for the length uses up the mark, so it must happen once per packet. 0x80 alone
    // declines now and is sent as 0 the next time; 0x81 is not skipped and goes out as 0x01.
    info->flags &= ~frame_info_extender::SKIP_ZERO;
    *length = 1;
    return skip ? PJ_EIGNORED : PJ_SUCCESS;
}

pj_status_t frame_info_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t, size_t)
{
    data[0] = static_cast<frame_info_extender*>(ext)->flags;
    return PJ_SUCCESS;
}

const pjmedia_rtp_ext_op frame_info_extender::OP = {RTP_SIG_FRAME_INFO, PJMEDIA_RTP_EXT_FRAME_INFO, frame_info_get_len,
                                                    frame_info_build, nullptr};

struct audio_piggyback_extender : pjmedia_rtp_extender {
    static const pjmedia_rtp_ext_op OP;
};

/// The audio packet begins where the payload ends.
pj_status_t audio_piggyback_build(pjmedia_rtp_extender*, const pjmedia_rtp_header*, uint8_t* data, size_t,
                                  size_t payload_length)
{
    // The receiver splits its data at this number: 1000 means that the audio begins after 1000
    // bytes of payload. The two bytes are guaranteed by the length in the table below.
    write_be16(data, static_cast<uint16_t>(payload_length));
    return PJ_SUCCESS;
}

const pjmedia_rtp_ext_op audio_piggyback_extender::OP = {RTP_SIG_AUDIO_PIGGYBACK, PJMEDIA_RTP_EXT_AUDIO_PIGGYBACK,
                                                         rtp_extender_len_if_enabled<2>, audio_piggyback_build,
                                                         nullptr};

struct crc_extender : pjmedia_rtp_extender {
    // Written at build time, so it must be set before the header is encoded.
    uint16_t crc = 0;
    static const pjmedia_rtp_ext_op OP;
};

pj_status_t crc_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t, size_t)
{
    write_be16(data, static_cast<crc_extender*>(ext)->crc);
    return PJ_SUCCESS;
}

const pjmedia_rtp_ext_op crc_extender::OP = {RTP_SIG_CRC, PJMEDIA_RTP_EXT_CRC, rtp_extender_len_if_enabled<2>,
                                             crc_build, nullptr};

struct initial_bandwidth_extender : pjmedia_rtp_extender {
    // Both values are already in units of BANDWIDTH_UNIT_BPS.
    uint8_t uplink = 0;
    uint8_t downlink = 0;
    static const pjmedia_rtp_ext_op OP;
};

pj_status_t initial_bandwidth_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t, size_t)
{
    const auto* bandwidth = static_cast<initial_bandwidth_extender*>(ext);
    data[0] = bandwidth->uplink;
    data[1] = bandwidth->downlink;
    return PJ_SUCCESS;
}

const pjmedia_rtp_ext_op initial_bandwidth_extender::OP = {RTP_SIG_INITIAL_BANDWIDTH, PJMEDIA_RTP_EXT_INITIAL_BANDWIDTH,
                                                           rtp_extender_len_if_enabled<2>, initial_bandwidth_build,
                                                           nullptr};

struct probing_extender : pjmedia_rtp_extender {
    // Cluster and index are written at build time, so they must be set before each probing packet
    // is encoded.
    uint8_t cluster_id = 0;
    uint8_t index = 0;
    static const pjmedia_rtp_ext_op OP;
};

pj_status_t probing_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t, size_t)
{
    const auto* probe = static_cast<probing_extender*>(ext);
    data[0] = probe->cluster_id;
    data[1] = probe->index;
    return PJ_SUCCESS;
}

// The reader for this kind is not in the table from the start; rtp_ext_register_probing adds it.
const pjmedia_rtp_ext_op probing_extender::OP = {RTP_SIG_PROBING, PJMEDIA_RTP_EXT_PROBING,
                                                 rtp_extender_len_if_enabled<2>, probing_build, nullptr};

struct short_offset_extender : pjmedia_rtp_extender {
    uint32_t clock_rate = 0;
    // Belongs together with ts_base: both name the same moment, once as an RTP timestamp and once
    // on the clock. If they do not match, each offset is wrong by the difference.
    uint32_t rtp_ts_base = 0;
    pj_timestamp ts_base;
    bool precise = false;
    // Writes the offset already with the header. A later update replaces it in either case.
    bool write_at_build = false;
    static const pjmedia_rtp_ext_op OP;
};

pj_status_t short_offset_update(pjmedia_rtp_extender* ext, const pjmedia_rtp_header* header, uint8_t* data,
                                size_t length)
{
    // On an update the length comes from the packet, so it is checked before two bytes are
    // written.
    if (length < 2)
        return PJ_EBUG;
    const auto* offset = static_cast<short_offset_extender*>(ext);
    // Unsigned subtraction stays right when the timestamp wraps: from 4294967000 to 704 is 1000
    // ticks. rtp_ts_delta_ms turns this into the lag behind the clock, so a packet sent 40 ms late
    // carries 0x0028.
    const uint32_t rtp_delta = pjmedia_rtp_timestamp(header) - offset->rtp_ts_base;
    write_be16(
        data, static_cast<uint16_t>(rtp_ts_delta_ms(&offset->ts_base, rtp_delta, offset->clock_rate, offset->precise)));
    return PJ_SUCCESS;
}

pj_status_t short_offset_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header* header, uint8_t* data,
                               size_t length, size_t)
{
    const bool now = static_cast<short_offset_extender*>(ext)->write_at_build;
    // Otherwise the two bytes keep the zeros that the encoder put there.
    return now ? short_offset_update(ext, header, data, length) : PJ_SUCCESS;
}

// The length does not depend on `enabled`, so this kind takes part in every packet once it is
// added.
const pjmedia_rtp_ext_op short_offset_extender::OP = {RTP_SIG_SHORT_OFFSET, PJMEDIA_RTP_EXT_SHORT_OFFSET,
                                                      rtp_extender_len<2>, short_offset_build, short_offset_update};

struct transport_seq_num_extender : pjmedia_rtp_extender {
    uint16_t seq = 0;
    static const pjmedia_rtp_ext_op OP;
};

/// Numbers are given in the order of sending, so only now.
pj_status_t transport_seq_num_update(pjmedia_rtp_extender* ext, const pjmedia_rtp_header*, uint8_t* data, size_t length)
{
    if (length < 2)
        return PJ_EBUG;
    // Takes the number that was set last, so transport_seq_num_extender_set must come right before
    // the update of the packet it is meant for.
    write_be16(data, static_cast<transport_seq_num_extender*>(ext)->seq);
    return PJ_SUCCESS;
}

// Takes its two bytes whether enabled or not, and leaves them zero until the update.
const pjmedia_rtp_ext_op transport_seq_num_extender::OP = {RTP_SIG_TRANSPORT_SEQ_NUM, PJMEDIA_RTP_EXT_TRANSPORT_SEQ_NUM,
                                                           rtp_extender_len<2>, nullptr, transport_seq_num_update};

pj_status_t parse_probing(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    // Declining before anything is read lets another reader with the same id have the data.
    if (info->accept_fast_ramp)
        return PJ_EIGNORED;
    uint8_t bytes[2];
    if (byte_cursor_read(data, bytes, 2) != PJ_SUCCESS)
        return PJ_EINVAL;
    info->probe_cluster = bytes[0];
    info->probe_index = bytes[1];
    info->flags |= PJMEDIA_RTP_HAS_PROBING;
    return PJ_SUCCESS;
}

pj_status_t parse_transport_seq_num(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    // The stream must ask for transport numbers. Otherwise the data are offered to the next reader
    // with this id, or skipped.
    if (!info->accept_transport_seq_num)
        return PJ_EIGNORED;
    uint8_t bytes[2];
    if (byte_cursor_read(data, bytes, 2) != PJ_SUCCESS)
        return PJ_EINVAL;
    info->transport_seq_num = read_be16(bytes);
    info->flags |= PJMEDIA_RTP_HAS_FEEDBACK;
    return PJ_SUCCESS;
}

}  // namespace

void rtp_extender_set_enabled(pjmedia_rtp_extender* ext, bool enabled)
{
    // Has an effect only on kinds whose length depends on it. Frame info, short offset and
    // transport number do not look at it.
    if (ext)
        ext->enabled = enabled;
}

bool rtp_extender_get_enabled(const pjmedia_rtp_extender* ext)
{
    // Null counts as not enabled.
    return ext && ext->enabled;
}

pj_status_t audio_level_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out)
{
    PJ_LOG(3, SENDER, "EXT_HDR: audio_level_extender_create");
    return rtp_extender_create(pool, audio_level_extender(), out);
}

void audio_level_extender_set_level(pjmedia_rtp_extender* ext, bool has_voice, uint8_t level)
{
    // A null pointer or another kind leaves everything unchanged, here and in the setters below.
    if (auto* audio_level = rtp_extender_as<audio_level_extender>(ext)) {
        audio_level->has_voice = has_voice;
        audio_level->level = level;
    }
}

pj_status_t media_frame_info_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER, "EXT_HDR: media_frame_info_extender created");
    return rtp_extender_create(pool, frame_info_extender(), out);
}

void media_frame_info_extender_set(pjmedia_rtp_extender* ext, uint8_t flags)
{
    // Replaces all flags at once and stays in force for later packets; only SKIP_ZERO is used up.
    if (auto* info = rtp_extender_as<frame_info_extender>(ext))
        info->flags = flags;
}

pj_status_t audio_piggyback_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER, "EXT_HDR: audio_piggyback_extender_create");
    audio_piggyback_extender piggyback;
    // Takes part from the start, until audio_piggyback_extender_set_enable turns it off. The
    // offset itself needs no setter, as the encoder passes the payload length.
    piggyback.enabled = true;
    return rtp_extender_create(pool, piggyback, out);
}

void audio_piggyback_extender_set_enable(pjmedia_rtp_extender* ext, bool enable)
{
    if (auto* piggyback = rtp_extender_as<audio_piggyback_extender>(ext))
        piggyback->enabled = enable;
}

pj_status_t crc_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER, "EXT_HDR: crc_extender_create");
    return rtp_extender_create(pool, crc_extender(), out);
}

void crc_extender_set_crc(pjmedia_rtp_extender* ext, uint16_t value)
{
    if (auto* crc = rtp_extender_as<crc_extender>(ext))
        crc->crc = value;
}

pj_status_t initial_bandwidth_extender_create(pj_pool_t* pool, uint32_t uplink_bps, uint32_t downlink_bps, bool enabled,
                                              pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER, "EXT_HDR: initial_bandwidth_extender_create");
    const auto units = [](uint32_t bps) {
        // Rounds down and stops at 255: 1000000 bps become 125, and 2040000 or more become 255.
        // Less than 8000 bps become 0, which the reader takes as no statement.
        return static_cast<uint8_t>(std::min<uint32_t>(bps / BANDWIDTH_UNIT_BPS, UINT8_MAX));
    };
    initial_bandwidth_extender bandwidth;
    bandwidth.enabled = enabled;
    bandwidth.uplink = units(uplink_bps);
    bandwidth.downlink = units(downlink_bps);
    return rtp_extender_create(pool, bandwidth, out);
}

pj_status_t probing_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER, "EXT_HDR: probing_extender_create");
    return rtp_extender_create(pool, probing_extender(), out);
}

void probing_extender_set_cluster(pjmedia_rtp_extender* ext, uint8_t cluster_id, uint8_t index)
{
    if (auto* probe = rtp_extender_as<probing_extender>(ext)) {
        // Both values stay until the next call, so each probing packet needs its own index set
        // before it is encoded.
        probe->cluster_id = cluster_id;
        probe->index = index;
    }
}

pj_status_t short_offset_extender_create(pj_pool_t* pool, uint32_t clock_rate, uint32_t rtp_ts_base,
                                         const pj_timestamp* ts_base, bool precise, bool write_at_build,
                                         pjmedia_rtp_extender** out)
{
    PJ_LOG(4, SENDER,
           "EXT_HDR: short_offset_extender_create rtp_ts_base: %u, ts_base: %llu, clock rate: %u, precise %d, "
           "enable_build_ext_op %d",
           rtp_ts_base, static_cast<unsigned long long>(ts_base->u64), clock_rate, precise, write_at_build);
    short_offset_extender offset;
    offset.clock_rate = clock_rate;
    offset.rtp_ts_base = rtp_ts_base;
    // The clock value is copied, so the caller's need not outlive the call. The pointer must not
    // be null; the log line above already reads it.
    offset.ts_base = *ts_base;
    offset.precise = precise;
    offset.write_at_build = write_at_build;
    return rtp_extender_create(pool, offset, out);
}

pj_status_t transport_seq_num_extender_create(pj_pool_t* pool, pjmedia_rtp_extender** out)
{
    PJ_LOG(3, SENDER, "EXT_HDR: transport_seq_num_extender created");
    return rtp_extender_create(pool, transport_seq_num_extender(), out);
}

void transport_seq_num_extender_set(pjmedia_rtp_extender* ext, uint16_t seq)
{
    // Replaces the number without touching packets that are already built; they get it when they
    // are updated.
    if (auto* transport_seq_num = rtp_extender_as<transport_seq_num_extender>(ext))
        transport_seq_num->seq = seq;
}

// ---- reading ----

pj_status_t rtp_ext_register_probing()
{
    // Until this is called, probing data are skipped as unknown. Calling it again changes nothing.
    return rtp_ext_register_parser(RTP_SIG_PROBING, PJMEDIA_RTP_EXT_PROBING, parse_probing);
}

pj_status_t rtp_ext_register_transport_seq_num()
{
    // Registering is not enough: a stream also has to set accept_transport_seq_num in its info
    // record.
    return rtp_ext_register_parser(RTP_SIG_TRANSPORT_SEQ_NUM, PJMEDIA_RTP_EXT_TRANSPORT_SEQ_NUM,
                                   parse_transport_seq_num);
}

pj_status_t rtp_ext_parse_audio_level(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t byte = 0;
    if (byte_cursor_read(data, &byte, 1) != PJ_SUCCESS)
        return PJ_EINVAL;
    // The reverse of audio_level_update: 0x9E gives voice and a level of 30.
    info->has_voice = byte & 0x80;
    info->audio_level = byte & 0x7F;
    info->flags |= PJMEDIA_RTP_HAS_AUDIO_LEVEL;
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_parse_time_offset(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t bytes[4];
    if (byte_cursor_read(data, bytes, 4) != PJ_SUCCESS)
        return PJ_EINVAL;
    info->time_offset = read_be32(bytes);
    // Long and short offsets share one flag, so the other value is reset. If a packet has both,
    // the one read last remains.
    info->short_offset = 0;
    info->flags |= PJMEDIA_RTP_HAS_OFFSET;
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_parse_short_offset(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t bytes[2];
    if (byte_cursor_read(data, bytes, 2) != PJ_SUCCESS)
        return PJ_EINVAL;
    // The cast brings back the sign: 0xFFF6 is -10.
    info->short_offset = static_cast<int16_t>(read_be16(bytes));
    info->time_offset = 0;
    info->flags |= PJMEDIA_RTP_HAS_OFFSET;
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_parse_frame_info(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    // Fails on empty data, and then the flag is not set. Bytes beyond the first are ignored.
    if (byte_cursor_read(data, &info->frame_info, 1) != PJ_SUCCESS)
        return PJ_EINVAL;
    info->flags |= PJMEDIA_RTP_HAS_FRAME_INFO;
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_parse_audio_piggyback(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t bytes[2];
    if (byte_cursor_read(data, bytes, 2) != PJ_SUCCESS)
        return PJ_EINVAL;
    // Only stored here. split_payload compares it with the data that are really there.
    info->piggyback_offset = read_be16(bytes);
    info->flags |= PJMEDIA_RTP_HAS_AUDIO_PIGGYBACK;
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_parse_crc(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t bytes[2];
    if (byte_cursor_read(data, bytes, 2) != PJ_SUCCESS)
        return PJ_EINVAL;
    info->crc = read_be16(bytes);
    // The flag sets a received value of 0 apart from none at all; rtp_ext_info_get_crc relies on
    // it.
    info->flags |= PJMEDIA_RTP_HAS_CRC;
    return PJ_SUCCESS;
}

/// A zero says nothing.
pj_status_t rtp_ext_parse_initial_bandwidth(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t bytes[2];
    if (byte_cursor_read(data, bytes, 2) != PJ_SUCCESS)
        return PJ_EINVAL;
    // A zero leaves the earlier value in place, for each direction on its own. The flag is set
    // even when both are zero.
    if (bytes[0])
        info->initial_uplink = bytes[0];
    if (bytes[1])
        info->initial_downlink = bytes[1];
    info->flags |= PJMEDIA_RTP_HAS_INITIAL_BANDWIDTH;
    return PJ_SUCCESS;
}

uint8_t rtp_ext_info_get_frame_flags(const pjmedia_rtp_ext_info* info, bool keep)
{
    if (!(info->flags & PJMEDIA_RTP_HAS_FRAME_INFO))
        return 0;
    // Unless the caller wants the byte as received, bit 0x04 is added: 0x01 becomes 0x05. A packet
    // without frame info gives 0, without that bit.
    return keep ? info->frame_info : info->frame_info | 0x04;
}

pj_status_t rtp_ext_info_get_crc(const pjmedia_rtp_ext_info* info, uint16_t* crc)
{
    // Without a received value the caller's variable is not written, so the status must be checked
    // first.
    if (!(info->flags & PJMEDIA_RTP_HAS_CRC))
        return PJ_EINVAL;
    *crc = info->crc;
    return PJ_SUCCESS;
}
