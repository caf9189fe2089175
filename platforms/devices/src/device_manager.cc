/// The tables of the devices that exist, kept up to date by what the platform reports.

#include <array>
#include <map>
#include <utility>

#include <ko/device_manager.h>
#include <ko/thread.h>
#include <pj/log.h>
#include <pj/time.h>

namespace {

// Keeps one table of devices per type and answers the application's questions about them. Two
// platform lists, one for sound and one for cameras, send reports. A report about a device goes
// through its table, then the selection in the base class, and last the sink, so a listener sees
// the finished state. The base class decides what is selected and asks back here for details and
// defaults. A table's lock may be held while selection_mutex_ is taken, not the reverse.
constexpr char SENDER[] = "device_manager";

struct device_table {
    const char* name;  ///< for the log
    std::mutex mutex{};
    // The order by id is also the order of enumerate_devices and decides which device counts as
    // the first.
    std::map<std::string, device_info> devices{};  ///< by id
};

class device_manager : public device_manager_base {
public:
    device_manager(std::shared_ptr<platform_device_list> sound, std::shared_ptr<platform_device_list> cameras)
        : sound_(std::move(sound)), cameras_(std::move(cameras))
    {
    }
    /// No report reaches it afterwards.
    ~device_manager() override { stop_watching(); }

    void select_first(const std::string& capture_id, const std::string& playback_id, const std::string& video_id);

    device_error start_watching(device_event_sink sink) override;
    void stop_watching() override;
    std::vector<device_info> enumerate_devices(device_type type) override;
    std::string get_default_device(device_type type) override;
    device_info get_device_info(const std::string& id, device_type type) override;

private:
    platform_device_list* list_of(device_type type)
    {
        return type == DEVICE_VIDEO_CAPTURE ? cameras_.get() : sound_.get();
    }
    std::string platform_default(device_type type);
    void on_device_changed(device_type type, device_event_kind kind, const std::string& id);
    void update_table(device_type type, device_event_kind kind, const std::string& id);
    void keep(const std::string& id, device_type type);

    const std::shared_ptr<platform_device_list> sound_;
    const std::shared_ptr<platform_device_list> cameras_;
    device_event_sink sink_;  ///< set before the lists call
    /// Under their locks, those of the selection may be taken.
    std::array<device_table, 3> tables_ = {
        {{"audio_capture devices"}, {"audio_playback devices"}, {"video_capture device"}}};
};

bool is_in_tables(device_type type)
{
    return type >= DEVICE_AUDIO_CAPTURE && type < DEVICE_NONE;
}

/// When the platform names no default device, the first one is.
void make_first_the_default(std::vector<device_info>& devices, const std::string& default_id)
{
    PJ_LOG(2, SENDER, "[Stateful] No default device found with ID [%s]", default_id.c_str());
    if (devices.empty())
        return;
    devices.front().is_default = true;
    PJ_LOG(3, SENDER, "[Stateful] Assigning [%s] as the default device of type %d", devices.front().name.c_str(),
           devices.front().type);
}

// ---- the platform's reports ----

void device_manager::select_first(const std::string& capture_id, const std::string& playback_id,
                                  const std::string& video_id)
{
    const auto chosen = [this](const std::string& id, device_type type) {
        return id.empty() ? get_default_device(type) : id;
    };
    // Only records the choice, without calling a callback. On a new manager the camera table is
    // still empty, so an empty video_id stays empty until a camera is reported.
    set_first_selection(chosen(capture_id, DEVICE_AUDIO_CAPTURE), chosen(playback_id, DEVICE_AUDIO_PLAYBACK),
                        chosen(video_id, DEVICE_VIDEO_CAPTURE));
    // The chosen devices go into the tables at once, so they can be listed before anybody starts
    // watching.
    for (const device_type type : {DEVICE_AUDIO_PLAYBACK, DEVICE_AUDIO_CAPTURE, DEVICE_VIDEO_CAPTURE})
        if (const std::string id = get_current_device_id(type); !id.empty())
            keep(id, type);
}

device_error device_manager::start_watching(device_event_sink sink)
{
    ko_thread_register_if_needed();
    // sink_ has no lock of its own, so the lists are stopped before it is replaced.
    stop_watching();
    sink_ = std::move(sink);

    // A failure of one list does not keep the other from starting; when both fail, the cameras'
    // error is returned.
    device_error last;
    for (const auto& list : {sound_, cameras_}) {
        if (!list)
            continue;
        const device_error error = list->start_watching(
            {.device_changed = [this](device_type type, device_event_kind kind,
                                      const std::string& id) { on_device_changed(type, kind, id); },
             .default_changed =
                 [this](device_type type, const std::string& id) {
                     // A new default replaces the selection only while the chosen device is
                     // missed. The sink comes afterwards, so a listener that asks finds the
                     // result.
                     select_stand_in(type);
                     if (sink_)
                         sink_(type, DEVICE_UPDATED, id);
                 }});
        log_device_error(error, SENDER, "Failed to start device watching");
        if (error)
            last = error;
    }
    return last;
}

// The callbacks given to the lists hold a bare pointer to this manager, and the lists are shared
// and may outlive it, so this must run before it goes.
void device_manager::stop_watching()
{
    for (const auto& list : {sound_, cameras_})
        if (list)
            list->stop_watching();
}

void device_manager::on_device_changed(device_type type, device_event_kind kind, const std::string& id)
{
    if (!is_in_tables(type))
        return;
    PJ_LOG(4, SENDER, "Event Type: %d for %s.", kind, tables_[type].name);
    update_table(type, kind, id);
    // An update can count like an arrival: a headset that stayed known but was disconnected is
    // selected again once it is connected.
    const bool was_missed = kind != DEVICE_REMOVED && get_device_info(id, type).connected && select_missed(type, id);
    if (kind == DEVICE_ADDED) {
        // A missed device has just been opened by select_missed, and a second opening is avoided
        // here. Otherwise a device that stayed selected while it was gone needs a new opening.
        if (!was_missed)
            select_again(type, id);
        const std::string default_id = platform_default(type);
        // The first device of a kind becomes the selection: the platform's default if it names
        // one, else the one that has just come.
        select_if_none(type, default_id.empty() ? id : default_id);
    }
    // Cameras are left alone here: the loss of one does not move the selection to another.
    if (type != DEVICE_VIDEO_CAPTURE)
        select_stand_in(type);
    if (sink_)
        sink_(type, kind, id);
}

void device_manager::update_table(device_type type, device_event_kind kind, const std::string& id)
{
    device_table& table = tables_[type];
    const std::lock_guard lock(table.mutex);
    // An arrival of an id that is already in the table keeps its row, while an update replaces it.
    // get_device_info takes selection_mutex_ under the table's lock.
    if (kind == DEVICE_REMOVED)
        table.devices.erase(id);
    else if (kind == DEVICE_UPDATED || !table.devices.contains(id))
        table.devices[id] = get_device_info(id, type);

    // enumerate_devices relies on the stored flags of cameras, so one report renews them for all:
    // when b becomes the default, a must lose its mark.
    if (type == DEVICE_VIDEO_CAPTURE)
        for (const std::string default_id = platform_default(type); auto& [camera_id, camera] : table.devices)
            camera.is_default = camera_id == default_id;
}

void device_manager::keep(const std::string& id, device_type type)
{
    const std::lock_guard lock(tables_[type].mutex);
    tables_[type].devices[id] = get_device_info(id, type);
}

// ---- questions ----

std::vector<device_info> device_manager::enumerate_devices(device_type type)
{
    if (!is_in_tables(type))
        return {};

    ko_thread_register_if_needed();
    const pj_timestamp start = pj_now();
    // Asking get_default_device for cameras would come back to this method without end, so their
    // flags are taken from the table instead.
    const std::string default_id = type == DEVICE_VIDEO_CAPTURE ? std::string() : get_default_device(type);
    const std::string selected_id = get_current_device_id(type);

    std::vector<device_info> connected;
    bool has_default = false;
    {
        const std::lock_guard lock(tables_[type].mutex);
        // Copies, not references: the flags are set and the device is moved away without touching
        // the table.
        for (auto [id, device] : tables_[type].devices) {
            if (type != DEVICE_VIDEO_CAPTURE)
                device.is_default = id == default_id;
            device.is_selected = id == selected_id;
            has_default |= device.is_default;
            if (device.connected)
                connected.push_back(std::move(device));
        }
    }
    if (!has_default)
        make_first_the_default(connected, default_id);

    const uint32_t msec = pj_msec_since(start);
    if (connected.empty())
        PJ_LOG(4, SENDER, "Warning: empty device list, Type: %d, Time: %u ms", type, msec);
    else
        PJ_LOG(4, SENDER, "[Stateful] Number of Devices: %zu, Type: %d, Time: %u ms", connected.size(), type, msec);
    return connected;
}

std::string device_manager::get_default_device(device_type type)
{
    if (type != DEVICE_VIDEO_CAPTURE)
        return platform_default(type);
    // Goes through the list, so the first connected camera counts as the default when none is
    // marked.
    for (const device_info& camera : enumerate_devices(type))
        if (camera.is_default)
            return camera.id;
    return {};
}

std::string device_manager::platform_default(device_type type)
{
    platform_device_list* list = is_in_tables(type) ? list_of(type) : nullptr;
    return list ? list->get_default_device(type) : std::string();
}

device_info device_manager::get_device_info(const std::string& id, device_type type)
{
    device_info info;
    platform_device_list* list = is_in_tables(type) ? list_of(type) : nullptr;
    if (!list)
        return info;
    // The platform is asked each time, not the table, so the answer can be newer than the last
    // report. An error gives an info with default values.
    if (const device_error error = list->get_device_info(id, type, &info)) {
        log_device_error(error, SENDER, "Failed to get device info");
        return {};
    }
    info.is_default = id == list->get_default_device(type);
    // Takes selection_mutex_, so nobody may call this method while holding it.
    info.is_selected = id == get_current_device_id(type);
    return info;
}

}  // namespace

std::shared_ptr<device_manager_base> device_manager_create(std::shared_ptr<platform_device_list> sound,
                                                           std::shared_ptr<platform_device_list> cameras,
                                                           const std::string& capture_id,
                                                           const std::string& playback_id, const std::string& video_id)
{
    auto manager = std::make_shared<device_manager>(std::move(sound), std::move(cameras));
    manager->select_first(capture_id, playback_id, video_id);
    return manager;
}
