/// Sockets.

#include <pj/sock.h>
#include <pj/status.h>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>

#include "local_address.h"

namespace {

// Drives the socket calls over the loopback interface, with both ends of each exchange in one
// process. Most tests build two test_socket objects, pass data from one to the other through their
// bound addresses, and compare the received text or the text of an error number. Because one
// thread often plays both sides, each send or connect comes before the call that would wait for
// it. The last tests cover the select call and the socket sets it reads and rewrites.
constexpr pj_time_val SOON = {5, 0};

/// A socket on the loopback interface, closed at the end of its scope.
struct test_socket {
    pj_sock_t sock = PJ_INVALID_SOCKET;
    pj_sockaddr address;
    int address_length = 0;

    // Port 0 lets the system pick a free port, and the getsockname call then puts that port into
    // the address, which peers need to reach this socket. The checks are EXPECT because ASSERT
    // returns from its function, which a constructor does not allow.
    test_socket(int family, int type)
    {
        EXPECT_EQ(pj_sock_socket(family, type, 0, &sock), PJ_SUCCESS);
        pj_sockaddr_init(family, &address, family == PJ_AF_INET ? "127.0.0.1" : "::1", 0);
        EXPECT_EQ(pj_sock_bind(sock, &address, pj_sockaddr_get_len(&address)), PJ_SUCCESS);
        EXPECT_EQ(pj_sock_getsockname(sock, &address, &address_length), PJ_SUCCESS);
    }
    ~test_socket() { close(); }
    // A copy would hold the same socket number, and both destructors would close it.
    test_socket(const test_socket&) = delete;
    test_socket& operator=(const test_socket&) = delete;

    void close()
    {
        if (sock != PJ_INVALID_SOCKET) {
            EXPECT_EQ(pj_sock_close(sock), PJ_SUCCESS);
        }
        // This makes a second close, such as the destructor's, do nothing. The system may have
        // given the old number to another socket by then.
        sock = PJ_INVALID_SOCKET;
    }

    pj_status_t connect(const test_socket& peer) const
    {
        return pj_sock_connect(sock, &peer.address, peer.address_length);
    }
    pj_status_t send_to(const test_socket& peer, const std::string& data) const
    {
        int64_t length = static_cast<int64_t>(data.size());
        return pj_sock_sendto(sock, data.data(), &length, 0, &peer.address, peer.address_length);
    }
    pj_status_t send(const std::string& data) const
    {
        int64_t length = static_cast<int64_t>(data.size());
        return pj_sock_send(sock, data.data(), &length, 0);
    }
    /// The data, or the text of the error's number.
    std::string receive(int64_t length = 100, pj_sockaddr* from = nullptr) const
    {
        std::string data(static_cast<size_t>(length), '\0');
        int from_length = 0;
        const pj_status_t status = from ? pj_sock_recvfrom(sock, data.data(), &length, 0, from, &from_length)
                                        : pj_sock_recv(sock, data.data(), &length, 0);
        if (status != PJ_SUCCESS)
            return std::to_string(status);
        // The length now holds what arrived. An empty datagram and the end of a stream both give
        // an empty text, while a failure gives digits, so test data should not look like a number.
        data.resize(static_cast<size_t>(length));
        return data;
    }
};

TEST(Sock, DatagramsCarryTheirSender)
{
    for (const int family : {PJ_AF_INET, PJ_AF_INET6}) {
        if (!has_family(family))
            continue;
        const test_socket sender(family, PJ_SOCK_DGRAM);
        const test_socket receiver(family, PJ_SOCK_DGRAM);
        // The empty datagram must arrive as a success with its sender filled in, like the other
        // one.
        for (const char* data : {"hello", ""}) {
            ASSERT_EQ(sender.send_to(receiver, data), PJ_SUCCESS);
            pj_sockaddr from;
            EXPECT_EQ(receiver.receive(100, &from), data);
            EXPECT_EQ(from.family, family);
            EXPECT_EQ(pj_sockaddr_cmp(&from, &sender.address), 0);
        }
    }
}

TEST(Sock, ClosingADatagramSocketIsNoDatagram)
{
    test_socket closed(PJ_AF_INET, PJ_SOCK_DGRAM);
    // Stands for a thread that is inside its receive.
    test_socket user(PJ_AF_INET, PJ_SOCK_DGRAM);
    // Both numbers now name one socket, so user's number stays valid after closed.close(). The
    // receive must then give error 10009 and not the empty text, which would pass for an empty
    // datagram.
    ASSERT_EQ(dup2(closed.sock, user.sock), user.sock);
    closed.close();
    EXPECT_EQ(user.receive(), std::to_string(PJ_ERRNO_START_SYS + 10009));
}

TEST(Sock, ReportsADatagramLongerThanTheBuffer)
{
    const test_socket sender(PJ_AF_INET, PJ_SOCK_DGRAM);
    const test_socket receiver(PJ_AF_INET, PJ_SOCK_DGRAM);
    sender.send_to(receiver, "too long");
    sender.send_to(receiver, "fits");
    // The datagram of 8 bytes does not fit into 4. It leaves the queue all the same, its rest
    // dropped, so the next receive gets the second datagram.
    EXPECT_EQ(receiver.receive(4), std::to_string(PJ_STATUS_MESSAGE_TOO_LONG));
    EXPECT_EQ(receiver.receive(4), "fits");
}

TEST(Sock, DatagramSocketsIgnoreRefusals)
{
    const test_socket sender(PJ_AF_INET, PJ_SOCK_DGRAM);
    test_socket gone(PJ_AF_INET, PJ_SOCK_DGRAM);
    ASSERT_EQ(sender.connect(gone), PJ_SUCCESS);
    gone.close();

    EXPECT_EQ(sender.send("1"), PJ_SUCCESS);
    // The first send reaches a closed port, and the system keeps the refusal as an error for a
    // later call on the connected socket. Neither this send nor the receive below may show it.
    EXPECT_EQ(sender.send("2"), PJ_SUCCESS);
    // Nothing will arrive, so a blocking receive would never return.
    EXPECT_EQ(pj_sock_set_nonblocking(sender.sock), PJ_SUCCESS);
    EXPECT_EQ(sender.receive(), std::to_string(PJ_STATUS_WOULD_BLOCK));
}

TEST(Sock, StreamsConnectExchangeAndEnd)
{
    const test_socket listener(PJ_AF_INET, PJ_SOCK_STREAM);
    // The backlog lets the connect below finish before anyone accepts, so one thread can do both.
    ASSERT_EQ(listen(listener.sock, 1), 0);
    test_socket client(PJ_AF_INET, PJ_SOCK_STREAM);
    ASSERT_EQ(client.connect(listener), PJ_SUCCESS);

    test_socket server(PJ_AF_INET, PJ_SOCK_STREAM);
    // This gives up the socket made by the constructor, so that the accepted one can take its
    // place and be closed by the destructor.
    server.close();
    ASSERT_EQ(pj_sock_accept(listener.sock, &server.sock, &server.address, &server.address_length), PJ_SUCCESS);
    EXPECT_EQ(pj_sockaddr_cmp(&server.address, &client.address), 0);
    EXPECT_EQ(client.send("hello"), PJ_SUCCESS);
    // A stream keeps no message borders: the 5 bytes of one send come out as 3 and then 2.
    EXPECT_EQ(server.receive(3), "hel");
    EXPECT_EQ(server.receive(3), "lo");

    // Something else still uses the client's socket, as a thread that polls it does: the peer sees the end all the
    // same.
    const int user = dup(client.sock);
    client.close();
    EXPECT_EQ(server.receive(), "");
    close(user);

    // No signal ends the process when the peer is gone.
    pj_status_t status = PJ_SUCCESS;
    // The first sends can still succeed, because the peer's reset comes back only after data has
    // reached it. The limit of 100 ends the loop if no error shows up.
    for (int i = 0; i < 100 && status == PJ_SUCCESS; ++i)
        status = server.send("anyone?");
    EXPECT_TRUE(pj_status_is_os_error(status)) << status;
}

TEST(Sock, TellsWhyAConnectFailed)
{
    const test_socket client(PJ_AF_INET, PJ_SOCK_STREAM);
    // It is bound but never listens, which keeps the port taken and makes the connect fail with a
    // refusal.
    const test_socket nobody_listens(PJ_AF_INET, PJ_SOCK_STREAM);
    ASSERT_EQ(pj_sock_set_nonblocking(client.sock), PJ_SUCCESS);
    ASSERT_EQ(client.connect(nobody_listens), PJ_STATUS_WOULD_BLOCK);

    pj_fd_set_t exceptions;
    PJ_FD_SET(client.sock, &exceptions);
    // A failed connect shows up in the exception set, not as a result of the connect call itself.
    EXPECT_EQ(pj_sock_select(0, nullptr, nullptr, &exceptions, &SOON), 1);
    EXPECT_EQ(pj_sock_get_error(client.sock), PJ_STATUS_CONNECTION_REFUSED);
    // Reading the error also clears it.
    EXPECT_EQ(pj_sock_get_error(client.sock), PJ_SUCCESS);
}

TEST(Sock, OptionsReadBackAsSet)
{
    const test_socket sock(PJ_AF_INET, PJ_SOCK_DGRAM);
    for (const uint16_t option : {PJ_SO_RCVBUF, PJ_SO_SNDBUF}) {
        int value = 32768;
        int length = sizeof(value);
        EXPECT_EQ(pj_sock_setsockopt(sock.sock, PJ_SOL_SOCKET, option, &value, length), PJ_SUCCESS);
        // The zero makes sure that the number compared below comes from the call. Linux itself
        // reports twice the buffer size that was set, and the caller must not see that.
        value = 0;
        EXPECT_EQ(pj_sock_getsockopt(sock.sock, PJ_SOL_SOCKET, option, &value, &length), PJ_SUCCESS);
        EXPECT_EQ(value, 32768);
    }
    const int value = 1;
    EXPECT_EQ(pj_sock_setsockopt(sock.sock, PJ_SOL_SOCKET, 0xFFFB, &value, sizeof(value)), PJ_ERRNO_START_SYS + 10042);
}

TEST(Sock, BothFamiliesCanHaveOnePort)
{
    if (!has_family(PJ_AF_INET6))
        GTEST_SKIP() << "no IPv6 here";
    const test_socket ipv4(PJ_AF_INET, PJ_SOCK_DGRAM);
    pj_sockaddr any;
    pj_sockaddr_init(PJ_AF_INET6, &any, "", pj_sockaddr_get_port(&ipv4.address));
    for (const bool mapped : {false, true}) {
        pj_sock_t ipv6;
        ASSERT_EQ(pj_sock_socket(PJ_AF_INET6, PJ_SOCK_DGRAM, 0, &ipv6), PJ_SUCCESS);
        if (mapped) {
            EXPECT_EQ(pj_sock_turn_off_ipv6_only(ipv6), PJ_SUCCESS);
        }
        // An IPv6 socket that carries IPv4 too wants the port of both.
        EXPECT_EQ(pj_sock_bind(ipv6, &any, pj_sockaddr_get_len(&any)) == PJ_SUCCESS, !mapped);
        pj_sock_close(ipv6);
    }
}

TEST(Sock, LeavesTheStandardStreamsAlone)
{
    const int saved = dup(STDIN_FILENO);
    // The lowest free number goes to the next descriptor, so a new socket would become standard
    // input unless the call moves it above 2.
    close(STDIN_FILENO);
    pj_sock_t sock;
    EXPECT_EQ(pj_sock_socket(PJ_AF_INET, PJ_SOCK_DGRAM, 0, &sock), PJ_SUCCESS);
    EXPECT_GT(sock, STDERR_FILENO);
    EXPECT_EQ(fcntl(sock, F_GETFD), FD_CLOEXEC);
    pj_sock_close(sock);
    // The dup call gives -1 if standard input was closed from the start, and then there is nothing
    // to restore.
    if (saved >= 0) {
        dup2(saved, STDIN_FILENO);
        close(saved);
    }
}

TEST(SockSelect, LeavesTheReadyOnesWhateverTheirNumbers)
{
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // Number 2000 can lie above the soft limit, so it is raised to the hard one. The change lasts
    // for the rest of the process.
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);

    const test_socket quiet(PJ_AF_INET, PJ_SOCK_DGRAM);
    const test_socket busy(PJ_AF_INET, PJ_SOCK_DGRAM);
    // This is a second number for busy's socket, above the 1024 that the platform's own select can
    // hold.
    const pj_sock_t high = fcntl(busy.sock, F_DUPFD_CLOEXEC, 2000);
    ASSERT_GE(high, 2000);
    quiet.send_to(busy, "x");

    pj_fd_set_t readable;
    pj_fd_set_t writable;
    PJ_FD_SET(quiet.sock, &readable);
    PJ_FD_SET(high, &readable);
    PJ_FD_SET(high, &writable);
    // The result counts a socket once for each set it is ready in, so high gives 2. The quiet
    // socket is taken out of its set.
    EXPECT_EQ(pj_sock_select(0, &readable, &writable, nullptr, &SOON), 2);
    EXPECT_TRUE(PJ_FD_ISSET(high, &readable));
    EXPECT_FALSE(PJ_FD_ISSET(quiet.sock, &readable));
    close(high);

    // The set still holds high, which has just been closed.
    EXPECT_EQ(pj_sock_select(0, &readable, nullptr, nullptr, &SOON), -1) << "a closed socket";
    PJ_FD_ZERO(&readable);
    PJ_FD_SET(quiet.sock, &readable);
    const pj_time_val now = {0, 1};
    EXPECT_EQ(pj_sock_select(0, &readable, nullptr, nullptr, &now), 0);
    EXPECT_EQ(PJ_FD_COUNT(&readable), 0U);
}

TEST(SockSelect, SetsHold64Sockets)
{
    pj_fd_set_t set;
    // These are bare numbers, with no sockets behind them. The first 64 fill the set, and 65 is
    // counted but not stored.
    for (pj_sock_t sock = 1; sock <= 65; ++sock)
        PJ_FD_SET(sock, &set);
    EXPECT_FALSE(PJ_FD_ISSET(65, &set));
    EXPECT_EQ(PJ_FD_COUNT(&set), 65U) << "who found no room is counted";

    PJ_FD_CLR(65, &set);
    EXPECT_EQ(PJ_FD_COUNT(&set), 65U);
    // Taking out 1 makes room for 66, and the last stored number, 64, must survive the removal.
    PJ_FD_CLR(1, &set);
    PJ_FD_SET(66, &set);
    EXPECT_TRUE(PJ_FD_ISSET(66, &set));
    EXPECT_TRUE(PJ_FD_ISSET(64, &set));
}

}  // namespace
