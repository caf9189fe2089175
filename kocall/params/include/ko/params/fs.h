/*
 * Settings that compare member by member, so a new row joins the comparison by itself.
 */
#pragma once

#include <ko/params/fields.h>

struct ko_field_stats_params {
    bool operator==(const ko_field_stats_params&) const = default;
#include <ko/params/fs.def>
};
