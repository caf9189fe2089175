/// JSON texts, good and broken.

#include <pjlib-util/json.h>

#include <cmath>
#include <string>
#include <vector>

#include <gtest/gtest.h>
#include <pj/status.h>

#include "testing/test_pool.h"

namespace {

/// Names and values without any layout: {a:1,b:'x'}.
std::string describe(const pj_json_elem* elem)
{
    // An element without a name gets no colon, so an empty name looks the same as none.
    std::string text(pj_str_view(elem->name));
    if (!text.empty())
        text += ':';
    switch (elem->type) {
        case PJ_JSON_NULL:
            return text + "null";
        case PJ_JSON_BOOL:
            return text + (elem->is_true ? "true" : "false");
        case PJ_JSON_NUMBER: {
            char number[32];
            // Six significant digits at most, which is why the expected trees say "1" and "inf"
            // for extreme numbers.
            std::snprintf(number, sizeof number, "%g", elem->number);
            return text + number;
        }
        case PJ_JSON_STRING:
            return text + "'" + std::string(pj_str_view(elem->str)) + "'";
        // Containers leave the switch and are written below, child by child.
        case PJ_JSON_ARRAY:
        case PJ_JSON_OBJ:
            break;
    }
    text += elem->type == PJ_JSON_ARRAY ? '[' : '{';
    // The list is a ring that ends at its head in the parent: a child whose next is that head is
    // the last and gets no comma.
    for (const auto* child : pj_list_items<pj_json_elem>(&elem->children))
        text += describe(child) + (child->next == &elem->children ? "" : ",");
    return text + (elem->type == PJ_JSON_ARRAY ? ']' : '}');
}

// What remains of a parse once its pool is gone. The tree is kept as text because the elements do
// not outlive parse().
struct parsed {
    bool ok = false;
    std::string tree;
    size_t left = 0;
    pj_json_err_info error;
};

/// Parses a copy that ends where the text ends, so that the address sanitizer sees any step beyond it.
parsed parse(std::string_view text)
{
    // The pool and the buffer live until describe() has read the elements.
    test_pool pool;
    std::vector<char> buffer(text.begin(), text.end());
    parsed result;
    // Goes in as the size of the text and comes back as what was not read.
    result.left = buffer.size();
    const pj_json_elem* root = pj_json_parse(pool, buffer.data(), &result.left, &result.error);
    result.ok = root != nullptr;
    if (root)
        result.tree = describe(root);
    return result;
}

// Joins the pieces the writer hands out. The lambda captures nothing, as a plain callback can't,
// and reaches the string through the user data.
std::string write(const pj_json_elem* elem)
{
    std::string text;
    const auto append = [](const char* piece, size_t length, void* user_data) -> pj_status_t {
        static_cast<std::string*>(user_data)->append(piece, length);
        return PJ_SUCCESS;
    };
    EXPECT_EQ(pj_json_writef(elem, append, &text), PJ_SUCCESS);
    return text;
}

// Two levels give "[[]]".
std::string nested(size_t levels)
{
    return std::string(levels, '[') + std::string(levels, ']');
}

}  // namespace

// Compares each text with its tree in the form of describe(). Several cases are not strict JSON
// but are accepted all the same, so they pin down how lenient the reader is.
TEST(JsonReader, Reads)
{
    const struct {
        std::string_view text;
        std::string_view tree;
    } cases[] = {
        {"true", "true"},
        {" \r\n\t{ \"a\" : null , \"b\":[false, -2.5,.5] }", "{a:null,b:[false,-2.5,0.5]}"},
        {"\"root\": {\"a\": \"x\"}", "root:{a:'x'}"},
        // Missing and repeated commas, and names where they don't belong.
        {"[1,,2,]", "[1,2]"},
        {"{1 \"x\" true}", "{1,'x',true}"},
        {"[\"a\": 1]", "[a:1]"},
        // Only the value of a named member has its escapes translated.
        {R"(["a\n", "", " b "])", R"(['a\n','',' b '])"},
        {R"({"\"a\"": ["\"b\"", "\\"]})", R"({\"a\":['\"b\"','\\']})"},
        {R"({"a": "\"\\\/\b\f\n\r\t", "b": ""})", "{a:'\"\\/\b\f\n\r\t',b:''}"},
        // A byte for each escape up to 00ff, as the writer makes them; characters above.
        {R"({"a": "\u0041\u00c3\u00A9"})", "{a:'A\xc3\xa9'}"},
        {R"({"a": "\u20ac\ud83d\ude00\ud83d"})", "{a:'\xe2\x82\xac\xf0\x9f\x98\x80\xef\xbf\xbd'}"},
        {"0.9999999999", "1"},
        {"99999999999999999999999999999999999999999999", "inf"},
    };
    for (const auto& each : cases) {
        const parsed result = parse(each.text);
        EXPECT_TRUE(result.ok) << each.text;
        EXPECT_EQ(result.tree, each.tree) << each.text;
    }
    // Of seven characters the object takes two. The blank behind it is skipped as well, which
    // leaves the four of "rest".
    EXPECT_EQ(parse("{} rest").left, 4u);
}

TEST(JsonReader, RefusesAndTellsWhere)
{
    using namespace std::string_view_literals;
    const struct {
        std::string_view text;
        int32_t line, col;
        char character;
    } cases[] = {
        {"-x", 1, 2, 'x'},
        {"[1e5]", 1, 3, 'e'},
        {"[1,\n  tru]", 2, 3, 't'},
        {"{\"a\": 1", 1, 8, '\0'},
        {"[1}", 1, 3, '}'},
        {"[\"a", 1, 4, '\0'},
        {"{\"a\": \"b\\\"", 1, 11, '\0'},
        {"{\"a\": \"b\nc\"}", 1, 9, '\n'},
        {"{\"a\": \"b\\x\"\n\n}", 1, 9, '\\'},
        {"{\"a\": \"\\u00g0\"}", 1, 8, '\\'},
        {"{\"a\": \"\\u00\"}", 1, 8, '\\'},
        {"[1,\0 2]"sv, 1, 4, '\0'},
    };
    for (const auto& each : cases) {
        const parsed result = parse(each.text);
        EXPECT_FALSE(result.ok) << each.text;
        EXPECT_EQ(result.error.line, each.line) << each.text;
        EXPECT_EQ(result.error.col, each.col) << each.text;
        EXPECT_EQ(result.error.err_char, each.character) << each.text;
    }
}

TEST(JsonReader, RefusesADocumentCutAnywhere)
{
    const std::string_view text = R"({"a": [1, -2.5, "b", true, null], "c": {"d": "e\u0041\\"}})";
    // The whole text must parse, or the failures below would prove nothing about the cuts.
    ASSERT_TRUE(parse(text).ok);
    // The object's closing brace is the last character, so every shorter piece is incomplete,
    // wherever the cut falls: in a number, a word, a string or an escape.
    for (size_t length = 1; length < text.size(); ++length)
        EXPECT_FALSE(parse(text.substr(0, length)).ok) << length;
}

// The deepest allowed nesting passes and one level more fails. A million levels would exhaust the
// stack of a reader that recursed without a limit.
TEST(JsonReader, LimitsTheDepth)
{
    EXPECT_TRUE(parse(nested(PJ_JSON_MAX_DEPTH)).ok);
    EXPECT_FALSE(parse(nested(PJ_JSON_MAX_DEPTH + 1)).ok);
    EXPECT_FALSE(parse(nested(1'000'000)).ok);
}

TEST(JsonReader, FailsWhenThePoolIsExhausted)
{
    // A pool on a fixed buffer cannot grow, and twelve numbers with their array need more than it
    // has. The parse must then return null, here also without a place for the error details.
    alignas(8) char memory[1024];
    pj_pool_t* pool = pj_pool_create_on_buf("small", memory, sizeof memory);
    std::string text = "[1,2,3,4,5,6,7,8,9,10,11,12]";
    size_t size = text.size();
    EXPECT_EQ(pj_json_parse(pool, text.data(), &size, nullptr), nullptr);
}

// Builds the tree from elements on the stack, without a pool. Adding links an element into its
// parent, so the elements and the names must last until the writing is done. Children come out in
// the order in which they were added.
TEST(JsonWriter, KeepsTheLayoutOfStoredFiles)
{
    pj_json_elem root, record, time, value, list, one, two, empty;
    const pj_str_t root_name = pj_str_of("KO_STORAGE_ROOT_NODE"), record_name = pj_str_of("call"),
                   time_name = pj_str_of("at"), value_name = pj_str_of("a_name_of_more_than_20"),
                   list_name = pj_str_of("list"), empty_name = pj_str_of("none"), text = pj_str_of("x");
    pj_json_elem_obj(&root, &root_name);
    pj_json_elem_obj(&record, &record_name);
    pj_json_elem_number(&time, &time_name, 1);
    pj_json_elem_string(&value, &value_name, &text);
    pj_json_elem_array(&list, &list_name);
    pj_json_elem_number(&one, nullptr, 1);
    pj_json_elem_bool(&two, nullptr, true);
    pj_json_elem_obj(&empty, &empty_name);
    pj_json_elem_add(&root, &record);
    pj_json_elem_add(&record, &time);
    pj_json_elem_add(&record, &value);
    pj_json_elem_add(&root, &list);
    pj_json_elem_add(&list, &one);
    pj_json_elem_add(&list, &two);
    pj_json_elem_add(&root, &empty);

    // Names are padded to 20 characters, so a value starts 24 characters after its name's opening
    // quote. The name of 22 gets no padding and pushes its value two further. Arrays stay on one
    // line, and objects put each member on its own.
    const std::string_view expected =
        "\"KO_STORAGE_ROOT_NODE\": { \n"
        "   \"call\":                 { \n"
        "      \"at\":                   1,\n"
        "      \"a_name_of_more_than_20\": \"x\"\n"
        "   },\n"
        "   \"list\":                 [ 1, true],\n"
        "   \"none\":                 { }\n"
        "}";
    EXPECT_EQ(write(&root), expected);
    // The reader takes the root's name without braces around it, so the written text gives the
    // same tree again.
    EXPECT_EQ(parse(expected).tree, describe(&root));

    // The buffer must hold two bytes more than the text.
    std::vector<char> buffer(expected.size() + 2);
    // One byte more than the text is still too little.
    size_t size = buffer.size() - 1;
    EXPECT_EQ(pj_json_write(&root, buffer.data(), &size), PJ_ETOOBIG);
    size = buffer.size();
    EXPECT_EQ(pj_json_write(&root, buffer.data(), &size), PJ_SUCCESS);
    // The size comes back as the length of the text, without the terminator. The comparison after
    // it reads the buffer up to that terminator.
    EXPECT_EQ(size, expected.size());
    EXPECT_EQ(buffer.data(), expected);
}

TEST(JsonWriter, WritesNumbers)
{
    // Whole numbers within the range of a 32-bit integer are written without a fraction. -2^31 is
    // the smallest of them and 2^31 is one too many, so it gets six decimals. JSON has no infinity
    // and no NaN; both become null.
    const struct {
        float number;
        std::string_view text;
    } cases[] = {
        {3.0f, "3"},
        {2.5f, "2.500000"},
        {-0x1p31f, "-2147483648"},
        {0x1p31f, "2147483648.000000"},
        {3.4e38f, "339999995214436424907732413799364296704.000000"},
        {INFINITY, "null"},
        {NAN, "null"},
    };
    for (const auto& each : cases) {
        pj_json_elem elem;
        pj_json_elem_number(&elem, nullptr, each.number);
        EXPECT_EQ(write(&elem), each.text);
    }
}

TEST(JsonWriter, EscapesEveryByteSoThatItReadsBack)
{
    std::string bytes;
    // An int, since a char could not count to 256.
    for (int byte = 0; byte < 256; ++byte)
        bytes += static_cast<char>(byte);
    // The name is needed: the reader translates escapes just in the values of named members, so a
    // nameless string would come back with its escapes still in it.
    const pj_str_t name = pj_str_of("n"), value = pj_str_of(bytes);
    pj_json_elem elem;
    pj_json_elem_string(&elem, &name, &value);

    const std::string text = write(&elem);
    // Bytes from 0x80 on are escaped one by one, not as the characters they may form in UTF-8.
    EXPECT_NE(text.find(R"(\u00c3)"), text.npos);
    EXPECT_EQ(parse(text).tree, describe(&elem));
}

// The callback refuses its second piece. The writer must pass that status on, and the count of 2
// shows that it asked for no third.
TEST(JsonWriter, StopsAtTheFirstFailure)
{
    const pj_str_t name = pj_str_of("n");
    pj_json_elem elem;
    pj_json_elem_null(&elem, &name);
    int calls = 0;
    const auto refuse = [](const char*, size_t, void* user_data) -> pj_status_t {
        return ++*static_cast<int*>(user_data) == 2 ? PJ_EBUSY : PJ_SUCCESS;
    };
    EXPECT_EQ(pj_json_writef(&elem, refuse, &calls), PJ_EBUSY);
    EXPECT_EQ(calls, 2);
}
