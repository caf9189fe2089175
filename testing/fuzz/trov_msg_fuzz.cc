/// Media-control messages.

#include <vector>

#include <pj/log.h>

#include <pjmedia/ko_trov_msg.h>

// Reads one message from a copy of the input, which must live as long as the cursor pointing into
// it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_log_func([](int, const char*, int) {});
    std::vector<uint8_t> datagram(data, data + size);
    byte_cursor cursor;
    byte_cursor_init(&cursor, datagram.data(), size);
    trov_msg msg;
    ko_trov_msg_read(&cursor, &msg);
    return 0;
}
