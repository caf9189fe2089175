#pragma once

/// Media through the service: who sends which stream, and who gets it.

#include <ko/system_context.h>

/// Calls through the relay server only. Under the stream mutex.
pj_status_t ko_media_pipeline_init_sfu(ko_system_context* context);

/// Tells the relay which streams this side wants. Under the stream mutex.
void send_stream_subscription_request(ko_system_context* context);
/// Decides which of the two own video streams each peer gets, and tells the relay. Takes the stream mutex.
pj_status_t schedule_and_send_simulcast_stream_subscription(ko_system_context* context);
