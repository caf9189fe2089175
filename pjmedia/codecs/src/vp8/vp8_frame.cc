/// The beginning of coded VP8 frames.

#include "vp8/vp8_frame.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr size_t TAG_SIZE = 3;       ///< in front of each frame
constexpr size_t KEY_TAG_SIZE = 10;  ///< with a start code and the size of the picture
constexpr uint8_t START_CODE[] = {0x9D, 0x01, 0x2A};

/// Reads bits that are as often 0 as 1, which holds for all that stands in a header before the probabilities. Behind
/// the end it reads zeros.
class header_reader {
public:
    explicit header_reader(std::span<const uint8_t> data) : data_(data)
    {
        value_ = next_byte() << 8;
        value_ |= next_byte();
    }

    bool flag()
    {
        const uint32_t split = 1 + (range_ - 1) / 2;
        const bool is_set = value_ >= split << 8;
        value_ -= is_set ? split << 8 : 0;
        range_ = is_set ? range_ - split : split;
        for (; range_ < 128; range_ *= 2) {
            value_ *= 2;
            if (++shifted_ == 8) {
                shifted_ = 0;
                value_ |= next_byte();
            }
        }
        return is_set;
    }
    uint32_t bits(int count)
    {
        uint32_t value = 0;
        while (count-- > 0)
            value = value << 1 | flag();
        return value;
    }
    /// A number with its sign behind it. Not every one is there.
    bool optional_number(int bit_count, int* out)
    {
        if (!flag())
            return false;
        const int value = static_cast<int>(bits(bit_count));
        *out = flag() ? -value : value;
        return true;
    }

private:
    uint32_t next_byte() { return at_ < data_.size() ? data_[at_++] : 0; }

    std::span<const uint8_t> data_;
    size_t at_ = 0;
    uint32_t value_ = 0;
    uint32_t range_ = 255;
    int shifted_ = 0;
};

/// Its counterpart.
class header_writer {
public:
    explicit header_writer(std::vector<uint8_t>* out) : out_(out) {}

    void flag(bool value)
    {
        const uint32_t split = 1 + (range_ - 1) / 2;
        bottom_ += value ? split : 0;
        range_ = value ? range_ - split : split;
        for (; range_ < 128; range_ *= 2) {
            if (bottom_ >> 31)
                carry();
            bottom_ *= 2;
            if (--room_ == 0) {
                out_->push_back(static_cast<uint8_t>(bottom_ >> 24));
                bottom_ &= 0xFFFFFF;
                room_ = 8;
            }
        }
    }
    void bits(uint32_t value, int count)
    {
        while (count-- > 0)
            flag(value >> count & 1);
    }

private:
    void carry()
    {
        for (size_t i = out_->size(); i-- > 0 && ++(*out_)[i] == 0;) {
        }
    }

    std::vector<uint8_t>* out_;
    uint32_t bottom_ = 0;
    uint32_t range_ = 255;
    int room_ = 24;
};

void read_segments(header_reader& reader, vp8_frame_header* out)
{
    if (!reader.flag())
        return;
    const bool has_map = reader.flag(), has_values = reader.flag();
    out->needs_earlier_segments = !has_map || !has_values;
    if (has_values) {
        int unused = 0;
        reader.flag();
        for (const int bit_count : {7, 7, 7, 7, 6, 6, 6, 6})
            reader.optional_number(bit_count, &unused);
    }
    if (has_map)
        for (int i = 0; i < 3; ++i)
            if (reader.flag())
                reader.bits(8);
}

void read_filter(header_reader& reader, vp8_filter_deltas* deltas)
{
    reader.bits(1 + 6 + 3);  // kind, strength and sharpness
    if (!reader.flag() || !reader.flag())
        return;
    for (int8_t& delta : *deltas) {
        int value = delta;
        reader.optional_number(6, &value);
        delta = static_cast<int8_t>(value);
    }
}

void read_refreshes(header_reader& reader, vp8_frame_header* out)
{
    out->refreshes_golden = reader.flag();
    const bool refreshes_alternate = reader.flag();
    // An older picture may move there instead.
    reader.bits((out->refreshes_golden ? 0 : 2) + (refreshes_alternate ? 0 : 2));
    reader.bits(2);  // signs of movement
}

}  // namespace

bool vp8_read_frame_header(std::span<const uint8_t> frame, vp8_filter_deltas* deltas, vp8_frame_header* out)
{
    *out = {};
    if (frame.size() < TAG_SIZE)
        return false;
    out->is_key = !(frame[0] & 1);
    if (out->is_key) {
        if (frame.size() < KEY_TAG_SIZE || !std::ranges::equal(frame.subspan(TAG_SIZE, 3), START_CODE))
            return false;
        // Two more bits tell how to enlarge the picture.
        out->width = static_cast<uint16_t>((frame[7] << 8 | frame[6]) & 0x3FFF);
        out->height = static_cast<uint16_t>((frame[9] << 8 | frame[8]) & 0x3FFF);
        *deltas = {};
    }
    header_reader reader(frame.subspan(out->is_key ? KEY_TAG_SIZE : TAG_SIZE));
    if (out->is_key)
        reader.bits(2);  // colours
    read_segments(reader, out);
    read_filter(reader, deltas);
    reader.bits(2);  // partitions
    reader.bits(7);  // quantiser, and how it differs by the kind of coefficient
    for (int i = 0, unused = 0; i < 5; ++i)
        reader.optional_number(4, &unused);
    if (out->is_key)
        out->refreshes_golden = true;
    else
        read_refreshes(reader, out);
    out->changes_probabilities = reader.flag();
    return true;
}

std::vector<uint8_t> vp8_make_reset_frame(uint32_t width, uint32_t height, const vp8_filter_deltas& deltas)
{
    std::vector<uint8_t> header;
    header_writer writer(&header);
    writer.bits(0, 2 + 1 + 10);  // colours, no segments, no filter
    writer.bits(3, 2);
    for (const int delta : deltas) {
        writer.flag(delta != 0);
        if (delta == 0)
            continue;
        writer.bits(static_cast<uint32_t>(std::abs(delta)), 6);
        writer.flag(delta < 0);
    }
    // Pushes out what was written. All that follows is zeros, which mean "no" under every probability: none changes,
    // and the picture is flat.
    for (int i = 0; i < 40; ++i)
        writer.flag(false);

    const size_t blocks = size_t{(width + 15) / 16} * ((height + 15) / 16);
    const size_t first_partition = header.size() + 64 + blocks * 2;
    std::vector<uint8_t> frame(KEY_TAG_SIZE + first_partition + 64 + blocks * 8);
    const auto tag = static_cast<uint32_t>(first_partition) << 5;
    const uint8_t head[KEY_TAG_SIZE] = {
        static_cast<uint8_t>(tag),
        static_cast<uint8_t>(tag >> 8),
        static_cast<uint8_t>(tag >> 16),
        START_CODE[0],
        START_CODE[1],
        START_CODE[2],
        static_cast<uint8_t>(width),
        static_cast<uint8_t>(width >> 8),
        static_cast<uint8_t>(height),
        static_cast<uint8_t>(height >> 8),
    };
    std::ranges::copy(head, frame.begin());
    std::ranges::copy(header, frame.begin() + KEY_TAG_SIZE);
    return frame;
}
