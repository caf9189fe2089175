/// The participants of the simulated call behind ko/participant_snapshot.h.

#include <algorithm>
#include <string_view>

#include <ko/participant_snapshot.h>
#include <pj/status.h>

#include "testing/simulated_call/simulated_call.h"

namespace {

// Answers questions about who is in the simulated call by searching the deque of its participants.
// A lookup copies the record's `seen` and points the copy's references at the live record, so
// flags and ids date from the moment of the lookup while ssrcs, media and the record itself stay
// current. Accessors follow those pointers, through record_of for any participant or peer_media_of
// for peers, and their writes never touch the copy. Nobody found means an empty snapshot, which
// the accessors turn into a default. No lock is taken here.
ko_participant_snapshot snapshot_of(simulated_participant& participant)
{
    ko_participant_snapshot snapshot = participant.seen;
    snapshot.ssrcs = &participant.ssrcs;
    snapshot.media = &participant.media;
    snapshot.participant = &participant;
    return snapshot;
}

template <class Condition>
ko_participant_snapshot find_snapshot(ko_group_call* group, Condition condition)
{
    // A null group is reported and answered with an empty snapshot before its deque is touched.
    if (!group_call_handle_valid(group))
        return {};
    // The first match in the order of joining wins. Records whose `seen` is not valid are passed
    // over before the condition is asked.
    const auto found = std::ranges::find_if(group->participants, [&](const simulated_participant& participant) {
        return participant.seen.valid && condition(participant.seen);
    });
    return found == group->participants.end() ? ko_participant_snapshot{} : snapshot_of(*found);
}

// Compares with nine numbers: media, fec and nack of the audio and of both video streams. Zero
// gets no special treatment and matches a field that holds zero.
bool owns_ssrc(const ko_device_ssrcs& ssrcs, uint32_t ssrc)
{
    return std::ranges::any_of(
        std::initializer_list{ssrcs.audio, ssrcs.video[0], ssrcs.video[1]},
        [ssrc](const ko_ssrc_set& set) { return set.media == ssrc || set.fec == ssrc || set.nack == ssrc; });
}

// Callers must test the result, because an invalid snapshot is reported and then gives null.
simulated_participant* record_of(const ko_participant_snapshot& snapshot)
{
    if (!snapshot.valid)
        pj_invalid_arg();
    return snapshot.valid ? snapshot.participant : nullptr;
}

// Self is refused like an invalid snapshot, since the simulcast indexes below are kept for what is
// received from a peer.
participant_media* peer_media_of(const ko_participant_snapshot& snapshot)
{
    const bool is_peer = snapshot.valid && !snapshot.is_self;
    if (!is_peer)
        pj_invalid_arg();
    return is_peer ? snapshot.media : nullptr;
}

}  // namespace

bool group_call_handle_valid(const ko_group_call* group)
{
    if (!group)
        pj_invalid_arg();
    return group;
}

uint32_t group_call_slot_count_h(const ko_group_call* group)
{
    return group_call_handle_valid(group) ? static_cast<uint32_t>(group->participants.size()) : 0;
}

ko_participant_snapshot group_call_snapshot_by_index(ko_group_call* group, uint32_t index)
{
    // The bounds check covers a null group too: its count is 0, no index is below that, and the
    // group is not dereferenced. With two participants, index 2 gives an empty snapshot. Unlike
    // the searches, this does not ask whether `seen` is valid.
    return index < group_call_slot_count_h(group) ? snapshot_of(group->participants[index]) : ko_participant_snapshot{};
}

ko_participant_snapshot group_call_snapshot_self(ko_group_call* group)
{
    return find_snapshot(group, [](const ko_participant_snapshot& seen) { return seen.is_self; });
}

ko_participant_snapshot group_call_snapshot_peer(ko_group_call* group)
{
    const ko_participant_snapshot peer =
        find_snapshot(group, [](const ko_participant_snapshot& seen) { return seen.is_connected && !seen.is_self; });
    // A missing peer is reported as an invalid argument, while a missing self is not. A null group
    // is therefore reported twice, in find_snapshot and here.
    if (!peer.valid)
        pj_invalid_arg();
    return peer;
}

ko_participant_snapshot group_call_snapshot_by_user(ko_group_call* group, const char* jid_text)
{
    // The view makes this a comparison of text, not of pointers, and requires `jid_text` not to be
    // null. Self can be found as well, and being in the call is enough without being connected.
    return find_snapshot(group, [name = std::string_view(jid_text)](const ko_participant_snapshot& seen) {
        return seen.is_in_call && name == seen.jid_text;
    });
}

ko_participant_snapshot group_call_snapshot_by_pid(ko_group_call* group, uint16_t pid)
{
    // Neither connected nor in the call is asked for. If two participants share a pid, the earlier
    // one is returned.
    return find_snapshot(group, [pid](const ko_participant_snapshot& seen) { return seen.pid == pid; });
}

ko_participant_snapshot group_call_snapshot_select(ko_group_call* group, uint32_t ssrc, const uint32_t* own_ssrcs,
                                                   size_t count)
{
    const ko_participant_snapshot self = group_call_snapshot_self(group);
    const auto is_own = [&](uint32_t own) { return owns_ssrc(*self.ssrcs, own); };
    // The test for a connected self has to come first: without a self the snapshot is empty, and
    // is_own would follow its `ssrcs`. An empty list of own ssrcs matches nothing and so selects
    // nobody.
    if (!self.is_connected || std::none_of(own_ssrcs, own_ssrcs + count, is_own))
        return {};
    for (simulated_participant& peer : group->participants) {
        if (peer.seen.is_connected && !peer.seen.is_self && owns_ssrc(peer.ssrcs, ssrc))
            return snapshot_of(peer);
    }
    return {};
}

uint32_t group_call_connected_count(ko_group_call* group)
{
    const auto is_connected = [](const simulated_participant& participant) { return participant.seen.is_connected; };
    // A null group counts as empty here and is not reported.
    return group ? static_cast<uint32_t>(std::ranges::count_if(group->participants, is_connected)) : 0;
}

bool group_call_is_two_party(ko_group_call* group)
{
    // Self is counted too, so a connected self with one connected peer makes 2.
    return group_call_connected_count(group) == 2;
}

int32_t group_call_count_stream_id(ko_group_call* group, int32_t stream_id)
{
    // The group must not be null, as it is used without a check. Self is left out even if its
    // media carry the same stream id.
    return static_cast<int32_t>(std::ranges::count_if(group->participants, [=](const simulated_participant& peer) {
        return peer.seen.is_connected && !peer.seen.is_self && peer.media.scheduled_stream_id == stream_id;
    }));
}

participant_media* group_call_self_media(ko_group_call* group)
{
    return group_call_snapshot_self(group).media;
}

participant_media* group_call_first_peer_media(ko_group_call* group)
{
    // Looks for a peer in the call, connected or not, so it can name somebody whom
    // group_call_snapshot_peer passes over. Finding nobody is not reported.
    return find_snapshot(group, [](const ko_participant_snapshot& seen) { return seen.is_in_call && !seen.is_self; })
        .media;
}

// ---- single values ----

const ko_jid* participant_snapshot_get_jid_str(const ko_participant_snapshot&)
{
    return nullptr;
}

int32_t participant_snapshot_get_orientation(const ko_participant_snapshot& participant)
{
    const simulated_participant* record = record_of(participant);
    return record ? record->orientation : 0;
}
void participant_snapshot_set_orientation(const ko_participant_snapshot& participant, int32_t orientation)
{
    if (simulated_participant* record = record_of(participant))
        record->orientation = orientation;
}

ko_video_state participant_snapshot_get_video_state(const ko_participant_snapshot& participant)
{
    const simulated_participant* record = record_of(participant);
    return record ? record->video_state : kVideoStateError;
}
void participant_snapshot_set_video_state(const ko_participant_snapshot& participant, ko_video_state state)
{
    if (simulated_participant* record = record_of(participant))
        record->video_state = state;
}
bool participant_snapshot_video_paused_or_stopped(const ko_participant_snapshot& participant)
{
    const ko_video_state state = participant_snapshot_get_video_state(participant);
    // An invalid snapshot reads as kVideoStateError, which makes the answer false.
    return state == kVideoStatePaused || state == kVideoStateStopped;
}

void participant_snapshot_set_speaking_state(const ko_participant_snapshot& participant, int32_t state)
{
    if (simulated_participant* record = record_of(participant))
        record->speaking_state = state;
}
void participant_snapshot_set_video_codec_state(const ko_participant_snapshot& participant, int32_t state)
{
    if (simulated_participant* record = record_of(participant))
        record->video_codec_state = state;
}
void participant_snapshot_set_video_decode_started(const ko_participant_snapshot& participant, bool started)
{
    if (simulated_participant* record = record_of(participant))
        record->video_decode_started = started;
}
void participant_snapshot_set_video_decode_paused(const ko_participant_snapshot& participant, bool paused)
{
    if (simulated_participant* record = record_of(participant))
        record->video_decode_paused = paused;
}
void participant_snapshot_set_video_render_started(const ko_participant_snapshot& participant, bool started)
{
    if (simulated_participant* record = record_of(participant))
        record->video_render_started = started;
}

pjmedia_vid_port* participant_snapshot_get_self_vid_port(const ko_participant_snapshot& self, int32_t stream_id)
{
    // Validity and self are tested before `media` is followed. `stream_id` is not checked and must
    // be an index within `vid_stream_slot`.
    return self.valid && self.is_self ? self.media->vid_stream_slot[stream_id].capture_port : nullptr;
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
    // Null media mean no change. Comparing the two getters instead would set -1 against 0 for an
    // invalid peer and report a change.
    return media && media->rx_stream_index != media->prev_rx_stream_index;
}
void participant_snapshot_set_rx_simulcast_index(const ko_participant_snapshot& peer, int32_t index)
{
    // The previous index stays as it is, which is what lets the change be noticed. With both at 0,
    // setting 1 makes participant_snapshot_rx_simulcast_index_changed true until a reset.
    if (participant_media* media = peer_media_of(peer))
        media->rx_stream_index = index;
}
void participant_snapshot_reset_rx_simulcast_index(const ko_participant_snapshot& peer, int32_t index)
{
    // Both indexes get the same value, so no change is pending afterwards.
    if (participant_media* media = peer_media_of(peer))
        media->prev_rx_stream_index = media->rx_stream_index = index;
}
