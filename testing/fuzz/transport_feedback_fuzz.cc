#include <webrtc2016/transport_feedback.h>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    webrtc2016::transport_feedback feedback;
    feedback.parse(data, size);
    return 0;
}
