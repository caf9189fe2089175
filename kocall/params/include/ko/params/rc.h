#pragma once

#include <ko/params/fields.h>

struct ko_rc_params {
    bool low_data_usage = false;  ///< the user's choice
#include <ko/params/rc.def>
};
