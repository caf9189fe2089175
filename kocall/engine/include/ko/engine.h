#pragma once

/// The engine as a whole: its start, and the callbacks through which it reaches the application.

#include <ko/app_settings.h>
#include <ko/call_events.h>
#include <ko/callbacks.h>
#include <ko/stanza.h>

/// Sends a call message to the service: 0 on success. With the pool handed over, the callback owns it, also when it
/// fails: the pool holds the stanza and the target, and must be released, after ko_xmpp_element_wipe_data(), for the
/// stanza may hold keys. Otherwise there is no pool, and what it gets is valid only during the call.
using ko_signaling_callback = int (*)(pj_pool_t* pool, const char* call_id, const ko_jid* target,
                                      ko_xmpp_element* stanza, void* user_data);

/// Tells the sampling rates of the audio device in Hz. `count` is the room for them (20), then how many there are.
using ko_sampling_rates_callback = int (*)(int32_t* rates, int32_t* count, int32_t configured_rate);

/// Video codecs that the platform has beyond the engine's own.
struct ko_platform_features {
    bool h264 = false;
    bool h264_decoding = false;
    bool h265 = false;
    bool h265_decoding = false;
    bool vpx = false;  ///< VP8
};
using ko_feature_query_callback = void (*)(ko_platform_features* features);

/// Fills the settings of a call; it gets them empty. Anything but 0 stops the set-up with that status.
using ko_app_settings_callback = pj_status_t (*)(ko_app_settings* settings, const char* call_id, void* user_data);

/// Set before the first call. Callbacks run on the engine's threads, with its mutexes held: they copy, queue and
/// return.
struct ko_call_callbacks {
    pj_pool_t* engine_pool = nullptr;  ///< holds what lives as long as the engine
    ko_call_event_callback event = nullptr;
    void* event_user_data = nullptr;
    ko_signaling_callback signaling = nullptr;
    void* signaling_user_data = nullptr;
    bool signaling_takes_pool = false;
    ko_sampling_rates_callback sampling_rates = nullptr;
    ko_feature_query_callback features = nullptr;
    ko_app_settings_callback app_settings = nullptr;
    void* app_settings_user_data = nullptr;
};

void ko_call_register_event_callback(ko_call_event_callback callback, void* user_data);
void ko_call_register_signaling_callback(ko_signaling_callback callback, bool takes_pool, void* user_data);
void ko_call_register_sampling_rates_callback(ko_sampling_rates_callback callback);
void ko_call_register_feature_query_callback(ko_feature_query_callback callback);
void ko_call_register_app_settings_callback(ko_app_settings_callback callback, void* user_data);
pj_status_t ko_call_register_crypto_callbacks(const foundation_callbacks* callbacks);

/// Starts the engine. Every public operation does so first; a later call returns at once. There is no shutdown.
pj_status_t voip_init();

/// A pool of the engine's, for whoever hands it stanzas. The caller releases it.
pj_status_t ko_call_create_pool(pj_pool_t** pool, const char* name, size_t initial_size, size_t increment_size);
