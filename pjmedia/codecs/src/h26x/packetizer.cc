/// The H.26x packetizer: its settings, and cutting pictures into payloads.

#include "h26x/packetizer.h"

#include <algorithm>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "h26x/nal.h"

namespace {

// Cuts a coded picture in place into RTP payloads, one for each call. pjmedia_h26x_packetize wraps
// the caller's buffer in a cut, and cut_next either goes on with the unit under way or finds the
// next start code and chooses between single, aggregate and fragment. Payload headers are written
// over bytes of the picture, so the same buffer has to come back until position reaches size.
// Between calls the caller keeps position, and the packetizer keeps the fragmented unit, which is
// under way while unit_end isn't 0.
constexpr char SENDER[] = "h26xpack";
constexpr size_t MAX_AGGREGATED_UNITS = 32;

/// A unit in the picture, without its start code.
struct unit_range {
    size_t begin = 0;
    size_t end = 0;
    size_t size() const { return end - begin; }
};

/// A picture, and the payload that is cut from it.
struct cut {
    pjmedia_h26x_packetizer& packetizer;
    const h26x_nal_rules& rules;
    uint8_t* picture;
    size_t size;

    size_t position = 0;
    uint8_t* payload = nullptr;
    size_t payload_size = 0;

    const pjmedia_h26x_packetizer_cfg& cfg() const { return packetizer.cfg; }
    uint8_t type(const unit_range& unit) const { return rules.type(picture[unit.begin]); }
    uint8_t importance(const unit_range& unit) const { return rules.importance(picture[unit.begin]); }
};

/// The unit whose start code stands at `at`. False when there is none.
bool find_unit(const cut& cut, size_t at, unit_range* unit)
{
    const size_t start_code = h26x_start_code_size(cut.picture, at, cut.size);
    unit->begin = at + start_code;
    if (start_code == 0 || cut.size - unit->begin < cut.rules.header_size)
        return false;
    unit->end = h26x_find_start_code(cut.picture, unit->begin, cut.size);
    // A unit shorter than its header is refused, so type() and importance() can read its first
    // byte.
    return unit->size() >= cut.rules.header_size;
}

/// Whether the second unit belongs into the same packet as the first, when both are parts of a key picture.
bool is_key_pair(uint8_t first, uint8_t second)
{
    // The pairs form chains such as SPS, PPS, SEI, IDR. An IDR unit ends the chain, so a second
    // IDR slice is never joined.
    switch (first) {
        case H264_NAL_SPS:
            return second == H264_NAL_PPS;
        case H264_NAL_PPS:
            return second == H264_NAL_IDR || second == H264_NAL_SEI;
        case H264_NAL_SEI:
            return second == H264_NAL_IDR;
        default:
            return false;
    }
}

/// Joins the unit with what belongs to the same key picture, when all of it is too large for one packet.
unit_range join_key_picture(const cut& cut, const unit_range& first)
{
    if (!cut.cfg().aggregate || cut.rules.is_h265())
        return first;
    // The units ahead of the last one have to fit into one packet with the fragment header.
    // Example for H.264 with start codes of 4 bytes and an mtu of 1380: SPS 20, PPS 8, IDR 5000.
    // The IDR unit begins 36 bytes behind the SPS, 36 + 2 fits, and the joined range has 5036
    // bytes. The start codes between the units stay inside it and travel as data.
    unit_range last = first, next;
    while (find_unit(cut, last.end, &next) && is_key_pair(cut.type(last), cut.type(next)) &&
           next.begin - first.begin + cut.rules.fragment_header_size <= cut.cfg().mtu)
        last = next;
    const unit_range joined = {first.begin, last.end};
    // Below the mtu the units are left to cut_aggregate. When nothing was joined, both results are
    // the same range.
    return joined.size() < cut.cfg().mtu ? first : joined;
}

void cut_single(cut& cut, const unit_range& unit)
{
    cut.payload = cut.picture + unit.begin;
    cut.payload_size = unit.size();
    cut.position = unit.end;
    if (cut.cfg().log)
        PJ_LOG(3, SENDER, "Packetized single H26X NAL unit (pos=%td, type=%d, NRI=%d, len=%zu/%zu)",
               static_cast<ptrdiff_t>(unit.end), cut.type(unit), cut.importance(unit), unit.size(), cut.size);
}

/// Puts as many units as fit into one payload. False when that is only one.
bool cut_aggregate(cut& cut, const unit_range& first)
{
    unit_range units[MAX_AGGREGATED_UNITS] = {first};
    size_t count = 1;
    // The aggregate header size includes the length field of the first unit. H.264 units of 20 and
    // 8 bytes give 20 + 3, then 8 + 2 more: 33 bytes.
    size_t used = first.size() + cut.rules.aggregate_header_size;
    uint8_t importance = cut.importance(first);
    if (first.begin < cut.rules.aggregate_header_size)
        return false;  // no room in front for the header
    while (count < MAX_AGGREGATED_UNITS && find_unit(cut, units[count - 1].end, &units[count])) {
        const unit_range& unit = units[count];
        used += unit.size() + H26X_UNIT_LENGTH_SIZE;
        // The unit that breaks the limit is in the array but not counted. The next call finds it
        // again, because position stops at the end of the last counted one.
        if (used > cut.cfg().mtu)
            break;
        // The common header carries the highest importance, so that the packet is treated as well
        // as its most important unit demands.
        importance = std::max(importance, cut.importance(unit));
        ++count;
    }
    if (count < 2)
        return false;

    // A length is shorter than a start code, so units only move towards the front.
    cut.payload = cut.picture + first.begin - cut.rules.aggregate_header_size;
    uint8_t* to = cut.payload;
    pjmedia_h26x_write_nal_header(cut.rules, cut.rules.aggregate, importance, &to);
    // The order matters: going from front to back, a unit is moved before the space it leaves is
    // written to.
    for (size_t i = 0; i < count; ++i) {
        write_be16(to, static_cast<uint16_t>(units[i].size()));
        to += H26X_UNIT_LENGTH_SIZE;
        std::copy(cut.picture + units[i].begin, cut.picture + units[i].end, to);
        to += units[i].size();
        if (cut.cfg().log)
            PJ_LOG(3, SENDER, "Packetized aggregation of %d H26X NAL unit (len=%zu)", static_cast<int>(i),
                   units[i].size());
    }
    cut.payload_size = to - cut.payload;
    cut.position = units[count - 1].end;
    if (cut.cfg().log)
        PJ_LOG(3, SENDER, "Packetized aggregation of %d H26X NAL units (pos=%td, NRI=%d len=%zu/%zu)",
               static_cast<int>(count), static_cast<ptrdiff_t>(cut.position), importance, cut.payload_size, cut.size);
    return true;
}

/// Bytes of a fragment, with its headers.
size_t fragment_size(const cut& cut, const unit_range& unit)
{
    const pjmedia_h26x_packetizer_cfg& cfg = cut.cfg();
    // Without even_split only a unit below the mtu that has to be split anyway, because of
    // min_packets, gets reckoned sizes. The others fill their packets.
    if (!cfg.even_split && (cfg.min_packets <= 1 || unit.size() >= cfg.mtu))
        return cfg.mtu;
    const size_t rest = cut.size - unit.begin;
    // Example for H.264, a unit of 3000 bytes that ends the picture, mtu 1380: 3000 / 1378 + 1 = 3
    // fragments, a part of (2999 + 2) / 3 = 1000 and a size of 1002. The fragments carry 1000,
    // 1000 and 999 bytes, since the unit's header isn't sent.
    const size_t count = std::max<size_t>(rest / (cfg.mtu - cut.rules.fragment_header_size) + 1, cfg.min_packets);
    // For H.264 both choices are equal. An H.265 unit of 3000 bytes gets a size of 1003 with its
    // own headers, so three fragments; with those of H.264 it gets 1002, which leaves 999 bytes of
    // data in each and one byte for a fourth.
    const h26x_nal_rules& rules = cfg.generic_sizing ? cut.rules : H264_NAL_RULES;
    const size_t part = (rest - rules.header_size + count - 1) / count;
    const size_t size = part + rules.fragment_header_size;
    if (cfg.log)
        PJ_LOG(4, SENDER, "start packet nal start %td nal end %td nal len %zu packet count %u size %u",
               static_cast<ptrdiff_t>(unit.begin), static_cast<ptrdiff_t>(unit.end), unit.size(),
               static_cast<uint32_t>(count), static_cast<uint32_t>(size));
    return std::max<size_t>(size, cut.rules.fragment_header_size + 1);  // at least one byte gets on
}

void cut_fragment(cut& cut, bool is_first)
{
    pjmedia_h26x_packetizer& packetizer = cut.packetizer;
    // The headers overwrite what was sent already, or the unit's own header and start code.
    cut.payload = cut.picture + cut.position - cut.rules.fragment_header_size;
    // Counts the headers of this fragment too, so that it compares directly with frag_size.
    const size_t rest = packetizer.unit_end - cut.position + cut.rules.fragment_header_size;
    const bool is_last = rest <= packetizer.frag_size;
    uint8_t* header = cut.payload;
    pjmedia_h26x_write_nal_header(cut.rules, cut.rules.fragment, packetizer.unit_importance, &header);
    *header = packetizer.unit_type | (is_first ? H26X_FRAGMENT_FIRST : 0) | (is_last ? H26X_FRAGMENT_LAST : 0);
    cut.payload_size = std::min(packetizer.frag_size, rest);
    cut.position += cut.payload_size - cut.rules.fragment_header_size;
    // Position is now at the end of the unit, and the 0 makes the next call look for a start code
    // there.
    if (is_last)
        packetizer.unit_end = 0;
    if (cut.cfg().log)
        PJ_LOG(3, SENDER, "Packetized fragmented H26X NAL unit (pos=%td, type=%d, NRI=%d, S=%d, E=%d, len=%zu/%zu)",
               static_cast<ptrdiff_t>(cut.position), packetizer.unit_type, packetizer.unit_importance, is_first,
               is_last, cut.payload_size, cut.size);
}

void cut_first_fragment(cut& cut, const unit_range& unit)
{
    cut.packetizer.frag_size = fragment_size(cut, unit);
    cut.packetizer.unit_end = unit.end;
    // Type and importance have to be read before cut_fragment, whose headers overwrite the unit's
    // own header. Later fragments take them from the packetizer.
    cut.packetizer.unit_type = cut.type(unit);
    cut.packetizer.unit_importance = cut.importance(unit);
    cut.position = unit.begin + cut.rules.header_size;
    cut_fragment(cut, true);
}

pj_status_t cut_next(cut& cut)
{
    const pjmedia_h26x_packetizer_cfg& cfg = cut.cfg();
    if (cut.packetizer.unit_end != 0) {
        cut_fragment(cut, false);
        return PJ_SUCCESS;
    }

    unit_range unit, next;
    if (!find_unit(cut, cut.position, &unit))
        return PJ_EINVAL;
    // A delimiter is skipped when another unit follows, and sent when it is all that remains.
    // Nothing else has to be moved, as position is set from the unit that is cut.
    if (cut.type(unit) == cut.rules.delimiter && find_unit(cut, unit.end, &next))
        unit = next;

    if (cfg.mode == H26X_SINGLE_UNITS && unit.size() > cfg.mtu) {
        PJ_LOG(2, "h26x_packetizer.c", "MTU too small for H.26X (required=%td, MTU=%d)",
               static_cast<ptrdiff_t>(unit.size()), static_cast<int>(cfg.mtu));
        return PJ_ETOOSMALL;
    }
    if (cfg.mode == H26X_SINGLE_UNITS) {
        cut_single(cut, unit);
        return PJ_SUCCESS;
    }

    const unit_range joined = join_key_picture(cut, unit);
    // Example: with min_packets 3, single_max 1000 and an mtu of 1380, a unit of 1200 bytes would
    // fit into a packet but is cut into fragments.
    const bool fits = unit.size() <= cfg.mtu && (cfg.min_packets <= 1 || unit.size() <= cfg.single_max);
    if (joined.end != unit.end || !fits)
        cut_first_fragment(cut, joined);
    else if (!cut_aggregate(cut, unit))
        cut_single(cut, unit);
    return PJ_SUCCESS;
}

}  // namespace

// The mode doesn't come from the parameters. Whoever wants single units changes the configuration
// before creating the packetizer.
pj_status_t pjmedia_h26x_packetizer_cfg_init(pjmedia_h26x_packetizer_cfg* cfg, const pjmedia_vid_codec_param* param)
{
    if (!cfg || !param)
        return pj_invalid_arg();
    const auto& common = param->common_param;
    const auto& encoder = param->encoder_param;
    *cfg = {
        .fmt_id = param->enc_fmt.id,
        .codec_fmt_id = param->codec_fmt_id,
        .mtu = param->enc_mtu,
        .mode = H26X_NON_INTERLEAVED,
        .min_packets = encoder.min_packets_per_frame,
        .single_max = encoder.min_fragmentation_size,
        .even_split = encoder.equalize_packet_sizes,
        .generic_sizing = encoder.enable_fragmentation_fix,
        .log = common.enable_packetizer_logging,
        .start_code_4 = param->decoder_param.enable_h26x_nal_start_code_4bytes,
        .aggregate = common.bundle_sps_pps_kf_v1,
    };
    return PJ_SUCCESS;
}

// The configuration is copied. The packetizer lives in the pool and goes with it.
pj_status_t pjmedia_h26x_packetizer_create(pj_pool_t* pool, const pjmedia_h26x_packetizer_cfg* cfg,
                                           pjmedia_h26x_packetizer** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    if (cfg && cfg->mode > H26X_NON_INTERLEAVED)
        return PJ_ENOTSUP;
    *out = pj_pool_new<pjmedia_h26x_packetizer>(pool);
    if (!*out)
        return PJ_ENOMEM;
    if (cfg)
        (*out)->cfg = *cfg;
    return PJ_SUCCESS;
}

// A unit under way keeps the fragment size that was chosen with its first fragment. The new limit
// counts from the next unit on.
void pjmedia_h26x_packetizer_set_mtu(pjmedia_h26x_packetizer* packetizer, uint32_t mtu)
{
    PJ_LOG(3, SENDER, "update MTU to %d", static_cast<int>(mtu));
    packetizer->cfg.mtu = mtu;
}

pj_status_t pjmedia_h26x_packetize(pjmedia_h26x_packetizer* packetizer, uint8_t* picture, size_t size, size_t* position,
                                   uint8_t** payload, size_t* payload_size)
{
    if (!packetizer || !picture || !position || *position > size || !payload || !payload_size)
        return pj_invalid_arg();
    const h26x_nal_rules& rules = h26x_nal_rules_of(packetizer->cfg.fmt_id);
    // A smaller mtu would leave no room for data, and fragment_size would divide by zero when both
    // are equal.
    if (packetizer->cfg.mtu <= rules.fragment_header_size)
        return PJ_ETOOSMALL;
    if (*position == 0) {
        packetizer->unit_end = 0;  // of a picture that was given up
        if (size > 0 && packetizer->cfg.log)
            PJ_LOG(3, SENDER, "<< Start packing new frame >>");
    }

    cut cut{.packetizer = *packetizer, .rules = rules, .picture = picture, .size = size, .position = *position};
    // On failure the caller's position and payload stay as they were.
    if (const pj_status_t status = cut_next(cut))
        return status;
    *position = cut.position;
    *payload = cut.payload;
    *payload_size = cut.payload_size;
    return PJ_SUCCESS;
}
