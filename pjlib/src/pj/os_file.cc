/// Files.

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <string>

#include <pj/file.h>
#include <pj/pool.h>
#include <pj/status.h>

struct pj_file_t {
    int fd = -1;
};

namespace {

// Each flag carries these bits; the others say what is wanted.
constexpr uint32_t FLAG_MARK = 0x1100;
constexpr uint32_t READING = PJ_O_RDONLY & ~FLAG_MARK;
constexpr uint32_t WRITING = PJ_O_WRONLY & ~FLAG_MARK;
constexpr uint32_t APPENDING = PJ_O_APPEND & ~FLAG_MARK;

/// Status of a call that returns -1 on failure.
pj_status_t status_of(int64_t result)
{
    return result >= 0 ? PJ_SUCCESS : pj_status_from_os(errno);
}

/// The platform's form of the flags, or -1 when they make no sense.
int open_mode(uint32_t flags)
{
    if (flags & WRITING)
        return (flags & APPENDING ? 0 : O_TRUNC) | (flags & READING ? O_RDWR : O_WRONLY);
    return flags == PJ_O_RDONLY ? O_RDONLY : -1;
}

/// The descriptor, or -1 with errno. A directory is no file.
int open_file(const char* path, int mode)
{
    const bool writes = (mode & O_ACCMODE) != O_RDONLY;
    const int fd = writes ? pj_file_open_to_write(path, mode) : open(path, mode | O_CLOEXEC);
    struct stat info;
    if (fd >= 0 && fstat(fd, &info) == 0 && S_ISDIR(info.st_mode)) {
        close(fd);
        errno = EISDIR;
        return -1;
    }
    return fd;
}

/// Calls `step` until `size` bytes are through or nothing more comes.
template <class Step>
pj_status_t transfer(int64_t* size, Step step)
{
    int64_t done = 0;
    while (done < *size) {
        const ssize_t count = step(done, static_cast<size_t>(*size - done));
        if (count == 0)
            break;
        if (count > 0) {
            done += count;
        } else if (errno != EINTR) {
            *size = -1;
            return pj_status_from_os(errno);
        }
    }
    *size = done;
    return PJ_SUCCESS;
}

int64_t size_of(int fd)
{
    struct stat info;
    return fstat(fd, &info) == 0 ? info.st_size : -1;
}

}  // namespace

// ---- open files ----

pj_status_t pj_file_open(pj_pool_t* pool, const char* path, uint32_t flags, pj_file_t** out)
{
    if (!pool || !path || !out)
        return pj_invalid_arg();

    *out = nullptr;
    const int mode = open_mode(flags);
    if (mode < 0)
        return PJ_EINVAL;
    auto* file = pj_pool_new<pj_file_t>(pool);
    if (!file)
        return PJ_ENOMEM;
    file->fd = open_file(path, mode);
    if (file->fd < 0)
        return pj_status_from_os(errno);

    if (flags & APPENDING) {
        const pj_status_t status = pj_file_setpos(file, 0, PJ_SEEK_END);
        if (status != PJ_SUCCESS) {
            pj_file_close(file);
            return status;
        }
    }
    *out = file;
    return PJ_SUCCESS;
}

pj_status_t pj_file_close(pj_file_t* file)
{
    if (!file)
        return pj_invalid_arg();

    const int result = close(file->fd);
    file->fd = -1;
    return status_of(result);
}

pj_status_t pj_file_flush(pj_file_t* file)
{
    return file ? status_of(fsync(file->fd)) : pj_invalid_arg();
}

pj_status_t pj_file_read(pj_file_t* file, void* data, int64_t* size)
{
    if (!file || !data || !size || *size < 0)
        return pj_invalid_arg();
    return transfer(size,
                    [&](int64_t done, size_t rest) { return read(file->fd, static_cast<char*>(data) + done, rest); });
}

pj_status_t pj_file_write(pj_file_t* file, const void* data, int64_t* size)
{
    if (!file || !data || !size || *size < 0)
        return pj_invalid_arg();
    return transfer(
        size, [&](int64_t done, size_t rest) { return write(file->fd, static_cast<const char*>(data) + done, rest); });
}

pj_status_t pj_file_setpos(pj_file_t* file, int64_t offset, pj_file_origin origin)
{
    if (!file)
        return pj_invalid_arg();

    switch (origin) {
        case PJ_SEEK_SET:
            return status_of(lseek(file->fd, offset, SEEK_SET));
        case PJ_SEEK_CUR:
            return status_of(lseek(file->fd, offset, SEEK_CUR));
        case PJ_SEEK_END:
            return status_of(lseek(file->fd, offset, SEEK_END));
    }
    return PJ_EINVAL;
}

pj_status_t pj_file_get_handle_size(pj_file_t* file, int64_t* size)
{
    if (!file || !size)
        return pj_invalid_arg();
    *size = size_of(file->fd);
    return status_of(*size);
}

// ---- by path ----

bool pj_file_exists(const char* path)
{
    return pj_file_size(path) >= 0;
}

int64_t pj_file_size(const char* path)
{
    if (!path) {
        pj_invalid_arg();
        return -1;
    }
    // Without O_NONBLOCK a named pipe would hold up the caller.
    const int fd = open_file(path, O_RDONLY | O_NONBLOCK);
    if (fd < 0)
        return -1;
    const int64_t size = size_of(fd);
    close(fd);
    return size;
}

pj_status_t pj_file_delete(const char* path)
{
    return path ? status_of(unlink(path)) : pj_invalid_arg();
}

pj_status_t pj_file_rename(const char* path, const char* new_path)
{
    return path && new_path ? status_of(std::rename(path, new_path)) : pj_invalid_arg();
}

pj_status_t pj_file_replace(const char* path, std::string_view content)
{
    if (!path)
        return pj_invalid_arg();
    // Other processes may do the same at the same time.
    const std::string new_path = std::string(path) + "." + std::to_string(getpid()) + ".new";
    pj_file_t file{open_file(new_path.c_str(), O_WRONLY | O_TRUNC)};
    if (file.fd < 0)
        return pj_status_from_os(errno);
    auto size = static_cast<int64_t>(content.size());
    pj_status_t status = pj_file_write(&file, content.data(), &size);
    if (!status)
        status = pj_file_flush(&file);  // else a stop of the computer could leave the new name with no content
    const pj_status_t closing = pj_file_close(&file);
    if (status || closing)
        return status ? status : closing;
    return pj_file_rename(new_path.c_str(), path);
}

int pj_file_open_to_write(const char* path, int flags)
{
    flags |= O_CREAT | O_CLOEXEC;
    int fd = open(path, flags | O_NOFOLLOW, 0600);
    struct stat info;
    // The user's own link leads where he wants it; somebody else's could lead to any file of his.
    if (fd < 0 && errno == ELOOP && lstat(path, &info) == 0 && (info.st_uid == geteuid() || info.st_uid == 0))
        fd = open(path, flags, 0600);
    // An earlier version may have left it open to all. Devices and pipes stay as they are.
    if (fd >= 0 && fstat(fd, &info) == 0 && S_ISREG(info.st_mode) && (info.st_mode & 0077))
        fchmod(fd, info.st_mode & 0700);
    return fd;
}

bool pj_directory_exists(const char* path)
{
    if (!path) {
        pj_invalid_arg();
        return false;
    }
    struct stat info;
    return stat(path, &info) == 0 && S_ISDIR(info.st_mode);
}

pj_status_t pj_directory_create(const char* path)
{
    return path ? status_of(mkdir(path, 0700)) : pj_invalid_arg();
}
