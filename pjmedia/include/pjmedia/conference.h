#pragma once

/// The conference bridge: it mixes the sound of all participants.

#include <pj/types.h>

struct ko_media_params;
struct pjmedia_conf;
struct pjmedia_port;

/// The port of the sound device.
constexpr int32_t PJMEDIA_CONF_SOUND_SLOT = 0;

/// How many streams are mixed, and which.
void pjmedia_conf_set_mix_limits(pjmedia_conf* conf, const ko_media_params& params);

pj_status_t pjmedia_conf_add_port(pjmedia_conf* conf, pj_pool_t* pool, pjmedia_port* port, const char* name,
                                  int32_t* slot);
pj_status_t pjmedia_conf_remove_port(pjmedia_conf* conf, int32_t slot);
/// The sink hears the source. `level` 0 leaves the source as loud as it is.
pj_status_t pjmedia_conf_connect_port(pjmedia_conf* conf, int32_t source, int32_t sink, int32_t level);
pj_status_t pjmedia_conf_disconnect_port(pjmedia_conf* conf, int32_t source, int32_t sink);
/// Statistics of how long mixing takes.
void pjmedia_conf_reset_mix_stats(pjmedia_conf* conf);
pj_status_t pjmedia_conf_destroy(pjmedia_conf* conf);
