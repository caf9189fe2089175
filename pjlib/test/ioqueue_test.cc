/// Sockets that several threads poll.

#include <pj/ioqueue.h>

#include <gmock/gmock.h>

#include <chrono>
#include <future>
#include <numeric>
#include <string>

#include "io_peers.h"

namespace {

using std::chrono::steady_clock;
using testing::ElementsAre;

/// Collects the results of a key's operations, in their order. It is the key's user data.
struct recorder {
    // Byte counts of reads and writes, and statuses of connects, all in one series.
    std::vector<int64_t> results;
    std::vector<pj_ioqueue_op_key_t*> op_keys;

    // Serves reads and writes alike. It runs in the thread that polls and takes no lock, so the
    // tests that read a recorder poll in their own thread.
    static void record(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, int64_t bytes)
    {
        auto* self = static_cast<recorder*>(pj_ioqueue_get_user_data(key));
        self->results.push_back(bytes);
        self->op_keys.push_back(op_key);
    }
    // The status takes the place of the byte count and there is no operation key, so a connect
    // leaves 0 or an error in results and a null in op_keys.
    static void record_connect(pj_ioqueue_key_t* key, pj_status_t status) { record(key, nullptr, status); }
};
constexpr pj_ioqueue_callback RECORD = {recorder::record, recorder::record, recorder::record_connect};

// The recorder must outlive the key, which hands it to each callback. Once a socket is added, the
// tests end its use by unregistering the key and do not close it themselves.
pj_ioqueue_key_t* add(pj_ioqueue_t* queue, pj_sock_t sock, recorder* user_data)
{
    pj_ioqueue_key_t* key = nullptr;
    EXPECT_EQ(pj_ioqueue_register_sock(queue, sock, user_data, &RECORD, &key), PJ_SUCCESS);
    return key;
}

void send_one_byte(pj_sock_t from, const pj_sockaddr& to)
{
    // The length goes in by pointer, hence the variable. One byte makes the matching receive
    // complete with a result of 1.
    int64_t length = 1;
    EXPECT_EQ(pj_sock_sendto(from, "x", &length, 0, &to, PJ_SOCKADDR_IN_SIZE), PJ_SUCCESS);
}

TEST(IoQueue, KeysAreLimitedAndRest)
{
    test_pool pool;
    pj_ioqueue_t* refused;
    EXPECT_EQ(pj_ioqueue_create(pool, 0, &refused), PJ_EINVAL);
    EXPECT_EQ(pj_ioqueue_create(pool, 65, &refused), PJ_EINVAL);

    test_ioqueue queue(0, 2);
    pj_sockaddr address;
    recorder events;
    pj_ioqueue_key_t* first = add(queue, open_on_loopback(PJ_SOCK_DGRAM, &address), &events);
    pj_ioqueue_key_t* second = add(queue, open_on_loopback(PJ_SOCK_DGRAM, &address), &events);
    // Each call overwrites address, which ends up as that of this third socket. The datagram below
    // therefore goes from the socket to itself.
    const pj_sock_t third = open_on_loopback(PJ_SOCK_DGRAM, &address);
    pj_ioqueue_key_t* key;
    EXPECT_EQ(pj_ioqueue_register_sock(queue, third, &events, &RECORD, &key), PJ_ETOOMANY);

    EXPECT_EQ(pj_ioqueue_unregister(first), PJ_SUCCESS);
    // Unregistering again succeeds and changes nothing. In particular it must not free a second
    // place.
    EXPECT_EQ(pj_ioqueue_unregister(first), PJ_SUCCESS);
    // Two places, one key in use and one at rest: there is still no room. The refusal leaves the
    // socket open, so the same one is tried again below.
    EXPECT_EQ(pj_ioqueue_register_sock(queue, third, &events, &RECORD, &key), PJ_ETOOMANY) << "its key rests";

    const auto start = steady_clock::now();
    // The key that is left has no operation under way, yet the poll must last its full time
    // instead of returning at once. The wait also lets the first key finish its rest.
    EXPECT_EQ(queue.poll(500), 0);
    EXPECT_GE(steady_clock::now() - start, std::chrono::milliseconds(500)) << "with nothing to wait for";
    // The rested key is handed out again at the same address, so first is valid from here on and
    // stands for the third socket.
    EXPECT_EQ(add(queue, third, &events), first);

    pj_ioqueue_op_key_t op_key;
    char data;
    int64_t length = 1;
    // Nothing has arrived yet, so the receive waits. Its operation key and its buffer have to stay
    // in place until the poll has completed it.
    EXPECT_EQ(pj_ioqueue_recv(first, &op_key, &data, &length, 0), PJ_EPENDING);
    send_one_byte(third, address);
    EXPECT_EQ(queue.poll(1000), 1);
    EXPECT_THAT(events.results, ElementsAre(1));
    pj_ioqueue_unregister(first);
    pj_ioqueue_unregister(second);
}

TEST(IoQueue, APollProcessesAtMost16Events)
{
    test_ioqueue queue;
    recorder events;
    pj_ioqueue_key_t* keys[20];
    pj_ioqueue_op_key_t op_keys[20];
    // All twenty receives write to this one byte, as only their number matters.
    char data;
    for (int i = 0; i < 20; ++i) {
        pj_sockaddr address;
        const pj_sock_t sock = open_on_loopback(PJ_SOCK_DGRAM, &address);
        keys[i] = add(queue, sock, &events);
        int64_t length = 1;
        EXPECT_EQ(pj_ioqueue_recv(keys[i], &op_keys[i], &data, &length, PJ_IOQUEUE_ALWAYS_ASYNC), PJ_EPENDING);
        send_one_byte(sock, address);
    }
    // 20 sockets are ready: the first poll takes 16 of them, the second the remaining 4, and the
    // third finds none. What exceeds the limit is put off and not lost.
    EXPECT_EQ(queue.poll(1000), 16);
    EXPECT_EQ(queue.poll(1000), 4);
    EXPECT_EQ(queue.poll(0), 0);
    EXPECT_EQ(events.results.size(), 20U);
    for (pj_ioqueue_key_t* key : keys)
        pj_ioqueue_unregister(key);
}

TEST(IoQueue, SocketsJoinAPollThatWaits)
{
    test_ioqueue queue;
    constexpr int ROUNDS = 20;
    std::promise<void> received[ROUNDS];
    std::thread poller([&] {
        // Each poll must return exactly one event. If the arrival or the removal of a socket ended
        // a poll with 0, the count of rounds would no longer fit.
        for (int round = 0; round < ROUNDS; ++round)
            EXPECT_EQ(queue.poll(60000), 1);
    });

    pj_ioqueue_callback callback;
    callback.on_read_complete = [](pj_ioqueue_key_t* key, pj_ioqueue_op_key_t*, int64_t) {
        static_cast<std::promise<void>*>(pj_ioqueue_get_user_data(key))->set_value();
    };
    // Each round registers its socket while the other thread may already be waiting in a poll that
    // began without it.
    for (std::promise<void>& each : received) {
        pj_sockaddr address;
        const pj_sock_t sock = open_on_loopback(PJ_SOCK_DGRAM, &address);
        pj_ioqueue_key_t* key;
        ASSERT_EQ(pj_ioqueue_register_sock(queue, sock, &each, &callback, &key), PJ_SUCCESS);
        pj_ioqueue_op_key_t op_key;
        char data;
        int64_t length = 1;
        EXPECT_EQ(pj_ioqueue_recv(key, &op_key, &data, &length, 0), PJ_EPENDING);
        send_one_byte(sock, address);
        // 20 seconds are less than the 60 of the poll. A poll that overlooks the new socket thus
        // fails here, before its own timeout could hide the fault.
        EXPECT_EQ(each.get_future().wait_for(std::chrono::seconds(20)), std::future_status::ready);
        // Has to come before the end of the round, as the operation key and the buffer lie on its
        // stack.
        pj_ioqueue_unregister(key);
    }
    poller.join();
}

TEST(IoQueue, TellsHowAConnectEnded)
{
    for (const bool listening : {true, false}) {
        test_ioqueue queue;
        recorder events;
        pj_sockaddr address;
        pj_sockaddr unused;
        // Without listen the socket still occupies its port, so nobody else can answer there and
        // the connect is refused.
        const pj_sock_t peer = open_on_loopback(PJ_SOCK_STREAM, &address);
        if (listening) {
            EXPECT_EQ(listen(peer, 1), 0);
        }
        pj_ioqueue_key_t* key = add(queue, open_on_loopback(PJ_SOCK_STREAM, &unused), &events);
        // Pending in both cases: success and refusal are told by the callback alone.
        EXPECT_EQ(pj_ioqueue_connect(key, &address, PJ_SOCKADDR_IN_SIZE), PJ_EPENDING);
        // A poll may return 0 before the connect has ended, so polling goes on until there is a
        // result. Only an error of the poll itself ends the loop early.
        while (events.results.empty() && queue.poll(5000) >= 0) {
        }
        EXPECT_THAT(events.results, ElementsAre(listening ? 0 : -1));
        pj_ioqueue_unregister(key);
        pj_sock_close(peer);
    }
}

/// Sends on a stream whose peer does not read, until a send has to wait. Returns what went out before.
std::string fill(pj_ioqueue_key_t* key, pj_ioqueue_op_key_t* op_key, const std::string& piece, const pj_sockaddr& peer)
{
    std::string sent;
    for (;;) {
        // Set anew for each send, because the call overwrites it with the number of bytes taken.
        int64_t length = static_cast<int64_t>(piece.size());
        const pj_status_t status = pj_ioqueue_sendto(key, op_key, piece.data(), &length, 0, &peer, PJ_SOCKADDR_IN_SIZE);
        if (status != PJ_SUCCESS) {
            EXPECT_EQ(status, PJ_EPENDING);
            // The piece that has to wait is not in the returned text, although it will go out
            // later. Callers add it themselves.
            return sent;
        }
        // A stream may take just a part of the piece, and only that part counts as sent.
        sent += piece.substr(0, static_cast<size_t>(length));
    }
}

TEST(IoQueue, WaitingSendsGoOutWholeAndInOrder)
{
    test_ioqueue queue;
    recorder events;
    const connected_streams streams;
    pj_ioqueue_key_t* key = add(queue, streams.ours, &events);
    const pj_sockaddr peer;  // a stream needs none
    const std::string pieces[] = {std::string(50000, 'a'), std::string(50000, 'b'), std::string(10, 'c')};
    pj_ioqueue_op_key_t op_keys[3];

    std::string expected = fill(key, &op_keys[0], pieces[0], peer);
    // While the first piece waits, later ones must queue behind it. Even the 10 bytes of the last
    // one may not slip ahead, so nothing goes out at once.
    for (int i = 1; i < 3; ++i)
        EXPECT_EQ(fill(key, &op_keys[i], pieces[i], peer), "");
    int64_t length = 10;
    // This operation key still belongs to a waiting send and cannot carry another.
    EXPECT_EQ(pj_ioqueue_send(key, &op_keys[2], pieces[2].data(), &length, 0), PJ_EBUSY);
    // What went out at once is followed by the three waiting pieces in full: 50000 + 50000 + 10
    // bytes.
    expected = std::accumulate(std::begin(pieces), std::end(pieces), expected);

    std::string received(expected.size(), '\0');
    for (size_t size = 0; size < received.size();) {
        queue.poll(0);
        length = 1000;
        // Must not block: the same thread reads and polls, and the queue sends more only after
        // reading has made room and the next poll has run.
        const pj_status_t status = pj_sock_recv(streams.theirs, &received[size], &length, MSG_DONTWAIT);
        if (status == PJ_SUCCESS)
            size += static_cast<size_t>(length);
    }
    // Compared as a truth value, since a failed EXPECT_EQ would print two texts of more than
    // 100000 characters.
    EXPECT_TRUE(received == expected);
    // One result for each piece with its full size, however many partial writes it took.
    EXPECT_THAT(events.results, ElementsAre(50000, 50000, 10));
    EXPECT_THAT(events.op_keys, ElementsAre(&op_keys[0], &op_keys[1], &op_keys[2]));

    pj_ioqueue_send_stat stat;
    EXPECT_EQ(pj_ioqueue_get_send_stat(key, &stat), PJ_SUCCESS);
    // Neither the sends that went out at once nor the one refused as busy are counted. As the
    // queue did not run empty between the three, they form one busy period.
    EXPECT_EQ(stat.queued, 3U);
    EXPECT_EQ(stat.completed, 3U);
    EXPECT_EQ(stat.busy_periods, 1U);
    EXPECT_EQ(stat.drained, 1U);
    EXPECT_EQ(stat.failures, 0U);
    EXPECT_EQ(stat.oldest_age_msec, 0U);
    pj_ioqueue_unregister(key);
    pj_sock_close(streams.theirs);
}

TEST(IoQueue, UnregisteringFreesTheOperationKeys)
{
    test_ioqueue queue;
    recorder events;
    const std::string piece(50000, 'a');
    pj_ioqueue_op_key_t op_key;
    for (int round = 0; round < 2; ++round) {
        const connected_streams streams;
        pj_ioqueue_key_t* key = add(queue, streams.ours, &events);
        // The first round leaves the operation key with a send that waits. In the second, fill
        // would meet PJ_EBUSY instead of PJ_EPENDING if unregistering had not freed it.
        fill(key, &op_key, piece, {});
        EXPECT_EQ(pj_ioqueue_unregister(key), PJ_SUCCESS);
        pj_sock_close(streams.theirs);
    }
    EXPECT_EQ(queue.poll(0), 0);
    // Sends cut off by unregistering are dropped without a callback.
    EXPECT_THAT(events.results, ElementsAre());
}

TEST(IoQueue, UnregisteringEndsTheUseOfBuffers)
{
    test_ioqueue queue;
    recorder events;
    for (int round = 0; round < 50; ++round) {
        pj_sockaddr address;
        pj_ioqueue_key_t* key = add(queue, open_on_loopback(PJ_SOCK_DGRAM, &address), &events);
        std::atomic<bool> sending{false};
        char data = 'a';
        std::thread sender([&] {
            pj_ioqueue_op_key_t op_key;
            int64_t length = 1;
            // Ends only when a send fails, so unregistering must make the sends of other threads
            // fail or the join below would hang.
            while (pj_ioqueue_sendto(key, &op_key, &data, &length, 0, &address, PJ_SOCKADDR_IN_SIZE) == PJ_SUCCESS)
                sending = true;
        });
        // Waits for the first successful send, so that unregistering falls among running sends.
        while (!sending)
            std::this_thread::yield();
        pj_ioqueue_unregister(key);
        data = 'b';  // for the thread sanitizer to see
        sender.join();
    }
}

}  // namespace
