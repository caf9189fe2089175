#pragma once

/// The packets with which two clients find out what the way between them carries. Relays hand them on like media.
///
///      0      1      2      3      4                    8                    12     13     14     15     16
///     +------+------+-------------+--------------------+--------------------+------+------+------+------+------+
///     | 0x80 | 0xC7 | kind        | send offset, us    | bytes sent before  | index| count| round| 0    | 0 (4)|
///     +------+------+-------------+--------------------+--------------------+------+------+------+------+------+
///     | report, with that kind (12)              | random bytes, up to the size of the request                  |
///     +------------------------------------------+--------------------------------------------------------------+
///
/// That is a request. A reply has the kind, the report and four zero bytes: 20 bytes. A report is:
///
///      0                    4                    8            9      10            11
///     +--------------------+--------------------+------------+------+-------------+------+
///     | duration, us       | bytes received     | last index | count| time source | 0    |
///     +--------------------+--------------------+------------+------+-------------+------+
///
/// Bytes sent and received count the IP and UDP headers too.

#include <optional>
#include <span>

#include <pj/types.h>

constexpr size_t PROBE_HEADER_SIZE = 20;
constexpr size_t PROBE_REPORT_SIZE = 12;

/// How a receiver timed the packets.
enum probe_time_source : uint8_t {
    kProbeTimeLocal = 3,   ///< when it read them
    kProbeTimeSocket = 4,  ///< when they reached its socket
};

/// What a receiver tells of the requests that reached it.
struct probe_report {
    uint32_t duration_us = 0;  ///< from the first to the last
    uint32_t bytes = 0;
    uint8_t last_index = 0;
    uint8_t count = 0;
    uint8_t time_source = kProbeTimeLocal;
};

/// A packet of many that are sent in a burst.
struct probe_request {
    uint32_t send_offset_us = 0;  ///< since the first
    uint32_t bytes_before = 0;
    uint8_t index = 0;
    uint8_t count = 0;  ///< that the burst will have
    uint8_t round = 0;  ///< bursts of the sender before this one
};

/// One or both.
struct probe_packet {
    std::optional<probe_request> request = {};
    std::optional<probe_report> report = {};
};

/// Also true for packets that can't be read.
bool is_probe_packet(std::span<const uint8_t> packet);
/// PJ_EINVAL when it is too short.
pj_status_t read_probe_packet(std::span<const uint8_t> bytes, probe_packet* out);
/// A request fills all of `out`, which has room for header and report. Returns the length.
size_t write_probe_packet(const probe_packet& packet, std::span<uint8_t> out);
