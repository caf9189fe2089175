#pragma once

/// The video devices of the media framework on this platform: a camera, and a renderer that hands pictures to the
/// application.
///
/// The camera's one device is "generic camera": whichever camera the device manager has selected. Without a device
/// manager it takes the pictures of create_virtual_video_driver(). A window (pjmedia/render_window.h) is shown each
/// picture.

#include <pjmedia/videodev.h>

pjmedia_vid_dev_factory* virtual_capture_factory_create(pj_pool_factory* pools);
pjmedia_vid_dev_factory* canvas_factory_create(pj_pool_factory* pools);
