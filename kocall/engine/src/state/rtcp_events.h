#pragma once

/// RTCP of a call: what the peers' reports lead to, and how often own ones go out. Under the stream mutex.

#include <ko/call_ctx.h>
#include <pjmedia/sender_bwe.h>

/// `flags` are pjmedia_rtcp_flags of what the packet held, `ssrc` is its sender's.
void process_rtcp_event(ko_call_ctx* ctx, uint32_t flags, uint32_t ssrc, bool is_video);
/// Once a second: reports about sound become rarer while all is well.
void configure_outgoing_rtcp(ko_call_ctx* ctx);
/// One step of the rate control for an own video stream.
void update_video_rate(ko_call_ctx* ctx, int32_t stream_id, sender_bwe_update_source source);
