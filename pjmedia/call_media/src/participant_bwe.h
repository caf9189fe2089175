#pragma once

/// The estimators of bandwidth that come and go with a participant's audio stream. Under the stream mutex.

#include <ko/participant_snapshot.h>
#include <ko/system_context.h>

struct rbwe;

/// Self: for the own streams. They stay with the call; made anew, they begin anew.
void create_sender_bwe(ko_system_context* context, const ko_participant_snapshot& self);
/// Nobody tells them of packets any more.
void detach_sender_bwe(ko_system_context* context);

/// A peer: for what comes from him. None when that fails, or when there is one already.
void create_receive_bwe(ko_system_context* context, const ko_participant_snapshot& peer);
/// The transport tells the estimators of all connected peers when packets take another path. Comes after one was taken
/// out of its record, and before that is destroyed.
void refresh_receive_bwe_list(ko_system_context* context);
