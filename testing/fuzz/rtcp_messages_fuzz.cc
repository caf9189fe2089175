/// Messages inside RTCP.

#include <algorithm>
#include <vector>

#include <pj/big_endian.h>
#include <pj/log.h>
#include <pj/sync.h>
#include <pjmedia/rtcp.h>

#include "testing/test_pool.h"

/// Protocol-buffer messages inside RTCP. The first byte chooses the kind.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    // At most 999 bytes of message remain, which makes a packet of at most 1020 bytes.
    if (size == 0 || size > 1000)
        return 0;
    pj_log_set_log_func([](int, const char*, int) {});
    static test_pool pool;
    static pjmedia_rtcp_sender sender;
    static pjmedia_rtcp_session session;
    session.name = "fuzz";
    session.sender = &sender;
    // The session outlives the input, so its lock is made only once.
    if (!session.lock)
        pj_mutex_create_simple(pool, "relay", &session.lock);

    const size_t message_size = size - 1;
    // Rounded up to whole words, as RTCP counts its length in them: a message of 5 bytes gives 24,
    // the last one a zero.
    std::vector<uint8_t> packet((18 + message_size + 3) / 4 * 4);
    packet[0] = 0x8F;
    packet[1] = 206;
    write_be16(&packet[2], static_cast<uint16_t>(packet.size() / 4 - 1));
    std::copy_n(data[0] & 1 ? "SBWA" : "PRST", 4, &packet[12]);
    // Counts the message alone, without the zeros that fill the last word.
    write_be16(&packet[16], static_cast<uint16_t>(message_size));
    std::copy_n(data + 1, message_size, packet.data() + 18);
    pjmedia_rtcp_parse_compound(&session, packet.data(), packet.size(), false, true, 0);
    return 0;
}
