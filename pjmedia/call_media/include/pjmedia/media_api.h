#pragma once

/// The media of a call: its streams, cameras and ports, made from the call's participants. Under the stream mutex,
/// unless more is told.

#include <span>

#include <ko/system_context.h>

struct ko_participant_snapshot;
struct ko_ts_logger_config;
struct participant_media;

// ---- codecs and devices ----

/// Once for the process: what all calls use. `pool` lives as long. After a failure end_media() makes room for another
/// try.
pj_status_t start_media(pj_pool_t* pool, pj_pool_factory* factory);
void end_media();
/// Makes the media endpoint with its audio codecs, once for the process. Nothing of it is left when that fails.
pj_status_t setup_media_endpt(pj_pool_factory* factory);
/// Makes the managers of video formats, converters and codecs, once for the process. Another call goes on after a
/// failure.
pj_status_t init_video_codecs();
/// After the codecs.
pj_status_t init_video_devices();
/// `window` is the application's, and may be none.
pj_status_t init_vid_capture_port(ko_system_context* context, void* window, int32_t device_id, int32_t stream_id);

// ---- streams ----

/// How many of those who are connected have their stream running.
enum ko_streams_state : int32_t {
    kStreamsStateNone = 0,
    kStreamsStateSome = 1,
    kStreamsStateAll = 2,  ///< also when nobody is connected
};
ko_streams_state call_get_streams_state(ko_group_call* group, bool is_video);

/// Makes and starts what is missing, and hands new settings to what runs. Nothing happens while the call has no
/// transports for its streams: who makes those comes here next. With KO_ECALL_NOT_ACTIVE the call may be
/// over: ask a ko_call_watch.
pj_status_t create_and_connect_audio_stream(ko_system_context* context);
/// Works out the settings of a participant's running stream from the parameters in use, and applies the named parts,
/// which are pjmedia_stream_update_flags.
pj_status_t update_audio_stream_info(ko_system_context* context, participant_media* media, uint32_t parts);
/// The same for pictures. A peer is also seen when there is no own camera: that is kept as the call's set-up error.
pj_status_t create_and_connect_video_stream(ko_system_context* context);
pj_status_t create_and_connect_video_stream_for_participant(ko_system_context* context,
                                                            const ko_participant_snapshot& participant);
/// Gives the stream mutex up while it waits; so does the one for a participant.
pj_status_t disconnect_and_destroy_audio_stream(ko_system_context* context);
/// `end_of_video`: the call goes on without it.
pj_status_t disconnect_and_destroy_video_stream(ko_system_context* context, bool end_of_video);
/// Streams that no participant needs any more.
void destroy_all_unused_vid_streams(ko_system_context* context);
/// Peers who get another one of the own streams than before: their reports are about that one from now on.
pj_status_t remap_video_rtcp_sessions(ko_system_context* context);
/// H.264 doesn't work, or a peer can't decode it: VP8 takes its place for the rest of the call. PJ_ENOTSUP when that is
/// not allowed.
pj_status_t restart_vid_stream_with_vpx(ko_system_context* context);
// One participant leaves.

pj_status_t disconnect_and_destroy_audio_stream_for_participant(ko_system_context* context,
                                                                const ko_participant_snapshot& participant);
/// Before the sound. With `destroys_ports` camera and renderer go too; otherwise the next streams get them.
pj_status_t disconnect_video_streams_for_participant(ko_system_context* context,
                                                     const ko_participant_snapshot& participant, bool destroys_ports);

/// What a participant's streams did so far, those of earlier periods included.
struct participant_media_summary {
    uint32_t rx_audio_packet_count = 0;
    uint32_t video_width = 0;  ///< of the pictures that come in now
    uint32_t video_height = 0;
};
participant_media_summary summarise_participant_media(const participant_media& media);

// ---- what media write down ----

/// Begins the call's time-series log, in which whoever has something to tell writes from then on, or brings it in line.
/// One that is not enabled isn't begun.
pj_status_t update_ts_log(ko_system_context* context, const ko_ts_logger_config& config, bool is_new_segment);
/// The call ends: nothing more comes there from its network.
void flush_ts_logger(ko_system_context* context);
/// The files with samples of the streams and estimators are whole.
void close_sample_files(ko_system_context* context);

// ---- keys ----

/// Packets to or from the participant are protected with its keys from now on.
pj_status_t call_create_or_update_srtp_context_for_participant(ko_system_context* context,
                                                               const ko_participant_snapshot& participant);
/// The key between this client and its relay, 14 bytes of salt and 16 of key; without one the channel between them
/// carries no tags. False when another one was in use.
bool take_relay_key(ko_system_context* context, std::span<const uint8_t> key);
/// The channel between this client and its relay. A call goes on without it.
pj_status_t create_and_setup_hbh_srtp(ko_system_context* context);
/// The relay or the own address changed: `kRelayKeysOutdated`. Not from a worker of the endpoint.
pj_status_t recreate_and_setup_hbh_srtp(ko_system_context* context);

// ---- the network ----

/// The peer's packets take another way: medium 1 is any but that through the call's relay. Only there the relay asks
/// for lost packets. Not from a worker of the endpoint.
pj_status_t update_streams_on_peer_network_change(ko_system_context* context, uint32_t peer_ssrc, int32_t medium);

/// Tells the relay who gets the own streams; `clear`: everybody does. PJ_ESOCKETSTOP when no relay could be told.
pj_status_t build_and_send_stream_subscription_request(ko_system_context* context, bool clear);
void send_stream_subscription_request(ko_system_context* context);

// ---- pictures ----

/// How a peer's pictures lie in their window; `orientation` is that of this side's device.
pj_status_t set_render_scale_type_for_participant(ko_system_context* context,
                                                  const ko_participant_snapshot& participant,
                                                  ko_device_orientation orientation);
