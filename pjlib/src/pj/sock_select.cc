/// Waits for a few sockets at once.

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

#include <pj/sock.h>
#include <pj/time_limit.h>

void PJ_FD_ZERO(pj_fd_set_t* set)
{
    set->count = 0;
    set->used = 0;
}

void PJ_FD_SET(pj_sock_t sock, pj_fd_set_t* set)
{
    if (PJ_FD_ISSET(sock, set))
        return;
    ++set->count;
    if (set->used < PJ_FD_SET_CAPACITY)
        set->sockets[set->used++] = sock;
}

void PJ_FD_CLR(pj_sock_t sock, pj_fd_set_t* set)
{
    pj_sock_t* end = set->sockets + set->used;
    pj_sock_t* found = std::find(set->sockets, end, sock);
    if (found == end)
        return;
    std::copy(found + 1, end, found);
    --set->used;
    --set->count;
}

bool PJ_FD_ISSET(pj_sock_t sock, const pj_fd_set_t* set)
{
    const pj_sock_t* end = set->sockets + set->used;
    return std::find(set->sockets, end, sock) != end;
}

size_t PJ_FD_COUNT(const pj_fd_set_t* set)
{
    return set->count;
}

/// poll() with a time-out that signals don't restart.
static int poll_until(pollfd* polled, nfds_t count, const pj_time_val* timeout)
{
    using namespace std::chrono;
    const pj_time_limit limit(timeout ? seconds(timeout->sec) + milliseconds(timeout->msec) : milliseconds(0));
    int ready;
    do {
        const nanoseconds stretch = limit.stretch();
        const timespec rest{duration_cast<seconds>(stretch).count(), (stretch % seconds(1)).count()};
        ready = ppoll(polled, count, timeout ? &rest : nullptr, nullptr);
    } while (ready == 0 ? limit.stretch() > nanoseconds::zero() : ready < 0 && errno == EINTR);
    return ready;
}

int pj_sock_select(int, pj_fd_set_t* read_set, pj_fd_set_t* write_set, pj_fd_set_t* exception_set,
                   const pj_time_val* timeout)
{
    // Not select(): it fails for descriptors above 1023, which a host process may well have reached.
    struct {
        pj_fd_set_t* set;
        short events;
    } const waits[] = {{read_set, POLLIN}, {write_set, POLLOUT}, {exception_set, POLLPRI}};

    pollfd polled[std::size(waits) * PJ_FD_SET_CAPACITY];
    nfds_t count = 0;
    for (const auto& wait : waits) {
        for (size_t i = 0; wait.set && i < wait.set->used; ++i)
            polled[count++] = {wait.set->sockets[i], wait.events, 0};
    }
    if (count == 0 && !timeout) {  // it would never return
        errno = EINVAL;
        return -1;
    }

    const int ready = poll_until(polled, count, timeout);
    if (ready < 0)
        return -1;
    if (std::any_of(polled, polled + count, [](const pollfd& entry) { return entry.revents & POLLNVAL; })) {
        errno = EBADF;
        return -1;
    }

    const pollfd* entry = polled;
    for (const auto& wait : waits) {
        if (!wait.set)
            continue;
        const size_t used = wait.set->used;
        PJ_FD_ZERO(wait.set);
        for (size_t i = 0; i < used; ++i, ++entry) {
            if (entry->revents)
                PJ_FD_SET(entry->fd, wait.set);
        }
    }
    return ready;
}
