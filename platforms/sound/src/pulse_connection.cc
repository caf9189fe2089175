/// The process's connection to the sound server.

#include "pulse_connection.h"

#include <utility>

// Keeps a PulseAudio context on a threaded main loop and turns the library's codes into device
// errors. connect() creates the context, on_state() records how that ends, wakes those in
// wait_until_ready() and tells the listener. The library's lock is the outer one and mutex_ the
// inner one, so nobody may call the library while holding mutex_. A lost context is replaced only
// through renew_if_lost().
device_error device_error_from_pulse(int code)
{
    const auto cause = [code] {
        switch (code) {
            case PA_ERR_NOENTITY:
            case PA_ERR_CONNECTIONREFUSED:
            case PA_ERR_CONNECTIONTERMINATED:
            case PA_ERR_KILLED:
                return device_failure::NOT_FOUND;
            case PA_ERR_ACCESS:
            case PA_ERR_AUTHKEY:
                return device_failure::ACCESS_DENIED;
            case PA_ERR_BUSY:
                return device_failure::IN_USE;
            case PA_ERR_TIMEOUT:
                return device_failure::TIMED_OUT;
            case PA_ERR_INVALID:
            case PA_ERR_NOTSUPPORTED:
                return device_failure::NOT_USABLE;
            default:
                return device_failure::OTHER;
        }
    }();
    return {cause, code, pa_strerror(code)};
}

pulse_connection::pulse_connection() : loop_(pa_threaded_mainloop_new())
{
    pa_threaded_mainloop_start(loop_);
    const guard library(*this);
    connect();
}

pulse_connection::~pulse_connection()
{
    {
        // Released before the loop is stopped: stopping waits for the loop's thread, which needs
        // this lock to finish.
        const guard library(*this);
        drop_context();
    }
    pa_threaded_mainloop_stop(loop_);
    pa_threaded_mainloop_free(loop_);
}

void pulse_connection::listen(std::function<void(pa_context*)> on_change)
{
    const guard library(*this);
    on_change_ = std::move(on_change);
    // Under the same lock as the assignment, so no change of state slips between them. This first
    // call comes on the caller's thread.
    tell_listener();
}

void pulse_connection::renew_if_lost()
{
    const guard library(*this);
    // A context that is still connecting is good, too, so an attempt under way is not disturbed.
    if (PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)))
        return;
    drop_context();
    connect();
}

device_error pulse_connection::wait_until_ready(const pj_time_limit& limit)
{
    std::unique_lock lock(mutex_);
    // A lost connection counts as settled: the caller gets its error at once instead of waiting
    // for the limit.
    if (!pj_wait(settled_, lock, limit, [this] { return state_ != CONNECTING; }))
        return DEVICE_TIMED_OUT;
    return state_ == READY ? device_error() : error_;
}

void pulse_connection::connect()
{
    {
        const std::lock_guard lock(mutex_);
        // Set before the new attempt, so that waiters wait for its outcome and do not get the
        // error of the last one.
        state_ = CONNECTING;
    }
    context_ = pa_context_new(pa_threaded_mainloop_get_api(loop_), "Calls");
    pa_context_set_state_callback(
        context_, [](pa_context*, void* self) { static_cast<pulse_connection*>(self)->on_state(); }, this);
    // After an immediate failure on_state() is called by hand; otherwise the state could stay at
    // CONNECTING and waiters would sit out their limit.
    if (pa_context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
        on_state();
}

void pulse_connection::drop_context()
{
    // The callbacks go first, because disconnecting changes the state, and on_state() would take
    // that for a loss.
    pa_context_set_state_callback(context_, nullptr, nullptr);
    pa_context_set_subscribe_callback(context_, nullptr, nullptr);
    pa_context_disconnect(context_);
    pa_context_unref(context_);
    context_ = nullptr;
}

void pulse_connection::on_state()
{
    const pa_context_state_t state = pa_context_get_state(context_);
    const bool is_ready = state == PA_CONTEXT_READY;
    // Steps on the way, such as authorizing, are neither ready nor lost.
    if (!is_ready && PA_CONTEXT_IS_GOOD(state))
        return;
    {
        const std::lock_guard lock(mutex_);
        state_ = is_ready ? READY : LOST;
        error_ = is_ready ? device_error() : device_error_from_pulse(pa_context_errno(context_));
    }
    settled_.notify_all();
    tell_listener();
}

void pulse_connection::tell_listener()
{
    const pa_context_state_t state = pa_context_get_state(context_);
    if (on_change_ && (state == PA_CONTEXT_READY || !PA_CONTEXT_IS_GOOD(state)))
        on_change_(context_);
}
