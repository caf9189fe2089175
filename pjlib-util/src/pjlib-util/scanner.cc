/// Takes a text apart by character sets and quotes.

#include <pjlib-util/scanner.h>

#include <algorithm>
#include <cstring>

#include <pj/status.h>

// ---- character sets ----

void pj_cis_buf_init(pj_cis_buf_t* buf)
{
    *buf = {};
}

// Sets that share a buffer differ in their bit: a character belongs to a set when that bit is on
// in the character's mask. A buffer has room for 32 sets, and a set is used together with the
// buffer it came from.
pj_status_t pj_cis_init(pj_cis_buf_t* buf, pj_cis_t* set)
{
    // Picks the lowest bit that is still zero. With used = 0111, the complement ends in 1000 and
    // used + 1 is 1000, so the result is 1000. With all bits taken the sum wraps to 0, and so does
    // the result.
    const uint32_t lowest_free = ~buf->used & (buf->used + 1);
    if (lowest_free == 0)
        return PJ_ETOOMANY;
    buf->used |= lowest_free;
    *set = {buf, lowest_free};
    return PJ_SUCCESS;
}

void pj_cis_add_str(pj_cis_t* set, const char* characters)
{
    // The cast keeps characters above 127 from becoming negative indexes where char is signed.
    for (; *characters; ++characters)
        set->buf->masks[static_cast<unsigned char>(*characters)] |= set->bit;
}

// ---- the scanner ----

namespace {

bool is_blank(char character)
{
    return character == ' ' || character == '\t';
}

size_t characters_left(const pj_scanner* scanner)
{
    return static_cast<size_t>(scanner->end - scanner->curptr);
}

/// Length of the line break at the current position, or 0.
size_t line_break_length(const pj_scanner* scanner)
{
    const char first = pj_scan_peek(scanner);
    // A "\r\n" is one break of length 2, so the line number rises once for it. The length check
    // comes first because curptr[1] may lie behind the text.
    if (first == '\r' && characters_left(scanner) > 1 && scanner->curptr[1] == '\n')
        return 2;
    return first == '\r' || first == '\n' ? 1 : 0;
}

// The newline flag skips any break. The header flag skips a break just when a blank follows, which
// is a folded header line; a break before other text stays, as it ends the header.
bool is_skipped_line_break(const pj_scanner* scanner, size_t length)
{
    if (length == 0)
        return false;
    if (scanner->flags & PJ_SCAN_AUTOSKIP_NEWLINE)
        return true;
    // Compares with the whole mask, so a flag that shares some of its bits doesn't count as the
    // header flag.
    return (scanner->flags & PJ_SCAN_AUTOSKIP_WS_HEADER) == PJ_SCAN_AUTOSKIP_WS_HEADER &&
           characters_left(scanner) > length && is_blank(scanner->curptr[length]);
}

// Alternates between blanks and line breaks until neither can be skipped, so "\r\n\n\r " is passed
// in one call and counts three lines. Without flags nothing is skipped.
void skip_white_space(pj_scanner* scanner)
{
    if (scanner->flags == 0)
        return;
    for (;;) {
        while (is_blank(pj_scan_peek(scanner)))
            ++scanner->curptr;

        const size_t length = line_break_length(scanner);
        if (!is_skipped_line_break(scanner, length))
            return;
        scanner->curptr += length;
        scanner->start_line = scanner->curptr;
        ++scanner->line;
    }
}

/// Takes everything up to `end` as a token.
void take_token(pj_scanner* scanner, char* end, pj_str_t* out)
{
    *out = {scanner->curptr, end - scanner->curptr};
    scanner->curptr = end;
    skip_white_space(scanner);
}

/// True for a character behind an odd number of backslashes.
bool is_escaped(const char* token, const char* character)
{
    // Walks back over the backslashes directly before the character, but not beyond the token's
    // start. One backslash escapes a quote; two are an escaped backslash and leave the quote
    // active.
    const char* first_backslash = character;
    while (first_backslash > token && first_backslash[-1] == '\\')
        --first_backslash;
    return (character - first_backslash) % 2 != 0;
}

}  // namespace

void pj_scan_init(pj_scanner* scanner, char* text, size_t length, uint32_t flags, pj_scan_error_func on_error)
{
    *scanner = {.end = text + length, .curptr = text, .start_line = text, .flags = flags, .on_error = on_error};
    skip_white_space(scanner);
}

void pj_scan_syntax_error(pj_scanner* scanner)
{
    scanner->on_error(scanner);
}

char pj_scan_get_char(pj_scanner* scanner)
{
    const char character = pj_scan_peek(scanner);
    pj_scan_advance_n(scanner, 1, true);
    return character;
}

// Moves by at most what is left; a larger count reports the error and leaves the position alone.
void pj_scan_advance_n(pj_scanner* scanner, size_t count, bool skip)
{
    if (count > characters_left(scanner))
        return pj_scan_syntax_error(scanner);
    scanner->curptr += count;
    if (skip)
        skip_white_space(scanner);
}

// Takes the longest run of characters from the set. An empty run is an error and leaves `out`
// untouched.
void pj_scan_get(pj_scanner* scanner, const pj_cis_t* set, pj_str_t* out)
{
    char* const end =
        std::find_if_not(scanner->curptr, scanner->end, [&](char character) { return pj_cis_match(set, character); });
    if (end == scanner->curptr)
        return pj_scan_syntax_error(scanner);
    take_token(scanner, end, out);
}

// The token may be empty, and the character searched for stays unread. Without it the token
// reaches to the end of the text.
void pj_scan_get_until_ch(pj_scanner* scanner, char until, pj_str_t* out)
{
    if (pj_scan_is_eof(scanner))
        return pj_scan_syntax_error(scanner);
    take_token(scanner, std::find(scanner->curptr, scanner->end, until), out);
}

void pj_scan_get_quote(pj_scanner* scanner, char begin_quote, char end_quote, pj_str_t* out)
{
    pj_scan_get_quotes(scanner, &begin_quote, &end_quote, 1, out);
}

void pj_scan_get_quotes(pj_scanner* scanner, const char* begin_quotes, const char* end_quotes, size_t count,
                        pj_str_t* out)
{
    const char* const begin_quote = std::find(begin_quotes, begin_quotes + count, pj_scan_peek(scanner));
    if (pj_scan_is_eof(scanner) || begin_quote == begin_quotes + count)
        return pj_scan_syntax_error(scanner);
    const char end_quote = end_quotes[begin_quote - begin_quotes];

    // The search and the backslash count start behind the opening quote.
    char* const text = scanner->curptr + 1;
    char* at = text;
    while (at < scanner->end && *at != '\n' && (*at != end_quote || is_escaped(text, at)))
        ++at;
    if (at == scanner->end || *at == '\n') {
        // Moves to where the quote broke off before reporting, so that the error handler sees that
        // place.
        scanner->curptr = at;
        return pj_scan_syntax_error(scanner);
    }
    // The token includes both quotes.
    take_token(scanner, at + 1, out);
}

// Compares without moving on. Fewer characters than `length` are an error, and -1 is the result if
// the handler returns.
int pj_scan_strcmp(pj_scanner* scanner, const char* text, size_t length)
{
    if (length > characters_left(scanner)) {
        pj_scan_syntax_error(scanner);
        return -1;
    }
    return std::memcmp(scanner->curptr, text, length);
}
