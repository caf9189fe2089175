/// What media code may know of a participant.

#include <ko/participant_snapshot.h>

#include <algorithm>
#include <string_view>

#include <pj/status.h>
#include <pjmedia/call_streams.h>
#include <pjmedia/participant_media.h>

#include "state/group_call.h"

namespace {

/// The first participant for which the condition holds; an empty snapshot when there is none.
template <class Condition>
ko_participant_snapshot find_snapshot(const ko_group_call* group, Condition condition)
{
    if (!group) {
        pj_invalid_arg();
        return {};
    }
    for (ko_call_participant* participant : ko_participants(group)) {
        if (condition(participant))
            return participant_snapshot_of(participant);
    }
    return {};
}

bool is_valid_stream_id(int32_t stream_id)
{
    return stream_id >= 0 && stream_id < KO_VIDEO_STREAMS;
}

/// The record behind a snapshot. None, and a failed check, when there is none.
ko_call_participant* record_of(const ko_participant_snapshot& snapshot)
{
    if (!snapshot.valid)
        pj_invalid_arg();
    return snapshot.valid ? snapshot.participant : nullptr;
}

participant_media* peer_media_of(const ko_participant_snapshot& snapshot)
{
    const bool is_peer = snapshot.valid && !snapshot.is_self;
    if (!is_peer)
        pj_invalid_arg();
    return is_peer ? snapshot.media : nullptr;
}

}  // namespace

ko_participant_snapshot participant_snapshot_of(ko_call_participant* participant)
{
    if (!participant)
        pj_invalid_arg();
    if (!participant_in_use(participant))
        return {};
    const ko_call_participant_info& info = participant->info;
    const device_info& device = participant->device;
    return {
        .valid = true,
        .is_self = info.is_self,
        .is_connected = participant_is_connected(participant),
        .is_in_call = participant_is_in_call(participant),
        .is_interrupted = info.is_interrupted,
        .is_backgrounded = info.is_backgrounded,
        .is_video_subscribed = info.is_video_subscribed,
        .is_muted = info.is_muted,
        .is_sharing_screen = info.is_sharing_screen,
        .jid_text = info.device_raw_jid,
        .log_text = participant->log_text,
        .pid = device.pid,
        .ssrcs = &device.ssrcs,
        .screen_width = device.screen_width,
        .screen_height = device.screen_height,
        .platform = device.platform,
        .orientation = device.video_orientation,
        .keys = &participant->keys,
        .media = participant->media,
        .sound = get_voice_port(*participant->media),
        .participant = participant,
    };
}

// ---- the participants of a call ----

bool group_call_handle_valid(const ko_group_call* group)
{
    if (!group)
        pj_invalid_arg();
    return group;
}

uint32_t group_call_slot_count_h(const ko_group_call* group)
{
    return group_call_handle_valid(group) ? group->slot_count : 0;
}

ko_participant_snapshot group_call_snapshot_by_index(ko_group_call* group, uint32_t index)
{
    if (!group_call_handle_valid(group) || index >= group->slot_count)
        return {};
    return participant_snapshot_of(group->slots[index]);
}

ko_participant_snapshot group_call_snapshot_self(ko_group_call* group)
{
    return group_call_handle_valid(group) ? participant_snapshot_of(group->self) : ko_participant_snapshot{};
}

ko_participant_snapshot group_call_snapshot_peer(ko_group_call* group)
{
    const ko_participant_snapshot peer = find_snapshot(group, [](const ko_call_participant* candidate) {
        return participant_is_connected(candidate) && !candidate->info.is_self;
    });
    if (!peer.valid)
        pj_invalid_arg();
    return peer;
}

ko_participant_snapshot group_call_snapshot_by_user(ko_group_call* group, const char* jid_text)
{
    if (!jid_text) {
        pj_invalid_arg();
        return {};
    }
    return find_snapshot(group, [name = std::string_view(jid_text)](const ko_call_participant* candidate) {
        return participant_is_in_call(candidate) && name == candidate->info.device_raw_jid;
    });
}

ko_participant_snapshot group_call_snapshot_by_pid(ko_group_call* group, uint16_t pid)
{
    return find_snapshot(group, [pid](const ko_call_participant* candidate) { return candidate->device.pid == pid; });
}

ko_participant_snapshot group_call_snapshot_select(ko_group_call* group, uint32_t ssrc, const uint32_t* own_ssrcs,
                                                   size_t count)
{
    const auto has_one_of_own = [=](const ko_call_participant* self) {
        return participant_is_connected(self) && std::any_of(own_ssrcs, own_ssrcs + count, [self](uint32_t own) {
                   return device_owns_ssrc(self->device, own);
               });
    };
    if (!group_call_handle_valid(group) || !has_one_of_own(group->self))
        return {};
    return find_snapshot(group, [ssrc](const ko_call_participant* candidate) {
        return participant_is_connected(candidate) && !candidate->info.is_self &&
               device_owns_ssrc(candidate->device, ssrc);
    });
}

uint32_t group_call_connected_count(ko_group_call* group)
{
    uint32_t count = 0;
    for (const ko_call_participant* participant : ko_participants(group))
        count += participant_is_connected(participant);
    return count;
}

bool group_call_is_two_party(ko_group_call* group)
{
    return group_call_connected_count(group) == 2;
}

int32_t group_call_count_stream_id(ko_group_call* group, int32_t stream_id)
{
    if (!group || !is_valid_stream_id(stream_id)) {
        pj_invalid_arg();
        return -1;
    }
    int32_t count = 0;
    for (const ko_call_participant* participant : ko_participants(group))
        count += participant_is_connected(participant) && !participant->info.is_self &&
                 participant->media->scheduled_stream_id == stream_id;
    return count;
}

participant_media* group_call_self_media(ko_group_call* group)
{
    return group_call_snapshot_self(group).media;
}

participant_media* group_call_first_peer_media(ko_group_call* group)
{
    return find_snapshot(group,
                         [](const ko_call_participant* candidate) {
                             return participant_is_in_call(candidate) && !candidate->info.is_self;
                         })
        .media;
}

// ---- single values ----

const ko_jid* participant_snapshot_get_jid_str(const ko_participant_snapshot& participant)
{
    const ko_call_participant* record = record_of(participant);
    return record ? record->user_jid : nullptr;
}

int32_t participant_snapshot_get_orientation(const ko_participant_snapshot& participant)
{
    const ko_call_participant* record = record_of(participant);
    return record ? record->info.video_orientation : 0;
}

void participant_snapshot_set_orientation(const ko_participant_snapshot& participant, int32_t orientation)
{
    if (ko_call_participant* record = record_of(participant))
        record->info.video_orientation = orientation;
}

ko_video_state participant_snapshot_get_video_state(const ko_participant_snapshot& participant)
{
    const ko_call_participant* record = record_of(participant);
    return record ? record->info.video_state : kVideoStateError;
}

void participant_snapshot_set_video_state(const ko_participant_snapshot& participant, ko_video_state state)
{
    if (ko_call_participant* record = record_of(participant))
        record->info.video_state = state;
}

bool participant_snapshot_video_paused_or_stopped(const ko_participant_snapshot& participant)
{
    const ko_video_state state = participant_snapshot_get_video_state(participant);
    return state == kVideoStatePaused || state == kVideoStateStopped;
}

void participant_snapshot_set_speaking_state(const ko_participant_snapshot& participant, int32_t state)
{
    if (ko_call_participant* record = record_of(participant))
        record->info.speaking_state = state;
}

void participant_snapshot_set_video_codec_state(const ko_participant_snapshot& participant, int32_t state)
{
    if (ko_call_participant* record = record_of(participant))
        record->info.video_codec_state = state;
}

void participant_snapshot_set_video_decode_started(const ko_participant_snapshot& participant, bool started)
{
    if (ko_call_participant* record = record_of(participant))
        record->info.video_decode_started = started;
}

void participant_snapshot_set_video_decode_paused(const ko_participant_snapshot& participant, bool paused)
{
    if (ko_call_participant* record = record_of(participant))
        record->info.video_decode_paused = paused;
}

void participant_snapshot_set_video_render_started(const ko_participant_snapshot& participant, bool started)
{
    if (ko_call_participant* record = record_of(participant))
        record->info.video_render_started = started;
}

pjmedia_vid_port* participant_snapshot_get_self_vid_port(const ko_participant_snapshot& self, int32_t stream_id)
{
    const bool is_known = self.valid && self.is_self && is_valid_stream_id(stream_id);
    return is_known ? self.media->vid_stream_slot[stream_id].capture_port : nullptr;
}

// ---- simulcast ----

int32_t participant_snapshot_get_rx_simulcast_index(const ko_participant_snapshot& peer)
{
    const participant_media* media = peer_media_of(peer);
    return media ? media->rx_stream_index : -1;
}

int32_t participant_snapshot_get_prev_rx_simulcast_index(const ko_participant_snapshot& peer)
{
    const participant_media* media = peer_media_of(peer);
    return media ? media->prev_rx_stream_index : 0;
}

bool participant_snapshot_rx_simulcast_index_changed(const ko_participant_snapshot& peer)
{
    const participant_media* media = peer_media_of(peer);
    return media && media->rx_stream_index != media->prev_rx_stream_index;
}

void participant_snapshot_set_rx_simulcast_index(const ko_participant_snapshot& peer, int32_t index)
{
    if (participant_media* media = peer_media_of(peer))
        media->rx_stream_index = index;
}

void participant_snapshot_reset_rx_simulcast_index(const ko_participant_snapshot& peer, int32_t index)
{
    if (participant_media* media = peer_media_of(peer))
        media->prev_rx_stream_index = media->rx_stream_index = index;
}
