#pragma once

/// What a call is offered of a camera.

#include <vector>

#include <ko/video_capability.h>

constexpr int32_t MAX_OFFERED_WIDTH = 1280;
constexpr int32_t MAX_OFFERED_HEIGHT = 720;
constexpr int32_t MAX_OFFERED_FPS = 30;

/// NV12 and YUY2 within these limits, the best ones first. There is always one: when the camera has none of these, its
/// best other format as NV12, since drivers convert.
std::vector<video_capability> choose_offered_capabilities(std::vector<video_capability> capabilities);
