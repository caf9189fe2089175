#pragma once

/// Files and directories. Paths are UTF-8. What is written can be read by the user alone.

#include <string_view>

#include <pj/types.h>

/// An open file. Its record lives in the pool that it was opened with; there is none before opening and after a
/// failure.
struct pj_file_t;

/// How a file is opened. Writing without PJ_O_APPEND begins with an empty file, for PJ_O_RDWR too.
enum pj_file_flags : uint32_t {
    PJ_O_RDONLY = 0x1101,
    PJ_O_WRONLY = 0x1102,
    PJ_O_RDWR = 0x1103,
    PJ_O_APPEND = 0x1108,  ///< together with writing: keeps what is there and begins behind it
};

enum pj_file_origin : int32_t {
    PJ_SEEK_SET = 0x1201,
    PJ_SEEK_CUR = 0x1202,
    PJ_SEEK_END = 0x1203,
};

/// Writing creates a missing file; reading alone needs an existing one.
pj_status_t pj_file_open(pj_pool_t* pool, const char* path, uint32_t flags, pj_file_t** out);
pj_status_t pj_file_close(pj_file_t* file);
/// Returns when the data has reached the disk.
pj_status_t pj_file_flush(pj_file_t* file);

/// `size` says how many bytes are wanted, then how many were transferred; -1 on failure. At the end of the file a read
/// succeeds with 0.
pj_status_t pj_file_read(pj_file_t* file, void* data, int64_t* size);
pj_status_t pj_file_write(pj_file_t* file, const void* data, int64_t* size);

pj_status_t pj_file_setpos(pj_file_t* file, int64_t offset, pj_file_origin origin);
/// `size` is -1 on failure.
pj_status_t pj_file_get_handle_size(pj_file_t* file, int64_t* size);

/// True for a file that can be opened for reading.
bool pj_file_exists(const char* path);
/// -1 when the file cannot be opened.
int64_t pj_file_size(const char* path);
pj_status_t pj_file_delete(const char* path);
/// Takes the place of a file that has the new name already, at once: others see the one or the other.
pj_status_t pj_file_rename(const char* path, const char* new_path);
/// Writes a file that has this content as a whole or isn't changed at all, even when the computer stops meanwhile.
pj_status_t pj_file_replace(const char* path, std::string_view content);

/// For those who write by themselves: a descriptor, or -1 with errno. The system's `flags` come on top of O_CREAT.
int pj_file_open_to_write(const char* path, int flags);

bool pj_directory_exists(const char* path);
/// The directory above it must exist.
pj_status_t pj_directory_create(const char* path);
