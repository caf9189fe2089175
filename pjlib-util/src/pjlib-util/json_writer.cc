/// Writes JSON trees in the layout that stored files have.

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string_view>

#include <pj/status.h>
#include <pjlib-util/json.h>

namespace {

// Turns a JSON tree into text with a fixed layout and passes it on in pieces. The writer walks the
// tree recursively, and its output goes through one function that remembers the first failure and
// then stays silent, so the steps between need no checks of their own. Indentation is shared state
// that each container raises for its children and restores. Writing to a buffer is the same walk
// with a callback that appends and keeps track of the room.
constexpr size_t INDENT_STEP = 3;
/// A value starts this far behind its name's opening quote, unless the name is longer.
constexpr size_t NAME_WIDTH = 20;

constexpr char SPACES[] =
    "                                                  "
    "                                                  ";
// Spaces are cut out of this array, so no count may exceed its length. The 1 is the terminating
// zero.
constexpr size_t MAX_INDENT = sizeof SPACES - 1;

/// Hands a tree to the caller's writer. After the writer's first failure nothing more is written.
class json_writer {
public:
    json_writer(pj_json_writer writer, void* user_data) : writer_(writer), user_data_(user_data) {}

    void write_element(const pj_json_elem* elem, bool in_array);

    pj_status_t status() const { return status_; }

private:
    void put(std::string_view text)
    {
        // Empty pieces are held back, so the callback never sees a length of 0, for instance at
        // indent 0.
        if (status_ == PJ_SUCCESS && !text.empty())
            status_ = writer_(text.data(), text.size(), user_data_);
    }
    void put_spaces(size_t count) { put({SPACES, count}); }

    void write_name(const pj_str_t& name);
    void write_number(float value);
    void write_escaped(const pj_str_t& text);
    void write_children(const pj_json_elem* elem);

    pj_json_writer writer_;
    void* user_data_;
    pj_status_t status_ = PJ_SUCCESS;
    size_t indent_ = 0;
};

void json_writer::write_element(const pj_json_elem* elem, bool in_array)
{
    // A named child of an array still gets its indentation, because it stands on a line of its
    // own, but its name is left out.
    if (elem->name.slen > 0) {
        put_spaces(indent_);
        if (!in_array)
            write_name(elem->name);
    }

    switch (elem->type) {
        case PJ_JSON_NULL:
            return put("null");
        case PJ_JSON_BOOL:
            return put(elem->is_true ? "true" : "false");
        case PJ_JSON_NUMBER:
            return write_number(elem->number);
        case PJ_JSON_STRING:
            put("\"");
            write_escaped(elem->str);
            return put("\"");
        case PJ_JSON_ARRAY:
        case PJ_JSON_OBJ:
            return write_children(elem);
    }
}

void json_writer::write_name(const pj_str_t& name)
{
    put("\"");
    write_escaped(name);
    put("\": ");
    // The length is that of the name before escaping. "id" is followed by 18 more spaces, a name
    // of 20 bytes or more by none; the minimum keeps the unsigned difference from wrapping.
    put_spaces(NAME_WIDTH - std::min(NAME_WIDTH, pj_str_view(name).size()));
}

void json_writer::write_number(float value)
{
    if (!std::isfinite(value))
        return put("null");  // no document can hold it

    char text[64];
    // The range is checked first because the cast to int32_t is undefined outside it. The upper
    // bound is exclusive, as 2^31 itself doesn't fit. So 5 becomes "5", 0.5 becomes "0.500000" and
    // 2^31 becomes "2147483648.000000".
    const bool is_whole = value >= -0x1p31f && value < 0x1p31f && value == std::trunc(value);
    const auto [end, error] = is_whole ? std::to_chars(text, std::end(text), static_cast<int32_t>(value))
                                       : std::to_chars(text, std::end(text), value, std::chars_format::fixed, 6);
    put({text, end});
}

void json_writer::write_escaped(const pj_str_t& text)
{
    constexpr size_t LONGEST_ESCAPE = 6;
    constexpr std::string_view special = "\"\\/\b\t\n\f\r";
    constexpr std::string_view letters = "\"\\/btnfr";

    char piece[64];
    size_t length = 0;
    for (const char character : pj_str_view(text)) {
        // Flushes while the longest escape still fits: at 58 characters six more fill the 64
        // exactly, at 59 they would not fit.
        if (length > sizeof piece - LONGEST_ESCAPE) {
            put({piece, length});
            length = 0;
        }

        const size_t index = special.find(character);
        if (index != special.npos) {
            piece[length++] = '\\';
            piece[length++] = letters[index];
        } else if (character >= 0x20 && character <= 0x7E) {
            piece[length++] = character;
        } else {
            constexpr char digits[] = "0123456789abcdef";
            const auto byte = static_cast<unsigned char>(character);
            for (const char each : {'\\', 'u', '0', '0', digits[byte >> 4], digits[byte & 15]})
                piece[length++] = each;
        }
    }
    put({piece, length});
}

/// Named children stand on lines of their own, others behind one another.
void json_writer::write_children(const pj_json_elem* elem)
{
    const bool is_array = elem->type == PJ_JSON_ARRAY;
    const pj_list* const end = &elem->children;
    // The first child alone decides the layout for all its siblings. An empty container stays on
    // one line, as "[ ]" or "{ }".
    const bool on_lines = !pj_list_empty(end) && static_cast<const pj_json_elem*>(end->next)->name.slen > 0;
    const size_t outer_indent = indent_;

    put(is_array ? "[ " : "{ ");
    if (on_lines) {
        put("\n");
        // Beyond 100 spaces deeper levels no longer move to the right. That is why the outer
        // indent is saved and not computed back by subtraction.
        indent_ = std::min(indent_ + INDENT_STEP, MAX_INDENT);
    }
    for (const pj_list* child = end->next; child != end && status_ == PJ_SUCCESS; child = child->next) {
        write_element(static_cast<const pj_json_elem*>(child), is_array);
        if (child->next != end)
            put(on_lines ? ",\n" : ", ");
    }
    if (on_lines) {
        put("\n");
        indent_ = outer_indent;
        // The closing bracket lines up with the line that opened the container.
        put_spaces(indent_);
    }
    put(is_array ? "]" : "}");
}

/// What is left of the caller's buffer.
struct output_buffer {
    char* at;
    size_t room;
};

pj_status_t append_to_buffer(const char* text, size_t length, void* user_data)
{
    auto* buffer = static_cast<output_buffer*>(user_data);
    // Demands one byte more than text and terminator need: 10 characters fit into a room of 12,
    // not of 11. The terminator therefore has its place after any accepted piece.
    if (length + 1 >= buffer->room)
        return PJ_ETOOBIG;
    buffer->at = std::copy_n(text, length, buffer->at);
    buffer->room -= length;
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t pj_json_writef(const pj_json_elem* elem, pj_json_writer writer, void* user_data)
{
    if (!elem || !writer)
        return pj_invalid_arg();
    json_writer output(writer, user_data);
    output.write_element(elem, false);
    return output.status();
}

pj_status_t pj_json_write(const pj_json_elem* elem, char* buffer, size_t* size)
{
    if (!elem || !buffer || !size)
        return pj_invalid_arg();
    output_buffer output = {buffer, *size};
    // On failure the buffer may hold the beginning of the text without a terminator, and `size`
    // keeps its old value.
    if (const pj_status_t status = pj_json_writef(elem, append_to_buffer, &output))
        return status;
    *output.at = '\0';
    *size = static_cast<size_t>(output.at - buffer);
    return PJ_SUCCESS;
}
