/// Lists of video codecs.

#include "kocall/engine/src/records/video_codecs.h"

// Parses the input as a list and, only if that succeeds, writes it back into 64 characters.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    vid_codec_caps caps;
    char text[64];
    if (vid_codec_list_parse({reinterpret_cast<const char*>(data), size}, &caps) == PJ_SUCCESS)
        vid_codec_list_to_text(caps, true, text, sizeof text);
    return 0;
}
