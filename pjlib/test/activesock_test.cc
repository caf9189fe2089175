/// Sockets that read by themselves.

#include <pj/activesock.h>

#include <gmock/gmock.h>

#include <array>
#include <condition_variable>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>

#include "io_peers.h"

namespace {

using testing::Each;
using testing::ElementsAre;

// Exercises active sockets over loopback: numbers bounced between pairs, several datagrams taken
// in one poll, messages sent by several threads, words cut apart by a stream, and closing under
// traffic. The callbacks are static functions, so they find their state through the socket's user
// data or, for sends, through the operation key. Some queues run the callbacks while the test
// thread waits, so what both touch is atomic or locked. The others are polled by hand, which makes
// each step countable.
constexpr pj_activesock_cfg ONE_CALLBACK_AT_A_TIME;
constexpr pj_activesock_cfg CONCURRENT = {.concurrency = 1, .whole_data = false};

template <class T>
T& owner_of(pj_activesock_t* asock)
{
    return *static_cast<T*>(pj_activesock_get_user_data(asock));
}

// ---- datagrams ----

/// Counts up with its peer: each answers a number with the next one.
struct counter {
    // Even, so that the last datagram goes to the counter with the even index: that one takes 0,
    // 2, up to 2000, its peer 1, 3, up to 1999.
    static constexpr int64_t END = 2000;
    pj_activesock_t* asock = nullptr;
    pj_sockaddr peer;
    pj_ioqueue_op_key_t op_key;
    std::atomic<int64_t> expected{0};

    void send(int64_t number)
    {
        int64_t size = sizeof number;
        EXPECT_EQ(pj_activesock_sendto(asock, &op_key, &number, &size, 0, &peer, PJ_SOCKADDR_IN_SIZE), PJ_SUCCESS);
    }
    static bool answer(pj_activesock_t* asock, void* data, size_t size, const pj_sockaddr* source, int, pj_status_t)
    {
        auto& self = owner_of<counter>(asock);
        int64_t number = -1;
        EXPECT_EQ(size, sizeof number);
        std::memcpy(&number, data, sizeof number);
        EXPECT_EQ(number, self.expected);
        EXPECT_EQ(pj_sockaddr_cmp(source, &self.peer), 0);
        // Must come before the send, as the peer's reply may reach another thread straight away
        // and would be compared with the old value. After taking 6 a counter expects 8, for 7 goes
        // to the peer.
        self.expected = number + 2;
        if (number < END)
            self.send(number + 1);
        return true;
    }
};

TEST(ActiveSock, DatagramsGoBackAndForthWithSeveralPollers)
{
    for (const pj_activesock_cfg& cfg : {ONE_CALLBACK_AT_A_TIME, CONCURRENT}) {
        test_pool pool;
        std::array<counter, 12> counters;
        test_ioqueue queue(4);
        pj_activesock_cb callbacks;
        callbacks.on_data_recvfrom = counter::answer;
        for (size_t i = 0; i < counters.size(); ++i) {
            // Flipping the lowest bit pairs 0 with 1, 2 with 3 and so on: each socket's own
            // address is stored as its partner's peer. This needs an even number of counters.
            const pj_sock_t sock = open_on_loopback(PJ_SOCK_DGRAM, &counters[i ^ 1].peer);
            counters[i].expected = i % 2;
            ASSERT_EQ(pj_activesock_create(pool, sock, PJ_SOCK_DGRAM, &cfg, queue, &callbacks, &counters[i],
                                           &counters[i].asock),
                      PJ_SUCCESS);
        }
        for (counter& each : counters)
            EXPECT_EQ(pj_activesock_start_recvfrom(each.asock, pool, 100, 0), PJ_SUCCESS);
        for (size_t i = 1; i < counters.size(); i += 2)
            counters[i].send(0);

        for (size_t i = 0; i < counters.size(); i += 2) {
            // An even counter that has taken 2000 expects 2002, which ends the wait. Nobody
            // answers 2000, so the pair is silent by then and can be closed.
            while (counters[i].expected <= counter::END)
                std::this_thread::yield();
        }
        for (counter& each : counters)
            pj_activesock_close(each.asock);
    }
}

/// Notes what arrives as texts, an error as its number.
bool note_datagram(pj_activesock_t* asock, void* data, size_t size, const pj_sockaddr*, int, pj_status_t status)
{
    owner_of<std::vector<std::string>>(asock).push_back(
        status == PJ_SUCCESS ? std::string(static_cast<char*>(data), size) : std::to_string(status));
    return true;
}

TEST(ActiveSock, OneCompletionHandlesAsManyDatagramsAsConfigured)
{
    // The second number counts the callbacks of a single poll, the failed datagram included. 0
    // works like 1, and 60 is cut to 50, which shows because 61 datagrams are waiting.
    const struct {
        uint32_t max_loop;
        size_t handled;
    } cases[] = {{0, 1}, {1, 1}, {7, 7}, {60, 50}};
    for (const auto& each : cases) {
        test_pool pool;
        test_ioqueue queue;
        std::vector<std::string> received;
        pj_activesock_cb callbacks;
        callbacks.on_data_recvfrom = note_datagram;
        pj_activesock_cfg cfg;
        cfg.max_loop = each.max_loop;
        pj_sockaddr address;
        pj_activesock_t* asock;
        ASSERT_EQ(pj_activesock_create(pool, open_on_loopback(PJ_SOCK_DGRAM, &address), PJ_SOCK_DGRAM, &cfg, queue,
                                       &callbacks, &received, &asock),
                  PJ_SUCCESS);
        // Four bytes hold "fits" exactly but not the eight of "too long". A second start is
        // refused while the first is reading.
        EXPECT_EQ(pj_activesock_start_recvfrom(asock, pool, 4, 0), PJ_SUCCESS);
        EXPECT_EQ(pj_activesock_start_recvfrom(asock, pool, 4, 0), PJ_EINVALIDOP);

        pj_ioqueue_op_key_t op_key;
        const auto send = [&](std::string_view data) {
            int64_t size = static_cast<int64_t>(data.size());
            return pj_activesock_sendto(asock, &op_key, data.data(), &size, 0, &address, PJ_SOCKADDR_IN_SIZE);
        };
        send("too long");
        for (int i = 0; i < 60; ++i)
            send("fits");
        EXPECT_EQ(queue.poll(1000), 1);
        EXPECT_EQ(received.size(), each.handled);
        while (queue.poll(0) > 0) {
        }
        ASSERT_EQ(received.size(), 61U);
        EXPECT_EQ(received.front(), std::to_string(PJ_STATUS_MESSAGE_TOO_LONG));
        received.erase(received.begin());
        EXPECT_THAT(received, Each("fits"));

        pj_activesock_close(asock);
        EXPECT_EQ(send("late"), PJ_EINVALIDOP);
    }
}

// ---- streams ----

/// Sends messages from a thread of its own, each after the one before is done.
struct message_sender {
    static constexpr int64_t SIZE = 10000;
    static constexpr int COUNT = 30;
    pj_ioqueue_op_key_t op_key;
    std::mutex mutex;
    std::condition_variable done;
    bool waiting = false;
    int waits = 0;

    void run(pj_activesock_t* asock, char letter)
    {
        // The three senders share one socket that has no user data, so the operation key has to
        // lead on_sent back to its sender.
        op_key.user_data = this;
        const std::string message(SIZE, letter);
        for (int i = 0; i < COUNT; ++i) {
            std::unique_lock lock(mutex);
            // Set before the send, because on_sent can run before pj_activesock_send has returned.
            // Set afterwards, it would wipe out that news and the wait would never end. The lock
            // is released meanwhile so that on_sent can take it.
            waiting = true;
            lock.unlock();
            int64_t size = SIZE;
            const pj_status_t status = pj_activesock_send(asock, &op_key, message.data(), &size, 0);
            lock.lock();
            if (status == PJ_EPENDING) {
                ++waits;
                // The predicate also covers a completion that came before the wait began. The
                // message buffer stays untouched until then, as a pending send needs it.
                done.wait(lock, [this] { return !waiting; });
            } else {
                EXPECT_EQ(status, PJ_SUCCESS);
                EXPECT_EQ(size, SIZE);
            }
        }
    }
    static bool on_sent(pj_activesock_t*, pj_ioqueue_op_key_t* op_key, int64_t sent)
    {
        EXPECT_EQ(sent, SIZE);
        auto* self = static_cast<message_sender*>(op_key->user_data);
        const std::lock_guard lock(self->mutex);
        self->waiting = false;
        self->done.notify_one();
        return true;
    }
};

TEST(ActiveSock, MessagesOfSeveralThreadsReachASlowReaderWhole)
{
    test_pool pool;
    message_sender senders[3];
    test_ioqueue queue(2);
    const connected_streams streams;
    pj_activesock_cb callbacks;
    callbacks.on_data_sent = message_sender::on_sent;
    pj_activesock_t* asock;
    ASSERT_EQ(pj_activesock_create(pool, streams.ours, PJ_SOCK_STREAM, nullptr, queue, &callbacks, nullptr, &asock),
              PJ_SUCCESS);
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back(&message_sender::run, &senders[i], asock, "abc"[i]);

    std::string message(message_sender::SIZE, '\0');
    for (int i = 0; i < 3 * message_sender::COUNT; ++i) {
        for (size_t size = 0; size < message.size();) {
            int64_t length = std::min<int64_t>(700, static_cast<int64_t>(message.size() - size));
            ASSERT_EQ(pj_sock_recv(streams.theirs, &message[size], &length, 0), PJ_SUCCESS);
            size += static_cast<size_t>(length);
        }
        ASSERT_EQ(message.find_first_not_of(message[0]), std::string::npos) << "message " << i;
    }
    for (std::thread& thread : threads)
        thread.join();
    // At least one send must have been left pending by the slow reader, or the wait for on_sent
    // would not have been tried.
    EXPECT_GT(senders[0].waits, 0);
    pj_activesock_close(asock);
    pj_sock_close(streams.theirs);
}

/// Reads words that end with a blank, and notes each event.
struct word_reader {
    std::vector<std::string> events;

    static bool read(pj_activesock_t* asock, void* data, size_t size, pj_status_t status, size_t* remainder)
    {
        const std::string_view text(static_cast<char*>(data), size);
        // Without a blank, rfind gives npos and adding 1 wraps to 0, so nothing is used and
        // everything remains. In "two thr" the blank is at 3: 4 bytes are used, 3 remain.
        const size_t used = text.rfind(' ') + 1;
        owner_of<word_reader>(asock).events.push_back(std::string(text) + ":" + std::to_string(status));
        *remainder = size - used;
        // The remainder must stand at the front of the buffer, where the next data is appended to
        // it. The two ranges may overlap, hence memmove.
        std::memmove(data, text.data() + used, *remainder);
        return true;
    }
};

TEST(ActiveSock, StreamsKeepTheRemainderAndTellTheirEndOnce)
{
    enum ending { CLOSED, RESET, TOO_LONG };
    // "one t" leaves "t", to which "wo thr" is added. In the last case the buffer of 10 already
    // holds "thr" and takes 7 of the 9 letters; as the reader uses none of them, the error follows
    // with the same text.
    const struct {
        ending end;
        std::vector<std::string> events;
    } cases[] = {
        {CLOSED, {"one t:0", "two thr:0", "thr:70016"}},
        {RESET, {"one t:0", "two thr:0", "thr:130054"}},
        {TOO_LONG, {"one t:0", "two thr:0", "threeeeeee:0", "threeeeeee:70017"}},
    };
    for (const auto& each : cases) {
        test_pool pool;
        test_ioqueue queue;
        const connected_streams streams;
        word_reader reader;
        pj_activesock_cb callbacks;
        callbacks.on_data_read = word_reader::read;
        pj_activesock_t* asock;
        ASSERT_EQ(pj_activesock_create(pool, streams.ours, PJ_SOCK_STREAM, nullptr, queue, &callbacks, &reader, &asock),
                  PJ_SUCCESS);
        EXPECT_EQ(pj_activesock_start_read(asock, pool, 10, 0), PJ_SUCCESS);

        const auto send = [&](std::string_view text) {
            int64_t length = static_cast<int64_t>(text.size());
            pj_sock_send(streams.theirs, text.data(), &length, 0);
            EXPECT_EQ(queue.poll(1000), 1);
        };
        send("one t");
        send("wo thr");
        if (each.end == TOO_LONG)
            send("eeeeeeeee");
        if (each.end == RESET) {
            // Lingering for zero seconds makes close reset the connection instead of ending it in
            // order, so it must be set first.
            const linger at_once = {1, 0};
            setsockopt(streams.theirs, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
            close(streams.theirs);
        } else {
            pj_sock_close(streams.theirs);
        }
        queue.poll(each.end == TOO_LONG ? 0 : 1000);
        EXPECT_EQ(queue.poll(0), 0);
        EXPECT_EQ(reader.events, each.events);
        pj_activesock_close(asock);
    }
}

// ---- closing ----

/// An active socket together with all that its callbacks use.
struct short_lived {
    std::mutex* lock = nullptr;  ///< the owner also holds it while closing the socket
    test_pool pool;
    pj_activesock_t* asock = nullptr;
    std::atomic<int> received{0};
    std::atomic<bool>* gone = nullptr;  ///< set by a callback that closes the socket and frees this

    static bool receive(pj_activesock_t* asock, void*, size_t, const pj_sockaddr*, int, pj_status_t)
    {
        auto& self = owner_of<short_lived>(asock);
        // The mutex belongs to the test, not to self, so the guard can still release it after self
        // is deleted.
        const std::lock_guard guard(*self.lock);
        if (++self.received < 20 || !self.gone)
            return true;
        // Copied first, since the member goes with self. The socket is closed before its pool is
        // freed, and the flag is set last, because the test may then end the round and the flag
        // with it.
        std::atomic<bool>* gone = self.gone;
        pj_activesock_close(asock);
        delete &self;
        *gone = true;
        return false;
    }
};

TEST(ActiveSock, ClosesInMidTraffic)
{
    for (const bool in_callback : {false, true}) {
        std::mutex lock;
        std::vector<std::unique_ptr<short_lived>> closed;  // until the last poll is over
        // Declared after the lock and the closed sockets, so it is destroyed before them: a
        // callback that waited for the lock during a close may still use both.
        test_ioqueue queue(3);
        pj_sockaddr address;
        pj_sock_close(open_on_loopback(PJ_SOCK_DGRAM, &address));
        std::atomic<bool> stop{false};
        // Takes its own copy of the address, because each round passes the original to be written
        // again while this thread is running.
        std::thread traffic([&, destination = address] {
            pj_sockaddr unused;
            const pj_sock_t sock = open_on_loopback(PJ_SOCK_DGRAM, &unused);
            while (!stop) {
                int64_t size = 1;
                pj_sock_sendto(sock, "x", &size, 0, &destination, PJ_SOCKADDR_IN_SIZE);
            }
            pj_sock_close(sock);
        });

        for (int round = 0; round < 60; ++round) {
            std::atomic<bool> gone{false};
            auto* victim = new short_lived;
            victim->lock = &lock;
            if (in_callback)
                victim->gone = &gone;
            pj_activesock_cb callbacks;
            callbacks.on_data_recvfrom = short_lived::receive;
            // The port is free again each time, although other threads wait for its packets.
            const pj_sock_t sock = open_on_loopback(PJ_SOCK_DGRAM, &address, pj_sockaddr_get_port(&address));
            ASSERT_EQ(pj_activesock_create(victim->pool, sock, PJ_SOCK_DGRAM, nullptr, queue, &callbacks, victim,
                                           &victim->asock),
                      PJ_SUCCESS);
            EXPECT_EQ(pj_activesock_start_recvfrom(victim->asock, victim->pool, 100, 0), PJ_SUCCESS);
            if (in_callback) {
                while (!gone)
                    std::this_thread::yield();
            } else {
                while (victim->received < 20)
                    std::this_thread::yield();
                // Holding the lock keeps the close from falling into the middle of a callback.
                const std::lock_guard guard(lock);
                pj_activesock_close(victim->asock);
                closed.emplace_back(victim);
            }
        }
        stop = true;
        traffic.join();
    }
}

}  // namespace
