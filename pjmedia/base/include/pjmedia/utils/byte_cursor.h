#pragma once

/// A place in a buffer that reads and writes never leave.
///
/// For everything that comes from the network, and for packets that are built. The cursor does not own its buffer. A
/// call that fails moves nothing.

#include <pj/types.h>

struct byte_cursor {
    uint8_t* base = nullptr;
    size_t length = 0;
    size_t position = 0;  ///< never beyond the length
};

void byte_cursor_init(byte_cursor* cursor, void* base, size_t length);

/// The next byte.
uint8_t* byte_cursor_ptr(const byte_cursor* cursor);
size_t byte_cursor_remaining(const byte_cursor* cursor);

// PJ_ETOOSMALL when fewer bytes remain.

pj_status_t byte_cursor_skip(byte_cursor* cursor, size_t count);
/// Makes the next bytes a cursor of their own and goes behind them.
pj_status_t byte_cursor_split(byte_cursor* cursor, byte_cursor* sub, size_t count);
pj_status_t byte_cursor_seek(byte_cursor* cursor, size_t position);
/// Takes bytes off the end.
pj_status_t byte_cursor_trim_end(byte_cursor* cursor, size_t count);

// PJ_EEOF when nothing remains, PJ_ETOOSMALL when too little does, PJ_EINVAL for a count of 0.

pj_status_t byte_cursor_read(byte_cursor* cursor, void* data, size_t count);
pj_status_t byte_cursor_write(byte_cursor* cursor, const void* data, size_t count);
