/// An estimator's values for the time-series logger.

#include "tfrc_time_series.h"

#include <pj/log.h>
#include <pj/status.h>

#include "measures.h"

namespace {

// Registers a fixed set of events with a logger for one participant and passes values on to it,
// thinned out per event. The register ids tie the methods together: -1 marks an event without one,
// which log() skips and flush() leaves alone, so nothing is logged before attach().
constexpr char SENDER[] = "tfrc_sender_bwe";

}  // namespace

void tfrc_time_series::attach(ko_ts_logger* logger, int32_t participant_id)
{
    // The old ids belong to the old logger, so they go back before logger_ changes.
    flush();
    logger_ = logger;
    bool is_complete = true;
    for (series& s : series_) {
        const pj_status_t status = ko_ts_logger_register_event(logger, s.event, participant_id, &s.register_id);
        if (status == PJ_SUCCESS)
            continue;
        PJ_LOG(2, SENDER, "Failed to register event_id %d to ts_logger: %d", s.event, status);
        is_complete = false;
    }
    if (is_complete)
        PJ_LOG(4, SENDER, "Successfully inserted ts_logger for tfrc_sender_bwe");
}

void tfrc_time_series::log(ko_ts_event event, int32_t value, const pj_timestamp& now)
{
    for (series& s : series_) {
        if (s.event != event || s.register_id == -1)
            continue;
        // A value exactly 1000 ms after the last one is still dropped.
        if (event != KO_TS_SBWE_TURNING_POINT && ms_since(s.last_time, now) <= 1000)
            return;
        ko_ts_logger_log_event(logger_, event, s.register_id, now, value, s.drops_repeated);
        s.last_time = now;
    }
}

void tfrc_time_series::flush()
{
    for (series& s : series_) {
        if (s.register_id != -1)
            ko_ts_logger_flush_event(logger_, s.event, s.register_id);
        s.register_id = -1;
    }
}
