#pragma once

/// The messages between clients and relays. Written from their description, apart from the engine's own, so that a
/// mistake on one side shows.

#include <array>
#include <optional>
#include <string_view>

#include "testing/relay/bytes.h"
#include "testing/relay/endpoint.h"

// ---- requests and answers ----
//
//     type 2 | length 2 | cookie 4 | transaction id 12 | attributes: type 2, length 2, value, padding to 4

enum class message_type : uint16_t {
    ALLOCATE = 0x0003,
    PROBING_ALLOCATE = 0x0803,
    DEALLOCATE = 0x0800,
    PING = 0x0801,
    SIZED_PING = 0x0804,  ///< asks for an answer of a certain size
    ALLOCATED = 0x0103,
    REFUSED = 0x0113,
    PONG = 0x0802,
    SIZED_PONG = 0x0805,
};

enum class attribute_type : uint16_t {
    INTEGRITY = 0x0008,
    ERROR = 0x0009,
    OWN_ADDRESS = 0x0020,
    SENT_TO_AS_TEXT = 0x0022,
    TOKEN = 0x4000,
    TIME = 0x4002,
    REFLEXIVE = 0x4003,  ///< comes back as it is
    PADDING = 0x4004,
    ANSWER_SIZE = 0x4007,
    WANTED_VIDEOS = 0x4021,
    SENT_TO = 0x4023,
};

struct attribute {
    attribute_type type;
    byte_view value;
};

struct request {
    message_type type;
    byte_view transaction;
    std::vector<attribute> attributes;

    const attribute* find(attribute_type type) const;
};
/// None when these are other bytes.
std::optional<request> read_request(byte_view datagram);
/// Whether the message ends with the digest that this key gives.
bool has_integrity(byte_view datagram, byte_view key);

class answer {
public:
    answer(message_type type, byte_view transaction);
    void add(attribute_type type, byte_view value);
    void add_number(attribute_type type, uint64_t value, int byte_count);
    void add_address(attribute_type type, const endpoint& address);
    void add_error(int code, std::string_view reason);
    size_t size() const { return message_.size(); }
    /// With a key the message ends with its digest.
    bytes finish(byte_view key);

private:
    bytes message_;
};
constexpr size_t INTEGRITY_SIZE = 24;

// ---- who gets what ----

/// Some of the sender's streams, and the numbers of those who get them.
struct stream_recipients {
    std::vector<uint32_t> ssrcs;
    std::vector<uint32_t> pids;
};
stream_recipients read_recipients(byte_view value);
stream_recipients read_recipients_as_text(byte_view value);
/// The numbers of those whose video the client wants.
std::vector<uint32_t> read_wanted_videos(byte_view value);

// ---- media control ----
//
//     9 | length of the attributes in 2 bytes | time 2, ms | one or two bytes of flags | attributes | packet | tag

constexpr uint8_t MEDIA_CONTROL_MARK = 9;
using participant_report = std::array<uint8_t, 8>;

/// How the relay receives a client, which it tells only that one.
struct uplink_report {
    uint16_t bandwidth = 0;    ///< of the whole way, kbit/s
    uint16_t report_time = 0;  ///< of the client's last participant report, by its own clock
    uint16_t delay = 0xFFFF;   ///< ms since it came; 0xFFFF: none did
    uint8_t loss = 0;          ///< in 1/256
    uint16_t bitrate = 0;      ///< kbit/s
    uint8_t settings = 255;    ///< number of the last settings that came for the relay; 255: none
};

struct media_control {
    uint16_t time = 0;  ///< the sender's clock, ms
    std::optional<uint16_t> number;
    std::optional<participant_report> report;
    std::optional<uplink_report> uplink;  ///< only written
    std::optional<uint32_t> rollover_counter;
    std::optional<uint8_t> settings;  ///< only read
    byte_view packet;                 ///< none in a message of its own
};
/// None when it is broken.
std::optional<media_control> read_media_control(byte_view datagram);
bytes write_media_control(const media_control& message);

/// What proves a media-control message, and stands behind it.
bytes tag_of(byte_view message, byte_view key, size_t size);
