/// Counts what happens to microphone and speaker.

#include <ko/device_issues.h>
#include <ko/mic_speaker_stats.h>

// Times the starts, stops and switches of microphone and speaker and gathers their issues as
// flags. A begin call starts a stopwatch and the done call of the same kind stops it, so they
// belong in pairs. The on_ methods, record_issue() and figures() take mutex_; keep_permission()
// and await_output() do not and need it held by their caller. figures() joins counters and
// stopwatches into one copy.
void mic_speaker_stats::keep_permission(int32_t result)
{
    // Once true, it stays true. Any result but the two refusals counts, so a start that fails for
    // another reason also proves the permission.
    counted_.permission |= result != DEVICE_CAPTURE_NOT_AUTHORISED && result != DEVICE_AUDIO_NOT_AUTHORISED;
}

void mic_speaker_stats::await_output(int32_t result)
{
    // Cleared first, so that a failed start does not leave the time of an earlier one; on_output()
    // ends the wait.
    first_output_.clear();
    if (result == DEVICE_OKAY)
        first_output_.start();
}

void mic_speaker_stats::on_mic_start_begin()
{
    const std::lock_guard lock(mutex_);
    mic_start_.start();
}

void mic_speaker_stats::on_mic_start_done(int32_t result)
{
    const std::lock_guard lock(mutex_);
    mic_start_.stop();
    // Replaced at each start, while the issues below keep gathering.
    mic_last_issue_ = device_issue_to_flags(result);
    counted_.issues |= mic_last_issue_;
    keep_permission(result);
}

void mic_speaker_stats::on_mic_stop_begin()
{
    const std::lock_guard lock(mutex_);
    mic_stop_.start();
}

void mic_speaker_stats::on_mic_stop_done(int32_t result)
{
    const std::lock_guard lock(mutex_);
    mic_stop_.stop();
    // An issue while stopping counts among all issues, but does not become the last one.
    counted_.issues |= device_issue_to_flags(result);
}

void mic_speaker_stats::on_speaker_start_begin()
{
    const std::lock_guard lock(mutex_);
    speaker_start_.start();
}

void mic_speaker_stats::on_speaker_start_done(int32_t result)
{
    const std::lock_guard lock(mutex_);
    speaker_start_.stop();
    speaker_last_issue_ = device_issue_to_flags(result);
    counted_.issues |= speaker_last_issue_;
    await_output(result);
}

void mic_speaker_stats::on_speaker_stop_begin()
{
    const std::lock_guard lock(mutex_);
    speaker_stop_.start();
}

void mic_speaker_stats::on_speaker_stop_done(int32_t result)
{
    const std::lock_guard lock(mutex_);
    speaker_stop_.stop();
    counted_.issues |= device_issue_to_flags(result);
}

void mic_speaker_stats::on_switch_begin()
{
    const std::lock_guard lock(mutex_);
    switch_.start();
    // Counted at the beginning, so switches that fail are included.
    counted_.switch_count++;
}

void mic_speaker_stats::on_switch_done(int32_t result, bool any_active)
{
    const std::lock_guard lock(mutex_);
    switch_.stop();
    counted_.issues |= device_issue_to_flags(result);
    // A wait for the first output that began before the switch no longer measures anything useful.
    first_output_.clear();
    // With nothing active no output is awaited, and the result changes neither the last issue nor
    // the permission.
    if (!any_active)
        return;
    switch_last_issue_ = device_issue_to_flags(result);
    keep_permission(result);
    await_output(result);
}

void mic_speaker_stats::on_output()
{
    const std::lock_guard lock(mutex_);
    first_output_.stop();
}

void mic_speaker_stats::record_issue(int32_t issue)
{
    const std::lock_guard lock(mutex_);
    counted_.issues |= device_issue_to_flags(issue);
}

mic_speaker_figures mic_speaker_stats::figures()
{
    const std::lock_guard lock(mutex_);
    mic_speaker_figures figures = counted_;
    // Joins the latest flags of three sources: 1 from the microphone and 4 from a switch give 5.
    figures.last_issue = mic_last_issue_ | speaker_last_issue_ | switch_last_issue_;
    figures.switch_duration = switch_.msec();
    figures.mic_start_duration = mic_start_.msec();
    figures.mic_stop_duration = mic_stop_.msec();
    figures.speaker_start_duration = speaker_start_.msec();
    figures.speaker_stop_duration = speaker_stop_.msec();
    figures.first_output_duration = first_output_.msec();
    return figures;
}
