/// Measures how long packets need to a relay, and from it.

#include "relay_one_way.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Matches a relay's answers with the binds that wait for them, then splits the round trip into its
// two ways. The series holds the waiting binds, oldest first, and the clock offsets. Room must be
// asked for before a bind is added, and a bind taken before it is measured.
constexpr int64_t MAX_BIND_AGE_MS = 10'000;
constexpr int64_t MAX_CHANGE_MS = 100'000;

void drop_oldest(one_way_series* series, size_t count)
{
    std::move(series->binds + count, series->binds + series->bind_count, series->binds);
    series->bind_count -= count;
}

}  // namespace

bool one_way_has_room(one_way_series* series, int64_t now_ms)
{
    if (series->bind_count == std::size(series->binds) && now_ms - series->binds[0].sent_ms >= MAX_BIND_AGE_MS)
        drop_oldest(series, 1);
    return series->bind_count < std::size(series->binds);
}

void one_way_add_bind(one_way_series* series, const one_way_bind& bind)
{
    series->binds[series->bind_count++] = bind;
}

std::optional<one_way_bind> one_way_take_bind(one_way_series* series, const ko_transaction_id& id)
{
    // Ids rise from bind to bind.
    one_way_bind* const end = series->binds + series->bind_count;
    // If the id is unknown, this finds the next higher one: lower ones are dropped, higher ones go
    // on waiting.
    one_way_bind* const first =
        std::find_if(series->binds, end, [&](const one_way_bind& bind) { return bind.id >= id; });
    std::optional<one_way_bind> found;
    if (first != end && first->id == id)
        found = *first;
    drop_oldest(series, static_cast<size_t>(first - series->binds) + (found ? 1 : 0));
    return found;
}

one_way_result one_way_measure(one_way_series* series, const one_way_bind& bind, int64_t relay_ms, int64_t now_ms)
{
    const one_way_times raw = {relay_ms - bind.sent_ms, now_ms - relay_ms};
    if (series->offsets) {
        const one_way_times times = {raw.tx - series->offsets->tx, raw.rx - series->offsets->rx};
        // A larger jump means that a clock was set, so the offsets are made anew below.
        if (std::llabs(times.tx - series->last.tx) <= MAX_CHANGE_MS &&
            std::llabs(times.rx - series->last.rx) <= MAX_CHANGE_MS) {
            series->last = times;
            return {times, false};
        }
    }
    // Sent at 1000, relay time 5030, received at 1050: raw times 4030 and -3980, together 50, so
    // 25 each and offsets 4005 and -4005.
    const int64_t there_and_back = raw.tx + raw.rx;
    series->last = {there_and_back / 2, there_and_back - there_and_back / 2};
    series->offsets = {raw.tx - series->last.tx, raw.rx - series->last.rx};
    return {series->last, true};
}
