/// The traffic shaper: what it holds back, in which order it lets go, and what it gives up.

#include <pjmedia/traffic_shaper.h>

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <ko/params/traffic_shaper.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/event.h>
#include <pjmedia/transport.h>

#include "testing/happens.h"
#include "testing/test_clock.h"
#include "testing/test_pool.h"

using testing::ElementsAre;
using testing::SizeIs;

namespace {

constexpr uint8_t AUDIO = 120;
constexpr uint8_t VIDEO = 97;

/// A shaper whose packets bear letters.
class shaped_call {
public:
    // The shaper gets this object as user data and hands it back to on_send, so the object must
    // stay at its address as long as the shaper runs.
    explicit shaped_call(const ko_traffic_shaper_params& params, ko_traffic_shaper_mode mode = KO_TRAFFIC_SHAPER_BUCKET)
    {
        EXPECT_EQ(ko_traffic_shaper_create(mode, params, pool_, &shaper), PJ_SUCCESS);
        EXPECT_EQ(ko_traffic_shaper_start(shaper, this, on_send), PJ_SUCCESS);
    }
    ~shaped_call()
    {
        // Stop has to come first, because destroy refuses a running shaper with PJ_EINVAL. Both
        // happen in the destructor body, while the pool, the mutex and the string that on_send
        // uses still exist.
        EXPECT_EQ(ko_traffic_shaper_stop(shaper), PJ_SUCCESS);
        EXPECT_EQ(ko_traffic_shaper_destroy(shaper), PJ_SUCCESS);
    }

    // Builds a packet whose payload type sits in byte 1 and whose letter takes the low byte of the
    // RTP sequence number, byte 3, where on_send finds it again.
    pj_status_t send(char letter, uint8_t payload_type = VIDEO, uint32_t flags = 0, size_t size = 1000)
    {
        // The buffer has at least 12 bytes so that the writes below stay in bounds even for a size
        // of 11; the shaper is still told the size asked for.
        std::vector<uint8_t> packet(std::max<size_t>(size, 12));
        packet[1] = payload_type;
        packet[3] = static_cast<uint8_t>(letter);
        let_time_pass(std::chrono::microseconds(1));  // no two are of the same age
        return ko_traffic_shaper_send(shaper, packet.data(), size, flags, 0);
    }
    /// The letters of what went out; behind a "-" those that the transport only keeps.
    std::string sent()
    {
        const std::lock_guard lock(mutex_);
        return sent_;
    }

    ko_traffic_shaper* shaper = nullptr;
    // While true, on_send stands still inside the callback. Setting it to false is not enough to
    // wake a waiter: notify_all has to follow.
    std::atomic<bool> is_blocked{false};
    // Counted before on_send waits, so a test can tell that a packet has left the queue although
    // sent() does not show it yet.
    std::atomic<int> sending{0};

private:
    static pj_status_t on_send(void* self, uint8_t* packet, size_t, uint32_t flags, int, uint8_t)
    {
        auto* call = static_cast<shaped_call*>(self);
        ++call->sending;
        call->is_blocked.wait(true);
        // Locked only after the wait; otherwise sent() would hang as long as the call is blocked.
        const std::lock_guard lock(call->mutex_);
        // A droppable packet that the shaper gives up still reaches the transport with this flag,
        // so "-d" means handed over but not for the wire.
        if (flags & PJMEDIA_SEND_CACHE_ONLY)
            call->sent_ += '-';
        call->sent_ += static_cast<char>(packet[3]);
        return PJ_SUCCESS;
    }

    test_pool pool_;
    std::mutex mutex_;
    std::string sent_;
};

/// At the rate of the start no packet of this size may go at once: all wait until they must go.
constexpr ko_traffic_shaper_params HOLDS_BACK = {.max_delay = 1};

/// "d" may be left out, "K" belongs to a key frame.
uint32_t flags_of(char letter)
{
    if (letter == 'K')
        return PJMEDIA_SEND_KEY_FRAME;
    if (letter == 'd')
        return PJMEDIA_SEND_DROPPABLE;
    return 0;
}

// Takes the parameters by value, so each case changes its own copy and HOLDS_BACK stays as it is.
// The change must be a lambda without captures, as only such a one converts to a function pointer.
ko_traffic_shaper_params with(ko_traffic_shaper_params params, void (*change)(ko_traffic_shaper_params& params))
{
    change(params);
    return params;
}

}  // namespace

TEST(TrafficShaper, SpreadsABurst)
{
    // In a tick of 20 ms, 400 kbit/s have room for one of these packets, and the pacer's 1,000 kbit/s for two or three.
    struct {
        ko_traffic_shaper_mode mode;
        // Lower bounds with some slack. The bucket lets 400 kbit/s * 20 ms = 1,000 bytes go per
        // tick, so 20 packets need 19 further ticks, or 380 ms. The pacer needs 160,000 bits /
        // 1,000 kbit/s = 160 ms.
        uint32_t shortest_ms;
    } const cases[] = {{KO_TRAFFIC_SHAPER_BUCKET, 360}, {KO_TRAFFIC_SHAPER_PACER, 120}};
    for (const auto& [mode, shortest_ms] : cases) {
        // The delay limit is far beyond the time that the burst takes, so only the rate decides
        // when a packet goes, not its age.
        shaped_call call({.max_delay = 60'000}, mode);
        ko_traffic_shaper_set_video_bitrate(call.shaper, 400'000);
        const pj_timestamp start = pj_now();
        for (int i = 0; i < 20; ++i)
            call.send(static_cast<char>('a' + i));
        EXPECT_TRUE(happens([&] { return call.sent().size() == 20; })) << call.sent();
        const uint32_t took_ms = pj_msec_since(start);
        EXPECT_EQ(call.sent(), "abcdefghijklmnopqrst");
        EXPECT_GE(took_ms, shortest_ms) << mode;

        ko_traffic_shaper_stats stats;
        ASSERT_EQ(ko_traffic_shaper_get_and_reset_stats(call.shaper, &stats), PJ_SUCCESS);
        // One less than were sent, so that a packet which does not count as delayed is no failure.
        EXPECT_GE(stats.packets_video, 19);
        EXPECT_GE(stats.delay_ms_video, static_cast<int32_t>(shortest_ms));
    }
}

TEST(TrafficShaper, LetsAudioPassAsTheParametersSay)
{
    struct {
        // With 0 audio queues like video, with 1 it overtakes the video that waits, and with 2 it
        // does not queue at all and goes out even during a pause.
        int32_t priority;
        const char* order;
    } const cases[] = {{0, "vwxAyB"}, {1, "ABvwxy"}, {2, "ABvwxy"}};
    for (const auto& [priority, order] : cases) {
        ko_traffic_shaper_params params = HOLDS_BACK;
        params.audio_priority = priority;
        shaped_call call(params);
        // Paused, the shaper collects all six before it releases one. Without this the short
        // max_delay could let early video out before the audio arrives, and the order would depend
        // on timing.
        ko_traffic_shaper_pause(call.shaper);
        for (const char letter : std::string("vwxAyB"))
            call.send(letter, letter < 'a' ? AUDIO : VIDEO);
        EXPECT_THAT(call.sent(), SizeIs(priority == 2 ? 2 : 0));
        ko_traffic_shaper_resume(call.shaper);
        EXPECT_TRUE(happens([&] { return call.sent().size() == 6; })) << call.sent();
        EXPECT_EQ(call.sent(), order) << priority;
    }
}

TEST(TrafficShaper, GivesUpWhatIsWorthLeast)
{
    // The first case passes the threshold of 3 with five packets and still loses none, as no way
    // of dropping is chosen. With queue_strategy 2 a key frame makes the older "ab" worthless. If
    // none is queued, "abcef" is lost up to the first "K", and a single request for a key frame
    // goes out.
    struct {
        const char* what;
        ko_traffic_shaper_params params;
        const char* packets;
        const char* sent;
        int key_frames_asked_for;
    } const cases[] = {
        {"nothing", with(HOLDS_BACK, [](auto& p) { p.drop_threshold = 3; }), "abcde", "abcde", 0},
        {"droppable packets", with(HOLDS_BACK, [](auto& p) { p.drop_threshold = 3, p.temporal_packet_drop = true; }),
         "adbdc", "a-db-dc", 0},
        {"all before a key frame", with(HOLDS_BACK, [](auto& p) { p.drop_threshold = 3, p.queue_strategy = 2; }),
         "abKc", "Kc", 0},
        {"all until a key frame comes", with(HOLDS_BACK, [](auto& p) { p.drop_threshold = 3, p.queue_strategy = 2; }),
         "abcefKKg", "KKg", 1},
    };
    test_pool pool;
    pjmedia_event_mgr* events = nullptr;
    ASSERT_EQ(pjmedia_event_mgr_create(pool, 0, &events), PJ_SUCCESS);
    for (const auto& [what, params, packets, sent, key_frames_asked_for] : cases) {
        shaped_call call(params);
        std::atomic<int> asked{0};
        const pjmedia_event_cb on_event = [](const pjmedia_event* event, void* count) {
            *static_cast<std::atomic<int>*>(count) += event->type == PJMEDIA_EVENT_KEYFRAME_REQUESTED;
            return PJ_SUCCESS;
        };
        pjmedia_event_subscribe(events, on_event, &asked, call.shaper);
        // The whole sequence has to be queued before anything leaves, or the queue might not grow
        // past the threshold.
        ko_traffic_shaper_pause(call.shaper);
        for (const char letter : std::string(packets))
            call.send(letter, VIDEO, flags_of(letter));
        ko_traffic_shaper_resume(call.shaper);
        // Waits with >= and compares afterwards, so a packet too many shows up as a wrong string
        // and not as a timeout.
        EXPECT_TRUE(happens([&] { return call.sent().size() >= std::string(sent).size(); })) << what;
        EXPECT_TRUE(happens([&] { return asked == key_frames_asked_for; })) << what;
        EXPECT_EQ(call.sent(), sent) << what;
        // The callback writes to asked, which ends with this round of the loop, so the
        // subscription has to end before it.
        pjmedia_event_unsubscribe(events, on_event, &asked, call.shaper);
    }
    pjmedia_event_mgr_destroy(events);
}

TEST(TrafficShaper, SendsTheEldestWhenAllPlacesAreTaken)
{
    for (const auto mode : {KO_TRAFFIC_SHAPER_BUCKET, KO_TRAFFIC_SHAPER_PACER}) {
        ko_traffic_shaper_params params = HOLDS_BACK;
        params.max_packets = 3;
        // Far above the three places, so that what leaves early does so for want of room and not
        // because of the threshold.
        params.drop_threshold = 100;
        shaped_call call(params, mode);
        ko_traffic_shaper_pause(call.shaper);
        for (const char letter : std::string("abcdef"))
            call.send(letter);
        // The shaper is still paused here: "d", "e" and "f" each push out the eldest, which makes
        // three overflows and loses nothing.
        EXPECT_EQ(call.sent(), "abc");
        ko_traffic_shaper_resume(call.shaper);
        EXPECT_TRUE(happens([&] { return call.sent() == "abcdef"; })) << call.sent();
        ko_traffic_shaper_stats stats;
        ko_traffic_shaper_get_and_reset_stats(call.shaper, &stats);
        EXPECT_EQ(stats.overflow_count, 3);
    }
}

TEST(TrafficShaper, DrainsWhileAPacketIsOnItsWay)
{
    for (const auto mode : {KO_TRAFFIC_SHAPER_BUCKET, KO_TRAFFIC_SHAPER_PACER}) {
        ko_traffic_shaper_params params = HOLDS_BACK;
        params.drain_on_pause = true;
        shaped_call call(params, mode);
        call.is_blocked = true;
        for (const char letter : std::string("abc"))
            call.send(letter);
        // "a" has to be in the callback before the pause. Were it still queued, the pause would
        // drain it together with "b" and "c".
        ASSERT_TRUE(happens([&] { return call.sending == 1; }));
        ko_traffic_shaper_pause(call.shaper);
        // Sent after the drain, so it survives: draining empties the queue once and does not
        // refuse what comes during the pause.
        call.send('d');
        ko_traffic_shaper_resume(call.shaper);
        call.is_blocked = false;
        call.is_blocked.notify_all();
        EXPECT_TRUE(happens([&] { return call.sent() == "ad"; })) << call.sent();
    }
}

TEST(TrafficShaper, RefusesPacketsThatItCannotHold)
{
    shaped_call call({});
    struct {
        // Both limits from both sides: 12 bytes are the fixed RTP header, and 1470 is the largest
        // size accepted.
        size_t size;
        pj_status_t status;
    } const cases[] = {{11, PJ_EINVAL}, {12, PJ_SUCCESS}, {1470, PJ_SUCCESS}, {1471, PJ_EINVAL}};
    for (const auto& [size, status] : cases)
        EXPECT_EQ(call.send('a', VIDEO, 0, size), status) << size;
    // The refusal must leave the shaper usable, because the destructor of the call still stops and
    // destroys it.
    EXPECT_EQ(ko_traffic_shaper_destroy(call.shaper), PJ_EINVAL) << "it runs";
}
