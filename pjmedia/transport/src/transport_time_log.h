#pragma once

/// What the transport tells the time-series log.

#include <pjmedia/ts_logger.h>

/// Under `stats_mutex`. Only transport_time_log.cc uses it.
struct transport_time_log {
    ko_ts_logger* logger = nullptr;
    ko_server_time server_time;  ///< of the first relay that answered
    int32_t registers[KO_TS_EVENT_COUNT] = {};
};
