#pragma once

/// The parameter sets of a call: those that the service sent, and the one in use.
///
/// The service sends sets for each device that may answer, for audio and for video calls. Signaling stores them,
/// selects one for a kind of call, and then puts it into use. Everything here runs under the stream mutex.

#include <pj/types.h>

struct ko_call_ctx;
struct ko_jid;
struct ko_voip_params;

constexpr size_t KO_MAX_VOIP_SETTINGS = 6;

/// One for each call. The records live in its pool until the call ends.
struct voip_settings_store {
    pj_pool_t* pool = nullptr;
    ko_voip_params* active[2] = {};  ///< for audio and for video calls: one of those below, or a record of its own
    ko_voip_params* stored[KO_MAX_VOIP_SETTINGS] = {};
    size_t count = 0;  ///< stored ones that a selection looks at
};

/// Empties the store.
pj_status_t voip_settings_store_init(voip_settings_store* store, pj_pool_t* pool);

/// None when nothing was stored or selected for that kind of call.
const ko_voip_params* voip_settings_store_get_active(const voip_settings_store* store, bool video);

/// Forgets the active record of that kind of call, and all stored ones.
void voip_settings_store_clear(voip_settings_store* store, bool video);

/// Copies the record and makes it the active one. PJ_EEXISTS when there is one already and `overwrite` is off.
pj_status_t store_raw_voip_params_for_role(voip_settings_store* store, bool video, const ko_voip_params* params,
                                           bool overwrite);
/// The same for what came with a peer's message, in place of an earlier one.
pj_status_t store_voip_params_of_peer(voip_settings_store* store, bool video, const ko_voip_params* params);

/// Copies the records of a message in place of those that came before. PJ_ETOOMANY for more than six.
pj_status_t store_multiple_voip_settings(voip_settings_store* store, const ko_voip_params* params, size_t count);

/// Makes the stored record of that device the active one; without a device, or when it has none, the first.
/// PJ_ENOTFOUND when nothing is stored.
pj_status_t voip_settings_store_select(voip_settings_store* store, bool video, const ko_jid* device);

/// Puts the active record of that kind of call into use: copies it into the call context, brings it in line with the
/// call, and hands its values to the transport and to all running media.
///
/// The two flags, which may be none, become true when the audio or the video streams must be made anew for the change
/// to have effect; they are never set to false. The one for video stays as it is in audio calls.
///
/// PJ_EEXISTS when the parameters in use are already those of that kind of call; `force` puts them into use again, and
/// is for callers that have just stored or selected others. PJ_EIGNORED when there is no active record. After any other
/// failure the record may be in use already.
pj_status_t update_voip_params_in_use(ko_call_ctx* ctx, bool video, bool force, bool* recreate_audio,
                                      bool* recreate_video);
pj_status_t apply_voip_settings(ko_call_ctx* ctx, bool video, bool force);

/// Switches off every wait for the media endpoint's workers when the application has them paused instead.
void clear_call_media_health_flags(ko_call_ctx* ctx);
