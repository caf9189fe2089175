#pragma once

/// One Opus encoder and decoder.

#include <opus/opus.h>

#include <pj/sync.h>
#include <pjmedia/codec.h>
#include <pjmedia/utils/sliding_window.h>

#include "opus_complexity.h"
#include "opus_packet_builder.h"

constexpr char OPUS_SENDER[] = "opus";

/// What suits a call at a clock rate.
struct opus_rate {
    uint32_t clock_rate;
    uint32_t avg_bps;
    uint32_t min_bps;
    uint32_t max_bps;
    uint32_t pt;
    int32_t bandwidth;  ///< as opus_packet_bandwidth()
};
/// The first one holds for rates that are not listed.
constexpr opus_rate OPUS_RATES[] = {
    {16000, 25000, 6000, 32000, 120, 2},
    {8000, 12000, 6000, 16000, 121, 0},
    {24000, 32000, 6000, 32000, 122, 3},
    {48000, 40000, 6000, 40000, 123, 4},
};

/// Its memory is the pool's. The encoder is used by the thread that sends and by those that change its settings, the
/// decoder by the thread that plays.
struct opus_codec_data {
    pj_pool_t* pool = nullptr;
    uint32_t library = 1;  ///< as in pjmedia_codec_info
    uint32_t clock_rate = 0;
    uint32_t channel_cnt = 0;

    // ---- the encoder; `encoder_mutex` guards it all ----

    pj_mutex_t* encoder_mutex = nullptr;
    uint32_t frame_ms = 0;
    OpusEncoder* encoder = nullptr;  ///< none while closed
    bool is_bitrate_auto = false;
    opus_complexity complexity;
    sliding_window_meter output_rate;
    pj_timestamp last_rate_log;
    pj_timestamp last_bitrate_change;

    struct encoder_figures {
        uint64_t audio_ms = 0;
        uint64_t encode_usec = 0;
        uint64_t bitrate_ms = 0;      ///< bitrate settings, each times how long it held
        uint64_t bitrate_for_ms = 0;  ///< all of that time
        uint32_t fec_packets = 0;
        uint32_t voice_frames = 0;
        uint32_t non_voice_frames = 0;
        uint32_t frames_of_bandwidth[OPUS_BANDWIDTHS] = {};
    } encoded;

    opus_packet_builder joiner;  ///< makes the packets that go out; only the sending thread uses it

    // ---- the decoder ----

    OpusDecoder* decoder = nullptr;
    opus_packet_builder splitter;     ///< takes packets apart that came in
    uint8_t* split_frames = nullptr;  ///< OPUS_SPLIT_ROOM bytes

    pj_mutex_t* figures_mutex = nullptr;  ///< guards the rest, and is never held for long
    struct decoder_figures {
        uint64_t audio_ms = 0;
        uint64_t decode_usec = 0;
        uint32_t plc_cnt = 0;  ///< frames concealed
        uint32_t fec_cnt = 0;  ///< frames decoded from in-band error correction
        uint32_t fec_packets = 0;
        uint32_t frames_per_packet = 1;  ///< of the last packet
    } decoded;
};

extern const pjmedia_codec_op OPUS_CODEC_OPERATIONS;
