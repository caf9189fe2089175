/// Two engines call each other.

#include <filesystem>
#include <fstream>
#include <sstream>

#include <gmock/gmock.h>

#include <ko/voip_params.h>
#include <pjmedia/event.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/vid_port.h>
#include <pjmedia/vid_stream.h>
#include <zlib.h>

#include "reports/call_reports.h"
#include "signaling/transport_setup.h"
#include "state/engine_state.h"
#include "state/group_call.h"
#include "state/media_health.h"
#include "two_engines.h"

namespace {

/// From the offer to the end, through every message that an ordinary call has.
TEST_F(TwoEngines, GoThroughAWholeCall)
{
    using testing::ElementsAre;
    // The same body runs on both sides, and is_caller() picks what differs. Where no call begins,
    // the assertion leaves the body at once, because the states checked below would mean nothing.
    ASSERT_TRUE(begin_call());
    EXPECT_TRUE(end_call());
    // ElementsAre wants the exact sequence, so a state that is told twice, left out or told too
    // early fails the test. The lists differ because the caller hears of the preaccept and the
    // accept, while the callee only notes that it sent its accept.
    if (is_caller()) {
        EXPECT_THAT(told_states(), ElementsAre(kCallStateCalling, kCallStatePreacceptReceived, kCallStateAcceptReceived,
                                               kCallStateCallActive, kCallStateNone));
    } else {
        EXPECT_THAT(told_states(),
                    ElementsAre(kCallStateReceivedCall, kCallStateAcceptSent, kCallStateCallActive, kCallStateNone));
    }
}

// The caller asks for video and waits until its own state says that video is enabled, which takes
// the callee's answer. Then it ends the call, and both sides wait for that end.
TEST_F(TwoEngines, AgreeOnVideo)
{
    ASSERT_TRUE(begin_call());
    if (is_caller()) {
        EXPECT_EQ(ko_call_video_request_upgrade(), PJ_SUCCESS);
        ASSERT_TRUE(carry_until([] { return call_get_self(ctx())->info.video_state == kVideoStateEnabled; }));
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    } else {
        // Agreeing makes sense only once the request has arrived, so the callee first carries
        // messages until exactly one request was told.
        ASSERT_TRUE(carry_until([] {
            return std::ranges::count(numbers_of(KO_EVENT_PEER_VIDEO_STATE_CHANGED), kVideoStateUpgradeRequest) == 1;
        }));
        EXPECT_EQ(ko_call_video_upgrade_asymmetric(true), PJ_SUCCESS);
        // No messages are carried between the answer and this check, so video has to be enabled by
        // the time the call above returns.
        EXPECT_TRUE(ctx()->video.is_enabled);
    }
    EXPECT_TRUE(carry_until(kCallStateNone));
}

/// Without a network there are none.
void can_make_sockets(ko_call_ctx* ctx, bool can)
{
    // TCP without a single tunnel buffer slot leaves no way to make a socket, which is how the
    // tests play a missing network.
    constexpr uint32_t over_udp = 1, over_tcp = 2;
    // The running call uses the same parameters, so they are changed and applied under one hold of
    // the stream lock. Nobody who takes that lock sees the policy without its matching number of
    // slots.
    const ko_stream_mutex_guard lock;
    ko_transport_params& tp = ctx->voip_params->media.tp;
    tp.transport_protocol_policy = can ? over_udp : over_tcp;
    tp.ko_asock_cfg.num_tcp_tunnel_buffer_slots = can ? 200 : 0;
    apply_transport_options(ctx);
}

/// The relay itself asks for what was lost on the way to it, also when the network was gone for a while.
TEST_F(TwoEngines, SendAgainWhatTheRelayMisses)
{
    // The losses are made at the relay, so the sound has to keep passing through it.
    stays_on_relay = true;
    ASSERT_TRUE(begin_call());
    if (is_caller()) {
        relay->tell("in loss=0.3");
        // The pointer is taken once and used again after the network has gone and come back, so
        // the test also relies on the audio stream outliving that change.
        const pjmedia_stream* stream = call_get_self(ctx())->media->audio_stream;
        // Counts from the moment it is called, so resends from before the network change cannot
        // satisfy the second use. With 10 resends at the start it is content at 14. The ticks
        // supply the sound without which there would be nothing to lose.
        const auto resends_more = [&] {
            const uint32_t before = pjmedia_stream_get_counters(stream).tx.retransmits_sent;
            return carry_until([&] {
                headset().tick();
                return pjmedia_stream_get_counters(stream).tx.retransmits_sent > before + 3;
            });
        };
        EXPECT_TRUE(resends_more()) << relay->tell("counts");
        // Sockets have to be impossible before the engine hears of the change, or gathering would
        // succeed and the event expected below would not come. They are made possible again before
        // Wi-Fi is announced, for the same reason the other way round.
        can_make_sockets(ctx(), false);
        ko_call_update_network_medium_2(kNetworkMediumNone, 1480, true);
        EXPECT_EQ(count_events(KO_EVENT_GATHERING_HOST_CANDIDATES_FAILED), 1);
        can_make_sockets(ctx(), true);
        ko_call_update_network_medium_2(kNetworkMediumWifi, 1480, true);
        EXPECT_TRUE(resends_more()) << relay->tell("counts");
        // A direction without a loss takes the earlier loss away.
        relay->tell("in");
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    }
    EXPECT_TRUE(carry_until(kCallStateNone));
}

/// A segment's report is about that segment, however long those before it were.
TEST_F(TwoEngines, ReportTheLossesOfEachSegment)
{
    // Counts packets that arrived, not those sent. At a loss of one half, 61 received packets
    // stand for about 122 sent, enough for the measured share to come near 50 percent.
    constexpr uint32_t ENOUGH = 60;
    stays_on_relay = true;
    ASSERT_TRUE(begin_call());
    // Ten ticks go by for each look at the condition, so sound flows much faster than the
    // condition is asked.
    const auto talk_until = [&](const std::function<bool()>& is_done) {
        return carry_until([&] {
            for (int i = 0; i < 10; i++)
                headset().tick();
            return is_done();
        });
    };
    // What the caller counts is the sound of this side, so the callee must go on ticking until the
    // call is over. Merely carrying messages would leave the caller waiting for packets.
    if (!is_caller()) {
        EXPECT_TRUE(talk_until([] { return ko_call_get_call_state() == kCallStateNone; }));
        return;
    }
    // Reads the stream of the peer, as that is where received packets are counted, and holds the
    // stream lock while doing so.
    const auto count_received = [] {
        const ko_stream_mutex_guard lock;
        pjmedia_rtcp_stat stat;
        pjmedia_stream_get_rtcp_stat(call_get_peer_participant(ctx())->media->audio_stream, &stat);
        return stat.rx.packets;
    };
    // If the reports counted from the beginning of the call, the third would show it: about 60
    // packets lost of 240 sent make 25 percent, far beyond the 5 that are allowed. The second
    // alone would not, since 60 of 180 are 33 percent and still within 20 of 50.
    for (const char* network : {"out", "out loss=0.5", "out"}) {
        relay->tell(network);
        const uint32_t before = count_received();
        ASSERT_TRUE(talk_until([&] { return count_received() > before + ENOUGH; }));
        let_time_pass(std::chrono::seconds(5));
        // The API mutex comes before the stream lock, here as in the test of the stopped device.
        // Taking them in opposite orders on two threads could leave both waiting for ever.
        const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
        const ko_stream_mutex_guard lock;
        // Closes the segment's report while the call itself goes on. The reason given is only a
        // means to that, as the call stays one between two.
        prepare_ko_call_fieldstats(ctx(), kReportBecomesGroupCall);
    }
    // Gathered before the call ends, so the report of the end is not among them and exactly three
    // losses are expected.
    std::vector<double> losses;
    for (const report& each : reports())
        if (each.row.value(fs_column::field_stats_row_type) == 3)
            losses.push_back(each.row.value(fs_column::call_rx_pkt_loss_pct));
    EXPECT_THAT(losses, testing::ElementsAre(0, testing::DoubleNear(50, 20), testing::DoubleNear(0, 5)));
    EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    EXPECT_TRUE(carry_until(kCallStateNone));
}

/// Where the application names a directory for them.
TEST_F(TwoEngines, LeaveTimeSeriesOfTheirCall)
{
    // The process id keeps processes that run this test at the same time out of each other's
    // directory.
    const std::filesystem::path parent = testing::TempDir() + "time_series_" + std::to_string(getpid());
    std::filesystem::create_directory(parent);
    set_text(settings.ts_log_directory, parent.c_str());
    stays_on_relay = true;  // so that it has told its clock
    ASSERT_TRUE(begin_call());
    EXPECT_TRUE(end_call());

    // The logs may lie in subdirectories, so the search is recursive and skips the directories
    // themselves. All the text goes into one string, and the checks of its beginning and end look
    // at the whole of it.
    std::ostringstream log;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(parent))
        if (entry.is_regular_file())
            log << std::ifstream(entry.path()).rdbuf();
    // The text is in memory by now, so the directory can go before the checks. Since the files are
    // gone when a check fails, the checks print the text themselves.
    std::filesystem::remove_all(parent);
    EXPECT_TRUE(log.str().starts_with("version:1\n")) << log.str();
    EXPECT_THAT(log.str(), testing::HasSubstr("global_call_id:A;uuid:log;segment_num:0;pid:1;"));
    EXPECT_TRUE(log.str().ends_with("\nfield_stats\n")) << log.str();
    // A time of zero would mean that the relay's clock was never learned, which is why this call
    // stays on the relay.
    EXPECT_THAT(log.str(), testing::Not(testing::HasSubstr("server_ts:0;")));
}

/// The samples of both sides' estimates come in one archive.
TEST_F(TwoEngines, PackTheSamplesOfTheirCall)
{
    const std::filesystem::path directory = testing::TempDir() + "samples_" + std::to_string(getpid());
    std::filesystem::create_directory(directory);
    set_text(settings.media_log_directory, directory.c_str());
    ASSERT_TRUE(begin_call());
    EXPECT_TRUE(end_call());

    // Exactly one name is expected, so sample files left lying beside the archive fail the test
    // too.
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(directory))
        files.push_back(entry.path().filename());
    EXPECT_THAT(files, testing::ElementsAre("ko_call_time_series.mtar.gz"));
    // Each member is a header of two 64-bit numbers, its own number and the length of its samples
    // in bytes, followed by those samples. A header of {2, 80} is noted as member 2, and the next
    // 80 bytes are skipped. The loop ends when no whole header can be read, be it at the end or on
    // an error, since -1 does not equal 16 either.
    const gzFile archive = gzopen((directory / "ko_call_time_series.mtar.gz").c_str(), "r");
    std::vector<uint64_t> members;
    for (uint64_t header[2]; gzread(archive, header, sizeof header) == sizeof header;) {
        members.push_back(header[0]);
        EXPECT_EQ(header[1] % 8, 0) << "samples are pairs of numbers";
        gzseek(archive, static_cast<z_off_t>(header[1]), SEEK_CUR);
    }
    // On a file opened for reading, zlib also reports here when the last read ended in the middle
    // of the compressed stream, so an archive that was cut short is noticed.
    EXPECT_EQ(gzclose(archive), Z_OK);
    EXPECT_THAT(members, testing::ElementsAre(0, 1, 2, 3, 4, 5));
    std::filesystem::remove_all(directory);
}

// One tick shows the engine a working device, and then six seconds pass without another. The
// engine has to take that silence for a stopped device and start it again by itself, telling the
// application once.
TEST_F(TwoEngines, StartADeviceAnewThatStops)
{
    ASSERT_TRUE(begin_call());
    if (is_caller()) {
        headset().tick();
        let_time_pass(std::chrono::seconds(6));
        EXPECT_TRUE(carry_until([] {
            const ko_stream_mutex_guard lock;
            return ko_stopwatch_is_running(ctx()->times.audio_restarted);
        }));
        EXPECT_EQ(count_events(KO_EVENT_AUDIO_DRIVER_RESTART), 1);
        // Throws away what was played before the restart, so that the sound found after the next
        // tick must come from the stream that was started anew.
        headset().take_played();
        headset().tick();
        EXPECT_GT(headset().take_played().size(), 0);
    }
    EXPECT_TRUE(end_call());
}

/// A host that lends its headset to others for a while.
TEST_F(TwoEngines, LeaveADeviceAloneThatTheApplicationStops)
{
    // Without a call there is no stream to restart, and the request is refused.
    EXPECT_EQ(ko_call_aud_stream_restart(), KO_ECALL_NOT_ACTIVE);
    ASSERT_TRUE(begin_call());
    if (is_caller()) {
        // Empties the buffer first, so the answer depends only on the one tick between the two
        // takes.
        const auto plays = [] {
            headset().take_played();
            headset().tick();
            return headset().take_played().size() > 0;
        };
        // The device is kept open and started again without and with the wish to open it, and then
        // closed and opened. Closing it without opening it again is not tried.
        for (const auto& [closes_device, opens_device] : {std::pair(false, false), {false, true}, {true, true}}) {
            SCOPED_TRACE(testing::Message() << closes_device << opens_device);
            EXPECT_TRUE(plays());
            EXPECT_EQ(ko_call_aud_stream_stop(closes_device), PJ_SUCCESS);
            EXPECT_EQ(headset().open_streams, closes_device ? 0 : 1);
            // The same silence that brings about a restart in the test before. The health check is
            // called directly, with both locks held, and has to leave the device stopped because
            // the application wanted it so.
            let_time_pass(std::chrono::seconds(6));
            {
                const ko_mutex_guard api_lock(ko_call_engine().api_mutex);
                const ko_stream_mutex_guard lock;
                check_audio_callback_health(ctx());
            }
            EXPECT_FALSE(plays());
            EXPECT_EQ(ko_call_aud_stream_start(opens_device), PJ_SUCCESS);
            // The pause is added to the statistics when the sound starts again, with at least the
            // six seconds that were let pass.
            EXPECT_GE(ctx()->times.audio_stopped_ms, 6000);
        }
        // A restart that the application asks for must leave one open stream, not two. None of the
        // stops and starts in this test may be told as a restart of the driver by the engine.
        EXPECT_EQ(ko_call_aud_stream_restart(), PJ_SUCCESS);
        EXPECT_TRUE(plays());
        EXPECT_EQ(headset().open_streams, 1);
        EXPECT_EQ(count_events(KO_EVENT_AUDIO_DRIVER_RESTART), 0);
    }
    EXPECT_TRUE(end_call());
}

/// Whoever tries CALLS=200 under the sanitizers tries threads that come and go.
TEST_F(TwoEngines, EndCallsWithSoundAtAnyStage)
{
    constexpr ko_call_state STAGES[] = {kCallStateCalling, kCallStatePreacceptReceived, kCallStateAcceptReceived,
                                        kCallStateCallActive};
    // With the usual 8 calls each stage is reached twice. Text that is not a number counts as 0
    // and makes the caller place no calls.
    const char* wanted = std::getenv("CALLS");
    const int calls = wanted ? std::atoi(wanted) : 8;
    // With its own clock the headset needs no tick() from the test, so sound runs on beside the
    // calls as they begin and end.
    headset().has_a_clock = true;
    headset().microphone = simulated_tone(440, 8000);
    if (!is_caller()) {
        // The callee is not told how many calls will come. It accepts one after another until
        // waiting for the next one fails.
        while (carry_until(kCallStateReceivedCall))
            ko_call_accept();  // it may be over meanwhile
        return;
    }
    for (int i = 0; i < calls; i++) {
        SCOPED_TRACE(i);
        call_id = "A" + std::to_string(i);
        ASSERT_EQ(start_call(call_id.c_str()), PJ_SUCCESS);
        // Waits for the stage or a later one, because the state may move on between two looks, and
        // a passed stage would not come back. This relies on the order of the enumerators. Call 0
        // ends while calling, call 3 when active, and call 4 begins again with calling.
        ASSERT_TRUE(carry_until([&] { return ko_call_get_call_state() >= STAGES[i % std::size(STAGES)]; }));
        // Only the last of each eight calls talks for a while. As 7 % 4 is 3, that is a call that
        // has become active; the others end as soon as their stage is reached.
        const auto talk_ends = std::chrono::steady_clock::now() + std::chrono::milliseconds(i % 8 == 7 ? 300 : 0);
        ASSERT_TRUE(carry_until([&] { return std::chrono::steady_clock::now() >= talk_ends; }));
        ASSERT_EQ(ko_call_end(1), PJ_SUCCESS);
        ASSERT_TRUE(carry_until(kCallStateNone));
    }
}

/// The camera goes on; tells how many of the peer's pictures were seen.
uint32_t look(uint32_t* codec = nullptr)
{
    // Streams may be made and destroyed on other threads, so the slots are looked up anew on each
    // call and used only under the lock.
    const ko_stream_mutex_guard lock;
    const ko_call_ctx* const ctx = ko_call_engine().ctx;
    pjmedia_vid_port* const camera = call_get_self(ctx)->media->vid_stream_slot[0].capture_port;
    pjmedia_vid_stream* const stream = call_get_peer_participant(ctx)->media->vid_stream_slot[0].vid_stream;
    // There is no capture port while the camera is off, and then no picture is made.
    if (camera)
        static_cast<simulated_video_stream*>(pjmedia_vid_port_get_stream(camera))->tick();
    // Without a stream the caller's variable keeps its old value. Whoever asks for the codec
    // should therefore also check that the count is not zero.
    if (stream && codec)
        *codec = pjmedia_vid_stream_get_codec_pt(stream);
    pjmedia_vid_stream_stat stat;
    // The statistics are read only after they were filled in. No stream, a failed query and no
    // decoded picture yet all give 0.
    return stream && pjmedia_vid_stream_get_stream_stat(stream, &stat) == PJ_SUCCESS ? stat.dec.decoded.count : 0;
}

/// What the next call begins with, and what the service learns.
TEST_F(TwoEngines, LeaveARecordOfTheirPictures)
{
    using enum fs_column;
    constexpr uint32_t ENOUGH = 20;
    const std::filesystem::path directory = testing::TempDir() + "video_call_" + std::to_string(getpid());
    std::filesystem::create_directory(directory);
    set_text(settings.media_log_directory, directory.c_str());
    ASSERT_TRUE(begin_call(true));
    ASSERT_TRUE(carry_until([&] { return look() >= ENOUGH; }));
    if (is_caller()) {
        // look() stands first so that it runs on each turn. It keeps this side's camera going, and
        // the callee may still be waiting for its pictures.
        ASSERT_TRUE(carry_until([&] { return look() && count_events(KO_EVENT_MUTE_STATE_CHANGED) == 1; }));
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    } else {
        EXPECT_EQ(ko_call_mute(true), PJ_SUCCESS);  // tells the caller that this side has seen enough
    }
    // The caller is through once the call is over. The callee goes on filming until then, or until
    // the peer's stream is gone and look() gives 0. The state is asked first, so that look() is
    // not tried on a call that has ended.
    EXPECT_TRUE(carry_until([&] { return ko_call_get_call_state() == kCallStateNone || !look(); }));

    const field_stats_record row = reports().back().row;
    // A picture takes at least one packet, so packets can never be fewer than pictures: 20
    // pictures of 3 packets each make 60. The exact numbers vary from run to run, and only these
    // relations are checked.
    EXPECT_GE(row.value(video_dec_output_frames), ENOUGH);
    EXPECT_GE(row.value(video_rx_packets), row.value(video_dec_input_frames));
    EXPECT_GE(row.value(video_tx_packets), row.value(video_enc_output_frames));
    EXPECT_EQ(row.value(video_width), row.value(peer_video_width));
    std::ostringstream history;
    history << std::ifstream(directory / "ko_voip_history.json").rdbuf();
    EXPECT_THAT(history.str(), testing::HasSubstr("one_on_one_call_transport"));
    std::filesystem::remove_all(directory);
}

// On Linux each open descriptor is a link in this directory that names its file. A descriptor that
// is closed during the walk yields an empty path through the error code instead of an exception,
// and is not counted.
size_t count_open_files(const std::filesystem::path& directory)
{
    size_t count = 0;
    std::error_code closed_meanwhile;
    for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd"))
        count += std::filesystem::read_symlink(open, closed_meanwhile).string().starts_with(directory.string());
    return count;
}

/// Streams come and go while packets, clocks and events run. More rounds, with ROUNDS=20, are for the sanitizers.
TEST_F(TwoEngines, GoFromVoiceToPicturesAndBack)
{
    constexpr uint32_t ENOUGH = 5;
    const std::filesystem::path directory = testing::TempDir() + "switches_" + std::to_string(getpid());
    std::filesystem::create_directory(directory);
    set_text(settings.media_log_directory, directory.c_str());
    const char* wanted = std::getenv("ROUNDS");
    const uint32_t rounds = wanted ? static_cast<uint32_t>(std::atoi(wanted)) : 2;
    headset().has_a_clock = true;
    ASSERT_TRUE(begin_call());
    // The events of all rounds add up, so the rounds wait for a total: in round 2 the second
    // request and the second stop.
    const auto count_states = [](ko_video_state state) {
        return std::ranges::count(numbers_of(KO_EVENT_PEER_VIDEO_STATE_CHANGED), state);
    };
    const auto is_peer_muted = [] {
        const ko_stream_mutex_guard lock;
        return call_get_peer_participant(ctx())->info.is_muted;
    };
    for (uint32_t round = 1; round <= rounds; round++) {
        SCOPED_TRACE(round);
        if (is_caller()) {
            ASSERT_EQ(ko_call_video_request_upgrade(), PJ_SUCCESS);
        } else {
            ASSERT_TRUE(carry_until([&] { return count_states(kVideoStateUpgradeRequest) == round; }));
            ASSERT_EQ(ko_call_video_upgrade_asymmetric(true), PJ_SUCCESS);
        }
        ASSERT_TRUE(carry_until([] { return ctx()->video.is_enabled; }));
        // Pictures may have been decoded before this line, so only those beyond the present count
        // are waited for.
        const uint32_t before = look();
        ASSERT_TRUE(carry_until([&] { return look() >= before + ENOUGH; }));
        if (is_caller()) {
            // The callee mutes itself in odd rounds and unmutes in even ones. The signal thus
            // differs from the state that the round before left behind, and an old one cannot be
            // taken for a new one.
            ASSERT_TRUE(carry_until([&] { return look() && is_peer_muted() == (round % 2 == 1); }));
            ASSERT_EQ(ko_call_video_turn_camera_off(), PJ_SUCCESS);
        } else {
            ASSERT_EQ(ko_call_mute(round % 2 == 1), PJ_SUCCESS);  // tells the caller that this side has seen enough
            ASSERT_TRUE(carry_until([&] { return look() && count_states(kVideoStateStopped) == round; }));
            ASSERT_EQ(ko_call_video_turn_camera_off(), PJ_SUCCESS);
        }
        // Video ends only when both cameras are off. Both sides wait for that, so that the next
        // request does not fall into the end of this round.
        ASSERT_TRUE(carry_until([] { return !ctx()->video.is_enabled; }));
    }
    if (is_caller()) {
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    }
    EXPECT_TRUE(carry_until(kCallStateNone));
    // Looks before the directory is removed and after the call has ended. A log file that stayed
    // open in any of the rounds would still be counted here.
    EXPECT_EQ(count_open_files(directory), 0U);
    std::filesystem::remove_all(directory);
}

/// Also when the network changes while the peer waits for the answer.
TEST_F(TwoEngines, ShowNoPicturesBeforeTheUserAgrees)
{
    // Adds up two yes-or-no answers: 0 for no stream, 1 for either this side's or the peer's, 2
    // for both.
    const auto count_streams = [] {
        const ko_stream_mutex_guard lock;
        return (call_get_self(ctx())->media->vid_stream_slot[0].vid_stream != nullptr) +
               (call_get_peer_participant(ctx())->media->vid_stream_slot[0].vid_stream != nullptr);
    };
    stays_on_relay = true;
    ASSERT_TRUE(begin_call());
    if (is_caller()) {
        EXPECT_EQ(ko_call_video_request_upgrade(), PJ_SUCCESS);
    } else {
        ASSERT_TRUE(carry_until([] { return count_events(KO_EVENT_PEER_VIDEO_STATE_CHANGED) == 1; }));
    }
    // The beginning of the call already brought such events, so only an increase shows that the
    // new network is in use.
    const auto relays_before = count_events(KO_EVENT_RELAY_CREATE_SUCCESS);
    ko_call_update_network_medium_2(kNetworkMediumCellular, 1400, true);
    ASSERT_TRUE(carry_until([&] { return count_events(KO_EVENT_RELAY_CREATE_SUCCESS) > relays_before; }));
    EXPECT_EQ(count_streams(), 0);
    // The callee must not agree before the caller has counted its streams, or the caller could
    // rightly find some. The mute event holds it back until then.
    if (is_caller()) {
        EXPECT_EQ(ko_call_mute(true), PJ_SUCCESS);  // tells the callee that this side has looked
    } else {
        ASSERT_TRUE(carry_until([] { return count_events(KO_EVENT_MUTE_STATE_CHANGED) == 1; }));
        EXPECT_EQ(ko_call_video_upgrade_asymmetric(true), PJ_SUCCESS);
        EXPECT_EQ(count_streams(), 2);
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    }
    EXPECT_TRUE(carry_until(kCallStateNone));
}

/// Whose decoder failed sees nothing otherwise. A camera that is off stays off.
TEST_F(TwoEngines, GoOnWithVp8WhenH264Fails)
{
    constexpr uint32_t ENOUGH = 5;
    ASSERT_TRUE(begin_call(true));
    uint32_t codec = 0;
    ASSERT_TRUE(carry_until([&] { return look(&codec) >= ENOUGH; }));
    EXPECT_EQ(codec, PJMEDIA_FORMAT_H264);
    if (is_caller()) {
        ASSERT_TRUE(carry_until([] { return look() && count_events(KO_EVENT_MUTE_STATE_CHANGED) == 1; }));
        ASSERT_EQ(ko_call_video_turn_camera_off(), PJ_SUCCESS);
        // No decoder really fails here. The test posts the event in the name of the peer's stream,
        // as if its decoder had given up.
        pjmedia_vid_stream* const peers = call_get_peer_participant(ctx())->media->vid_stream_slot[0].vid_stream;
        pjmedia_event failure;
        pjmedia_event_init_with_name(&failure, PJMEDIA_EVENT_VIDEO_DECODE_FATAL_ERROR, "", nullptr, peers);
        pjmedia_event_publish(nullptr, peers, &failure, PJMEDIA_EVENT_PUBLISH_POST);
        // The new codec alone is not enough; at least one picture must have been decoded as well.
        ASSERT_TRUE(carry_until([&] { return look(&codec) && codec == PJMEDIA_FORMAT_VP8; }));
        EXPECT_EQ(ko_call_video_turn_camera_on(), PJ_SUCCESS);
        ASSERT_TRUE(carry_until([] { return look() && count_events(KO_EVENT_MUTE_STATE_CHANGED) == 2; }));
        EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
    } else {
        ASSERT_EQ(ko_call_mute(true), PJ_SUCCESS);  // tells the caller that this side has seen enough
        ASSERT_TRUE(carry_until([&] { return look(&codec) && codec == PJMEDIA_FORMAT_VP8; }));
        const uint32_t before = look();
        ASSERT_TRUE(carry_until([&] { return look() >= before + ENOUGH; }));
        // Exactly one stop and one start are expected. If changing the codec had turned the
        // caller's camera on by itself, another state would have been told.
        EXPECT_THAT(numbers_of(KO_EVENT_PEER_VIDEO_STATE_CHANGED),
                    testing::ElementsAre(kVideoStateStopped, kVideoStateEnabled));
        ASSERT_EQ(ko_call_mute(false), PJ_SUCCESS);
    }
    EXPECT_TRUE(carry_until([] { return ko_call_get_call_state() == kCallStateNone || !look(); }));
}

TEST_F(TwoEngines, OneTurnsTheOtherDown)
{
    if (is_caller()) {
        ASSERT_EQ(start_call(call_id.c_str()), PJ_SUCCESS);
        ASSERT_TRUE(carry_until([] { return count_events(KO_EVENT_CALL_REJECT_RECEIVED) == 1; }));
        // The reason given to ko_call_reject() on the other side decides this result.
        EXPECT_EQ(ctx()->outcome.result, kCallResultPeerBusy);
    } else {
        ASSERT_TRUE(carry_until(kCallStateReceivedCall));
        EXPECT_EQ(ko_call_reject("busy"), PJ_SUCCESS);
        EXPECT_TRUE(carry_until(kCallStateNone));
    }
}

}  // namespace
