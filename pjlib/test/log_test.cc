/// Log lines, whatever is in them.

#include <pj/log.h>

#include <cerrno>
#include <string>
#include <thread>
#include <vector>

#include <gmock/gmock.h>

#include <pj/status.h>

#include "testing/test_clock.h"

using testing::ElementsAre;
using testing::MatchesRegex;

namespace {

// Checks what reaches the log writer: prefixes, levels, length limits, replaced characters, errors
// and floods. Each test runs with a writer that appends the finished lines to a shared vector, and
// chooses the decoration it needs. Writer, decoration and level belong to the whole process, so
// the fixture saves them first and puts them back at the end.
struct Log : testing::Test {
    static inline std::vector<std::string> lines;
    static inline int last_level;

    static void keep(int level, const char* text, int length)
    {
        // The length excludes the terminator, which must be there all the same.
        EXPECT_EQ(text[length], 0);
        lines.emplace_back(text, static_cast<size_t>(length));
        last_level = level;
        // Spoils errno on purpose, so that a test can see whether logging restores it for the
        // caller.
        errno = EIO;
        // This line must not come back to the writer. It would recurse, and show up as an extra
        // element in the tests' comparisons.
        pj_log_with_level("writer", level, "a writer that logs does not call itself");
    }

    // Initialisers run before the constructor's body, so these three hold the settings from before
    // the test.
    const pj_log_func writer_before = pj_log_get_log_func();
    const uint32_t decor_before = pj_log_get_decor();
    const int32_t level_before = pj_log_get_level();

    Log()
    {
        lines.clear();
        pj_log_set_log_func(keep);
        pj_log_set_level(4);
    }
    ~Log() override
    {
        pj_log_set_log_func(writer_before);
        pj_log_set_decor(decor_before);
        pj_log_set_level(level_before);
    }
};

TEST_F(Log, DecorationChoosesThePrefix)
{
    const struct {
        uint32_t decor;
        // Aligned right in 22 columns: "100%s" gets 17 blanks in front, and the name of 30
        // characters is cut to 22. Its percent sign is plain text, not a format.
        const char* sender;
        // A regular expression, because the time varies and the thread mark depends on who logged
        // before.
        const char* line;
    } cases[] = {
        {0, "call", "text"},
        {PJ_DECOR_NEWLINE, "call", "text\n"},
        {PJ_DECOR_CARRIAGE_RETURN | PJ_DECOR_NEWLINE, "call", " text\r\n"},
        {PJ_DECOR_LEVEL_TEXT, "call", " WARN: text"},
        {PJ_DECOR_SENDER, "100%s", "                 100%s text"},
        {PJ_DECOR_SENDER, "a_sender_of_thirty_characters_", "a_sender_of_thirty_cha text"},
        {PJ_DECOR_WEEKDAY | PJ_DECOR_YEAR | PJ_DECOR_MONTH | PJ_DECOR_DAY, "call",
         "[MTWFS][a-z][a-z] 20[0-9][0-9]-[01][0-9]-[0-3][0-9] text"},
        // What the application sees.
        {decor_before | PJ_DECOR_LEVEL_NUMBER, "call",
         "L2: [0-2][0-9]:[0-5][0-9]:[0-5][0-9]\\.[0-9][0-9][0-9]                   call [! ]text\n"},
    };
    for (const auto& each : cases) {
        lines.clear();
        pj_log_set_decor(each.decor);
        PJ_LOG(2, each.sender, "%s", "text");
        EXPECT_THAT(lines, ElementsAre(MatchesRegex(each.line)));
    }
}

TEST_F(Log, LinesAboveTheMaximumLevelAreDropped)
{
    pj_log_set_decor(0);
    pj_log_set_level(3);
    PJ_LOG(4, "call", "%d", (ADD_FAILURE() << "arguments of a dropped line are not evaluated", 1));
    pj_log_4("call", "dropped");
    // A level below the range is dropped as well.
    pj_log_with_level("call", -1, "dropped");
    PJ_LOG(3, "call", "written");
    EXPECT_THAT(lines, ElementsAre("written"));

    pj_error_counter_enable(true);
    // Level 0 silences even level 1. The error line is counted nevertheless, and the one element
    // left in lines is "written" from above.
    pj_log_set_level(0);
    pj_log_1("call", "counted all the same");
    uint32_t counts[PJ_COUNTER_COUNT] = {};
    pj_error_counter_take(counts);
    pj_error_counter_enable(false);
    EXPECT_EQ(counts[PJ_COUNTER_ERROR_LINES], 1u);
    EXPECT_EQ(lines.size(), 1u);
}

TEST_F(Log, TheLineEndSurvivesEveryLength)
{
    pj_log_set_decor(PJ_DECOR_NEWLINE);
    // The limit is 3998 characters of text: 3997 and 3998 pass whole, 3999 and 5000 are cut to
    // 3998, and the newline follows in each case.
    for (const int length : {0, 1, 3997, 3998, 3999, 5000}) {
        lines.clear();
        PJ_LOG(3, "call", "%s", std::string(static_cast<size_t>(length), 'x').c_str());
        EXPECT_THAT(lines, ElementsAre(std::string(static_cast<size_t>(std::min(length, 3998)), 'x') + "\n"));
    }
}

/// Texts of others are logged, too.
TEST_F(Log, NoTextBeginsALineOfItsOwn)
{
    pj_log_set_decor(PJ_DECOR_NEWLINE);
    PJ_LOG(3, "call", "reason: %s", "x\nL1: forged\x1B[31m");
    // The line feed and the escape character each become a blank. The only newline is the one that
    // the decoration adds at the end.
    EXPECT_THAT(lines, ElementsAre("reason: x L1: forged [31m\n"));
}

TEST_F(Log, AMessageThatCannotBeFormattedIsAnError)
{
    pj_log_set_decor(0);
    errno = EBUSY;
    PJ_LOG(3, "call", "half of it %ls", L"\u20ac");  // the "C" locale has no such character
    EXPECT_EQ(errno, EBUSY) << "callers log before they look at it";
    // The notice replaces the whole message and is written at level 1, although the call asked for
    // level 3.
    EXPECT_THAT(lines, ElementsAre("<logging error: msg too long>"));
    EXPECT_EQ(last_level, 1);
}

TEST_F(Log, MarksTheChangeOfThread)
{
    pj_log_set_decor(PJ_DECOR_THREAD_SWITCH);
    PJ_LOG(3, "call", "here");
    std::thread([] {
        PJ_LOG(3, "call", "there");
        PJ_LOG(3, "call", "there");
    }).join();
    // This thread is given the stack of the one before.
    std::thread([] { PJ_LOG(3, "call", "elsewhere"); }).join();
    PJ_LOG(3, "call", "here");
    ASSERT_EQ(lines.size(), 5u);
    // Whether the first line carries the mark depends on the tests that ran before, so it is left
    // out.
    lines.erase(lines.begin());
    // The mark appears only where the thread differs from that of the previous line. The second
    // new thread must be told apart from the first even if both have the same stack address.
    EXPECT_THAT(lines, ElementsAre(" !there", "  there", " !elsewhere", " !here"));
}

TEST_F(Log, StatusesAreWrittenWithTheirText)
{
    pj_log_set_decor(0);
    PJ_PERROR(3, "sock", PJ_EBUSY, "bind to port %d", 5000);
    // The 120 digits leave no room for the status text. The message then gives way to "Error" and
    // the status stays readable.
    PJ_PERROR(4, "sock", PJ_EBUSY, "%0120d", 1);
    EXPECT_THAT(lines, ElementsAre("bind to port 5000: Object is busy (PJ_EBUSY)", "Error: Object is busy (PJ_EBUSY)"));
}

/// Strangers choose how often some lines are due.
TEST_F(Log, AFloodIsCounted)
{
    pj_log_set_decor(0);
    const auto complain = [](int count) {
        for (int i = 0; i < count; i++)
            PJ_LOG(1, "relay", "datagram %d is forged", i);
    };
    complain(5000);
    EXPECT_EQ(lines.size(), 100U);
    // The same sender, but another line: the limit on the flood does not touch it.
    PJ_LOG(1, "relay", "another line");
    EXPECT_EQ(lines.back(), "another line");
    for (int second = 0; second < 60; second++) {
        let_time_pass(std::chrono::seconds(1));
        complain(5000);
    }
    EXPECT_LT(lines.size(), 120U);
    lines.clear();
    let_time_pass(std::chrono::minutes(1));
    complain(1);
    // 5000 + 60 * 5000 = 305000 complaints, less the 100 that were written, leaves 304900. The
    // number is told when the line is next let through.
    EXPECT_THAT(lines, ElementsAre("304900 lines like the next one were left out", "datagram 0 is forged"));
}

}  // namespace
