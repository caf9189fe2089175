#pragma once

/// The log file. Whoever logs may hold the engine's mutexes or be the host's main thread: the disk's own thread does
/// all that touches the file.

#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>

class log_file {
public:
    // ---- any thread; none of these waits for the disk ----

    /// The line has its own end already: lines stand apart in the file. What doesn't fit beside those that wait is
    /// counted.
    void write(std::string_view line);
    /// Where the file is opened from the next restart on, or when it isn't open.
    void set_path(std::string path);
    /// Empties the file, at the path that is set now.
    void restart();

    /// Waits until the disk has all lines, but not longer than that.
    void finish(std::chrono::milliseconds longest);

private:
    /// What is to be done: first `restarts`, then the lines.
    struct work {
        bool restarts = false;
        std::string lines;
        uint32_t left_out = 0;
    };

    void wake_up();
    void carry_out_next();
    void carry_out(const work& now, const std::string& path);
    bool open(const std::string& path, int flags);

    std::mutex mutex_;  ///< guards the next three
    std::string path_;
    work next_;
    bool is_posted_ = false;

    int file_ = -1;  ///< the thread's
};
