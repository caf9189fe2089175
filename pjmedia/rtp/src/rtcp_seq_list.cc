/// Reads and writes lists of sequence numbers.

#include "rtcp_seq_list.h"

namespace {

// Packs sequence numbers into pairs of a first number and a 16-bit mask, unpacks such pairs into a
// NACK list, and prints lists for logs.
constexpr uint16_t GROUP_BITS = 16;
constexpr size_t MAX_TEXT = 255;

void add_seq(uint16_t seq, pjmedia_rtcp_nack_list* list)
{
    if (list->count < PJMEDIA_RTCP_MAX_NACKS)
        list->seq[list->count++] = seq;
}

}  // namespace

rtcp_seq_group rtcp_take_seq_group(std::span<const uint16_t>* seqs)
{
    rtcp_seq_group group = {seqs->front(), 0};
    for (*seqs = seqs->subspan(1); !seqs->empty(); *seqs = seqs->subspan(1)) {
        // The subtraction wraps at 16 bits, so 0 after 65535 gives bit 0. With first 100, 101
        // gives bit 0 and 116 bit 15; 117, or 100 once more (65535), ends the group.
        const auto bit = static_cast<uint16_t>(seqs->front() - group.first - 1);
        if (bit >= GROUP_BITS)
            break;
        group.following = static_cast<uint16_t>(group.following | 1 << bit);
    }
    return group;
}

uint32_t rtcp_add_seq_group(rtcp_seq_group group, pjmedia_rtcp_nack_list* list)
{
    // Counts what the group names, even numbers that add_seq drops because the list is full.
    uint32_t count = 1;
    add_seq(group.first, list);
    for (uint16_t bit = 0; bit < GROUP_BITS; bit++) {
        if (group.following & 1 << bit) {
            add_seq(static_cast<uint16_t>(group.first + 1 + bit), list);
            count++;
        }
    }
    return count;
}

std::string rtcp_format_seq_list(std::span<const uint16_t> seqs)
{
    std::string text;
    for (const uint16_t seq : seqs) {
        const std::string item = " " + std::to_string(seq);
        if (text.size() + item.size() > MAX_TEXT)
            break;
        text += item;
    }
    return text;
}
