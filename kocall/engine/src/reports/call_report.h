#pragma once

/// One row of a call's statistics while it is made, and what the engine itself adds to it. All run under the API and
/// the stream mutex.

#include <ko/call_ctx.h>
#include <pjmedia/media_report.h>

struct call_report : media_report {
    ko_call_ctx* ctx = nullptr;
    bool is_last = false;     ///< of the call
    uint32_t segment_ms = 0;  ///< since the segment of statistics began

    // What the call-info mutex guards, as it was when the row was begun

    ko_call_outcome outcome = {};
    ko_call_times times = {};
    ko_call_network_state network = {};
    ko_call_pip_state pip = {};
};

/// Starts a new row with the columns of the call, those of this side and those of the peer; either may be none.
pj_status_t ko_call_get_field_stats(ko_call_ctx* ctx, ko_call_participant* self, ko_call_participant* peer,
                                    bool is_last, field_stats_record* row);

// call_columns.cc

void fill_media_self_field_stats(const call_report& report);
void fill_media_peer_field_stats(const call_report& report);
void fill_network_field_stats(const call_report& report);
/// How well the sound device worked.
void fill_sound_field_stats(const call_report& report);
/// Changes between sound and pictures.
void fill_video_switch_field_stats(const call_report& report);

// history_columns.cc

void fill_voip_history_field_stats(const call_report& report);
