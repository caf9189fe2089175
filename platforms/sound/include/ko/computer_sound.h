#pragma once

/// The microphones and speakers of this computer, through its sound server (PulseAudio, or PipeWire in its place).

#include <memory>

#include <ko/sound_system.h>

/// One for the process. When the server comes later, or comes back, so do its devices.
std::shared_ptr<sound_system> computer_sound_create();
