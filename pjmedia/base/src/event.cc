/// Brings events from those who publish to those who subscribed.

#include <pjmedia/event.h>

#include <algorithm>

#include <pj/list.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/sync.h>
#include <pj/thread.h>

namespace {

constexpr char SENDER[] = "event.c";

constexpr int QUEUE_CAPACITY = 48;

/// Events in the order in which they were published. The first one stays in its place while it is delivered.
struct event_queue {
    pjmedia_event events[QUEUE_CAPACITY];
    int head = 0;
    int length = 0;

    pjmedia_event& at(int position) { return events[(head + position) % QUEUE_CAPACITY]; }
    void pop()
    {
        head = (head + 1) % QUEUE_CAPACITY;
        length--;
    }
};

/// An ended subscription stays in its list until no callback of it runs, so that a delivery finds its way on from it.
struct event_subscription : pj_list {
    pjmedia_event_cb cb = nullptr;
    void* user_data = nullptr;
    void* publisher = nullptr;
    std::atomic<int32_t>* in_callback = nullptr;
    uint64_t number = 0;  ///< ascending along the list
    int running = 0;      ///< callbacks on their way, on the manager's thread and on a publisher's
    bool ended = false;
};

}  // namespace

struct pjmedia_event_mgr {
    pj_pool_t* pool = nullptr;
    pj_mutex_t* mutex = nullptr;  ///< recursive; guards everything below but the thread's three
    pj_thread_t* thread = nullptr;
    pj_sem_t* posted = nullptr;  ///< counts the events that the thread has not taken up
    std::atomic<bool> quitting{false};

    event_queue posted_events;
    event_queue direct_events;     ///< an event that is delivered at once, and those that its callbacks publish
    bool delivers_direct = false;  ///< only the thread that does so can see it set
    int32_t max_queue_len = 0;
    pj_list subscriptions;  ///< event_subscription, eldest first
    pj_list free_subscriptions;
    uint64_t last_number = 0;
};

namespace {

std::atomic<pjmedia_event_mgr*> process_mgr{nullptr};

pjmedia_event_mgr* or_process_mgr(pjmedia_event_mgr* mgr)
{
    return mgr ? mgr : process_mgr.load();
}

// ---- queues ----

void log_lost_event(event_queue& queue, const pjmedia_event& event)
{
    PJ_LOG(2, SENDER, "Lost event %s from publisher [%p] due to full queue.", pjmedia_fourcc_text(event.type).text,
           event.publisher);
    for (int position = 0; position < 4; position++)
        PJ_LOG(3, SENDER, "Event at %d position in queue: %s", position,
               pjmedia_fourcc_text(queue.at(position).type).text);
}

/// False when the event is lost. It counts in the statistics all the same.
bool push_event(pjmedia_event_mgr* mgr, event_queue& queue, const pjmedia_event& event)
{
    mgr->max_queue_len = std::max(mgr->max_queue_len, queue.length + 1);
    if (queue.length == QUEUE_CAPACITY) {
        log_lost_event(queue, event);
        return false;
    }
    queue.at(queue.length) = event;
    queue.length++;
    return true;
}

// ---- delivery ----

enum class delivery { WITH_MUTEX, WITHOUT_MUTEX };

void recycle_if_unused(pjmedia_event_mgr* mgr, event_subscription* subscription)
{
    if (!subscription->ended || subscription->running > 0)
        return;
    pj_list_erase(subscription);
    pj_list_push_back(&mgr->free_subscriptions, subscription);
}

pj_status_t run_callback(pjmedia_event_mgr* mgr, event_subscription* subscription, const pjmedia_event& event,
                         delivery how)
{
    subscription->running++;
    if (subscription->in_callback)
        ++*subscription->in_callback;
    if (how == delivery::WITHOUT_MUTEX)
        pj_mutex_unlock(mgr->mutex);

    const pj_status_t status = subscription->cb(&event, subscription->user_data);

    // From here on the subscriber may be gone. Its flag falls before the mutex is taken back: whoever waits for the
    // flag may hold the mutex.
    if (subscription->in_callback)
        --*subscription->in_callback;
    if (how == delivery::WITHOUT_MUTEX)
        pj_mutex_lock(mgr->mutex);
    subscription->running--;
    return status;
}

/// Hands the queue's first event to everyone who subscribed before this began. Returns the first status that is not 0.
pj_status_t deliver_first(pjmedia_event_mgr* mgr, event_queue& queue, delivery how)
{
    const pjmedia_event& event = queue.at(0);
    const uint64_t newest = mgr->last_number;
    pj_status_t result = PJ_SUCCESS;

    pj_list* next = nullptr;
    for (pj_list* node = mgr->subscriptions.next; node != &mgr->subscriptions; node = next) {
        auto* subscription = static_cast<event_subscription*>(node);
        if (subscription->number > newest)
            break;
        if (!subscription->ended && (!subscription->publisher || subscription->publisher == event.publisher)) {
            const pj_status_t status = run_callback(mgr, subscription, event, how);
            if (result == PJ_SUCCESS)
                result = status;
        }
        next = node->next;
        recycle_if_unused(mgr, subscription);
    }
    queue.pop();
    return result;
}

int32_t deliver_posted_events(void* argument)
{
    auto* mgr = static_cast<pjmedia_event_mgr*>(argument);
    while (pj_sem_wait(mgr->posted) == PJ_SUCCESS && !mgr->quitting) {
        const pj_mutex_guard lock(mgr->mutex);
        deliver_first(mgr, mgr->posted_events, delivery::WITHOUT_MUTEX);
    }
    return 0;
}

pj_status_t deliver_at_once(pjmedia_event_mgr* mgr, const pjmedia_event& event)
{
    push_event(mgr, mgr->direct_events, event);
    if (mgr->delivers_direct)
        return PJ_SUCCESS;  // published by a callback: the outer call delivers it

    mgr->delivers_direct = true;
    pj_status_t result = PJ_SUCCESS;
    while (mgr->direct_events.length > 0) {
        const pj_status_t status = deliver_first(mgr, mgr->direct_events, delivery::WITH_MUTEX);
        if (result == PJ_SUCCESS)
            result = status;
    }
    mgr->delivers_direct = false;
    return result;
}

// ---- the manager's parts ----

pj_status_t start_thread(pjmedia_event_mgr* mgr)
{
    // One more than the queue holds: the last post is the one that ends the thread.
    if (const pj_status_t status = pj_sem_create(mgr->pool, "ev_sem", 0, QUEUE_CAPACITY + 1, &mgr->posted))
        return status;
    return pj_thread_create(mgr->pool, "ev_thread", deliver_posted_events, mgr, 0, 0, &mgr->thread);
}

event_subscription* find_subscription(pjmedia_event_mgr* mgr, pjmedia_event_cb cb, void* user_data, void* publisher)
{
    for (auto* subscription : pj_list_items<event_subscription>(&mgr->subscriptions))
        if (!subscription->ended && subscription->cb == cb && subscription->user_data == user_data &&
            subscription->publisher == publisher)
            return subscription;
    return nullptr;
}

event_subscription* take_free_subscription(pjmedia_event_mgr* mgr)
{
    if (pj_list_empty(&mgr->free_subscriptions))
        return pj_pool_new<event_subscription>(mgr->pool);
    auto* subscription = static_cast<event_subscription*>(mgr->free_subscriptions.next);
    pj_list_erase(subscription);
    return subscription;
}

}  // namespace

// ---- events ----

void pjmedia_event_init(pjmedia_event* event, uint32_t type, const pj_timestamp* timestamp, void* source)
{
    *event = {};
    event->type = type;
    if (timestamp)
        event->timestamp = *timestamp;
    event->source = event->publisher = source;
}

void pjmedia_event_init_with_name(pjmedia_event* event, uint32_t type, const char* name, const pj_timestamp* timestamp,
                                  void* source)
{
    pjmedia_event_init(event, type, timestamp, source);
    if (name)
        pj_strncpy_status(event->source_name, sizeof event->source_name, name);
}

// ---- the manager ----

pj_status_t pjmedia_event_mgr_create(pj_pool_t* pool, uint32_t options, pjmedia_event_mgr** out)
{
    if (!pool)
        return pj_invalid_arg();
    auto* mgr = pj_pool_new<pjmedia_event_mgr>(pool);
    if (!mgr)
        return pj_invalid_arg();
    mgr->pool = pj_pool_create(pool->factory, "evt mgr", 500, 500);
    if (!mgr->pool)
        return pj_invalid_arg();
    pj_list_init(&mgr->subscriptions);
    pj_list_init(&mgr->free_subscriptions);

    pj_status_t status = pj_mutex_create_recursive(mgr->pool, "ev_mutex", &mgr->mutex);
    if (status == PJ_SUCCESS && !(options & PJMEDIA_EVENT_MGR_NO_THREAD))
        status = start_thread(mgr);
    if (status != PJ_SUCCESS) {
        pjmedia_event_mgr_destroy(mgr);
        return status;
    }

    process_mgr = mgr;
    if (out)
        *out = mgr;
    return PJ_SUCCESS;
}

void pjmedia_event_mgr_destroy(pjmedia_event_mgr* mgr)
{
    mgr = or_process_mgr(mgr);
    if (!mgr) {
        pj_invalid_arg();
        return;
    }
    // The last callbacks may still publish and unsubscribe.
    if (mgr->thread) {
        mgr->quitting = true;
        pj_sem_post(mgr->posted);
        pj_thread_join(mgr->thread);
    }
    pjmedia_event_mgr* expected = mgr;
    process_mgr.compare_exchange_strong(expected, nullptr);

    if (mgr->posted)
        pj_sem_destroy(mgr->posted);
    if (mgr->mutex)
        pj_mutex_destroy(mgr->mutex);
    pj_pool_safe_release(&mgr->pool);
}

pjmedia_event_mgr* pjmedia_event_mgr_instance()
{
    return process_mgr;
}

int32_t pjmedia_event_mgr_get_max_queue_len(pjmedia_event_mgr* mgr)
{
    mgr = or_process_mgr(mgr);
    if (!mgr)
        return 0;
    const pj_mutex_guard lock(mgr->mutex);
    return mgr->max_queue_len;
}

void pjmedia_event_mgr_reset_queue_stats(pjmedia_event_mgr* mgr)
{
    mgr = or_process_mgr(mgr);
    if (!mgr)
        return;
    const pj_mutex_guard lock(mgr->mutex);
    mgr->max_queue_len = 0;
}

// ---- publishing and subscribing ----

pj_status_t pjmedia_event_publish(pjmedia_event_mgr* mgr, void* publisher, pjmedia_event* event, uint32_t flags)
{
    mgr = or_process_mgr(mgr);
    if (!mgr || !publisher || !event)
        return pj_invalid_arg();

    event->publisher = publisher;
    const pj_mutex_guard lock(mgr->mutex);
    if (!(flags & PJMEDIA_EVENT_PUBLISH_POST))
        return deliver_at_once(mgr, *event);
    if (push_event(mgr, mgr->posted_events, *event) && mgr->posted)
        pj_sem_post(mgr->posted);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_event_subscribe(pjmedia_event_mgr* mgr, pjmedia_event_cb cb, void* user_data, void* publisher)
{
    return pjmedia_event_subscribe_with_flag(mgr, cb, user_data, publisher, nullptr);
}

pj_status_t pjmedia_event_subscribe_with_flag(pjmedia_event_mgr* mgr, pjmedia_event_cb cb, void* user_data,
                                              void* publisher, std::atomic<int32_t>* in_callback)
{
    mgr = or_process_mgr(mgr);
    if (!mgr || !cb)
        return pj_invalid_arg();

    const pj_mutex_guard lock(mgr->mutex);
    if (find_subscription(mgr, cb, user_data, publisher))
        return PJ_SUCCESS;
    event_subscription* subscription = take_free_subscription(mgr);
    if (!subscription)
        return PJ_ENOMEM;

    *subscription = {};
    subscription->cb = cb;
    subscription->user_data = user_data;
    subscription->publisher = publisher;
    subscription->in_callback = in_callback;
    subscription->number = ++mgr->last_number;
    pj_list_push_back(&mgr->subscriptions, subscription);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_event_unsubscribe(pjmedia_event_mgr* mgr, pjmedia_event_cb cb, void* user_data, void* publisher)
{
    mgr = or_process_mgr(mgr);
    if (!mgr || !cb)
        return pj_invalid_arg();

    const pj_mutex_guard lock(mgr->mutex);
    for (auto* subscription : pj_list_items<event_subscription>(&mgr->subscriptions)) {
        if (subscription->ended || subscription->cb != cb || (user_data && subscription->user_data != user_data) ||
            (publisher && subscription->publisher != publisher))
            continue;
        subscription->ended = true;
        recycle_if_unused(mgr, subscription);
    }
    return PJ_SUCCESS;
}
