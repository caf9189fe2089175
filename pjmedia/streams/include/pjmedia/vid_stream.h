#pragma once

/// Video streams.

#include <ko/voip_params.h>

struct pjmedia_rtcp_stat;
struct pjmedia_vid_stream;

/// Adds codecs (bits of ko_video_codec) to those that the stream sends or receives. None is taken away.
void pjmedia_vid_stream_update_codec_masks(pjmedia_vid_stream* stream, uint32_t enc_mask, uint32_t dec_mask);
/// Copies the settings of encoder and decoder that no rule changes. With `apply` the codec gets them at once.
void pjmedia_vid_stream_update_codec_params(pjmedia_vid_stream* stream, const ko_vid_rc_params& params, bool apply);
void pjmedia_vid_stream_update_stream_params(pjmedia_vid_stream* stream, const ko_vid_rc_params::stream_params& params);

/// Bits per second that come in now.
uint32_t pjmedia_vid_stream_get_cur_rx_bitrate(const pjmedia_vid_stream* stream);
pj_status_t pjmedia_vid_stream_get_rtcp_stat(const pjmedia_vid_stream* stream, pjmedia_rtcp_stat* out);

/// Of the encoder's rate control, as the stream was made.
int32_t pjmedia_vid_stream_get_info_setting(const pjmedia_vid_stream* stream);
/// Counts an event of a stream that is received.
pj_status_t pjmedia_vid_stream_afb_add_event(pjmedia_vid_stream* stream, int32_t event_id, double value);

/// No peer is to get this stream.
void pjmedia_vid_stream_set_rtcp_remote_flag(pjmedia_vid_stream* stream, bool unwanted);

enum pjmedia_vid_ts_event : int32_t {
    PJMEDIA_VID_TS_FREEZE_START = 0,
    PJMEDIA_VID_TS_FREEZE_END = 1,
};
/// Into the time-series log. PJ_EINVAL when the stream has none.
pj_status_t pjmedia_vid_stream_log_ts_event(pjmedia_vid_stream* stream, pjmedia_vid_ts_event event, pj_timestamp time);

/// How the stream fares with long-term references.
struct pjmedia_vid_ltr_stat {
    bool is_active = false;  ///< the peer uses them
    // While the peer switches from one of its streams to the other; 0: not yet.
    pj_timestamp window_start;
    pj_timestamp window_end;
};
pj_status_t pjmedia_vid_stream_get_ltr_stat(const pjmedia_vid_stream* stream, pjmedia_vid_ltr_stat* out);
