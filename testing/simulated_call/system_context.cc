/// The simulated call behind ko/system_context.h.

#include <ko/mutex.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/status.h>

#include "testing/simulated_call/simulated_call.h"

namespace {

// Answers the engine functions that media code calls from the plain fields of a simulated call.
// Functions with a context find their call through ko_system_context_get_call_ctx and fall back to
// a default or an error without one; those that ask about the one call of the process use this
// pointer, which the constructor sets and the destructor clears. The mutexes belong to no call and
// are made on first use. Events and messages are only noted, under `notes_mutex`, for the test to
// read as copies. This pointer has no lock, so calls must not come or go while other threads ask.
simulated_call* current_call = nullptr;

/// The engine's mutexes live as long as the process.
struct call_mutexes {
    call_mutexes()
    {
        // All four are recursive, so one thread can hold a mutex several times over. That is why
        // the release functions below have to carry a depth.
        ko_mutex_create_recursive(pool, "api", KO_MUTEX_API, &api);
        ko_mutex_create_recursive(pool, "stream", KO_MUTEX_STREAM, &stream);
        ko_mutex_create_recursive(pool, "conf", KO_MUTEX_CONFERENCE, &conf);
        ko_mutex_create_recursive(pool, "call_info", KO_MUTEX_CALL_INFO, &call_info);
    }
    // This body runs before the member `pool` is destroyed, so the mutexes go while the pool they
    // were created from still exists.
    ~call_mutexes()
    {
        for (ko_mutex* mutex : {api, stream, conf, call_info})
            ko_mutex_destroy(mutex);
    }

    test_pool pool;
    ko_mutex* api = nullptr;
    ko_mutex* stream = nullptr;
    ko_mutex* conf = nullptr;
    ko_mutex* call_info = nullptr;
};

call_mutexes& mutexes()
{
    // The first caller creates the mutexes, and the language makes other threads wait until that
    // is done.
    static call_mutexes instance;
    return instance;
}

// Nothing leaves the process: the text is appended to the call's list, where messages() finds it.
pj_status_t send(ko_system_context* context, std::string message)
{
    simulated_call* call = ko_system_context_get_call_ctx(context);
    if (!call)
        return PJ_EINVAL;
    const std::lock_guard lock(call->notes_mutex);
    call->sent_messages.push_back(std::move(message));
    return PJ_SUCCESS;
}

}  // namespace

ko_call_ctx::ko_call_ctx() : params(std::make_unique<ko_voip_params>())
{
    // Being active from the start matters to ko_system_context_get_call_duration, which answers 0
    // for a call that is not.
    info.is_active = info.is_accepted = true;
    current_call = this;
}

ko_call_ctx::~ko_call_ctx()
{
    // Clears the pointer whichever call it names, so the lives of two calls must not overlap.
    current_call = nullptr;
}

simulated_participant& ko_call_ctx::add(const char* jid_text, uint16_t pid)
{
    // A deque keeps its elements in place when it grows at the end, so references and snapshots
    // handed out earlier stay good.
    simulated_participant& participant = group.participants.emplace_back();
    // The size already includes the new record, so it is 1 for the first to join, who becomes
    // self. The pointers to ssrcs, media and record are left out because snapshot_of sets them at
    // each lookup.
    participant.seen = {
        .valid = true,
        .is_self = group.participants.size() == 1,
        .is_connected = true,
        .is_in_call = true,
        .is_video_subscribed = true,
        .jid_text = jid_text,
        .log_text = jid_text,
        .pid = pid,
    };
    return participant;
}

std::vector<ko_media_event_code> ko_call_ctx::events()
{
    // The copy is made under the lock, as other threads may be posting at the same time.
    const std::lock_guard lock(notes_mutex);
    return posted_events;
}

std::vector<std::string> ko_call_ctx::messages()
{
    const std::lock_guard lock(notes_mutex);
    return sent_messages;
}

ko_call_watch::ko_call_watch(const ko_call_ctx* ctx) : ctx_(ctx), pool_(ctx->pool) {}

bool ko_call_watch::is_over() const
{
    // The watch remembers the pool it was made with, so a context with another pool counts as over
    // even if neither flag is set. The context itself must still exist.
    return ctx_->is_ending || ctx_->has_ended || ctx_->pool != pool_;
}

// ---- the mutexes ----

void ko_system_context_lock_api_mutex()
{
    ko_mutex_lock(mutexes().api);
}
void ko_system_context_unlock_api_mutex()
{
    ko_mutex_unlock(mutexes().api);
}
pj_status_t ko_system_context_release_api_mutex()
{
    return ko_mutex_release_if_held(mutexes().api) ? PJ_EIGNORED : PJ_SUCCESS;
}

void ko_system_context_lock_stream_mutex()
{
    ko_mutex_lock(mutexes().stream);
}
bool ko_system_context_try_lock_stream_mutex()
{
    // The caller owes an unlock only after true.
    return ko_mutex_trylock(mutexes().stream) == PJ_SUCCESS;
}
void ko_system_context_unlock_stream_mutex()
{
    ko_mutex_unlock(mutexes().stream);
}
bool ko_system_context_stream_mutex_is_held()
{
    return ko_mutex_assert_locked({mutexes().stream});
}
int32_t ko_system_context_release_stream_mutex()
{
    int32_t depth = 0;
    // A thread that does not hold the mutex gets depth 0, which makes the later relock do nothing.
    // Held three times, it gives 3, and the relock takes it three times again.
    if (ko_mutex_is_held(mutexes().stream))
        ko_mutex_unlock_all(mutexes().stream, &depth);
    return depth;
}
void ko_system_context_relock_stream_mutex(int32_t depth)
{
    if (depth > 0)
        ko_mutex_lock_n(mutexes().stream, depth);
}

// Lets go of all levels of both mutexes for the life of this object. A mutex that the thread does
// not hold is left alone.
ko_engine_mutexes_release::ko_engine_mutexes_release()
{
    if (ko_mutex_is_held(mutexes().stream))
        ko_mutex_unlock_all(mutexes().stream, &stream_depth_);
    if (ko_mutex_is_held(mutexes().api))
        ko_mutex_unlock_all(mutexes().api, &api_depth_);
}
ko_engine_mutexes_release::~ko_engine_mutexes_release()
{
    // The api mutex comes back before the stream mutex, the reverse of the release. This keeps to
    // the order in which the engine's mutexes are taken.
    if (api_depth_ > 0)
        ko_mutex_lock_n(mutexes().api, api_depth_);
    if (stream_depth_ > 0)
        ko_mutex_lock_n(mutexes().stream, stream_depth_);
}

void ko_system_context_lock_conf_mutex()
{
    ko_mutex_lock(mutexes().conf);
}
void ko_system_context_unlock_conf_mutex()
{
    ko_mutex_unlock(mutexes().conf);
}
void ko_system_context_lock_call_info_mutex()
{
    ko_mutex_lock(mutexes().call_info);
}
void ko_system_context_unlock_call_info_mutex()
{
    ko_mutex_unlock(mutexes().call_info);
}

// ---- the call ----

ko_call_ctx* ko_system_context_get_call_ctx(ko_system_context* context)
{
    // A null context and a context without a call are treated alike: reported, then answered with
    // null. The callers below rely on that null.
    if (context && context->call_ctx)
        return context->call_ctx;
    pj_invalid_arg();
    return nullptr;
}

call_media_state* ko_system_context_get_call_media(ko_system_context* context)
{
    simulated_call* call = ko_system_context_get_call_ctx(context);
    return call ? &call->media : nullptr;
}

ko_voip_params* ko_system_context_get_voip_params(ko_system_context* context)
{
    const simulated_call* call = ko_system_context_get_call_ctx(context);
    return call ? call->params.get() : nullptr;
}

pj_pool_t* ko_system_context_get_call_pool(ko_system_context* context)
{
    const simulated_call* call = ko_system_context_get_call_ctx(context);
    return call ? static_cast<pj_pool_t*>(call->pool) : nullptr;
}

ko_group_call* ko_system_context_get_group_call(ko_system_context* context)
{
    simulated_call* call = ko_system_context_get_call_ctx(context);
    return call ? &call->group : nullptr;
}

pjmedia_stream* ko_system_context_get_self_audio_stream(ko_system_context* context)
{
    // Goes from the context to the group, to self and to its media. A missing call or a missing
    // self ends in null on the way.
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    return self ? self->audio_stream : nullptr;
}

pjmedia_vid_stream* ko_system_context_get_self_video_stream(ko_system_context* context)
{
    const participant_media* self = group_call_self_media(ko_system_context_get_group_call(context));
    return self ? self->vid_stream_slot[0].vid_stream : nullptr;
}

ko_network_medium ko_system_context_get_network_medium(ko_system_context* context)
{
    const simulated_call* call = ko_system_context_get_call_ctx(context);
    // Without a call the answer is cellular, although a new call starts with Wi-Fi.
    return call ? call->network_medium : kNetworkMediumCellular;
}

uint32_t ko_system_context_get_call_duration(ko_system_context* context)
{
    const simulated_call* call = ko_system_context_get_call_ctx(context);
    return call && call->info.is_active ? call->duration_ms : 0;
}

bool ko_system_context_is_call_ending(ko_system_context* context)
{
    const simulated_call* call = ko_system_context_get_call_ctx(context);
    return call && call->is_ending;
}

bool ko_system_context_is_video_call(ko_system_context* context)
{
    const simulated_call* call = ko_system_context_get_call_ctx(context);
    return call && call->is_video_call;
}

ko_call_setup_error_type ko_system_context_get_setup_error_type(ko_system_context* context)
{
    const simulated_call* call = ko_system_context_get_call_ctx(context);
    return call ? call->setup_error : KO_SETUP_ERROR_NONE;
}

void ko_system_context_set_setup_error_type(ko_system_context* context, ko_call_setup_error_type type)
{
    if (simulated_call* call = ko_system_context_get_call_ctx(context))
        call->setup_error = type;
}

pj_status_t ko_system_context_get_call_info(ko_system_context* context, ko_call_info_view* view)
{
    const simulated_call* call = ko_system_context_get_call_ctx(context);
    *view = call ? call->info : ko_call_info_view{};
    // The view is written in both cases, emptied if there is no call.
    return call ? PJ_SUCCESS : PJ_EBUG;
}

// ---- what media code asks the engine to do ----

pj_status_t ko_system_context_post_media_event(ko_system_context* context, ko_media_event_code code, const void*)
{
    simulated_call* call = ko_system_context_get_call_ctx(context);
    if (!call)
        return PJ_EINVAL;
    {
        // The braces end the lock before the handler runs. The handler may post another event or
        // read events(), and locking this mutex twice in one thread would hang.
        const std::lock_guard lock(call->notes_mutex);
        call->posted_events.push_back(code);
    }
    // The event is already noted, so the handler finds it in events(). As the handler may end the
    // call, `call` is not used after it.
    if (call->on_event)
        call->on_event(code);
    return PJ_SUCCESS;
}

pj_status_t ko_system_context_generate_device_ssrc(ko_system_context* context,
                                                   const ko_participant_snapshot& participant)
{
    if (!ko_system_context_get_call_ctx(context))
        return PJ_EINVAL;
    if (!participant.valid)
        return pj_invalid_arg();
    // Each pid gets a block of 256 numbers, of which nine are used, so different pids never share
    // one. Pid 2 gives 0x300 to 0x302 for audio and 0x303 to 0x308 for video; pid 0 starts at
    // 0x100, which keeps zero out.
    const uint32_t first = (participant.pid + 1U) * 0x100;
    // Written to the live record, so snapshots taken earlier see the new numbers through their
    // pointer.
    participant.participant->ssrcs = {
        .audio = {first, first + 1, first + 2},
        .video = {{first + 3, first + 4, first + 5}, {first + 6, first + 7, first + 8}},
    };
    return PJ_SUCCESS;
}

pj_status_t ko_system_context_refresh_capture_orientation(ko_system_context* context)
{
    return ko_system_context_get_call_ctx(context) ? PJ_SUCCESS : PJ_EINVAL;
}

pj_status_t ko_system_context_send_mute_v2(ko_system_context* context, uint8_t state)
{
    // The byte is promoted to int, so state 1 becomes the text "mute 1" and not a character.
    return send(context, "mute " + std::to_string(state));
}
pj_status_t ko_system_context_send_flow_control(ko_system_context* context)
{
    return send(context, "flow control");
}
pj_status_t ko_system_context_send_video_state(ko_system_context* context, ko_video_state state, ko_device_orientation)
{
    // The state is noted as its number, and the orientation is dropped.
    return send(context, "video state " + std::to_string(state));
}

// ---- questions about the one call of the process ----

pj_status_t ko_system_context_get_connected_elapsed_ms(uint32_t* msec)
{
    *msec = current_call ? current_call->duration_ms : 0;
    // The duration counts here whether or not the call is active, unlike in
    // ko_system_context_get_call_duration.
    return current_call ? PJ_SUCCESS : KO_ECALL_NOT_ACTIVE;
}

pj_status_t ko_system_context_get_self_public_addr_str(char*, size_t, int32_t, int32_t*)
{
    // The buffer and the length stay unwritten, so callers must go by the status.
    return KO_ECALL_NO_MEDIA_SENT;
}
pj_status_t ko_system_context_get_peer_public_addr_str(char*, size_t, int32_t, int32_t*)
{
    return KO_ECALL_NO_MEDIA_RECEIVED;
}

ko_screen_size ko_system_context_get_screen_size()
{
    return current_call ? current_call->screen_size : ko_screen_size{};
}

void ko_system_context_log_media_types(uint32_t) {}

pj_status_t ko_system_context_video_quality_query(int32_t*, const ko_video_quality_query*)
{
    return PJ_ENOTSUP;
}
pj_status_t ko_system_context_get_video_encoder_value(int32_t*)
{
    return PJ_EINVAL;
}
pj_status_t ko_system_context_video_quality_value(uint32_t, uint32_t*)
{
    return PJ_EINVAL;
}
void ko_system_context_set_video_stream_value(int32_t, double) {}
