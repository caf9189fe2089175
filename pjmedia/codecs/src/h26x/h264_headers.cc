/// Reading the headers of H.264 streams.

#include "h26x/h264_headers.h"

#include <algorithm>

#include "h26x/nal.h"

namespace {

// Reads the parameter sets and the first slice header of each picture, to learn its quantiser and
// which long-term references it marks or was predicted from. h264_stream_reader::read walks from
// start code to start code, keeps the sets under their ids and stops at the first slice. The slice
// names a picture set and that one names a sequence set, which together decide what fields the
// slice header has; so the sets have to pass through the same reader before the slices that use
// them. Fields have no labels, so one that is skipped wrongly shifts everything behind it.
constexpr uint32_t MACROBLOCK = 16;
// 4096 macroblocks are 65536 pixels, so the products for width and height stay far inside 32 bits,
// with fields too.
constexpr uint32_t MAX_MACROBLOCKS = 1 << 12;  ///< on a side: far beyond every level

/// Reads the bits of a unit, whose coder has put a 3 behind every two zeros that something small follows. Behind the
/// end it reads zeros.
class bit_reader {
public:
    explicit bit_reader(std::span<const uint8_t> data) : data_(data) {}

    // Once set it stays set, and number() sets it for a malformed code too. Callers can therefore
    // read a whole header and ask once at the end.
    bool is_past_end() const { return past_end_; }

    bool flag()
    {
        if (at_ >= data_.size()) {
            past_end_ = true;
            return false;
        }
        const bool bit = data_[at_] >> (7 - bit_) & 1;
        if (++bit_ == 8)
            next_byte();
        return bit;
    }
    uint32_t bits(int count)
    {
        uint32_t value = 0;
        while (count-- > 0)
            value = value << 1 | flag();
        return value;
    }
    /// A number with as many zeros in front as it has bits behind its first 1.
    uint32_t number()
    {
        int zeros = 0;
        while (!flag()) {
            // More than 31 zeros would need a value beyond 32 bits. The check for the end also
            // stops the loop, as flag() gives zeros there for ever.
            if (past_end_ || ++zeros > 31) {
                past_end_ = true;
                return 0;
            }
        }
        // For 00101 there are two zeros, and the bits behind the 1 are 01: 4 - 1 + 1 = 4.
        return (1u << zeros) - 1 + bits(zeros);
    }
    int32_t signed_number()
    {
        const uint32_t value = number();
        // Odd codes are positive and even ones negative: 1, 2, 3, 4 stand for 1, -1, 2, -2.
        return value & 1 ? static_cast<int32_t>(value / 2) + 1 : -static_cast<int32_t>(value / 2);
    }

private:
    void next_byte()
    {
        bit_ = 0;
        zeros_ = data_[at_] == 0 ? zeros_ + 1 : 0;
        ++at_;
        // The bytes 0 0 3 1 are read as 0 0 1. The count starts again behind the 3, so two new
        // zeros are needed before another 3 is dropped.
        if (zeros_ >= 2 && at_ < data_.size() && data_[at_] == 3) {
            ++at_;
            zeros_ = 0;
        }
    }

    std::span<const uint8_t> data_;
    size_t at_ = 0;
    int bit_ = 0;
    int zeros_ = 0;
    bool past_end_ = false;
};

void skip_scaling_list(bit_reader& bits, int size)
{
    int32_t last = 8, next = 8;
    // Entries are coded as differences modulo 256. A result of 0 means that the rest of the list
    // repeats the last value and isn't in the stream, so reading on would eat the fields behind
    // it.
    for (int i = 0; i < size && next != 0; ++i) {
        next = (last + (bits.signed_number() & 0xFF)) & 0xFF;
        if (next != 0)
            last = next;
    }
}

/// What only the higher profiles have.
void skip_colour_settings(bit_reader& bits)
{
    const bool is_444 = bits.number() == 3;
    if (is_444)
        bits.flag();  // planes are coded apart
    bits.number();    // bits of brightness
    bits.number();    // and of colour
    bits.flag();      // lossless blocks
    if (!bits.flag())
        return;
    // The first six lists are for 4x4 blocks, the others for 8x8. A cleared flag means that the
    // list isn't sent.
    for (int list = 0; list < (is_444 ? 12 : 8); ++list) {
        if (bits.flag())
            skip_scaling_list(bits, list < 6 ? 16 : 64);
    }
}

bool has_colour_settings(uint8_t profile)
{
    constexpr uint8_t PROFILES[] = {44, 83, 86, 100, 110, 118, 122, 128, 134, 135, 138, 139, 244};
    return std::ranges::find(PROFILES, profile) != std::end(PROFILES);
}

void read_order(bit_reader& bits, h264_sps* sps)
{
    sps->order_type = static_cast<uint8_t>(std::min(bits.number(), 3u));
    // The limit is applied before the 4 is added, so a huge number can't wrap round to a small
    // width.
    if (sps->order_type == 0)
        sps->order_bits = static_cast<uint8_t>(std::min(bits.number(), 12u) + 4);
    if (sps->order_type != 1)
        return;
    // The flag in the stream says that the deltas are always zero, hence the negation.
    sps->has_order_deltas = !bits.flag();
    bits.signed_number();
    bits.signed_number();
    for (uint32_t cycle = std::min(bits.number(), 255u); cycle > 0; --cycle)
        bits.signed_number();
}

/// Pixels of a side, without what is hidden at its two edges.
uint32_t visible(uint32_t macroblocks, uint32_t hidden_pixels)
{
    // 68 macroblocks with 8 hidden pixels give 68 * 16 - 8 = 1080. At least one pixel is left, so
    // a width of 0 can only mean a set that was never read.
    return macroblocks * MACROBLOCK - std::min(hidden_pixels, MACROBLOCK - 1);
}

/// Which reference the picture was predicted from, when that is a long-term one.
int32_t read_reference_order(bit_reader& bits)
{
    int32_t ltr_index = -1;
    if (!bits.flag())
        return ltr_index;
    bool is_first = true;
    for (uint32_t kind; (kind = bits.number()) != 3 && !bits.is_past_end(); is_first = false) {
        const uint32_t value = bits.number();
        // Kind 2 names a long-term reference. Only the first command counts, as it decides what
        // stands at the front of the list; later ones are read just to get past them.
        if (is_first && kind == 2)
            ltr_index = static_cast<int32_t>(value);
    }
    return ltr_index;
}

/// Which picture becomes a long-term reference.
void read_marking(bit_reader& bits, uint32_t frame_num_mask, h264_slice* slice)
{
    if (slice->is_idr) {
        bits.flag();  // pictures that weren't shown yet
        // An IDR picture has no list of commands, only this flag, and its long-term index is then
        // 0.
        if (bits.flag())
            slice->ltr_marked_index = 0;
        return;
    }
    if (!bits.flag())
        return;
    enum { END, DROP, DROP_LTR, MARK_EARLIER, LIMIT_LTRS, DROP_ALL, MARK_THIS };
    for (uint32_t kind; (kind = bits.number()) != END && !bits.is_past_end();) {
        const uint32_t back = kind == DROP || kind == MARK_EARLIER ? bits.number() + 1 : 0;
        if (kind == DROP_LTR || kind == LIMIT_LTRS)
            bits.number();
        if (kind == MARK_EARLIER || kind == MARK_THIS) {
            slice->ltr_marked_index = static_cast<int32_t>(bits.number());
            // Frame numbers wrap. With 4 bits, frame 2 and a distance of 3 give (2 - 3) & 15 = 15.
            // For MARK_THIS the distance is 0, which leaves the picture's own number.
            slice->ltr_marked_frame_num = (slice->frame_num - back) & frame_num_mask;
        }
    }
}

}  // namespace

// `out` is written only on success, but `id` may have changed after a failure too.
bool h264_read_sps(std::span<const uint8_t> unit, uint32_t* id, h264_sps* out)
{
    if (unit.empty())
        return false;
    h264_sps sps;
    bit_reader bits(unit.subspan(1));
    sps.profile = static_cast<uint8_t>(bits.bits(8));
    bits.bits(16);  // constraints and level
    *id = bits.number();
    if (has_colour_settings(sps.profile))
        skip_colour_settings(bits);
    const uint32_t frame_num_bits = bits.number() + 4;
    sps.frame_num_bits = static_cast<uint8_t>(std::min(frame_num_bits, 16u));
    read_order(bits, &sps);
    bits.number();  // reference pictures
    bits.flag();    // gaps in the frame numbers

    const uint32_t columns = bits.number() + 1;
    const uint32_t rows = bits.number() + 1;
    sps.has_fields = !bits.flag();
    if (sps.has_fields)
        bits.flag();
    bits.flag();              // how the vectors of B slices are found
    uint32_t hidden[4] = {};  // left, right, top, bottom; in samples of colour
    // Each value is limited before they are added and doubled, which keeps the sums small whatever
    // the stream says.
    if (bits.flag())
        std::ranges::generate(hidden, [&] { return std::min(bits.number(), MACROBLOCK); });
    if (bits.is_past_end() || *id >= H264_MAX_SPS || columns > MAX_MACROBLOCKS || rows > MAX_MACROBLOCKS)
        return false;
    const uint32_t fields = sps.has_fields ? 2 : 1;
    sps.width = visible(columns, 2 * (hidden[0] + hidden[1]));
    // With fields a row counts for two, and so does what is hidden: 34 rows and 2 hidden samples
    // give 34 * 2 * 16 - 2 * 2 * 2 = 1080.
    sps.height = visible(rows * fields, 2 * fields * (hidden[2] + hidden[3]));
    *out = sps;
    return true;
}

void h264_stream_reader::read_pps(std::span<const uint8_t> unit)
{
    bit_reader bits(unit.subspan(1));
    const uint32_t id = bits.number();
    h264_pps pps;
    pps.sps_id = bits.number();
    pps.uses_cabac = bits.flag();
    pps.has_field_order = bits.flag();
    const uint32_t slice_groups = bits.number() + 1;
    bits.number();  // references of P slices
    bits.number();  // and of B slices
    const uint32_t weights = bits.bits(3);
    pps.qp = 26 + bits.signed_number();
    bits.signed_number();
    bits.signed_number();
    bits.bits(2);
    pps.has_redundant_pictures = bits.flag();
    // Slice groups and weights add fields that aren't parsed here or in read_slice. The set is
    // stored all the same, so that slices which name it are refused instead of being read with an
    // older set of the same id.
    pps.is_readable = !bits.is_past_end() && pps.sps_id < H264_MAX_SPS && slice_groups == 1 && weights == 0;
    if (id < H264_MAX_PPS)
        pps_[id] = pps;
}

bool h264_stream_reader::read_slice(std::span<const uint8_t> unit, h264_slice* out)
{
    bit_reader bits(unit.subspan(1));
    bits.number();  // first macroblock
    const uint32_t type = bits.number() % 5;
    const uint32_t pps_id = bits.number();
    constexpr uint32_t P = 0, I = 2;
    if ((type != P && type != I) || pps_id >= H264_MAX_PPS || !pps_[pps_id].is_readable)
        return false;
    const h264_pps& pps = pps_[pps_id];
    // Looked up only now, so a sequence set may also come after the picture set that names it.
    const h264_sps& sps = sps_[pps.sps_id];
    if (sps.width == 0 || sps.has_fields)
        return false;

    h264_slice slice;
    slice.is_idr = H264_NAL_RULES.type(unit[0]) == H264_NAL_IDR;
    slice.is_intra = type == I;
    slice.frame_num = bits.bits(sps.frame_num_bits);
    // Only IDR slices carry this number. It is kept in the reader, so the pictures that follow
    // report the one of their IDR picture.
    if (slice.is_idr)
        idr_pic_id_ = bits.number();
    slice.idr_pic_id = idr_pic_id_;
    if (sps.order_type == 0)
        bits.bits(sps.order_bits);
    if (sps.has_order_deltas)
        bits.signed_number();
    if (pps.has_field_order && (sps.order_type == 0 || sps.has_order_deltas))
        bits.signed_number();
    if (pps.has_redundant_pictures)
        bits.number();
    if (type == P) {
        if (bits.flag())
            bits.number();  // references
        slice.ltr_used_index = read_reference_order(bits);
    }
    // Marking is there only in units that serve as a reference; reading it in others would take
    // the quantiser's bits.
    if (H264_NAL_RULES.importance(unit[0]) > 0)
        read_marking(bits, (1u << sps.frame_num_bits) - 1, &slice);
    if (pps.uses_cabac && type == P)
        bits.number();
    // The picture set has the base and the slice a difference: 26 + 4 in the set and -2 here make
    // 28.
    slice.qp = pps.qp + bits.signed_number();
    *out = slice;
    return !bits.is_past_end();
}

bool h264_stream_reader::read(std::span<const uint8_t> picture, h264_slice* out)
{
    const uint8_t* const data = picture.data();
    const size_t end = picture.size();
    for (size_t at = h26x_find_start_code(data, 0, end), next; at < end; at = next) {
        const size_t begin = at + h26x_start_code_size(data, at, end);
        if (begin == end)
            return false;
        const uint8_t type = H264_NAL_RULES.type(data[begin]);
        // The span runs on to the end of the picture, since only the header at its front is read.
        // Later slices aren't looked at.
        if (type == H264_NAL_SLICE || type == H264_NAL_IDR)
            return read_slice(picture.subspan(begin), out);
        next = h26x_find_start_code(data, begin, end);
        const auto unit = picture.subspan(begin, next - begin);
        h264_sps sps;
        uint32_t id = 0;
        // A set that can't be read leaves the earlier one of its id in place. Success also means
        // that id is within the array.
        if (type == H264_NAL_SPS && h264_read_sps(unit, &id, &sps))
            sps_[id] = sps;
        if (type == H264_NAL_PPS)
            read_pps(unit);
    }
    return false;
}
