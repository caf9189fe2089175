/// How extensions are read, and the container that holds several.

#include <pjmedia/rtp_ext.h>

#include <atomic>
#include <mutex>
#include <span>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "rtp_ext_kinds.h"

namespace {

// Finds the reader for each header extension that arrives, and provides an extender that packs
// several others into one extension. Incoming data go through a shared table: a whole extension is
// looked up by its signature, an element inside a container by its id. On the sending side a
// container first collects the lengths of its elements, then writes them in the same order with
// those lengths, and at last updates them in the finished packet. Both sides use the same element
// form, one byte with id and length before the data.
constexpr char SENDER[] = "rtp_ext";

pj_status_t parse_container(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t parse_zero_rate_container(byte_cursor* data, pjmedia_rtp_ext_info* info);

// ---- the table of readers ----

struct parser_entry {
    uint16_t signature = 0;
    uint8_t id = 0;
    pjmedia_rtp_ext_parser parse = nullptr;

    // Registration compares all three fields, so the same id or signature with a different reader
    // counts as a new entry.
    bool operator==(const parser_entry&) const = default;
};

/// Entries are added under the mutex and never change, so that received packets are read without it.
struct {
    std::mutex mutex;
    // Must equal the number of rows below, or readers would miss some or call a null function. 28
    // places leave room for 15 more.
    std::atomic<size_t> count{13};
    parser_entry entries[28] = {
        {RTP_SIG_TIME_OFFSET, PJMEDIA_RTP_EXT_TIME_OFFSET, rtp_ext_parse_time_offset},
        {RTP_SIG_SHORT_OFFSET, PJMEDIA_RTP_EXT_SHORT_OFFSET, rtp_ext_parse_short_offset},
        {RTP_SIG_FRAME_INFO, PJMEDIA_RTP_EXT_FRAME_INFO, rtp_ext_parse_frame_info},
        {RTP_SIG_AUDIO_PIGGYBACK, PJMEDIA_RTP_EXT_AUDIO_PIGGYBACK, rtp_ext_parse_audio_piggyback},
        {RTP_SIG_LTR_INDEX, PJMEDIA_RTP_EXT_LTR_INDEX, rtp_ext_parse_ltr_index},
        {RTP_SIG_CRC, PJMEDIA_RTP_EXT_CRC, rtp_ext_parse_crc},
        {RTP_SIG_AUDIO_LEVEL, PJMEDIA_RTP_EXT_AUDIO_LEVEL, rtp_ext_parse_audio_level},
        {PJMEDIA_RTP_SIG_SWAPPED, PJMEDIA_RTP_EXT_CONTAINER, parse_container},
        {PJMEDIA_RTP_SIG_RFC8285, PJMEDIA_RTP_EXT_CONTAINER, parse_container},
        {PJMEDIA_RTP_SIG_ZERO_RATE, PJMEDIA_RTP_EXT_CONTAINER, parse_zero_rate_container},
        {RTP_SIG_INITIAL_BANDWIDTH, PJMEDIA_RTP_EXT_INITIAL_BANDWIDTH, rtp_ext_parse_initial_bandwidth},
        {RTP_SIG_STREAM_SUBSCRIPTION, PJMEDIA_RTP_EXT_STREAM_SUBSCRIPTION, rtp_ext_parse_stream_subscription},
        {RTP_SIG_LOSS_INFO, PJMEDIA_RTP_EXT_LOSS_INFO, rtp_ext_parse_loss_info},
    };

    // The acquire pairs with the release in rtp_ext_register_parser: whoever sees the new count
    // also sees the finished entry behind it.
    std::span<const parser_entry> known() const { return {entries, count.load(std::memory_order_acquire)}; }
} parsers;

/// Hands the data to the readers that `matches` picks, until one accepts it.
template <class Matches>
pj_status_t parse_with(Matches matches, byte_cursor data, pjmedia_rtp_ext_info* info)
{
    // The order of the table decides. The transport number is registered under the signature of a
    // container, but the container's row comes first, so a whole extension with it goes to
    // parse_container.
    for (const parser_entry& entry : parsers.known()) {
        if (!matches(entry))
            continue;
        // Each reader gets its own cursor, so one that declines has not used up data for the next.
        byte_cursor copy = data;
        const pj_status_t status = entry.parse(&copy, info);
        // An error ends the search just as success does; only PJ_EIGNORED passes the data on. If
        // nobody wants them, the result is success, so unknown extensions do no harm.
        if (status != PJ_EIGNORED)
            return status;
    }
    return PJ_SUCCESS;
}

/// Elements follow each other without gaps. A zero id is one byte of padding.
pj_status_t parse_container(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    uint8_t header = 0;
    while (byte_cursor_read(data, &header, 1) == PJ_SUCCESS) {
        // The upper four bits are the id, the lower four the length minus one: 0x21 is id 2 with 2
        // bytes. Elements thus have 1 to 16 bytes.
        const int id = header >> 4;
        const size_t length = (header & 0x0F) + 1;
        byte_cursor element;
        if (id == 0)
            continue;
        // Once a length runs past the end, the start of the next element is unknown, so reading
        // stops. Elements read before it keep their effect on `info`.
        if (byte_cursor_split(data, &element, length) != PJ_SUCCESS) {
            PJ_LOG(4, SENDER,
                   "EXT_HDR: one byte multi-ext has bad length: id %d, length %zu, multi_hdr offset %zu, "
                   "multi_hdr length %zu",
                   id, length, data->position, data->length);
            return pj_invalid_arg();
        }
        // A malformed element does not take the others with it.
        parse_with([id](const parser_entry& entry) { return entry.id == id && id != PJMEDIA_RTP_EXT_CONTAINER; },
                   element, info);
    }
    return PJ_SUCCESS;
}

pj_status_t parse_zero_rate_container(byte_cursor* data, pjmedia_rtp_ext_info* info)
{
    const pj_status_t status = parse_container(data, info);
    // The mark is set only when the container could be walked to its end.
    if (status == PJ_SUCCESS)
        info->flags |= PJMEDIA_RTP_HAS_SIGNATURE;
    return status;
}

// ---- the container that is sent ----

struct multi_extender : pjmedia_rtp_extender {
    bool send_when_empty = true;  ///< zero-rate form only
    // Chosen at creation, since a session with a remap may use another id for this one kind.
    uint8_t transport_seq_num_id = 0;
    // Only the first `count` places are filled, in the order in which they were added; there is no
    // way to take one out.
    size_t count = 0;
    struct {
        // A plain pointer that is not freed here, so the element must live as long as the
        // container.
        pjmedia_rtp_extender* extender = nullptr;
        size_t length = 0;  ///< in the next packet; 0: not in it
    } elements[RTP_EXT_MULTI_MAX_ELEMENTS];
};

// Building and updating must both take the id from here, or an update would not find a transport
// number that was written under its remapped id.
uint8_t id_in_packet(const multi_extender* multi, const pjmedia_rtp_extender* element)
{
    const uint8_t id = element->op->id;
    return id == PJMEDIA_RTP_EXT_TRANSPORT_SEQ_NUM ? multi->transport_seq_num_id : id;
}

pj_status_t multi_get_len(pjmedia_rtp_extender* ext, size_t* length)
{
    auto* multi = static_cast<multi_extender*>(ext);
    *length = 0;
    // An empty container is sent only in the zero-rate form, and only if that is wanted. Success
    // with length 0 yields an extension header without data.
    if (multi->count == 0)
        return multi->op->signature == PJMEDIA_RTP_SIG_ZERO_RATE && multi->send_when_empty ? PJ_SUCCESS : PJ_EINVAL;

    size_t total = 0;
    for (auto& element : std::span(multi->elements, multi->count)) {
        // The length is kept for multi_build. An audio level of 1 byte and a transport number of 2
        // make 2 + 3 = 5 with their leading bytes. An element that declines gets 0 and is left out
        // of this packet alone.
        if (element.extender->op->get_len(element.extender, &element.length) == PJ_SUCCESS)
            total += 1 + element.length;
        else
            element.length = 0;
    }
    if (total > PJMEDIA_RTP_MAX_EXT_DATA) {
        PJ_LOG(2, SENDER, "EXT_HDR: cannot reserve space for multiple header %zu > %zu", total,
               PJMEDIA_RTP_MAX_EXT_DATA);
        return PJ_EINVAL;
    }
    *length = total;
    return PJ_SUCCESS;
}

pj_status_t multi_build(pjmedia_rtp_extender* ext, const pjmedia_rtp_header* header, uint8_t* data, size_t length,
                        size_t payload_length)
{
    auto* multi = static_cast<multi_extender*>(ext);
    size_t position = 0;
    for (const auto& [element, element_length] : std::span(multi->elements, multi->count)) {
        if (element_length == 0)
            continue;
        if (position + 1 + element_length > length)
            return PJ_EINVAL;
        // Four bits hold the length minus one, so an element must have 1 to 16 bytes.
        data[position++] = static_cast<uint8_t>(id_in_packet(multi, element) << 4 | (element_length - 1));
        // Without `build` the data stay zero until multi_update fills them. The element's own
        // status is not looked at, so its place in the packet remains either way.
        if (element->op->build)
            element->op->build(element, header, data + position, element_length, payload_length);
        position += element_length;
    }
    // Lengths of another moment than the header's would leave an extension that nobody can read.
    return (position + 3) / 4 * 4 == length ? PJ_SUCCESS : PJ_EINVAL;
}

/// Goes by what stands in the packet: others may have been built since.
pj_status_t multi_update(pjmedia_rtp_extender* ext, const pjmedia_rtp_header* header, uint8_t* data, size_t length)
{
    auto* multi = static_cast<multi_extender*>(ext);
    size_t position = 0;
    // Each round checks that a leading byte is there, and then that its data fit into what is
    // left, because the lengths come from the packet and not from the elements.
    while (position < length) {
        const int id = data[position] >> 4;
        const size_t element_length = (data[position] & 0x0F) + 1;
        ++position;
        // multi_build leaves zeros only behind the last element, so the first zero id ends the
        // walk.
        if (id == 0 || id == PJMEDIA_RTP_EXT_CONTAINER || element_length > length - position)
            break;
        for (const auto& element : std::span(multi->elements, multi->count)) {
            if (id_in_packet(multi, element.extender) == id && element.extender->op->update)
                element.extender->op->update(element.extender, header, data + position, element_length);
        }
        position += element_length;
    }
    return PJ_SUCCESS;
}

// The three rows differ only in their signature, so a container changes its form by pointing to
// another row. The id they share is how rtp_ext_is_multi recognises a container.
constexpr pjmedia_rtp_ext_op MULTI_OPS[] = {
    {PJMEDIA_RTP_SIG_RFC8285, PJMEDIA_RTP_EXT_CONTAINER, multi_get_len, multi_build, multi_update},
    {PJMEDIA_RTP_SIG_SWAPPED, PJMEDIA_RTP_EXT_CONTAINER, multi_get_len, multi_build, multi_update},
    {PJMEDIA_RTP_SIG_ZERO_RATE, PJMEDIA_RTP_EXT_CONTAINER, multi_get_len, multi_build, multi_update},
};

const pjmedia_rtp_ext_op* multi_op(uint16_t signature)
{
    for (const pjmedia_rtp_ext_op& op : MULTI_OPS) {
        if (op.signature == signature)
            return &op;
    }
    PJ_LOG(1, SENDER, "EXT_HDR: invalid mult_hdr_sig %04x", signature);
    return nullptr;
}

}  // namespace

// Several readers may share an id or a signature; they are tried in the order of registration.
// Adding the same entry again succeeds, even when the table is full.
pj_status_t rtp_ext_register_parser(uint16_t signature, uint8_t id, pjmedia_rtp_ext_parser parse)
{
    const parser_entry entry = {signature, id, parse};
    const std::lock_guard lock(parsers.mutex);
    const size_t count = parsers.count;
    for (const parser_entry& known : parsers.known()) {
        if (known == entry)
            return PJ_SUCCESS;
    }
    // parse_container never looks up the container's own id, and ids above it are refused as well.
    if (id >= PJMEDIA_RTP_EXT_CONTAINER)
        return pj_invalid_arg();
    if (count == std::size(parsers.entries))
        return pj_invalid_arg(PJ_ETOOMANY);
    parsers.entries[count] = entry;
    // The count goes up only after the entry is complete, as received packets are read without the
    // mutex.
    parsers.count.store(count + 1, std::memory_order_release);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_rtp_ext_read_header(byte_cursor* cursor, pjmedia_rtp_ext_info* info)
{
    byte_cursor header, data;
    if (byte_cursor_split(cursor, &header, 4) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "EXT_HDR: ext header len %d is greater than pkt length %zu", 4,
               byte_cursor_remaining(cursor));
        return PJ_ETOOSMALL;
    }
    // Low byte first, like the signatures in the table, whereas the word count after it is
    // big-endian: bytes 0 and 2 mean 8 bytes of data.
    const auto signature = static_cast<uint16_t>(header.base[0] | header.base[1] << 8);
    const size_t length = size_t{read_be16(header.base + 2)} * 4;
    if (byte_cursor_split(cursor, &data, length) != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "EXT_HDR: ext data len %zu is greater than pkt length %zu", length,
               byte_cursor_remaining(cursor));
        return PJ_ETOOSMALL;
    }
    // The cursor is already behind the extension here, so the caller can go on to the payload even
    // if a reader now fails. When the extension does not fit, `consumed` is not touched.
    info->consumed = header.length + length;
    return parse_with([signature](const parser_entry& entry) { return entry.signature == signature; }, data, info);
}

pj_status_t rtp_ext_multi_create(pj_pool_t* pool, uint16_t signature, uint8_t transport_seq_num_id,
                                 pjmedia_rtp_extender** out)
{
    const pjmedia_rtp_ext_op* op = multi_op(signature);
    if (!op)
        return PJ_EINVAL;
    // The container comes from the pool and is not released on its own.
    auto* multi = pj_pool_new<multi_extender>(pool);
    if (!multi)
        return PJ_ENOMEM;
    multi->op = op;
    multi->transport_seq_num_id = transport_seq_num_id;
    *out = multi;
    PJ_LOG(4, SENDER, "EXT_HDR: created multiple_ext_%04x_header", signature);
    return PJ_SUCCESS;
}

bool rtp_ext_is_multi(const pjmedia_rtp_extender* ext)
{
    // The casts to multi_extender in this group of functions depend on this check. No other kind
    // may use the container's id.
    return ext && ext->op->id == PJMEDIA_RTP_EXT_CONTAINER;
}

pj_status_t rtp_ext_multi_add(pjmedia_rtp_extender* ext, pjmedia_rtp_extender* element)
{
    // A container inside a container is refused, since parse_container would not read it.
    if (!rtp_ext_is_multi(ext) || !element || rtp_ext_is_multi(element))
        return pj_invalid_arg();
    auto* multi = static_cast<multi_extender*>(ext);
    if (multi->count == RTP_EXT_MULTI_MAX_ELEMENTS)
        return PJ_ETOOMANY;
    // Length 0 keeps the new element out of packets until multi_get_len has asked for its length.
    multi->elements[multi->count++] = {element, 0};
    return PJ_SUCCESS;
}

pj_status_t rtp_ext_multi_change_sig(pjmedia_rtp_extender* ext, uint16_t signature)
{
    if (!rtp_ext_is_multi(ext))
        return pj_invalid_arg();
    const pjmedia_rtp_ext_op* op = multi_op(signature);
    if (!op)
        return PJ_EINVAL;
    // Elements and settings stay as they are. A packet that already has the old signature is no
    // longer updated.
    ext->op = op;
    return PJ_SUCCESS;
}

pj_status_t multi_ext_zero_rate_set_send_empty(pjmedia_rtp_extender* ext, bool send_empty)
{
    if (!rtp_ext_is_multi(ext) || ext->op->signature != PJMEDIA_RTP_SIG_ZERO_RATE)
        return pj_invalid_arg();
    // Can be set only while the zero-rate form is in use. The value outlasts a change of
    // signature, but multi_get_len ignores it in the other forms.
    static_cast<multi_extender*>(ext)->send_when_empty = send_empty;
    return PJ_SUCCESS;
}
