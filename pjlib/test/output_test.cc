/// Standard output that nobody reads.

#include <pj/output.h>

#include <chrono>
#include <csignal>
#include <future>
#include <string>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pty.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

/// Several threads print more than any output keeps. True when they got to their end.
bool can_print_without_reader(int reader, int output)
{
    // Keeps the real standard output, as the descriptor is replaced for the whole process.
    const int before = dup(STDOUT_FILENO);
    dup2(output, STDOUT_FILENO);
    close(output);
    const auto print = [] {
        // Lines of 1 to 97 bytes, about 490 kB from each thread.
        for (int i = 0; i < 10'000; i++)
            pj_write_stdout(std::string(i % 97, 'x') + "\n");
    };
    std::future<void> printers[] = {std::async(std::launch::async, print), std::async(std::launch::async, print)};
    bool have_ended = true;
    for (std::future<void>& printer : printers)
        have_ended &= printer.wait_for(std::chrono::seconds(5)) == std::future_status::ready;
    close(reader);  // lets those go who wait
    // The real output may return only after both threads have ended, or their remaining lines
    // would land in it.
    for (std::future<void>& printer : printers)
        printer.wait();
    dup2(before, STDOUT_FILENO);
    close(before);
    return have_ended;
}

TEST(Output, MakesNobodyWait)
{
    // Once the reader is closed, a write raises this signal, which would end the process by
    // default.
    std::signal(SIGPIPE, SIG_IGN);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    EXPECT_TRUE(can_print_without_reader(ends[0], ends[1])) << "a pipe";
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    EXPECT_TRUE(can_print_without_reader(ends[0], ends[1])) << "a socket";
    ASSERT_EQ(openpty(&ends[0], &ends[1], nullptr, nullptr, nullptr), 0);
    EXPECT_TRUE(can_print_without_reader(ends[0], ends[1])) << "a terminal";
}

}  // namespace
