/// The conference bridge.

#include <pjmedia/conference.h>

#include <atomic>
#include <memory>
#include <thread>

#include <gtest/gtest.h>
#include <pj/status.h>
#include <pjmedia/errors.h>
#include <pjmedia/port.h>

#include "testing/test_pool.h"
#include "waves.h"

namespace {

// Drives a conference bridge without a sound device: the tests take the device's place and pass
// frames through the bridge's master port. bridge::play() fetches one mixed frame, for which the
// bridge asks its ports for sound and gives them theirs; bridge::capture() hands in what a
// microphone would. The ports are speakers that repeat one value, so a mix is a plain sum that
// tells who is in it, and they keep what they hear. Ports must outlive the bridge or be removed
// from it before they are destroyed.
constexpr uint32_t RATE = 16000;
constexpr uint32_t FRAME = 320;

/// Says one value over and over, and remembers what it hears.
struct speaker : pjmedia_port {
    speaker(int16_t value, uint32_t clock_rate = RATE, uint32_t samples_per_frame = FRAME, uint32_t channels = 1)
        : says(value), frame_size(samples_per_frame)
    {
        const pj_str_t name = pj_str_of("speaker");
        pjmedia_port_info_init(&info, &name, 0, clock_rate, channels, 16, samples_per_frame);
        // The port's callbacks are plain function pointers, so these lambdas capture nothing and
        // find the speaker through the port they are given.
        get_frame = [](pjmedia_port* port, pjmedia_frame* frame) {
            auto* self = static_cast<speaker*>(port);
            // The bridge has to offer room for exactly one frame of this port, whatever its own
            // frames are: 960 bytes for a port with 480 samples.
            EXPECT_EQ(frame->capacity, self->frame_size * sizeof(int16_t));
            if (self->while_giving)
                self->while_giving();
            frame->type = PJMEDIA_FRAME_AUDIO;
            std::fill_n(static_cast<int16_t*>(frame->buf), self->frame_size, self->says);
            if (self->shouts)
                std::fill_n(static_cast<int16_t*>(frame->buf) + self->frame_size / 2, self->frame_size / 2, INT16_MAX);
            return PJ_SUCCESS;
        };
        put_frame = [](pjmedia_port* port, pjmedia_frame* frame) {
            auto* self = static_cast<speaker*>(port);
            if (self->while_taking)
                self->while_taking();
            const auto* samples = static_cast<const int16_t*>(frame->buf);
            // Frames are kept even when `takes` makes the port refuse them, so a test that wants
            // only accepted ones clears `heard` first.
            self->heard.insert(self->heard.end(), samples, samples + frame->size / 2);
            return self->takes;
        };
    }

    int16_t says;
    bool shouts = false;  ///< from the middle of each frame on
    uint32_t frame_size;  ///< samples
    pj_status_t takes = PJ_SUCCESS;
    std::vector<int16_t> heard;
    // Both hooks run inside the bridge's call to the port, where a test can remove ports or start
    // a thread at the most awkward moment.
    std::function<void()> while_giving;
    std::function<void()> while_taking;
};

struct bridge_setting {
    uint32_t options = 0;
    pjmedia_conf_mix_settings mix = {.max_streams = 31};
    uint32_t clock_rate = RATE;
    uint32_t samples_per_frame = FRAME;
    uint32_t channels = 1;
    // Includes the slot of the sound device, so one port fewer can be added.
    uint32_t max_ports = 34;
};

class bridge {
public:
    explicit bridge(const bridge_setting& setting = {}) : frame_(setting.samples_per_frame)
    {
        EXPECT_EQ(pjmedia_conf_create(
                      pool_, setting.max_ports, setting.clock_rate, setting.channels, setting.samples_per_frame, 16,
                      setting.options | PJMEDIA_CONF_NO_DEVICE | PJMEDIA_CONF_USE_LINEAR, setting.mix, &conf_),
                  PJ_SUCCESS);
    }
    // The bridge has no destroy call of its own here: it goes with its master port. The pool is a
    // member and is released only after this.
    ~bridge() { EXPECT_EQ(pjmedia_port_destroy(pjmedia_conf_get_master_port(conf_)), PJ_SUCCESS); }

    operator pjmedia_conf*() const { return conf_; }

    int32_t add(speaker* port)
    {
        int32_t slot = -1;
        EXPECT_EQ(pjmedia_conf_add_port(conf_, pool_, port, nullptr, &slot), PJ_SUCCESS);
        return slot;
    }
    /// Adds it to talk with the sound device.
    int32_t join(speaker* port)
    {
        const int32_t slot = add(port);
        connect(slot, PJMEDIA_CONF_SOUND_SLOT);
        connect(PJMEDIA_CONF_SOUND_SLOT, slot);
        return slot;
    }
    void connect(int32_t source, int32_t sink)
    {
        EXPECT_EQ(pjmedia_conf_connect_port(conf_, source, sink, 0), PJ_SUCCESS);
    }

    void capture(int16_t value)
    {
        // A buffer of its own, as `frame_` belongs to play(), which may be running on another
        // thread.
        std::vector<int16_t> samples(frame_.size(), value);
        pjmedia_frame frame;
        frame.type = PJMEDIA_FRAME_AUDIO;
        frame.buf = samples.data();
        frame.size = frame.capacity = samples.size() * 2;
        EXPECT_EQ(pjmedia_port_put_frame(pjmedia_conf_get_master_port(conf_), &frame), PJ_SUCCESS);
    }
    /// One frame for the speaker; empty when there is nothing to hear.
    std::vector<int16_t> play()
    {
        pjmedia_frame frame;
        frame.buf = frame_.data();
        frame.capacity = frame_.size() * 2;
        EXPECT_EQ(pjmedia_port_get_frame(pjmedia_conf_get_master_port(conf_), &frame), PJ_SUCCESS);
        // The type decides, since `frame_` still holds the samples of an earlier call when there
        // is nothing to hear.
        return frame.type == PJMEDIA_FRAME_AUDIO ? frame_ : std::vector<int16_t>();
    }

private:
    test_pool pool_;
    pjmedia_conf* conf_ = nullptr;
    std::vector<int16_t> frame_;
};

std::vector<int16_t> constant(int16_t value, size_t count = FRAME)
{
    return std::vector<int16_t>(count, value);
}

// Each source has a decimal digit of its own. The device plays 100 + 1000 and not the 10 it
// captured; the first port hears 1000 + 10 and the second 100 + 10. The 7 of the unconnected port
// must not turn up anywhere.
TEST(Conference, EachHearsEveryoneElse)
{
    for (const uint32_t options : {0U, uint32_t{PJMEDIA_CONF_DIRECT_CAPTURE}}) {
        speaker first(100), second(1000), silent(7);
        bridge conf({.options = options});
        const int32_t slots[] = {conf.join(&first), conf.join(&second)};
        conf.connect(slots[0], slots[1]);
        conf.connect(slots[1], slots[0]);
        conf.add(&silent);
        for (int i = 0; i < 2; i++) {
            conf.capture(10);
            EXPECT_EQ(conf.play(), constant(1100));
        }
        if (options == 0) {
            EXPECT_EQ(first.heard, constant(1010, 2 * FRAME));
            EXPECT_EQ(second.heard, constant(110, 2 * FRAME));
        } else {  // what is captured goes its own way
            // capture() delivers its frame at once, before play() delivers the mix. Each round
            // therefore gives the port two frames, 10 and then 1000, and the first round is enough
            // to see the order.
            std::vector<int16_t> expected = constant(10);
            expected.resize(2 * FRAME, 1000);
            EXPECT_EQ(std::vector(first.heard.begin(), first.heard.begin() + 2 * FRAME), expected);
        }
        EXPECT_TRUE(silent.heard.empty());

        EXPECT_EQ(pjmedia_conf_disconnect_port(conf, slots[0], 0), PJ_SUCCESS);
        EXPECT_EQ(conf.play(), constant(1000));
        EXPECT_EQ(pjmedia_conf_remove_port(conf, slots[1]), PJ_SUCCESS);
        EXPECT_TRUE(conf.play().empty());
    }
}

/// The ports may run at other rates, with other frames, and with several channels.
TEST(Conference, FormatsAreFitted)
{
    const struct {
        bridge_setting bridge;
        uint32_t clock_rate, samples_per_frame, channels;
        // A stereo port at 1000 arrives in a mono bridge as 1000 + 1000, hence 2. A mono port in a
        // stereo bridge puts 1000 into both channels, hence 1.
        int factor;  // several channels are added up, one is doubled
    } cases[] = {
        {{.clock_rate = 48000, .samples_per_frame = 480}, 16000, 320, 1, 1},
        {{.clock_rate = 16000, .samples_per_frame = 320}, 48000, 480, 1, 1},
        {{.clock_rate = 16000, .samples_per_frame = 320}, 16000, 480, 1, 1},
        {{.clock_rate = 16000, .samples_per_frame = 320}, 11025, 220, 1, 1},
        {{.clock_rate = 44100, .samples_per_frame = 441}, 8000, 240, 1, 1},
        {{.clock_rate = 16000, .samples_per_frame = 320}, 48000, 1920, 2, 2},
        {{.clock_rate = 16000, .samples_per_frame = 640, .channels = 2}, 24000, 240, 1, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.bridge.clock_rate << " and " << c.clock_rate << '/'
                                        << c.samples_per_frame);
        speaker port(1000, c.clock_rate, c.samples_per_frame, c.channels),
            source(3000, c.bridge.clock_rate, c.bridge.samples_per_frame, c.bridge.channels);
        bridge conf(c.bridge);
        const int32_t slot = conf.join(&port);
        conf.connect(conf.add(&source), slot);
        std::vector<int16_t> played;
        constexpr size_t ROUNDS = 100;
        // Only the last frame is looked at, when the start of the resampling and the buffering
        // between unequal frames no longer show.
        for (size_t i = 0; i < ROUNDS; i++)
            played = conf.play();
        ASSERT_EQ(played.size(), c.bridge.samples_per_frame);
        for (const int16_t sample : played)
            ASSERT_NEAR(sample, 1000 * c.factor, 20);

        // Frame sizes count the samples of all channels, so these are divided out. For the stereo
        // port 100 * 320 / 16000 gives 2 seconds, which are 2 * 48000 * 2 = 192000 samples, give
        // or take 2.5 of its frames, or 4800.
        const double seconds = double(ROUNDS) * c.bridge.samples_per_frame / c.bridge.channels / c.bridge.clock_rate;
        EXPECT_NEAR(double(port.heard.size()), seconds * c.clock_rate * c.channels, c.samples_per_frame * 2.5);
        for (const int16_t sample : std::span(port.heard).last(c.samples_per_frame))
            ASSERT_NEAR(sample, 3000 * (c.bridge.channels == 2 ? 2 : 1), 60);
    }
}

// Three ports at -32768 add up to three times the range, so the bridge plays them at a third. The
// next frame would fit at full volume, yet 12800 starts at about 4267: the volume comes back
// gradually. It must never drop on the way, and within 200 frames, or 4 seconds, it is exactly
// full again.
TEST(Conference, TurnsDownWhatIsTooLoud)
{
    speaker first(32767), second(32767), quiet(-30000);
    bridge conf;
    conf.join(&first);
    conf.join(&second);
    conf.join(&quiet);
    first.says = second.says = quiet.says = -32768;
    EXPECT_NEAR(conf.play()[0], -32768, 800);
    first.says = second.says = 0;
    quiet.says = 12800;
    int16_t before = conf.play()[0];
    EXPECT_NEAR(before, 12800 / 3, 200);
    for (int i = 0; i < 200; i++) {
        const int16_t now = conf.play()[0];
        EXPECT_GE(now, before);
        before = now;
    }
    EXPECT_EQ(before, 12800);
}

/// The frame before ended at the full volume.
TEST(Conference, TurnsDownWithoutAClick)
{
    speaker talker(12000), first(0), second(0);
    bridge conf;
    for (speaker* port : {&talker, &first, &second})
        conf.join(port);
    EXPECT_EQ(conf.play().back(), 12000);
    // The second half of the frame now adds up to 12000 + 2 * 32767 = 77534, which needs a volume
    // of about 0.42. The frame has to start at the old volume and be turned down well before the
    // loud half: 12000 * 0.42 is about 5070, below the 6000 allowed after a quarter.
    first.shouts = second.shouts = true;
    const std::vector<int16_t> played = conf.play();
    EXPECT_NEAR(played[0], 12000, 300);
    EXPECT_LT(played[FRAME / 4], 6000);
}

TEST(Conference, MixesTheFirstStreamsOnly)
{
    for (const bool is_direct : {true, false}) {
        std::vector<std::unique_ptr<speaker>> ports;
        bridge conf({.options = is_direct ? PJMEDIA_CONF_DIRECT_CAPTURE : 0U, .mix = {.max_streams = 2}});
        for (const int16_t value : {1, 10, 100, 1000})
            conf.join(ports.emplace_back(std::make_unique<speaker>(value)).get());
        int32_t percent = 0;
        EXPECT_EQ(pjmedia_conf_get_avg_mixed_pct(conf, &percent), PJ_SUCCESS);
        // Says that nothing has been mixed since the start or the last reset.
        EXPECT_EQ(percent, -1);
        // What was captured counts too, unless it goes its own way.
        EXPECT_EQ(conf.play(), constant(is_direct ? 11 : 1));
        EXPECT_EQ(pjmedia_conf_get_avg_mixed_pct(conf, &percent), PJ_SUCCESS);
        // Two streams are mixed out of the four ports, or out of five when the captured sound is
        // one of them, although nothing was captured here.
        EXPECT_EQ(percent, is_direct ? 50 : 40);
        pjmedia_conf_reset_mix_stats(conf);
        EXPECT_EQ(pjmedia_conf_get_avg_mixed_pct(conf, &percent), PJ_SUCCESS);
        EXPECT_EQ(percent, -1);
    }
}

TEST(Conference, LeavesOutThoseWhoSayNothing)
{
    // Static, because the callback below is a plain function pointer and cannot capture a local
    // variable. The value is assigned separately, so that a repeated run starts with 10 again.
    static int16_t loudest_silent;
    loudest_silent = 10;
    std::vector<std::unique_ptr<speaker>> ports;
    bridge conf({.options = PJMEDIA_CONF_DIRECT_CAPTURE,
                 .mix = {.max_streams = 31, .only_speaking = true, .gate_threshold = 2}});
    for (const int16_t value : {1, 10, 100, 1000}) {
        speaker* port = ports.emplace_back(std::make_unique<speaker>(value)).get();
        port->is_speaker_silent = [](const pjmedia_port* asked) {
            return static_cast<const speaker*>(asked)->says <= loudest_silent;
        };
        conf.join(port);
    }
    EXPECT_EQ(conf.play(), constant(1100));
    // Now all four ports call themselves silent, but the mix must not become empty.
    loudest_silent = 1000;
    EXPECT_EQ(conf.play(), constant(1000)) << "the last one is heard anyway";
}

TEST(Conference, SlotsAreLimitedAndUsedAgain)
{
    test_pool pool;
    speaker port(1), stereo(1, RATE, 2 * FRAME, 2);
    bridge conf({.max_ports = 4});
    // The same port may be added several times and gets a slot for each. With one of the 4 slots
    // taken by the bridge, the numbers 1 to 3 are left.
    for (int32_t slot = 1; slot <= 3; slot++)
        EXPECT_EQ(conf.add(&port), slot);
    int32_t slot = -1;
    EXPECT_EQ(pjmedia_conf_add_port(conf, pool, &port, "late", &slot), PJ_ETOOMANY);
    EXPECT_EQ(pjmedia_conf_remove_port(conf, 2), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_conf_remove_port(conf, 2), PJ_EINVAL);
    EXPECT_EQ(pjmedia_conf_connect_port(conf, 1, 2, 0), PJ_EINVAL);
    EXPECT_EQ(pjmedia_conf_connect_port(conf, 1, 4, 0), PJ_EINVAL);
    EXPECT_EQ(pjmedia_conf_disconnect_port(conf, -1, 1), PJ_EINVAL);
    // The slot that was freed is given out again. Two channels are fine in a mono bridge, but not
    // in the bridge with three below.
    EXPECT_EQ(conf.add(&stereo), 2);

    bridge surround({.samples_per_frame = 3 * FRAME, .channels = 3});
    EXPECT_EQ(pjmedia_conf_add_port(surround, pool, &stereo, nullptr, &slot), PJMEDIA_ENCCHANNEL);
}

TEST(Conference, PortThatFailsMissesTheEldest)
{
    // One frame of this port lasts 60 ms, as long as three of the bridge's, so the bridge has to
    // collect sound for it.
    speaker port(0, 48000, 960 * 3), source(0);
    bridge conf;
    conf.connect(conf.add(&source), conf.add(&port));
    port.takes = PJ_EBUSY;
    // 29 frames with rising values, from 100 to 2900, are refused. The value tells the age of a
    // sample: what arrives after that must be above 2500, so the bridge has dropped old sound and
    // not saved it up.
    for (source.says = 100; source.says < 3000; source.says += 100)
        conf.play();
    port.takes = PJ_SUCCESS;
    port.heard.clear();
    while (port.heard.empty())
        conf.play();
    EXPECT_GT(port.heard.front(), 2500);
}

TEST(Conference, PortMayLeaveWhileItGivesAFrame)
{
    speaker port(1), listener(2);
    bridge conf;
    const int32_t slots[] = {conf.add(&port), conf.add(&listener)};
    conf.connect(slots[0], slots[1]);
    // The port removes itself and its listener from within its own callback. The bridge must
    // neither wait there for that callback to end nor pass the frame on to the listener
    // afterwards.
    port.while_giving = [&] {
        for (const int32_t slot : slots)
            EXPECT_EQ(pjmedia_conf_remove_port(conf, slot), PJ_SUCCESS);
    };
    EXPECT_TRUE(conf.play().empty());
    EXPECT_TRUE(listener.heard.empty());
}

/// Whoever removes a port frees it and its pool next.
TEST(Conference, RemovalWaitsForTheFrameOnItsWay)
{
    speaker port(0), source(5);
    bridge conf;
    const int32_t source_slot = conf.add(&source);
    const int32_t slot = conf.add(&port);
    conf.connect(source_slot, slot);
    std::atomic<bool> is_removed = false;
    std::thread remover;
    port.while_taking = [&] {
        remover = std::thread([&] {
            EXPECT_EQ(pjmedia_conf_remove_port(conf, slot), PJ_SUCCESS);
            is_removed = true;
        });
        // Disconnecting fails once the remover has emptied the slot, so the loop ends when the
        // removal is under way. It still must not have returned, as this callback is using the
        // port.
        while (pjmedia_conf_disconnect_port(conf, source_slot, slot) == PJ_SUCCESS)
            std::this_thread::yield();
        EXPECT_FALSE(is_removed);
    };
    conf.play();
    // Joining inside the callback would never end, because the removal waits for the callback.
    remover.join();
}

/// Sound is captured and played while ports come and go with their memory.
TEST(Conference, PortsComeAndGoWhileItRuns)
{
    for (const uint32_t options : {0U, uint32_t{PJMEDIA_CONF_DIRECT_CAPTURE}}) {
        bridge conf({.options = options});
        std::atomic<bool> is_over = false;
        std::thread playback([&] {
            while (!is_over) {
                conf.play();
                std::this_thread::yield();  // the mutex is not fair
            }
        });
        std::thread capture([&] {
            while (!is_over) {
                conf.capture(10);
                std::this_thread::yield();
            }
        });
        for (int i = 0; i < 50; i++) {
            // Declared before the ports, so it is released last. All of it goes at the end of each
            // round, directly after the removals, while both threads keep using the bridge.
            test_pool pool;
            const auto same = std::make_unique<speaker>(100);
            // Another rate and frames of 10 ms, so that this port needs resampling and buffering,
            // which the first does not.
            const auto other = std::make_unique<speaker>(200, 48000, 480);
            int32_t slots[2] = {};
            ASSERT_EQ(pjmedia_conf_add_port(conf, pool, same.get(), nullptr, &slots[0]), PJ_SUCCESS);
            ASSERT_EQ(pjmedia_conf_add_port(conf, pool, other.get(), nullptr, &slots[1]), PJ_SUCCESS);
            for (const int32_t slot : slots) {
                conf.connect(slot, PJMEDIA_CONF_SOUND_SLOT);
                conf.connect(PJMEDIA_CONF_SOUND_SLOT, slot);
            }
            conf.connect(slots[0], slots[1]);
            std::this_thread::yield();
            for (const int32_t slot : slots)
                EXPECT_EQ(pjmedia_conf_remove_port(conf, slot), PJ_SUCCESS);
        }
        // Both threads use `conf` and have to end before it is destroyed with this round.
        is_over = true;
        playback.join();
        capture.join();
    }
}

}  // namespace
