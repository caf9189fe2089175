#pragma once

/// Audio streams.

#include <pj/types.h>

struct ko_media_params;
struct ko_system_context;
struct participant_media;
struct pjmedia_port;
struct pjmedia_rtcp_stat;
struct pjmedia_stream;

/// Parts of a stream's settings; any combination.
enum pjmedia_stream_update_flags : uint32_t {
    PJMEDIA_STREAM_UPDATE_FEEDBACK = 0x80,  ///< statistics by the peer's bandwidth
    PJMEDIA_STREAM_UPDATE_JITTER_BUFFER = 0x200,
    PJMEDIA_STREAM_UPDATE_ALL = 0x800,  ///< works only while clock rate and frame length stay
    PJMEDIA_STREAM_UPDATE_QUALITY_SCORE = 0x1000,
    PJMEDIA_STREAM_UPDATE_LEVELS = 0x2000,  ///< history of levels, silence, capping and reports of loss
};

/// Works out the settings of a participant's running stream from the parameters in use, and applies the named parts.
/// The context is the caller's: the stream keeps the one that it was made with.
pj_status_t update_audio_stream_info(ko_system_context* context, participant_media* media, uint32_t parts);

/// The port that the conference bridge connects.
pj_status_t pjmedia_stream_get_port(pjmedia_stream* stream, pjmedia_port** out);

/// How the jitter buffer treats silence.
void pjmedia_stream_set_jbuf_params(pjmedia_stream* stream, const ko_media_params& params);

/// Bits per second that come in now.
uint32_t get_cur_rx_bitrate(const pjmedia_stream* stream);
pj_status_t pjmedia_stream_get_rtcp_stat(const pjmedia_stream* stream, pjmedia_rtcp_stat* out);

/// The participant is muted: silence goes out.
pj_status_t pjmedia_stream_mute(pjmedia_stream* stream);
pj_status_t pjmedia_stream_unmute(pjmedia_stream* stream);
/// Last measured level of what comes in, 0 (loudest) to 127 (silence); 0 also before the first.
uint8_t pjmedia_stream_get_audio_level(const pjmedia_stream* stream);
bool pjmedia_stream_is_speaker_detection_enabled(const pjmedia_stream* stream);
/// 0 while the speaker talks.
int32_t pjmedia_stream_get_speaker_status(const pjmedia_stream* stream);
/// Sound may travel behind video packets.
void pjmedia_stream_piggyback_set_video_enabled(pjmedia_stream* stream, bool enabled);
/// 1 to 30,000 ms between reports.
pj_status_t pjmedia_stream_set_rtcp_interval(pjmedia_stream* stream, uint32_t msec);
pj_status_t pjmedia_stream_send_rtcp_bye(pjmedia_stream* stream, const char* reason);

// ---- how far the sound is; pictures keep in step with it ----

/// Milliseconds of the stream's own time that were played; 0: nothing yet.
uint32_t pjmedia_stream_get_playout_position_ms(const pjmedia_stream* stream);
/// The peer is silent and sends nothing.
bool pjmedia_stream_is_jbuf_in_dtx(const pjmedia_stream* stream);
bool pjmedia_stream_is_capping_paused(const pjmedia_stream* stream);
