#pragma once

/// What a window handle of the application points to: the renderer hands it each picture.

#include <pj/types.h>

struct pjmedia_frame;

struct pjmedia_render_window {
    void* context = nullptr;
    /// On the renderer's thread. `size` is the width, then the height, in pixels.
    void (*frame_cb)(const pjmedia_frame* frame, const int32_t size[2], void* context) = nullptr;
};
