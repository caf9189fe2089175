/// Makes, counts and compares the ids of requests.

#include "transaction_id.h"

#include <algorithm>

#include <pj/big_endian.h>
#include <pj/random.h>
#include <pj/status.h>

// Ids are 96-bit numbers with the highest byte first, so comparing the arrays byte by byte orders
// them by value. A sequence starts at a random id and goes up by one per request.
ko_transaction_id ko_stun_random_tid()
{
    ko_transaction_id id;
    for (size_t at = 0; at < id.size(); at += sizeof(uint32_t))
        write_be32(&id[at], pj_rand());  // the first bit stays 0
    return id;
}

ko_transaction_id ko_stun_next_tid(ko_transaction_id* last)
{
    ko_increment_be_counter(*last);
    return *last;
}

bool ko_stun_tid_in_list(const ko_transaction_id& id, std::span<const ko_transaction_id> list)
{
    return std::ranges::find(list, id) != list.end();
}

bool ko_stun_tid_in_generation(const ko_transaction_id& base, const ko_transaction_id& id)
{
    constexpr size_t UPPER_SIZE = 8;  // the rest counts 2^32 requests
    ko_transaction_id end = base;
    // Adding one to the upper 8 bytes adds 2^32, so base + 1 up to base + 2^32 - 1 pass.
    ko_increment_be_counter(std::span(end).first(UPPER_SIZE));
    return base < id && id < end;
}

pj_status_t ko_increment_be_counter(std::span<uint8_t> bytes)
{
    if (bytes.empty())
        return PJ_EINVAL;
    // The carry moves left: 00 FF becomes 01 00.
    for (size_t at = bytes.size(); at-- > 0;)
        if (++bytes[at] != 0)
            return PJ_SUCCESS;
    return PJ_EUNKNOWN;
}
