/// Threads.

#include <pj/thread.h>

#include <atomic>
#include <cstdio>
#include <string>
#include <thread>

#include <gtest/gtest.h>

#include <pj/status.h>

#include "testing/test_pool.h"

namespace {

// Prints the address with %p, so the expected names follow however the platform writes a pointer.
std::string with_address(const char* prefix, const void* address)
{
    char text[64];
    std::snprintf(text, sizeof text, "%s%p", prefix, address);
    return text;
}

TEST(Thread, BearsItsNameAndKnowsItself)
{
    const test_pool pool;
    // Static, because proc is passed as a plain function pointer and can't capture.
    // pj_thread_create must have stored the handle here before proc compares it with its own.
    static pj_thread_t* thread;
    const auto proc = [](void* argument) {
        EXPECT_EQ(pj_thread_this(), thread);
        *static_cast<std::string*>(argument) = pj_thread_get_name(pj_thread_this());
        return 0;
    };
    const auto name_of = [&](const char* name) {
        std::string seen;
        EXPECT_EQ(pj_thread_create(pool, name, proc, &seen, 1, 0, &thread), PJ_SUCCESS);
        // The join ensures that proc has written `seen`, which lives in this call's frame, before
        // it is returned. `thread` keeps the old address afterwards for the comparisons below.
        EXPECT_EQ(pj_thread_join(thread), PJ_SUCCESS);
        EXPECT_EQ(pj_thread_destroy(thread), PJ_SUCCESS);
        return seen;
    };
    EXPECT_EQ(name_of("media"), "media");
    EXPECT_EQ(name_of("100%s%n"), "100%s%n");
    EXPECT_EQ(name_of("a name of more than thirty-one characters"), "a name of more than thirty-one ");
    // Needs a statement of its own: within one comparison, `thread` might be read before name_of
    // has set it.
    const std::string marked = name_of("clock%p");
    EXPECT_EQ(marked, with_address("clock", thread));
    const std::string unnamed = name_of(nullptr);
    EXPECT_EQ(unnamed, with_address("thr", thread));
}

TEST(Thread, FromOutsideRegistersOnce)
{
    std::thread([] {
        EXPECT_EQ(pj_thread_this(), nullptr);
        // 30 characters are kept whole. With 31 the name isn't cut, as pj_thread_create does, but
        // gives way to one made of "thr" and an address.
        const std::string fits(30, 'n'), too_long(31, 'n');
        pj_thread_desc desc;
        pj_thread_t* thread = nullptr;
        ASSERT_EQ(pj_thread_register(fits.c_str(), &desc, &thread), PJ_SUCCESS);
        EXPECT_EQ(pj_thread_this(), thread);
        EXPECT_EQ(pj_thread_get_name(thread), fits);
        ASSERT_EQ(pj_thread_register(too_long.c_str(), &desc, &thread), PJ_SUCCESS);
        EXPECT_EQ(std::string(pj_thread_get_name(thread)).substr(0, 5), "thr0x");
    }).join();
}

TEST(Thread, IsJoinedByAnyoneButItself)
{
    const test_pool pool;
    pj_thread_t* thread = nullptr;
    const auto proc = [](void*) {
        // Waiting for itself would never end, so the call must return an error instead.
        EXPECT_EQ(pj_thread_join(pj_thread_this()), PJ_ECANCELLED);
        return 0;
    };
    ASSERT_EQ(pj_thread_create(pool, nullptr, proc, nullptr, 0, 0, &thread), PJ_SUCCESS);
    std::thread other([=] { EXPECT_EQ(pj_thread_join(thread), PJ_SUCCESS); });
    EXPECT_EQ(pj_thread_join(thread), PJ_SUCCESS);
    // Both joins must be over before the handle is destroyed.
    other.join();
    EXPECT_EQ(pj_thread_destroy(thread), PJ_SUCCESS);
}

TEST(Thread, GivenUpIsNotJoined)
{
    // Static, so that it outlives a thread that can't be joined and may still be in notify_all
    // when the test ends.
    static std::atomic<bool> ended{false};
    const auto proc = [](void*) {
        ended = true;
        ended.notify_all();
        return 0;
    };
    const test_pool pool;
    pj_thread_t* thread = nullptr;
    ASSERT_EQ(pj_thread_create(pool, nullptr, proc, nullptr, 0, 0, &thread), PJ_SUCCESS);
    EXPECT_EQ(pj_thread_destroy(thread), PJ_SUCCESS);
    EXPECT_EQ(pj_thread_join(thread), PJ_EINVALIDOP);
    // Stands in for the join: the pool isn't released before proc has set the flag.
    ended.wait(false);
}

TEST(Thread, RefusedPriorityIsNoFailure)
{
    // A thread of its own, so the changed priority ends with it and doesn't touch the test runner.
    std::thread([] {
        pj_thread_desc desc;
        pj_thread_t* thread = nullptr;
        ASSERT_EQ(pj_thread_register(nullptr, &desc, &thread), PJ_SUCCESS);
        for (const int prio : {-15, pj_thread_get_prio_max()})
            EXPECT_EQ(pj_thread_set_prio(thread, prio), PJ_SUCCESS);
        EXPECT_EQ(pj_thread_set_prio(thread, 16), PJ_EINVAL);
    }).join();
}

}  // namespace
