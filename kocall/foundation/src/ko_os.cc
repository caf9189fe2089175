/// Mutexes that know their order and their holder.

#include <algorithm>
#include <array>
#include <atomic>
#include <thread>

#include <ko/mutex.h>
#include <ko/os.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/sync.h>
#include <pj/thread.h>

// Wraps the library's mutexes with a process-wide table of slots, one per priority, that records
// the owning thread, its name and its lock count. A lock is checked against the table before it
// waits and counted once it has succeeded; an unlock is counted before the real mutex is released,
// so both change the record only while the mutex is held. Unordered mutexes bypass the table.
// Violations are logged and go to one error value, which keeps the first code until it is taken.
// The bounded wait for counters reports its timeout there too.
struct ko_mutex {
    pj_mutex_t* os_mutex = nullptr;
    int32_t slot = KO_MUTEX_UNORDERED;
    bool recursive = false;
};

namespace {

constexpr char SENDER[] = "ko_os";
constexpr auto relaxed = std::memory_order_relaxed;

using thread_name = std::array<char, 32>;

/// Who holds an ordered mutex. Only the holder changes this, and others only ask whether they are the holder
/// themselves, so relaxed access is enough. It lives here and not in the mutex, which may be destroyed while others
/// ask.
struct mutex_slot {
    std::atomic<const ko_mutex*> mutex{nullptr};  ///< none: the slot is free
    /// Not the thread's record: some threads have none, or get it while they hold the mutex.
    std::atomic<std::thread::id> owner;
    std::atomic<int32_t> count{0};  ///< how often the owner has locked it
    /// A copy: the owner's record may be gone when another thread logs it.
    std::array<std::atomic<char>, std::tuple_size_v<thread_name>> owner_name{};
};

std::array<mutex_slot, KO_MUTEX_SLOTS> slots;

std::atomic<int32_t> first_error{KO_FIRST_ERROR_NONE};

/// The slot that the mutex owns, or none.
mutex_slot* slot_of(const ko_mutex* mutex)
{
    // Tested first, since -1 would index in front of the table.
    if (mutex->slot == KO_MUTEX_UNORDERED)
        return nullptr;
    mutex_slot& slot = slots[mutex->slot];
    // The table has the last word: once the slot is freed or belongs to another mutex, this one
    // has none.
    return slot.mutex.load(relaxed) == mutex ? &slot : nullptr;
}

bool is_held_by_caller(const mutex_slot& slot)
{
    // A slot without an owner holds the default id, which no running thread has, so it never
    // matches.
    return slot.owner.load(relaxed) == std::this_thread::get_id();
}

bool is_held_by_caller(const ko_mutex* mutex)
{
    const mutex_slot* slot = mutex ? slot_of(mutex) : nullptr;
    return slot && is_held_by_caller(*slot);
}

void make_caller_owner(mutex_slot& slot)
{
    const pj_thread_t* record = pj_thread_this();
    const char* name = record ? pj_thread_get_name(record) : "NONE";
    size_t length = 0;
    // Stops after 31 characters, so that the terminator still fits into the 32.
    for (; name[length] && length + 1 < slot.owner_name.size(); ++length)
        slot.owner_name[length].store(name[length], relaxed);
    slot.owner_name[length].store('\0', relaxed);
    slot.owner.store(std::this_thread::get_id(), relaxed);
}

bool has_owner(const mutex_slot& slot)
{
    return slot.owner.load(relaxed) != std::thread::id();
}

thread_name owner_name(const mutex_slot& slot)
{
    // The other 28 characters are zero, so the text is terminated without an owner too.
    thread_name name{'N', 'O', 'N', 'E'};
    if (has_owner(slot))
        std::ranges::transform(slot.owner_name, name.begin(), [](const auto& letter) { return letter.load(relaxed); });
    return name;
}

// ---- the checks ----

/// slot_of() that reports an ordered mutex whose slot is not its own: one that is being destroyed.
mutex_slot* checked_slot_of(const ko_mutex* mutex)
{
    mutex_slot* slot = slot_of(mutex);
    if (!slot && mutex->slot != KO_MUTEX_UNORDERED) {
        PJ_LOG(1, SENDER, "check_locking_order wrong mutex %d", mutex->slot);
        ko_os_set_first_error(KO_FIRST_ERROR_WRONG_MUTEX);
    }
    return slot;
}

/// Reports a caller that takes a mutex, or gives up its last hold, while it holds one of a higher slot.
void check_order(const ko_mutex* mutex, ko_first_error violation)
{
    // Starts one past the mutex's own slot: for slot 2 it looks at slots 3 to 8, and for slot 8 at
    // none. The mutex must have a slot.
    const bool holds_higher = std::any_of(slots.begin() + mutex->slot + 1, slots.end(),
                                          [](const mutex_slot& higher) { return is_held_by_caller(higher); });
    if (!holds_higher)
        return;
    ko_mutex_dump_owners();
    PJ_LOG(1, SENDER, "check_locking_order wrong order for mutex %d", mutex->slot);
    ko_os_set_first_error(violation);
}

void check_lock(const ko_mutex* mutex, const mutex_slot& slot)
{
    // The order matters only for the first level. A thread that already holds a recursive mutex
    // doesn't wait to take it again, so that passes without a report.
    if (!is_held_by_caller(slot)) {
        check_order(mutex, KO_FIRST_ERROR_LOCK_ORDER);
    } else if (!mutex->recursive) {
        PJ_LOG(1, SENDER, "check_locking_order re-entrance into %d, recursive=%d", mutex->slot, mutex->recursive);
        ko_os_set_first_error(KO_FIRST_ERROR_LOCK_REENTERED);
    }
}

void count_lock(mutex_slot& slot)
{
    const int32_t count = slot.count.load(relaxed);
    // Only the first level records the owner; nested locks just raise the count. The caller
    // already has the real mutex, so no other holder writes here at the same time.
    if (count == 0)
        make_caller_owner(slot);
    slot.count.store(count + 1, relaxed);
}

/// Takes one level off the count. False when the caller does not hold the mutex.
bool count_unlock(const ko_mutex* mutex, mutex_slot& slot)
{
    if (!is_held_by_caller(slot)) {
        PJ_LOG(1, SENDER, "check_locking_order unlock %d locked from thread %s", mutex->slot,
               has_owner(slot) ? owner_name(slot).data() : "");
        ko_os_set_first_error(KO_FIRST_ERROR_NOT_OWNER);
        return false;
    }

    const int32_t count = slot.count.load(relaxed) - 1;
    slot.count.store(count, relaxed);
    // The owner is cleared while the real mutex is still held. Done after the release, it could
    // erase the entry of the thread that locks next.
    if (count == 0) {
        slot.owner.store({}, relaxed);
        // Inner levels are not tested, as the mutex stays held after them. A thread that holds
        // slots 1 and 3 is reported when it fully gives up 1 first.
        check_order(mutex, KO_FIRST_ERROR_UNLOCK_ORDER);
    }
    return true;
}

void free_slot(ko_mutex* mutex)
{
    mutex_slot& slot = slots[mutex->slot];
    const ko_mutex* owner_of_slot = slot.mutex.load(relaxed);
    if (owner_of_slot == mutex) {
        slot.owner.store({}, relaxed);
        slot.count.store(0, relaxed);
        // Comes after the resets, and its release order pairs with the acquire in claim_slot():
        // whoever claims the slot next finds no owner and a count of 0.
        slot.mutex.store(nullptr, std::memory_order_release);
    } else if (!owner_of_slot) {
        PJ_LOG(1, SENDER, "ko_mutex_destroy %d already destroyed", mutex->slot);
        ko_os_set_first_error(KO_FIRST_ERROR_DESTROYED_TWICE);
    } else {
        PJ_LOG(1, SENDER, "ko_mutex_destroy %d mismatch", mutex->slot);
        ko_os_set_first_error(KO_FIRST_ERROR_DESTROY_MISMATCH);
    }
    // Done in all three cases, so slot_of() gives none for this mutex from here on.
    mutex->slot = KO_MUTEX_UNORDERED;
}

void claim_slot(ko_mutex* mutex, int32_t priority)
{
    const ko_mutex* free = nullptr;
    // One atomic step decides between two creators of the same priority: one replaces null with
    // its mutex, the other goes on to the report and its mutex stays unordered.
    if (slots[priority].mutex.compare_exchange_strong(free, mutex, std::memory_order_acquire, relaxed)) {
        mutex->slot = priority;
        return;
    }
    PJ_LOG(1, SENDER, "ko_mutex_create %d already created", priority);
    ko_os_set_first_error(KO_FIRST_ERROR_SLOT_TAKEN);
}

}  // namespace

// ---- creation ----

pj_status_t ko_mutex_create(pj_pool_t* pool, const char* name, int type, int32_t priority, ko_mutex** out)
{
    if (!pool || !out)
        return pj_invalid_arg();
    auto* mutex = pj_pool_new<ko_mutex>(pool);
    if (!mutex)
        return PJ_ENOMEM;

    const pj_status_t status = pj_mutex_create(pool, name, type, &mutex->os_mutex);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_mutex_create");
        ko_os_set_first_error(KO_FIRST_ERROR_CREATE_FAILED);
        return status;
    }

    mutex->recursive = type == PJ_MUTEX_RECURSE;
    // A priority above the last slot is logged, a negative one is not; both leave the mutex
    // without a slot, and creation still succeeds.
    if (priority >= KO_MUTEX_SLOTS)
        PJ_LOG(1, SENDER, "ko_mutex_create priority %d > %d", priority, KO_MUTEX_SLOTS - 1);
    else if (priority >= 0)
        claim_slot(mutex, priority);
    *out = mutex;
    return PJ_SUCCESS;
}

pj_status_t ko_mutex_create_simple(pj_pool_t* pool, const char* name, int32_t priority, ko_mutex** out)
{
    return ko_mutex_create(pool, name, PJ_MUTEX_SIMPLE, priority, out);
}

pj_status_t ko_mutex_create_recursive(pj_pool_t* pool, const char* name, int32_t priority, ko_mutex** out)
{
    return ko_mutex_create(pool, name, PJ_MUTEX_RECURSE, priority, out);
}

pj_status_t ko_mutex_destroy(ko_mutex* mutex)
{
    if (!mutex)
        return pj_invalid_arg();

    const mutex_slot* slot = slot_of(mutex);
    // A count above 0 means that some thread still holds the mutex. This is only reported; the
    // destruction goes on.
    if (slot && slot->count.load(relaxed) != 0) {
        PJ_LOG(1, SENDER, "ko_mutex_destroy %d not unlocked n=%d, owner=%s", mutex->slot, slot->count.load(relaxed),
               owner_name(*slot).data());
        ko_os_set_first_error(KO_FIRST_ERROR_DESTROYED_LOCKED);
        ko_mutex_dump_owners();
    }

    const pj_status_t status = pj_mutex_destroy(mutex->os_mutex);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_mutex_destroy err=%d", status);
        ko_os_set_first_error(KO_FIRST_ERROR_DESTROY_FAILED);
    }
    // The slot is freed even when the real destroy failed, so that a later mutex of this priority
    // can claim it.
    if (mutex->slot != KO_MUTEX_UNORDERED)
        free_slot(mutex);
    return status;
}

// ---- locking ----

pj_status_t ko_mutex_lock(ko_mutex* mutex)
{
    if (!mutex)
        return pj_invalid_arg();

    mutex_slot* slot = checked_slot_of(mutex);
    // Checked before the wait: if the wrong order ends in a deadlock, the report has already been
    // made.
    if (slot)
        check_lock(mutex, *slot);

    const pj_status_t status = pj_mutex_lock(mutex->os_mutex);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_mutex_lock %d err=%d", mutex->slot, status);
        ko_os_set_first_error(KO_FIRST_ERROR_LOCK_FAILED);
        return status;
    }
    // Counted only after success, because until then the record may belong to another thread.
    if (slot)
        count_lock(*slot);
    return PJ_SUCCESS;
}

pj_status_t ko_mutex_trylock(ko_mutex* mutex)
{
    if (!mutex)
        return pj_invalid_arg();
    // No check of the order: who doesn't wait can't block anyone.
    const pj_status_t status = pj_mutex_trylock(mutex->os_mutex);
    // After a failed attempt the slot is left alone, since another thread may be its owner.
    mutex_slot* slot = status == PJ_SUCCESS ? checked_slot_of(mutex) : nullptr;
    // Counted like any other lock, so a later ko_mutex_lock() of a lower slot is still reported
    // while this one is held.
    if (slot)
        count_lock(*slot);
    return status;
}

pj_status_t ko_mutex_unlock(ko_mutex* mutex)
{
    if (!mutex)
        return pj_invalid_arg();
    mutex_slot* slot = checked_slot_of(mutex);
    // Leaves before the real unlock, so the mutex stays with its holder. An unordered mutex has no
    // slot and goes on without this test.
    if (slot && !count_unlock(mutex, *slot))
        return PJ_EBUG;

    const pj_status_t status = pj_mutex_unlock(mutex->os_mutex);
    if (status != PJ_SUCCESS) {
        PJ_LOG(1, SENDER, "ko_mutex_unlock %d err=%d", mutex->slot, status);
        ko_os_set_first_error(KO_FIRST_ERROR_UNLOCK_FAILED);
    }
    return status;
}

pj_status_t ko_mutex_unlock_all(ko_mutex* mutex, int32_t* depth)
{
    if (depth)
        *depth = 0;
    if (!mutex)
        return pj_invalid_arg();
    // Unordered mutexes end here too, as their holders are unknown. Past this point slot_of()
    // can't return null.
    if (!ko_mutex_assert_locked({mutex}))
        return PJ_EBUG;

    // Read once, because each unlock lowers the count: compared with the live value, a depth of 4
    // would stop after two levels.
    const int32_t levels = slot_of(mutex)->count.load(relaxed);
    for (int32_t level = 0; level < levels; ++level) {
        if (const pj_status_t status = ko_mutex_unlock(mutex); status != PJ_SUCCESS)
            return status;
        // Counts only completed levels, so after a failure it still tells how many were given up.
        if (depth)
            ++*depth;
    }
    return PJ_SUCCESS;
}

pj_status_t ko_mutex_lock_n(ko_mutex* mutex, int32_t depth)
{
    if (!mutex)
        return pj_invalid_arg();
    // A depth of 0 or less locks nothing. When a level fails, those taken before it stay locked.
    for (int32_t level = 0; level < depth; ++level) {
        if (const pj_status_t status = ko_mutex_lock(mutex); status != PJ_SUCCESS)
            return pj_invalid_arg(status);
    }
    return PJ_SUCCESS;
}

// ---- questions about holders ----

bool ko_mutex_is_held(const ko_mutex* mutex)
{
    return is_held_by_caller(mutex);
}

bool ko_mutex_assert_locked(std::initializer_list<const ko_mutex*> mutexes)
{
    // An empty list passes, and a null entry counts as not held.
    if (mutexes.size() == 0 ||
        std::ranges::any_of(mutexes, [](const ko_mutex* mutex) { return is_held_by_caller(mutex); }))
        return true;

    const ko_mutex* first = *mutexes.begin();
    PJ_LOG(1, SENDER, "mutexes %d... (total %zu) not locked", first ? first->slot : KO_MUTEX_UNORDERED, mutexes.size());
    ko_os_set_first_error(KO_FIRST_ERROR_NOT_LOCKED);
    return false;
}

bool ko_mutex_release_if_held(ko_mutex* mutex)
{
    if (!mutex) {
        pj_invalid_arg();
        return false;
    }
    // This also covers unordered mutexes, for which no holder is known: they are left as they are.
    if (!is_held_by_caller(mutex))
        return true;

    PJ_LOG(1, SENDER, "mutex %d locked %d times, unlocking...", mutex->slot, slot_of(mutex)->count.load(relaxed));
    ko_os_set_first_error(KO_FIRST_ERROR_STILL_HELD);
    // Each turn takes one level off the count, even when the real unlock fails, so the loop ends
    // once the count is 0 and the owner is cleared.
    while (is_held_by_caller(mutex))
        ko_mutex_unlock(mutex);
    return false;
}

void ko_mutex_dump_owners()
{
    // Other threads go on locking meanwhile, so the owner and count in a line may come from
    // different moments.
    for (size_t i = 0; i < slots.size(); ++i) {
        const mutex_slot& slot = slots[i];
        if (slot.mutex.load(relaxed))
            PJ_LOG(2, SENDER, "Mutex %zu: owner=%s, taken=%d", i, owner_name(slot).data(), slot.count.load(relaxed));
        else
            PJ_LOG(2, SENDER, "Mutex %zu: NULL", i);
    }
}

// ---- the first error, and the wait for counters ----

void ko_os_set_first_error(int32_t code)
{
    int32_t none = KO_FIRST_ERROR_NONE;
    // Succeeds only while no code is stored; otherwise the earlier one stays, also when two
    // threads report at once.
    first_error.compare_exchange_strong(none, code, relaxed);
}

int32_t ko_os_take_first_error()
{
    // Reads and clears in one step, so a code that another thread sets meanwhile can't be wiped
    // unread.
    return first_error.exchange(KO_FIRST_ERROR_NONE, relaxed);
}

uint32_t ko_os_wait_until_all_zero(std::initializer_list<const std::atomic<int32_t>*> counters, uint32_t timeout_ms)
{
    constexpr uint32_t STEP_MS = 16;
    const uint32_t total = static_cast<uint32_t>(counters.size());
    for (uint32_t tries = 0;; ++tries) {
        // Acquire pairs with the release order of whoever lowers a counter: a 0 seen here also
        // makes that thread's earlier writes visible.
        const auto busy = static_cast<uint32_t>(std::ranges::count_if(
            counters, [](const auto* counter) { return counter->load(std::memory_order_acquire) != 0; }));
        if (busy == 0)
            return 0;
        // The counters are read before the time is tested, so there is at least one look. 100 ms
        // gives 100 / 16 = 6: seven looks with six sleeps between them, about 96 ms. Below 16 ms
        // it doesn't sleep at all.
        if (tries == timeout_ms / STEP_MS) {
            PJ_LOG(1, SENDER, "ko_os_wait_until_all_zero timed out %u/%u", busy, total);
            ko_os_set_first_error(KO_FIRST_ERROR_WAIT_TIMED_OUT);
            return busy;
        }
        PJ_LOG(4, SENDER, "ko_os_wait_until_all_zero tries=%u", tries);
        pj_thread_sleep(STEP_MS);
    }
}
