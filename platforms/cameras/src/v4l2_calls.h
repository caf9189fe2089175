#pragma once

/// What cameras need of the kernel. Tests have a kernel of their own.

#include <cerrno>
#include <cstdint>
#include <functional>
#include <string>

/// The functions return what the system calls of their names do; polling and closing need no other ones.
struct v4l2_calls {
    std::string folder;  ///< the cameras' nodes lie there, as "video0"
    std::function<int(const char* path)> open;
    std::function<int(int fd, unsigned long request, void* argument)> ioctl;
    std::function<void*(int fd, size_t length, uint32_t offset)> mmap;
    std::function<int(void* memory, size_t length)> munmap;

    /// 0, or the error.
    int control(int fd, unsigned long request, void* argument) const
    {
        while (ioctl(fd, request, argument) < 0) {
            if (errno != EINTR)
                return errno;
        }
        return 0;
    }
};

v4l2_calls kernel_v4l2_calls();
