/// Group calls with sound and pictures of many.

#include <algorithm>
#include <cstdlib>
#include <thread>

#include <pjmedia/event.h>
#include <pjmedia/vid_port.h>

#include "large_call.h"
#include "pjmedia/sfu/src/bwa_result.h"
#include "pjmedia/sfu/src/stream_scheduling.h"
#include "state/group_call.h"

namespace {

class LargeCall : public large_call {
protected:
    static constexpr int PEOPLE = 8;
    LargeCall() : large_call(PEOPLE, true, R"({"sfu": {"enable_trov_sfu": "1", "enable_trov_sfu_simulcast": "1"}})") {}

    /// The camera goes on.
    static void take_picture()
    {
        const ko_stream_mutex_guard lock;
        const ko_call_participant* const self = call_get_self(ctx());
        if (!self)
            return;  // the call is over
        for (const participant_vid_stream_slot& slot : self->media->vid_stream_slot)
            if (slot.capture_port)
                static_cast<simulated_video_stream*>(pjmedia_vid_port_get_stream(slot.capture_port))->tick();
    }
    /// The peers get the two own streams in turn, and each the other one than before.
    static pj_status_t share_out(int turn)
    {
        ko_bwa_result result;
        result.stream_count = 2;
        for (ko_bwa_stream& stream : result.get_streams()) {
            stream.enabled = true;
            stream.kbps = &stream == result.streams ? 100 : 300;
        }
        for (int pid = 1; pid < PEOPLE; pid++)
            add_subscriber(&result.streams[(pid + turn) % 2], static_cast<uint16_t>(pid));
        return allocate(result);
    }
    static pj_status_t allocate(ko_bwa_result result)
    {
        result.result_time = pj_now();
        pjmedia_event event;
        pjmedia_event_init(&event, PJMEDIA_EVENT_BANDWIDTH_ALLOCATED, nullptr, nullptr);
        pjmedia_event_set_data<PJMEDIA_EVENT_BANDWIDTH_ALLOCATED>(&event, result);
        return bandwidth_allocated_cb(&event, ctx());
    }
};

/// Two own streams, and seven of others. Whoever tries CALLS=100 under the sanitizers tries threads that come and go.
TEST_F(LargeCall, EndsAtAnyMoment)
{
    const char* wanted = std::getenv("CALLS");
    const int calls = wanted ? std::atoi(wanted) : 5;
    for (int i = 0; i < calls; i++) {
        SCOPED_TRACE(i);
        come_in("A" + std::to_string(i));
        if (i % 5 != 4) {
            let_sing();
            ASSERT_TRUE(happens([] { return sees_everybody(); }));
            EXPECT_EQ(share_out(i), PJ_SUCCESS);
        }
        const std::jthread others([&](const std::stop_token& end) {
            for (int turn = 0; !end.stop_requested(); turn++) {
                take_picture();
                share_out(turn);
            }
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(i * 7 % 50));
        ASSERT_EQ(ko_call_end(1), PJ_SUCCESS);
    }
}

/// He doesn't know the server's way, which all leave then: nobody would ever get what it has paused.
TEST_F(LargeCall, AnOlderClientBringsPausedPicturesBack)
{
    come_in();
    let_sing();
    ASSERT_TRUE(happens([] { return sees_everybody(); }));
    const auto sends_pictures = [] {
        const ko_stream_mutex_guard lock;
        return pjmedia_vid_stream_is_running(call_get_self(ctx())->media->vid_stream_slot[0].vid_stream);
    };
    ko_bwa_result nobody_gets_anything;
    nobody_gets_anything.stream_count = 1;
    EXPECT_EQ(allocate(nobody_gets_anything), PJ_SUCCESS);
    EXPECT_FALSE(sends_pictures());

    set_older_client(true);
    EXPECT_TRUE(sends_pictures());
    allocate(nobody_gets_anything);
    EXPECT_TRUE(sends_pictures()) << "the server made it before he came";
    set_older_client(false);
    EXPECT_TRUE(sends_pictures());
}

/// One ends when all others talk elsewhere.
TEST_F(LargeCall, TellsOfEachSegmentByItself)
{
    constexpr uint32_t MANY = 40, FEW = 5;
    come_in();
    let_sing();
    ASSERT_TRUE(happens([] { return sees_everybody(MANY); }));
    clear();
    for (const std::string state : {"begin", "end"})
        for (int user = 2; user <= PEOPLE; user++)
            receive_message("<interruption call-id='A' state='" + state + "' type='1'/>",
                            std::to_string(user * 100) + "@@");
    ASSERT_TRUE(happens([] { return sees_everybody(FEW); }));
    ASSERT_EQ(ko_call_end(1), PJ_SUCCESS);

    // Each segment has a row for everybody, the own one last.
    const recorded<report> rows = reports();
    ASSERT_EQ(rows.size(), 2U * PEOPLE);
    for (size_t i = 0; i + 1 < PEOPLE; i++) {
        EXPECT_GE(rows[i].row.value(fs_column::video_dec_output_frames), MANY);
        EXPECT_GE(rows[PEOPLE + i].row.value(fs_column::video_dec_output_frames), FEW);
        EXPECT_LT(rows[PEOPLE + i].row.value(fs_column::video_dec_output_frames), MANY);
    }
    EXPECT_LT(rows[2 * PEOPLE - 1].row.value(fs_column::rx_total_bytes),
              rows[PEOPLE - 1].row.value(fs_column::rx_total_bytes));
}

}  // namespace
