/// Walks through a parameter set.

#include "voip_param_reader.h"

#include <string>

#include <gmock/gmock.h>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <testing/test_pool.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using enum voip_param_kind;

// Checks the two halves of reading: finding members in parsed JSON, and converting their texts to
// fields by kind. The helper wraps a text in a one-member set, so conversions go through the same
// lookup that the first test covers. Log output gathers in this string, which lies outside the
// fixture because the log function can't capture; the helper empties it before it converts.
std::string logged;

class VoipParamReader : public testing::Test {
protected:
    VoipParamReader()
    {
        pj_log_set_log_func([](int, const char* text, int) { logged += text; });
    }
    ~VoipParamReader() override { pj_log_set_log_func(writer_before_); }

    bool convert(voip_param_kind kind, const std::string& text, void* field)
    {
        logged.clear();
        voip_param_deserializer set;
        EXPECT_TRUE(set.parse(pool_.factory(), "{\"key\": \"" + text + "\"}"));
        return convert_voip_param(kind, set.member("key"), field, "field");
    }

    test_pool pool_;
    // Member initializers run before the constructor's body, so this keeps the writer that was set
    // before the test.
    const pj_log_func writer_before_ = pj_log_get_log_func();
};

// Members of the same name count as one list: the array gives items 0 to 2 and the later object is
// item 3. Without an index the first one counts, so "twice" is 1. Numbers and nested arrays read
// as empty, and a missing member can still be asked for its own members.
TEST_F(VoipParamReader, FindsMembersAndItems)
{
    voip_param_deserializer set;
    ASSERT_TRUE(set.parse(pool_.factory(), R"({
        "rules": [{"b": "2", "a": "1"}, "x", ["lost"]], "twice": "1", "number": 3, "rules": {"a": "5"},
        "twice": "2", "none": [], "text": "1\u00002"})"));

    EXPECT_EQ(set.member("rules").member("a").text(), "1");
    EXPECT_EQ(set.member("rules").member("b").text(), "2");
    EXPECT_EQ(set.member("rules", 1).text(), "x");
    EXPECT_TRUE(set.member("rules", 2).is_empty());
    EXPECT_EQ(set.member("rules", 3).member("a").text(), "5");
    EXPECT_EQ(set.member_count("rules"), 4);
    EXPECT_EQ(set.member("twice").text(), "1");
    EXPECT_EQ(set.member("text").text(), "1");
    EXPECT_TRUE(set.member("number").is_empty());
    EXPECT_EQ(set.member_count("none"), 0);
    EXPECT_TRUE(set.member("missing", 1).member("a").is_empty());
}

TEST_F(VoipParamReader, ReadsNumbersAndNames)
{
    struct {
        voip_param_kind kind;
        const char* text;
        bool is_converted;
        uint32_t field;
        const char* message;
    } const cases[] = {
        {INT, "", false, 7, ""},
        {INT, "12ms", true, 12, ""},
        {INT, "0x1b", false, 7, "Parameter field conversion fails"},
        {CODE, "x", false, 7, ""},
        {UNSIGNED, "-1", true, 0xFFFFFFFF, ""},
        {UINT8, "300", true, 44, ""},
        {INT16, "-1", true, 0xFFFF, ""},
        {FLOAT, "0.5", true, 0x3F000000, ""},
        {BOOL, "2", true, 1, "Parameter field is converted as boolean but the value 2 is not 0 or 1"},
        {BOOL, "True", true, 1, ""},
        {BOOL, "FALSE", true, 0, ""},
        {BOOL, "yes", false, 7, ""},
        {CODEC_TYPE, "hevc", true, 8, ""},
        {CODEC_TYPE, "3", false, 7, "Can't convert to codec type from field"},
        {CODEC_IMPL, "sw2", true, 8, ""},
        {CODEC_IMPL, "0", false, 7, "Can't convert to codec impl from field"},
        {CODEC_LIST, "VP8:300,,h264", true, 3, ""},
        {CODEC_LIST, "theora", true, 0, ""},
        {VIDEO_BWA, "Speak_First", true, 1, ""},
        {VIDEO_BWA, "2", false, 7, "Can't convert to video bwa algorithm 2 for field"},
    };
    for (const auto& c : cases) {
        // The 7 shows whether a failed conversion touched the field. Narrow kinds keep only the
        // low bits: 300 as UINT8 leaves 300 - 256 = 44.
        uint32_t field = 7;
        EXPECT_EQ(convert(c.kind, c.text, &field), c.is_converted) << c.text;
        EXPECT_EQ(field, c.field) << c.text;
        EXPECT_THAT(logged, HasSubstr(c.message)) << c.text;
        // An empty message matches any log, so this line checks that such a case logs nothing.
        EXPECT_EQ(logged.empty(), *c.message == 0) << logged;
    }
}

TEST_F(VoipParamReader, ReadsLists)
{
    struct {
        const char* text;
        bool is_converted;
        int32_t first;
        int32_t second;
    } const cases[] = {
        {"5,6", true, 5, 6},    {"5,6,", true, 5, 6},   {"*,20", true, 1, 20}, {",20", true, 1, 20}, {"5", true, 5, 2},
        {"5,6,7", false, 1, 2}, {"5,6,,", false, 1, 2}, {"5,x", false, 1, 2},  {",", true, 1, 2},
    };
    for (const auto& c : cases) {
        // Fresh values for each case show that a bad item spoils the list: "5,x" leaves 1, 2 and
        // not 5, 2. One comma at the end is allowed, two are not.
        int32_t pair[2] = {1, 2};
        EXPECT_EQ(convert(INT_PAIR, c.text, pair), c.is_converted) << c.text;
        EXPECT_THAT(pair, ElementsAre(c.first, c.second)) << c.text;
    }

    uint32_t quad[4] = {1, 2, 3, 4};
    EXPECT_TRUE(convert(UNSIGNED_QUAD, "9,*,7", quad));
    EXPECT_THAT(quad, ElementsAre(9, 2, 7, 4));
}

TEST_F(VoipParamReader, KeepsTextsInTheirBuffers)
{
    struct {
        voip_param_kind kind;
        size_t length;
        size_t kept;
    } const cases[] = {{TEXT16, 15, 15},    {TEXT16, 16, 15},       {TEXT128, 200, 127},
                       {TEXT512, 600, 511}, {TEXT1024, 1023, 1023}, {TEXT1024, 1024, 0}};
    for (const auto& c : cases) {
        char field[1024] = "";
        // The shorter kinds cut a text to their size less the final zero, but TEXT1024 refuses
        // 1024 characters and keeps nothing.
        EXPECT_EQ(convert(c.kind, std::string(c.length, 'x'), field), c.kept > 0);
        EXPECT_EQ(field, std::string(c.kept, 'x'));
    }
}

}  // namespace
