#pragma once

/// Dynamic rules: other values for "rc" and "vid_rc" while their conditions hold.
///
/// Look at the conditions one by one: between them lie gaps that hold anything.

#include <ko/params/fields.h>

/// A condition of a rule that is not asked for has all its bits set.
constexpr float KO_PARAM_UNSET_REAL = std::bit_cast<float>(0xFFFFFFFF);

struct ko_congestion_thresholds {
    int32_t cond_congestion_abs_rtt_thr = 0;
    int32_t cond_congestion_no_rtcp_thr = 0;
    int32_t cond_congestion_no_init_rtt_thr = 0;
    int32_t cond_congestion_no_data_thr = 0;
};

struct ko_rc_dyn_conditions {
#include <ko/params/rc_dyn_conditions.def>
};

struct ko_vid_rc_dyn_conditions {
#include <ko/params/vid_rc_dyn_conditions.def>
};

/// One value that a rule sets.
struct voip_param_rule_item {
    uint16_t index = 0;  ///< the field's number in its table, minus 1
    uint8_t size = 0;    ///< bytes of the field, 1 to 4
    uint8_t value[4] = {};
};

constexpr size_t KO_MAX_RULE_ITEMS = 16;
constexpr size_t KO_MAX_RC_DYN_RULES = 64;
constexpr size_t KO_MAX_VID_RC_DYN_RULES = 128;

struct rc_dyn_rule {
    ko_rc_dyn_conditions conds;
    voip_param_rule_item items[KO_MAX_RULE_ITEMS];
    uint8_t item_count = 0;
};

struct vid_rc_dyn_rule {
    ko_vid_rc_dyn_conditions conds;
    voip_param_rule_item items[KO_MAX_RULE_ITEMS];
    uint8_t item_count = 0;
};
