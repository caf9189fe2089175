#pragma once

/// The device manager: which devices there are, which of them the application has chosen, and whom to tell about
/// changes and problems.

#include <array>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <ko/device_info.h>
#include <ko/device_issues.h>
#include <ko/device_list.h>
#include <pj/sync.h>

/// What needs no platform. Any thread may call it, but not its callbacks.
class device_manager_base {
public:
    using audio_device_callback = std::function<int32_t(const std::string& capture_id, const std::string& playback_id)>;
    using video_device_callback = std::function<int32_t(const std::string& id)>;
    using device_status_callback =
        std::function<void(device_type type, const std::string& id, int32_t status, int32_t context)>;
    using device_event_sink = std::function<void(device_type type, device_event_kind kind, const std::string& id)>;

    virtual ~device_manager_base() = default;

    // ---- the application's choice ----

    /// These switch the devices of a call that runs. When one is cleared, it doesn't run any more.
    void set_audio_device_callback(audio_device_callback callback);
    void clear_audio_device_callback();
    void set_video_device_callback(video_device_callback callback);
    void clear_video_device_callback();

    /// Both return what the callback did. 0 without one, and when nothing changes.
    int32_t set_selected_audio_devices(const std::string& capture_id, const std::string& playback_id);
    int32_t set_selected_video_device(const std::string& id);
    std::string get_current_device_id(device_type type);
    /// The same for a call. While the selected device is gone, the default one is selected in its place, until that
    /// device is back.
    std::string get_device_for_call(device_type type);

    // ---- problems ----

    void set_device_status_callback(device_status_callback callback);
    void clear_device_status_callback() { set_device_status_callback({}); }
    /// For drivers. `status` is a device_issue, `context` a device_issue_context.
    void report_device_issue(device_type type, const std::string& id, int32_t status, int32_t context);

    // ---- what there is ----

    /// When it returns, the devices that exist were reported to `sink`. An error says why there are none yet.
    virtual device_error start_watching(device_event_sink sink) = 0;
    virtual void stop_watching() = 0;
    /// Those that are connected.
    virtual std::vector<device_info> enumerate_devices(device_type type) = 0;
    virtual std::string get_default_device(device_type type) = 0;
    /// An empty record when the platform doesn't know it.
    virtual device_info get_device_info(const std::string& id, device_type type) = 0;

protected:
    /// Before the manager is shared with other threads.
    void set_first_selection(const std::string& capture_id, const std::string& playback_id,
                             const std::string& video_id);
    /// When nothing is selected. A call that runs gets it too.
    void select_if_none(device_type type, const std::string& id);
    /// A call that runs gets the default device while the selected one is gone, whichever that is.
    void select_stand_in(device_type type);
    /// The selected device was gone and is back: a call that runs opens it at once.
    void select_again(device_type type, const std::string& id);
    /// A device is there: when a call had to begin without it, it is selected again. False when none had to.
    bool select_missed(device_type type, const std::string& id);

private:
    struct selection {
        std::string id;
        std::string missed_id;  ///< the application's choice, while `id` stands in for it
    };

    /// Whether that is another one than before.
    bool choose(device_type type, const std::string& id) PJ_UNDER(selection_mutex_);
    int32_t select(device_type type, const std::string& id);
    /// In a call that runs.
    int32_t open_selected(device_type type);

    /// Held while a selection changes and its callback runs: what was chosen last is also opened last. Taken before the
    /// next one.
    std::mutex selection_order_mutex_;
    std::mutex selection_mutex_;
    std::array<selection, 3> selections_ PJ_GUARDED_BY(selection_mutex_);  ///< by type
    audio_device_callback audio_device_callback_ PJ_GUARDED_BY(selection_mutex_);
    video_device_callback video_device_callback_ PJ_GUARDED_BY(selection_mutex_);
    std::mutex status_mutex_;  ///< held while it runs
    device_status_callback device_status_callback_ PJ_GUARDED_BY(status_mutex_);
};

/// Either list may be missing. An empty id stands for the default device.
std::shared_ptr<device_manager_base> device_manager_create(std::shared_ptr<platform_device_list> sound,
                                                           std::shared_ptr<platform_device_list> cameras,
                                                           const std::string& capture_id = {},
                                                           const std::string& playback_id = {},
                                                           const std::string& video_id = {});

/// Here the media framework's devices find the manager. Set before the first call, and never destroyed.
using platform_device_manager_factory = std::function<std::shared_ptr<device_manager_base>()>;
void set_platform_device_manager_factory(platform_device_manager_factory factory);
/// None without a factory.
std::shared_ptr<device_manager_base> get_platform_device_manager();
