/// Reads and writes the packets that measure the way between two clients.

#include "probe_packet.h"

#include <algorithm>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/random.h>
#include <pj/status.h>

namespace {

// Recognizes probing packets by their first two bytes and turns them into a request, a report or
// both, and back. The bits of the kind decide where the report lies: at byte 4 when alone, behind
// the 20 bytes of the header when it travels with a request. Reader and writer each work out that
// place, so a change to one needs the same in the other.
constexpr char SENDER[] = "ko_initial_bwe.c";
constexpr uint8_t MARK[] = {0x80, 0xC7};

// Bits that add up: a later request with a report has 7. The reader takes no notice of 4, as the
// index tells the same.
enum probe_kind : uint16_t {
    kKindRequest = 1,
    kKindReport = 2,
    kKindLaterRequest = 4,  ///< not the first of its burst
};

probe_report read_report(const uint8_t* bytes)
{
    // Checks no length: the caller makes sure that the report is there.
    return {
        .duration_us = read_be32(bytes),
        .bytes = read_be32(bytes + 4),
        .last_index = bytes[8],
        .count = bytes[9],
        .time_source = bytes[10],
    };
}

void write_report(const probe_report& report, uint8_t* bytes)
{
    write_be32(bytes, report.duration_us);
    write_be32(bytes + 4, report.bytes);
    bytes[8] = report.last_index;
    bytes[9] = report.count;
    bytes[10] = report.time_source;
}

}  // namespace

bool is_probe_packet(std::span<const uint8_t> packet)
{
    // Looks at mark and length only, not at the kind.
    return packet.size() >= PROBE_HEADER_SIZE && std::equal(std::begin(MARK), std::end(MARK), packet.begin());
}

pj_status_t read_probe_packet(std::span<const uint8_t> bytes, probe_packet* out)
{
    if (bytes.size() < PROBE_HEADER_SIZE) {
        PJ_LOG(1, SENDER, "Bad probing packet, len = %zu", bytes.size());
        return pj_invalid_arg();
    }
    const uint16_t kind = read_be16(&bytes[2]);
    const bool is_request = kind & kKindRequest;
    const bool has_report = kind & kKindReport;
    // A report alone ends at byte 16, within the header's size that was checked above. Behind a
    // request it needs 32 bytes, so one with 24 is refused.
    if (is_request && has_report && bytes.size() < PROBE_HEADER_SIZE + PROBE_REPORT_SIZE) {
        PJ_LOG(1, SENDER, "Bad probing packet, len = %zu, type %08x", bytes.size(), kind);
        return PJ_EINVAL;
    }
    *out = {};
    if (is_request)
        out->request = {
            .send_offset_us = read_be32(&bytes[4]),
            .bytes_before = read_be32(&bytes[8]),
            .index = bytes[12],
            .count = bytes[13],
            .round = bytes[14],
        };
    if (has_report)
        out->report = read_report(&bytes[is_request ? PROBE_HEADER_SIZE : 4]);
    return PJ_SUCCESS;
}

size_t write_probe_packet(const probe_packet& packet, std::span<uint8_t> out)
{
    const auto& [request, report] = packet;
    const size_t length = request ? out.size() : PROBE_HEADER_SIZE;
    // Clears what isn't written below: reserved bytes, and up to three at the end that the random
    // words don't reach. Of 1001 bytes without a report, the last stays 0.
    std::ranges::fill(out.first(length), uint8_t{0});
    std::ranges::copy(MARK, out.begin());
    const int kind = (request ? kKindRequest : 0) | (request && request->index > 0 ? kKindLaterRequest : 0) |
                     (report ? kKindReport : 0);
    write_be16(&out[2], static_cast<uint16_t>(kind));

    size_t written = PROBE_HEADER_SIZE;
    if (request) {
        write_be32(&out[4], request->send_offset_us);
        write_be32(&out[8], request->bytes_before);
        out[12] = request->index;
        out[13] = request->count;
        out[14] = request->round;
        if (report) {
            write_report(*report, &out[written]);
            written += PROBE_REPORT_SIZE;
        }
        // What compresses would take the way faster than media.
        for (; written + sizeof(uint32_t) <= length; written += sizeof(uint32_t))
            write_be32(&out[written], pj_rand());
    } else if (report) {
        write_report(*report, &out[4]);
    }
    return length;
}
