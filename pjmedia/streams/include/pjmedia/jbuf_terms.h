#pragma once

/// The settings of the audio jitter buffer, and what it tells about itself.

#include <cstdint>

/// Frames are those of the codec. A field that names no unit is a number of frames.
struct pjmedia_jbuf_param {
    // How much is collected before playout begins, in ms. -1: as the buffer has it.
    int32_t init_prefetch = -1;
    int32_t min_prefetch = -1;
    int32_t max_prefetch = -1;

    int32_t max_delay = 2000;    ///< ms; how much the buffer holds. It can't change later.
    int32_t max_burst = 0;       ///< 0: as the buffer has it
    bool fill_from_fec = false;  ///< a lost frame is made from the error correction in the next one

    // Histograms of how long the next packet takes, and of how far packets are out of order.

    uint8_t hist_cutoff = 0;    ///< percent of the cases that the delay has to suffice for; 0: all
    uint32_t hist_deposit = 0;  ///< weight of a new case; 0: 64
    uint32_t disorder_hist_deposit = 0;
    uint32_t hist_max_cdf = 0;  ///< of all cases together; 0: 7282
    uint32_t disorder_hist_max_cdf = 0;
    bool early_hist_shrink = false;  ///< weights fall before they reach the maximum: from this share of it on
    float hist_shrink_start_ratio = 0;

    int32_t max_disorder_distance = 0;          ///< packets further out of order aren't waited for; 0: none is
    int32_t disorder_hist_reset_interval = 0;   ///< s
    float disorder_hist_percentile = 0;         ///< percent
    bool use_new_disorder_hist = false;         ///< one that reaches as far as the buffer
    bool use_new_histogram_add = false;         ///< a new case takes the place of those in its bucket
    bool use_new_histogram_update = false;      ///< the result is taken when frames are played
    bool disorder_prefetch_when_empty = false;  ///< waits for late packets only when there is nothing to play
    bool use_disorder_prefetch_timer = false;
    uint32_t disorder_prefetch_time_limit = 0;  ///< ms; 0: as long as the missing frames last
    bool use_prefetch_timer = false;
    uint32_t prefetch_time_limit = 0;  ///< ms; 0: as long as the missing frames last
    int32_t max_playout_dist = 0;      ///< most missing frames that are concealed when sound comes back

    // How far the buffer shrinks when it holds more than it needs.

    int32_t min_elastic_frames = 0;
    float min_elastic_ratio = 0;
    int32_t discard_pct = 0;           ///< percent of the excess that go at once; at least one frame does
    uint32_t target_size_cap = 0;      ///< 0: as the buffer has it
    int32_t target_disorder_algo = 0;  ///< see `jbuf_target_algo`
    int32_t target_dtx_algo = 0;       ///< the same, for the end of a silence
    bool disable_discard_missing = false;

    // Silence, in which the peer sends next to nothing.

    uint32_t dtx_min_prefetch = 0;       ///< ms
    uint32_t dtx_max_prefetch = 0;       ///< ms
    uint32_t dtx_discard_min_delay = 0;  ///< ms
    bool mark_dtx_jb_frames = false;
    bool dtx_delay_state_reset = false;   ///< silence lasts until the first frame after it is played
    bool dtx_freeze_hist_update = false;  ///< nothing is learnt meanwhile
    bool dtx_jb_prefetch = false;         ///< collects anew after it
};

/// What the buffer did since its statistics were last reset. Delays and sizes are in ms where nothing else is told.
struct pjmedia_jbuf_state {
    struct figures {
        int32_t mean = 0;
        int32_t min = 0;
        int32_t max = 0;
        int32_t last = 0;
        int32_t dev = 0;
    };
    /// The gets for which one of the two histograms decided.
    struct decision {
        int32_t gets = 0;
        int32_t avg_delay = 0;
        int32_t max_delay = 0;
        int32_t avg_target = 0;  ///< frames
        int32_t max_target = 0;  ///< frames
    };

    // Frames, now

    int32_t frame_size = 0;  ///< bytes
    int32_t min_prefetch = 0;
    int32_t max_prefetch = 0;
    int32_t prefetch = 0;
    int32_t burst = 0;
    int32_t size = 0;
    int32_t target = 0;
    int32_t min_delay = 0;

    figures delay;             ///< when frames are played
    figures delay_uniform;     ///< at each get
    figures burst_level;       ///< frames
    figures estimated_target;  ///< frames
    figures disorder_target;   ///< frames

    uint32_t lost = 0;
    uint32_t discard = 0;         ///< came too late, or found no room
    uint32_t shrink_discard = 0;  ///< left out to shorten the delay
    uint32_t empty = 0;           ///< gets without a frame
    uint32_t voice = 0;           ///< frames with a voice in them
    uint32_t gets = 0;
    uint32_t puts = 0;
    uint32_t total_empty_periods = 0;
    uint32_t empty_periods_1x = 0;  ///< of one get
    uint32_t empty_periods_2x = 0;  ///< of up to three
    uint32_t empty_periods_4x = 0;  ///< of up to seven
    uint32_t empty_periods_8x = 0;
    uint32_t resets_partial = 0;
    uint32_t resets_full = 0;

    decision from_put_hist;
    decision from_disorder_hist;
    int32_t avg_disorder_added = 0;  ///< frames
    int32_t max_disorder_added = 0;
    int32_t avg_put_hist_target = 0;  ///< frames
    int32_t max_put_hist_target = 0;
};
