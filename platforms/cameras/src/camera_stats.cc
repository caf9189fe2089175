/// Counts what happens to the camera.

#include <ko/camera_stats.h>

#include <ko/device_issues.h>

namespace {

/// After an operation either the camera's first picture is awaited, or the end of its failure.
void await_outcome(int32_t status, longest_time* failure, longest_time* first_frame)
{
    // Only a success awaits a picture. After a failure its time runs on until end_failure(), when
    // the next operation begins.
    if (status == DEVICE_OKAY) {
        failure->clear();
        first_frame->start();
    } else {
        failure->start();
    }
}

}  // namespace

/// At the begin of each operation.
void camera_stats::end_failure()
{
    // Both are stopped whatever begins, since a failed start may be followed by a switch, and a
    // failed switch by a stop.
    start_failure_.stop();
    switch_failure_.stop();
}

void camera_stats::on_start_begin()
{
    const std::lock_guard lock(mutex_);
    start_.start();
    end_failure();
}

void camera_stats::on_start_done(int32_t status)
{
    const std::lock_guard lock(mutex_);
    start_.stop();
    await_outcome(status, &start_failure_, &first_frame_);
    // Replaced here, while `issues` gathers: after a failed start and then a good one, the failure
    // is still in `issues`, but `last_issue` tells of the good one.
    counted_.last_issue = device_status_to_flags(status);
    counted_.issues |= counted_.last_issue;
    // Any outcome but a refusal sets it, other failures included, and a later refusal doesn't take
    // it back.
    counted_.permission |= status != DEVICE_VIDEO_NOT_AUTHORISED;
}

void camera_stats::on_stop_begin()
{
    const std::lock_guard lock(mutex_);
    stop_.start();
    end_failure();
}

void camera_stats::on_stop_done(int32_t status)
{
    const std::lock_guard lock(mutex_);
    stop_.stop();
    // A failed stop goes into `issues` and the count, but leaves `last_issue` to starts and
    // switches.
    counted_.issues |= device_status_to_flags(status);
    if (status != DEVICE_OKAY)
        counted_.stop_failure_count++;
}

void camera_stats::on_switch_begin()
{
    const std::lock_guard lock(mutex_);
    switch_.start();
    // Counted at the begin, so failed switches are included, and those of a camera that stands
    // still.
    counted_.switch_count++;
    end_failure();
}

void camera_stats::on_switch_done(int32_t status, bool is_active)
{
    const std::lock_guard lock(mutex_);
    switch_.stop();
    await_outcome(status, &switch_failure_, &first_frame_);
    counted_.issues |= device_status_to_flags(status);
    // Choosing a camera while none is in use says nothing about the running one, so only `issues`
    // gets that status.
    if (is_active) {
        counted_.last_issue = device_status_to_flags(status);
        counted_.permission |= status != DEVICE_VIDEO_NOT_AUTHORISED;
    }
}

void camera_stats::on_frame()
{
    const std::lock_guard lock(mutex_);
    first_frame_.stop();
}

void camera_stats::record_issue(int32_t status)
{
    const std::lock_guard lock(mutex_);
    // For trouble between operations, such as a camera that falls silent; `last_issue` and
    // `permission` stay as they are.
    counted_.issues |= device_status_to_flags(status);
}

void camera_stats::set_formats(uint64_t formats)
{
    const std::lock_guard lock(mutex_);
    counted_.formats = formats;
}

camera_figures camera_stats::figures() const
{
    const std::lock_guard lock(mutex_);
    // Copied and completed under one lock, so that the counts and the times belong to the same
    // moment.
    camera_figures figures = counted_;
    figures.start_duration = start_.msec();
    figures.start_failure_duration = start_failure_.msec();
    figures.stop_duration = stop_.msec();
    figures.switch_duration = switch_.msec();
    figures.switch_failure_duration = switch_failure_.msec();
    figures.first_frame_duration = first_frame_.msec();
    return figures;
}
