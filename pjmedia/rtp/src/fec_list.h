#pragma once

/// Packets in the order of their sequence numbers.

#include <algorithm>

#include "fec_packet.h"

namespace fec {

/// True when `seq` comes after `than`, wraps included.
inline bool is_newer(uint16_t seq, uint16_t than)
{
    const auto ahead = static_cast<uint16_t>(seq - than);
    return ahead == 0x8000 ? seq > than : ahead != 0 && ahead < 0x8000;
}

/// Up to MAX_PACKETS records by their number `seq`, the oldest first. They stay in their places: a reference holds
/// until the next insert(), even when its record is erased.
template <class Record>
class packet_list {
public:
    packet_list()
    {
        for (size_t i = 0; i < MAX_PACKETS; ++i)
            order_[i] = &records_[i];
    }
    packet_list(const packet_list&) = delete;
    packet_list& operator=(const packet_list&) = delete;

    Record** begin() { return order_; }
    Record** end() { return order_ + size_; }
    size_t size() const { return size_; }
    Record& operator[](size_t index) { return *order_[index]; }

    bool contains(uint16_t seq)
    {
        return std::any_of(begin(), end(), [seq](const Record* record) { return record->seq == seq; });
    }

    /// The caller fills in the rest of the record. A full list gives up its oldest one.
    Record& insert(uint16_t seq)
    {
        if (size_ == MAX_PACKETS)
            erase(0);
        Record* const record = order_[size_];
        size_t index = size_++;
        for (; index > 0 && is_newer(order_[index - 1]->seq, seq); --index)
            order_[index] = order_[index - 1];
        order_[index] = record;
        record->seq = seq;
        return *record;
    }

    void erase(size_t index)
    {
        std::rotate(order_ + index, order_ + index + 1, order_ + size_);
        --size_;
    }
    void clear() { size_ = 0; }

private:
    Record records_[MAX_PACKETS];
    Record* order_[MAX_PACKETS];  ///< the free records behind the others
    size_t size_ = 0;
};

}  // namespace fec
