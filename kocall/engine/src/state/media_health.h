#pragma once

/// Watching over a running call: whether packets come and go, and whether the sound device works. Under the API and the
/// stream mutex.

#include <ko/call_ctx.h>

/// Once a second. The application is told what is wrong, and may end the call. KO_ECALL_NOT_ACTIVE unless the call is
/// active.
pj_status_t get_and_check_stream_stats(ko_call_ctx* ctx);

/// Nobody sends, or nobody is heard, for too long.
struct packet_timeouts {
    bool is_sending = false;
    bool is_receiving = false;
};
packet_timeouts check_rx_tx_timeouts(ko_call_ctx* ctx);

/// Starts the sound device anew when it has stopped, runs slowly, or records nothing that can be a voice.
void check_audio_callback_health(ko_call_ctx* ctx);
