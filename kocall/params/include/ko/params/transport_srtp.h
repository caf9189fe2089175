/*
 * Takes all fields from its table; ko_media_params embeds it as `transport_srtp`.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_transport_srtp_params {
#include <ko/params/transport_srtp.def>
};
