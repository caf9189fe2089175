/*
 * Runs the device manager against simulated platform lists, in which a test plugs devices in,
 * pulls them out and moves the default. The effects are checked in the events at the sink, the
 * lists that the manager returns and the ids that reach the application's callbacks. Some tests
 * create a manager without watching, so that only a direct question can reveal a loss.
 */
#include <ko/device_manager.h>

#include <tuple>

#include <gmock/gmock.h>
#include <testing/simulated_sound/device_list.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using event = std::tuple<device_type, device_event_kind, std::string>;

// The lists exist before the manager, so a test can plug devices in before create and see how they
// are taken over.
struct DeviceManager : testing::Test {
    const std::shared_ptr<simulated_device_list> sound = std::make_shared<simulated_device_list>();
    const std::shared_ptr<simulated_device_list> cameras = std::make_shared<simulated_device_list>();
    std::vector<event> events;

    std::shared_ptr<device_manager_base> create()
    {
        auto manager = device_manager_create(sound, cameras);
        manager->start_watching([this](device_type type, device_event_kind kind, const std::string& id) {
            events.emplace_back(type, kind, id);
        });
        return manager;
    }
};

/// id, whether it is the default, whether it is selected
using listed = std::tuple<std::string, bool, bool>;

std::vector<listed> list(device_manager_base& manager, device_type type)
{
    std::vector<listed> all;
    for (const device_info& device : manager.enumerate_devices(type))
        all.emplace_back(device.id, device.is_default, device.is_selected);
    return all;
}

TEST_F(DeviceManager, ListsWhatComesChangesAndGoes)
{
    sound->plug_in(DEVICE_AUDIO_PLAYBACK, "speaker");
    const auto manager = create();
    // Devices that were there before are reported as added once watching begins.
    EXPECT_THAT(events, ElementsAre(event(DEVICE_AUDIO_PLAYBACK, DEVICE_ADDED, "speaker")));
    EXPECT_THAT(list(*manager, DEVICE_AUDIO_PLAYBACK), ElementsAre(listed("speaker", true, true)));
    EXPECT_THAT(list(*manager, DEVICE_AUDIO_CAPTURE), IsEmpty());
    events.clear();

    const device_info headset{.name = "Köpfhörer 🎧", .id = "Hörer", .type = DEVICE_AUDIO_PLAYBACK, .connected = true};
    sound->plug_in(headset);
    // The list is ordered by id, and Hörer comes before speaker. The name must pass through
    // unchanged, whatever its characters.
    EXPECT_EQ(manager->enumerate_devices(DEVICE_AUDIO_PLAYBACK).front().name, headset.name);
    // The default moves but the selection does not, since the selected speaker is still there.
    sound->make_default(DEVICE_AUDIO_PLAYBACK, "Hörer");
    EXPECT_THAT(list(*manager, DEVICE_AUDIO_PLAYBACK),
                ElementsAre(listed("Hörer", true, false), listed("speaker", false, true)));

    // Known but not connected: the headset stays in the table, and the list leaves it out.
    device_info unplugged = headset;
    unplugged.connected = false;
    sound->plug_in(unplugged);
    EXPECT_THAT(list(*manager, DEVICE_AUDIO_PLAYBACK), ElementsAre(listed("speaker", true, true)));
    sound->pull_out(DEVICE_AUDIO_PLAYBACK, "Hörer");
    // A new default reaches the sink as an update too, hence two updates in a row.
    EXPECT_THAT(events, ElementsAre(event(DEVICE_AUDIO_PLAYBACK, DEVICE_ADDED, "Hörer"),
                                    event(DEVICE_AUDIO_PLAYBACK, DEVICE_UPDATED, "Hörer"),  // the default
                                    event(DEVICE_AUDIO_PLAYBACK, DEVICE_UPDATED, "Hörer"),
                                    event(DEVICE_AUDIO_PLAYBACK, DEVICE_REMOVED, "Hörer")));
}

TEST_F(DeviceManager, TheFirstDeviceOfAKindIsSelectedAndACallGetsIt)
{
    const auto manager = create();
    std::vector<std::string> opened;
    manager->set_audio_device_callback([&](const std::string& microphone, const std::string& speaker) {
        // The drivers ask for the selection while they change it.
        EXPECT_EQ(manager->get_current_device_id(DEVICE_AUDIO_CAPTURE), microphone);
        opened.push_back(microphone + "+" + speaker);
        // A value other than 0 shows that the callback's own result is handed on.
        return 7;
    });
    manager->set_video_device_callback([&](const std::string& id) {
        opened.push_back(id);
        return 0;
    });

    sound->plug_in(DEVICE_AUDIO_CAPTURE, "m1");
    sound->plug_in(DEVICE_AUDIO_CAPTURE, "m2");
    sound->plug_in(DEVICE_AUDIO_PLAYBACK, "s1");
    cameras->plug_in(DEVICE_VIDEO_CAPTURE, "c1");
    // m2 opens nothing because m1 is already selected; s1 opens both directions again, this time
    // with a speaker.
    EXPECT_THAT(opened, ElementsAre("m1+", "m1+s1", "c1"));

    // Nothing changes, so the callback is not called and the result is 0; the next line is a
    // change and returns 7.
    EXPECT_EQ(manager->set_selected_audio_devices("m1", "s1"), 0);
    EXPECT_EQ(manager->set_selected_audio_devices("m2", "s1"), 7);
    EXPECT_THAT(list(*manager, DEVICE_AUDIO_CAPTURE),
                ElementsAre(listed("m1", true, false), listed("m2", false, true)));
    // Three openings from plugging in and one from choosing m2.
    EXPECT_EQ(opened.size(), 4u);
}

/// Its battery is empty, and is full again during the call.
TEST_F(DeviceManager, ACallWithoutItsDeviceGetsTheDefaultOneForThatTime)
{
    sound->plug_in(DEVICE_AUDIO_CAPTURE, "headset");
    const auto manager = create();
    std::vector<std::string> opened;
    manager->set_audio_device_callback([&](const std::string& microphone, const std::string&) {
        opened.push_back(microphone);
        return 0;
    });
    EXPECT_EQ(manager->get_device_for_call(DEVICE_AUDIO_CAPTURE), "headset");
    sound->pull_out(DEVICE_AUDIO_CAPTURE, "headset");
    EXPECT_EQ(manager->get_device_for_call(DEVICE_AUDIO_CAPTURE), "headset") << "there is no other";
    sound->plug_in(DEVICE_AUDIO_CAPTURE, "laptop");
    sound->make_default(DEVICE_AUDIO_CAPTURE, "laptop");
    EXPECT_THAT(opened, ElementsAre("laptop"));
    EXPECT_EQ(manager->get_device_for_call(DEVICE_AUDIO_CAPTURE), "laptop");
    EXPECT_THAT(list(*manager, DEVICE_AUDIO_CAPTURE), ElementsAre(listed("laptop", true, true)));
    // monitor takes over as the new default while headset is missed. When headset returns it is
    // opened, and the default that moves afterwards no longer matters.
    sound->plug_in(DEVICE_AUDIO_CAPTURE, "monitor");
    sound->make_default(DEVICE_AUDIO_CAPTURE, "monitor");
    sound->plug_in(DEVICE_AUDIO_CAPTURE, "headset");
    sound->make_default(DEVICE_AUDIO_CAPTURE, "laptop");
    EXPECT_THAT(opened, ElementsAre("laptop", "monitor", "headset"));

    sound->pull_out(DEVICE_AUDIO_CAPTURE, "monitor");
    // The chosen device is already gone: monitor is recorded as missed, laptop is opened for it,
    // and the return of monitor brings it back.
    manager->set_selected_audio_devices("monitor", "");  // just then
    EXPECT_EQ(opened.back(), "laptop");
    sound->plug_in(DEVICE_AUDIO_CAPTURE, "monitor");
    EXPECT_EQ(opened.back(), "monitor");
}

TEST_F(DeviceManager, WhoChoosesAgainWhatIsGoneGetsTheDefaultOne)
{
    const auto list = std::make_shared<simulated_device_list>();
    list->plug_in(DEVICE_AUDIO_CAPTURE, "headset");
    const auto manager = device_manager_create(list, nullptr);  // which nobody tells that it is gone
    ASSERT_EQ(manager->get_device_for_call(DEVICE_AUDIO_CAPTURE), "headset");
    std::string opened;
    manager->set_audio_device_callback([&](const std::string& microphone, const std::string&) {
        opened = microphone;
        return 0;
    });
    list->plug_in(DEVICE_AUDIO_CAPTURE, "laptop");
    list->pull_out(DEVICE_AUDIO_CAPTURE, "headset");
    // The id is the one already selected, so only the question whether it is connected leads to an
    // opening.
    manager->set_selected_audio_devices("headset", "");
    EXPECT_EQ(opened, "laptop");
}

/// It is plugged in just when the call looks for another one.
TEST_F(DeviceManager, ADeviceThatComesBackBeforeItIsMissedIsUsed)
{
    struct busy_list : simulated_device_list {
        std::function<void()> on_question;
        std::string get_default_device(device_type type) override
        {
            // Emptied before it runs, so it happens once even if it leads to further questions for
            // the default.
            if (const auto happens = std::exchange(on_question, {}))
                happens();
            return simulated_device_list::get_default_device(type);
        }
    };
    const auto list = std::make_shared<busy_list>();
    list->plug_in(DEVICE_AUDIO_CAPTURE, "headset");
    const auto manager = device_manager_create(list, nullptr);  // which nobody tells that it is gone
    list->plug_in(DEVICE_AUDIO_CAPTURE, "laptop");
    list->pull_out(DEVICE_AUDIO_CAPTURE, "headset");
    // Set only now, as creating the manager asks for the default as well. The headset has already
    // been found missing when this plugs it in.
    list->on_question = [&] { list->plug_in(DEVICE_AUDIO_CAPTURE, "headset"); };
    EXPECT_EQ(manager->get_device_for_call(DEVICE_AUDIO_CAPTURE), "headset");
    EXPECT_EQ(manager->get_current_device_id(DEVICE_AUDIO_CAPTURE), "headset");
}

TEST_F(DeviceManager, ADeviceThatComesBackIsOpenedOnce)
{
    for (const char* id : {"d1", "d2"}) {
        sound->plug_in(DEVICE_AUDIO_CAPTURE, id);
        cameras->plug_in(DEVICE_VIDEO_CAPTURE, id);
    }
    const auto manager = create();
    int opened = 0;
    const auto open = [&](const std::string& id) {
        opened += id == "d1";
        return 0;
    };
    manager->set_audio_device_callback(
        [&](const std::string& microphone, const std::string&) { return open(microphone); });
    manager->set_video_device_callback(open);
    for (const device_type type : {DEVICE_AUDIO_CAPTURE, DEVICE_VIDEO_CAPTURE}) {
        const auto list = type == DEVICE_VIDEO_CAPTURE ? cameras : sound;
        // Without a call first, d1 may still be the selection, and select_again opens it; after
        // one, d2 stands in and select_missed opens d1. Just one of the two may do so.
        for (const bool call_begins_without_it : {false, true}) {
            SCOPED_TRACE(testing::Message() << type << call_begins_without_it);
            list->pull_out(type, "d1");
            if (call_begins_without_it) {
                EXPECT_EQ(manager->get_device_for_call(type), "d2");
            }
            // Reset after the loss, so only openings caused by the return are counted.
            opened = 0;
            list->plug_in(type, "d1");
            EXPECT_EQ(opened, 1);
        }
    }
}

TEST_F(DeviceManager, ReportsProblemsButNoSuccess)
{
    const auto manager = create();
    std::vector<int32_t> reported;
    manager->set_device_status_callback(
        [&](device_type, const std::string&, int32_t status, int32_t) { reported.push_back(status); });
    // A status of DEVICE_OKAY must not reach the callback; only the second report does.
    manager->report_device_issue(DEVICE_AUDIO_CAPTURE, "m1", DEVICE_OKAY, DEVICE_CONTEXT_START);
    manager->report_device_issue(DEVICE_AUDIO_CAPTURE, "m1", DEVICE_CAPTURE_IN_USE, DEVICE_CONTEXT_START);
    EXPECT_THAT(reported, ElementsAre(DEVICE_CAPTURE_IN_USE));
}

}  // namespace
