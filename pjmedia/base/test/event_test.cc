/// Events between media objects.

#include <pjmedia/event.h>

#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>
#include <pj/status.h>

#include "testing/happens.h"
#include "testing/test_pool.h"

namespace {

// Checks the event manager: who receives an event, in which order, and what callbacks and other
// threads may do meanwhile. Events are published either directly, with the callbacks run before
// the call returns, or posted to a queue that the manager's own thread empties. slow_subscriber
// blocks that thread, so that a test can fill the queue or change subscriptions at a known moment.
// The flag given with a subscription tells when its callback has returned; only after
// unsubscribing and seeing it at zero may the subscriber's data go.
pjmedia_event make_event(uint32_t type)
{
    pjmedia_event event;
    pjmedia_event_init(&event, type, nullptr, nullptr);
    return event;
}

pj_status_t publish(void* publisher, uint32_t type, uint32_t flags = 0)
{
    // The event is local to this function, although a posted one may be delivered after the
    // return.
    pjmedia_event event = make_event(type);
    return pjmedia_event_publish(nullptr, publisher, &event, flags);
}

class Events : public testing::Test {
protected:
    // No pointer to the manager is asked for. It becomes the instance that the calls with a null
    // manager use.
    Events() { EXPECT_EQ(pjmedia_event_mgr_create(pool_, 0, nullptr), PJ_SUCCESS); }
    ~Events() override
    {
        // Some tests destroy the manager themselves.
        if (pjmedia_event_mgr_instance())
            pjmedia_event_mgr_destroy(nullptr);
    }

    test_pool pool_;
    // Only their addresses matter, as the identity of who publishes.
    int camera_ = 0, decoder_ = 0;  ///< publishers
};

/// Holds the manager's thread inside a callback until it is released.
struct slow_subscriber {
    static pj_status_t on_event(const pjmedia_event* event, void* user_data)
    {
        auto* self = static_cast<slow_subscriber*>(user_data);
        // Written on the manager's thread before entered is set. Tests read it once the callback
        // has returned.
        self->types.push_back(event->type);
        self->entered = true;
        self->entered.notify_all();
        // released stays true once set, so later callbacks pass straight through.
        self->released.wait(false);
        return PJ_SUCCESS;
    }
    void release()
    {
        // Set before the notification, or the woken thread would see false and sleep on.
        released = true;
        released.notify_all();
    }

    std::vector<uint32_t> types;
    std::atomic<bool> entered{false}, released{false};
    // Handed to the manager with the subscription; not touched by the callback itself.
    std::atomic<int32_t> in_callback{0};
};

void wait_for_zero(const std::atomic<int32_t>& flag)
{
    EXPECT_TRUE(happens([&] { return flag == 0; }));
}

}  // namespace

TEST_F(Events, ReachWhoeverSubscribedToTheirPublisher)
{
    std::string heard;
    const pjmedia_event_cb any = [](const pjmedia_event*, void* text) -> pj_status_t {
        *static_cast<std::string*>(text) += 'a';
        return PJ_EBUSY;
    };
    const pjmedia_event_cb one = [](const pjmedia_event*, void* text) -> pj_status_t {
        *static_cast<std::string*>(text) += 'c';
        return PJ_EEXISTS;
    };
    pjmedia_event_subscribe(nullptr, one, &heard, &camera_);
    // The same subscription again changes nothing: one event of the camera still adds a single
    // 'c'.
    pjmedia_event_subscribe(nullptr, one, &heard, &camera_);
    pjmedia_event_subscribe(nullptr, any, &heard, nullptr);

    // Callbacks run in the order of subscription and a failure does not end the round, so 'c' and
    // 'a' are both added. The first failure is returned.
    EXPECT_EQ(publish(&camera_, PJMEDIA_EVENT_DROP_FRAME), PJ_EEXISTS);
    EXPECT_EQ(publish(&decoder_, PJMEDIA_EVENT_DROP_FRAME), PJ_EBUSY);
    EXPECT_EQ(heard, "caa");

    pjmedia_event_subscribe(nullptr, one, &heard, &decoder_);
    // Null user data fits whatever data the callback was subscribed with. The subscription to the
    // decoder stays.
    pjmedia_event_unsubscribe(nullptr, one, nullptr, &camera_);
    publish(&camera_, PJMEDIA_EVENT_DROP_FRAME);
    publish(&decoder_, PJMEDIA_EVENT_DROP_FRAME);
    // The camera now adds only 'a', the decoder 'a' and then 'c'.
    EXPECT_EQ(heard, "caaaac");
}

TEST_F(Events, ACallbackMayPublishAndChangeTheSubscriptions)
{
    struct state {
        std::string heard;
        int publisher;
    } shared;
    constexpr uint32_t FIRST = pjmedia_fourcc("1..."), SECOND = pjmedia_fourcc("2...");

    // Static, so that the lambdas can name these callbacks without a capture, which would keep
    // them from converting to function pointers.
    static constexpr pjmedia_event_cb NEXT = [](const pjmedia_event*, void* user_data) -> pj_status_t {
        static_cast<state*>(user_data)->heard += 'n';
        return PJ_SUCCESS;
    };
    // Ends itself and the next one, comes back, and publishes: all inside the delivery of the first event.
    static constexpr pjmedia_event_cb BUSY = [](const pjmedia_event* event, void* user_data) -> pj_status_t {
        auto* self = static_cast<state*>(user_data);
        // The lowest byte of the type is the first character of its code, here '1' or '2'.
        self->heard += static_cast<char>(event->type);
        if (event->type != FIRST)
            return PJ_EBUSY;
        pjmedia_event_unsubscribe(nullptr, BUSY, user_data, nullptr);
        pjmedia_event_unsubscribe(nullptr, NEXT, user_data, nullptr);
        // Subscribed anew during the delivery, it does not get the first event a second time.
        pjmedia_event_subscribe(nullptr, BUSY, user_data, nullptr);
        // Succeeds although the second event will be answered with PJ_EBUSY: it is delivered only
        // after this callback has returned.
        EXPECT_EQ(publish(&self->publisher, SECOND), PJ_SUCCESS);
        self->heard += '.';
        return PJ_SUCCESS;
    };
    pjmedia_event_subscribe(nullptr, BUSY, &shared, nullptr);
    pjmedia_event_subscribe(nullptr, NEXT, &shared, nullptr);
    // The outer call also delivers the nested event and returns its failure. The '.' therefore
    // comes before the '2', and NEXT, ended in time, adds no 'n'.
    EXPECT_EQ(publish(&shared.publisher, FIRST), PJ_EBUSY);
    EXPECT_EQ(shared.heard, "1.2");
}

TEST_F(Events, WaitInTheirOrderAndAreLostWhenTheQueueIsFull)
{
    slow_subscriber slow;
    pjmedia_event_subscribe_with_flag(nullptr, slow_subscriber::on_event, &slow, &camera_, &slow.in_callback);
    for (uint32_t type = 0; type < 49; type++) {
        EXPECT_EQ(publish(&camera_, type, PJMEDIA_EVENT_PUBLISH_POST), PJ_SUCCESS);
        // Makes sure that event 0 is inside the callback before more are posted; later rounds pass
        // at once.
        slow.entered.wait(false);
    }
    // 49 were posted, and the last was lost although its post succeeded. Types 0 to 47 are
    // delivered: the one held in the callback and 47 behind it.
    EXPECT_EQ(pjmedia_event_mgr_get_max_queue_len(nullptr), 49);
    pjmedia_event_mgr_reset_queue_stats(nullptr);
    EXPECT_EQ(pjmedia_event_mgr_get_max_queue_len(nullptr), 0);

    std::atomic<bool> is_last{false};
    const pjmedia_event_cb on_last = [](const pjmedia_event* event, void* user_data) -> pj_status_t {
        auto* last = static_cast<std::atomic<bool>*>(user_data);
        *last = event->type == 47;
        last->notify_all();
        return PJ_SUCCESS;
    };
    // Subscribed after slow, so when this one sees type 47, slow has recorded it already.
    pjmedia_event_subscribe(nullptr, on_last, &is_last, &camera_);
    slow.release();
    is_last.wait(false);
    // Ends the manager's thread, so that nothing else touches slow.types below.
    pjmedia_event_mgr_destroy(nullptr);
    ASSERT_EQ(slow.types.size(), 48u);
    for (uint32_t type = 0; type < 48; type++)
        EXPECT_EQ(slow.types[type], type);
}

TEST_F(Events, TheFlagStandsUntilTheCallbackHasReturned)
{
    slow_subscriber slow;
    pjmedia_event_subscribe_with_flag(nullptr, slow_subscriber::on_event, &slow, &camera_, &slow.in_callback);
    publish(&camera_, PJMEDIA_EVENT_DROP_FRAME, PJMEDIA_EVENT_PUBLISH_POST);
    slow.entered.wait(false);
    pjmedia_event_unsubscribe(nullptr, slow_subscriber::on_event, &slow, &camera_);

    // Someone new must not get the record of the subscription whose callback still runs.
    std::atomic<int32_t> other_flag{0};
    const pjmedia_event_cb other = [](const pjmedia_event*, void*) { return PJ_SUCCESS; };
    pjmedia_event_subscribe_with_flag(nullptr, other, nullptr, &decoder_, &other_flag);
    // Direct delivery on this thread works while the manager's thread is still held.
    publish(&decoder_, PJMEDIA_EVENT_DROP_FRAME);
    EXPECT_EQ(slow.in_callback, 1);

    slow.release();
    wait_for_zero(slow.in_callback);
    EXPECT_EQ(other_flag, 0);
    publish(&camera_, PJMEDIA_EVENT_DROP_FRAME);
    // The unsubscribed callback was not called again; its one entry is from the posted event.
    EXPECT_EQ(slow.types.size(), 1u);
}

TEST_F(Events, SubscribersComeAndGoWhileEventsFly)
{
    struct subscriber {
        std::atomic<int32_t> in_callback{0};
        std::atomic<bool> alive{true};
    };
    static constexpr pjmedia_event_cb ON_EVENT = [](const pjmedia_event*, void* user_data) -> pj_status_t {
        // A call after the owner saw the flag at zero would return PJ_EGONE and fail a direct
        // publish, unless the memory is gone first.
        return static_cast<subscriber*>(user_data)->alive ? PJ_SUCCESS : PJ_EGONE;
    };
    const auto live = [this] {
        for (int round = 0; round < 300; round++) {
            auto one = std::make_unique<subscriber>();
            pjmedia_event_subscribe_with_flag(nullptr, ON_EVENT, one.get(), &camera_, &one->in_callback);
            publish(&camera_, PJMEDIA_EVENT_DROP_FRAME, PJMEDIA_EVENT_PUBLISH_POST);
            EXPECT_EQ(publish(&camera_, PJMEDIA_EVENT_DROP_FRAME), PJ_SUCCESS);
            pjmedia_event_unsubscribe(nullptr, ON_EVENT, one.get(), &camera_);
            // The posted event may still be running this callback on the manager's thread. Freeing
            // `one` before the flag is zero would pull the data from under it.
            wait_for_zero(one->in_callback);
            one->alive = false;
        }
    };
    std::thread threads[] = {std::thread(live), std::thread(live), std::thread(live)};
    for (std::thread& thread : threads)
        thread.join();

    // Events still wait when the manager goes. The callback that runs then can end others until it returns.
    std::atomic<bool> entered{false};
    const pjmedia_event_cb end_others = [](const pjmedia_event*, void* user_data) -> pj_status_t {
        auto* has_begun = static_cast<std::atomic<bool>*>(user_data);
        *has_begun = true;
        has_begun->notify_all();
        pj_status_t status = PJ_SUCCESS;
        // Keeps the callback busy while the manager is being destroyed. Ending subscriptions that
        // don't exist counts as success, so each round should succeed.
        for (int i = 0; i < 10'000 && status == PJ_SUCCESS; i++)
            status = pjmedia_event_unsubscribe(nullptr, ON_EVENT, nullptr, nullptr);
        EXPECT_EQ(status, PJ_SUCCESS);
        return status;
    };
    pjmedia_event_subscribe(nullptr, end_others, &entered, nullptr);
    for (int i = 0; i < 40; i++)
        publish(&camera_, PJMEDIA_EVENT_DROP_FRAME, PJMEDIA_EVENT_PUBLISH_POST);
    // The manager must go while the callback runs, not before it has begun.
    entered.wait(false);
    pjmedia_event_mgr_destroy(nullptr);
    // Without a manager there is nobody to take the event.
    EXPECT_EQ(publish(&camera_, PJMEDIA_EVENT_DROP_FRAME), PJ_EINVAL);
}
