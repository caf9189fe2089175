#pragma once

/// The conference bridge: it mixes the sound of all participants.

struct ko_media_params;
struct pjmedia_conf;

/// How many streams are mixed, and which.
void pjmedia_conf_set_mix_limits(pjmedia_conf* conf, const ko_media_params& params);
