#pragma once

/// How long packets need to a relay, and from it, measured with binds: the relay answers with its time. The clocks of
/// both ends may differ, so only changes count: a burst that makes the way to the relay longer was more than the way
/// carries.

#include <optional>

#include "../packets/transaction_id.h"

struct one_way_bind {
    ko_transaction_id id = {};
    int64_t sent_ms = 0;  ///< since 1970
    bool is_after_burst = false;
};

/// Milliseconds. With the first answer both ways count as equally long.
struct one_way_times {
    int64_t tx = 0;
    int64_t rx = 0;
};

struct one_way_series {
    int32_t relay = -1;
    one_way_bind binds[10] = {};  ///< that were not answered, the oldest first
    size_t bind_count = 0;
    std::optional<one_way_times> offsets = {};  ///< between the clocks, from the first answer
    one_way_times last = {};
};

/// False while too many binds wait for their answers. One that is ten seconds old makes room.
bool one_way_has_room(one_way_series* series, int64_t now_ms);
/// Only with room.
void one_way_add_bind(one_way_series* series, const one_way_bind& bind);
/// The bind that this answers; none when it is unknown or comes too late. Earlier ones are given up.
std::optional<one_way_bind> one_way_take_bind(one_way_series* series, const ko_transaction_id& id);

struct one_way_result {
    one_way_times times;
    bool is_first = false;  ///< it doesn't compare with earlier ones, if there were any: a clock was set
};
/// `relay_ms` is the relay's time in the answer, `now_ms` the own; both since 1970.
one_way_result one_way_measure(one_way_series* series, const one_way_bind& bind, int64_t relay_ms, int64_t now_ms);
