#pragma once

/// The samples that a call's estimators and streams wrote into files, in one archive for the application.

#include <ko/call_ctx.h>

/// At the end of the call: ends the files, packs them and deletes them. PJ_EINVAL when the application names no
/// directory for them. Gives the engine's mutexes up meanwhile.
pj_status_t pack_call_time_series(ko_call_ctx* ctx);
