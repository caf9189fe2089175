#pragma once

/// Lists of sequence numbers as feedback carries them: a number, and a bit for each of the 16 that follow it.

#include <span>
#include <string>

#include <pjmedia/rtcp.h>

struct rtcp_seq_group {
    uint16_t first = 0;
    uint16_t following = 0;  ///< bit i: first + 1 + i
};

/// Takes the first number off the list, and those behind it that fit into its group. The list is not empty.
rtcp_seq_group rtcp_take_seq_group(std::span<const uint16_t>* seqs);
/// Appends the numbers of a group to a list, as long as there is room. Returns how many they are.
uint32_t rtcp_add_seq_group(rtcp_seq_group group, pjmedia_rtcp_nack_list* list);
/// For log lines: " 1 2 3", cut after 255 characters.
std::string rtcp_format_seq_list(std::span<const uint16_t> seqs);
