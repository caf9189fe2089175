/*
 * Takes all fields from its table; ko_transport_params embeds it as `ko_asock_cfg`.
 */
#pragma once

#include <ko/params/fields.h>
#include <ko/params/scrambler.h>
#include <ko/service.h>

struct ko_socket_params {
#include <ko/params/socket.def>
};
