#pragma once

/// Network types in the condition masks of rules.

#include <cstdint>

/// Index of the mask bit that stands for a network type from 1 to 11; 0 for any other.
int network_type_to_rule_bit(int32_t network_type);
