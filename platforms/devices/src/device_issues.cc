/// What can be wrong with a device: its codes, their flags, and what the platform says.

#include <ko/device_issues.h>

#include <array>
#include <cerrno>
#include <cstring>

#include <pj/log.h>

namespace {

struct issue_entry {
    int32_t code;
    uint64_t flag;
    const char* text;
};

constexpr issue_entry ISSUES[] = {
#define DEVICE_ISSUE(code, name, flag, text) {code, flag, text},
#include <ko/device_issues.def>
#undef DEVICE_ISSUE
};

constexpr issue_entry UNKNOWN_ISSUE = {-1, 0, nullptr};

const issue_entry& find_issue(int32_t code)
{
    for (const issue_entry& entry : ISSUES)
        if (entry.code == code)
            return entry;
    return UNKNOWN_ISSUE;
}

/// In the order of device_failure, from NOT_FOUND on.
constexpr struct {
    int32_t video_status;
    int32_t audio_issue;
} FAILURE_ISSUES[] = {
    {DEVICE_VIDEO_NOT_FOUND, DEVICE_AUDIO_NOT_FOUND}, {DEVICE_VIDEO_NO_CAPABILITIES, DEVICE_AUDIO_NOT_USABLE},
    {DEVICE_VIDEO_IN_USE, DEVICE_AUDIO_IN_USE},       {DEVICE_VIDEO_NOT_AUTHORISED, DEVICE_AUDIO_NOT_AUTHORISED},
    {DEVICE_VIDEO_TIMEOUT, DEVICE_AUDIO_TIMEOUT},     {DEVICE_VIDEO_OTHER, DEVICE_AUDIO_OUT_OF_MEMORY},
    {DEVICE_VIDEO_OTHER, DEVICE_AUDIO_OTHER},
};

device_failure cause_of(int os_errno)
{
    switch (os_errno) {
        case 0:
            return device_failure::NONE;
        case ENOENT:
        case ENODEV:
        case ENXIO:
            return device_failure::NOT_FOUND;
        case EBUSY:
            return device_failure::IN_USE;
        case EACCES:
        case EPERM:
            return device_failure::ACCESS_DENIED;
        case ETIMEDOUT:
            return device_failure::TIMED_OUT;
        case ENOMEM:
            return device_failure::OUT_OF_MEMORY;
        default:
            return device_failure::OTHER;
    }
}

}  // namespace

device_error device_error_from_os(int os_errno)
{
    return {cause_of(os_errno), os_errno, strerrordesc_np(os_errno)};
}

void log_device_error(const device_error& error, const char* sender, const char* message)
{
    if (error)
        PJ_LOG(3, sender, "%s. Error Code: %d. Error details: %s", message, error.code,
               error.details ? error.details : "Failed to get error description");
}

int32_t device_failure_to_issue(device_failure cause, device_type type)
{
    if (cause == device_failure::NONE)
        return DEVICE_OKAY;
    const auto& issue = FAILURE_ISSUES[static_cast<size_t>(cause) - 1];
    return device_code_by_type(type, issue.video_status, issue.audio_issue);
}

int32_t device_issue_pick_code(int32_t issue, bool for_capture)
{
    if (issue < DEVICE_CAPTURE_NOT_FOUND || !find_issue(issue).flag)
        return DEVICE_OKAY;

    // Codes come in threes: microphone, speaker, either.
    const int32_t first = issue >= DEVICE_CAPTURE_OTHER ? DEVICE_CAPTURE_OTHER : DEVICE_CAPTURE_NOT_FOUND;
    const int32_t place = (issue - first) % 3;
    const int32_t wanted = for_capture ? 0 : 1;
    return place == wanted || place == 2 ? issue - place + wanted : DEVICE_OKAY;
}

int32_t device_code_by_type(device_type type, int32_t video_status, int32_t audio_issue)
{
    switch (type) {
        case DEVICE_AUDIO_CAPTURE:
        case DEVICE_AUDIO_PLAYBACK:
            return device_issue_for_device(audio_issue, type);
        case DEVICE_VIDEO_CAPTURE:
            return video_status;
        default:
            return DEVICE_ISSUE_NONE_OF_A_DEVICE;
    }
}

uint64_t device_issue_to_flags(int32_t issue)
{
    const bool is_video = issue > DEVICE_ISSUE_NONE_OF_A_DEVICE && issue < DEVICE_CAPTURE_NOT_FOUND;
    return is_video ? 0 : find_issue(issue).flag;
}

uint64_t device_status_to_flags(int32_t status)
{
    return status < DEVICE_CAPTURE_NOT_FOUND ? find_issue(status).flag : 0;
}

const char* device_status_text(int32_t issue)
{
    const char* text = find_issue(issue).text;
    return text ? text : "Other status code";
}
