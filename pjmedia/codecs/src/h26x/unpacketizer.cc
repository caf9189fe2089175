/// The H.26x packetizer: putting pictures together from payloads, and what a payload tells about its picture.

#include <algorithm>
#include <span>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>

#include "h26x/nal.h"
#include "h26x/packetizer.h"

namespace {

// Rebuilds a picture from RTP payloads in the caller's buffer, with a start code before each unit,
// and reads from one payload what it tells about its picture. pjmedia_h26x_unpacketize wraps the
// buffer in an output, and add_payload chooses the kind by the type in the first byte. Two things
// last from payload to payload: last_complete_end, to which a loss takes the position back, and
// unsynced, which keeps later parts of a broken unit out. pjmedia_vid_codec_get_frame_info uses
// neither of them.
constexpr char SENDER[] = "h26xunpack";
/// Room for the start codes of a usual aggregate, which are longer than its lengths.
constexpr size_t AGGREGATE_RESERVE = 32;

using payload_bytes = std::span<const uint8_t>;

/// The picture that grows.
struct output {
    pjmedia_h26x_packetizer& packetizer;
    const h26x_nal_rules& rules;
    uint8_t* data;
    size_t size;
    // Refers to the caller's variable, so a change counts even when the call then fails.
    size_t& position;
    bool& is_key;

    /// After a loss: the decoder never sees a unit with a hole.
    void drop_unit()
    {
        packetizer.unsynced = true;
        position = packetizer.last_complete_end;
    }
    size_t room() const { return size - position; }
    size_t start_code_size() const { return packetizer.cfg.start_code_4 ? 4 : 3; }
    void append(payload_bytes bytes)
    {
        std::copy(bytes.begin(), bytes.end(), data + position);
        position += bytes.size();
    }
    void append_start_code()
    {
        // The last 3 or all 4 of these bytes are taken: 0 0 1 or 0 0 0 1.
        constexpr uint8_t START_CODE[] = {0, 0, 0, 1};
        append(payload_bytes(START_CODE).last(start_code_size()));
    }
    void append_unit(payload_bytes unit)
    {
        append_start_code();
        append(unit);
        // One unit of a key picture is enough to make a whole aggregate count as key.
        is_key |= rules.is_key_part(rules.type(unit[0]));
        packetizer.last_complete_end = position;
    }
};

pj_status_t add_single(output& out, payload_bytes payload)
{
    if (out.room() < payload.size() + out.start_code_size())
        return PJ_ETOOSMALL;
    out.append_unit(payload);
    if (out.packetizer.cfg.log)
        PJ_LOG(3, SENDER, "Unpacked single H26X NAL unit (type=%d, NRI=%d, len=%zu)", out.rules.type(payload[0]),
               out.rules.importance(payload[0]), payload.size());
    return PJ_SUCCESS;
}

pj_status_t add_aggregate(output& out, payload_bytes payload)
{
    // With start codes of 4 bytes each unit grows by 2, so the reserve covers 16 units. For more
    // of them the check in the loop decides.
    if (out.room() < payload.size() + AGGREGATE_RESERVE)
        return PJ_ETOOSMALL;
    int count = 0;
    for (payload_bytes rest = payload.subspan(out.rules.header_size); !rest.empty() && out.room() > 0; ++count) {
        const size_t size = rest.size() < H26X_UNIT_LENGTH_SIZE ? 0 : read_be16(rest.data());
        // A length of 0 would make an empty unit, which has no first byte to read a type from.
        // Less than a whole length field at the end counts as 0. Units that were appended before
        // the failure stay in the picture.
        if (size == 0 || rest.size() - H26X_UNIT_LENGTH_SIZE < size)
            return PJ_EINVAL;
        if (out.room() < size + out.start_code_size())
            return PJ_ETOOSMALL;
        out.append_unit(rest.subspan(H26X_UNIT_LENGTH_SIZE, size));
        rest = rest.subspan(H26X_UNIT_LENGTH_SIZE + size);
        if (out.packetizer.cfg.log)
            PJ_LOG(3, SENDER, "Unpacked aggregated %d H26X NAL unit (len=%d)", count, static_cast<int>(size));
    }
    if (out.packetizer.cfg.log)
        PJ_LOG(3, SENDER, "Unpacked %d H26X NAL units (len=%zu)", count, payload.size());
    return PJ_SUCCESS;
}

pj_status_t add_fragment(output& out, payload_bytes payload)
{
    const h26x_nal_rules& rules = out.rules;
    if (payload.size() < rules.fragment_header_size)
        return PJ_EINVAL;
    if (out.room() < payload.size() + out.start_code_size()) {
        // The parts that are already in the output go too, since their unit can't become whole any
        // more.
        out.drop_unit();
        return PJ_ETOOSMALL;
    }
    // The last header byte holds the flags and the type of the unit; the type in the first byte
    // only says that this is a fragment.
    const uint8_t header = payload[rules.fragment_header_size - 1];
    const uint8_t type = rules.fragment_type(header);
    const uint8_t importance = rules.importance(payload[0]);
    // Set ahead of the checks below, so the caller learns it even for a payload that is ignored.
    out.is_key = rules.is_key_part(type);

    if (header & H26X_FRAGMENT_FIRST) {
        out.append_start_code();
        uint8_t* cursor = out.data + out.position;
        // The unit's own header isn't sent and is rebuilt here. H.264 example: the bytes 0x7C 0x85
        // hold importance 3, the first flag and type 5, which gives 0x65.
        pjmedia_h26x_write_nal_header(rules, type, importance, &cursor);
        out.position = cursor - out.data;
    } else if (out.packetizer.unsynced || out.position == out.packetizer.last_complete_end) {
        return PJ_EIGNORED;  // the unit's beginning is not there
    }
    out.append(payload.subspan(rules.fragment_header_size));
    // Until the last fragment arrives the mark stays before the unit, so a loss removes all of it.
    if (header & H26X_FRAGMENT_LAST)
        out.packetizer.last_complete_end = out.position;
    if (out.packetizer.cfg.log)
        PJ_LOG(3, SENDER, "Unpacked fragmented H26X NAL unit (type=%d, NRI=%d, len=%zu, S=%d, E=%d)", type, importance,
               payload.size(), header >> 7, header >> 6 & 1);
    return PJ_SUCCESS;
}

pj_status_t add_payload(output& out, payload_bytes payload)
{
    const uint8_t type = out.rules.type(payload[0]);
    if (out.rules.is_single(type))
        return add_single(out, payload);
    if (type == out.rules.aggregate)
        return add_aggregate(out, payload);
    if (type == out.rules.fragment)
        return add_fragment(out, payload);
    PJ_LOG(1, SENDER, "Unknown NALU type %d", type);
    // This gives up the whole picture, not only the payload. With position at 0 the next call also
    // resets last_complete_end.
    out.position = 0;
    return PJ_ENOTSUP;
}

}  // namespace

pj_status_t pjmedia_h26x_unpacketize(pjmedia_h26x_packetizer* packetizer, const uint8_t* payload, size_t payload_size,
                                     uint8_t* output_buffer, size_t output_size, size_t* position, bool* is_key)
{
    if (!packetizer || !output_buffer || !position || *position > output_size || !is_key)
        return pj_invalid_arg();
    *is_key = false;
    if (*position == 0) {
        packetizer->last_complete_end = 0;
        if (payload_size > 0 && packetizer->cfg.log)
            PJ_LOG(3, SENDER, ">> Start unpacking new frame <<");
    }
    output out{.packetizer = *packetizer,
               .rules = h26x_nal_rules_of(packetizer->cfg.codec_fmt_id),
               .data = output_buffer,
               .size = output_size,
               .position = *position,
               .is_key = *is_key};
    // A lost payload and one that is too short both drop the open unit, but only the short one is
    // an error.
    if (!payload || payload_size < 2) {
        out.drop_unit();
        return payload ? PJ_EINVAL : PJ_SUCCESS;
    }
    if (const pj_status_t status = add_payload(out, {payload, payload_size}))
        return status;
    // Reached only when a payload was taken in. Ignored fragments return earlier, so the rest of a
    // broken unit stays out until a first fragment or a whole unit comes.
    packetizer->unsynced = false;
    return PJ_SUCCESS;
}

// Flags and key are only added to, so `out` has to come in cleared. Of an aggregate only the first
// unit is looked at, and a fragment too short for its headers still gives PJ_SUCCESS, with just
// the fragment flag. The codec itself isn't used.
pj_status_t pjmedia_vid_codec_get_frame_info(pjmedia_vid_codec*, uint32_t pt, const void* payload, size_t size,
                                             pjmedia_vid_codec_frame_info* out)
{
    if (!payload || size == 0 || !out || (pt != PJMEDIA_PT_H264 && pt != PJMEDIA_PT_H265)) {
        PJ_LOG(1, SENDER, "Invalid codec when obtaining frame info.");
        return PJ_EINVAL;
    }
    const h26x_nal_rules& rules = pt == PJMEDIA_PT_H264 ? H264_NAL_RULES : H265_NAL_RULES;
    const auto* const bytes = static_cast<const uint8_t*>(payload);
    const uint8_t type = rules.type(bytes[0]);
    if (type == rules.aggregate) {
        out->flags |= PJMEDIA_H26X_FRAME_AGGREGATE;
        if (size > rules.aggregate_header_size)
            out->key |= rules.is_key_part(rules.type(bytes[rules.aggregate_header_size]));
    } else if (type == rules.fragment) {
        out->flags |= PJMEDIA_H26X_FRAME_FRAGMENT;
        if (size < rules.fragment_header_size)
            return PJ_SUCCESS;
        const uint8_t header = bytes[rules.fragment_header_size - 1];
        const uint8_t unit_type = rules.fragment_type(header);
        out->flags |= header & H26X_FRAGMENT_FIRST ? PJMEDIA_H26X_FRAME_FIRST_FRAGMENT : 0;
        out->flags |= header & H26X_FRAGMENT_LAST ? PJMEDIA_H26X_FRAME_LAST_FRAGMENT : 0;
        out->flags |= rules.is_single(unit_type) ? 0 : PJMEDIA_H26X_FRAME_OTHER;
        out->key |= rules.is_key_part(unit_type);
    } else if (rules.is_key(type)) {
        out->key = 1;
    } else {
        out->flags |= PJMEDIA_H26X_FRAME_OTHER;
    }
    return PJ_SUCCESS;
}
