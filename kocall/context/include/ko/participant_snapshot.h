#pragma once

/// Participants, as media code sees them.
///
/// A snapshot is a copy of a participant's flags with references to the few parts of its record that media code may
/// use. Changing the copy changes nothing; the references hold as long as the participant does. Everything here is used
/// under the stream mutex and takes no lock.
///
/// An operation whose participant is not valid, or not of the kind that it wants, counts a failed check and changes
/// nothing.

#include <ko/media_terms.h>
#include <ko/names.h>

struct foundation_srtp_keys;
struct ko_call_participant;
struct ko_group_call;
struct ko_jid;
struct participant_media;
struct pjmedia_port;
struct pjmedia_vid_port;

/// The streams of one source by their SSRCs.
struct ko_ssrc_set {
    uint32_t media = 0;
    uint32_t fec = 0;
    uint32_t nack = 0;  ///< packets that are sent again

    bool has(uint32_t ssrc) const { return ssrc == media || ssrc == fec || ssrc == nack; }
};

struct ko_device_ssrcs {
    ko_ssrc_set audio;
    ko_ssrc_set video[2];
};
/// It is one of the device's streams.
inline bool check_participant_ssrc_set_for_ssrc_match(const ko_device_ssrcs& ssrcs, uint32_t ssrc)
{
    return ssrcs.video[0].has(ssrc) || ssrcs.video[1].has(ssrc) || ssrcs.audio.has(ssrc);
}

struct ko_participant_snapshot {
    bool valid = false;  ///< without it nothing else holds
    bool is_self = false;
    bool is_connected = false;
    bool is_in_call = false;
    bool is_interrupted = false;
    bool is_backgrounded = false;
    bool is_video_subscribed = false;
    bool is_muted = false;
    bool is_sharing_screen = false;

    const char* jid_text = "";  ///< names the participant in events and ports, at most 79 characters
    const char* log_text = "";  ///< the same for log lines
    uint16_t pid = KO_NO_PID;
    const ko_device_ssrcs* ssrcs = nullptr;
    uint32_t screen_width = 0;
    uint32_t screen_height = 0;
    int32_t platform = 0;
    ko_device_orientation orientation = kDeviceOrientationUnknown;
    const foundation_srtp_keys* keys = nullptr;
    participant_media* media = nullptr;
    const pjmedia_port* sound = nullptr;  ///< of the audio stream, or none
    ko_call_participant* participant = nullptr;
};

// ---- the participants of a call; an empty snapshot when there is none ----

bool group_call_handle_valid(const ko_group_call* group);
/// Indexes below this count have a snapshot; some may not be valid.
uint32_t group_call_slot_count_h(const ko_group_call* group);
ko_participant_snapshot group_call_snapshot_by_index(ko_group_call* group, uint32_t index);
ko_participant_snapshot group_call_snapshot_self(ko_group_call* group);
/// The first connected one that is not self.
ko_participant_snapshot group_call_snapshot_peer(ko_group_call* group);
ko_participant_snapshot group_call_snapshot_by_user(ko_group_call* group, const char* jid_text);
ko_participant_snapshot group_call_snapshot_by_pid(ko_group_call* group, uint16_t pid);
/// The peer with that SSRC, when one of the listed SSRCs belongs to self.
ko_participant_snapshot group_call_snapshot_select(ko_group_call* group, uint32_t ssrc, const uint32_t* own_ssrcs,
                                                   size_t count);

/// Connected participants, self included.
uint32_t group_call_connected_count(ko_group_call* group);
bool group_call_is_two_party(ko_group_call* group);
/// Connected peers that get this of the two video streams.
int32_t group_call_count_stream_id(ko_group_call* group, int32_t stream_id);

participant_media* group_call_self_media(ko_group_call* group);
participant_media* group_call_first_peer_media(ko_group_call* group);

// ---- single values, read from and written into the participant's record ----

const ko_jid* participant_snapshot_get_jid_str(const ko_participant_snapshot& participant);

/// Quarter turns by which the participant's pictures are to be rotated, 0 to 3.
int32_t participant_snapshot_get_orientation(const ko_participant_snapshot& participant);
void participant_snapshot_set_orientation(const ko_participant_snapshot& participant, int32_t orientation);

/// kVideoStateError when there is none.
ko_video_state participant_snapshot_get_video_state(const ko_participant_snapshot& participant);
void participant_snapshot_set_video_state(const ko_participant_snapshot& participant, ko_video_state state);
bool participant_snapshot_video_paused_or_stopped(const ko_participant_snapshot& participant);

void participant_snapshot_set_speaking_state(const ko_participant_snapshot& participant, int32_t state);
void participant_snapshot_set_video_codec_state(const ko_participant_snapshot& participant, int32_t state);
void participant_snapshot_set_video_decode_started(const ko_participant_snapshot& participant, bool started);
void participant_snapshot_set_video_decode_paused(const ko_participant_snapshot& participant, bool paused);
void participant_snapshot_set_video_render_started(const ko_participant_snapshot& participant, bool started);

/// Capture port of one of the own two video streams, or none.
pjmedia_vid_port* participant_snapshot_get_self_vid_port(const ko_participant_snapshot& self, int32_t stream_id);

// Peers only: which of the own two video streams the peer gets (-1: none), and which one before. Its reports and
// requests are about that one.

int32_t participant_snapshot_get_rx_simulcast_index(const ko_participant_snapshot& peer);
int32_t participant_snapshot_get_prev_rx_simulcast_index(const ko_participant_snapshot& peer);
/// Since the last reset.
bool participant_snapshot_rx_simulcast_index_changed(const ko_participant_snapshot& peer);
void participant_snapshot_set_rx_simulcast_index(const ko_participant_snapshot& peer, int32_t index);
/// Sets both.
void participant_snapshot_reset_rx_simulcast_index(const ko_participant_snapshot& peer, int32_t index);
