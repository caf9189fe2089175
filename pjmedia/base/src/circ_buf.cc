/// A circular buffer of samples.

#include <pjmedia/circ_buf.h>

#include <algorithm>

#include <pj/pool.h>
#include <pj/status.h>

namespace {

/// The place of the sample `offset` behind the eldest; `offset` is at most the capacity.
int16_t* place_of(const pjmedia_circ_buf* buf, uint32_t offset)
{
    // Samples from `start` to the end of the storage; an offset at or past that count goes on at
    // the front. With capacity 8 and `start` at index 6, `until_end` is 2: offset 1 is index 7,
    // offset 3 is index 1.
    const uint32_t until_end = buf->capacity - static_cast<uint32_t>(buf->start - buf->buf);
    return offset < until_end ? buf->start + offset : buf->buf + (offset - until_end);
}

/// How many of `count` samples lie between the place and the end of the storage.
uint32_t before_wrap(const pjmedia_circ_buf* buf, const int16_t* place, uint32_t count)
{
    return std::min(count, static_cast<uint32_t>(buf->buf + buf->capacity - place));
}

}  // namespace

pj_status_t pjmedia_circ_buf_create(pj_pool_t* pool, uint32_t capacity, pjmedia_circ_buf** out)
{
    if (!pool || capacity == 0 || !out)
        return pj_invalid_arg();

    auto* samples = static_cast<int16_t*>(pj_pool_calloc(pool, capacity, sizeof(int16_t)));
    auto* buf = pj_pool_new<pjmedia_circ_buf>(pool, samples, capacity, samples);
    if (!samples || !buf)
        return PJ_ENOMEM;
    *out = buf;
    return PJ_SUCCESS;
}

void pjmedia_circ_buf_reset(pjmedia_circ_buf* buf)
{
    buf->start = buf->buf;
    buf->len = 0;
}

pj_status_t pjmedia_circ_buf_write(pjmedia_circ_buf* buf, const int16_t* samples, uint32_t count)
{
    // Compared with the free space, as the sum `len + count` could wrap in 32 bits. A write that
    // doesn't fit stores nothing.
    if (count > buf->capacity - buf->len)
        return PJ_ETOOBIG;

    int16_t* const place = place_of(buf, buf->len);
    const uint32_t first = before_wrap(buf, place, count);
    std::copy_n(samples, first, place);
    std::copy_n(samples + first, count - first, buf->buf);
    buf->len += count;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_circ_buf_read(pjmedia_circ_buf* buf, int16_t* samples, uint32_t count)
{
    if (const pj_status_t status = pjmedia_circ_buf_copy(buf, 0, samples, count))
        return status;
    // After a successful copy `count` is at most `len`. A refused one leaves the buffer as it was.
    return pjmedia_circ_buf_adv_read_ptr(buf, count);
}

pj_status_t pjmedia_circ_buf_copy(const pjmedia_circ_buf* buf, uint32_t offset, int16_t* samples, uint32_t count)
{
    // `count` is tested first so that `len - count` can't wrap below zero. With 5 samples stored
    // and a count of 3, the offsets 0 to 2 pass.
    if (count > buf->len || offset > buf->len - count)
        return PJ_ETOOBIG;

    const int16_t* const place = place_of(buf, offset);
    const uint32_t first = before_wrap(buf, place, count);
    std::copy_n(place, first, samples);
    std::copy_n(buf->buf, count - first, samples + first);
    return PJ_SUCCESS;
}

pj_status_t pjmedia_circ_buf_adv_read_ptr(pjmedia_circ_buf* buf, uint32_t count)
{
    // Skipping more than is stored is no error. The reset also moves `start` to the front, so that
    // the next write lies in one piece.
    if (count >= buf->len) {
        pjmedia_circ_buf_reset(buf);
        return PJ_SUCCESS;
    }
    buf->start = place_of(buf, count);
    buf->len -= count;
    return PJ_SUCCESS;
}

pj_status_t pjmedia_circ_buf_pack_buffer(pjmedia_circ_buf* buf)
{
    if (buf->start == buf->buf)
        return PJ_SUCCESS;
    if (buf->len == buf->capacity)
        return PJ_ETOOBIG;
    // Turns the whole storage, not just the stored samples: the eldest lands at index 0 and the
    // wrapped ones follow it in order.
    std::rotate(buf->buf, buf->start, buf->buf + buf->capacity);
    buf->start = buf->buf;
    return PJ_SUCCESS;
}

void pjmedia_circ_buf_get_read_regions(const pjmedia_circ_buf* buf, pjmedia_circ_buf_region* first,
                                       pjmedia_circ_buf_region* second)
{
    *first = {buf->start, before_wrap(buf, buf->start, buf->len)};
    *second = {buf->buf, buf->len - first->count};
}
