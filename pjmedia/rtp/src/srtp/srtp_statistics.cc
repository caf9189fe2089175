/// What the SRTP transport counts, and what it tells the time-series logger.

#include <algorithm>
#include <utility>

#include <pj/status.h>
#include <pjmedia/ts_logger.h>

#include "srtp/transport_srtp.h"

namespace {

// Hands out copies of the transport's counters and passes its events to a time-series logger. The
// logger and its registers are set and read together under the transport's lock, but called only
// after it is released. A register of -1 means that the event is not logged, which is also how
// flushing ends the logging.
constexpr ko_ts_event TS_EVENTS[] = {KO_TS_REKEY_TIME, KO_TS_SRTCP_REJECTED, KO_TS_RTP_DUPLICATES};
// Events index this array, so its order has to follow transport_srtp_event. Only the number of
// entries is checked here.
static_assert(std::size(TS_EVENTS) == SRTP_EVENT_COUNT);

}  // namespace

void pjmedia_transport_srtp_get_stats(pjmedia_transport* transport, transport_srtp_stats* out)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    *out = srtp->stats;
    // Kept outside `stats`, so it is filled in here, and a reset of the statistics does not set it
    // back.
    out->rtcp_rejected = srtp->srtcp_rejected;
}

void pjmedia_transport_srtp_get_srtcp_counters(pjmedia_transport* transport, srtcp_counters* out)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    *out = srtp->hbh_counters;
}

void pjmedia_transport_srtp_reset_stats(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    const pj_mutex_guard lock(srtp->lock);
    // The time of the last accepted packet survives; fields not named here become zero.
    srtp->stats = {.start = pj_now(), .rx_last_accepted = srtp->stats.rx_last_accepted};
    srtp->hbh_counters = {};
}

// The logger has locks of its own, so it is never called under the transport's.

pj_status_t pjmedia_transport_srtp_set_ts_logger(pjmedia_transport* transport, ko_ts_logger* logger)
{
    if (!transport || !logger)
        return PJ_EIGNORED;
    transport_srtp* srtp = srtp_of(transport);
    // Collected in a local array first, because the logger fills it in while the lock is not held.
    int32_t registers[SRTP_EVENT_COUNT];
    for (int event = 0; event < SRTP_EVENT_COUNT; ++event)
        ko_ts_logger_register_event(logger, TS_EVENTS[event], 0, &registers[event]);

    const pj_mutex_guard lock(srtp->lock);
    srtp->ts_logger = logger;
    std::ranges::copy(registers, srtp->ts_registers);
    return PJ_SUCCESS;
}

void pjmedia_transport_srtp_log_event(pjmedia_transport* transport, transport_srtp_event event, pj_timestamp time,
                                      int32_t value, bool ignore_duplicate)
{
    transport_srtp* srtp = srtp_of(transport);
    ko_ts_logger* logger;
    int32_t register_id;
    {
        const pj_mutex_guard lock(srtp->lock);
        logger = srtp->ts_logger;
        register_id = srtp->ts_registers[event];
    }
    // The register was copied together with its logger, so the two belong to each other even if
    // another logger is set meanwhile.
    if (register_id != -1)
        ko_ts_logger_log_event(logger, TS_EVENTS[event], register_id, time, value, ignore_duplicate);
}

void pjmedia_transport_srtp_flush_ts_logger(pjmedia_transport* transport)
{
    transport_srtp* srtp = srtp_of(transport);
    ko_ts_logger* logger;
    int32_t registers[SRTP_EVENT_COUNT];
    {
        const pj_mutex_guard lock(srtp->lock);
        logger = srtp->ts_logger;
        // Taking the registers out before flushing stops new events from being logged, and a
        // second flush finds nothing to do.
        for (int event = 0; event < SRTP_EVENT_COUNT; ++event)
            registers[event] = std::exchange(srtp->ts_registers[event], -1);
    }
    for (int event = 0; event < SRTP_EVENT_COUNT; ++event) {
        if (registers[event] != -1)
            ko_ts_logger_flush_event(logger, TS_EVENTS[event], registers[event]);
    }
}
