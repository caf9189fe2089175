#pragma once

/// The relay's sockets, and a clock for what happens later. One thread.

#include <functional>
#include <map>
#include <memory>
#include <queue>

#include "testing/relay/bad_network.h"
#include "testing/relay/disguise.h"
#include "testing/relay/endpoint.h"

/// Where a socket is reached: at the loopback interface's address, or at all addresses of the computer, over both
/// families.
enum class reach : uint8_t { IPV4, IPV6, EVERYWHERE };

class event_loop {
public:
    event_loop();

    static sim_time now();
    void at(sim_time time, std::function<void()> action);
    void when_readable(int fd, std::function<void()> action);
    void forget(int fd) { readers_.erase(fd); }
    void run();
    void stop() { is_running_ = false; }

private:
    struct later {
        sim_time time;
        uint64_t order;
        std::function<void()> action;
        bool operator<(const later& other) const { return std::pair(time, order) > std::pair(other.time, other.order); }
    };
    int epoll_;
    bool is_running_ = true;
    uint64_t count_ = 0;
    std::priority_queue<later> later_;
    std::map<int, std::function<void()>> readers_;
};

/// A UDP socket of this computer, on a port that is free.
class udp_socket {
public:
    using receiver = std::function<void(const endpoint& from, byte_view datagram)>;
    udp_socket(event_loop& loop, reach where, receiver on_datagram);

    void send(const endpoint& to, byte_view datagram) const;
    uint16_t port() const { return port_; }

private:
    reach reach_;
    int fd_;
    uint16_t port_;
};

/// TCP connections that carry datagrams in one kind of frame.
class tcp_server {
public:
    tcp_server(event_loop& loop, reach where, tcp_framing framing, udp_socket::receiver on_datagram);

    void send(const endpoint& to, byte_view datagram);
    uint16_t port() const { return port_; }

private:
    struct connection {
        int fd;
        endpoint peer;
        tcp_stream stream;
        bytes unsent;
    };
    void accept();
    void read(int id);
    void write(connection& to, byte_view data);
    void close(int id);

    event_loop& loop_;
    tcp_framing framing_;
    udp_socket::receiver on_datagram_;
    int fd_;
    uint16_t port_;
    int last_id_ = 0;
    std::map<int, std::unique_ptr<connection>> connections_;
};
