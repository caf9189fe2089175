/// Threads of the host.

#include <ko/thread.h>

#include <string>
#include <thread>

#include <gtest/gtest.h>

#include <pj/log.h>
#include <pj/thread.h>

namespace {

// Registers a thread that PJ didn't start, twice: the first call must log the thread count, the
// second must keep the same descriptor and log nothing.
TEST(ExternalThread, RegistersOnce)
{
    // Static, because the log callback is a plain function pointer and its lambda can't capture.
    static std::string logged;
    const pj_log_func writer = pj_log_get_log_func();
    pj_log_set_log_func([](int, const char* text, int) { logged += text; });

    std::thread([] {
        EXPECT_EQ(ko_thread_register_if_needed(), PJ_SUCCESS);
        const pj_thread_t* thread = pj_thread_this();
        ASSERT_NE(thread, nullptr);
        EXPECT_NE(logged.find("Number of external threads now: "), std::string::npos);

        // Dropping the first message lets the last check see only the second call.
        logged.clear();
        EXPECT_EQ(ko_thread_register_if_needed(), PJ_SUCCESS);
        EXPECT_EQ(pj_thread_this(), thread);
        EXPECT_EQ(logged, "");
    }).join();

    pj_log_set_log_func(writer);
}

}  // namespace
