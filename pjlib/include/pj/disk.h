#pragma once

/// What touches the disk during a call. A disk may stand still for seconds, and who writes may hold the call's mutexes
/// or carry its sound: so a thread of its own does the work, in the order in which it came.

#include <functional>

#include <pj/types.h>

/// Waits for nothing. False, and the work is not done, when the system has no thread left for it.
bool pj_disk_post(std::function<void()> work);
/// Returns the status of the work. PJ_ETIMEDOUT when it isn't done after `msec` of real time: it will be done later, so
/// it must own what it uses. Whoever comes after one who has waited in vain doesn't wait for a disk that still stands.
pj_status_t pj_disk_run(uint32_t msec, std::function<pj_status_t()> work);

/// A file that is only written. What can't be written is lost.
struct pj_disk_file;

/// `goes_on`: keeps what is there. Otherwise a new file takes the place of an old one, which others may still write.
/// nullptr when the system has no thread left.
pj_disk_file* pj_disk_file_open(const char* path, bool goes_on);
/// The data is written as a whole, or left out when too much waits. Takes memory from the heap seldom.
void pj_disk_file_write(pj_disk_file* file, const void* data, size_t size);
/// Once the disk has everything, and the file is closed, its record is freed.
void pj_disk_file_close(pj_disk_file* file);
