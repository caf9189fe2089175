/// The names of the states of calls and participants.

#include <ko/call_states.h>

#include <algorithm>

#include <ko/call_message.h>
#include <ko/service.h>
#include <pj/status.h>

// Translates numbers of states, results and messages into names, log results and back. Most
// functions define a macro, include a .def table that expands to one case or comparison for each
// entry, and undefine the macro so that the next function can expand the same table differently. A
// new entry in a table thus reaches every function here that includes it. Numbers without an entry
// get a fixed fallback, never null. Nothing is stored between calls.
const char* call_state_name(int32_t state)
{
    switch (state) {
#define KO_CALL_STATE(value, constant, name) \
    case value:                              \
        return name;
#include <ko/call_states.def>
#undef KO_CALL_STATE
        default:
            return "UNKNOWN CALL STATE";
    }
}

const char* call_link_state_name(int32_t state)
{
    // Two entries with the same value would be duplicate case labels, so the compiler refuses
    // them.
    switch (state) {
#define KO_CALL_LINK_STATE(value, constant, name) \
    case value:                                   \
        return name;
#include <ko/call_link_states.def>
#undef KO_CALL_LINK_STATE
        default:
            return "UNKNOWN CALL LINK STATE";
    }
}

const char* call_log_result_name(int32_t result)
{
    switch (result) {
// This table has no column for names: #constant makes the spelling of the constant the text, so
// renaming a constant changes what is logged.
#define KO_CALL_LOG_RESULT(value, constant) \
    case value:                             \
        return #constant;
#include <ko/call_log_results.def>
#undef KO_CALL_LOG_RESULT
        default:
            return "UNKNOWN CALL LOG RESULT TYPE";
    }
}

// ---- results ----

const char* call_result_name(int32_t result)
{
    switch (result) {
#define KO_CALL_RESULT(value, constant, name, log_result) \
    case value:                                           \
        return name;
#include <ko/call_results.def>
#undef KO_CALL_RESULT
        default:
            return "Undefined";
    }
}

ko_call_log_result call_log_result_from_call_result(int32_t result)
{
    switch (result) {
// The same table as in call_result_name(), read for its last column.
#define KO_CALL_RESULT(value, constant, name, log_result) \
    case value:                                           \
        return log_result;
#include <ko/call_results.def>
#undef KO_CALL_RESULT
        default:
            return kCallLogInvalid;
    }
}

// ---- participants ----

const char* participant_state_name(int32_t state)
{
    switch (state) {
#define KO_PARTICIPANT_STATE(value, constant, name, in_call, active, log_result) \
    case value:                                                                  \
        return name;
#include <ko/participant_states.def>
#undef KO_PARTICIPANT_STATE
        default:
            return "UNKNOWN PARTICIPANT STATE";
    }
}

ko_participant_state participant_state_from_text(std::string_view text)
{
// Comparisons run in the order of the table, exact to the letter, so the first of two entries with
// one name would win.
#define KO_PARTICIPANT_STATE(value, constant, name, in_call, active, log_result) \
    if (text == name)                                                            \
        return constant;
#include <ko/participant_states.def>
#undef KO_PARTICIPANT_STATE
    return kParticipantStateInvalid;
}

ko_call_log_result call_log_result_from_participant_state(int32_t state)
{
    switch (state) {
#define KO_PARTICIPANT_STATE(value, constant, name, in_call, active, log_result) \
    case value:                                                                  \
        return log_result;
#include <ko/participant_states.def>
#undef KO_PARTICIPANT_STATE
        // An unknown state counts as missed, unlike an unknown call result, which gives
        // kCallLogInvalid.
        default:
            return kCallLogMissed;
    }
}

// ---- what messages say ----

const char* call_message_type_name(int32_t type)
{
    switch (type) {
#define KO_CALL_MESSAGE(value, constant, name, tag, is_sent, arrival, record) \
    case value:                                                               \
        return name;
#include <ko/call_messages.def>
#undef KO_CALL_MESSAGE
        default:
            return "UNKOWN MESSAGE";
    }
}

const char* media_type_name(int32_t type)
{
    switch (type) {
        case kMediaTypeNone:
            return "none";
        case kMediaTypeAudio:
            return "audio";
        case kMediaTypeVideo:
            return "video";
        default:
            return "unknown";
    }
}

ko_media_type media_type_from_text(std::string_view text)
{
    // Other texts, the empty one included, give kMediaTypeNone, so "unknown" from
    // media_type_name() doesn't come back as an unknown type.
    return text == "audio" ? kMediaTypeAudio : text == "video" ? kMediaTypeVideo : kMediaTypeNone;
}

int32_t platform_from_text(std::string_view text)
{
    // The position in the table is the platform's number: the text at index 3 gives 3. A text that
    // isn't found gives 0, the same as the entry at index 0, so the order of the table must not
    // change.
    const auto* platform = std::ranges::find(KO_CLIENT_PLATFORMS, text);
    return platform == std::end(KO_CLIENT_PLATFORMS) ? 0 : static_cast<int32_t>(platform - KO_CLIENT_PLATFORMS);
}

const char* platform_name(int32_t platform)
{
    // The size is taken as signed, so the comparison holds for negative numbers too. A number out
    // of range is reported and then shown as entry 0, so the caller needs no check for null.
    if (platform < 0 || platform >= std::ssize(KO_CLIENT_PLATFORMS)) {
        pj_invalid_arg();
        platform = 0;
    }
    // Callers take this as a C string, so the entries must end in a zero byte, as literals do.
    return KO_CLIENT_PLATFORMS[platform].data();
}
