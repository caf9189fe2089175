/// The relay's sockets, and a clock for what happens later.

#include "testing/relay/sockets.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <span>

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// No UDP datagram is longer, so none is cut short; from a TCP connection it is merely the most
// that one read takes.
constexpr size_t LARGEST_READ = 65'536;
// Compared before new data is added, so a backlog can exceed it by the piece added last.
constexpr size_t LARGEST_BACKLOG = 1 << 20;

// For calls without which the relay can't go on: a negative result prints errno's message and ends
// the process. Anything else is passed through, so calls can be nested in it.
int must(int result, const char* what)
{
    if (result < 0) {
        std::perror(what);
        std::exit(1);
    }
    return result;
}

/// Before an IPv4 address, as a socket for both families has it.
constexpr std::array<uint8_t, 12> MAPPED = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};

endpoint endpoint_of(const sockaddr_storage& address)
{
    endpoint place;
    place.is_ipv6 = address.ss_family == AF_INET6;
    if (place.is_ipv6) {
        const auto& ipv6 = reinterpret_cast<const sockaddr_in6&>(address);
        const std::span<const uint8_t> ip(ipv6.sin6_addr.s6_addr);
        place.is_ipv6 = !std::ranges::equal(ip.first(MAPPED.size()), MAPPED);
        std::ranges::copy(place.is_ipv6 ? ip : ip.subspan(MAPPED.size()), place.ip.begin());
        place.port = ntohs(ipv6.sin6_port);
    } else {
        const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(address);
        std::copy_n(reinterpret_cast<const uint8_t*>(&ipv4.sin_addr), 4, place.ip.begin());
        place.port = ntohs(ipv4.sin_port);
    }
    return place;
}

// Returns the size of the family's own structure, which bind and sendto expect rather than that of
// sockaddr_storage.
socklen_t fill_address(const endpoint& place, sockaddr_storage* out)
{
    *out = {};
    if (place.is_ipv6) {
        auto& ipv6 = reinterpret_cast<sockaddr_in6&>(*out);
        ipv6.sin6_family = AF_INET6;
        ipv6.sin6_port = htons(place.port);
        std::copy_n(place.ip.begin(), 16, ipv6.sin6_addr.s6_addr);
        return sizeof ipv6;
    }
    auto& ipv4 = reinterpret_cast<sockaddr_in&>(*out);
    ipv4.sin_family = AF_INET;
    ipv4.sin_port = htons(place.port);
    std::copy_n(place.ip.begin(), 4, reinterpret_cast<uint8_t*>(&ipv4.sin_addr));
    return sizeof ipv4;
}

/// A socket on a free port.
int open_socket(int type, reach where, uint16_t* port)
{
    endpoint own;
    own.is_ipv6 = where != reach::IPV4;
    // Non-blocking, because the UDP reader calls recvfrom until it fails; a blocking socket would
    // hold up the whole loop there.
    const int fd = must(socket(own.is_ipv6 ? AF_INET6 : AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0), "socket");
    if (where == reach::IPV4)
        own.ip = {127, 0, 0, 1};
    if (where == reach::IPV6)
        own.ip.back() = 1;
    sockaddr_storage address;
    socklen_t size = fill_address(own, &address);
    must(bind(fd, reinterpret_cast<sockaddr*>(&address), size), "bind");
    // Tells which port the system picked. The constructors pass the address of port_ while they
    // initialise fd_, which is declared before it; an initialiser for port_ would run later and
    // overwrite the number.
    must(getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size), "getsockname");
    *port = endpoint_of(address).port;
    return fd;
}

}  // namespace

// ---- the loop ----

event_loop::event_loop() : epoll_(must(epoll_create1(EPOLL_CLOEXEC), "epoll")) {}

// Steady, so setting the computer's clock doesn't shift what is planned.
sim_time event_loop::now()
{
    return std::chrono::duration_cast<sim_time>(std::chrono::steady_clock::now().time_since_epoch());
}

void event_loop::at(sim_time time, std::function<void()> action)
{
    // The count orders actions of the same time: they run in the order in which they were added.
    later_.push({time, count_++, std::move(action)});
}

void event_loop::when_readable(int fd, std::function<void()> action)
{
    readers_[fd] = std::move(action);
    epoll_event event = {};
    event.events = EPOLLIN;
    event.data.fd = fd;
    // Adding a descriptor that epoll already has fails, and that ends the process; so call this
    // once for each open descriptor.
    must(epoll_ctl(epoll_, EPOLL_CTL_ADD, fd, &event), "epoll");
}

// Each round serves the readable descriptors first, then what is due. stop() takes effect when the
// round is over.
void event_loop::run()
{
    while (is_running_) {
        timespec wait = {};
        if (!later_.empty()) {
            // What is overdue gives zero, since epoll_pwait2 rejects a negative time.
            const auto rest = std::max(later_.top().time - now(), sim_time(0));
            // Microseconds become seconds and nanoseconds: 1,500,000 gives 1 and 500,000,000.
            wait = {rest.count() / 1'000'000, rest.count() % 1'000'000 * 1000};
        }
        epoll_event ready[64];
        const int count = epoll_pwait2(epoll_, ready, std::size(ready), later_.empty() ? nullptr : &wait, nullptr);
        // A failed wait gives -1 and skips this loop. The lookup is needed because an earlier
        // action of the same round may have forgotten the descriptor.
        for (int i = 0; i < count; ++i)
            if (const auto found = readers_.find(ready[i].data.fd); found != readers_.end()) {
                const auto action = found->second;  // it may forget itself
                action();
            }
        while (!later_.empty() && later_.top().time <= now()) {
            // Copied and popped before it runs, because the action may itself add to the queue and
            // so move its entries.
            const auto action = later_.top().action;
            later_.pop();
            action();
        }
    }
}

// ---- UDP ----

udp_socket::udp_socket(event_loop& loop, reach where, receiver on_datagram)
    : reach_(where), fd_(open_socket(SOCK_DGRAM, where, &port_))
{
    const int room = 4 << 20;
    setsockopt(fd_, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    loop.when_readable(fd_, [fd = fd_, on_datagram = std::move(on_datagram)] {
        // Shared by all UDP sockets, so a datagram's view holds only until the next one is read; a
        // receiver that keeps it must copy.
        static bytes buffer(LARGEST_READ);
        sockaddr_storage address;
        while (true) {
            // Set anew each time, as recvfrom overwrites it with the length of the address.
            socklen_t size = sizeof address;
            const ssize_t length =
                recvfrom(fd, buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&address), &size);
            if (length < 0)
                break;
            on_datagram(endpoint_of(address), {buffer.data(), static_cast<size_t>(length)});
        }
    });
}

void udp_socket::send(const endpoint& to, byte_view datagram) const
{
    endpoint place = to;
    if (reach_ == reach::EVERYWHERE && !to.is_ipv6) {
        place.is_ipv6 = true;
        std::copy_n(to.ip.begin(), 4, std::ranges::copy(MAPPED, place.ip.begin()).out);
    }
    sockaddr_storage address;
    const socklen_t size = fill_address(place, &address);
    sendto(fd_, datagram.data(), datagram.size(), 0, reinterpret_cast<sockaddr*>(&address), size);
}

// ---- TCP ----

tcp_server::tcp_server(event_loop& loop, reach where, tcp_framing framing, udp_socket::receiver on_datagram)
    : loop_(loop), framing_(framing), on_datagram_(std::move(on_datagram)), fd_(open_socket(SOCK_STREAM, where, &port_))
{
    must(listen(fd_, SOMAXCONN), "listen");
    loop.when_readable(fd_, [this] { accept(); });
}

void tcp_server::accept()
{
    sockaddr_storage address;
    socklen_t size = sizeof address;
    // Takes one connection; if more are waiting, epoll reports the socket again in the next round.
    const int fd = accept4(fd_, reinterpret_cast<sockaddr*>(&address), &size, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (fd < 0)
        return;
    const int at_once = 1;
    setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof at_once);
    // Unlike descriptors, these numbers aren't used twice, so a late timer or an old endpoint
    // can't hit a newer connection.
    const int id = ++last_id_;
    endpoint peer = endpoint_of(address);
    peer.connection = id;
    connections_[id] = std::make_unique<connection>(connection{fd, peer, tcp_stream(framing_), {}});
    loop_.when_readable(fd, [this, id] { read(id); });
}

void tcp_server::read(int id)
{
    connection& from = *connections_.at(id);
    uint8_t buffer[LARGEST_READ];
    const ssize_t length = recv(from.fd, buffer, sizeof buffer, 0);
    if (length < 0 && errno == EAGAIN)
        return;
    // The peer carries the connection's number, by which send() finds the way back. What goes
    // through reply is written as it is, without send()'s framing.
    const auto take = [&](byte_view datagram) { on_datagram_(from.peer, datagram); };
    const auto reply = [&](byte_view data) { write(from, data); };
    // Zero means that the peer has ended the connection. After close() the reference `from` is
    // dangling, so nothing may follow.
    if (length <= 0 || !from.stream.read({buffer, static_cast<size_t>(length)}, take, reply))
        close(id);
}

void tcp_server::send(const endpoint& to, byte_view datagram)
{
    if (const auto found = connections_.find(to.connection); found != connections_.end())
        write(*found->second, found->second->stream.frame(datagram));
}

/// What the connection doesn't take now goes with the next data, or a little later.
void tcp_server::write(connection& to, byte_view data)
{
    if (to.unsent.size() > LARGEST_BACKLOG)
        return;
    const bool is_waiting = !to.unsent.empty();
    append(&to.unsent, data);
    // New data went behind the old, so the bytes keep their order. MSG_NOSIGNAL makes a broken
    // connection an error here instead of a signal that ends the process.
    const ssize_t length = ::send(to.fd, to.unsent.data(), to.unsent.size(), MSG_NOSIGNAL);
    if (length > 0)
        to.unsent.erase(to.unsent.begin(), to.unsent.begin() + length);
    // A timer starts when a backlog arises, or when a retry, which comes with empty data, leaves
    // some. Data that joins a waiting backlog starts none.
    if (!to.unsent.empty() && (!is_waiting || data.empty()))
        loop_.at(event_loop::now() + sim_time(5000), [this, id = to.peer.connection] {
            // Looked up by number, since the connection may be closed within these 5 ms.
            if (const auto found = connections_.find(id); found != connections_.end())
                write(*found->second, {});
        });
}

void tcp_server::close(int id)
{
    const int fd = connections_.at(id)->fd;
    // Before the descriptor is closed, as the system may give its number to the next connection,
    // whose reader would then be the one removed.
    loop_.forget(fd);
    ::close(fd);
    connections_.erase(id);
}
