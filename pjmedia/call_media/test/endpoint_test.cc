/// The workers that poll a call's sockets.

#include <pjmedia/endpoint.h>

#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <ctime>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include <pj/ioqueue.h>
#include <pj/status.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <testing/test_pool.h>

#include <gtest/gtest.h>
#include "testing/happens.h"

namespace {

// In milliseconds. As a poll or wait time it means that a test gets on only when something wakes
// the sleeper, since running out would take far too long.
constexpr uint32_t AN_HOUR = 3'600'000;

/// A socket on the endpoint's queue. Whatever arrives there runs `on_packet` on a worker.
class Endpoint : public testing::Test {
protected:
    /// A worker that has nothing to do sleeps longer than a test may take.
    void create(uint32_t worker_count)
    {
        ASSERT_EQ(pjmedia_endpt_create(pool_.factory(), nullptr, worker_count, &endpoint_), PJ_SUCCESS);
        pjmedia_endpt_set_poll_timeout(endpoint_, AN_HOUR);

        int ends[2];
        // One end goes to the queue and the tests write to the other. Datagrams keep their bounds,
        // so each send completes one read.
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM, 0, ends), 0);
        peer_ = ends[1];
        const pj_ioqueue_callback callbacks = {.on_read_complete = [](pj_ioqueue_key_t* key, auto...) {
            static_cast<Endpoint*>(pj_ioqueue_get_user_data(key))->receive();
        }};
        ASSERT_EQ(pj_ioqueue_register_sock(pjmedia_endpt_get_ioqueue(endpoint_), ends[0], this, &callbacks, &key_),
                  PJ_SUCCESS);
        // Without a pending read, no packet would ever reach the callback.
        expect_packet();
    }
    ~Endpoint() override
    {
        // A test that never calls create has nothing to take down.
        if (!endpoint_)
            return;
        // The workers come first: their callbacks use the key and this object, which must both
        // outlast them.
        pjmedia_endpt_stop_threads(endpoint_);
        pj_ioqueue_unregister(key_);
        pjmedia_endpt_destroy(endpoint_);
        close(peer_);
    }

    void send_packet() { EXPECT_EQ(send(peer_, "x", 1, 0), 1); }
    void wait_for_packets(int count)
    {
        EXPECT_TRUE(happens([&] { return received_ >= count; })) << "for packet " << count << " after " << received_;
    }

    test_pool pool_;
    pjmedia_endpt* endpoint_ = nullptr;
    std::function<void()> on_packet_ = [] {};
    std::atomic<int> received_ = 0;

private:
    void expect_packet()
    {
        int64_t length = sizeof buffer_;
        // The flag makes the read complete through the callback even if a packet is already there,
        // so no packet is consumed here uncounted.
        EXPECT_EQ(pj_ioqueue_recv(key_, &op_key_, buffer_, &length, PJ_IOQUEUE_ALWAYS_ASYNC), PJ_EPENDING);
    }
    void receive()
    {
        // The next read is asked for only after on_packet_ returns, so two workers never run it at
        // once. The count rises last: whoever sees it reach n knows that n callbacks have ended
        // and that a further read is pending.
        on_packet_();
        expect_packet();
        ++received_;
        received_.notify_all();
    }

    int peer_ = -1;
    pj_ioqueue_key_t* key_ = nullptr;
    pj_ioqueue_op_key_t op_key_;
    char buffer_[8] = {};
};

/// The service may set it.
TEST_F(Endpoint, WorkersWaitAlsoWithoutATimeOut)
{
    create(1);
    pjmedia_endpt_set_poll_timeout(endpoint_, 0);
    send_packet();  // ends the poll of an hour
    wait_for_packets(1);
    const std::clock_t before = std::clock();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    // The clock counts processor time, not elapsed time. A worker spinning through the 200 ms
    // would use about 0.2 s, twice the limit.
    EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 10);
}

TEST_F(Endpoint, WorkersRestUntilTheLastPauseIsTakenBack)
{
    create(2);
    pjmedia_endpt_pause_threads(endpoint_);
    pjmedia_endpt_pause_threads(endpoint_);
    send_packet();
    // Two pauses less one resume leave one in force, so the packet stays in the socket.
    pjmedia_endpt_resume_threads(endpoint_);
    // Would wait for a poll, and so for the packet, if one ran.
    EXPECT_EQ(pjmedia_endpt_wait_graceful_exit(endpoint_, AN_HOUR), PJ_SUCCESS);
    EXPECT_EQ(received_, 0);
    pjmedia_endpt_resume_threads(endpoint_);
    wait_for_packets(1);

    // The workers that are started again know nothing of a pause.
    pjmedia_endpt_pause_threads(endpoint_);
    pjmedia_endpt_stop_threads(endpoint_);
    EXPECT_EQ(pjmedia_endpt_atexit(endpoint_, [] {}), PJ_EINVALIDOP);
    // No resume follows the third pause, yet the second packet must arrive: stopping and starting
    // drops the pause.
    EXPECT_EQ(pjmedia_endpt_start_threads(endpoint_), PJ_SUCCESS);
    send_packet();
    wait_for_packets(2);
}

TEST_F(Endpoint, WhoWaitsForTheWorkersWaitsForTheirCallbacks)
{
    std::atomic<bool> is_inside = false;
    std::atomic<bool> may_leave = false;
    // Set before create, because from then on a worker may call it.
    on_packet_ = [&] {
        EXPECT_EQ(pjmedia_endpt_wait_graceful_exit(endpoint_, AN_HOUR), PJ_SUCCESS);  // not for itself
        is_inside = true;
        is_inside.notify_all();
        may_leave.wait(false);
        // Cleared as the last step, so anyone let go while the callback is still held sees true
        // and fails.
        is_inside = false;
    };
    create(1);
    send_packet();
    is_inside.wait(false);
    // The worker is held inside its callback, so a wait of 1 ms has to run out.
    EXPECT_EQ(pjmedia_endpt_wait_graceful_exit(endpoint_, 1), PJ_ETIMEDOUT);

    std::thread waiting([&] {
        EXPECT_EQ(pjmedia_endpt_wait_graceful_exit(endpoint_, AN_HOUR), PJ_SUCCESS);
        EXPECT_FALSE(is_inside);
    });
    std::thread pausing([&] {
        pjmedia_endpt_pause_threads(endpoint_);
        EXPECT_FALSE(is_inside);
        pjmedia_endpt_resume_threads(endpoint_);
    });
    // Neither of them holds up those who change something meanwhile.
    pjmedia_endpt_set_poll_timeout(endpoint_, 1);
    // If this or the call before it blocked behind the two waiting threads, may_leave would never
    // be set and the test would hang.
    EXPECT_EQ(pjmedia_endpt_atexit(endpoint_, [] {}), PJ_SUCCESS);
    may_leave = true;
    may_leave.notify_all();
    waiting.join();
    pausing.join();
}

TEST_F(Endpoint, WhatCallbacksUseIsReleasedWhenTheyHaveEnded)
{
    std::atomic<bool> is_inside = false;
    std::atomic<bool> may_leave = false;
    on_packet_ = [&] {
        is_inside = true;
        is_inside.notify_all();
        may_leave.wait(false);
    };
    // With one worker held in the callback, the other is free to poll, and its rounds must not
    // bring about the release.
    create(2);
    const std::atomic<size_t>& used = static_cast<pj_caching_pool*>(pool_.factory())->used_size;
    const size_t before = used;
    const auto create_and_release = [this] {
        pjmedia_endpt_release_pool(endpoint_, pjmedia_endpt_create_pool(endpoint_, "used", 10'000, 0));
    };
    send_packet();
    is_inside.wait(false);
    create_and_release();
    // The pool has been released, but its memory must stay in use while a callback that might
    // still read it is running.
    EXPECT_GT(used, before);
    may_leave = true;
    may_leave.notify_all();
    wait_for_packets(1);
    pjmedia_endpt_pause_threads(endpoint_);
    // The release may come a little after the callback ends, so it is waited for. With all workers
    // paused, the next one must take effect at once.
    EXPECT_TRUE(happens([&] { return used == before; })) << used;
    create_and_release();
    EXPECT_EQ(used, before) << "nobody runs";
    pjmedia_endpt_resume_threads(endpoint_);
}

TEST_F(Endpoint, WorksWhileSeveralThreadsPauseItAndWaitForIt)
{
    constexpr int PACKETS = 500;
    std::atomic<int> rests = 0;
    // Runs on a worker. A callback that overlapped the time between a pause and its resume could
    // see a count above zero.
    on_packet_ = [&] { EXPECT_EQ(rests, 0); };
    create(3);
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; i++) {
        threads.emplace_back([&] {
            while (received_ < PACKETS) {
                pjmedia_endpt_pause_threads(endpoint_);
                // Up to three threads may be here together, since pauses nest. Hence a counter and
                // not a flag.
                rests++;
                rests--;
                pjmedia_endpt_resume_threads(endpoint_);
                EXPECT_EQ(pjmedia_endpt_wait_graceful_exit(endpoint_, AN_HOUR), PJ_SUCCESS);
            }
        });
    }
    for (int i = 1; i <= PACKETS; i++) {
        send_packet();
        // Each packet is awaited before the next is sent. With a poll time of an hour, a single
        // lost wake-up would show as a packet that does not arrive.
        wait_for_packets(i);
    }
    for (std::thread& thread : threads)
        thread.join();
}

TEST_F(Endpoint, ExitCallbacksRunAtItsEnd)
{
    // Static because the exit callbacks are lambdas without captures and can reach no local
    // variable.
    static std::string order;
    pjmedia_endpt* endpoint = nullptr;
    EXPECT_EQ(pjmedia_endpt_create(pool_.factory(), nullptr, 17, &endpoint), PJ_EINVAL);
    // An endpoint without workers is valid, while 17 of them are refused above.
    ASSERT_EQ(pjmedia_endpt_create(pool_.factory(), nullptr, 0, &endpoint), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_endpt_atexit(endpoint, [] { order += "first "; }), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_endpt_atexit(endpoint, [] { order += "second"; }), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_endpt_destroy(endpoint), PJ_SUCCESS);
    // They run in the order they were registered, not in reverse.
    EXPECT_EQ(order, "first second");
}

/// Memory runs short at each place in turn, until it is enough.
TEST(MediaApi, AStartThatFailsLeavesNothingBehind)
{
    static int pools_left;
    static decltype(pj_pool_factory::create_pool) create_pool;
    test_pool pool;
    pj_pool_factory* factory = pool.factory();
    create_pool = factory->create_pool;
    factory->create_pool = [](pj_pool_factory* self, const char* name, size_t initial_size, size_t increment_size) {
        // With 2 pools left, the first two requests succeed and every later one gets null, as the
        // number only goes on falling.
        return pools_left-- > 0 ? create_pool(self, name, initial_size, increment_size) : nullptr;
    };
    const auto used_memory = [factory] {
        size_t total = 0;
        factory->get_used_capacity(factory, &total);
        return total;
    };
    const size_t before = used_memory();
    int failures = 0;
    // Each round allows one pool more than the last, beginning with none. The loop ends at the
    // first start that succeeds, when `failures` equals the number of pools allowed.
    while (pools_left = failures, setup_media_endpt(factory) != PJ_SUCCESS) {
        failures++;
        ASSERT_EQ(ko_global_media_context_get_endpt(), nullptr);
        // Compared after every failure, so a leak shows at the very place where the start broke
        // off.
        ASSERT_EQ(used_memory(), before);
    }
    EXPECT_GE(failures, 2);
    ko_global_media_context_destroy_endpt();
    EXPECT_EQ(used_memory(), before);
}

}  // namespace
