#pragma once

/// Pictures on their way to script, past the event loop: script registers buffers, and the renderer's thread writes
/// each picture straight into them.

#include <string>

#include <ko/jid.h>

/// Gives the running call a window for the picture of the own camera. Any thread that holds no lock of the binding.
void setup_video_preview_render_window();
/// Gives a participant's video a window that writes to the buffer of that user.
void setup_video_render_window(const ko_jid* participant, const std::string& user);

/// JavaScript thread: forgets all buffers for pictures.
void cleanup_video_buffer_internal();
