/// What the media-control session tells the server.

#include "trov_session.h"

#include <algorithm>
#include <utility>

#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/bwe.h>

namespace {

constexpr uint32_t KEEP_BANDWIDTH_MS = 3000;

uint16_t to_kbps(uint32_t bitrate)
{
    // Rounds down and stops at the top of the 16-bit field: 1999 bps gives 1, and 70,000,000 bps
    // gives 65535, where the bare cast would wrap round to 4464.
    return static_cast<uint16_t>(std::min(bitrate / 1000, 0xFFFFu));
}

bool is_older(const pj_timestamp& time, uint32_t msec)
{
    // A zero time stands for "never" and passes whatever the interval, so a first report is due at
    // once, while a relay that never changed counts as changed long ago.
    return time.u64 == 0 || ko_stopwatch_elapsed_ms(time) >= msec;
}

/// Whoever sends to this client has to know at once.
bool has_downlink_fallen(ko_trov_mcs* session)
{
    uint32_t estimate = 0;
    if (session->config.enable_pr_on_combined_dl_drop) {
        ko_trov_update_dl_rbwe_locked(session);
        estimate = sender_bwe_get_target_bitrate(session->estimators.downlink);
    } else {
        estimate = bwe_get_estimate(session->estimators.receive);
    }
    if (estimate == 0 || estimate == RBWE_NO_ESTIMATE)
        return false;
    // Stores the new estimate while comparing it with the old one: after 500000, an estimate of
    // 400000 answers true, and 400000 again answers false. Nothing is below the initial 0, so the
    // first estimate is no fall.
    return estimate < std::exchange(session->last_downlink, estimate);
}

/// One report comes soon after the first packet, so that the others needn't wait for a whole interval.
bool is_early_report_due(ko_trov_mcs* session)
{
    if (session->config.trov_early_pr_threshold == 0 || session->has_sent_early)
        return false;
    // The first call just starts the clock. With a threshold of 500, a call 520 ms later forces
    // the report; has_sent_early then blocks a second one until the statistics are reset.
    if (!ko_stopwatch_is_running(session->first_chance))
        session->first_chance = pj_now();
    if (!is_older(session->first_chance, session->config.trov_early_pr_threshold))
        return false;
    PJ_LOG(3, TROV_SENDER, "ko_trov_mcs_prepare_trov_outgoing_report force send participant report");
    return session->has_sent_early = true;
}

void fill_report(const ko_trov_mcs* session, uint8_t flags, trov_msg* msg)
{
    const ko_trov_mcs_stats& stats = session->stats;
    if (session->config.enable_trov_pr_ss_flag && session->is_sharing_screen)
        flags |= TROV_REPORT_SCREEN_SHARING;
    // Sharing the screen also clears is_camera_on, so both flags can go out together.
    if (session->config.enable_trov_pr_cam_flag && !session->is_camera_on)
        flags |= TROV_REPORT_CAMERA_OFF;
    msg->flags |= TROV_PARTICIPANT_REPORT;
    // A loss of 0.25 becomes 64; a full loss would be 256, which doesn't fit the byte, hence 255.
    msg->participant_report = {
        .uplink = to_kbps(static_cast<uint32_t>(stats.uplink.combined.last)),
        .downlink = to_kbps(static_cast<uint32_t>(stats.downlink.combined.last)),
        .downlink_loss = static_cast<uint8_t>(std::min(stats.downlink.loss * 256, 255.0f)),
        .rtt = static_cast<uint16_t>(std::clamp(stats.rtt.all.last, 0, 0xFFFF)),
        .flags = flags,
    };
}

}  // namespace

// ---- reports about this client ----

bool ko_trov_mcs_prepare_trov_outgoing_report(ko_trov_mcs* session, uint32_t interval_ms, trov_msg* msg)
{
    const pj_mutex_guard lock(session->mutex);
    // Both checks run before the decision because they move state on: short-circuiting would leave
    // last_downlink or the early clock behind.
    const bool has_fallen = has_downlink_fallen(session);
    const bool is_early = is_early_report_due(session);
    if (!has_fallen && !is_early && !is_older(session->last_report, interval_ms))
        return false;
    // Has to come before fill_report, which copies the downlink loss from the statistics.
    if (session->config.sync_dl_plr_calc_to_pr_send)
        trov_calc_dl_plr(session);
    fill_report(session, 0, msg);
    session->last_report = pj_now();
    return true;
}

void ko_trov_mcs_prepare_standalone_report(ko_trov_mcs* session, trov_msg* msg)
{
    const pj_mutex_guard lock(session->mutex);
    fill_report(session, TROV_REPORT_TO_OTHER_RELAY, msg);
    session->last_standalone_report = pj_now();
}

bool ko_trov_mcs_is_standalone_report_due(ko_trov_mcs* session, uint32_t interval_ms)
{
    const pj_mutex_guard lock(session->mutex);
    // Waits for a first regular report; after that the first standalone one is due at once, since
    // its own time is still zero.
    return ko_stopwatch_is_running(session->last_report) && is_older(session->last_standalone_report, interval_ms);
}

bool ko_trov_mcs_is_in_fast_mode(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    return session->is_fast;
}

void ko_trov_mcs_set_fast_reports(ko_trov_mcs* session, bool is_fast)
{
    const pj_mutex_guard lock(session->mutex);
    session->is_fast = is_fast;
}

// ---- after another relay was elected ----

uint16_t ko_trov_mcs_get_bandwidth_report_kbps(ko_trov_mcs* session)
{
    const pj_mutex_guard lock(session->mutex);
    return is_older(session->relay_changed_at, KEEP_BANDWIDTH_MS) ? 0 : to_kbps(session->stats.reported_uplink);
}

void ko_trov_mcs_on_relay_elected(ko_trov_mcs* session, bool is_other_relay)
{
    if (!is_other_relay)
        return;
    const pj_mutex_guard lock(session->mutex);
    session->relay_changed_at = pj_now();
    // Its server has to take the settings over too: another number tells when it has.
    trov_bwe_configuration& configuration = session->bwe_configuration;
    // TROV_NO_BWE_CONFIG is reserved for "none", so counting goes from the number below it back to
    // 0, and the initial "none" becomes 0 too.
    configuration.index = configuration.index < TROV_NO_BWE_CONFIG - 1 ? configuration.index + 1 : 0;
    configuration.last_sent = {};
}

bool ko_trov_mcs_prepare_bwe_configuration(ko_trov_mcs* session, trov_msg* msg)
{
    const pj_mutex_guard lock(session->mutex);
    const auto& config = session->config;
    trov_bwe_configuration& configuration = session->bwe_configuration;
    // Before a first election both indexes are "none" and thus equal, so nothing is sent. The + 1
    // keeps the last millisecond in: with a duration of 5000 and an interval of 500, asking every
    // 500 ms fills a message at 0, 500 and so on up to 5000, unless an acknowledgement comes.
    if (!config.allow_bwe_configuration || session->is_video_call ||
        configuration.index == configuration.acknowledged ||
        is_older(session->relay_changed_at, config.send_bwe_configuration_duration_ms + 1) ||
        !is_older(configuration.last_sent, config.send_bwe_configuration_interval_ms))
        return false;
    configuration.last_sent = pj_now();
    msg->flags |= TROV_BWE_CONFIG;
    msg->bwe_config = {
        .index = configuration.index,
        .min_remote_bwe = config.uplink_min_rbwe == 0 ? uint16_t{6} : to_kbps(config.uplink_min_rbwe),
    };
    return true;
}
