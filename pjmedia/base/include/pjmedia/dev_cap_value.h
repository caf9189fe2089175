#pragma once

/// One value of a declared kind: in such records the capabilities of devices are read and written.

#include <pjmedia/format.h>

enum pjmedia_vid_dev_cap_kind : int32_t {
    PJMEDIA_CAP_VALUE_INT = 1,
    PJMEDIA_CAP_VALUE_UINT = 2,
    PJMEDIA_CAP_VALUE_DOUBLE = 3,
    PJMEDIA_CAP_VALUE_BOOL = 4,
    PJMEDIA_CAP_VALUE_FORMAT = 6,
    PJMEDIA_CAP_VALUE_POINTER = 7,
};

struct pjmedia_vid_dev_cap_value {
    int32_t kind = 0;  ///< pjmedia_vid_dev_cap_kind
    union value_type {
        int32_t as_int;  ///< also a bool, 0 or 1
        uint32_t as_uint;
        double as_double;
        void* as_ptr;
        pjmedia_format as_format;

        value_type() : as_format() {}
    } value;
};

// The first four leave the rest of the record as it is; the last two empty it first.

pj_status_t pjmedia_vid_dev_cap_value_set_int(pjmedia_vid_dev_cap_value* record, int32_t value);
pj_status_t pjmedia_vid_dev_cap_value_set_uint(pjmedia_vid_dev_cap_value* record, uint32_t value);
pj_status_t pjmedia_vid_dev_cap_value_set_double(pjmedia_vid_dev_cap_value* record, double value);
pj_status_t pjmedia_vid_dev_cap_value_set_bool(pjmedia_vid_dev_cap_value* record, bool value);
pj_status_t pjmedia_vid_dev_cap_value_set_record(pjmedia_vid_dev_cap_value* record, const pjmedia_format* value);
pj_status_t pjmedia_vid_dev_cap_value_set_ptr(pjmedia_vid_dev_cap_value* record, void* const* value);

// PJ_EINVAL when the record holds another kind; `value` stays as it is then.

pj_status_t pjmedia_vid_dev_cap_value_get_int(const pjmedia_vid_dev_cap_value* record, int32_t* value);
pj_status_t pjmedia_vid_dev_cap_value_get_double(const pjmedia_vid_dev_cap_value* record, double* value);
pj_status_t pjmedia_vid_dev_cap_value_get_bool(const pjmedia_vid_dev_cap_value* record, int32_t* value);
pj_status_t pjmedia_vid_dev_cap_value_get_record(const pjmedia_vid_dev_cap_value* record, pjmedia_format* value);
pj_status_t pjmedia_vid_dev_cap_value_get_ptr(const pjmedia_vid_dev_cap_value* record, void** value);
