#pragma once

/// What does the work behind an echo canceller.

#include <pjmedia/echo.h>

/// A back end's own record.
struct echo_backend;

/// All of it. Played and captured frames have the size that the back end was created with, and come as they come: one
/// that is lost, or a device that starts late, must not shift them against each other.
struct pjmedia_echo_op {
    const char* name = "";
    pj_status_t (*create)(uint32_t clock_rate, uint32_t channel_count, uint32_t samples_per_frame,
                          const pjmedia_echo_settings& settings, echo_backend** out) = nullptr;
    void (*destroy)(echo_backend* backend) = nullptr;
    void (*reset)(echo_backend* backend) = nullptr;
    pj_status_t (*playback)(echo_backend* backend, const int16_t* played) = nullptr;
    pj_status_t (*capture)(echo_backend* backend, int16_t* captured, bool* flag) = nullptr;
    pj_status_t (*get_stat)(echo_backend* backend, pjmedia_echo_stat* out) = nullptr;
    void (*notify)(echo_backend* backend) = nullptr;
};

extern const pjmedia_echo_op CLASSIC_ECHO_BACKEND;
extern const pjmedia_echo_op AEC3_ECHO_BACKEND;
