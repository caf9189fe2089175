/// The application's choice among the devices, and reports about their problems.

#include <utility>

#include <ko/device_manager.h>
#include <pj/log.h>
#include <pj/sync.h>

// Holds for each device type the selected id and, while another device stands in, the id that is
// missed, and tells the application's callbacks what to open. A change that opens devices holds
// selection_order_mutex_ until the callback returns, so openings follow one another.
// selection_mutex_ is taken inside it, for short looks at the fields. get_device_for_call does not
// take the first one, so what was read must be checked again after the second was released. Issue
// reports have a lock of their own.
static constexpr char SENDER[] = "device_manager_base";

// ---- the application's choice ----

void device_manager_base::set_audio_device_callback(audio_device_callback callback)
{
    const std::lock_guard lock(selection_mutex_);
    audio_device_callback_ = std::move(callback);
}

void device_manager_base::set_video_device_callback(video_device_callback callback)
{
    const std::lock_guard lock(selection_mutex_);
    video_device_callback_ = std::move(callback);
}

void device_manager_base::clear_audio_device_callback()
{
    // Waits for an opening in progress, so the old callback is not running any more when this
    // returns.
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
    std::unique_lock lock(selection_mutex_);
    // Both directions change under one lock, and |= runs the second choose even if the first has
    // found a difference.
    bool is_other = choose(DEVICE_AUDIO_CAPTURE, capture_id);
    is_other |= choose(DEVICE_AUDIO_PLAYBACK, playback_id);
    lock.unlock();
    // They may have gone while they were chosen.
    is_other |= get_device_for_call(DEVICE_AUDIO_CAPTURE) != capture_id;
    // Finds a loss that choose cannot see: choosing the selected headset again while it is gone is
    // no change, but get_device_for_call returns laptop, which must be opened.
    is_other |= get_device_for_call(DEVICE_AUDIO_PLAYBACK) != playback_id;
    return is_other ? open_selected(DEVICE_AUDIO_CAPTURE) : 0;
}

int32_t device_manager_base::set_selected_video_device(const std::string& id)
{
    const std::lock_guard order(selection_order_mutex_);
    return select(DEVICE_VIDEO_CAPTURE, id);
}

std::string device_manager_base::get_current_device_id(device_type type)
{
    if (type < DEVICE_AUDIO_CAPTURE || type >= DEVICE_NONE)
        return {};
    const std::lock_guard lock(selection_mutex_);
    return selections_[type].id;
}

/// Drivers ask under their own locks, which selections take too: this changes the selection without their order.
std::string device_manager_base::get_device_for_call(device_type type)
{
    const std::string selected = get_current_device_id(type);
    if (selected.empty() || get_device_info(selected, type).connected)
        return selected;
    // Asked without selection_mutex_, since the answer may need a table's lock, under which others
    // wait for selection_mutex_.
    const std::string stand_in = get_default_device(type);
    if (stand_in.empty() || stand_in == selected)
        return selected;

    PJ_LOG(3, SENDER, "Device %s is gone: %s stands in for it", selected.c_str(), stand_in.c_str());
    std::unique_lock lock(selection_mutex_);
    selection& current = selections_[type];
    if (current.id != selected)
        return current.id;  // the application has just chosen another one
    current.id = stand_in;
    // Only the first loss is kept: if headset gives way to laptop and laptop to monitor, headset
    // stays the missed one.
    if (current.missed_id.empty())
        current.missed_id = selected;
    lock.unlock();

    // Before it was missed, nobody would have noticed that it is back.
    const bool is_back = get_device_info(selected, type).connected;
    lock.lock();
    // The selection may have changed while the lock was open. choose also clears missed_id.
    if (is_back && current.missed_id == selected)
        choose(type, selected);
    return current.id;
}

bool device_manager_base::select_missed(device_type type, const std::string& id)
{
    const std::lock_guard order(selection_order_mutex_);
    std::unique_lock lock(selection_mutex_);
    if (selections_[type].missed_id != id)
        return false;
    lock.unlock();
    select(type, id);
    return true;
}

void device_manager_base::set_first_selection(const std::string& capture_id, const std::string& playback_id,
                                              const std::string& video_id)
{
    const std::lock_guard lock(selection_mutex_);
    choose(DEVICE_AUDIO_CAPTURE, capture_id);
    choose(DEVICE_AUDIO_PLAYBACK, playback_id);
    choose(DEVICE_VIDEO_CAPTURE, video_id);
}

void device_manager_base::select_if_none(device_type type, const std::string& id)
{
    const std::lock_guard order(selection_order_mutex_);
    if (get_current_device_id(type).empty())
        select(type, id);
}

void device_manager_base::select_again(device_type type, const std::string& id)
{
    const std::lock_guard order(selection_order_mutex_);
    // select would see the same id and open nothing, yet the device that came back needs a new
    // opening.
    if (get_current_device_id(type) == id)
        open_selected(type);
}

/// Many a desktop chooses its default device only when the one before is gone.
void device_manager_base::select_stand_in(device_type type)
{
    const std::lock_guard order(selection_order_mutex_);
    const std::string before = get_current_device_id(type);
    // Called for what it does to the selection. The id was read before it, so that the change
    // shows below.
    get_device_for_call(type);
    const std::string default_id = get_default_device(type);
    std::unique_lock lock(selection_mutex_);
    selection& current = selections_[type];
    if (!current.missed_id.empty() && !default_id.empty() && default_id != current.missed_id)
        current.id = default_id;
    const bool is_other = current.id != before;
    lock.unlock();
    if (is_other)
        open_selected(type);
}

bool device_manager_base::choose(device_type type, const std::string& id)
{
    // The caller holds selection_mutex_. The exchange clears missed_id even if the id is the same,
    // so choosing laptop while it stands in for headset makes it the real choice, though the
    // result is false.
    return std::exchange(selections_[type], selection{id, {}}).id != id;
}

int32_t device_manager_base::select(device_type type, const std::string& id)
{
    std::unique_lock lock(selection_mutex_);
    const bool is_other = choose(type, id);
    lock.unlock();
    return is_other ? open_selected(type) : 0;
}

/// The callback takes locks under which drivers ask for the selection: none of the manager's is held around it but the
/// one that keeps selections in order.
int32_t device_manager_base::open_selected(device_type type)
{
    std::unique_lock lock(selection_mutex_);
    const std::array selected = selections_;
    const audio_device_callback open_audio = audio_device_callback_;
    const video_device_callback open_video = video_device_callback_;
    lock.unlock();
    if (type == DEVICE_VIDEO_CAPTURE)
        return open_video ? open_video(selected[type].id) : 0;
    // Both directions are opened together, whichever changed; one without a device is passed as an
    // empty id.
    return open_audio ? open_audio(selected[DEVICE_AUDIO_CAPTURE].id, selected[DEVICE_AUDIO_PLAYBACK].id) : 0;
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
    // Held during the callback, so replacing it from another thread waits until a running report
    // is over.
    const std::lock_guard lock(status_mutex_);
    if (!device_status_callback_)
        return;
    PJ_LOG(3, SENDER, "Reporting device issue to callback");
    device_status_callback_(type, id, status, context);
}
