#pragma once

/// What can be wrong with a device: the causes that the platform tells, and the codes that drivers return, statistics
/// count and the application is told.

#include <cstdint>

#include <ko/device_info.h>

enum device_issue : int32_t {
#define DEVICE_ISSUE(code, name, flag, text) name = code,
#include <ko/device_issues.def>
#undef DEVICE_ISSUE
};

/// When a device was in trouble; goes along with each report.
enum device_issue_context : int32_t {
    DEVICE_CONTEXT_START = 0,
    DEVICE_CONTEXT_STREAMING = 1,
    DEVICE_CONTEXT_SELECTION = 2,
    DEVICE_CONTEXT_STOP = 3,
};

enum class device_failure : int32_t {
    NONE = 0,
    NOT_FOUND,
    NOT_USABLE,  ///< it doesn't take the format
    IN_USE,
    ACCESS_DENIED,
    TIMED_OUT,
    OUT_OF_MEMORY,
    OTHER,
};

/// The outcome of a call of the platform.
struct device_error {
    device_failure cause = device_failure::NONE;
    int32_t code = 0;               ///< the platform's own
    const char* details = nullptr;  ///< the platform's text for it; lives as long as the process

    explicit operator bool() const { return cause != device_failure::NONE; }
};

constexpr device_error DEVICE_TIMED_OUT = {device_failure::TIMED_OUT, 0, "Timed out"};

/// From a value of `errno`.
device_error device_error_from_os(int os_errno);
/// Logs "MESSAGE. Error Code: CODE. Error details: TEXT", and nothing without an error.
void log_device_error(const device_error& error, const char* sender, const char* message);

/// The code for a device of that type: a video status, or a problem of the microphone or speaker.
int32_t device_failure_to_issue(device_failure cause, device_type type);

/// Of a problem with sound, the code for one direction. 0 when it is one of the other direction, or none with sound.
int32_t device_issue_pick_code(int32_t issue, bool for_capture);
inline int32_t device_issue_for_device(int32_t issue, device_type type)
{
    return device_issue_pick_code(issue, type == DEVICE_AUDIO_CAPTURE);
}
/// 1 for any other type.
int32_t device_code_by_type(device_type type, int32_t video_status, int32_t audio_issue);

/// Flags in the statistics of microphone and speaker, and in those of the camera. 0 for codes of the other kind.
uint64_t device_issue_to_flags(int32_t issue);
uint64_t device_status_to_flags(int32_t status);

/// What the application's log says.
const char* device_status_text(int32_t issue);
