/// The kernel's own calls.

#include "v4l2_calls.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>

// Binds each entry to the system call of its name. Nodes are opened with O_NONBLOCK, so asking for
// a picture that isn't ready fails with EAGAIN instead of waiting.
v4l2_calls kernel_v4l2_calls()
{
    return {
        .folder = "/dev",
        .open = [](const char* path) { return ::open(path, O_RDWR | O_NONBLOCK | O_CLOEXEC); },
        .ioctl = [](int fd, unsigned long request, void* argument) { return ::ioctl(fd, request, argument); },
        .mmap = [](int fd, size_t length,
                   uint32_t offset) { return ::mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, fd, offset); },
        .munmap = [](void* memory, size_t length) { return ::munmap(memory, length); },
    };
}
