// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/ts_logger.h>

// clang-format off

// What is created here is only there.
struct ko_ts_logger {};

// ts_logger.h
pj_status_t ko_ts_logger_register_event(ko_ts_logger*, ko_ts_event, int32_t, int32_t* id) { *id = -1; return PJ_SUCCESS; }
pj_status_t ko_ts_logger_log_event(ko_ts_logger*, ko_ts_event, int32_t, pj_timestamp, int32_t, bool) { return PJ_SUCCESS; }
const char* ko_ts_logger_get_uuid(const ko_ts_logger*) { return ""; }
void ko_ts_logger_flush_event(ko_ts_logger*, ko_ts_event, int32_t) {}
void ko_ts_logger_finish(ko_ts_logger*, uint32_t, char*, size_t) {}
pj_status_t ko_ts_logger_create(pj_pool_t* pool, const ko_ts_logger_config&, ko_ts_logger** out) { *out = pj_pool_new<ko_ts_logger>(pool); return *out ? PJ_SUCCESS : PJ_ENOMEM; }
pj_status_t ko_ts_logger_update(ko_ts_logger*, const ko_ts_logger_config&, bool) { return PJ_SUCCESS; }
void ko_ts_logger_set_server_ts(ko_ts_logger*, uint64_t) {}
