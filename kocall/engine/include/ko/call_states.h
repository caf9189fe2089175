#pragma once

/// The states of a call and of its participants, and how a call went. The tables beside this header hold the names.

#include <ko/call_status.h>

enum ko_call_state : int32_t {
#define KO_CALL_STATE(value, constant, name) constant = value,
#include <ko/call_states.def>
#undef KO_CALL_STATE
};

/// Everybody else has left a group call that goes on: the call has media all the same.
constexpr bool is_call_connected_state(ko_call_state state)
{
    return state == kCallStateCallActive || state == kCallStateConnectedLonely;
}

/// How far a call is that is reached through a call link.
enum ko_call_link_state : int32_t {
#define KO_CALL_LINK_STATE(value, constant, name) constant = value,
#include <ko/call_link_states.def>
#undef KO_CALL_LINK_STATE
};

/// What the application's list of calls shows.
enum ko_call_log_result : int32_t {
#define KO_CALL_LOG_RESULT(value, constant) constant = value,
#include <ko/call_log_results.def>
#undef KO_CALL_LOG_RESULT
};

enum ko_call_result : int32_t {
#define KO_CALL_RESULT(value, constant, name, log_result) constant = value,
#include <ko/call_results.def>
#undef KO_CALL_RESULT
};

/// Why a call ended, for statistics.
enum ko_call_end_reason : int32_t {
#define KO_CALL_END_REASON(value, constant, terminate_reason, result, setup_error) constant = value,
#include <ko/call_end_reasons.def>
#undef KO_CALL_END_REASON
};

enum ko_participant_state : int32_t {
#define KO_PARTICIPANT_STATE(value, constant, name, in_call, active, log_result) constant = value,
#include <ko/participant_states.def>
#undef KO_PARTICIPANT_STATE
};

/// How the user left the waiting room of a group call, for statistics.
enum ko_lobby_exit : int32_t {
    kLobbyExitNone = 0,
    kLobbyExitJoinedAlone = 1,
    kLobbyExitRejected = 2,
    kLobbyExitMissed = 3,
    kLobbyExitLobbyNack = 4,  ///< a code of the server goes with each kind of "nack"
    kLobbyExitAcceptNack = 5,
    kLobbyExitLinkQueryNack = 7,
    kLobbyExitLinkJoinNack = 8,
    kLobbyExitTimeout = 9,
};

/// Why a call is to come in silently.
enum ko_silence_reason : int32_t {
    kSilenceReasonNone = 0,
    kSilenceReasonScheduled = 1,
    kSilenceReasonPrivacy = 2,
};

/// What went wrong when the engine says that a call cannot go on.
enum ko_call_fatal_reason : int32_t {
    kCallFatalNoParticipantSlot = 1,
    kCallFatalSetupError = 2,
    kCallFatalTxTimeout = 3,
    kCallFatalRxTimeout = 4,
    kCallFatalVideoStreamFailed = 5,
    kCallFatalStreamStartFailed = 6,
    kCallFatalAudioRatesFailed = 7,
};

// ---- names; each takes any value ----

const char* call_state_name(int32_t state);
const char* call_link_state_name(int32_t state);
const char* call_log_result_name(int32_t result);
const char* call_result_name(int32_t result);
const char* participant_state_name(int32_t state);
/// kParticipantStateInvalid for an unknown name.
ko_participant_state participant_state_from_text(std::string_view text);

ko_call_log_result call_log_result_from_call_result(int32_t result);
ko_call_log_result call_log_result_from_participant_state(int32_t state);
