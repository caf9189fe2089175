/*
 * Answers the V4L2 calls of code that takes them as v4l2_calls, from the cameras a test has
 * plugged in. Nodes are plain files in a temporary folder, so they can be listed and watched.
 * Opening one makes a pipe and returns its reading end, which becomes readable when make_picture()
 * has filled a buffer, so poll() works as on a camera. Buffers go from queued to filled, out
 * through VIDIOC_DQBUF and back through VIDIOC_QBUF. One mutex guards cameras and open files,
 * since tests and camera threads call at the same time.
 */
#pragma once

/// A kernel with cameras, for what asks the real one otherwise: a folder with their nodes, and the system calls on
/// them. Nobody has a camera where the tests run.

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <linux/videodev2.h>
#include <unistd.h>

#include "v4l2_calls.h"

struct kernel_format {
    uint32_t pixel_format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    std::vector<v4l2_fract> intervals = {};
    uint32_t stride = 0;  ///< bytes from row to row
};

struct kernel_camera {
    std::string card;
    std::string bus = "usb-0000:00:14.0-1";
    uint32_t caps = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
    std::vector<kernel_format> formats = {};
    std::optional<int32_t> orientation = {};
    bool has_ranges = false;  ///< of sizes up to those above, and of rates from 1 to 30
    int failure = 0;          ///< of whoever asks for its buffers
};

class stand_in_kernel {
public:
    stand_in_kernel()
    {
        // An array, because mkdtemp() writes the final name over the X's.
        char folder[] = "/tmp/cameras-XXXXXX";
        folder_ = mkdtemp(folder);
    }
    ~stand_in_kernel() { std::filesystem::remove_all(folder_); }

    v4l2_calls calls()
    {
        // The functions hold this, so the kernel must outlive whoever has them. The memory belongs
        // to the open file, which leaves munmap nothing to do.
        return {
            .folder = folder_,
            .open = [this](const char* path) { return open(path); },
            .ioctl = [this](int fd, unsigned long request, void* argument) { return ioctl(fd, request, argument); },
            .mmap = [this](int fd, size_t, uint32_t offset) { return buffer_memory(fd, offset); },
            .munmap = [](void*, size_t) { return 0; },
        };
    }

    void plug_in(const std::string& node, kernel_camera camera)
    {
        {
            const std::lock_guard lock(mutex_);
            // Comes before the file is made: whoever watches the folder may open the node at once
            // and would get ENOENT. A camera already at that node is replaced.
            cameras_[folder_ + "/" + node] = std::move(camera);
        }
        std::ofstream(folder_ + "/" + node);
    }

    void pull_out(const std::string& node)
    {
        {
            const std::lock_guard lock(mutex_);
            cameras_.erase(folder_ + "/" + node);
            for (auto& [fd, file] : files_) {
                // The file keeps its entry. Its closed pipe ends a poll(), and ioctl() then finds
                // no camera for the path and answers ENODEV.
                if (file.path == folder_ + "/" + node)
                    file.hang_up();
            }
        }
        // Comes last, so the camera is already gone when a watcher notices the change.
        std::filesystem::remove(folder_ + "/" + node);
    }

    /// The next free buffer gets these bytes. False when no camera wants one.
    bool make_picture(const std::vector<uint8_t>& bytes, uint32_t flags = 0)
    {
        const std::lock_guard lock(mutex_);
        for (auto& [fd, file] : files_) {
            if (!file.is_streaming || file.queued.empty())
                continue;
            const uint32_t index = file.queued.front();
            file.queued.erase(file.queued.begin());
            // Bytes of an earlier picture stay behind a shorter one; the size noted below tells
            // where the new one ends.
            std::memcpy(file.buffers[index].data(), bytes.data(), std::min(bytes.size(), BUFFER_SIZE));
            file.filled.push_back({index, static_cast<uint32_t>(bytes.size()), flags});
            // One byte in the pipe goes with one entry in filled, which take_buffer() relies on.
            return write(file.writer, "", 1) == 1;
        }
        return false;
    }

    bool is_streaming() const
    {
        const std::lock_guard lock(mutex_);
        return std::ranges::any_of(files_, [](const auto& entry) { return entry.second.is_streaming; });
    }

private:
    // Four bytes for each of 1280 x 720 pixels, 3,686,400 in all. Buffers have this size whatever
    // the format.
    static constexpr size_t BUFFER_SIZE = 1280 * 720 * 4;

    struct filled_buffer {
        uint32_t index;
        uint32_t size;
        uint32_t flags;
    };

    /// An open node; a pipe makes it known when there is a picture.
    struct open_file {
        std::string path;
        int reader = -1;  ///< whoever opened the node closes it
        int writer = -1;
        bool is_streaming = false;
        std::vector<std::vector<uint8_t>> buffers = {};
        std::vector<uint32_t> queued = {};
        std::vector<filled_buffer> filled = {};

        // With the only writing end closed, poll() reports a hang-up at the other end. The
        // exchange leaves -1, so a second call does nothing.
        void hang_up()
        {
            if (writer >= 0)
                close(std::exchange(writer, -1));
        }
    };

    int open(const char* path)
    {
        const std::lock_guard lock(mutex_);
        int ends[2];
        if (!cameras_.contains(path)) {
            errno = ENOENT;
            return -1;
        }
        // Non-blocking, so that no read or write on the pipe waits while the mutex is held.
        if (pipe2(ends, O_NONBLOCK | O_CLOEXEC) < 0)
            return -1;
        // The reader is closed without notice to this class, so pipe2() can return a number that
        // still has an entry here. Its writer would stay open if the entry were just overwritten.
        files_[ends[0]].hang_up();  // of an earlier file with that number
        files_[ends[0]] = {.path = path, .reader = ends[0], .writer = ends[1]};
        return ends[0];
    }

    void* buffer_memory(int fd, uint32_t offset)
    {
        const std::lock_guard lock(mutex_);
        // The offset is the buffer's index, as VIDIOC_QUERYBUF tells it. The pointer holds until
        // VIDIOC_REQBUFS replaces the buffers.
        return files_[fd].buffers[offset].data();
    }

    int ioctl(int fd, unsigned long request, void* argument)
    {
        const std::lock_guard lock(mutex_);
        open_file& file = files_[fd];
        const auto found = cameras_.find(file.path);
        // Looks the camera up by its path with each call, so pulling out or replacing it also
        // affects nodes opened before.
        const int error = found == cameras_.end() ? ENODEV : answer(file, found->second, request, argument);
        errno = error;
        // answer() returns 0 or an error number, which becomes -1 and errno as the system call has
        // it.
        return error ? -1 : 0;
    }

    static int answer(open_file& file, const kernel_camera& camera, unsigned long request, void* argument)
    {
        switch (request) {
            case VIDIOC_QUERYCAP:
                return describe(camera, static_cast<v4l2_capability*>(argument));
            case VIDIOC_G_CTRL:
                // A value of 0 is also a valid orientation, so only the error tells that the
                // camera has none.
                static_cast<v4l2_control*>(argument)->value = camera.orientation.value_or(0);
                return camera.orientation ? 0 : EINVAL;
            case VIDIOC_ENUM_FMT:
                return list(camera, static_cast<v4l2_fmtdesc*>(argument));
            case VIDIOC_ENUM_FRAMESIZES:
                return list(camera, static_cast<v4l2_frmsizeenum*>(argument));
            case VIDIOC_ENUM_FRAMEINTERVALS:
                return list(camera, static_cast<v4l2_frmivalenum*>(argument));
            case VIDIOC_S_FMT:
                return set_format(camera, &static_cast<v4l2_format*>(argument)->fmt.pix);
            case VIDIOC_S_PARM:
                // The rate can't be set, so a camera that starts here does so without it.
                return ENOTTY;
            case VIDIOC_REQBUFS:
                file.queued.clear();
                // Taking the filled buffers also empties the pipe; bytes left in it would announce
                // pictures that are gone.
                for (v4l2_buffer unused; take_buffer(file, &unused) == 0;)
                    ;
                // A count of 0 frees the buffers.
                file.buffers.assign(static_cast<v4l2_requestbuffers*>(argument)->count,
                                    std::vector<uint8_t>(BUFFER_SIZE));
                return camera.failure;
            case VIDIOC_QUERYBUF:
                static_cast<v4l2_buffer*>(argument)->length = BUFFER_SIZE;
                static_cast<v4l2_buffer*>(argument)->m.offset = static_cast<v4l2_buffer*>(argument)->index;
                return 0;
            case VIDIOC_QBUF:
                file.queued.push_back(static_cast<v4l2_buffer*>(argument)->index);
                return 0;
            case VIDIOC_DQBUF:
                return take_buffer(file, static_cast<v4l2_buffer*>(argument));
            case VIDIOC_STREAMON:
            case VIDIOC_STREAMOFF:
                // Queued and filled buffers stay as they are until the next VIDIOC_REQBUFS.
                file.is_streaming = request == VIDIOC_STREAMON;
                return 0;
            default:
                return ENOTTY;
        }
    }

    template <size_t SIZE>
    static void put_text(const std::string& text, __u8 (&field)[SIZE])
    {
        // Cuts after a number of bytes, not of characters. The last byte is never written and
        // stays the zero that describe() put there.
        std::memcpy(field, text.data(), std::min(text.size(), SIZE - 1));
    }

    static int describe(const kernel_camera& camera, v4l2_capability* out)
    {
        *out = {};
        put_text(camera.card, out->card);
        put_text(camera.bus, out->bus_info);
        out->device_caps = camera.caps;
        return 0;
    }

    /// Each pixel format once.
    static int list(const kernel_camera& camera, v4l2_fmtdesc* out)
    {
        std::vector<uint32_t> pixel_formats;
        for (const kernel_format& format : camera.formats) {
            if (std::ranges::find(pixel_formats, format.pixel_format) == pixel_formats.end())
                pixel_formats.push_back(format.pixel_format);
        }
        // EINVAL is how V4L2 ends a list, so callers count up until they get it.
        if (out->index >= pixel_formats.size())
            return EINVAL;
        out->pixelformat = pixel_formats[out->index];
        return 0;
    }

    static int list(const kernel_camera& camera, v4l2_frmsizeenum* out)
    {
        uint32_t index = out->index;
        for (const kernel_format& format : camera.formats) {
            // The index goes down only for the wanted pixel format, as || skips the rest for
            // others. With MJPEG, YUYV, YUYV and index 1 for YUYV, the first YUYV brings it to 0
            // and the second is the answer.
            if (format.pixel_format != out->pixel_format || index-- > 0)
                continue;
            if (camera.has_ranges) {
                out->type = V4L2_FRMSIZE_TYPE_STEPWISE;
                // Minimum, maximum and step of the width, then of the height.
                out->stepwise = {160, format.width, 16, 120, format.height, 8};
            } else {
                out->type = V4L2_FRMSIZE_TYPE_DISCRETE;
                out->discrete = {format.width, format.height};
            }
            return 0;
        }
        return EINVAL;
    }

    static int list(const kernel_camera& camera, v4l2_frmivalenum* out)
    {
        if (camera.has_ranges) {
            out->type = V4L2_FRMIVAL_TYPE_CONTINUOUS;
            // These are intervals, so the minimum of 1/30 s is the highest rate. One range says it
            // all, and only index 0 has an answer.
            out->stepwise = {{1, 30}, {1, 1}, {1, 1}};
            return out->index > 0 ? EINVAL : 0;
        }
        for (const kernel_format& format : camera.formats) {
            if (format.pixel_format != out->pixel_format || format.width != out->width || format.height != out->height)
                continue;
            if (out->index >= format.intervals.size())
                return EINVAL;
            out->type = V4L2_FRMIVAL_TYPE_DISCRETE;
            out->discrete = format.intervals[out->index];
            return 0;
        }
        return EINVAL;
    }

    /// Takes the first format in place of one that it doesn't know.
    static int set_format(const kernel_camera& camera, v4l2_pix_format* format)
    {
        const auto known = std::ranges::find_if(camera.formats, [&](const kernel_format& each) {
            return each.pixel_format == format->pixelformat && each.width == format->width &&
                   each.height == format->height;
        });
        // Succeeds either way, so the caller has to compare what it got. front() needs a camera
        // with at least one format.
        const kernel_format& taken = known == camera.formats.end() ? camera.formats.front() : *known;
        format->pixelformat = taken.pixel_format;
        format->width = taken.width;
        format->height = taken.height;
        // Stays 0 unless the test gave a stride; the caller then has to work out the row size.
        format->bytesperline = taken.stride;
        return 0;
    }

    static int take_buffer(open_file& file, v4l2_buffer* out)
    {
        char notice;
        // Reads one byte for each buffer taken, so the pipe is readable just as long as filled has
        // entries.
        if (file.filled.empty() || read(file.reader, &notice, 1) != 1)
            return EAGAIN;
        const filled_buffer taken = file.filled.front();
        file.filled.erase(file.filled.begin());
        out->index = taken.index;
        out->bytesused = taken.size;
        out->flags = taken.flags;
        return 0;
    }

    std::string folder_;
    mutable std::mutex mutex_;
    std::map<std::string, kernel_camera> cameras_;  ///< by their nodes
    // By the number of the reading end. Entries stay after the node is closed, until that number
    // is opened again.
    std::map<int, open_file> files_;
};
