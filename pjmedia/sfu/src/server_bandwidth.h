#pragma once

/// The bandwidth of calls whose media go through a server. Under the stream mutex.

#include <ko/system_context.h>

/// Once a second: what both ways carry, and who gets how much of it. In other calls nothing happens.
pj_status_t share_sfu_bandwidth(ko_system_context* context);
