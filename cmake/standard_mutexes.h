#pragma once
#pragma GCC system_header  // so that nothing here is checked itself

/// Stands before every source where clang checks the lock rules (pj/sync.h): GCC's standard library tells it nothing of
/// mutexes and their guards. Each function here does what the library's own does, with the rule written down.

#include <pj/sync.h>

namespace std {
class PJ_MUTEX_TYPE mutex;
class PJ_MUTEX_TYPE recursive_mutex;
template <typename>
class PJ_GUARD_TYPE lock_guard;
template <typename>
class PJ_GUARD_TYPE unique_lock;
}  // namespace std

#include <bits/unique_lock.h>  // without <mutex>, which uses the guards at once

// clang-format off
#define GUARDS(type)                                                                                                   \
    template <> inline lock_guard<type>::lock_guard(type& m) PJ_LOCKS(m) : _M_device(m) { m.lock(); }                  \
    template <> inline lock_guard<type>::~lock_guard() PJ_UNLOCKS { _M_device.unlock(); }                            \
    template <> inline unique_lock<type>::unique_lock(type& m) PJ_LOCKS(m) : _M_device(&m), _M_owns(true) { m.lock(); } \
    template <> inline unique_lock<type>::~unique_lock() PJ_UNLOCKS { if (_M_owns) _M_device->unlock(); }            \
    template <> inline void unique_lock<type>::lock() PJ_LOCKS() { _M_device->lock(); _M_owns = true; }                \
    template <> inline void unique_lock<type>::unlock() PJ_UNLOCKS { _M_owns = false; _M_device->unlock(); }
// clang-format on

namespace std {
GUARDS(std::mutex)
}  // namespace std

#include <mutex>

namespace std {
GUARDS(std::recursive_mutex)
}  // namespace std

#undef GUARDS
