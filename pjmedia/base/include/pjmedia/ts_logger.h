#pragma once

/// The time-series logger of a call: keeps how rates, losses and states change, for the field statistics.
///
/// A register is one source of one event, mostly a participant. It belongs to whoever registered it, who alone logs
/// into it.

#include <pj/types.h>

struct ko_ts_logger;

enum ko_ts_event : int32_t {
#define KO_TS_EVENT(constant, name) constant,
#include <pjmedia/ts_logger_events.def>
#undef KO_TS_EVENT
    KO_TS_EVENT_COUNT,
};

/// Texts are copied.
struct ko_ts_logger_config {
    bool is_enabled = false;
    const char* uuid = "";              ///< names the log, for all participants
    const char* participant_uuid = "";  ///< names this side in it
    uint16_t self_pid = 0;
    uint32_t relay_transaction_id = 0;
    uint32_t connected_count = 0;  ///< participants
    const char* call_id = "";
    const char* directory = "";
};
pj_status_t ko_ts_logger_create(pj_pool_t* pool, const ko_ts_logger_config& config, ko_ts_logger** out);
/// The names changed, or a new segment of the log begins.
pj_status_t ko_ts_logger_update(ko_ts_logger* logger, const ko_ts_logger_config& config, bool is_new_segment);

/// What a relay told about its clock.
struct ko_server_time {
    uint64_t ms = 0;  ///< since 1970; 0: unknown
    int32_t rtt_ms = 0;
    pj_timestamp received;
};
/// The logs of all participants count from a relay's clock. Only the first call counts.
void ko_ts_logger_set_server_ts(ko_ts_logger* logger, const ko_server_time& time);

/// Names the log of this call: the call's id.
const char* ko_ts_logger_get_uuid(const ko_ts_logger* logger);

/// PJ_EINVAL, and a register of -1, when all registers of the event are in use.
pj_status_t ko_ts_logger_register_event(ko_ts_logger* logger, ko_ts_event event, int32_t participant_id,
                                        int32_t* register_id);
/// `ignore_duplicate`: nothing is kept when the value is the last one again. PJ_EIGNORED for register -1.
pj_status_t ko_ts_logger_log_event(ko_ts_logger* logger, ko_ts_event event, int32_t register_id, pj_timestamp time,
                                   int32_t value, bool ignore_duplicate);
/// Gives the register back.
void ko_ts_logger_flush_event(ko_ts_logger* logger, ko_ts_event event, int32_t register_id);
/// At the end of a call: writes what is kept, waiting for at most `msec`, and tells the directory of the log. Only
/// without a mutex that a media event could want. Nothing is logged afterwards.
void ko_ts_logger_finish(ko_ts_logger* logger, uint32_t msec, char* directory, size_t size);
