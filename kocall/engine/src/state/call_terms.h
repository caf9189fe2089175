#pragma once

/// Small questions about the call, its participants and the application's settings.

#include <ko/call_ctx.h>

constexpr bool participant_state_in_call(ko_participant_state state)
{
    switch (state) {
#define KO_PARTICIPANT_STATE(value, constant, name, in_call, active, log_result) \
    case constant:                                                               \
        return in_call;
#include <ko/participant_states.def>
#undef KO_PARTICIPANT_STATE
    }
    return true;
}
/// In the call, and not only invited.
constexpr bool participant_state_active_not_invited(ko_participant_state state)
{
    switch (state) {
#define KO_PARTICIPANT_STATE(value, constant, name, in_call, active, log_result) \
    case constant:                                                               \
        return active;
#include <ko/participant_states.def>
#undef KO_PARTICIPANT_STATE
    }
    return true;
}
constexpr bool participant_state_is_ringing(ko_participant_state state)
{
    return state == kParticipantStateOutgoing || state == kParticipantStateReceipt;
}

// No participant is in none of these states.

inline bool participant_is_in_call(const ko_call_participant* participant)
{
    return participant_in_use(participant) && participant_state_in_call(participant->info.state);
}
inline bool participant_is_active_not_invited(const ko_call_participant* participant)
{
    return participant_in_use(participant) && participant_state_active_not_invited(participant->info.state);
}
inline bool participant_is_connected(const ko_call_participant* participant)
{
    return participant_in_use(participant) && participant->info.state == kParticipantStateConnected;
}
inline bool participant_is_ringing(const ko_call_participant* participant)
{
    return participant_in_use(participant) && participant_state_is_ringing(participant->info.state);
}

/// Several peers were called, or the service knows the call as a group call.
inline bool call_is_group(const ko_call_ctx* ctx)
{
    return ctx->group.is_group_call || ctx->group.is_created_on_server;
}
/// "caller" or "callee"
inline const char* call_side_name(const ko_call_ctx* ctx)
{
    return ctx->is_caller ? "caller" : "callee";
}
bool call_is_self_creator(const ko_call_ctx* ctx);
bool link_is_self_creator(const ko_call_ctx* ctx);

/// Over which the call goes. While it runs over the device's second network, that one.
ko_network_medium get_network_medium_of_interface(const ko_call_ctx* ctx);
/// No direct path to the peers is allowed.
bool is_p2p_disabled(const ko_call_ctx* ctx);

/// Addresses go to the one device that takes part.
inline bool may_tell_addresses(const ko_call_ctx* ctx)
{
    return ctx->is_caller ? ctx->signaling.is_callee_device_determined : ctx->signaling.is_accept_sent;
}

/// The peers are to know that the battery is low.
bool is_low_battery(const ko_call_ctx* ctx);

/// A silent or empty group call waits for others to come.
inline bool app_settings_group_lonely_wait_enabled(const ko_app_settings& settings)
{
    return settings.group_lonely_wait > 0;
}
inline bool app_settings_screen_share_supported(const ko_app_settings& settings)
{
    return settings.screen_share_version > 0;
}
inline bool app_settings_group_screen_share_supported(const ko_app_settings& settings)
{
    return settings.screen_share_version > 1;
}
