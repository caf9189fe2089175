/// The application's choice among the devices, and reports about their problems.

#include <utility>

#include <ko/device_manager.h>
#include <pj/log.h>
#include <pj/sync.h>

static constexpr char SENDER[] = "device_manager_base";

// ---- the application's choice ----

void device_manager_base::set_audio_device_callback(audio_device_callback callback)
{
    const std::lock_guard lock(audio_mutex_);
    audio_device_callback_ = std::move(callback);
}

void device_manager_base::set_video_device_callback(video_device_callback callback)
{
    const std::lock_guard lock(video_mutex_);
    video_device_callback_ = std::move(callback);
}

void device_manager_base::clear_audio_device_callback()
{
    const std::lock_guard order(selection_order_mutex_);
    set_audio_device_callback({});
}

void device_manager_base::clear_video_device_callback()
{
    const std::lock_guard order(selection_order_mutex_);
    set_video_device_callback({});
}

int32_t device_manager_base::set_selected_audio_devices(const std::string& capture_id, const std::string& playback_id)
{
    const std::lock_guard order(selection_order_mutex_);
    {
        const std::lock_guard lock(missed_mutex_);
        missed_ids_[DEVICE_AUDIO_CAPTURE].clear();
        missed_ids_[DEVICE_AUDIO_PLAYBACK].clear();
    }
    return select_audio(capture_id, playback_id);
}

int32_t device_manager_base::set_selected_video_device(const std::string& id)
{
    const std::lock_guard order(selection_order_mutex_);
    {
        const std::lock_guard lock(missed_mutex_);
        missed_ids_[DEVICE_VIDEO_CAPTURE].clear();
    }
    return select_video(id);
}

std::string device_manager_base::get_current_device_id(device_type type)
{
    if (type == DEVICE_VIDEO_CAPTURE) {
        const std::lock_guard lock(video_mutex_);
        return video_id_;
    }
    const std::lock_guard lock(audio_mutex_);
    return type == DEVICE_AUDIO_CAPTURE ? capture_id_ : type == DEVICE_AUDIO_PLAYBACK ? playback_id_ : std::string();
}

/// Drivers ask under their own locks, which selections take too: this changes the selection without their order.
std::string device_manager_base::get_device_for_call(device_type type)
{
    const std::string selected = get_current_device_id(type);
    if (selected.empty() || get_device_info(selected, type).connected)
        return selected;
    const std::string stand_in = get_default_device(type);
    if (stand_in.empty() || stand_in == selected)
        return selected;

    PJ_LOG(3, SENDER, "Device %s is gone: %s stands in for it", selected.c_str(), stand_in.c_str());
    {
        const std::lock_guard lock(type == DEVICE_VIDEO_CAPTURE ? video_mutex_ : audio_mutex_);
        std::string& current = type == DEVICE_VIDEO_CAPTURE   ? video_id_
                               : type == DEVICE_AUDIO_CAPTURE ? capture_id_
                                                              : playback_id_;
        if (current != selected)
            return current;  // the application has just chosen another one
        current = stand_in;
    }
    const std::lock_guard lock(missed_mutex_);
    if (missed_ids_[type].empty())
        missed_ids_[type] = selected;
    return stand_in;
}

bool device_manager_base::select_missed(device_type type, const std::string& id)
{
    const std::lock_guard order(selection_order_mutex_);
    {
        const std::lock_guard lock(missed_mutex_);
        if (missed_ids_[type] != id)
            return false;
        missed_ids_[type].clear();
    }
    select(type, id);
    return true;
}

void device_manager_base::set_first_selection(const std::string& capture_id, const std::string& playback_id,
                                              const std::string& video_id) PJ_UNCHECKED
{
    capture_id_ = capture_id;
    playback_id_ = playback_id;
    video_id_ = video_id;
}

void device_manager_base::select_if_none(device_type type, const std::string& id)
{
    const std::lock_guard order(selection_order_mutex_);
    if (!get_current_device_id(type).empty())
        return;
    select(type, id);
}

void device_manager_base::select(device_type type, const std::string& id)
{
    if (type == DEVICE_VIDEO_CAPTURE)
        select_video(id);
    else if (type == DEVICE_AUDIO_CAPTURE)
        select_audio(id, get_current_device_id(DEVICE_AUDIO_PLAYBACK));
    else
        select_audio(get_current_device_id(DEVICE_AUDIO_CAPTURE), id);
}

void device_manager_base::select_video_again(const std::string& id)
{
    const std::lock_guard order(selection_order_mutex_);
    std::unique_lock lock(video_mutex_);
    const video_device_callback callback = id == video_id_ ? video_device_callback_ : nullptr;
    lock.unlock();
    if (callback)
        callback(id);
}

/// The callback takes locks under which drivers ask for the selection: none of the manager's is held around it but the
/// one that keeps selections in order.
int32_t device_manager_base::select_audio(const std::string& capture_id, const std::string& playback_id)
{
    std::unique_lock lock(audio_mutex_);
    if (capture_id == capture_id_ && playback_id == playback_id_)
        return 0;
    capture_id_ = capture_id;
    playback_id_ = playback_id;
    const audio_device_callback callback = audio_device_callback_;
    lock.unlock();
    return callback ? callback(capture_id, playback_id) : 0;
}

int32_t device_manager_base::select_video(const std::string& id)
{
    std::unique_lock lock(video_mutex_);
    if (id == video_id_)
        return 0;
    video_id_ = id;
    const video_device_callback callback = video_device_callback_;
    lock.unlock();
    return callback ? callback(id) : 0;
}

// ---- problems ----

void device_manager_base::set_device_status_callback(device_status_callback callback)
{
    const std::lock_guard lock(status_mutex_);
    device_status_callback_ = std::move(callback);
}

void device_manager_base::report_device_issue(device_type type, const std::string& id, int32_t status, int32_t context)
{
    if (status == DEVICE_OKAY)
        return;

    PJ_LOG(4, SENDER, "Device %s is reported with status %d and context %d", id.c_str(), status, context);
    const std::lock_guard lock(status_mutex_);
    if (!device_status_callback_)
        return;
    PJ_LOG(3, SENDER, "Reporting device issue to callback");
    device_status_callback_(type, id, status, context);
}
