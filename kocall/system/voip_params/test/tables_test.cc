/*
 * Checks that the parameter numbers of each object are exactly 1 to n. The macros reduce the
 * entries of the .def files to their numbers, which the includes then place in a table for each
 * object.
 */
#include <algorithm>
#include <numeric>
#include <vector>

#include <gmock/gmock.h>

#include <ko/voip_params.h>

namespace {

// The comma belongs to the expansion, so that an included file becomes the inside of an
// initializer list.
#define KO_PARAM(number, ...)     number,
#define KO_PARAM_IN(number, ...)  number,
#define KO_PARAM_SET(number, ...) number,
// Layout entries carry no number to check and vanish.
#define KO_PARAM_LAYOUT(...)

struct object_table {
    const char* object;
    std::vector<int> numbers;
};

// Dynamic rules name the fields that they set by these numbers, and an object's keys are read in their order.
TEST(ParamTables, NumbersOfAnObjectRunWithoutGapsOrDoubles)
{
    object_table tables[] = {
        {"options",
         {
#include <ko/params/media.def>
#include <ko/params/options.def>
#include <ko/params/tp.def>
         }},
        {"vid_rc",
         {
#include <ko/params/vid_rc.def>
         }},
        {"rc",
         {
#include <ko/params/rc.def>
         }},
        {"vid_rc_dyn",
         {
#include <ko/params/vid_rc_dyn_conditions.def>
         }},
        {"rc_dyn",
         {
#include <ko/params/rc_dyn_conditions.def>
         }},
        {"bwe",
         {
#include <ko/params/bwe.def>
         }},
        {"sfu",
         {
#include <ko/params/sfu.def>
         }},
        {"re",
         {
#include <ko/params/re.def>
         }},
    };
    for (object_table& table : tables) {
        std::vector<int> expected(table.numbers.size());
        // For four numbers this gives 1, 2, 3, 4; a sorted 1, 2, 2, 4 shows both the double and
        // the gap.
        std::iota(expected.begin(), expected.end(), 1);
        std::sort(table.numbers.begin(), table.numbers.end());
        EXPECT_EQ(table.numbers, expected) << table.object;
    }
}

}  // namespace
