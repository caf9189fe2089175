#pragma once

/// Every RTCP session of the call: one table for sound, one for each of the two video streams, and the session with the
/// relay server.
///
/// A session keeps its address until it is unregistered or moved, so its streams use it without the registrar's lock:
/// they are gone before it is.

#include <pj/types.h>

struct pjmedia_rtcp_sender;
struct pjmedia_rtcp_session;
struct pjmedia_rtcp_setting;

/// In each table, by the peer's name.
constexpr size_t PJMEDIA_RTCP_MAX_SESSIONS = 63;

/// Begins a call. The pool lives until pjmedia_rtcp_registrar_destroy().
pj_status_t pjmedia_rtcp_registrar_init(pj_pool_t* pool);
void pjmedia_rtcp_registrar_destroy();

/// `stream_id` is 0 or 1, and of no meaning for audio. PJ_ETOOMANY when the table is full.
pj_status_t pjmedia_rtcp_registrar_register(const pjmedia_rtcp_setting* setting, bool is_audio, int32_t stream_id,
                                            pjmedia_rtcp_session** session);
/// Nothing when there is no such session.
pj_status_t pjmedia_rtcp_registrar_unregister(bool is_audio, const char* jid_text, int32_t stream_id);
/// Moves a video session with all that it knows to the other stream's table, and so to another address. PJ_ENOTFOUND
/// when there is none, PJ_ETOOMANY when the other table is full.
pj_status_t pjmedia_rtcp_registrar_remap_session(const char* jid_text, const pjmedia_rtcp_setting* setting,
                                                 int32_t old_stream_id, int32_t new_stream_id,
                                                 pjmedia_rtcp_session** session);
/// Copies the sending side of a video stream. PJ_ENOTREADY until it had a session.
pj_status_t pjmedia_rtcp_registrar_get_video_sender(int32_t stream_id, pjmedia_rtcp_sender* sender);

/// Makes the session with the relay anew. It is the only one with a lock.
pj_status_t pjmedia_rtcp_registrar_get_hbh_srtp_rtcp_session(const pjmedia_rtcp_setting* setting,
                                                             pjmedia_rtcp_session** session);
void pjmedia_rtcp_registrar_clear_hbh_srtp_session();
