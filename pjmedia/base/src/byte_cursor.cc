/// Reads and writes that never leave their buffer.

#include <pjmedia/utils/byte_cursor.h>

#include <cstring>

#include <pj/status.h>

namespace {

/// Whether `count` bytes can be read or written.
pj_status_t check_copy(const byte_cursor* cursor, const void* data, size_t count)
{
    if (!data || count == 0)
        return pj_invalid_arg();
    const size_t remaining = byte_cursor_remaining(cursor);
    if (remaining >= count)
        return PJ_SUCCESS;
    return remaining == 0 ? PJ_EEOF : PJ_ETOOSMALL;
}

}  // namespace

void byte_cursor_init(byte_cursor* cursor, void* base, size_t length)
{
    *cursor = {static_cast<uint8_t*>(base), length, 0};
}

uint8_t* byte_cursor_ptr(const byte_cursor* cursor)
{
    return cursor->base + cursor->position;
}

size_t byte_cursor_remaining(const byte_cursor* cursor)
{
    if (cursor->position > cursor->length) {
        pj_invalid_arg();
        return 0;
    }
    return cursor->length - cursor->position;
}

pj_status_t byte_cursor_skip(byte_cursor* cursor, size_t count)
{
    if (byte_cursor_remaining(cursor) < count)
        return PJ_ETOOSMALL;
    cursor->position += count;
    return PJ_SUCCESS;
}

pj_status_t byte_cursor_split(byte_cursor* cursor, byte_cursor* sub, size_t count)
{
    if (byte_cursor_remaining(cursor) < count)
        return PJ_ETOOSMALL;
    byte_cursor_init(sub, byte_cursor_ptr(cursor), count);
    cursor->position += count;
    return PJ_SUCCESS;
}

pj_status_t byte_cursor_seek(byte_cursor* cursor, size_t position)
{
    if (position > cursor->length)
        return PJ_ETOOSMALL;
    cursor->position = position;
    return PJ_SUCCESS;
}

pj_status_t byte_cursor_trim_end(byte_cursor* cursor, size_t count)
{
    if (byte_cursor_remaining(cursor) < count)
        return PJ_ETOOSMALL;
    cursor->length -= count;
    return PJ_SUCCESS;
}

pj_status_t byte_cursor_read(byte_cursor* cursor, void* data, size_t count)
{
    const pj_status_t status = check_copy(cursor, data, count);
    if (status != PJ_SUCCESS)
        return status;
    std::memcpy(data, byte_cursor_ptr(cursor), count);
    cursor->position += count;
    return PJ_SUCCESS;
}

pj_status_t byte_cursor_write(byte_cursor* cursor, const void* data, size_t count)
{
    const pj_status_t status = check_copy(cursor, data, count);
    if (status != PJ_SUCCESS)
        return status;
    std::memcpy(byte_cursor_ptr(cursor), data, count);
    cursor->position += count;
    return PJ_SUCCESS;
}
