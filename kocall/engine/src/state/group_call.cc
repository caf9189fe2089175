/// Finds participants, and answers questions about them.

#include "state/group_call.h"

#include <algorithm>
#include <string>

#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/participant_media.h>

namespace {

// Walks the slots of ctx->group_call to find a participant, count some of them, or answer a
// question about the call. Searches go through find_participant() with a condition, so where
// several match, the first slot wins. The pointers that come back belong to the call and stay good
// as long as the participant does. The getters of streams build on the finders: they look for
// self, or for the other one of two connected, and read that participant's media.
constexpr char SENDER[] = "ko_call";

// ---- finding ----

/// The first one in the order of the slots for which the condition holds, or none.
template <class Condition>
ko_call_participant* find_participant(const ko_call_ctx* ctx, Condition condition)
{
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        if (condition(participant))
            return participant;
    }
    return nullptr;
}

bool is_connected_peer(const ko_call_participant* participant)
{
    return participant_is_connected(participant) && !participant->info.is_self;
}

}  // namespace

// ---- finding ----

ko_call_participants_record describe_participants(const ko_call_ctx* ctx)
{
    ko_call_participants_record record;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call)) {
        // XOR makes the record independent of the order of the slots: hashes 5 and 9 give 12
        // either way round. Two equal hashes would cancel out, and the count still tells such
        // calls apart.
        record.identifier ^= ko_history_hash(participant->user_jid->raw_text.ptr);
        record.count++;
    }
    return record;
}

ko_call_participant* call_find_participant(const ko_call_ctx* ctx, const ko_jid* user)
{
    return find_participant(
        ctx, [user](const ko_call_participant* candidate) { return ko_jid_equal(candidate->user_jid, user); });
}

ko_call_participant* call_find_participant_in_call(const ko_call_ctx* ctx, const ko_jid* user)
{
    ko_call_participant* participant = call_find_participant(ctx, user);
    return participant_is_in_call(participant) ? participant : nullptr;
}

ko_call_participant* call_get_peer_participant(const ko_call_ctx* ctx)
{
    if (ctx->group.is_group_call) {
        pj_invalid_arg();
        return nullptr;
    }
    return find_participant(ctx, [](const ko_call_participant* candidate) {
        return participant_is_in_call(candidate) && !candidate->info.is_self;
    });
}

ko_call_participant* call_get_two_party_peer(const ko_call_ctx* ctx)
{
    // The check comes first because find_participant() would also find somebody among three
    // connected. Code that merely wants to know whether there is such a peer asks
    // call_has_two_connected() beforehand, as the getters of streams do, and so avoids the failed
    // check.
    if (!call_has_two_connected(ctx)) {
        pj_invalid_arg();
        return nullptr;
    }
    return find_participant(ctx, is_connected_peer);
}

ko_call_participant* call_get_screen_sharing_peer(const ko_call_ctx* ctx)
{
    return find_participant(ctx, [](const ko_call_participant* candidate) {
        return is_connected_peer(candidate) && candidate->info.is_sharing_screen;
    });
}

uint32_t call_count_connected_participants(const ko_call_ctx* ctx)
{
    return group_call_connected_count(ctx->group_call);
}

uint32_t call_count_connected_peers(const ko_call_ctx* ctx)
{
    uint32_t count = 0;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call))
        count += is_connected_peer(participant);
    return count;
}

uint32_t call_count_ringing_peers(const ko_call_ctx* ctx)
{
    uint32_t count = 0;
    for (const ko_call_participant* participant : ko_participants(ctx->group_call))
        count += participant_is_ringing(participant);
    return count;
}

bool call_has_two_connected(const ko_call_ctx* ctx)
{
    return call_count_connected_participants(ctx) == 2;
}

bool call_is_1_to_1_connected(const ko_call_ctx* ctx)
{
    // is_group_call counts everybody who has a slot, not just the connected. With two connected
    // and a third one still ringing this is false, and so is call_is_group_with_two_connected() as
    // long as no more than two were ever connected.
    return !ctx->group.is_group_call && call_has_two_connected(ctx);
}

bool call_is_group_with_two_connected(const ko_call_ctx* ctx)
{
    return ctx->group.max_connected > 2 && call_has_two_connected(ctx);
}

bool call_has_video(const ko_call_ctx* ctx)
{
    // One participant in the call with an open request is enough to say no, and self counts as
    // well, whichever side asked.
    return ctx->video.is_enabled && !find_participant(ctx, [](const ko_call_participant* candidate) {
               return participant_is_in_call(candidate) && candidate->info.video_state == kVideoStateUpgradeRequest;
           });
}

bool call_any_active_participant_interrupted(const ko_call_ctx* ctx)
{
    return find_participant(ctx, [](const ko_call_participant* candidate) {
        return participant_is_active_not_invited(candidate) && candidate->info.is_interrupted;
    });
}

// ---- streams ----

pjmedia_stream* call_get_self_audio_stream(const ko_call_ctx* ctx)
{
    const ko_call_participant* self = call_get_self(ctx);
    return self ? self->media->audio_stream : nullptr;
}

pjmedia_vid_stream* call_get_self_video_stream(const ko_call_ctx* ctx, int32_t index)
{
    const ko_call_participant* self = call_get_self(ctx);
    // The index isn't checked against the number of slots, so the caller keeps it in range.
    return self ? self->media->vid_stream_slot[index].vid_stream : nullptr;
}

pjmedia_stream* call_get_peer_audio_stream(const ko_call_ctx* ctx)
{
    const ko_call_participant* peer = call_has_two_connected(ctx) ? call_get_two_party_peer(ctx) : nullptr;
    return peer ? peer->media->audio_stream : nullptr;
}

pjmedia_vid_stream* call_get_peer_video_stream(const ko_call_ctx* ctx)
{
    const ko_call_participant* peer = call_has_two_connected(ctx) ? call_get_two_party_peer(ctx) : nullptr;
    if (!peer)
        return nullptr;
    const auto& slots = peer->media->vid_stream_slot;
    // The second slot is taken only with sfu_mode, when it is wanted and the first isn't. If both
    // are wanted, or neither is, the first one stays the answer. The bool then serves as the
    // index, 0 or 1.
    const bool is_second = ctx->media.sfu_mode && !slots[0].is_wanted && slots[1].is_wanted;
    return slots[is_second].vid_stream;
}

// ---- one participant ----

device_info* participant_find_device(ko_call_participant* participant, const ko_jid* device)
{
    // Without a list the JID isn't compared: the participant's single device is the answer for
    // whatever device was asked. Whoever needs to know that it really is that device has to
    // compare the JIDs.
    if (!participant->device_count)
        return &participant->device;
    device_info* end = participant->devices + participant->device_count;
    device_info* found = std::find_if(participant->devices, end, [device](const device_info& candidate) {
        return ko_jid_equal(candidate.jid, device);
    });
    return found == end ? nullptr : found;
}

bool participant_is_outgoing_with_offer(const ko_call_participant* participant)
{
    return participant_in_use(participant) && participant->info.is_invited_by_self &&
           participant->info.state == kParticipantStateOutgoing && participant->sent_offer &&
           participant->offer_resend_time.u64 != 0;
}

int32_t participant_get_audio_level(const ko_call_participant* participant, uint8_t threshold)
{
    constexpr int32_t SILENCE = 127;
    if (!participant_is_connected(participant) || participant->info.speaking_state != 0)
        return 0;
    // The level counts downwards from 127, so it is turned round: 40 becomes 87, which passes a
    // threshold of 30, while 100 becomes 27 and is reported as 0. A level of 0 means that there is
    // nothing to report, not the loudest voice.
    const int32_t level = get_voice_level(*participant->media);
    return level != 0 && SILENCE - level >= threshold ? SILENCE - level : 0;
}

void participant_set_test_bucket(ko_call_participant* participant, std::string_view bucket)
{
    // A string_view need not end in a zero, which the copying function relies on, hence the
    // std::string in between. The size of the array limits the copy.
    if (!participant->info.is_self)
        pj_strncpy_status(participant->test_bucket, sizeof participant->test_bucket, std::string(bucket).c_str());
}
