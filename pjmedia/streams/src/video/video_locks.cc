/// The locks of video streams.

#include "video/video_stream.h"

std::recursive_mutex& video_rtcp_mutex()
{
    static std::recursive_mutex mutex;
    return mutex;
}
