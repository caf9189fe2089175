/// The transport's sockets, and the messages that they carry: against the test relay, and against a server of our own.

#include "paths/active_sock.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>

#include <poll.h>
#include <sys/socket.h>

#include <gtest/gtest.h>

#include <ko/callbacks.h>
#include <ko/params/scrambler.h>
#include <ko/params/socket.h>
#include <pj/big_endian.h>
#include <pj/random.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/endpoint.h>

#include "packets/ko_xor_cipher.h"
#include "packets/relay_messages.h"
#include "testing/relay/relay_process.h"
#include "testing/test_clock.h"
#include "testing/test_pool.h"

namespace {

using datagram = std::vector<uint8_t>;

datagram bytes_of(std::string_view text)
{
    return {text.begin(), text.end()};
}

pj_sockaddr loopback(uint16_t port)
{
    pj_sockaddr address;
    pj_sockaddr_in_init(&address, "127.0.0.1", port);
    return address;
}

/// An active socket with what it has received.
class client {
public:
    client(pjmedia_endpt* endpoint, ko_transport_protocol protocol, const ko_socket_params& config)
    {
        const ko_transport_active_sock_setting setting = {
            .protocol = protocol,
            .endpoint = endpoint,
            .local_address = loopback(0),
            .config = &config,
            .callbacks = {.on_data_recvfrom = on_data, .on_connect_complete = on_connected},
            .user_data = this};
        EXPECT_EQ(ko_transport_active_sock_create_with_sock(setting, &sock), PJ_SUCCESS);
    }
    ~client() { ko_transport_active_sock_close(sock); }
    client(const client&) = delete;
    client& operator=(const client&) = delete;

    pj_status_t send(std::span<const uint8_t> data, uint16_t port)
    {
        return ko_transport_active_sock_send(sock, &op_key_, data.data(), data.size(), loopback(port));
    }

    datagram next()
    {
        std::unique_lock lock(mutex_);
        if (!arrived_.wait_for(lock, std::chrono::seconds(10), [this] { return !received_.empty(); })) {
            ADD_FAILURE() << "nothing came";
            return {};
        }
        datagram first = std::move(received_.front());
        received_.pop_front();
        return first;
    }

    ko_transport_active_sock* sock = nullptr;
    std::atomic<int> connects{0};

private:
    static client* of(ko_transport_active_sock* sock)
    {
        return static_cast<client*>(ko_transport_active_sock_get_user_data(sock));
    }
    static void on_data(ko_transport_active_sock* sock, uint8_t* data, size_t size, const pj_sockaddr&)
    {
        EXPECT_EQ(reinterpret_cast<uintptr_t>(data) % 4, 0u);
        const std::lock_guard lock(of(sock)->mutex_);
        of(sock)->received_.emplace_back(data, data + size);
        of(sock)->arrived_.notify_all();
    }
    static void on_connected(ko_transport_active_sock* sock, const pj_sockaddr&) { of(sock)->connects++; }

    pj_ioqueue_op_key_t op_key_;
    std::mutex mutex_;
    std::condition_variable arrived_;
    std::list<datagram> received_;
};

class ActiveSock : public testing::Test {
protected:
    ActiveSock()
    {
        const foundation_callbacks callbacks = {.random_bytes = [](void* out, size_t length, void*) {
            std::ranges::generate(std::span(static_cast<uint8_t*>(out), length), pj_rand);
            return PJ_SUCCESS;
        }};
        foundation_set_callbacks(&callbacks);
        EXPECT_EQ(pjmedia_endpt_create(pool_.factory(), nullptr, 2, &endpoint_), PJ_SUCCESS);
    }
    ~ActiveSock() override { pjmedia_endpt_destroy(endpoint_); }

    test_pool pool_;
    pjmedia_endpt* endpoint_ = nullptr;
    ko_socket_params config_;
};

// ---- with the relay ----

struct way {
    const char* name;
    ko_transport_protocol protocol;
    const char* framing;
    bool scrambles_datagrams;
};

class WithRelay : public ActiveSock, public testing::WithParamInterface<way> {
protected:
    WithRelay() : relay_({GetParam().framing})
    {
        config_.enable_tls_connection = std::string_view(GetParam().framing) == "tls";
        config_.tls_config.enable_tls12_compatibility_mode = true;
        config_.tls_config.enable_server_name_ext = true;
        config_.tls_config.randomize_server_name_ext = true;
        config_.tcp_xor_params.enabled = std::string_view(GetParam().framing) == "scrambled";
        scrambler_ = {KO_PAYLOAD_SCRAMBLER_MULTIPLIER, KO_PAYLOAD_SCRAMBLER_ADDEND, GetParam().scrambles_datagrams};
    }

    /// Sends what the builder wrote, and returns the answer.
    datagram ask(client& from, size_t length)
    {
        EXPECT_GT(length, 0u);
        if (scrambler_.enabled)
            length = ko_xor_cipher_encrypt(&scrambler_state_, buffer_, sizeof buffer_, length, scrambler_);
        EXPECT_EQ(from.send({buffer_, length}, port()), PJ_SUCCESS);
        datagram answer = from.next();
        uint8_t* data = answer.data();
        size_t size = answer.size();
        ko_transport_xor_decrypt_rx(scrambler_, &data, &size);
        EXPECT_EQ(size < answer.size(), scrambler_.enabled);
        return {data, data + size};
    }
    uint16_t port() const { return GetParam().protocol == kTransportProtocolTCP ? relay_.tcp_port : relay_.udp_port; }

    relay_process relay_;
    ko_scrambler_params scrambler_;
    uint32_t scrambler_state_ = 1;
    uint8_t buffer_[4096];
};

TEST_P(WithRelay, LetsTheClientInAndAnswersItsPings)
{
    const datagram key = bytes_of("0123456789abcdef");
    const datagram token = bytes_of(relay_client_token("call", "device", 1, "30313233343536373839616263646566"));
    client client(endpoint_, GetParam().protocol, config_);
    ko_transaction_id id = ko_stun_random_tid();

    ko_relay_request allocate = {.transaction_id = id, .relay = loopback(port()), .token = token, .integrity_key = key};
    datagram answer = ask(client, ko_transport_build_relay_request(allocate, buffer_));
    EXPECT_TRUE(ko_is_allocate_response(answer) && ko_is_relay_message(answer));
    EXPECT_TRUE(ko_stun_check_message_integrity(answer, key));
    ko_allocate_response welcome;
    ASSERT_EQ(ko_transport_read_allocate_response(answer, &welcome), PJ_SUCCESS);
    EXPECT_FALSE(welcome.error_code);
    EXPECT_EQ(welcome.transaction_id, id);
    EXPECT_EQ(welcome.mapped_address.ipv4, loopback(0).ipv4);
    EXPECT_NE(welcome.mapped_address.port, 0);
    // The relay is a process of its own: tests that move the clock don't move its.
    const std::chrono::duration<double, std::milli> now = std::chrono::system_clock::now().time_since_epoch();
    EXPECT_NEAR(static_cast<double>(welcome.server_time_ms), now.count(), 60'000);

    answer = ask(client, ko_transport_build_plain_ping(ko_stun_next_tid(&id), buffer_));
    ko_ping_response pong;
    ASSERT_EQ(ko_transport_read_ping_response(answer, &pong), PJ_SUCCESS);
    EXPECT_EQ(pong.transaction_id, id);
    EXPECT_FALSE(pong.has_attributes);

    ko_ping_request ping = {
        .transaction_id = id, .payload = KO_PING_PAYLOAD_TIME, .payload_time = 1234567890123, .size = 99};
    answer = ask(client, ko_transport_build_ping_request(ping, buffer_));
    ASSERT_EQ(ko_transport_read_ping_response(answer, &pong), PJ_SUCCESS);
    EXPECT_EQ(pong.payload_time, ping.payload_time);
    EXPECT_TRUE(pong.server_time_ms);

    ping = {.transaction_id = id, .response_size = 1000, .relay = loopback(port()), .integrity_key = key};
    answer = ask(client, ko_transport_build_ping_request(ping, buffer_));
    EXPECT_EQ(answer.size(), 1000u);
    EXPECT_TRUE(ko_stun_check_message_integrity(answer, key));

    std::ranges::copy(KO_HEALTH_PING, buffer_);
    EXPECT_TRUE(ko_is_health_answer(ask(client, KO_HEALTH_PING.size())));

    const datagram wrong_key = bytes_of("another one");
    allocate.integrity_key = wrong_key;
    answer = ask(client, ko_transport_build_relay_request(allocate, buffer_));
    ASSERT_EQ(ko_transport_read_allocate_response(answer, &welcome), PJ_SUCCESS);
    EXPECT_EQ(welcome.error_code, 401);

    EXPECT_EQ(client.connects, GetParam().protocol == kTransportProtocolTCP);
}

INSTANTIATE_TEST_SUITE_P(, WithRelay,
                         testing::Values(way{"Udp", kTransportProtocolUDP, "plain", false},
                                         way{"ScrambledUdp", kTransportProtocolUDP, "plain", true},
                                         way{"Tcp", kTransportProtocolTCP, "plain", false},
                                         way{"TcpWithScrambledLengths", kTransportProtocolTCP, "scrambled", true},
                                         way{"TcpInTlsLook", kTransportProtocolTCP, "tls", false}),
                         [](const auto& test) { return test.param.name; });

// ---- with a server of our own ----

/// Accepts one connection at a time.
class tcp_server {
public:
    tcp_server()
    {
        const pj_sockaddr any_port = loopback(0);
        pj_sock_socket(PJ_AF_INET, PJ_SOCK_STREAM, 0, &listener_);
        EXPECT_EQ(pj_sock_bind(listener_, &any_port, PJ_SOCKADDR_IN_SIZE), PJ_SUCCESS);
        EXPECT_EQ(listen(listener_, 8), 0);
        pj_sockaddr address;
        int length;
        pj_sock_getsockname(listener_, &address, &length);
        port = pj_sockaddr_get_port(&address);
    }
    ~tcp_server()
    {
        hang_up();
        pj_sock_close(listener_);
    }
    tcp_server(const tcp_server&) = delete;
    tcp_server& operator=(const tcp_server&) = delete;

    void accept()
    {
        pollfd ready = {listener_, POLLIN, 0};
        ASSERT_EQ(poll(&ready, 1, 10'000), 1) << "nobody connects";
        ASSERT_EQ(pj_sock_accept(listener_, &stream, nullptr, nullptr), PJ_SUCCESS);
    }
    void hang_up()
    {
        if (stream != PJ_INVALID_SOCKET)
            pj_sock_close(std::exchange(stream, PJ_INVALID_SOCKET));
    }
    void send(const datagram& data)
    {
        auto length = static_cast<int64_t>(data.size());
        EXPECT_EQ(pj_sock_send(stream, data.data(), &length, 0), PJ_SUCCESS);
    }
    /// So many bytes of the stream, or what came before it ended.
    datagram receive(size_t size)
    {
        datagram data(size);
        const ssize_t length = recv(stream, data.data(), size, MSG_WAITALL);
        data.resize(length > 0 ? static_cast<size_t>(length) : 0);
        return data;
    }

    uint16_t port = 0;
    pj_sock_t stream = PJ_INVALID_SOCKET;

private:
    pj_sock_t listener_ = PJ_INVALID_SOCKET;
};

/// A datagram in the plain form of framing.
datagram framed(std::string_view text)
{
    datagram frame = bytes_of(text);
    frame.insert(frame.begin(), {0, static_cast<uint8_t>(text.size())});
    return frame;
}

TEST_F(ActiveSock, ConnectsAgainButNotTooOften)
{
    config_.num_max_tcp_connection_retries = 3;
    tcp_server server;
    client client(endpoint_, kTransportProtocolTCP, config_);
    const auto fail_once = [&] {
        EXPECT_EQ(client.send(bytes_of("hello"), server.port), PJ_SUCCESS);
        server.accept();
        EXPECT_EQ(server.receive(7), framed("hello")) << "what was sent earlier is old by now";
        // No buffer holds such a frame: nothing that follows could be read.
        server.send({0xFF, 0xFF});
        EXPECT_TRUE(server.receive(1).empty());
        server.hang_up();
        EXPECT_EQ(client.send(bytes_of("early"), server.port), PJ_EBUSY);
        let_time_pass(std::chrono::milliseconds(config_.tcp_reconnect_interval_in_msec));
    };
    for (int attempt = 0; attempt < 3; attempt++)
        fail_once();
    EXPECT_EQ(client.send(bytes_of("often"), server.port), PJ_EBUSY);
    let_time_pass(std::chrono::milliseconds(config_.tcp_reconnect_reset_window_in_msec));
    EXPECT_EQ(client.send(bytes_of("hello"), server.port), PJ_SUCCESS);
    server.accept();
    EXPECT_EQ(server.receive(7), framed("hello"));
}

TEST_F(ActiveSock, WhatASlowConnectionTakesArrivesWholeAndInOrder)
{
    tcp_server server;
    client client(endpoint_, kTransportProtocolTCP, config_);
    datagram data(4000);
    uint32_t sent = 0;
    for (;; sent++) {
        write_be32(data.data(), sent);
        if (client.send(data, server.port) != PJ_SUCCESS)
            break;  // the socket takes no more, and the slots are full
        if (sent == 0)
            server.accept();
    }
    EXPECT_GE(sent, config_.num_tcp_tunnel_buffer_slots - 1);
    let_time_pass(std::chrono::milliseconds(500));
    EXPECT_GE(ko_transport_active_sock_get_wait_ms(client.sock, loopback(server.port)), 500U);
    for (uint32_t i = 0; i < sent; i++) {
        const datagram frame = server.receive(2 + data.size());
        ASSERT_EQ(frame.size(), 2 + data.size());
        ASSERT_EQ(read_be16(frame.data()), data.size());
        ASSERT_EQ(read_be32(&frame[2]), i);
    }
}

TEST_F(ActiveSock, ANewRelayTakesThePlaceThatWasIdleLongest)
{
    constexpr size_t PLACES = 8;
    client client(endpoint_, kTransportProtocolTCP, config_);
    tcp_server servers[PLACES + 1];
    for (tcp_server& server : servers) {
        EXPECT_EQ(client.send(bytes_of("hello"), server.port), PJ_SUCCESS);
        server.accept();
        EXPECT_EQ(server.receive(7), framed("hello"));
        let_time_pass(std::chrono::milliseconds(1));
    }
    EXPECT_TRUE(servers[0].receive(1).empty());
    EXPECT_EQ(client.send(bytes_of("there"), servers[1].port), PJ_SUCCESS);
    EXPECT_EQ(servers[1].receive(7), framed("there"));
}

TEST_F(ActiveSock, TakesAPreferredUdpPortIfItIsFree)
{
    const auto port_of = [](const client& client) {
        return pj_sockaddr_get_port(&ko_transport_active_sock_get_address(client.sock));
    };
    auto first = std::make_unique<client>(endpoint_, kTransportProtocolUDP, config_);
    const uint16_t port = port_of(*first);
    config_.udp_pref_min_port = config_.udp_pref_max_port = port;
    config_.udp_pref_port_retries = 1;
    EXPECT_NE(port_of(client(endpoint_, kTransportProtocolUDP, config_)), port);
    first.reset();
    EXPECT_EQ(port_of(client(endpoint_, kTransportProtocolUDP, config_)), port);
}

}  // namespace
