/// Reads and writes capabilities of devices as values of a declared kind.

#include <pjmedia/dev_cap_value.h>

#include <pj/status.h>

namespace {

using value_type = pjmedia_vid_dev_cap_value::value_type;

// Each public setter and getter names a kind and the member of the value that belongs to it, and
// leaves the work to one of the templates here. Setters store the kind beside the value, and
// getters hand a value out only if the stored kind is the one they ask for. So a record written as
// INT can't be read as BOOL, although both kinds keep their value in `as_int`. Null arguments end
// in `pj_invalid_arg` before the record is touched.
template <class T>
pj_status_t set(pjmedia_vid_dev_cap_value* record, pjmedia_vid_dev_cap_kind kind, T value_type::*member, const T& value)
{
    if (!record)
        return pj_invalid_arg();
    record->kind = kind;
    record->value.*member = value;
    return PJ_SUCCESS;
}

// Unlike `set`, this clears the whole record first, so nothing of an earlier value stays beside
// the new one.
template <class T>
pj_status_t set_alone(pjmedia_vid_dev_cap_value* record, pjmedia_vid_dev_cap_kind kind, T value_type::*member,
                      const T* value)
{
    if (!record || !value)
        return pj_invalid_arg();
    const T copy = *value;  // it may lie in the record itself
    *record = {};
    return set(record, kind, member, copy);
}

// On a null argument or another kind, `*value` keeps what it held.
template <class T>
pj_status_t get(const pjmedia_vid_dev_cap_value* record, pjmedia_vid_dev_cap_kind kind, T value_type::*member, T* value)
{
    if (!record || !value || record->kind != kind)
        return pj_invalid_arg();
    *value = record->value.*member;
    return PJ_SUCCESS;
}

}  // namespace

pj_status_t pjmedia_vid_dev_cap_value_set_int(pjmedia_vid_dev_cap_value* record, int32_t value)
{
    return set(record, PJMEDIA_CAP_VALUE_INT, &value_type::as_int, value);
}

pj_status_t pjmedia_vid_dev_cap_value_set_uint(pjmedia_vid_dev_cap_value* record, uint32_t value)
{
    return set(record, PJMEDIA_CAP_VALUE_UINT, &value_type::as_uint, value);
}

pj_status_t pjmedia_vid_dev_cap_value_set_double(pjmedia_vid_dev_cap_value* record, double value)
{
    return set(record, PJMEDIA_CAP_VALUE_DOUBLE, &value_type::as_double, value);
}

pj_status_t pjmedia_vid_dev_cap_value_set_bool(pjmedia_vid_dev_cap_value* record, bool value)
{
    // True is stored as 1 and false as 0.
    return set(record, PJMEDIA_CAP_VALUE_BOOL, &value_type::as_int, int32_t{value});
}

pj_status_t pjmedia_vid_dev_cap_value_set_record(pjmedia_vid_dev_cap_value* record, const pjmedia_format* value)
{
    return set_alone(record, PJMEDIA_CAP_VALUE_FORMAT, &value_type::as_format, value);
}

// `value` is the address of the pointer to store. The record takes the pointer itself, so a stored
// null is valid while a null `value` is refused.
pj_status_t pjmedia_vid_dev_cap_value_set_ptr(pjmedia_vid_dev_cap_value* record, void* const* value)
{
    return set_alone(record, PJMEDIA_CAP_VALUE_POINTER, &value_type::as_ptr, value);
}

pj_status_t pjmedia_vid_dev_cap_value_get_int(const pjmedia_vid_dev_cap_value* record, int32_t* value)
{
    return get(record, PJMEDIA_CAP_VALUE_INT, &value_type::as_int, value);
}

pj_status_t pjmedia_vid_dev_cap_value_get_double(const pjmedia_vid_dev_cap_value* record, double* value)
{
    return get(record, PJMEDIA_CAP_VALUE_DOUBLE, &value_type::as_double, value);
}

pj_status_t pjmedia_vid_dev_cap_value_get_bool(const pjmedia_vid_dev_cap_value* record, int32_t* value)
{
    return get(record, PJMEDIA_CAP_VALUE_BOOL, &value_type::as_int, value);
}

pj_status_t pjmedia_vid_dev_cap_value_get_record(const pjmedia_vid_dev_cap_value* record, pjmedia_format* value)
{
    return get(record, PJMEDIA_CAP_VALUE_FORMAT, &value_type::as_format, value);
}

pj_status_t pjmedia_vid_dev_cap_value_get_ptr(const pjmedia_vid_dev_cap_value* record, void** value)
{
    return get(record, PJMEDIA_CAP_VALUE_POINTER, &value_type::as_ptr, value);
}
