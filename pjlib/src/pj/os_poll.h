#pragma once

/// The kernel's list of watched sockets, below the I/O queue.
///
/// The list keeps no socket open: one that is closed is free at once, even while threads wait for it. A socket that is
/// watched while threads wait takes part in their wait.

#include <pj/sock.h>

enum pj_os_poll_event : uint32_t {
    PJ_OS_POLL_READ = 1,
    PJ_OS_POLL_WRITE = 2,
};

struct pj_os_poll_report {
    uint64_t token = 0;   ///< as given to pj_os_poll_watch()
    uint32_t events = 0;  ///< of pj_os_poll_event; all of them when the socket has failed
};

pj_status_t pj_os_poll_create(int* poller);
void pj_os_poll_destroy(int poller, int alarm);

/// While it is raised, waits end at once, with a report of token 0. It is down when it was lowered as often as raised.
pj_status_t pj_os_poll_add_alarm(int poller, int* alarm);
void pj_os_poll_raise_alarm(int alarm);
void pj_os_poll_lower_alarm(int alarm);

/// Adds a socket that nobody watches yet. A stream without a connection is reported once all the same, with token 0.
pj_status_t pj_os_poll_add(int poller, pj_sock_t sock);
/// Reports the socket to one waiting thread, once, as soon as it is ready for any of the events. This replaces an
/// earlier watch that has not been reported.
void pj_os_poll_watch(int poller, pj_sock_t sock, uint32_t events, uint64_t token);
void pj_os_poll_remove(int poller, pj_sock_t sock);

/// Waits for a report, unless the timeout passes or a signal comes. Returns the number of reports or minus a status.
int pj_os_poll_wait(int poller, pj_os_poll_report* reports, int room, const pj_time_val& timeout);
