/// Transport-wide feedback.

#include <pj/log.h>
#include <pjmedia/transport_feedback_util.h>

// Runs the parser over the bare input, with room for 20 packets, and drops what it finds.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_log_func([](int, const char*, int) {});
    pjmedia_feedback_packet packets[20];
    uint32_t count = 0;
    tfb_times times;
    tfb_parse_rtcp({data, size}, packets, &count, &times);
    return 0;
}
