#pragma once

/// The tones of a call: of those that are asked for, the most important one plays. Under the stream mutex.

#include <pj/types.h>

struct ko_system_context;
struct ko_voip_params;
struct pjmedia_conf;
struct tone_playback_manager;

/// The higher number is the more important tone. Each is one bit.
enum ko_tone_type : int32_t {
    kToneTypeNone = 0,
    kToneTypeGroupCallEventShortTone = 2,
    kToneTypeReconnecting = 4,
    kToneTypeInterruption = 8,
    kToneTypeVideoUpgradeRequest = 16,
    kToneTypeOfferSent = 32,
    kToneTypeRingback = 64,
    kToneTypeConnecting = 128,
    kToneTypeBusy = 256,
    kToneTypeIncomingPendingCall = 512,
};

struct tone_playback_setting {
    pjmedia_conf* bridge = nullptr;
    const ko_voip_params* params = nullptr;  ///< the call's, in use
    const char* peer_number = "";            ///< the ringback tone is that of its country
    uint32_t clock_rate = 0;                 ///< Hz
    uint32_t samples_per_frame = 0;
};

pj_status_t tone_playback_manager_create(pj_pool_t* pool, const tone_playback_setting& setting,
                                         tone_playback_manager** out);
/// That of the call, which has its bridge.
pj_status_t ko_system_context_create_tone_playback_manager(ko_system_context* context);

// A call has no manager before it has a bridge: then these do nothing and give PJ_EINVAL.

pj_status_t tone_playback_manager_start_tone(tone_playback_manager* manager, ko_tone_type type);
pj_status_t tone_playback_manager_stop_tone(tone_playback_manager* manager, ko_tone_type type);
bool tone_playback_manager_is_playing(const tone_playback_manager* manager, ko_tone_type type);
/// Ends a short tone whose time is over.
void tone_playback_manager_check_expired(tone_playback_manager* manager);
/// At the end of the call.
pj_status_t tone_playback_manager_destroy_ringback_port(tone_playback_manager* manager);
