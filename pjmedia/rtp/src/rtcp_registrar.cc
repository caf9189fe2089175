/// Tables of all RTCP sessions of a call.

#include <pjmedia/rtcp_registrar.h>

#include <algorithm>
#include <cstring>
#include <optional>

#include <ko/ids.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/rtcp.h>

namespace {

// Keeps RTCP sessions in fixed slots of one static object: a table for audio, one for each video
// stream, and a single hbh session apart from them. The sessions of a table share its sender, and
// callers get pointers straight into the slots. Such a pointer holds until the session is
// unregistered, remapped or cleared. pjmedia_rtcp_registrar_init() has to come first, since it
// supplies the pool and the mutex under which sessions are registered, remapped and removed.
constexpr char SENDER[] = "rtcp_registrar";
// Valid video stream ids are 0 and 1; find_table() turns others away.
constexpr int32_t VIDEO_STREAMS = 2;

using slot = std::optional<pjmedia_rtcp_session>;

// The sessions in `slots` are set up with the address of `sender` beside them, so a session can't
// change tables by a plain copy: it must be set up again with the other sender.
struct session_table {
    pjmedia_rtcp_sender sender;
    slot slots[PJMEDIA_RTCP_MAX_SESSIONS];
};

/// Large, and all zero until it is used. What was registered stays in memory for the rest of the process.
struct pjmedia_rtcp_registrar {
    pj_mutex_t* mutex = nullptr;
    // Kept after init because the lock of each new hbh session is created from it.
    pj_pool_t* pool = nullptr;  ///< the call's
    session_table audio;
    session_table video[VIDEO_STREAMS];
    pjmedia_rtcp_sender hbh_sender;
    // Its lock is created and destroyed here, unlike the sessions of the tables, which get none
    // from this code.
    slot hbh_session;
};
pjmedia_rtcp_registrar registrar;

// The stream id is ignored for audio. Video with an id of -1 or 2 gives null, which callers report
// as an invalid argument.
session_table* find_table(bool is_audio, int32_t stream_id)
{
    if (is_audio)
        return &registrar.audio;
    return stream_id >= 0 && stream_id < VIDEO_STREAMS ? &registrar.video[stream_id] : nullptr;
}

int active_count(const session_table& table)
{
    return static_cast<int>(std::ranges::count_if(table.slots, &slot::has_value));
}

// The first empty slot, so one vacated early is filled again before later ones. Null when the
// table is full.
slot* find_free(session_table* table)
{
    slot* free = std::ranges::find_if_not(table->slots, &slot::has_value);
    return free == std::end(table->slots) ? nullptr : free;
}

// Compares no more characters than `peer_name` can hold before its terminator, so a longer jid
// matches when its beginning does. With several matches the lowest slot wins.
slot* find_session(session_table* table, const char* jid_text)
{
    slot* found = std::ranges::find_if(table->slots, [&](const slot& each) {
        return each && std::strncmp(each->peer_name, jid_text, sizeof each->peer_name - 1) == 0;
    });
    return found == std::end(table->slots) ? nullptr : found;
}

/// The texts of the description lie in the session itself.
void move_sdes(const pjmedia_rtcp_session& from, pjmedia_rtcp_session* to)
{
    // After a copy these still point into the buffer of `from`. Each is moved to the same offset
    // in the new buffer: a text that began at byte 12 there begins at byte 12 here. `from` must
    // still exist.
    for (pj_str_t* text : {&to->peer_sdes.cname, &to->peer_sdes.name, &to->peer_sdes.email, &to->peer_sdes.phone,
                           &to->peer_sdes.location, &to->peer_sdes.tool, &to->peer_sdes.note}) {
        if (text->ptr)
            text->ptr = to->peer_sdes_text + (text->ptr - from.peer_sdes_text);
    }
}

// Builds a fresh session in the slot, destroying what was in it. The sender is initialised before
// the session is tied to it, and this happens at each registration, also when other sessions
// already share that sender.
pjmedia_rtcp_session* begin_session(slot* place, pjmedia_rtcp_sender* sender, const pjmedia_rtcp_setting* setting)
{
    pjmedia_rtcp_session* session = &place->emplace();
    pjmedia_rtcp_sender_init(sender, setting);
    pjmedia_rtcp_session_setup(session, setting, sender, false);
    pjmedia_rtcp_session_reset_stats(session);
    return session;
}

void clear(session_table* table)
{
    table->sender = {};
    for (slot& each : table->slots)
        each.reset();
}

// Resetting the slot would only drop the pointer to the lock, so the lock is destroyed first. Does
// nothing harmful without a session: the slot is simply empty already.
void clear_hbh_session()
{
    if (registrar.hbh_session && registrar.hbh_session->lock)
        pj_mutex_destroy(registrar.hbh_session->lock);
    registrar.hbh_session.reset();
    registrar.hbh_sender = {};
}

void clear_all()
{
    clear_hbh_session();
    clear(&registrar.audio);
    for (session_table& table : registrar.video)
        clear(&table);
}

}  // namespace

// The pool is kept, not copied, so it must last as long as the registrar is in use. A null pool
// changes nothing.
pj_status_t pjmedia_rtcp_registrar_init(pj_pool_t* pool)
{
    if (!pool)
        return pj_invalid_arg();
    clear_all();
    registrar.pool = pool;
    return pj_mutex_create_simple(pool, "rtcp_registrar_mutex", &registrar.mutex);
}

// Ends all sessions, so no pointer to one may be used afterwards. The mutex is set to null at the
// end, and a second call skips its destruction.
void pjmedia_rtcp_registrar_destroy()
{
    clear_all();
    if (registrar.mutex)
        pj_mutex_destroy(registrar.mutex);
    registrar.mutex = nullptr;
    registrar.pool = nullptr;
}

// A peer that is already registered isn't looked for: registering it twice takes two slots. When
// the table is full `*session` is left as it was.
pj_status_t pjmedia_rtcp_registrar_register(const pjmedia_rtcp_setting* setting, bool is_audio, int32_t stream_id,
                                            pjmedia_rtcp_session** session)
{
    session_table* table = find_table(is_audio, stream_id);
    if (!setting || !session || !table)
        return pj_invalid_arg();
    // Held from the search until the slot is filled, so that two callers can't be given the same
    // one.
    const pj_mutex_guard guard(registrar.mutex);
    slot* free = find_free(table);
    if (free)
        *session = begin_session(free, &table->sender, setting);
    PJ_LOG(4, SENDER, "Register %s session %s, active session count %d", is_audio ? "audio" : "video",
           free ? "succeeded" : "failed", active_count(*table));
    return free ? PJ_SUCCESS : PJ_ETOOMANY;
}

// Succeeds also when the peer has no session; only the log tells the difference. The table's
// sender stays as it is, even when the last session goes.
pj_status_t pjmedia_rtcp_registrar_unregister(bool is_audio, const char* jid_text, int32_t stream_id)
{
    session_table* table = find_table(is_audio, stream_id);
    if (!jid_text || !table)
        return pj_invalid_arg(PJ_EBUG);
    const pj_mutex_guard guard(registrar.mutex);
    slot* found = find_session(table, jid_text);
    if (found)
        found->reset();
    PJ_LOG(4, SENDER, "Unregister %s rtcp session for %s %s, active session count %d", is_audio ? "audio" : "video",
           ko_jid_short_for_log(jid_text), found ? "succeeded" : "failed", active_count(*table));
    return PJ_SUCCESS;
}

pj_status_t pjmedia_rtcp_registrar_remap_session(const char* jid_text, const pjmedia_rtcp_setting* setting,
                                                 int32_t old_stream_id, int32_t new_stream_id,
                                                 pjmedia_rtcp_session** session)
{
    session_table* old_table = find_table(false, old_stream_id);
    session_table* new_table = find_table(false, new_stream_id);
    // Equal stream ids give the same table and are refused.
    if (!jid_text || !setting || !session || !old_table || !new_table || old_table == new_table)
        return pj_invalid_arg();
    const pj_mutex_guard guard(registrar.mutex);
    slot* from = find_session(old_table, jid_text);
    if (!from) {
        PJ_LOG(4, SENDER, "Failed to find active RTCP session for jid %s old_stream_id %d",
               ko_jid_short_for_log(jid_text), old_stream_id);
        return PJ_ENOTFOUND;
    }
    // Looked for before anything changes, so a full table leaves the session where it was.
    slot* to = find_free(new_table);
    if (!to)
        return PJ_ETOOMANY;

    // The order matters: copy, move the text pointers while the old buffer still exists, and only
    // then empty the old slot.
    pjmedia_rtcp_session* moved = &to->emplace(**from);
    move_sdes(**from, moved);
    from->reset();
    pjmedia_rtcp_sender_init(&new_table->sender, setting);
    // The copy still refers to the old table's sender, hence the setup with the new one.
    // Statistics aren't reset as in begin_session(), so they come along.
    pjmedia_rtcp_session_setup(moved, setting, &new_table->sender, true);
    *session = moved;
    return PJ_SUCCESS;
}

// Hands out a copy, which doesn't follow later changes. PJ_ENOTREADY until the stream's sender has
// been initialised.
pj_status_t pjmedia_rtcp_registrar_get_video_sender(int32_t stream_id, pjmedia_rtcp_sender* sender)
{
    const session_table* table = find_table(false, stream_id);
    if (!table || !sender)
        return pj_invalid_arg();
    if (!table->sender.is_initialised)
        return PJ_ENOTREADY;
    *sender = table->sender;
    return PJ_SUCCESS;
}

// Begins a new session at every call; the former one and its lock are destroyed, and pointers to
// them with it.
pj_status_t pjmedia_rtcp_registrar_get_hbh_srtp_rtcp_session(const pjmedia_rtcp_setting* setting,
                                                             pjmedia_rtcp_session** session)
{
    if (!setting || !session) {
        PJ_LOG(1, SENDER, "Error in pjmedia_rtcp_registrar_get_hbh_srtp_rtcp_session, null input");
        return pj_invalid_arg();
    }
    const pj_mutex_guard guard(registrar.mutex);
    // Comes before the new lock is created, so after a failure there is no hbh session at all.
    clear_hbh_session();
    pj_mutex_t* lock;
    // Recursive, so that a thread holding the lock can take it again.
    if (const pj_status_t status = pj_mutex_create_recursive(registrar.pool, "hbh_srtp_mutex", &lock);
        status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "Error in creating rtcp hbh_srtp_mutex, status,%d", status);
        return status;
    }
    *session = begin_session(&registrar.hbh_session, &registrar.hbh_sender, setting);
    (*session)->lock = lock;
    return PJ_SUCCESS;
}

void pjmedia_rtcp_registrar_clear_hbh_srtp_session()
{
    const pj_mutex_guard guard(registrar.mutex);
    clear_hbh_session();
}
