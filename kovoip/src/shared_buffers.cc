/// Writes pictures into the buffers that script registered.

#include "shared_buffers.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <mutex>

#include <ko/call_api.h>
#include <pjmedia/format.h>
#include <pjmedia/frame.h>
#include <pjmedia/render_window.h>

#include "from_js.h"
#include "js_api.h"
#include "trace.h"

namespace {

/// What script finds in a header buffer.
struct video_buffer_info {
    int32_t ready_count;  ///< 1 once there is a picture; script sets it back to 0 when it has taken that
    int32_t byte_length;
    int32_t width;
    int32_t height;
    int32_t pixel_format;
};

/// Memory that a JavaScript buffer shows. It stays while the binding holds it, whatever script does with the buffer.
class shared_memory {
public:
    /// Empty when the value is no buffer, or one that script can shrink.
    static shared_memory of(v8::Local<v8::Value> value)
    {
        shared_memory memory;
        if (!value->IsUint8Array())
            return memory;
        const v8::Local<v8::Uint8Array> view = value.As<v8::Uint8Array>();
        std::shared_ptr<v8::BackingStore> store = view->Buffer()->GetBackingStore();
#if NODE_MODULE_VERSION >= 115  // Node.js 20; earlier ones have only buffers that keep their size
        if (store->IsResizableByUserJavaScript())
            return memory;
#endif
        if (view->ByteOffset() + view->ByteLength() > store->ByteLength())
            return memory;
        memory.start_ = store->Data();
        memory.bytes_ = static_cast<uint8_t*>(store->Data()) + view->ByteOffset();
        memory.size_ = view->ByteLength();
        memory.store_ = std::move(store);
        return memory;
    }

    uint8_t* bytes() const
    {
        return bytes_;
    }
    /// 0 once script has moved the memory to another buffer of another length.
    size_t size() const
    {
        return store_ && store_->Data() == start_ ? size_ : 0;
    }

private:
    std::shared_ptr<v8::BackingStore> store_;
    void* start_ = nullptr;
    uint8_t* bytes_ = nullptr;
    size_t size_ = 0;
};

struct buffer_pair {
    shared_memory data;
    shared_memory header;

    static buffer_pair of(v8::Local<v8::Value> data, v8::Local<v8::Value> header)
    {
        buffer_pair pair = {shared_memory::of(data), shared_memory::of(header)};
        const bool fits = pair.header.size() >= sizeof(video_buffer_info) &&
                          reinterpret_cast<uintptr_t>(pair.header.bytes()) % alignof(video_buffer_info) == 0;
        return fits && pair.data.size() > 0 ? std::move(pair) : buffer_pair();
    }

    /// Drops the picture when there is no buffer, when it is too large, or while script has not taken the one before.
    void write(const pjmedia_frame& frame, const int32_t size[2], int32_t pixel_format) const
    {
        if (!header.size() || !frame.buf || frame.size > data.size())
            return;
        auto* info = reinterpret_cast<video_buffer_info*>(header.bytes());
        const std::atomic_ref ready_count(info->ready_count);
        if (ready_count.load(std::memory_order_acquire) != 0)
            return;
        std::memcpy(data.bytes(), frame.buf, frame.size);
        info->byte_length = static_cast<int32_t>(frame.size);
        info->width = size[0];
        info->height = size[1];
        info->pixel_format = pixel_format;
        ready_count.store(1, std::memory_order_release);
    }
};

/// The engine and the renderer keep its address for the life of the process.
struct render_window : pjmedia_render_window {
    std::string user;  ///< empty: the preview
};

struct shared_buffers {
    std::mutex preview_mutex;
    buffer_pair preview_buffer;

    std::mutex map_mutex;
    std::map<std::string, buffer_pair> video_buffers;  ///< by user

    buffer_pair self_audio_buffer;  ///< JavaScript thread only: nothing writes to it

    std::mutex windows_mutex;
    std::deque<render_window> render_windows;
};

/// Never destroyed: the renderer's thread may outlive static objects.
shared_buffers& buffers()
{
    static shared_buffers& instance = *new shared_buffers;
    return instance;
}

enum pixel_format : int32_t { PIXEL_NV12 = 1, PIXEL_YUY2 = 2, PIXEL_RGB24 = 3, PIXEL_I420 = 4 };

pixel_format pixel_format_of(uint32_t format_id)
{
    switch (format_id) {
        case PJMEDIA_FORMAT_I420:
            return PIXEL_I420;
        case PJMEDIA_FORMAT_YUY2:
            return PIXEL_YUY2;
        case PJMEDIA_FORMAT_RGB24:
            return PIXEL_RGB24;
        default:
            return PIXEL_NV12;
    }
}

void preview_frame_cb(const pjmedia_frame* frame, const int32_t size[2], void*)
{
    std::lock_guard lock(buffers().preview_mutex);
    buffers().preview_buffer.write(*frame, size, pixel_format_of(frame->format_id));
}

void participant_frame_cb(const pjmedia_frame* frame, const int32_t size[2], void* context)
{
    std::lock_guard lock(buffers().map_mutex);
    const auto found = buffers().video_buffers.find(static_cast<const render_window*>(context)->user);
    if (found != buffers().video_buffers.end())
        found->second.write(*frame, size, PIXEL_NV12);
}

/// Each user has one, and so has the preview.
pjmedia_render_window* window_of(const std::string& user, decltype(pjmedia_render_window::frame_cb) frame_cb)
{
    std::lock_guard lock(buffers().windows_mutex);
    std::deque<render_window>& windows = buffers().render_windows;
    if (const auto known = std::ranges::find(windows, user, &render_window::user); known != windows.end())
        return &*known;
    render_window& window = windows.emplace_back();
    window.user = user;
    window.context = &window;
    window.frame_cb = frame_cb;
    return &window;
}

}  // namespace

void setup_video_preview_render_window()
{
    const function_trace_scope trace("setup_video_preview_render_window");
    ko_call_setup_video_preview(window_of("", preview_frame_cb));
}

void setup_video_render_window(const ko_jid* participant, const std::string& user)
{
    const function_trace_scope trace("setup_video_render_window");
    ko_call_video_set_render_hwnd_md(participant, window_of(user, participant_frame_cb));
}

void cleanup_video_buffer_internal()
{
    const function_trace_scope trace("cleanup_video_buffer_internal");
    {
        std::lock_guard lock(buffers().preview_mutex);
        buffers().preview_buffer = {};
    }
    std::lock_guard lock(buffers().map_mutex);
    buffers().video_buffers.clear();
}

void js_api::register_video_preview_buffer(const js_call_info& info)
{
    const function_trace_scope trace("register_video_preview_buffer");
    buffer_pair pair = buffer_pair::of(info[0], info[1]);
    std::lock_guard lock(buffers().preview_mutex);
    buffers().preview_buffer = std::move(pair);
}

void js_api::register_video_buffer(const js_call_info& info)
{
    const function_trace_scope trace("register_video_buffer");
    const std::string jid = convert_to_std_string(info[0]);
    buffer_pair pair = buffer_pair::of(info[1], info[2]);
    std::lock_guard lock(buffers().map_mutex);
    buffers().video_buffers[jid.substr(0, jid.find_first_of("@."))] = std::move(pair);
}

void js_api::cleanup_video_buffer(const js_call_info&)
{
    const function_trace_scope trace("cleanup_video_buffer");
    cleanup_video_buffer_internal();
}

void js_api::register_self_audio_buffer(const js_call_info& info)
{
    const function_trace_scope trace("register_self_audio_buffer");
    buffers().self_audio_buffer = buffer_pair::of(info[0], info[1]);
}

void js_api::cleanup_audio_buffer(const js_call_info&)
{
    const function_trace_scope trace("cleanup_audio_buffer");
    buffers().self_audio_buffer = {};
}
