/// A module for the tests: the buffers for pictures, with this file in the place of the engine and its renderer.

#include <node.h>

#include <ko/call_api.h>
#include <pjmedia/format.h>
#include <pjmedia/frame.h>
#include <pjmedia/render_window.h>

#include "from_js.h"
#include "js_api.h"
#include "shared_buffers.h"

// The window that the code under test handed over last. The two engine functions below store it,
// and render() draws to it.
static void* last_window;

pj_status_t ko_call_setup_video_preview(void* window)
{
    last_window = window;
    return PJ_SUCCESS;
}

// The participant is ignored, as render() passes none; the window alone leads to the user's
// buffer.
pj_status_t ko_call_video_set_render_hwnd_md(const ko_jid*, void* window)
{
    last_window = window;
    return PJ_SUCCESS;
}

std::string convert_to_std_string(v8::Local<v8::Value> value)
{
    return *Nan::Utf8String(value);
}

/// render(user, or "" for the preview; bytes; width; height; format's four characters)
static void render(const js_call_info& info)
{
    const std::string user = convert_to_std_string(info[0]);
    // Either call must reach one of the functions above before it returns, since last_window is
    // read further down.
    user.empty() ? setup_video_preview_render_window() : setup_video_render_window(nullptr, user);

    const std::string format = convert_to_std_string(info[4]);
    pjmedia_frame frame;
    frame.type = PJMEDIA_FRAME_VIDEO;
    // The format needs four characters, as each is read by its index.
    frame.format_id = pjmedia_fourcc({format[0], format[1], format[2], format[3], 0});
    // The frame points into script's own buffer, which the arguments keep alive during the call.
    frame.buf = node::Buffer::Data(info[1]);
    frame.size = node::Buffer::Length(info[1]);
    const int32_t size[2] = {Nan::To<int32_t>(info[2]).FromJust(), Nan::To<int32_t>(info[3]).FromJust()};
    const auto* window = static_cast<pjmedia_render_window*>(last_window);
    // The callback runs here on the JavaScript thread, so the picture is handled before render()
    // returns to script.
    window->frame_cb(&frame, size, window->context);
}

static void init(v8::Local<v8::Object> exports)
{
    Nan::SetMethod(exports, "render", render);
    Nan::SetMethod(exports, "registerVideoPreviewBuffer", js_api::register_video_preview_buffer);
    Nan::SetMethod(exports, "registerVideoBuffer", js_api::register_video_buffer);
    Nan::SetMethod(exports, "cleanupVideoBuffer", js_api::cleanup_video_buffer);
}

NODE_MODULE(renderer, init)
