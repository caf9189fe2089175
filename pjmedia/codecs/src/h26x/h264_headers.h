#pragma once

/// What the headers of an H.264 stream tell (ITU-T H.264, 7.3.2 and 7.3.3).

#include <cstdint>
#include <span>

/// Sequence parameter set: what holds from one IDR picture to the next.
struct h264_sps {
    uint8_t profile = 0;
    uint32_t width = 0;  ///< pixels; of what is hidden at the edges, at most 15 are taken off
    uint32_t height = 0;
    bool has_fields = false;
    uint8_t frame_num_bits = 0;
    uint8_t order_type = 0;         ///< how a picture tells its place in the order of showing
    uint8_t order_bits = 0;         ///< for type 0
    bool has_order_deltas = false;  ///< for type 1
};

/// Picture parameter set.
struct h264_pps {
    bool is_readable = false;  ///< false too for what our encoder doesn't use: slice groups and weights
    uint32_t sps_id = 0;
    bool uses_cabac = false;
    bool has_field_order = false;
    bool has_redundant_pictures = false;
    int32_t qp = 0;
};

/// What the slice headers of a picture say alike.
struct h264_slice {
    bool is_idr = false;
    bool is_intra = false;
    uint32_t idr_pic_id = 0;  ///< of the last IDR picture
    uint32_t frame_num = 0;
    int32_t qp = 0;
    int32_t ltr_marked_index = -1;      ///< the long-term reference that is new with this picture; -1 for none
    uint32_t ltr_marked_frame_num = 0;  ///< which picture it is: this one or an earlier
    int32_t ltr_used_index = -1;        ///< the long-term reference that the picture was predicted from; -1 for none
};

constexpr uint32_t H264_MAX_SPS = 32;
constexpr uint32_t H264_MAX_PPS = 256;

/// `unit` begins with the header. False when it can't be read to its end.
bool h264_read_sps(std::span<const uint8_t> unit, uint32_t* id, h264_sps* out);

/// Follows the pictures of our own encoder.
class h264_stream_reader {
public:
    /// Reads a whole picture, with start codes. False when its slices have something that the encoder doesn't use.
    bool read(std::span<const uint8_t> picture, h264_slice* out);

private:
    void read_pps(std::span<const uint8_t> unit);
    bool read_slice(std::span<const uint8_t> unit, h264_slice* out);

    h264_sps sps_[H264_MAX_SPS];
    h264_pps pps_[H264_MAX_PPS];
    uint32_t idr_pic_id_ = 0;
};
