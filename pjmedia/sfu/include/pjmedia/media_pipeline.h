#pragma once

/// Media through the server of a group call: who gets which of this client's streams.

#include <ko/system_context.h>

struct ko_trov_sfu_bitrate_controller;

/// Makes what the call needs of the server, or brings it in line with other parameters. The call has its transport.
/// Under the stream mutex.
pj_status_t ko_media_pipeline_init_sfu(ko_system_context* context);
/// The call is over and its streams are gone: so goes all that carried them, through a server or not. Gives up the API
/// and the stream mutex meanwhile.
void end_call_transports(ko_system_context* context);

/// The server has just taken over the sharing of the bandwidth: the time after which this client does it again begins
/// anew. Under the stream mutex, like the next.
void ko_trov_sfu_bitrate_controller_reset_server_clock(ko_trov_sfu_bitrate_controller* controller);
/// Nobody writes into the log of the call any more: it can be finished.
void end_ts_log(ko_system_context* context);

/// Decides which of the two own video streams each peer gets, and tells the relay. Takes the stream mutex.
pj_status_t schedule_and_send_simulcast_stream_subscription(ko_system_context* context);
