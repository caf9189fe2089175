/// The kernel's list of watched sockets.

#include "pj/os_poll.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <limits>

#include <pj/status.h>
#include <pj/time_limit.h>

namespace {

/// Reports that one call takes from the kernel at most.
constexpr int MAX_REPORTS = 16;

/// epoll_wait() until the limit, or a signal.
int wait_until(int poller, epoll_event* events, int room, const pj_time_limit& limit)
{
    using namespace std::chrono;
    int count;
    // Asks the kernel at least once, so a limit that has already passed still collects what is
    // ready. A count of -1 ends the loop too, which lets a signal through to the caller.
    do {
        // Rounded up: 0.3 ms left becomes 1 ms, where 0 would make the loop spin until the limit.
        const int64_t stretch = ceil<milliseconds>(limit.stretch()).count();
        // An int of milliseconds holds less than 25 days. A longer stretch is cut, and the loop
        // waits again.
        const auto msec = static_cast<int>(std::min<int64_t>(stretch, std::numeric_limits<int>::max()));
        count = epoll_wait(poller, events, room, msec);
    } while (count == 0 && limit.stretch() > nanoseconds::zero());
    return count;
}

}  // namespace

pj_status_t pj_os_poll_create(int* poller)
{
    *poller = epoll_create1(EPOLL_CLOEXEC);
    return *poller == -1 ? pj_status_from_os(errno) : PJ_SUCCESS;
}

void pj_os_poll_destroy(int poller, int alarm)
{
    close(alarm);
    close(poller);
}

pj_status_t pj_os_poll_add_alarm(int poller, int* alarm)
{
    *alarm = eventfd(0, EFD_SEMAPHORE | EFD_NONBLOCK | EFD_CLOEXEC);
    epoll_event event = {};
    // Without EPOLLONESHOT the alarm goes on waking threads until it is lowered. The zeroed data
    // is what gives its reports token 0.
    event.events = EPOLLIN;
    if (*alarm == -1 || epoll_ctl(poller, EPOLL_CTL_ADD, *alarm, &event) == -1)
        return pj_status_from_os(errno);
    return PJ_SUCCESS;
}

void pj_os_poll_raise_alarm(int alarm)
{
    eventfd_write(alarm, 1);
}

void pj_os_poll_lower_alarm(int alarm)
{
    // In semaphore mode a read takes 1 off the counter: raised twice and lowered once, the alarm
    // stays up. At 0 the read fails at once, as the descriptor doesn't block.
    eventfd_t one;
    eventfd_read(alarm, &one);
}

pj_status_t pj_os_poll_add(int poller, pj_sock_t sock)
{
    epoll_event event = {};
    // Neither reading nor writing is asked for, but the kernel reports errors and hang-ups
    // unasked.
    event.events = EPOLLONESHOT;
    return epoll_ctl(poller, EPOLL_CTL_ADD, sock, &event) == -1 ? pj_status_from_os(errno) : PJ_SUCCESS;
}

void pj_os_poll_watch(int poller, pj_sock_t sock, uint32_t events, uint64_t token)
{
    epoll_event event = {};
    // One report disarms the socket, so the next one needs another call. The socket must already
    // be in the list, because EPOLL_CTL_MOD doesn't add it.
    event.events = EPOLLONESHOT;
    if (events & PJ_OS_POLL_READ)
        event.events |= EPOLLIN;
    if (events & PJ_OS_POLL_WRITE)
        event.events |= EPOLLOUT;
    event.data.u64 = token;
    epoll_ctl(poller, EPOLL_CTL_MOD, sock, &event);
}

void pj_os_poll_remove(int poller, pj_sock_t sock)
{
    epoll_ctl(poller, EPOLL_CTL_DEL, sock, nullptr);
}

int pj_os_poll_wait(int poller, pj_os_poll_report* reports, int room, const pj_time_val& timeout)
{
    const pj_time_limit limit(std::chrono::seconds(timeout.sec) + std::chrono::milliseconds(timeout.msec));
    epoll_event events[MAX_REPORTS];
    const int count = wait_until(poller, events, std::min(room, MAX_REPORTS), limit);
    if (count == -1)
        return errno == EINTR ? 0 : -pj_status_from_os(errno);

    for (int i = 0; i < count; ++i) {
        reports[i] = {events[i].data.u64, 0};
        // EPOLLIN together with EPOLLHUP gives 3, both bits, so a thread that waits to write hears
        // of the hang-up too.
        if (events[i].events & (EPOLLIN | EPOLLERR | EPOLLHUP))
            reports[i].events |= PJ_OS_POLL_READ;
        if (events[i].events & (EPOLLOUT | EPOLLERR | EPOLLHUP))
            reports[i].events |= PJ_OS_POLL_WRITE;
    }
    return count;
}
