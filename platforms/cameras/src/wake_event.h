#pragma once

/// File descriptors: one that closes itself, and one that ends another thread's poll().

#include <utility>

#include <sys/eventfd.h>
#include <unistd.h>

class file_descriptor {
public:
    explicit file_descriptor(int fd = -1) : fd_(fd) {}
    file_descriptor(file_descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
    file_descriptor& operator=(file_descriptor&& other) noexcept
    {
        std::swap(fd_, other.fd_);
        return *this;
    }
    ~file_descriptor()
    {
        if (fd_ >= 0)
            close(fd_);
    }

    int get() const { return fd_; }
    explicit operator bool() const { return fd_ >= 0; }

private:
    int fd_;
};

class wake_event {
public:
    /// To be polled for POLLIN.
    int fd() const { return fd_.get(); }
    void set() { eventfd_write(fd_.get(), 1); }
    void clear()
    {
        eventfd_t count;
        eventfd_read(fd_.get(), &count);
    }

private:
    file_descriptor fd_{eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC)};
};
