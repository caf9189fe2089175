/// Finds the bit of a network type in the masks of rules.

#include <pjmedia/utils/network_type.h>

#include <iterator>

int network_type_to_rule_bit(int32_t network_type)
{
    static constexpr int bits[] = {0, 2, 1, 6, 8, 14, 16, 18, 19, 20, 21, 22};
    return network_type > 0 && network_type < std::ssize(bits) ? bits[network_type] : 0;
}
