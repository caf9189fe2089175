#pragma once

/// The participants of a call, for loops. Free slots are left out: who came later stays in his slot when others leave.
///
///     for (const ko_participant_snapshot& participant : ko_participants_of(group))

#include <ranges>

#include <ko/participant_snapshot.h>

/// No group has no participants. A participant that joins or leaves meanwhile may be among them or not.
inline auto ko_participants_of(ko_group_call* group)
{
    return std::views::iota(0U, group ? group_call_slot_count_h(group) : 0) |
           std::views::transform([group](uint32_t index) { return group_call_snapshot_by_index(group, index); }) |
           std::views::filter([](const ko_participant_snapshot& participant) { return participant.valid; });
}
