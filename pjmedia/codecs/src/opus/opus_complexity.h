#pragma once

/// Keeps the encoder within its share of the processor: it works less hard when encoding takes too long, and harder
/// again when there is time.

#include <pj/types.h>

class opus_complexity {
public:
    /// `max_cpu_pct`: of one core; values outside of 1 to 100 mean 10.
    void begin(int32_t complexity, int32_t max_cpu_pct);
    int32_t current() const { return current_; }

    /// A frame was encoded. True when current() has changed.
    bool add(uint32_t frame_ms, uint32_t encode_usec);

private:
    void reduce();
    void maybe_raise(uint32_t audio_ms);

    int32_t current_ = 1;
    int32_t limit_ = 0;         ///< as high as it may be raised
    uint32_t budget_usec_ = 0;  ///< for a second of sound
    uint32_t audio_ms_ = 0;     ///< since the last look
    uint32_t encode_usec_ = 0;  ///< the same
    uint32_t good_ms_ = 0;      ///< sound in a row that took little time
    int32_t reduced_from_ = 0;  ///< the level that was too high last
    int32_t reductions_ = 0;    ///< how often
    uint32_t load_ms_ = 0;      ///< for the log: ms of work for a second of sound
};
