/*
 * Posts an event of its own to the event manager and waits until its own callback has counted it.
 * The manager must be attached before the first wait.
 */
#pragma once

/// Waits until the events that were posted so far are dealt with.

#include <atomic>

#include <gtest/gtest.h>

#include <pj/status.h>
#include <pjmedia/event.h>
#include <testing/happens.h>

class event_barrier {
public:
    void attach(pjmedia_event_mgr* events)
    {
        events_ = events;
        pjmedia_event_subscribe(events_, on_event, this, this);
    }
    void wait()
    {
        pjmedia_event event;
        pjmedia_event_init(&event, 0, nullptr, this);
        // Read before publishing, or an event that is delivered at once would already be in the
        // count and the wait would fail.
        const int before = passed_;
        pjmedia_event_publish(events_, this, &event, PJMEDIA_EVENT_PUBLISH_POST);
        ASSERT_TRUE(happens([&] { return passed_ > before; }));
    }

private:
    static pj_status_t on_event(const pjmedia_event*, void* barrier)
    {
        static_cast<event_barrier*>(barrier)->passed_++;
        return PJ_SUCCESS;
    }

    pjmedia_event_mgr* events_ = nullptr;
    std::atomic<int> passed_{0};
};
