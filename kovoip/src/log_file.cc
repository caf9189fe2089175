/// Writes the log file.

#include "log_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include <pj/disk.h>
#include <pj/file.h>
#include <pj/status.h>

#include "trace.h"

// Collects lines in memory on the callers' threads and writes them on the disk's thread. All that
// waits is merged into `next_`, and one posted job takes the whole of it, so a burst of lines
// costs few jobs.
static constexpr size_t MOST_WAITING = 4'000'000;  ///< bytes

void log_file::write(std::string_view line)
{
    const std::lock_guard lock(mutex_);
    // With 3,999,990 bytes waiting, a line of 10 still fits, while one of 11 is only counted.
    if (next_.lines.size() + line.size() > MOST_WAITING) {
        next_.left_out++;
        return;
    }
    // The note goes in front of the first line that fits again, which puts it where the gap is,
    // and the count starts over.
    if (const uint32_t left_out = std::exchange(next_.left_out, 0))
        next_.lines += std::to_string(left_out) + " lines were left out: the disk is slow\n\n";
    next_.lines.append(line) += '\n';
    wake_up();
}

void log_file::set_path(std::string path)
{
    const std::lock_guard lock(mutex_);
    path_ = std::move(path);
}

void log_file::restart()
{
    trace_output() << "Clean up voip log file " << std::endl;
    const std::lock_guard lock(mutex_);
    next_.restarts = true;
    next_.lines.clear();  // they would be gone at once
    wake_up();
}

/// With the mutex held.
void log_file::wake_up()
{
    // When the post fails the flag stays false, so the next line or restart tries again.
    if (!is_posted_)
        is_posted_ = pj_disk_post([this] { carry_out_next(); });
}

void log_file::finish(std::chrono::milliseconds longest)
{
    pj_disk_run(static_cast<uint32_t>(longest.count()), [] { return PJ_SUCCESS; });
}

// ---- the disk's thread ----

void log_file::carry_out_next()
{
    std::unique_lock lock(mutex_);
    // Cleared under the same lock that takes the work: a line that arrives later posts a new job
    // instead of relying on this one.
    is_posted_ = false;
    const work now = std::exchange(next_, {});
    const std::string path = path_;
    lock.unlock();
    carry_out(now, path);
}

void log_file::carry_out(const work& now, const std::string& path)
{
    if (now.restarts) {
        if (file_ >= 0)
            close(file_);
        // If this fails, `file_` is -1 and the lines below try once more, without emptying the
        // file.
        open(path, O_TRUNC);
    }
    if (now.lines.empty())
        return;
    if (file_ < 0) {
        trace_output() << "Open voip log file " << std::endl;
        if (!open(path, 0))
            return;
    }
    std::string_view rest = now.lines;
    while (!rest.empty()) {
        const ssize_t written = ::write(file_, rest.data(), rest.size());
        if (written < 0 && errno != EINTR)
            return;
        // After 10 of 25 bytes, 15 remain for the next round; an interrupted write counts as 0 and
        // is repeated.
        rest.remove_prefix(static_cast<size_t>(std::max<ssize_t>(written, 0)));
    }
}

/// The file has the addresses of both sides: only its owner may read it, and no child process of the host's gets it.
bool log_file::open(const std::string& path, int flags)
{
    file_ = pj_file_open_to_write(path.c_str(), O_WRONLY | O_APPEND | flags);
    return file_ >= 0;
}
