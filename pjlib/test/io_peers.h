#pragma once

/// What the tests of the I/O queue and of the active sockets talk to.

#include <pj/ioqueue.h>
#include <pj/status.h>

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <atomic>
#include <thread>
#include <vector>

#include "testing/test_pool.h"

/// An I/O queue, and the threads that poll it until the end of the scope. Without any, the test polls by itself.
class test_ioqueue {
public:
    explicit test_ioqueue(int pollers = 0, size_t max_sockets = PJ_IOQUEUE_MAX_HANDLES)
    {
        EXPECT_EQ(pj_ioqueue_create(pool_, max_sockets, &queue_), PJ_SUCCESS);
        for (int i = 0; i < pollers; ++i) {
            pollers_.emplace_back([this] {
                while (!stop_)
                    EXPECT_GE(poll(100), 0);
            });
        }
    }
    ~test_ioqueue()
    {
        stop_ = true;
        for (std::thread& poller : pollers_)
            poller.join();
        pj_ioqueue_destroy(queue_);
    }
    test_ioqueue(const test_ioqueue&) = delete;
    test_ioqueue& operator=(const test_ioqueue&) = delete;

    int poll(int msec)
    {
        const pj_time_val timeout = {msec / 1000, msec % 1000};
        return pj_ioqueue_poll(queue_, &timeout);
    }
    operator pj_ioqueue_t*() const { return queue_; }

private:
    test_pool pool_;
    pj_ioqueue_t* queue_ = nullptr;
    std::atomic<bool> stop_{false};
    std::vector<std::thread> pollers_;
};

/// A socket on the loopback interface. Whoever uses it closes it.
inline pj_sock_t open_on_loopback(int type, pj_sockaddr* address, uint16_t port = 0)
{
    pj_sock_t sock;
    int length;
    pj_sockaddr_init(PJ_AF_INET, address, "127.0.0.1", port);
    EXPECT_EQ(pj_sock_socket(PJ_AF_INET, type, 0, &sock), PJ_SUCCESS);
    EXPECT_EQ(pj_sock_bind(sock, address, PJ_SOCKADDR_IN_SIZE), PJ_SUCCESS);
    EXPECT_EQ(pj_sock_getsockname(sock, address, &length), PJ_SUCCESS);
    return sock;
}

/// Two ends of a connection that holds only a few thousand bytes on its way.
struct connected_streams {
    pj_sock_t ours;
    pj_sock_t theirs;

    connected_streams()
    {
        pj_sockaddr address;
        const pj_sock_t listener = open_on_loopback(PJ_SOCK_STREAM, &address);
        const int small = 4096;
        pj_sock_setsockopt(listener, PJ_SOL_SOCKET, PJ_SO_RCVBUF, &small, sizeof small);
        EXPECT_EQ(listen(listener, 1), 0);
        pj_sockaddr unused;
        ours = open_on_loopback(PJ_SOCK_STREAM, &unused);
        pj_sock_setsockopt(ours, PJ_SOL_SOCKET, PJ_SO_SNDBUF, &small, sizeof small);
        EXPECT_EQ(pj_sock_connect(ours, &address, PJ_SOCKADDR_IN_SIZE), PJ_SUCCESS);
        EXPECT_EQ(pj_sock_accept(listener, &theirs, nullptr, nullptr), PJ_SUCCESS);
        pj_sock_close(listener);
    }
};
