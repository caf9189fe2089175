/// Reads and writes the media-control messages of group calls.

#include <pjmedia/ko_trov_msg.h>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/status.h>

namespace {

// Translates between trov_msg and its byte form at the front of a media packet. Reading checks the
// marker, splits off as many bytes as the header declares and walks through the attributes in a
// fixed order; the overloaded read functions move one cursor along and the first failure ends the
// walk. Writing goes through two entry points that limit which attributes may be sent, then
// through one encoder that fills a small stack buffer before anything reaches the output. Nothing
// is kept between calls, so the two directions share only the constants and flag layout.
constexpr char SENDER[] = "ko_trov_msg.c";

// A message: marker, length of the attributes in units of two bytes, timestamp; then one or two bytes of flags, the
// attributes in the order of their flags, and a byte of padding when their length is odd.
constexpr uint8_t MARKER = 0x09;
// The top bit of the length byte is ignored, which leaves at most 127 units, or 254 bytes of
// attributes.
constexpr uint8_t LENGTH_MASK = 0x7F;
constexpr size_t HEADER_SIZE = 4;

// Flags that are no attributes.
constexpr uint16_t FLAG_REPORT_LENGTH = 0x0008;  ///< the length of a report stands before it
// Bit 7 of the first flags byte announces a second one, which carries bits 8 to 15.
constexpr uint16_t FLAG_SECOND_BYTE = 0x0080;
constexpr uint16_t UNKNOWN_FLAGS = 0xFE00;

constexpr uint16_t REPORTS = TROV_UPLINK_REPORT | TROV_PARTICIPANT_REPORT;
// The length taken when no length byte is sent; both kinds of report fill it when complete.
constexpr uint8_t REPORT_SIZE = 8;

// Reports may end early, with older peers.
constexpr size_t PARTICIPANT_REPORT_SIZE_WITHOUT_FLAGS = 7;
constexpr size_t UPLINK_REPORT_SIZE_WITHOUT_BITRATE = 5;
// Timestamp, delay and loss take 5 bytes, the bitrate 2 more, so an index can only be present from
// the eighth byte on.
constexpr size_t UPLINK_REPORT_SIZE_WITHOUT_INDEX = 7;

constexpr uint8_t BWE_CONFIG_LENGTH = 2;  ///< behind its index

pj_status_t read(byte_cursor* cursor, uint8_t* value)
{
    return byte_cursor_read(cursor, value, 1);
}
// The type of the target picks the overload and so the number of bytes taken. On failure the
// target keeps its old value.
pj_status_t read(byte_cursor* cursor, uint16_t* value)
{
    uint8_t bytes[2];
    const pj_status_t status = byte_cursor_read(cursor, bytes, sizeof(bytes));
    if (status == PJ_SUCCESS)
        *value = read_be16(bytes);
    return status;
}
pj_status_t read(byte_cursor* cursor, uint32_t* value)
{
    uint8_t bytes[4];
    const pj_status_t status = byte_cursor_read(cursor, bytes, sizeof(bytes));
    if (status == PJ_SUCCESS)
        *value = read_be32(bytes);
    return status;
}

/// Reads values one after the other until one fails.
template <class... Values>
pj_status_t read_all(byte_cursor* cursor, Values*... values)
{
    // The fold over && stops at the first failing read, so status holds that failure and later
    // targets stay untouched.
    pj_status_t status = PJ_SUCCESS;
    static_cast<void>((((status = read(cursor, values)) == PJ_SUCCESS) && ...));
    return status;
}

pj_status_t read(byte_cursor* body, trov_participant_report* report)
{
    // Decided from the length before any field is read. A body of 7 bytes leaves the flags as
    // read_report reset them.
    const bool has_flags = body->length > PARTICIPANT_REPORT_SIZE_WITHOUT_FLAGS;
    const pj_status_t status = read_all(body, &report->uplink, &report->downlink, &report->downlink_loss, &report->rtt);
    return status == PJ_SUCCESS && has_flags ? read(body, &report->flags) : status;
}

pj_status_t read(byte_cursor* body, trov_uplink_report* report)
{
    // A length of 5 ends after the loss, 7 adds the bitrate, and 8 or more adds the configuration
    // index too.
    const size_t length = body->length;
    pj_status_t status = read_all(body, &report->last_report_timestamp, &report->delay, &report->loss);
    if (status == PJ_SUCCESS && length > UPLINK_REPORT_SIZE_WITHOUT_BITRATE)
        status = read(body, &report->bitrate);
    if (status == PJ_SUCCESS && length > UPLINK_REPORT_SIZE_WITHOUT_INDEX)
        status = read(body, &report->bwe_config_index);
    return status;
}

// The length byte comes before the index but does not count it. With a length of 5, index and
// bandwidth are read and the 3 bytes behind them are skipped.
pj_status_t read(byte_cursor* cursor, trov_bwe_config* config)
{
    uint8_t length = 0;
    const pj_status_t status = read_all(cursor, &length, &config->index, &config->min_remote_bwe);
    return status == PJ_SUCCESS && length > BWE_CONFIG_LENGTH ? byte_cursor_skip(cursor, length - BWE_CONFIG_LENGTH)
                                                              : status;
}

/// Reads a report, and goes behind it also when it is longer than what is known of it.
template <class Report>
pj_status_t read_report(byte_cursor* cursor, size_t length, Report* report)
{
    *report = {};
    // A cursor of its own keeps a report from reading into the next attribute. With a length of
    // 10, 8 bytes are used and the outer cursor still stands behind all 10.
    byte_cursor body;
    const pj_status_t status = byte_cursor_split(cursor, &body, length);
    return status == PJ_SUCCESS ? read(&body, report) : status;
}

pj_status_t read_reports(byte_cursor* cursor, uint16_t flags, trov_msg* msg)
{
    uint8_t length = REPORT_SIZE;
    pj_status_t status = PJ_SUCCESS;
    if (flags & FLAG_REPORT_LENGTH) {
        // One length byte cannot describe two reports. Without the length flag both may come, each
        // with the default 8 bytes.
        if ((flags & REPORTS) == REPORTS) {
            PJ_LOG(1, SENDER, "Failed to read trov attribute data: Multiple Dynamic types");
            return PJ_EINVAL;
        }
        status = read(cursor, &length);
        if (status == PJ_SUCCESS && !(flags & REPORTS))
            return byte_cursor_skip(cursor, length);  // of a kind that is not known
    }
    if (status == PJ_SUCCESS && flags & TROV_UPLINK_REPORT)
        status = read_report(cursor, length, &msg->uplink_report);
    if (status == PJ_SUCCESS && flags & TROV_PARTICIPANT_REPORT)
        status = read_report(cursor, length, &msg->participant_report);
    return status;
}

pj_status_t read_attributes(byte_cursor* cursor, trov_msg* msg)
{
    uint8_t first = 0;
    uint8_t second = 0;
    pj_status_t status = read(cursor, &first);
    if (status == PJ_SUCCESS && first & FLAG_SECOND_BYTE)
        status = read(cursor, &second);
    // The bytes 0x80 and 0x01 give 0x0180. Without a second byte the upper half stays zero.
    const auto flags = static_cast<uint16_t>(second << 8 | first);
    // Only logged here, since the known attributes can still be read. What an unknown one leaves
    // behind meets the check for leftovers below.
    if (flags & UNKNOWN_FLAGS)
        PJ_LOG(2, SENDER, "Unsupported attribute parsing: attribute flag set %04x", flags);

    if (status == PJ_SUCCESS && flags & TROV_SEQ)
        status = read(cursor, &msg->seq);
    if (status == PJ_SUCCESS && flags & TROV_BANDWIDTH)
        status = read(cursor, &msg->bandwidth);
    if (status == PJ_SUCCESS && flags & TROV_PARTICIPANT_ID)
        status = read(cursor, &msg->participant_id);
    // Called whatever the flags say, because a length may stand there for a report of an unknown
    // kind that has to be skipped.
    if (status == PJ_SUCCESS)
        status = read_reports(cursor, flags, msg);
    if (status == PJ_SUCCESS && flags & TROV_ROLLOVER_COUNTER)
        status = read(cursor, &msg->rollover_counter);
    if (status == PJ_SUCCESS && flags & TROV_BWE_CONFIG)
        status = read(cursor, &msg->bwe_config);
    if (status == PJ_SUCCESS && byte_cursor_remaining(cursor) > 1)  // more than padding
        status = PJ_EINVAL;

    // Set after a failure as well, so that the caller can log it. The flags then may name
    // attributes that were never read; the status has to be looked at first.
    msg->flags = flags & ~(FLAG_REPORT_LENGTH | FLAG_SECOND_BYTE | UNKNOWN_FLAGS);
    return status;
}

/// Writes numbers into a message that fits for sure.
class attribute_writer {
public:
    explicit attribute_writer(uint8_t* out) : begin_(out), out_(out) {}

    // The static type of the argument decides how many bytes are written, hence the casts in
    // encode: flags passed as they are would take two bytes. No bounds are checked; MAX_WRITTEN
    // has to cover everything encode can put.
    void put(uint8_t value) { *out_++ = value; }
    void put(uint16_t value)
    {
        write_be16(out_, value);
        out_ += 2;
    }
    void put(uint32_t value)
    {
        write_be32(out_, value);
        out_ += 4;
    }
    size_t size() const { return static_cast<size_t>(out_ - begin_); }

private:
    uint8_t* begin_;
    uint8_t* out_;
};

// Header, flags, sequence number, bandwidth, report length, report, rollover counter, bandwidth
// configuration (length, index and two bytes) and padding: 28 bytes. A new attribute in encode
// needs its share here.
constexpr size_t MAX_WRITTEN = HEADER_SIZE + 2 + 2 + 2 + 1 + REPORT_SIZE + 4 + 4 + 1;

/// The message without the packet behind it. Returns its length.
size_t encode(const trov_msg& msg, uint8_t (&out)[MAX_WRITTEN])
{
    uint16_t flags = msg.flags;
    // The report is always sent with its length, so a reader can step over bytes it does not know.
    if (flags & TROV_PARTICIPANT_REPORT)
        flags |= FLAG_REPORT_LENGTH;
    // Any flag from bit 8 up needs the second byte: 0x0100 becomes 0x0180 and goes out as 0x80,
    // 0x01.
    if (flags > 0xFF)
        flags |= FLAG_SECOND_BYTE;

    // Attributes are written first, since the header needs their final length.
    attribute_writer attributes(out + HEADER_SIZE);
    attributes.put(static_cast<uint8_t>(flags));
    if (flags & FLAG_SECOND_BYTE)
        attributes.put(static_cast<uint8_t>(flags >> 8));
    if (flags & TROV_SEQ)
        attributes.put(msg.seq);
    if (flags & TROV_BANDWIDTH)
        attributes.put(msg.bandwidth);
    if (flags & TROV_PARTICIPANT_REPORT) {
        const trov_participant_report& report = msg.participant_report;
        attributes.put(REPORT_SIZE);
        attributes.put(report.uplink);
        attributes.put(report.downlink);
        attributes.put(report.downlink_loss);
        attributes.put(report.rtt);
        attributes.put(report.flags);
    }
    if (flags & TROV_ROLLOVER_COUNTER)
        attributes.put(msg.rollover_counter);
    if (flags & TROV_BWE_CONFIG) {
        attributes.put(BWE_CONFIG_LENGTH);
        attributes.put(msg.bwe_config.index);
        attributes.put(msg.bwe_config.min_remote_bwe);
    }
    // The header counts in twos. A flags byte and a sequence number make 3 bytes, are padded to 4
    // and stored as 2.
    if (attributes.size() % 2 != 0)
        attributes.put(uint8_t{0});

    out[0] = MARKER;
    out[1] = static_cast<uint8_t>(attributes.size() / 2);
    write_be16(out + 2, msg.timestamp);
    return HEADER_SIZE + attributes.size();
}

pj_status_t write(byte_cursor* out, const trov_msg& msg, const void* packet, size_t length)
{
    uint8_t bytes[MAX_WRITTEN];
    const size_t size = encode(msg, bytes);
    // Message and packet are checked together before the first byte is written, so a lack of room
    // leaves no half message in the output.
    if (byte_cursor_remaining(out) < size + length) {
        PJ_LOG(1, SENDER, "No room for a trov message: %zu bytes and a packet of %zu", size, length);
        pj_error_counter_hit(PJ_COUNTER_MEDIA_CONTROL, nullptr, PJ_ETOOSMALL);
        return PJ_ETOOSMALL;
    }
    byte_cursor_write(out, bytes, size);
    if (length > 0)
        byte_cursor_write(out, packet, length);
    return PJ_SUCCESS;
}

}  // namespace

// Leaves the cursor behind the attributes, where a piggybacked packet begins. Fields whose flag is
// not set keep what the caller had in them, so the flags must be asked before a field is used.
pj_status_t ko_trov_msg_read(byte_cursor* cursor, trov_msg* msg)
{
    if (!cursor || !msg)
        return pj_invalid_arg();

    uint8_t header[HEADER_SIZE];
    // Another kind of packet is no error: the cursor has not moved and nothing is logged or
    // counted.
    if (byte_cursor_remaining(cursor) < HEADER_SIZE || *byte_cursor_ptr(cursor) != MARKER)
        return PJ_EIGNORED;
    byte_cursor_read(cursor, header, HEADER_SIZE);
    msg->timestamp = read_be16(header + 2);
    // Cleared early, because a message without attributes skips read_attributes, and so does one
    // whose declared length cannot be split off.
    msg->flags = 0;

    byte_cursor attributes;
    pj_status_t status = byte_cursor_split(cursor, &attributes, 2u * (header[1] & LENGTH_MASK));
    if (status == PJ_SUCCESS && attributes.length > 0)
        status = read_attributes(&attributes, msg);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Failed to read trov attributes, flags %04x. %d", msg->flags, status);
        pj_error_counter_hit(PJ_COUNTER_MEDIA_CONTROL, nullptr, status);
    }
    return status;
}

pj_status_t ko_trov_msg_write_piggyback(byte_cursor* out, const trov_msg& msg, const void* packet, size_t length)
{
    constexpr uint16_t ALLOWED = TROV_SEQ | TROV_BANDWIDTH | TROV_PARTICIPANT_REPORT | TROV_ROLLOVER_COUNTER;
    // Without any flags the message is still valid: header, one empty flags byte and padding, 6
    // bytes before the packet.
    if (!out || !packet || length == 0 || msg.flags & ~ALLOWED)
        return pj_invalid_arg();
    return write(out, msg, packet, length);
}

pj_status_t ko_trov_msg_write_standalone(byte_cursor* out, const trov_msg& msg)
{
    // Compared for equality, so exactly one of the two attributes goes out, without company.
    if (!out || (msg.flags != TROV_PARTICIPANT_REPORT && msg.flags != TROV_BWE_CONFIG))
        return pj_invalid_arg();
    return write(out, msg, nullptr, 0);
}
