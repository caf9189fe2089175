/// Standard output that never makes anybody wait.

#include <pj/output.h>

#include <algorithm>
#include <climits>

#include <poll.h>
#include <unistd.h>

void pj_write_stdout(std::string_view text)
{
    // An output that is ready takes that much of a text without waiting.
    constexpr size_t PIECE = PIPE_BUF;
    pollfd output = {STDOUT_FILENO, POLLOUT, 0};
    while (!text.empty() && poll(&output, 1, 0) == 1 && output.revents == POLLOUT) {
        const ssize_t written = write(STDOUT_FILENO, text.data(), std::min(text.size(), PIECE));
        if (written <= 0)
            return;
        text.remove_prefix(static_cast<size_t>(written));
    }
}
