#pragma once

#include <ko/params/fields.h>
#include <ko/params/socket.h>

struct ko_transport_params {
    // By network health, from "measuring" (0) and "no network" to "very good" (6). Each table comes packed in one
    // number, under its name with "_packed" behind.
    int32_t net_health_max_ping_latency_1[7] = {0, 0, 0, 800, 400, 200, 104};  ///< ms
    int32_t net_health_max_ping_latency_2[7] = {};                             ///< ms
    uint32_t net_health_stay_time_ms[7] = {512, 512, 2048, 2048, 2048, 2048, 0};
    float net_health_max_ping_loss_1[7] = {0, 0, 0, 0.49609375f, 0.203125f, 0, 0};  ///< share of lost pings
    float net_health_max_ping_loss_2[7] = {};
    ko_socket_params ko_asock_cfg;
#include <ko/params/tp.def>
};
