#pragma once

/// The beginning of coded VP8 frames, as far as long-term references need it.

#include <array>
#include <cstdint>
#include <span>
#include <vector>

/// How much the loop filter is changed for each of four references and four ways to predict. Decoders keep it from
/// frame to frame.
using vp8_filter_deltas = std::array<int8_t, 8>;

struct vp8_frame_header {
    bool is_key = false;
    uint16_t width = 0;  ///< pixels; this and the next one: key frames only
    uint16_t height = 0;
    /// The frame divides the picture into parts of its own quality, and relies on what an earlier one told about them.
    bool needs_earlier_segments = false;
    bool refreshes_golden = false;
    bool changes_probabilities = false;  ///< also for the frames after it
};

/// `deltas` brings those of the frame before, and takes the frame's. False when this is no frame.
bool vp8_read_frame_header(std::span<const uint8_t> frame, vp8_filter_deltas* deltas, vp8_frame_header* out);

/// A key frame that isn't shown. It gives a decoder its first probabilities back and leaves the deltas alone, but
/// empties all references.
std::vector<uint8_t> vp8_make_reset_frame(uint32_t width, uint32_t height, const vp8_filter_deltas& deltas);
