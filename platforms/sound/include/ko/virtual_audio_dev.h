#pragma once

/// The media framework's only audio device, "default". Behind it are the drivers of this platform
/// (platform_drivers.h), whichever microphone and speaker are selected.

#include <pjmedia/audiodev.h>

/// For the registry of audio devices.
pjmedia_aud_dev_factory* virtual_audio_factory_create(pj_pool_factory* factory);
