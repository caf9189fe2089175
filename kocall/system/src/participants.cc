/*
 * Counts a group call's participants in the connected state, and tells whether exactly two are
 * connected in a group whose `max_connected` exceeds two.
 */
#include <ko/participants.h>

#include <ko/call_ctx.h>

uint32_t group_call_connected_count(ko_group_call* group)
{
    uint32_t count = 0;
    for (const ko_call_participant* participant : ko_participants(group))
        count += participant->info.state == kParticipantStateConnected;
    return count;
}

bool call_is_group_with_two_connected(const ko_call_ctx* ctx)
{
    return ctx->group.max_connected > 2 && group_call_connected_count(ctx->group_call) == 2;
}
