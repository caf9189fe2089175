#pragma once

#include <ko/params/fields.h>

/// How strongly noise is suppressed on each audio route.
struct ko_ns_route_policy {
    int32_t speaker = 0;
    int32_t earpiece = 0;
    int32_t bluetooth = 0;
    int32_t headset = 0;
};

struct ko_ns_params {
#include <ko/params/ns.def>
};
