#pragma once

/// The layers of the audio driver, from the inside out.

#include <memory>

#include <ko/audio_driver.h>
#include <ko/device_manager.h>
#include <ko/mic_speaker_stats.h>
#include <ko/sound_system.h>

/// Stands on the devices. One thread at a time uses it.
std::shared_ptr<audio_driver> audio_driver_create(std::shared_ptr<sound_system> system);

/// Counts what the driver inside it does, and how long it takes.
std::shared_ptr<audio_driver> audio_driver_stats_decorator_create(std::shared_ptr<audio_driver> inner,
                                                                  std::shared_ptr<mic_speaker_stats> stats);

/// Its start, stop and selection always succeed. Problems are reported to the manager; meanwhile the sink gets silence
/// and the source is emptied, and a device that gives up is started anew every two seconds. Any thread may use it.
std::shared_ptr<audio_driver> audio_driver_watchdog_decorator_create(std::shared_ptr<device_manager_base> manager,
                                                                     std::shared_ptr<audio_driver> inner,
                                                                     std::shared_ptr<mic_speaker_stats> stats);

/// Has a thread of its own use the driver inside it: a sound server may take seconds, and whoever starts and stops the
/// sound of a call holds the engine's mutexes. Its operations return at once, and always succeed. Any thread may use
/// it.
std::shared_ptr<audio_driver> audio_driver_worker_decorator_create(std::shared_ptr<audio_driver> inner);
