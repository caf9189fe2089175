#pragma once

/// What media tell in a row of a call's statistics. The call engine begins the row, and adds what only it knows. All
/// run under the API and the stream mutex.

#include <cmath>

#include <ko/field_stats.h>
#include <ko/participant_snapshot.h>
#include <ko/system_context.h>
#include <pj/running_stat.h>

/// One row while it is made.
struct media_report {
    ko_system_context* context = nullptr;
    field_stats_record* row = nullptr;
    ko_participant_snapshot self;  ///< not valid in the row of a peer
    ko_participant_snapshot peer;  ///< not valid in the own row of a group call
    ko_call_info_view call;        ///< as it was when the row was begun
    pj_timestamp now = {};
    bool is_video_call = false;
    bool is_connected = false;      ///< the call has, or had, media
    uint32_t active_ms = 0;         ///< of the call, without its lonely times
    uint32_t audio_active_ms = 0;   ///< the same without the time for which the sound device was stopped
    uint32_t audio_stopped_ms = 0;  ///< that time, since the segment of statistics began

    // What happened beside the media; 0: it didn't.

    pj_timestamp offer_sent = {};
    pj_timestamp accept_requested = {};
    pj_timestamp last_ack = {};  ///< the service answered a message
    pj_timestamp network_changed = {};
    uint32_t ip_version_switches = 0;
    const char* peer_device = nullptr;  ///< the callee's that answered; none: not known

    const ko_voip_params& params() const { return *ko_system_context_get_voip_params(context); }
    const call_media_state& media() const { return *ko_system_context_get_call_media(context); }

    void add(fs_column column, double value, double weight = 1) const
    {
        fs_add_field_stat(*row, column, value, weight);
    }
    void add(fs_text column, const char* text) const { fs_add_string_field_stat(*row, column, text); }
    /// Many columns are only there when something happened.
    void add_unless_zero(fs_column column, double value) const
    {
        if (value != 0)
            add(column, value);
    }
    /// A share in percent. No column when there is nothing to share. The larger a whole, the more it counts when rows
    /// are merged.
    void add_percent(fs_column column, double part, double whole) const
    {
        if (whole > 0)
            add(column, 100 * part / whole, whole);
    }
};

/// The standard deviation, without its fraction. No samples have none.
inline double deviation(const running_stat& stat)
{
    return stat.count > 0 ? std::floor(std::sqrt(stat.variance_accumulator / stat.count)) : 0;
}
/// Of what sender_bwe_action_stats tells of estimates.
inline void add_estimate_deviation(const media_report& report, fs_column column, const running_stat& steps)
{
    constexpr double STEP = 8192;
    if (steps.count > 1)
        report.add(column, STEP * deviation(steps));
}

/// Of losses that are told per million.
inline void add_loss(const media_report& report, fs_column column, const running_stat& losses)
{
    constexpr double PER_PERCENT = 10'000;
    if (losses.count > 0)
        report.add(column, losses.mean / PER_PERCENT);
}

/// Of this side, also for a call that never had media: devices, relays, what was found before the call was connected.
void fill_media_setup_columns(const media_report& report);
/// Of this side while it is connected. An error, and no columns, when nothing is known of the own voice.
pj_status_t fill_self_media_columns(const media_report& report);

/// What came from the peer, and what it told about what it gets. False when sound and pictures were expected, and no
/// packet came.
bool fill_peer_media_columns(const media_report& report);

/// A new segment of statistics begins: the media of the call count anew. Under the stream mutex.
void reset_call_media_stats_for_new_segment(ko_system_context* context);
/// A row was kept, and the segment goes on: what tells about the time between two rows begins anew.
void begin_media_interval(ko_system_context* context);
