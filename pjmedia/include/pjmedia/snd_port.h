#pragma once

/// The port of the sound device. Under the conference mutex.

#include <pj/types.h>

struct pjmedia_snd_port;

/// The counters of the device's callbacks begin anew.
void pjmedia_snd_port_reset_health(pjmedia_snd_port* port);
pj_status_t pjmedia_snd_port_disconnect(pjmedia_snd_port* port);
/// Closes the device.
pj_status_t pjmedia_snd_port_destroy(pjmedia_snd_port* port);
