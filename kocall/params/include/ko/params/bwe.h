#pragma once

#include <ko/params/fields.h>
#include <ko/params/sender_bwe.h>

struct ko_bwe_params {
    bool reset_bwe_on_stream_active = false;  ///< the switch of audio or of video calls, whichever is in force
    ko_sender_bwe_params sender_bwe_params;
#include <ko/params/bwe.def>
};
