#pragma once

/// Numbers that join an answer to its request.

#include <array>
#include <span>

#include <pj/types.h>

/// One number of 96 bits, the highest byte first. Ids compare as such numbers.
using ko_transaction_id = std::array<uint8_t, 12>;

/// Far from the highest number: who counts up from here never begins anew.
ko_transaction_id ko_stun_random_tid();
/// Counts `last` up. All requests of a call to its relays take their ids here, each another one.
ko_transaction_id ko_stun_next_tid(ko_transaction_id* last);

bool ko_stun_tid_in_list(const ko_transaction_id& id, std::span<const ko_transaction_id> list);
/// Whether the request came after `base`, the last id that was used with earlier relay information.
bool ko_stun_tid_in_generation(const ko_transaction_id& base, const ko_transaction_id& id);

/// Adds one to the number, whose highest byte comes first. PJ_EUNKNOWN when it began anew at 0.
pj_status_t ko_increment_be_counter(std::span<uint8_t> bytes);
