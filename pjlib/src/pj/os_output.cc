/// Standard output that never makes anybody wait.

#include <pj/output.h>

#include <algorithm>
#include <climits>

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

/// Pipes and terminals say that they are ready, and make the writer wait all the same when others write too, or when
/// the text is longer than what is left. Through a way of one's own they don't, and the host's stays as it is.
/// Below 0 for other outputs, which are as ready as they say.
int open_own_way()
{
    struct stat output = {};
    if (fstat(STDOUT_FILENO, &output) != 0 || !(S_ISFIFO(output.st_mode) || S_ISCHR(output.st_mode)))
        return -1;
    return open("/proc/self/fd/1", O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
}

void write_what_fits(int descriptor, std::string_view text)
{
    // An output that is ready takes that much of a text without waiting.
    constexpr size_t PIECE = PIPE_BUF;
    pollfd output = {descriptor, POLLOUT, 0};
    while (!text.empty() && poll(&output, 1, 0) == 1 && output.revents == POLLOUT) {
        const ssize_t written = write(descriptor, text.data(), std::min(text.size(), PIECE));
        if (written <= 0)
            return;
        text.remove_prefix(static_cast<size_t>(written));
    }
}

}  // namespace

void pj_write_stdout(std::string_view text)
{
    const int own_way = open_own_way();
    write_what_fits(own_way < 0 ? STDOUT_FILENO : own_way, text);
    if (own_way >= 0)
        close(own_way);
}
