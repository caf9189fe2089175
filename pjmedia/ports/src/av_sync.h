#pragma once

/// Keeps a peer's pictures in step with its sound: pictures that are ahead wait, those that lag are left out.

#include <cstdint>

struct av_sync {
    uint32_t frame_usec = 33'333;
    int32_t threshold_ms = 600;  ///< that picture and sound may be apart
    int32_t delay_ms = -1;       ///< by which pictures are to come later; -1: none

    uint32_t pending = 0;  ///< frames by which they are apart; the greatest number of late
    uint32_t skipped = 0;  ///< since `pending` grew
};

enum class av_sync_action {
    play,
    play_early,  ///< ahead of the sound, but the picture must not stand still
    wait,
    discard,
    play_late,  ///< behind the sound, but frozen for so long that nothing more may be left out
};

struct av_sync_step {
    av_sync_action action = av_sync_action::play;
    int32_t offset_ms = 0;  ///< positive: the picture is ahead
    uint32_t discard = 0;   ///< frames to leave out before the next one
};

/// What to do in this tick, when the next picture is so far ahead of the sound.
av_sync_step av_sync_next(av_sync* sync, int32_t ahead_ms, int64_t since_render_ms);
