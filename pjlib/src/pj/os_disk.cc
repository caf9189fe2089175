/// The thread that works for whoever can't wait for a disk, and its files.

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <system_error>
#include <thread>
#include <utility>

#include <pj/disk.h>
#include <pj/file.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/thread.h>

namespace {

// One queue and one thread: work is done one piece at a time in the order it was posted, and the
// files below rely on that.
class disk_thread {
public:
    /// Somebody has waited in vain, and nothing was done since.
    std::atomic<bool> is_stuck{false};

    // Starts the thread with the first work. If that fails the work is refused, and the next post
    // tries again.
    bool post(std::function<void()> work)
    {
        const std::lock_guard lock(mutex_);
        if (!is_running_ && !(is_running_ = start()))
            return false;
        waiting_.push_back(std::move(work));
        changed_.notify_one();
        return true;
    }

private:
    bool start()
    try {
        std::thread([this] { run(); }).detach();
        return true;
    } catch (const std::system_error&) {
        return false;
    }

    void run()
    {
        // May live on this stack because the loop never ends.
        pj_thread_desc desc;
        pj_thread_t* thread = nullptr;
        pj_thread_register("disk", &desc, &thread);
        std::unique_lock lock(mutex_);
        while (true) {
            changed_.wait(lock, [this]() PJ_UNDER(mutex_) { return !waiting_.empty(); });
            std::function<void()> work = std::move(waiting_.front());
            waiting_.pop_front();
            // The work runs without the mutex, so others can post meanwhile, and so can the work
            // itself.
            lock.unlock();
            work();
            // Frees what the work had captured now, outside the mutex. Otherwise it would live
            // until the next work arrives.
            work = nullptr;
            is_stuck = false;
            lock.lock();
        }
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::function<void()>> waiting_ PJ_GUARDED_BY(mutex_);
    bool is_running_ PJ_GUARDED_BY(mutex_) = false;
};

/// Never destroyed: the thread runs until the process is gone.
disk_thread& disk()
{
    static disk_thread& the_thread = *new disk_thread;
    return the_thread;
}

constexpr size_t MOST_WAITING = 256 * 1024;  ///< bytes of a file
// Smaller amounts wait for more text or for the close.
constexpr size_t WORTH_WRITING = 4096;

}  // namespace

bool pj_disk_post(std::function<void()> work)
{
    return disk().post(std::move(work));
}

// After a timeout the work stays queued or goes on running, so it must not refer to anything that
// ends with the caller.
pj_status_t pj_disk_run(uint32_t msec, std::function<pj_status_t()> work)
{
    // Disks don't go by the engine's clock, which tests move.
    const auto task = std::make_shared<std::packaged_task<pj_status_t()>>(std::move(work));
    // The task is shared because std::function needs something that can be copied, which a
    // packaged_task can't.
    std::future<pj_status_t> result = task->get_future();
    if (!pj_disk_post([task] { (*task)(); }))
        return PJ_ETOOMANY;
    const auto is_done_after = [&](uint32_t longest) {
        return result.wait_for(std::chrono::milliseconds(longest)) == std::future_status::ready;
    };
    // While the thread is stuck, further callers look once and leave instead of each waiting the
    // full time.
    if (!is_done_after(disk().is_stuck ? 0 : msec)) {
        disk().is_stuck = true;
        // The thread may have finished between the timeout and the line above, and its own reset
        // of the flag would then have been overwritten.
        if (!is_done_after(0))
            return PJ_ETIMEDOUT;
        disk().is_stuck = false;  // the thread was through before it was told
    }
    return result.get();
}

// ---- files ----

struct pj_disk_file {
    explicit pj_disk_file(const char* its_path) : path(its_path) {}

    const std::string path;

    std::mutex mutex;
    std::string waiting PJ_GUARDED_BY(mutex);
    bool is_posted PJ_GUARDED_BY(mutex) = false;

    // The thread's

    int fd = -1;
    std::string writing;  ///< keeps its memory for the next time

    void open(bool goes_on);
    void write();
};

void pj_disk_file::open(bool goes_on)
{
    // Removes the old file so that appending starts with an empty one.
    if (!goes_on)
        unlink(path.c_str());
    fd = pj_file_open_to_write(path.c_str(), O_WRONLY | O_APPEND);
}

void pj_disk_file::write()
{
    {
        const std::lock_guard lock(mutex);
        // Reset before the writing starts, so text that arrives during it can post the next round.
        is_posted = false;
        writing.clear();
        // Only the swap needs the mutex; the slow writing happens after it, so pj_disk_file_write
        // doesn't wait for the disk. The emptied buffer goes to the callers with its memory.
        std::swap(writing, waiting);
    }
    std::string_view rest = writing;
    while (fd >= 0 && !rest.empty()) {
        const ssize_t written = ::write(fd, rest.data(), rest.size());
        // An interrupted call counts as 0 bytes and is repeated. After any other error the rest of
        // this text is dropped.
        if (written < 0 && errno != EINTR)
            return;
        rest.remove_prefix(static_cast<size_t>(std::max<ssize_t>(written, 0)));
    }
}

// Returns before the file is open. Writes are posted later and so run after the opening; a failure
// to open isn't reported here.
pj_disk_file* pj_disk_file_open(const char* path, bool goes_on)
{
    auto file = std::make_unique<pj_disk_file>(path);
    if (!pj_disk_post([=, opened = file.get()] { opened->open(goes_on); }))
        return nullptr;
    return file.release();
}

void pj_disk_file_write(pj_disk_file* file, const void* data, size_t size)
{
    const std::lock_guard lock(file->mutex);
    // What would exceed the limit is dropped as a whole, so no piece is cut in the middle.
    if (file->waiting.size() + size > MOST_WAITING)
        return;
    file->waiting.append(static_cast<const char*>(data), size);
    // At most one write is queued for a file at a time. If the post fails the flag stays false,
    // and the next call tries again.
    if (file->waiting.size() >= WORTH_WRITING && !file->is_posted)
        file->is_posted = pj_disk_post([=] { file->write(); });
}

// Runs after all work posted earlier for this file, writes what is still waiting and then deletes
// it. The caller must not use the file after this call.
void pj_disk_file_close(pj_disk_file* file)
{
    pj_disk_post([=] {
        file->write();
        if (file->fd >= 0)
            close(file->fd);
        delete file;
    });
}
