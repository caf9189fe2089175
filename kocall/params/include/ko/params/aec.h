/*
 * Echo cancelling settings: the table's rows behind one field declared by hand.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_aec_params {
    int32_t aecm_echo_mode = 5;
#include <ko/params/aec.def>
};
