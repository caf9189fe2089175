/// What the transport tells the time-series log.

#include "transport_time_log.h"

#include <utility>

#include <pj/log.h>

#include "transport_p2p_state.h"

namespace {

constexpr char SENDER[] = "ko_transport.cc";

/// The events that the transport logs; each has one register.
constexpr ko_ts_event TS_EVENTS[] = {
    KO_TS_RX_TRAFFIC_INACTIVE, KO_TS_NET_MEDIUM_SWITCH,  KO_TS_TRANSPORT_FAILOVER,  KO_TS_RELAY_BIND,
    KO_TS_RELAY_ELECTION,      KO_TS_RELAY_BIND_REQUEST, KO_TS_RELAY_BIND_RESPONSE, KO_TS_RELAY_BIND_ERROR,
    KO_TS_RELAY_PING_LOSS,     KO_TS_RELAY_PING_LATENCY, KO_TS_NET_HEALTH_LEVEL,
};

}  // namespace

void ko_transport_set_ts_logger(transport_p2p* transport, ko_ts_logger* logger)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    transport->time_log.logger = logger;
    // Registers are indexed by the event's own number, not by its place in TS_EVENTS, so logging
    // and flushing find them without a search.
    for (const ko_ts_event event : TS_EVENTS)
        ko_ts_logger_register_event(logger, event, 0, &transport->time_log.registers[event]);
    // A relay may have told its time before there was a logger; it is handed over now. In the
    // other order transport_tell_server_time does it.
    if (transport->time_log.server_time.ms != 0)
        ko_ts_logger_set_server_ts(logger, transport->time_log.server_time);
    PJ_LOG(4, SENDER, "TS logger injected into transport");
}

void transport_tell_server_time(transport_p2p* transport, uint64_t server_time_ms, const pj_timestamp& asked)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    ko_server_time& time = transport->time_log.server_time;
    // The first answer wins, since a second clock would shift the log's origin. 0 stands for not
    // told yet.
    if (time.ms != 0)
        return;
    time.ms = server_time_ms;
    time.received = pj_now();
    // From the request to now: an answer 80 ms after `asked` gives 80.
    time.rtt_ms = static_cast<int32_t>(pj_elapsed_msec(&asked, &time.received));
    if (transport->time_log.logger)
        ko_ts_logger_set_server_ts(transport->time_log.logger, time);
}

void ko_transport_log_ts_event(transport_p2p* transport, ko_ts_event event, pj_timestamp time, int32_t value)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    // Without a logger the event is dropped, not kept for later.
    if (transport->time_log.logger)
        ko_ts_logger_log_event(transport->time_log.logger, event, transport->time_log.registers[event], time, value,
                               false);
}

void ko_transport_flush_ts_logger(transport_p2p* transport)
{
    const pj_mutex_guard lock(transport->stats_mutex);
    // Detaching under the lock means that later events find no logger and a second flush returns
    // early.
    ko_ts_logger* logger = std::exchange(transport->time_log.logger, nullptr);
    if (!logger)
        return;
    for (const ko_ts_event event : TS_EVENTS)
        ko_ts_logger_flush_event(logger, event, transport->time_log.registers[event]);
}
