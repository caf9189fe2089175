#pragma once

/// Screens that are shared, and whose pictures are wanted. Under the stream mutex.

#include <ko/call_ctx.h>

/// `version` is the sharer's; `reason` goes into the event.
pj_status_t start_peer_screen_share_and_notify(ko_call_ctx* ctx, ko_call_participant* peer, int32_t version,
                                               int32_t reason);
pj_status_t stop_peer_screen_share_and_notify(ko_call_ctx* ctx, ko_call_participant* peer, int32_t reason);
/// `forced`: not the user's wish.
pj_status_t stop_self_screen_share_and_notify(ko_call_ctx* ctx, int32_t reason, bool forced);

/// Brings what the transport asks for in line with whose pictures are wanted.
void handle_video_subscriptions_for_all_peers(ko_call_ctx* ctx);
/// The call is connected: the times for which pictures were wanted begin.
void refresh_video_subscription_stats(ko_call_ctx* ctx);
