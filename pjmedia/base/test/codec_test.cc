/// The manager of audio codecs.

#include <pjmedia/codec.h>

#include <algorithm>
#include <string>
#include <vector>

#include <pj/status.h>
#include <pjmedia/errors.h>
#include <testing/test_pool.h>

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

// Checks how the codec manager orders, limits and looks up codecs, using factories that make no
// sound. Each test_codecs object is a factory whose callbacks, gathered in OPERATIONS, cast the
// base pointer back and answer from its fields, so a test steers them by setting those fields. The
// manager calls them when a factory is registered and when a codec or its default parameters are
// asked for. Factories of the fixture may stay registered until the manager is destroyed, but one
// local to a test must be unregistered before the test ends.
extern const pjmedia_codec_factory_op OPERATIONS;

/// Offers codecs of one name at some rates.
struct test_codecs : pjmedia_codec_factory {
    test_codecs(pjmedia_codec_mgr* manager, const char* codec_name, std::vector<uint32_t> clock_rates)
        : mgr(manager), name(codec_name), rates(std::move(clock_rates))
    {
        // All factories share one table, declared above because this constructor comes before its
        // definition.
        op = &OPERATIONS;
    }

    pjmedia_codec_mgr* mgr;
    std::string name;
    std::vector<uint32_t> rates;
    // Handed out unchanged by default_attr; a test may put contradictory bit rates here.
    decltype(pjmedia_codec_param::info) defaults = {};
    // Lets a factory claim a codec in test_alloc and still fail to make it.
    pj_status_t alloc_status = PJ_SUCCESS;
    // The only codec this factory has, so a test can tell by its address who made it.
    pjmedia_codec codec;
    int freed = 0;
};

pjmedia_codec_info info_of(std::string_view name, uint32_t clock_rate)
{
    // One channel, which is why the ids in the tests end in "/1".
    return {.encoding_name = pj_str_of(name), .clock_rate = clock_rate, .channel_cnt = 1};
}

const pjmedia_codec_factory_op OPERATIONS = {
    .test_alloc = [](pjmedia_codec_factory* factory, const pjmedia_codec_info* info) -> pj_status_t {
        const auto* self = static_cast<test_codecs*>(factory);
        // Name and rate must both match, and the name exactly, with its case.
        return pj_str_view(info->encoding_name) == self->name && std::ranges::count(self->rates, info->clock_rate) > 0
                   ? PJ_SUCCESS
                   : PJMEDIA_CODEC_EUNSUP;
    },
    .default_attr =
        [](pjmedia_codec_factory* self, const pjmedia_codec_info*, pjmedia_codec_param* out) {
            out->info = static_cast<test_codecs*>(self)->defaults;
            return PJ_SUCCESS;
        },
    .enum_info =
        [](pjmedia_codec_factory* factory, uint32_t* count, pjmedia_codec_info* infos) {
            const auto* self = static_cast<test_codecs*>(factory);
            *count = static_cast<uint32_t>(self->rates.size());
            for (uint32_t i = 0; i < *count; i++)
                infos[i] = info_of(self->name, self->rates[i]);
            return PJ_SUCCESS;
        },
    .alloc_codec =
        [](pjmedia_codec_factory* factory, const pjmedia_codec_info*, pjmedia_codec** out) {
            auto* self = static_cast<test_codecs*>(factory);
            // The way back from a codec to its factory, needed when only the codec is given to be
            // freed.
            self->codec.factory = self;
            *out = &self->codec;
            // The codec is handed out even with a failure, so the manager has to go by the status.
            return self->alloc_status;
        },
    .dealloc_codec =
        [](pjmedia_codec_factory* self, pjmedia_codec*) {
            static_cast<test_codecs*>(self)->freed++;
            return PJ_SUCCESS;
        },
    .destroy =
        [](pjmedia_codec_factory* self) {
            // A factory leaves the manager by itself, and its codecs go with it.
            return pjmedia_codec_mgr_unregister_factory(static_cast<test_codecs*>(self)->mgr, self);
        }};

class CodecManager : public testing::Test {
protected:
    CodecManager() { EXPECT_EQ(pjmedia_codec_mgr_init(&mgr_, pool_.factory()), PJ_SUCCESS); }
    ~CodecManager() override
    {
        EXPECT_EQ(pjmedia_codec_mgr_destroy(&mgr_), PJ_SUCCESS);
        // Destroying the manager must have emptied the list, including factories a test left
        // registered.
        EXPECT_EQ(mgr_.codec_cnt, 0U);
    }

    std::vector<std::string> ids() const
    {
        std::vector<std::string> ids;
        // The order of codec_desc is the order of preference, so the ids are taken as they stand.
        for (uint32_t i = 0; i < mgr_.codec_cnt; i++)
            ids.push_back(mgr_.codec_desc[i].id);
        return ids;
    }
    pj_status_t set_priority(std::string_view prefix, uint8_t priority)
    {
        const pj_str_t text = pj_str_of(prefix);
        return pjmedia_codec_mgr_set_codec_priority(&mgr_, &text, priority);
    }

    test_pool pool_;
    pjmedia_codec_mgr mgr_;
    test_codecs opus_{&mgr_, "opus", {16000, 8000}};
    test_codecs pcmu_{&mgr_, "pcmu", {8000}};
};

TEST_F(CodecManager, KeepsCodecsByTheirPriority)
{
    ASSERT_EQ(pjmedia_codec_mgr_register_factory(&mgr_, &pcmu_), PJ_SUCCESS);
    ASSERT_EQ(pjmedia_codec_mgr_register_factory(&mgr_, &opus_), PJ_SUCCESS);
    // With equal priorities the order of registration counts, and within a factory the order of
    // its rates.
    EXPECT_THAT(ids(), ElementsAre("pcmu/8000/1", "opus/16000/1", "opus/8000/1"));

    // The prefix ignores case and fits both opus codecs, which move ahead together and keep their
    // own order.
    EXPECT_EQ(set_priority("OPUS", 131), PJ_SUCCESS);
    EXPECT_THAT(ids(), ElementsAre("opus/16000/1", "opus/8000/1", "pcmu/8000/1"));
    // The second text begins like an id but is longer than it, so it is a prefix of none.
    for (const char* missing : {"amr", "opus/16000/1/2"})
        EXPECT_EQ(set_priority(missing, 140), PJ_ENOTFOUND) << missing;

    // The next one that gets the highest overtakes.
    EXPECT_EQ(set_priority("pcmu", 255), PJ_SUCCESS);
    // "opus/8" fits only opus/8000/1; the codec at 16000 keeps 131 and ends up last.
    EXPECT_EQ(set_priority("opus/8", 255), PJ_SUCCESS);
    EXPECT_THAT(ids(), ElementsAre("opus/8000/1", "pcmu/8000/1", "opus/16000/1"));

    EXPECT_EQ(pjmedia_codec_mgr_unregister_factory(&mgr_, &pcmu_), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_codec_mgr_unregister_factory(&mgr_, &pcmu_), PJ_ENOTFOUND);
    EXPECT_THAT(ids(), ElementsAre("opus/8000/1", "opus/16000/1"));
}

TEST_F(CodecManager, TakesAllCodecsOfAFactoryOrNone)
{
    // One place stays free. The two codecs of opus_ don't fit, and the one of pcmu_ does only if
    // the refused attempt left nothing behind.
    test_codecs many(&mgr_, "many", std::vector<uint32_t>(PJMEDIA_CODEC_MGR_MAX_CODECS - 1, 8000));
    ASSERT_EQ(pjmedia_codec_mgr_register_factory(&mgr_, &many), PJ_SUCCESS);
    EXPECT_EQ(pjmedia_codec_mgr_register_factory(&mgr_, &opus_), PJ_ETOOMANY);
    EXPECT_EQ(pjmedia_codec_mgr_register_factory(&mgr_, &pcmu_), PJ_SUCCESS);
    EXPECT_EQ(mgr_.codec_cnt, PJMEDIA_CODEC_MGR_MAX_CODECS);
    // `many` dies with this test body, before the fixture destroys the manager.
    pjmedia_codec_mgr_unregister_factory(&mgr_, &many);
}

TEST_F(CodecManager, FindsTheFactoryThatMakesTheCodec)
{
    test_codecs broken(&mgr_, "opus", {16000});
    broken.alloc_status = PJ_ENOMEM;
    // The limits contradict the average: the minimum is above it and the maximum below. Both are
    // expected to come back as 40'000.
    broken.defaults = {.avg_bps = 40'000, .min_bps = 50'000, .max_bps = 32'000};
    for (test_codecs* factory : {&broken, &opus_})
        ASSERT_EQ(pjmedia_codec_mgr_register_factory(&mgr_, factory), PJ_SUCCESS);

    pjmedia_codec_info info = info_of("opus", 16000);
    pjmedia_codec* codec = nullptr;
    ASSERT_EQ(pjmedia_codec_mgr_alloc_codec(&mgr_, &info, &codec), PJ_SUCCESS);
    // `broken` was registered first and accepts this codec, but fails to allocate it, so the
    // manager has to go on to the next factory.
    EXPECT_EQ(codec, &opus_.codec);
    EXPECT_EQ(pjmedia_codec_mgr_dealloc_codec(&mgr_, codec), PJ_SUCCESS);
    EXPECT_EQ(opus_.freed, 1);

    pjmedia_codec_param param;
    // Allocation plays no part here: the 40'000 can only come from `broken`, as the defaults of
    // opus_ are all zero.
    EXPECT_EQ(pjmedia_codec_mgr_get_default_param(&mgr_, &info, &param), PJ_SUCCESS);
    EXPECT_EQ(param.info.min_bps, 40'000U);
    EXPECT_EQ(param.info.max_bps, 40'000U);

    info.clock_rate = 44'100;
    EXPECT_EQ(pjmedia_codec_mgr_alloc_codec(&mgr_, &info, &codec), PJMEDIA_CODEC_EUNSUP);
    // The pointer still held the earlier codec, so the failed call must have cleared it.
    EXPECT_EQ(codec, nullptr);
    EXPECT_EQ(pjmedia_codec_mgr_get_default_param(&mgr_, &info, &param), PJMEDIA_CODEC_EUNSUP);
    info.encoding_name = pj_str_of("a-name-that-is-far-too-long");
    // An overlong name is an invalid argument, not merely an unsupported codec.
    EXPECT_EQ(pjmedia_codec_mgr_get_default_param(&mgr_, &info, &param), PJ_EINVAL);
    pjmedia_codec_mgr_unregister_factory(&mgr_, &broken);
}

}  // namespace
