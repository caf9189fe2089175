#pragma once

/// The bandwidth of calls whose media go through a server: what both ways carry, and who gets how much of it. Under the
/// stream mutex. In other calls nothing happens.

#include <ko/call_ctx.h>

/// Once a second.
pj_status_t share_sfu_bandwidth(ko_call_ctx* ctx);
/// The server told how it receives this side; `attributes` are trov_attribute.
pj_status_t handle_uplink_report(ko_call_ctx* ctx, uint16_t attributes);
