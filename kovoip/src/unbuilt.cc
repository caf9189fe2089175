// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include "binding_state.h"
#include "device_manager.h"
#include "js_api.h"
#include "platform_crypto.h"
#include "shared_buffers.h"

// clang-format off

// What script calls
void js_api::handle_incoming_signaling_receipt(const js_call_info&) {}
void js_api::handle_incoming_signaling_offer(const js_call_info&) {}
void js_api::handle_incoming_signaling_msg(const js_call_info&) {}
void js_api::handle_incoming_signaling_ack(const js_call_info&) {}
void js_api::start_call(const js_call_info&) {}
void js_api::invite_to_group_call_md(const js_call_info&) {}
void js_api::resend_offer_on_decryption_failure_md(const js_call_info&) {}
void js_api::end(const js_call_info&) {}
void js_api::accept_call(const js_call_info&) {}
void js_api::reject_call(const js_call_info&) {}
void js_api::reject_call_without_call_ctx(const js_call_info&) {}
void js_api::resend_enc_rekey_retry(const js_call_info&) {}
void js_api::mute(const js_call_info&) {}
void js_api::video_turn_camera_on(const js_call_info&) {}
void js_api::video_turn_camera_off(const js_call_info&) {}
void js_api::video_stream_pause(const js_call_info&) {}
void js_api::video_stream_resume(const js_call_info&) {}
void js_api::video_request_upgrade(const js_call_info&) {}
void js_api::video_accept_upgrade(const js_call_info&) {}
void js_api::video_reject_upgrade(const js_call_info&) {}
void js_api::video_cancel_upgrade(const js_call_info&) {}
void js_api::set_screen_size(const js_call_info&) {}
void js_api::notify_device_identity_changed_or_deleted_md(const js_call_info&) {}
void js_api::get_num_participants_from_call_offer(const js_call_info&) {}
void js_api::register_video_preview_buffer(const js_call_info&) {}
void js_api::register_video_buffer(const js_call_info&) {}
void js_api::cleanup_video_buffer(const js_call_info&) {}
void js_api::register_self_audio_buffer(const js_call_info&) {}
void js_api::cleanup_audio_buffer(const js_call_info&) {}
void js_api::update_network_medium(const js_call_info&) {}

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
