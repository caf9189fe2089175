/// Keeps floods out of the log.

#include "pj/log_brake.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include <pj/time.h>

namespace {

constexpr auto relaxed = std::memory_order_relaxed;
constexpr uint32_t UNUSED_SEC = 600;
constexpr uint32_t FEW_LEFT_OUT = 10'000;

uint32_t seconds_now()
{
    pj_time_val now;
    pj_gettickcount(&now);
    return static_cast<uint32_t>(now.sec);
}

}  // namespace

/// None when its places are taken by others that are written now.
log_brake::kind* log_brake::find(uintptr_t name, uint32_t now)
{
    constexpr size_t PLACES = 8;
    // The remainder is at most 1015, so the eight places end at 1022 at the latest, inside the
    // table.
    const size_t first = (name ^ (name >> 10) ^ (name >> 20)) % (std::size(kinds_) - PLACES);
    const auto places = std::ranges::subrange(kinds_ + first, kinds_ + first + PLACES);
    // All eight are searched for the name before a free one is taken; otherwise a kind could get a
    // second place with a count of its own.
    const auto known = std::ranges::find_if(places, [&](const kind& each) { return each.name.load(relaxed) == name; });
    if (known != places.end())
        return known;
    const auto free = std::ranges::find_if(places, [&](const kind& each) {
        return each.name.load(relaxed) == 0 || now >= each.since.load(relaxed) + UNUSED_SEC;
    });
    if (free == places.end())
        return nullptr;
    free->name.store(name, relaxed);
    free->since.store(now, relaxed);
    free->count.store(0, relaxed);
    free->left_out.store(0, relaxed);
    free->left_out_before.store(0, relaxed);
    return free;
}

log_brake::verdict log_brake::look_at(const char* sender, const char* format)
{
    // Texts in the program: their addresses tell them apart.
    const uintptr_t name = reinterpret_cast<uintptr_t>(format) ^ std::rotl(reinterpret_cast<uintptr_t>(sender), 24);
    const uint32_t now = seconds_now();
    kind* const lines = find(name, now);
    // A kind without a place is written and not counted.
    if (!lines)
        return {};
    uint32_t since = lines->since.load(relaxed);
    // Of the threads that meet in a new second, the one whose exchange succeeds lowers the count;
    // the others skip this, so the time is credited once.
    if (now > since && lines->since.compare_exchange_strong(since, now, relaxed)) {
        const uint32_t left_out = lines->left_out.load(relaxed);
        const uint32_t lately = left_out - lines->left_out_before.exchange(left_out, relaxed);
        const uint32_t seconds = now - since;
        const bool is_flood = seconds == 1 && lately > FLOOD_PER_SECOND;
        // Five seconds take 15 off the count, so 100 becomes 85. A second with more than 30 lines
        // left out takes off nothing.
        const uint64_t forgotten = is_flood ? 0 : uint64_t{seconds} * MOST_PER_SECOND;
        const uint32_t before = lines->count.load(relaxed);
        lines->count.store(before > forgotten ? static_cast<uint32_t>(before - forgotten) : 0, relaxed);
    }
    if (lines->count.load(relaxed) >= MOST_ALIKE) {
        const uint32_t left_out = lines->left_out.fetch_add(1, relaxed) + 1;
        // Told at powers of two only: first at 16384, then at 32768.
        const bool is_told = left_out > FEW_LEFT_OUT && std::has_single_bit(left_out);
        return {is_told, is_told ? left_out : 0};
    }
    // From 50 up the line is written but the number left out is kept. A full count of 100 needs 17
    // seconds to fall to 49, and then the number is told.
    if (lines->count.fetch_add(1, relaxed) >= MOST_ALIKE / 2)
        return {};
    // Goes back to 0 together with left_out, or the next difference between them would wrap
    // around.
    lines->left_out_before.store(0, relaxed);
    return {true, lines->left_out.exchange(0, relaxed)};
}
