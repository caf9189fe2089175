/// How the bandwidth of a group call is shared out.

#include <gmock/gmock.h>

#include <pj/status.h>
#include <pj/sync.h>
#include <pjmedia/rtcp.h>

#include "bitrate_controller.h"
#include "testing/simulated_call/simulated_call.h"
#include "video_allocation.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Checks the sharing of bandwidth with small calls whose results can be worked out by hand, and
// with many random ones. The fixture gathers participants through add() and runs the allocation
// over them with the current parameters, so a test may change a parameter and allocate again.
// Tests without the fixture build results directly and look at what happens to them afterwards:
// fitting, capping, reading, checking and comparing. The voice tests use the fixture's
// participants but call the audio functions themselves.
constexpr uint16_t SELF = 1;

std::vector<uint16_t> subscribers(const ko_bwa_stream& stream)
{
    const std::span all = stream.get_subscribers();
    return {all.begin(), all.end()};
}

class Allocation : public testing::Test {
protected:
    Allocation() { all_.self_pid = SELF; }

    void add(uint32_t uplink_kbps, uint32_t downlink_kbps)
    {
        // The pid is the count after the increment, so the first one added is SELF and list[i] has
        // the pid i + 1. Tests that speak of peer 3 mean list[2].
        sfu_participant& participant = all_.list[all_.count++];
        participant.pid = static_cast<uint16_t>(all_.count);
        participant.uplink_kbps = uplink_kbps;
        participant.downlink_kbps = downlink_kbps;
        participant.is_speaking = true;
    }
    sfu_allocation allocate()
    {
        sfu_allocation out;
        // Every allocation has to succeed, also where a test ignores what it returns. Simulcast is
        // allowed here, but two streams still need simulcast_enabled in the parameters. No test
        // sets previous_, so each allocation starts without a former result.
        EXPECT_EQ(ko_allocate_vid_encode_bitrate({.participants = all_,
                                                  .audio = audio_,
                                                  .params = params_,
                                                  .is_simulcast_allowed = true,
                                                  .previous = previous_ ? &*previous_ : nullptr},
                                                 &out),
                  PJ_SUCCESS);
        return out;
    }
    auto& video() { return params_.video_bwa_params; }

    sfu_participants all_;
    sfu_audio_reservations audio_;
    sfu_allocation_params params_;
    std::optional<ko_bwa_result> previous_;
};

// ---- pictures ----

TEST_F(Allocation, EqualLinksShareEqually)
{
    for (int i = 0; i < 3; i++)
        add(1000, 1000);
    // Each downlink of 1000 carries the pictures of two others, which leaves 500 for each. One's
    // own stream then takes 500 of 1000 upwards, or 50 %, and the two received fill the downlink.
    const sfu_allocation found = allocate();
    EXPECT_EQ(found.result.stream_count, 1);
    EXPECT_EQ(found.result.streams[0].kbps, 500);
    EXPECT_THAT(subscribers(found.result.streams[0]), ElementsAre(2, 3));
    EXPECT_EQ(found.used_uplink_percent, 50);
    EXPECT_EQ(found.used_downlink_percent, 100);
}

TEST_F(Allocation, WeakLinkCostsOthersNothingWithTwoStreams)
{
    add(1000, 1000);
    add(1000, 1000);
    add(1000, 300);
    // Peer 3 receives two pictures over 300 kbps, so 150 is the most for each.
    EXPECT_EQ(allocate().result.streams[0].kbps, 150) << "one stream is for the weakest";

    video().simulcast_enabled = true;
    // Now peer 3 alone stays on 150, and peer 2 gets a stream of at least 500, as if the weak link
    // weren't there. The flags are compared as a whole: no other one may be set.
    const sfu_allocation found = allocate();
    EXPECT_EQ(found.flags, SFU_TWO_STREAMS);
    EXPECT_EQ(found.result.streams[0].kbps, 150);
    EXPECT_THAT(subscribers(found.result.streams[0]), ElementsAre(3));
    EXPECT_THAT(subscribers(found.result.streams[1]), ElementsAre(2));
    EXPECT_GE(found.result.streams[1].kbps, 500);
    EXPECT_EQ(find_hq_stream(found.result), 1);

    // The reserve is in bps and the rate in kbps, so 100'000 takes 100 off the better stream.
    video().hq_bitrate_reserve = 100'000;
    EXPECT_EQ(allocate().result.streams[1].kbps, found.result.streams[1].kbps - 100);
}

TEST_F(Allocation, PicturesThatNoLinkBearsAreLeftOut)
{
    for (int i = 0; i < 3; i++)
        add(1000, 1000);
    // The threshold below is 50 kbps. An uplink of 20 is under it at once; 90 would have to carry
    // three pictures, which is 30 for each.
    add(20, 90);
    video().video_disabling_params = {.bwa_bandwidth_threshold_for_video_disabling = 50'000,
                                      .enable_uplink_video_disabling = 1,
                                      .enable_downlink_video_disabling = 1};
    const sfu_allocation found = allocate();
    // The bits go by the place in the list, not by the pid: bit 3 is list[3], whose pid is 4.
    EXPECT_EQ(found.low_uplinks, 0b1000);
    EXPECT_EQ(found.low_downlinks, 0b1000) << "it bears one of three";
    EXPECT_EQ(found.videos.list[3].kbps, 0);
    uint32_t total = 0;
    // Only the sum is checked: the other three must still have pictures, however they are shared
    // out.
    for (size_t i = 0; i < 3; i++)
        total += found.videos.list[i].kbps;
    EXPECT_GT(total, 0);

    video().video_disabling_params.bwa_bandwidth_threshold_for_video_disabling = 1;  // no division by zero
    allocate();
}

TEST_F(Allocation, SharedScreenComesFirst)
{
    add(1000, 1000);
    add(1000, 1000);
    add(1000, 400);
    // The screen is the own one. ElementsAre checks the order too, so peer 3 with the weaker
    // downlink has to come before peer 2.
    all_.list[0].shares_screen = true;
    const sfu_allocation found = allocate();
    // 80 % of 400 is 320.
    EXPECT_EQ(found.result.streams[0].kbps, 320) << "the weakest gets 80 % of what he can";
    EXPECT_THAT(subscribers(found.result.streams[0]), ElementsAre(3, 2));

    video().simulcast_enabled = true;
    // 1000 of uplink less the 320 of the first stream.
    EXPECT_EQ(allocate().result.streams[1].kbps, 680) << "what is left of the uplink";
}

/// Whoever is in the call: every peer gets at most one stream, and nobody more than his links bear.
TEST_F(Allocation, HoldsForManyDifferentLinks)
{
    uint32_t state = 1;
    // A fixed start value gives the same calls in each run, so a failure can be repeated. The
    // product may overflow, which is well defined for unsigned numbers. The division keeps the
    // upper 16 bits, so a result stays below 65536 whatever the limit.
    const auto random = [&state](uint32_t below) { return (state = state * 1664525 + 1013904223) / 65536 % below; };
    for (int round = 0; round < 300; round++) {
        all_.count = 0;
        // The limit is drawn anew before each turn. It is at least 2 and at most 63, so every
        // round has two participants or more, and never more than 63.
        for (uint32_t i = 0; i < 2 + random(62); i++) {
            add(random(3000), random(5000));
            // Set for each one in each round, as the list keeps the values of the round before.
            all_.list[i].is_video_paused = random(5) == 0;
        }
        video().simulcast_enabled = random(2);
        video().video_disabling_params.enable_downlink_video_disabling = static_cast<int32_t>(random(2));
        video().video_disabling_params.bwa_bandwidth_threshold_for_video_disabling = random(2) * 30'000;
        const sfu_allocation found = allocate();
        uint32_t sum = 0;
        std::vector<uint16_t> peers;
        for (const ko_bwa_stream& stream : found.result.get_streams()) {
            sum += stream.kbps;
            peers.insert(peers.end(), stream.get_subscribers().begin(), stream.get_subscribers().end());
        }
        std::ranges::sort(peers);
        // After sorting, a peer who gets both streams stands next to himself.
        EXPECT_EQ(std::ranges::adjacent_find(peers), peers.end());
        EXPECT_EQ(std::ranges::count(peers, SELF), 0);
        // Both streams together have to fit the own uplink, which may also be 0.
        EXPECT_LE(sum, all_.list[0].uplink_kbps);
    }
}

// ---- fitting results ----

ko_bwa_result make_result(uint32_t first_kbps, std::vector<uint16_t> first, uint32_t second_kbps = 0,
                          std::vector<uint16_t> second = {})
{
    ko_bwa_result result;
    result.stream_count = second.empty() ? 1 : 2;
    const auto fill = [](ko_bwa_stream& stream, uint32_t kbps, const std::vector<uint16_t>& pids) {
        stream.kbps = kbps;
        // A stream is enabled when somebody gets it, even at 0 kbps; the tests below rely on that.
        stream.enabled = !pids.empty();
        for (const uint16_t pid : pids)
            add_subscriber(&stream, pid);
    };
    fill(result.streams[0], first_kbps, first);
    fill(result.streams[1], second_kbps, second);
    return result;
}

TEST(AllocationResult, GrowsSlowlyAndKeepsStreams)
{
    sfu_allocation_params::video_allocation_settings params;
    params.rampup_factor = 0.5f;
    params.simulcast_flip_streams = true;
    // The second stream is enabled but had 0 kbps, so it sets no limit for growth. The first may
    // grow to 200 * 1.5 = 300. Peers 2 and 4 stay where they were and only 3 moves, so nothing is
    // swapped.
    const ko_bwa_result former = make_result(200, {2, 3}, 0, {4});
    ko_bwa_result result = make_result(500, {2}, 500, {3, 4});
    ko_trov_sfu_post_process_allocation(params, &former, &result);
    EXPECT_EQ(result.streams[0].kbps, 300);
    EXPECT_EQ(result.streams[1].kbps, 500) << "it had no rate before";

    // All three are in the other stream now, so the streams are swapped back.
    result = make_result(100, {4}, 100, {2, 3});
    ko_trov_sfu_post_process_allocation(params, &former, &result);
    EXPECT_THAT(subscribers(result.streams[0]), ElementsAre(2, 3));
    EXPECT_THAT(subscribers(result.streams[1]), ElementsAre(4));

    // Without a former result there is no limit for growth, but 0 still becomes 1.
    result = make_result(0, {2});
    ko_trov_sfu_post_process_allocation(params, nullptr, &result);
    EXPECT_EQ(result.streams[0].kbps, 1);

    // The second stream is disabled in the new result. Were it not passed over, its 0 would be
    // lifted to 400 * 1.5 = 600, though nobody gets it.
    const ko_bwa_result two_streams = make_result(100, {2}, 400, {3});
    result = make_result(100, {2, 3});
    ko_trov_sfu_post_process_allocation(params, &two_streams, &result);
    EXPECT_EQ(result.streams[1].kbps, 0) << "it isn't sent any more";
}

TEST(AllocationResult, StaysBelowTheUplink)
{
    const struct {
        uint32_t uplink, first, second, first_after, second_after;
    } cases[] = {
        {500, 100, 600, 100, 400}, {500, 300, 400, 250, 250}, {700, 300, 400, 300, 400}, {800, 300, 400, 300, 400}};
    for (const auto& c : cases) {
        ko_bwa_result result = make_result(c.first, {2}, c.second, {3});
        EXPECT_EQ(ko_trov_sfu_cap_allocation_by_uplink(c.uplink, &result), c.uplink <= c.first + c.second);
        EXPECT_EQ(result.streams[0].kbps, c.first_after) << c.uplink;
        EXPECT_EQ(result.streams[1].kbps, c.second_after) << c.uplink;
    }
}

TEST(AllocationResult, OfTheServerIsReadAndChecked)
{
    simulated_call call;
    for (uint16_t pid : {SELF, uint16_t{2}, uint16_t{64}})
        call.add("100@@", pid);
    pjmedia_rtcp_session session;
    ASSERT_EQ(pj_mutex_create(call.pool, nullptr, PJ_MUTEX_RECURSE, &session.lock), PJ_SUCCESS);
    // Rates are in bps, and a peer is the bit with the number of his pid, over two words: 0b100 in
    // the first is pid 2, and the lowest bit of the second is pid 64. This checks the step from
    // one word to the next.
    session.server_allocation = {true, 3, {{250'000, {0b100, 0}}, {900'000, {0, 0b1}}}};

    bool is_new = false;
    ko_bwa_result result;
    ko_trov_sfu_read_server_bwa(&session, true, &is_new, &result);
    EXPECT_TRUE(is_new);
    EXPECT_EQ(result.streams[0].kbps, 250);
    EXPECT_THAT(subscribers(result.streams[0]), ElementsAre(2));
    EXPECT_THAT(subscribers(result.streams[1]), ElementsAre(64));
    EXPECT_EQ(ko_trov_sfu_validate_bwa_result(result, &call.group), PJ_SUCCESS);
    // The same allocation read a second time isn't new. The lock has to live until after this
    // read.
    ko_trov_sfu_read_server_bwa(&session, true, &is_new, &result);
    EXPECT_FALSE(is_new);
    pj_mutex_destroy(session.lock);

    EXPECT_EQ(ko_trov_sfu_validate_bwa_result(make_result(1, {2}, 1, {2}), &call.group), PJ_EINVAL) << "twice";
    // Only 1, 2 and 64 are in the call.
    EXPECT_EQ(ko_trov_sfu_validate_bwa_result(make_result(1, {5}), &call.group), PJ_EINVAL) << "nobody's";
    ko_bwa_result bad = make_result(1, {2});
    // A stream that is switched off must not have subscribers.
    bad.streams[0].enabled = false;
    EXPECT_EQ(ko_trov_sfu_validate_bwa_result(bad, &call.group), PJ_EINVAL);
    bad.stream_count = 3;
    EXPECT_EQ(ko_trov_sfu_validate_bwa_result(bad, &call.group), PJ_EINVAL);
}

TEST(AllocationResult, TellsWhatChanged)
{
    const struct {
        ko_bwa_result former, result;
        uint32_t changes;
    } cases[] = {
        {make_result(1, {1, 3}), make_result(1, {1, 2, 3}), BWA_SUBSCRIBERS_ADDED},
        {make_result(1, {1, 3}), make_result(2, {1}), BWA_BITRATE_CHANGED | BWA_SUBSCRIBERS_REMOVED},
        {make_result(1, {1, 3}), make_result(1, {1, 3}), 0},
    };
    for (const auto& c : cases) {
        // One mask for each stream. The second stream is empty on both sides, so its mask has to
        // stay 0.
        uint32_t changes[BWA_MAX_STREAMS] = {};
        ko_trov_sfu_compare_bwa_results(c.former, c.result, changes);
        EXPECT_THAT(changes, ElementsAre(c.changes, 0));
    }
}

// ---- voices ----

TEST_F(Allocation, VoicesAreReservedFirst)
{
    for (int i = 0; i < 3; i++)
        add(50, 50);
    // Each voice gets 10 kbps here, and a downlink carries those of the two others, hence 20.
    ko_trov_sfu_reserve_audio_bandwidth(all_, params_, {}, &audio_);
    EXPECT_EQ(audio_.self_uplink_kbps, 10);
    EXPECT_EQ(audio_.list[2].downlink_kbps, 20);

    // An uplink of 5 can't bear the full 10, so only 5 are reserved, and those who listen need
    // less as well: 5 + 10 = 15 for the first one.
    all_.list[1].uplink_kbps = 5;
    ko_trov_sfu_reserve_audio_bandwidth(all_, params_, {}, &audio_);
    EXPECT_EQ(audio_.list[1].uplink_kbps, 5);
    EXPECT_EQ(audio_.list[0].downlink_kbps, 15);

    params_.audio_reserve_scheme = 1;  // better pictures, better voice
    params_.med_audio_reserve_br_thres = 100'000;
    params_.high_audio_reserve_br_thres = 500'000;
    params_.low_audio_reserve_br = 8'000;
    params_.med_audio_reserve_br = 16'000;
    sfu_sender_videos videos;
    videos.count = 2;
    // Pid and kbps. 200 kbps lie between the two thresholds and give the medium reserve of 16; 50
    // are below the lower one and give 8.
    videos.list[0] = {1, 200};
    videos.list[1] = {3, 50};
    ko_trov_sfu_reserve_audio_bandwidth(all_, params_, videos, &audio_);
    EXPECT_EQ(audio_.self_uplink_kbps, 16);
    EXPECT_EQ(audio_.list[2].uplink_kbps, 8);
}

TEST_F(Allocation, VoiceFitsThePeersDownlinks)
{
    // The first value is the own downlink. The last peer's is 0, and no result below is pressed to
    // 0 by it: the lowest one that counts is 60.
    for (const uint32_t downlink : {500, 60, 90, 0})
        add(200, downlink);
    for (sfu_participant& participant : all_.list)
        participant.audio_bitrate = 10'000;
    all_.list[0].audio_bitrate = 20'000;
    auto& params = params_.audio_bwa_params;
    params.weight_for_speaking = 2;
    const struct {
        int32_t scheme;
        float factor;
        uint32_t kbps;
    } cases[] = {{0, 0, 60}, {1, 0, 48}, {2, 0, 20}, {2, 0.5f, 10}, {2, 0.1f, 6}, {3, 0, 30}, {5, 0, 20}, {9, 0, 60}};
    for (const auto& c : cases) {
        params.audio_bwa_scheme = c.scheme;
        params.audio_bitrate_dl_coeff = c.factor;
        uint32_t kbps = 0;
        EXPECT_EQ(ko_trov_sfu_audio_bwa(all_, params, &kbps), PJ_SUCCESS);
        EXPECT_EQ(kbps, c.kbps) << c.scheme;
    }
    all_.list[0].uplink_kbps = 9;
    // params refers to the fixture's own settings, so this puts the scheme and the factor back to
    // their defaults.
    params = {};
    uint32_t kbps = 0;
    ko_trov_sfu_audio_bwa(all_, params, &kbps);
    EXPECT_EQ(kbps, 9) << "never more than the own uplink";
    // Without a peer there is no downlink to share, and that is an error rather than a rate of 0.
    all_.count = 1;
    EXPECT_EQ(ko_trov_sfu_audio_bwa(all_, params, &kbps), PJ_EINVAL);
}

}  // namespace
