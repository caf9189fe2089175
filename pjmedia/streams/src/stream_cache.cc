/// The packets that a stream has built.

#include "stream_cache.h"

#include <algorithm>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>

#include "seq_num_diff.h"

namespace {

// Keeps built packets in a fixed ring, so that they can be sent later, sent again or joined. The
// stream takes the current entry, builds in its buffer and then puts or commits it, which moves
// the index on to the oldest entry. Lookups walk back from that index or scan the whole ring, and
// return pointers into it, so an entry is good only until its turn comes again.
constexpr char SENDER[] = "stream_cache";

/// The packet before the current one is number 1.
stream_cache_entry& nth_newest(ko_stream_cache* cache, size_t number)
{
    // The size is added first to keep the unsigned subtraction from wrapping: with 8 entries and
    // index 2, number 3 is entry 7. Numbers run from 1 to the size, which is the current entry
    // itself.
    const size_t size = cache->entries.size();
    return cache->entries[(cache->index + size - number) % size];
}

void go_on(ko_stream_cache* cache)
{
    cache->index = (cache->index + 1) % cache->entries.size();
}

stream_cache_entry* find_resendable(ko_stream_cache* cache, uint16_t last_key_frame_seq, uint16_t wanted)
{
    for (stream_cache_entry& entry : cache->entries) {
        if (entry.length == 0 || static_cast<uint16_t>(entry.seq) != wanted)
            continue;
        // The distance copes with the wrap: after a key frame at 65530, number 5 is 11 ahead and
        // is returned, while 65520 is 10 back and is refused.
        if (seq_num_diff(last_key_frame_seq, wanted) >= 0)
            return &entry;
        PJ_LOG(4, SENDER, "RTCP NACK Request received, do not resend seq %d because last_keyframe_seq is %d", wanted,
               last_key_frame_seq);
    }
    return nullptr;
}

}  // namespace

pj_status_t ko_stream_cache_create(pj_pool_t* pool, uint32_t count, uint32_t entry_size, ko_stream_cache** out)
{
    // The bound leaves room for rounding up to a multiple of 8, as the capacity has 16 bits: 1001
    // becomes 1008, and 65528 stays.
    if (!pool || count == 0 || entry_size == 0 || entry_size > UINT16_MAX - 7 || !out)
        return pj_invalid_arg();
    entry_size = (entry_size + 7) & ~7U;
    auto* cache = pj_pool_new<ko_stream_cache>(pool);
    auto* entries = static_cast<stream_cache_entry*>(pj_pool_calloc(pool, count, sizeof(stream_cache_entry)));
    auto* buffers = static_cast<uint8_t*>(pj_pool_calloc(pool, count, entry_size));
    if (!cache || !entries || !buffers)
        return PJ_ENOMEM;
    cache->entries = {entries, count};
    for (size_t i = 0; i < count; i++) {
        entries[i] = {};
        entries[i].buf = buffers + i * entry_size;
        entries[i].capacity = static_cast<uint16_t>(entry_size);
    }
    if (const pj_status_t status = pj_mutex_create_simple(pool, "stream_cache", &cache->mutex))
        return status;
    PJ_LOG(4, SENDER, "ko_stream_cache_create %p, %u entries of %u bytes", static_cast<void*>(cache), count,
           entry_size);
    *out = cache;
    return PJ_SUCCESS;
}

void ko_stream_cache_destroy(ko_stream_cache* cache)
{
    // Clearing the mutex below makes a second call do nothing. The memory stays with the pool.
    if (!cache || !cache->mutex)
        return;
    PJ_LOG(4, SENDER, "ko_stream_cache_create destroying %p, mutex at %p", static_cast<void*>(cache),
           static_cast<void*>(cache->mutex));
    pj_mutex_destroy(cache->mutex);
    cache->mutex = nullptr;
}

stream_cache_entry* ko_stream_cache_get_current(ko_stream_cache* cache)
{
    stream_cache_entry& entry = cache->entries[cache->index];
    // The buffer is about to be overwritten. Length 0 hides the entry from the search for resends,
    // and the cleared flag stops the searches for audio.
    entry.length = 0;
    entry.is_valid = false;
    return &entry;
}

void ko_stream_cache_put(ko_stream_cache* cache, const stream_cache_packet& packet)
{
    // Assigns the base part only, so the entry keeps its buffer and capacity.
    static_cast<stream_cache_packet&>(cache->entries[cache->index]) = packet;
    go_on(cache);
}

stream_cache_entry* ko_stream_cache_commit_sent(ko_stream_cache* cache, uint16_t length, uint16_t rtp_seq,
                                                uint16_t frame_tag)
{
    // The packet stays not valid, which the audio searches require. The entry returned still holds
    // its old packet until it is fetched as the current one.
    ko_stream_cache_put(cache, {.length = length, .seq = rtp_seq, .sent = 1, .frame_tag = frame_tag});
    return &cache->entries[cache->index];
}

pj_status_t ko_stream_cache_get_nacked(ko_stream_cache* cache, uint16_t last_key_frame_seq,
                                       std::span<const uint16_t> wanted, std::span<stream_cache_entry*> out,
                                       size_t* count)
{
    *count = 0;
    pj_status_t status = PJ_SUCCESS;
    // A missing number does not end the search, so the others are still delivered. A full output
    // does, and its status replaces an earlier PJ_ENOTFOUND; the count holds in both cases.
    for (const uint16_t seq : wanted) {
        stream_cache_entry* entry = find_resendable(cache, last_key_frame_seq, seq);
        if (!entry)
            status = PJ_ENOTFOUND;
        else if (*count == out.size())
            return PJ_ETOOMANY;
        else
            out[(*count)++] = entry;
    }
    return status;
}

pj_status_t ko_stream_cache_get_unsent(ko_stream_cache* cache, uint32_t min_age_ms, std::span<stream_cache_entry*> out,
                                       size_t* count)
{
    pj_timestamp latest = pj_now();
    pj_timestamp_sub_msec(&latest, min_age_ms);

    size_t waiting = 0;
    size_t due = 0;  // they were captured in order: the oldest ones
    // Walks from the newest back to the first entry that was sent or is not valid; anything older
    // is not looked at.
    while (waiting < cache->entries.size()) {
        const stream_cache_entry& entry = nth_newest(cache, waiting + 1);
        if (entry.sent || !entry.is_valid)
            break;
        waiting++;
        due += entry.time.u64 <= latest.u64;
    }
    *count = std::min(due, out.size());
    // With five waiting packets aged 50, 40, 30, 20 and 10 ms and a minimum of 25, three are due:
    // the fifth, fourth and third newest, in that order. If the output is too small, it gets the
    // oldest.
    for (size_t i = 0; i < *count; i++)
        out[i] = &nth_newest(cache, waiting - i);
    return due > out.size() ? PJ_ETOOMANY : PJ_SUCCESS;
}

pj_status_t ko_stream_cache_acquire_opus_fec_pkts(ko_stream_cache* cache, uint32_t seq,
                                                  std::span<stream_cache_entry*> out, size_t* count)
{
    if (out.empty())
        return pj_invalid_arg();
    *count = 0;
    const size_t size = cache->entries.size();
    size_t newest = 1;
    // Skips packets later than the wanted one. The signed difference keeps the order right when
    // the 32-bit number wraps.
    while (newest <= size && nth_newest(cache, newest).is_valid &&
           static_cast<int32_t>(nth_newest(cache, newest).seq - seq) > 0)
        newest++;
    if (newest > size || !nth_newest(cache, newest).is_valid || nth_newest(cache, newest).seq != seq)
        return PJ_ENOTFOUND;

    // The first byte tells what kind of frames a packet has.
    const uint8_t kind = nth_newest(cache, newest).buf[0];
    size_t found = 1;
    // Goes back while numbers are adjacent and the kind is the same. With 18 to 22 in the ring, 20
    // wanted and room for three, the result is 18, 19, 20.
    while (found < out.size() && newest + found <= size) {
        const stream_cache_entry& before = nth_newest(cache, newest + found);
        if (!before.is_valid || before.seq != seq - found || before.buf[0] != kind)
            break;
        found++;
    }
    for (size_t i = 0; i < found; i++)
        out[i] = &nth_newest(cache, newest + found - 1 - i);
    *count = found;
    return PJ_SUCCESS;
}
