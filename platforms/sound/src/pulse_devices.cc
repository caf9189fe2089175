/// The sound server's microphones and speakers.

#include "pulse_devices.h"

#include <utility>

#include <ko/thread.h>

using namespace std::chrono_literals;

namespace {

// Mirrors the sound server's devices and reports what changes. On the library's thread, queries
// for server, sinks and sources follow one another, gather in answers_ and end in publish(). The
// thread in run() then compares latest_ with reported_ and calls the watcher, so the library never
// waits for a callback. Questions are answered from latest_. The library's lock guards the query,
// mutex_ the latest lists, report_mutex_ the callbacks; report_mutex_ is taken before mutex_,
// never after it.
constexpr auto LONGEST_WAIT = 2s;
// How long run() sleeps without news before it looks after the connection.
constexpr auto CONNECT_PERIOD = 1s;

/// Sinks and sources have the same fields under the same names.
template <class Info>
device_info make_device_info(const Info& info, device_type type)
{
    const char* bus = pa_proplist_gets(info.proplist, PA_PROP_DEVICE_BUS);
    device_info device;
    device.name = info.description;
    device.id = info.name;
    device.type = type;
    // Only a port that is known to be unplugged counts as not connected; no port, or one of
    // unknown state, passes.
    device.connected = !info.active_port || info.active_port->available != PA_PORT_AVAILABLE_NO;
    // The bus may be missing, and then the weight is 100 as for all but bluetooth.
    device.weight = bus && std::string_view(bus) == "bluetooth" ? 0 : 100;
    return device;
}

bool is_sound(device_type type)
{
    // Also guards the index into device_lists, which has entries for these two types alone.
    return type == DEVICE_AUDIO_CAPTURE || type == DEVICE_AUDIO_PLAYBACK;
}

}  // namespace

pulse_devices::pulse_devices(std::shared_ptr<pulse_connection> connection)
    : connection_(std::move(connection)), first_list_limit_(LONGEST_WAIT)
{
    connection_->listen([this](pa_context* context) { on_connection(context); });
    // Started last, when all that run() uses is in place; the listener above may already have been
    // called.
    thread_ = ko_thread_start([this] { run(); });
}

pulse_devices::~pulse_devices()
{
    {
        const std::lock_guard lock(mutex_);
        is_over_ = true;
    }
    changed_.notify_all();
    // Joined without mutex_, which run() needs to see is_over_. After this no report comes and
    // nobody renews the connection.
    if (thread_.joinable())
        thread_.join();

    // The listener goes before the subscription callback, as on_connection() would set that again.
    // The query is cancelled because its callback holds a bare pointer to this object.
    connection_->listen({});
    const pulse_connection::guard library(*connection_);
    pa_context_set_subscribe_callback(connection_->context(), nullptr, nullptr);
    if (operation_)
        pa_operation_cancel(operation_);
    keep_operation(nullptr);
}

// ---- what the server tells ----

void pulse_devices::on_connection(pa_context* context)
{
    // Answers of a former context never come. If is_querying_ stayed true, query() would wait for
    // them and ask nothing again.
    is_querying_ = is_outdated_ = false;
    // An empty list is news as well: all devices are reported as removed, and latest() stops
    // waiting.
    if (pa_context_get_state(context) != PA_CONTEXT_READY)
        return publish({});

    // Before the first query, so that no change falls between them.
    const auto on_event = [](pa_context* from, pa_subscription_event_type_t, uint32_t, void* self) {
        static_cast<pulse_devices*>(self)->query(from);
    };
    pa_context_set_subscribe_callback(context, on_event, this);
    const auto events = PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SERVER;
    // Only the handle is given up; the subscription itself stays in force.
    if (pa_operation* subscription =
            pa_context_subscribe(context, static_cast<pa_subscription_mask_t>(events), nullptr, nullptr))
        pa_operation_unref(subscription);
    query(context);
}

void pulse_devices::query(pa_context* context)
{
    // During a query an event just leaves a mark. Three events in that time lead to one more
    // round, which on_source() starts.
    is_outdated_ = is_querying_;
    if (is_querying_)
        return;
    is_querying_ = true;
    answers_ = {};
    keep_operation(pa_context_get_server_info(
        context,
        [](pa_context* from, const pa_server_info* server, void* self) {
            static_cast<pulse_devices*>(self)->on_server(from, server);
        },
        this));
}

void pulse_devices::on_server(pa_context* context, const pa_server_info* server)
{
    const auto text = [](const char* name) { return std::string(name ? name : ""); };
    // Null when the question failed; the defaults then stay empty and the chain goes on.
    if (server) {
        answers_[DEVICE_AUDIO_CAPTURE].default_id = text(server->default_source_name);
        answers_[DEVICE_AUDIO_PLAYBACK].default_id = text(server->default_sink_name);
    }
    keep_operation(pa_context_get_sink_info_list(
        context,
        [](pa_context* from, const pa_sink_info* sink, int is_last, void* self) {
            // The list comes one call per sink, then a last one without a sink. An error also sets
            // is_last, so null means the end in both cases.
            static_cast<pulse_devices*>(self)->on_sink(from, is_last ? nullptr : sink);
        },
        this));
}

void pulse_devices::on_sink(pa_context* context, const pa_sink_info* sink)
{
    if (sink) {
        answers_[DEVICE_AUDIO_PLAYBACK].devices[sink->name] = make_device_info(*sink, DEVICE_AUDIO_PLAYBACK);
        return;
    }
    keep_operation(pa_context_get_source_info_list(
        context,
        [](pa_context* from, const pa_source_info* source, int is_last, void* self) {
            static_cast<pulse_devices*>(self)->on_source(from, is_last ? nullptr : source);
        },
        this));
}

void pulse_devices::on_source(pa_context* context, const pa_source_info* source)
{
    if (source) {
        // A monitor source records what a speaker plays; only a source that monitors no sink is
        // taken for a microphone.
        const bool is_microphone = source->monitor_of_sink == PA_INVALID_INDEX;
        if (is_microphone)
            answers_[DEVICE_AUDIO_CAPTURE].devices[source->name] = make_device_info(*source, DEVICE_AUDIO_CAPTURE);
        return;
    }
    // Cleared before query() is called below, which would otherwise only leave its mark and
    // return.
    is_querying_ = false;
    publish(std::move(answers_));
    if (is_outdated_)
        query(context);
}

void pulse_devices::keep_operation(pa_operation* operation)
{
    if (operation_)
        pa_operation_unref(operation_);
    operation_ = operation;
}

void pulse_devices::publish(device_lists lists)
{
    // Without a microphone, a speaker's monitor is the default source.
    for (kind_of_device& kind : lists)
        if (!kind.devices.contains(kind.default_id))
            kind.default_id.clear();
    {
        const std::lock_guard lock(mutex_);
        latest_ = std::move(lists);
        // is_known_ stays true from now on, while run() takes has_news_ back each time.
        is_known_ = has_news_ = true;
    }
    changed_.notify_all();
}

// ---- reports ----

void pulse_devices::run()
{
    ko_thread_register_if_needed("sound_devices");
    std::unique_lock lock(mutex_);
    while (!is_over_) {
        pj_wait(changed_, lock, pj_time_limit(CONNECT_PERIOD),
                [this]() PJ_UNDER(mutex_) { return is_over_ || has_news_; });
        // Taken back before the report, so that news arriving meanwhile wakes the next round.
        const bool had_news = std::exchange(has_news_, false);
        lock.unlock();
        report_changes();
        // A failed attempt is news, and only the next round without news tries again, so a missing
        // server is asked about once a second.
        if (!had_news)  // a connection that fails at once is news, too
            connection_->renew_if_lost();
        lock.lock();
    }
}

void pulse_devices::report_changes()
{
    // Held during the callbacks, so stop_watching() returns only when none is running; a callback
    // must not start or stop watching itself.
    const std::lock_guard lock(report_mutex_);
    if (!callbacks_.device_changed)
        return;
    device_lists now = latest();
    for (const device_type type : {DEVICE_AUDIO_CAPTURE, DEVICE_AUDIO_PLAYBACK})
        report_changes(type, now[type]);
    reported_ = std::move(now);
}

// Compares by id, removed devices first. A change of volume alone reports nothing, since
// make_device_info() does not keep the volume.
void pulse_devices::report_changes(device_type type, const kind_of_device& now)
{
    const kind_of_device& before = reported_[type];
    for (const auto& [id, device] : before.devices)
        if (!now.devices.contains(id))
            callbacks_.device_changed(type, DEVICE_REMOVED, id);
    for (const auto& [id, device] : now.devices) {
        const auto known = before.devices.find(id);
        if (known == before.devices.end())
            callbacks_.device_changed(type, DEVICE_ADDED, id);
        else if (known->second != device)
            callbacks_.device_changed(type, DEVICE_UPDATED, id);
    }
    // The first devices come as added ones only.
    if (now.default_id != before.default_id && !now.default_id.empty() && !before.devices.empty())
        callbacks_.default_changed(type, now.default_id);
}

device_error pulse_devices::start_watching(device_list_callbacks callbacks)
{
    // An error does not end the start: the watcher is kept and hears of the devices once a server
    // is there.
    const device_error error = connection_->wait_until_ready(first_list_limit_);
    latest();  // waits for the list
    {
        const std::lock_guard lock(report_mutex_);
        callbacks_ = std::move(callbacks);
        // Emptied, so that a new watcher gets all present devices as added.
        reported_ = {};
    }
    // Runs on the caller's thread, after the lock is released. If run() was quicker, no difference
    // is left to report.
    report_changes();
    return error;
}

void pulse_devices::stop_watching()
{
    const std::lock_guard lock(report_mutex_);
    callbacks_ = {};
}

// ---- questions ----

/// Soon after the start, waits for the first list.
pulse_devices::device_lists pulse_devices::latest()
{
    std::unique_lock lock(mutex_);
    // The limit is set once, in the constructor, and does not begin anew with each question. When
    // it passes without an answer, the list is empty.
    pj_wait(changed_, lock, first_list_limit_, [this]() PJ_UNDER(mutex_) { return is_known_; });
    return latest_;
}

device_error pulse_devices::get_device_info(const std::string& id, device_type type, device_info* out)
{
    if (is_sound(type)) {
        const device_lists lists = latest();
        const auto found = lists[type].devices.find(id);
        if (found != lists[type].devices.end()) {
            *out = found->second;
            return {};
        }
    }
    // An unknown id and a type without sound end alike, and *out stays untouched.
    return device_error_from_pulse(PA_ERR_NOENTITY);
}

std::string pulse_devices::get_default_device(device_type type)
{
    return is_sound(type) ? latest()[type].default_id : std::string();
}
