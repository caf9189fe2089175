#pragma once

/// Splits a text into tokens by character sets and quotes.
///
/// A scanner never reads at or behind the end of its text. There it sees a zero character.

#include <pj/types.h>

// ---- character sets ----

/// Holds up to 32 sets: a character belongs to the set whose bit is in its mask.
struct pj_cis_buf_t {
    uint32_t masks[256] = {};
    uint32_t used = 0;  ///< bits that are taken
};

struct pj_cis_t {
    pj_cis_buf_t* buf = nullptr;
    uint32_t bit = 0;
};

void pj_cis_buf_init(pj_cis_buf_t* buf);
/// Takes a free set of the buffer. PJ_ETOOMANY when it has none.
pj_status_t pj_cis_init(pj_cis_buf_t* buf, pj_cis_t* set);
void pj_cis_add_str(pj_cis_t* set, const char* characters);

inline bool pj_cis_match(const pj_cis_t* set, char character)
{
    return set->buf->masks[static_cast<unsigned char>(character)] & set->bit;
}

// ---- the scanner ----

/// What is skipped behind each token. Any flag skips spaces and tabs.
enum pj_scan_flag : uint32_t {
    PJ_SCAN_AUTOSKIP_WS = 1,
    /// A line break is white space when a space or tab follows it.
    PJ_SCAN_AUTOSKIP_WS_HEADER = 3,
    PJ_SCAN_AUTOSKIP_NEWLINE = 4,
};

struct pj_scanner;

/// Called for a syntax error, with the scanner where it stopped. It must not return: it throws.
using pj_scan_error_func = void (*)(pj_scanner* scanner);

struct pj_scanner {
    char* end = nullptr;
    char* curptr = nullptr;
    int32_t line = 1;
    char* start_line = nullptr;  ///< first character of the current line
    uint32_t flags = 0;
    pj_scan_error_func on_error = nullptr;
};

void pj_scan_init(pj_scanner* scanner, char* text, size_t length, uint32_t flags, pj_scan_error_func on_error);

inline bool pj_scan_is_eof(const pj_scanner* scanner)
{
    return scanner->curptr >= scanner->end;
}
/// The current character; 0 at the end.
inline char pj_scan_peek(const pj_scanner* scanner)
{
    return pj_scan_is_eof(scanner) ? '\0' : *scanner->curptr;
}
/// Column of the current character, from 1.
inline int32_t pj_scan_get_col(const pj_scanner* scanner)
{
    return static_cast<int32_t>(scanner->curptr - scanner->start_line) + 1;
}

// Each of these takes a token and then skips white space. What isn't there is a syntax error.

char pj_scan_get_char(pj_scanner* scanner);
void pj_scan_advance_n(pj_scanner* scanner, size_t count, bool skip_white_space);
/// The run of characters in the set: one or more.
void pj_scan_get(pj_scanner* scanner, const pj_cis_t* set, pj_str_t* out);
/// Everything before the character, or before the end.
void pj_scan_get_until_ch(pj_scanner* scanner, char until, pj_str_t* out);
/// A quoted text of one line, with its quotes. A backslash keeps an end quote from ending it.
void pj_scan_get_quote(pj_scanner* scanner, char begin_quote, char end_quote, pj_str_t* out);
/// The same for `count` pairs of quotes.
void pj_scan_get_quotes(pj_scanner* scanner, const char* begin_quotes, const char* end_quotes, size_t count,
                        pj_str_t* out);

/// Compares the next characters with the text; it takes none. Fewer characters left is a syntax error.
int pj_scan_strcmp(pj_scanner* scanner, const char* text, size_t length);

/// Reports a syntax error at the current position.
void pj_scan_syntax_error(pj_scanner* scanner);
