#pragma once

/// Descriptions of the parameter record's fields: where each lies, how it is kept, and what it is called in a parameter
/// set and in logs. Constant data of the process, made from the tables of ko/params.

#include <span>

#include <pj/types.h>

struct ko_voip_params;

/// How a value of a parameter set is read. ko/params/fields.h tells what each kind means.
enum class voip_param_kind : uint8_t {
    INT,
    UNSIGNED,
    BOOL,
    CODE,
    INT8,
    UINT8,
    INT16,
    UINT16,
    FLOAT,
    TEXT16,
    TEXT128,
    TEXT512,
    TEXT1024,
    INT_PAIR,
    FLOAT_PAIR,
    UNSIGNED_QUAD,
    CODEC_TYPE,
    CODEC_LIST,
    CODEC_IMPL,
    VIDEO_BWA,
};

struct voip_param_descriptor {
    uint32_t offset = 0;   ///< bytes from the start of the record that the table is about
    uint16_t size = 0;     ///< bytes
    bool dynamic = false;  ///< a dynamic rule may set the field
    voip_param_kind kind = voip_param_kind::INT;
    const char* section = "";  ///< the object of a parameter set that holds the key
    const char* key = "";      ///< empty: no key sets the field directly
    const char* name = "";     ///< of the field
};

/// Fields in the order in which keys are read. A dynamic rule names a parameter by its place in `rc` or `vid_rc`.
struct voip_param_registry {
    std::span<const voip_param_descriptor> main;               ///< in ko_voip_params, but for the next two
    std::span<const voip_param_descriptor> rc;                 ///< in ko_rc_params
    std::span<const voip_param_descriptor> rc_conditions;      ///< in ko_rc_dyn_conditions
    std::span<const voip_param_descriptor> vid_rc;             ///< in ko_vid_rc_params
    std::span<const voip_param_descriptor> vid_rc_conditions;  ///< in ko_vid_rc_dyn_conditions
};

const voip_param_registry* get_voip_param_registry();

/// Logs all that a record holds, at level 4. The label tells which it is.
void voip_params_dump(const char* label, const ko_voip_params& params);
