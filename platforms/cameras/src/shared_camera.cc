/// The threads of open cameras.

#include "shared_camera.h"

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include <ko/thread.h>
#include <pj/log.h>
#include <pj/sync.h>
#include <pj/time_limit.h>

/// What a camera's thread and its users share. all_cameras().mutex guards it.
struct camera_run {
    // One reader's request for pictures. It is shared because start() waits for the answer in
    // is_started or error, while the camera's thread may already have taken it off the list.
    struct client {
        explicit client(std::shared_ptr<camera_reader> its_reader) : reader(std::move(its_reader)) {}

        const std::shared_ptr<camera_reader> reader;
        bool is_started = false;
        device_error error;  ///< why it could not be started
    };

    explicit camera_run(std::string camera_id) : id(std::move(camera_id)) {}

    const std::string id;
    // Starts at 1 for the user who creates the run; open() adds one for each that joins, and the
    // destructor of shared_camera takes one away. At 0 the camera's thread ends.
    int user_count = 1;
    bool is_open = false;
    // Once set it stays: a lost run is never revived, and the next open() starts another.
    device_error error;        ///< why it was not opened, or is lost
    camera* device = nullptr;  ///< the thread's; others only wake it
    std::vector<video_capability> capabilities;
    std::vector<std::shared_ptr<client>> clients;
    std::optional<video_capability> format;  ///< none: the camera stands still
};

namespace {

constexpr char SENDER[] = "shared_camera";
// These limit how long a user waits for the camera's thread. When the time is over the user gets
// DEVICE_TIMED_OUT, but the thread's work goes on.
constexpr std::chrono::milliseconds LONGEST_OPENING{5000};
constexpr std::chrono::milliseconds LONGEST_STEP{2000};
constexpr device_error NO_SUITABLE_FORMAT = {device_failure::NOT_USABLE, EINVAL, "No suitable format"};

struct camera_list {
    std::mutex mutex;
    std::condition_variable changed;
    /// By the camera's id; not those that are lost.
    std::map<std::string, std::shared_ptr<camera_run>> runs PJ_GUARDED_BY(mutex);
    /// By its id: what it had when it was opened last.
    std::map<std::string, std::vector<video_capability>> offered PJ_GUARDED_BY(mutex);
    std::weak_ptr<camera_system> system PJ_GUARDED_BY(mutex);  ///< whose cameras these are
};

/// Never destroyed: cameras may run until the process is gone.
camera_list& all_cameras()
{
    static auto& instance = *new camera_list;
    return instance;
}

/// The camera's thread looks at its run again.
void alert(const camera_run& run) PJ_UNDER(all_cameras().mutex)
{
    // The thread may be busy with the device or asleep on the condition variable, so both are
    // alerted. There is no device to wake before it is opened or once the run has ended.
    if (run.device)
        run.device->wake();
    all_cameras().changed.notify_all();
}

/// Whoever opens the camera from now on gets another run.
void forget(const camera_run& run) PJ_UNDER(all_cameras().mutex)
{
    // The id may belong to a newer run by now, which must stay. Hence the run itself is compared,
    // not just its id.
    const auto found = all_cameras().runs.find(run.id);
    if (found != all_cameras().runs.end() && found->second.get() == &run)
        all_cameras().runs.erase(found);
}

// Only takes the run out of the list. Users who have it keep it, see the error, and let go of it
// in their own time.
void lose(camera_run* run, const device_error& error) PJ_UNDER(all_cameras().mutex)
{
    log_device_error(error, SENDER, "Camera is lost");
    run->error = error;
    forget(*run);
}

// ---- the camera's thread; its functions hold the lock, and give it up while the camera works ----

/// Serves the one who wants the largest pictures, and as many as anybody.
const video_capability* choose_format(const camera_run& run)
{
    video_capability wanted;
    int32_t fps = 0;
    for (const auto& client : run.clients) {
        const video_capability& each = client->reader->wanted();
        if (video_capability_area(each) > video_capability_area(wanted))
            wanted = each;
        // The rate is gathered apart from the size: with 1280 x 720 at 15 and 640 x 360 at 30, the
        // camera is asked for 1280 x 720 at 30.
        fps = std::max(fps, each.fps);
    }
    wanted.fps = fps;
    return choose_capability(run.capabilities, wanted);
}

// Brings the camera to the format that serves the present clients best, or leaves it alone if it
// has that already. Gives up the lock while the device stops and starts, so the list of clients
// may be another one on return.
device_error change_format(camera_run* run, camera* device, std::unique_lock<std::mutex>* lock) PJ_UNCHECKED
{
    const video_capability* best = choose_format(*run);
    if (!best)
        return NO_SUITABLE_FORMAT;
    if (run->format == *best)
        return {};
    // The format is cleared before the lock goes, so that nobody takes the camera for running in
    // between. If starting fails it stays cleared.
    const bool was_running = std::exchange(run->format, std::nullopt).has_value();
    // Copied, because best points into the run, which is not to be read without the lock.
    const video_capability format = *best;

    lock->unlock();
    if (was_running)
        device->stop();
    const device_error error = device->start(format);
    lock->lock();
    if (!error)
        run->format = format;
    return error;
}

/// Gives the new clients their pictures, and the others theirs again.
void start_clients(camera_run* run, camera* device, std::unique_lock<std::mutex>* lock) PJ_UNDER(all_cameras().mutex)
{
    const auto is_new = [](const auto& client) { return !client->is_started; };
    std::vector<std::shared_ptr<camera_run::client>> starting;
    // Picked before change_format() gives up the lock. A client who arrives meanwhile is not among
    // them and gets its turn in the next round.
    std::ranges::copy_if(run->clients, std::back_inserter(starting), is_new);

    const device_error error = change_format(run, device, lock);
    // One that refuses what it offered makes other pictures now: whoever opens it anew learns which.
    const bool is_outdated = error.cause == device_failure::NOT_USABLE && starting.size() == run->clients.size();
    // The run is lost if the camera is gone, if it refuses while nobody but new clients is there,
    // or if it can't even be started again for the old ones. In other cases only the new clients
    // are turned away, and the next round restarts the camera for the rest if it was stopped.
    if (error.cause == device_failure::NOT_FOUND || is_outdated || (error && starting.empty()))
        lose(run, error);
    for (const auto& client : starting) {
        client->is_started = !error;
        client->error = error;
        if (error)
            std::erase(run->clients, client);
    }
    // Goes through the old clients too, since the newcomers may have changed the format for them.
    for (const auto& client : run->clients) {
        if (run->format && !client->reader->set_source(*run->format))
            client->error = NO_SUITABLE_FORMAT;
    }
    all_cameras().changed.notify_all();
}

void stop_camera(camera_run* run, camera* device, std::unique_lock<std::mutex>* lock) PJ_UNCHECKED
{
    lock->unlock();
    device->stop();
    lock->lock();
    // Cleared only after the device has stopped: shared_camera::stop() waits for this, and would
    // otherwise return while the camera is still running.
    run->format.reset();
    all_cameras().changed.notify_all();
}

void pass_on_picture(camera_run* run, camera* device, std::unique_lock<std::mutex>* lock) PJ_UNCHECKED
{
    // A copy, as users may add or remove clients while the lock is given up. It also keeps the
    // readers alive until they have the picture.
    const std::vector<std::shared_ptr<camera_run::client>> clients = run->clients;
    lock->unlock();
    std::span<const uint8_t> picture;
    const device_error error = device->next_picture(&picture);
    // Without a picture there may be no error either; then serve_clients() just looks at the run
    // again.
    if (!picture.empty()) {
        for (const auto& client : clients)
            client->reader->hand_over(picture);
    }
    if (error)
        device->stop();  // else it would be in use for whoever opens it anew
    lock->lock();
    if (error)
        lose(run, error);
}

// Decides anew in each round, because the steps give up the lock and the run may have changed
// meanwhile. It sleeps if the run is lost or idle, stops a camera without clients, starts it for
// new ones, and otherwise passes on one picture.
void serve_clients(camera_run* run, camera* device, std::unique_lock<std::mutex>* lock) PJ_UNDER(all_cameras().mutex)
{
    const auto is_started = [](const auto& client) { return client->is_started; };
    while (run->user_count > 0) {
        // The error has to be checked first: if opening failed, device is null, and the other
        // branches would use it. A lost run stays here until its last user has gone.
        if (run->error || (run->clients.empty() && !run->format))
            all_cameras().changed.wait(*lock);
        else if (run->clients.empty())
            stop_camera(run, device, lock);
        else if (!run->format || !std::ranges::all_of(run->clients, is_started))
            start_clients(run, device, lock);
        else
            pass_on_picture(run, device, lock);
    }
}

// The body of the camera's thread. It opens the camera without the lock, so that users of other
// cameras are not held up, then publishes the result and serves until no user is left. Its
// caller's pointer keeps the run alive even after it was forgotten.
void run_camera(const std::shared_ptr<camera_run>& run)
{
    ko_thread_register_if_needed("camera");
    const std::shared_ptr<camera_system> system = get_camera_system();
    std::unique_ptr<camera> device;
    const device_error error = system ? system->open(run->id, &device) : device_error_from_os(ENODEV);
    std::vector<video_capability> capabilities;
    if (device)
        capabilities = device->capabilities();

    std::unique_lock lock(all_cameras().mutex);
    // With another camera system the remembered formats belong to other cameras, even under equal
    // ids.
    if (all_cameras().system.lock() != system)
        all_cameras().offered.clear();
    all_cameras().system = system;
    all_cameras().offered[run->id] = capabilities;
    run->capabilities = std::move(capabilities);
    run->device = device.get();
    run->is_open = !error;
    if (error)
        lose(run.get(), error);
    all_cameras().changed.notify_all();
    serve_clients(run.get(), device.get(), &lock);
    // The lock has been held since the count was seen at 0, so nobody can join a run that is
    // ending.
    forget(*run);
    // The lock was declared after the device, so it is released first and the camera closes
    // without it. From then on alert() must not find the pointer.
    run->device = nullptr;
}

}  // namespace

// ---- its users ----

device_error shared_camera::open(const std::string& id, std::unique_ptr<shared_camera>* out)
{
    std::unique_lock lock(all_cameras().mutex);
    // For a new id this inserts an empty pointer. It is filled or erased again before the lock is
    // released, so other threads don't see it empty.
    std::shared_ptr<camera_run>& known = all_cameras().runs[id];
    if (known) {
        known->user_count++;
    } else {
        known = std::make_shared<camera_run>(id);
        if (!ko_thread_start_detached([run = known] { run_camera(run); })) {
            // Leaves the reference known dangling, so nothing may touch it before the return.
            all_cameras().runs.erase(id);
            return device_error_from_os(EAGAIN);
        }
    }
    // A copy of its own, since the entry behind the reference may be erased while the lock is
    // given up in the wait.
    const std::shared_ptr<camera_run> run = known;

    // Its end gives the camera up again.
    std::unique_ptr<shared_camera> user(new shared_camera(run));
    const bool in_time = pj_wait(all_cameras().changed, lock, pj_time_limit(LONGEST_OPENING),
                                 [&] { return run->is_open || run->error; });
    const device_error error = in_time ? run->error : DEVICE_TIMED_OUT;
    // Needed before the return: if the opening failed, user is destroyed here, and its destructor
    // takes the same mutex.
    lock.unlock();
    if (!error)
        *out = std::move(user);
    return error;
}

// Doesn't wait for the camera to close; the thread finds the lower count by itself once alerted.
shared_camera::~shared_camera()
{
    const std::lock_guard lock(all_cameras().mutex);
    run_->user_count--;
    alert(*run_);
}

std::vector<video_capability> shared_camera::capabilities() const
{
    const std::lock_guard lock(all_cameras().mutex);
    return run_->capabilities;
}

// Answers without opening the camera, from what run_camera() stored. The result is empty if the
// camera was not opened yet, or if the camera system has been replaced since.
std::vector<video_capability> shared_camera::known_capabilities(const std::string& id)
{
    const std::lock_guard lock(all_cameras().mutex);
    const auto known = all_cameras().offered.find(id);
    const bool is_current = all_cameras().system.lock() == get_camera_system();
    return is_current && known != all_cameras().offered.end() ? known->second : std::vector<video_capability>();
}

// Doesn't end a running camera: its users keep their run. The next open() starts a new one and
// learns the formats afresh.
void shared_camera::forget(const std::string& id)
{
    const std::lock_guard lock(all_cameras().mutex);
    all_cameras().runs.erase(id);
    all_cameras().offered.erase(id);
}

device_error shared_camera::start(const std::shared_ptr<camera_reader>& reader)
{
    const auto client = std::make_shared<camera_run::client>(reader);
    std::unique_lock lock(all_cameras().mutex);
    run_->clients.push_back(client);
    alert(*run_);
    // The camera's thread answers through the client. The run's error is watched as well, because
    // a lost run no longer looks at its clients.
    const bool in_time = pj_wait(all_cameras().changed, lock, pj_time_limit(LONGEST_STEP),
                                 [&] { return client->is_started || client->error || run_->error; });
    device_error error = DEVICE_TIMED_OUT;
    if (in_time)
        error = client->error ? client->error : run_->error;
    if (error && in_time)
        std::erase(run_->clients, client);
    return error;
}

device_error shared_camera::stop(const std::shared_ptr<camera_reader>& reader)
{
    // Comes before the removal, since pass_on_picture() works on a copy of the list and may still
    // hand this reader a picture afterwards.
    reader->end();
    std::unique_lock lock(all_cameras().mutex);
    std::erase_if(run_->clients, [&](const auto& client) { return client->reader == reader; });
    alert(*run_);
    // With two clients, the first to stop returns at once, as the list is not empty. The last one
    // waits until stop_camera() has cleared the format, or the camera is lost.
    const bool in_time = pj_wait(all_cameras().changed, lock, pj_time_limit(LONGEST_STEP),
                                 [&] { return !run_->format || !run_->clients.empty() || run_->error; });
    return in_time ? device_error() : DEVICE_TIMED_OUT;
}
