/// Carries records from any thread to a callback in script.

#include "js_channel.h"

// Holds the libuv handle and the script callback of a channel, and calls that callback for the
// flush functions. A wake-up is sent only when handle, callback and waiting records are all there,
// so open and set_callback each try one.
void call_script(v8::Local<v8::Function> function, int argc, v8::Local<v8::Value> argv[])
{
    v8::TryCatch thrown(v8::Isolate::GetCurrent());  // else it would also end the script that cleans up
    // A TryCatch would otherwise keep the exception to itself; verbose has V8 report it to the
    // host as well.
    thrown.SetVerbose(true);
    Nan::AsyncResource("nan:Callback:Call").runInAsyncScope(Nan::GetCurrentContext()->Global(), function, argc, argv);
}

bool js_callback_channel::open(uv_loop_t* loop, uv_async_cb flush)
{
    std::lock_guard lock(mutex_);
    if (handle_)
        return false;
    handle_ = new uv_async_t;
    uv_async_init(loop, handle_, flush);
    wake_up();
    return true;
}

void js_callback_channel::close()
{
    uv_async_t* handle = nullptr;
    {
        std::lock_guard lock(mutex_);
        has_callback_ = false;
        // Taken out under the mutex, so no other thread can signal the handle once it is being
        // closed.
        handle = std::exchange(handle_, nullptr);
    }
    callback_.Reset();
    // libuv uses the handle until its close callback runs on the loop, so it is freed there and
    // not here.
    if (handle)
        uv_close(reinterpret_cast<uv_handle_t*>(handle),
                 [](uv_handle_t* closed) { delete reinterpret_cast<uv_async_t*>(closed); });
}

void js_callback_channel::set_callback(v8::Local<v8::Value> value)
{
    callback_.Reset(value);
    std::lock_guard lock(mutex_);
    has_callback_ = true;
    wake_up();
}

void js_callback_channel::call(int argc, v8::Local<v8::Value> argv[])
{
    if (callback_.IsEmpty())
        return;
    const v8::Local<v8::Value> callback = Nan::New(callback_);
    if (callback->IsFunction())
        call_script(callback.As<v8::Function>(), argc, argv);
}

void js_callback_channel::wake_up()
{
    if (handle_ && has_callback_ && has_records_)
        uv_async_send(handle_);
}
