#pragma once

/// The participants of a call, self included. A call between two has them like a group call.
///
/// Everything here changes under the stream mutex. Records are made once for each slot, in the call's pool, and used
/// again: a slot is free when its record is not in use.

#include <iterator>
#include <optional>

#include <ko/callbacks.h>
#include <ko/message_parts.h>
#include <ko/participant_snapshot.h>
#include <ko/stopwatch.h>
#include <pj/list.h>
#include <pj/running_stat.h>

struct ko_call_ctx;
struct offer_message;
struct participant_field_stats;

/// One device of a participant.
struct device_info {
    const ko_jid* jid = nullptr;
    std::optional<ko_voip_capability> capability;  ///< none until a message told of it
    voip_capability raw_capability;                ///< as it last came
    int32_t platform = 0;                          ///< index of the client platforms
    ko_device_ssrcs ssrcs;
    ko_device_orientation video_orientation = kDeviceOrientationUnknown;
    uint32_t screen_width = 0;
    uint32_t screen_height = 0;
    char vid_dec[64] = {};      ///< codecs that it can decode
    uint32_t vid_dec_mask = 0;  ///< the same in bits of ko_video_codec
    uint16_t pid = KO_NO_PID;
};
inline bool device_owns_ssrc(const device_info& device, uint32_t ssrc)
{
    return check_participant_ssrc_set_for_ssrc_match(device.ssrcs, ssrc);
}

/// When somebody sent what is known of him. Stanzas overtake each other: what he said before doesn't count any more.
struct ko_told_times {
    uint64_t video = 0;
    uint64_t mute = 0;
    uint64_t interruption = 0;
    ko_video_state video_state = kVideoStateDisabled;  ///< what he said then
};

/// For how long a peer's video was wanted.
struct ko_subscription_stat {
    ko_stopwatch subscribed;
    running_stat duration;           ///< ms, of the whole call
    running_stat interval_duration;  ///< ms, of the current segment of statistics
    uint32_t toggles = 0;
};

struct ko_call_participant {
    /// What the application may know, handed out as it is. In use while `info.device_raw_jid` is not empty.
    ko_call_participant_info info;
    char log_text[KO_JID_TEXT_SIZE] = {};  ///< names the participant in log lines
    const ko_jid* user_jid = nullptr;      ///< in the call's pool

    device_info device;              ///< the one through which the participant takes part
    device_info* devices = nullptr;  ///< all of them, when there are several
    size_t device_count = 0;         ///< of `devices`, at most 5
    ko_privacy_token privacy_token;
    foundation_srtp_keys keys;           ///< secret: destroy the record before the call's pool goes
    participant_media* media = nullptr;  ///< its own for good, in the call's pool
    ko_subscription_stat subscription;

    offer_message* offer_place = nullptr;  ///< its own for good, like the media; none until it is called
    offer_message* sent_offer = nullptr;   ///< there; goes out again at the time below, unless that is 0
    pj_timestamp offer_resend_time;
    int32_t invited_after = 0;  ///< number of the last group information before this side called him into the call

    uint64_t absent_msec = 0;  ///< he has come back: when the service last told who is there, and he was not
    ko_told_times told_msec;
    bool has_hung_up = false;  ///< he told this device; the service hasn't yet
    pj_timestamp ring_start;
    pj_timestamp connected_time;

    participant_field_stats* field_stats = nullptr;  ///< what was gathered for reports
    char test_bucket[KO_TEST_BUCKET_SIZE] = {};      ///< peers only
};

inline bool participant_in_use(const ko_call_participant* participant)
{
    return participant && participant->info.device_raw_jid[0];
}

struct ko_call_log_item : pj_list {
    const ko_jid* user = nullptr;  ///< in the call's pool
    ko_group_call_log log;
};

struct ko_group_call {
    char call_id_text[KO_JID_TEXT_SIZE] = {};  ///< the call's own JID
    int32_t transaction_id = 0;                ///< of the group information that was applied last
    uint64_t update_msec = 0;                  ///< when the service, or the other one of two, sent the last list
    int32_t offer_transaction_id = -1;         ///< of the one that came with the offer; -1: none
    int32_t participant_count = 0;             ///< made and not destroyed
    int32_t count_at_start = 0;                ///< participants when the call was made; 0 on the called side
    int32_t invitee_count = 0;                 ///< who was called by this side, each once
    int32_t reinvitation_count = 0;            ///< who was rung again, after somebody else had invited them
    int32_t refused_invitee_count = 0;         ///< offers to the first that the service refused
    int32_t refused_reinvitation_count = 0;    ///< and to the second
    int32_t connected_limit = 0;               ///< how many the service lets in; 0: not told
    ko_call_participant* slots[KO_MAX_PARTICIPANTS] = {};
    uint32_t slot_count = 0;  ///< slots with a record, from the first on
    ko_call_participant* self = nullptr;

    bool has_speakers = false;  ///< the last KO_EVENT_SPEAKER_STATUS_CHANGED named someone

    pj_list call_logs;  ///< ko_call_log_item
    pj_pool_t* pool = nullptr;
    ko_call_ctx* call_ctx = nullptr;
};

/// Walks the participants in use, in the order of their slots: for (ko_call_participant* p : ko_participants(group)).
/// They may come and go meanwhile. Without a group there are none.
class ko_participants {
public:
    explicit ko_participants(const ko_group_call* group) : group_(group) {}

    class iterator {
    public:
        explicit iterator(const ko_group_call* group) : group_(group) { skip_unused(); }
        ko_call_participant* operator*() const { return group_->slots[index_]; }
        iterator& operator++()
        {
            index_++;
            skip_unused();
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return !group_ || index_ >= group_->slot_count; }

    private:
        void skip_unused()
        {
            while (*this != std::default_sentinel && !participant_in_use(group_->slots[index_]))
                index_++;
        }
        const ko_group_call* group_;
        uint32_t index_ = 0;
    };

    iterator begin() const { return iterator(group_); }
    std::default_sentinel_t end() const { return {}; }

private:
    const ko_group_call* group_;
};
