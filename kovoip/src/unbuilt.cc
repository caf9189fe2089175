// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include "binding_state.h"
#include "device_manager.h"
#include "js_api.h"
#include "platform_crypto.h"
#include "shared_buffers.h"

// clang-format off

// What script calls
void js_api::register_video_preview_buffer(const js_call_info&) {}
void js_api::register_video_buffer(const js_call_info&) {}
void js_api::cleanup_video_buffer(const js_call_info&) {}
void js_api::register_self_audio_buffer(const js_call_info&) {}
void js_api::cleanup_audio_buffer(const js_call_info&) {}

// Devices
bool has_device_manager() { return false; }
void create_device_manager(const device_manager_options&) {}

// The log
void binding_log_writer(int, const char*, int) {}
void flush_log_lines(uv_async_t*) {}
void set_log_file_path(std::string) {}
void restart_log_file() {}

// Pictures
void setup_video_preview_render_window() {}
void setup_video_render_window(const ko_jid*, const std::string&) {}
void cleanup_video_buffer_internal() {}

// Keys
const foundation_callbacks CRYPTO_CALLBACKS = {};
bool hkdf_sha256(std::span<const uint8_t>, std::span<const uint8_t>, std::span<const uint8_t>, std::span<uint8_t>) { return false; }
