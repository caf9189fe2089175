/// Reads JSON texts, leniently and with bounds.

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string_view>

#include <pj/exception.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjlib-util/json.h>
#include <pjlib-util/scanner.h>

namespace {

/// Exception id of everything that ends the reading.
constexpr int SYNTAX_ERROR = 11;

void throw_syntax_error(pj_scanner*)
{
    pj_throw_exception(SYNTAX_ERROR);
}

/// Reads four hexadecimal digits, or returns -1.
int32_t read_hex4(std::string_view text)
{
    if (text.size() < 4)
        return -1;
    const char* const end = text.data() + 4;
    uint32_t value = 0;  // unsigned, so that no sign is accepted
    return std::from_chars(text.data(), end, value, 16).ptr == end ? static_cast<int32_t>(value) : -1;
}

/// Appends what \uXXXX stands for. Returns the length of the escape, or 0 when it can't be read.
///
/// The writer escapes each byte on its own, so an escape up to \u00ff is one byte. A higher one is a character.
size_t translate_unicode_escape(std::string_view escape, char** out)
{
    int32_t code = read_hex4(escape.substr(2));
    if (code < 0)
        return 0;
    if (code <= 0xFF) {
        *(*out)++ = static_cast<char>(code);
        return 6;
    }

    size_t length = 6;
    if (code >= 0xD800 && code < 0xDC00 && escape.substr(6).starts_with("\\u")) {
        const int32_t second_half = read_hex4(escape.substr(8));
        if (second_half >= 0xDC00 && second_half < 0xE000) {
            code = 0x10000 + ((code - 0xD800) << 10) + (second_half - 0xDC00);
            length = 12;
        }
    }
    const auto character = static_cast<wchar_t>(code);
    char utf8[5];
    *out = std::copy_n(utf8, std::strlen(pj_unicode_to_ansi(&character, 1, utf8, sizeof utf8)), *out);
    return length;
}

/// The same for any escape; the text starts with its backslash.
size_t translate_escape(std::string_view text, char** out)
{
    if (text.size() < 2)
        return 0;
    if (text[1] == 'u')
        return translate_unicode_escape(text, out);

    constexpr std::string_view letters = "\"\\/bfnrt";
    constexpr std::string_view meanings = "\"\\/\b\f\n\r\t";
    const size_t index = letters.find(text[1]);
    if (index == letters.npos)
        return 0;
    *(*out)++ = meanings[index];
    return 2;
}

/// Reads one element after the other from a scanner. What it can't read is a syntax error at the current position.
class json_reader {
public:
    json_reader(pj_pool_t* pool, char* text, size_t length) : pool_(pool)
    {
        pj_cis_buf_init(&sets_);
        pj_cis_init(&sets_, &number_characters_);
        pj_cis_add_str(&number_characters_, ".0123456789");
        pj_scan_init(&scanner_, text, length, PJ_SCAN_AUTOSKIP_WS | PJ_SCAN_AUTOSKIP_NEWLINE, throw_syntax_error);
    }

    /// `depth` is the number of containers around the element.
    pj_json_elem* read_element(int depth);

    const pj_scanner& scanner() const { return scanner_; }

private:
    [[noreturn]] void fail() { pj_throw_exception(SYNTAX_ERROR); }

    pj_json_elem* new_element();
    pj_str_t read_quoted();
    void read_value(pj_json_elem* elem, int depth);
    void read_children(pj_json_elem* elem, char closing_bracket, int depth);
    float read_number();
    void read_word(pj_json_elem* elem);
    bool take_word(std::string_view word);
    pj_str_t read_string();

    pj_pool_t* pool_;
    pj_json_elem* spare_elements_ = nullptr;
    size_t spare_count_ = 0;
    size_t next_count_ = 8;
    pj_cis_buf_t sets_;
    pj_cis_t number_characters_;
    pj_scanner scanner_;
};

/// Takes elements from the pool in ever larger groups. One by one, a long text would fill thousands of the pool's
/// blocks, and the pool looks through all of them before it adds another.
pj_json_elem* json_reader::new_element()
{
    if (spare_count_ == 0) {
        spare_elements_ = static_cast<pj_json_elem*>(pj_pool_alloc(pool_, next_count_ * sizeof(pj_json_elem)));
        if (!spare_elements_)
            fail();
        spare_count_ = next_count_;
        next_count_ += next_count_ / 2;
    }
    --spare_count_;
    auto* elem = new (spare_elements_++) pj_json_elem;
    pj_json_elem_null(elem, nullptr);
    return elem;
}

pj_json_elem* json_reader::read_element(int depth)
{
    pj_json_elem* elem = new_element();
    if (pj_scan_peek(&scanner_) == '"') {
        // Names, and strings without a name, keep their escapes.
        const pj_str_t text = read_quoted();
        if (pj_scan_peek(&scanner_) != ':') {
            elem->type = PJ_JSON_STRING;
            elem->str = text;
            return elem;
        }
        pj_scan_get_char(&scanner_);
        elem->name = text;
    }
    read_value(elem, depth);
    return elem;
}

/// The text between two quotes, its escapes as they are written.
pj_str_t json_reader::read_quoted()
{
    pj_str_t quoted;
    pj_scan_get_quote(&scanner_, '"', '"', &quoted);
    return {quoted.ptr + 1, quoted.slen - 2};
}

void json_reader::read_value(pj_json_elem* elem, int depth)
{
    const char first = pj_scan_peek(&scanner_);
    if (pj_cis_match(&number_characters_, first) || first == '-') {
        elem->type = PJ_JSON_NUMBER;
        elem->number = read_number();
    } else if (first == '"') {
        elem->type = PJ_JSON_STRING;
        elem->str = read_string();
    } else if (first == '[') {
        elem->type = PJ_JSON_ARRAY;
        read_children(elem, ']', depth);
    } else if (first == '{') {
        elem->type = PJ_JSON_OBJ;
        read_children(elem, '}', depth);
    } else {
        read_word(elem);
    }
}

void json_reader::read_children(pj_json_elem* elem, char closing_bracket, int depth)
{
    if (depth >= PJ_JSON_MAX_DEPTH)
        fail();
    pj_scan_get_char(&scanner_);
    for (;;) {
        while (pj_scan_peek(&scanner_) == ',')
            pj_scan_get_char(&scanner_);
        if (pj_scan_peek(&scanner_) == closing_bracket)
            break;
        pj_json_elem_add(elem, read_element(depth + 1));
    }
    pj_scan_get_char(&scanner_);
}

float json_reader::read_number()
{
    const bool negative = pj_scan_peek(&scanner_) == '-';
    if (negative)
        pj_scan_get_char(&scanner_);
    pj_str_t digits;
    pj_scan_get(&scanner_, &number_characters_, &digits);
    const float value = pj_strtof(&digits);
    return negative ? -value : value;
}

void json_reader::read_word(pj_json_elem* elem)
{
    if (take_word("false")) {
        elem->type = PJ_JSON_BOOL;
    } else if (take_word("true")) {
        elem->type = PJ_JSON_BOOL;
        elem->is_true = true;
    } else if (!take_word("null")) {
        fail();
    }
}

bool json_reader::take_word(std::string_view word)
{
    if (!std::string_view(scanner_.curptr, scanner_.end).starts_with(word))
        return false;
    pj_scan_advance_n(&scanner_, word.size(), true);
    return true;
}

pj_str_t json_reader::read_string()
{
    const pj_scanner before = scanner_;
    const pj_str_t written = read_quoted();
    std::string_view rest = pj_str_view(written);
    if (rest.find('\\') == rest.npos)
        return written;

    // An escape is never shorter than what it stands for.
    auto* text = static_cast<char*>(pj_pool_alloc(pool_, rest.size()));
    if (!text)
        fail();
    char* end = text;
    while (!rest.empty()) {
        const size_t plain = std::min(rest.find('\\'), rest.size());
        end = std::copy_n(rest.data(), plain, end);
        rest.remove_prefix(plain);
        if (rest.empty())
            break;

        const size_t length = translate_escape(rest, &end);
        if (length == 0) {
            scanner_ = before;
            scanner_.curptr += rest.data() - before.curptr;
            fail();
        }
        rest.remove_prefix(length);
    }
    return {text, end - text};
}

}  // namespace

pj_json_elem* pj_json_parse(pj_pool_t* pool, char* buffer, size_t* size, pj_json_err_info* err_info)
{
    if (!pool || !buffer || !size) {
        pj_invalid_arg();
        return nullptr;
    }
    if (*size == 0)
        return nullptr;

    json_reader reader(pool, buffer, *size);
    const pj_scanner& scanner = reader.scanner();
    pj_json_elem* root = nullptr;
    try {
        const pj_exception_frame frame;
        root = reader.read_element(0);
    } catch (const pj_exception&) {
        if (err_info)
            *err_info = {scanner.line, pj_scan_get_col(&scanner), pj_scan_peek(&scanner)};
    }
    *size = static_cast<size_t>(scanner.end - scanner.curptr);
    return root;
}
