#pragma once

/// The echo canceller: it takes the voice from the speaker out of what the microphone hears. Frames of 16-bit samples,
/// one channel. Playback and capture may come from two threads; whoever replaces or destroys it keeps both out.

#include <pj/types.h>

struct pjmedia_echo_state;

/// pjmedia_echo_settings::options.
enum pjmedia_echo_options : uint8_t {
    PJMEDIA_ECHO_SIMPLE_FIFO = 1,
    PJMEDIA_ECHO_USE_SW_ECHO = 2,  ///< also when the device has a canceller of its own
    PJMEDIA_ECHO_SUPPORTED = 4,    ///< without it no canceller is made
};

enum pjmedia_echo_algorithm : uint8_t {
    PJMEDIA_ECHO_CLASSIC = 6,
    PJMEDIA_ECHO_AEC3 = 7,
};

struct pjmedia_echo_settings {
    uint8_t options = 0;
    uint8_t algorithm = 0;  ///< anything but PJMEDIA_ECHO_AEC3 is the classic one
    int32_t likelihood_threshold = 0;
    uint8_t mode = 0;                    ///< 3 and 4 are speaker modes
    uint8_t nlp_mode = 0;                ///< non-linear processing, 0 to 2
    uint32_t device_processing[3] = {};  ///< for the audio device
    bool noise_suppression = false;
    bool gain_control = false;
    uint8_t gain_target = 3;   ///< dB below full scale
    uint8_t highest_gain = 9;  ///< dB
    bool limits_gain = true;   ///< nothing gets louder than the target
};

struct pjmedia_echo_stat {
    int32_t likelihood = 0;
    int32_t likelihood_before = 0;  ///< before cancellation
    int32_t energy = 0;
    int32_t cancel_ms_per_sec = 0;
    int32_t probability_counts[3] = {};
};

pj_status_t pjmedia_echo_create2(pj_pool_t* pool, uint32_t clock_rate, uint32_t channel_count,
                                 uint32_t samples_per_frame, uint32_t tail_ms, const pjmedia_echo_settings* settings,
                                 pjmedia_echo_state** out);
pj_status_t pjmedia_echo_destroy(pjmedia_echo_state* echo);
/// What the speaker is about to play.
pj_status_t pjmedia_echo_playback(pjmedia_echo_state* echo, const int16_t* frame);
/// Takes the echo out of the frame. `flag` tells whether the canceller marked it.
pj_status_t pjmedia_echo_capture(pjmedia_echo_state* echo, int16_t* frame, bool* flag);
pj_status_t pjmedia_echo_get_stat(pjmedia_echo_state* echo, pjmedia_echo_stat* out);
void pjmedia_echo_notify(pjmedia_echo_state* echo);
