/// Describes the fields of the parameter record, from the tables in ko/params.

#include <ko/voip_param_registry.h>

#include <algorithm>
#include <array>
#include <cstddef>

#include <ko/voip_param_rules.h>
#include <ko/voip_params.h>

namespace {

constexpr bool DYNAMIC = true;
constexpr bool FIXED = false;

/// A row of the tables as it stands there. Number 0: the field is not in the registry.
struct table_row {
    size_t number;
    voip_param_descriptor field;
};

template <class T>
consteval table_row row(size_t number, const char* key, voip_param_kind kind, bool dynamic, size_t offset,
                        const char* name)
{
    return {number,
            {.offset = static_cast<uint32_t>(offset),
             .size = sizeof(T),
             .dynamic = dynamic,
             .kind = kind,
             .key = key,
             .name = name}};
}

#define KO_PARAM(number, key, kind, change, field, ...) \
    row<ko_param::kind>(number, key, voip_param_kind::kind, change, offsetof(owner, field), #field),
#define KO_PARAM_IN(number, key, kind, change, record, field, ...) \
    row<ko_param::kind>(number, key, voip_param_kind::kind, change, offsetof(owner, record.field), #field),
#define KO_PARAM_SET KO_PARAM_IN
#define KO_PARAM_LAYOUT(...)

template <class RECORD>
struct fields_of {
    using owner = RECORD;
};

struct test_fields : fields_of<ko_voip_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/test.def>
    };
};

struct options_fields : fields_of<ko_voip_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/options.def>
    };
};

struct tp_fields : fields_of<ko_transport_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/tp.def>
    };
};

struct media_fields : fields_of<ko_media_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/media.def>
    };
};

struct traffic_shaper_fields : fields_of<ko_traffic_shaper_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/traffic_shaper.def>
    };
};

struct transport_splitter_fields : fields_of<ko_transport_splitter_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/transport_splitter.def>
    };
};

struct transport_srtp_fields : fields_of<ko_transport_srtp_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/transport_srtp.def>
    };
};

struct init_bwe_fields : fields_of<ko_init_bwe_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/init_bwe.def>
    };
};

struct history_based_bwe_fields : fields_of<ko_history_based_bwe_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/history_based_bwe.def>
    };
};

struct history_storage_fields : fields_of<ko_history_storage_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/history_storage.def>
    };
};

struct fs_fields : fields_of<ko_field_stats_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/fs.def>
    };
};

struct encode_fields : fields_of<ko_audio_encode_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/encode.def>
    };
};

struct decode_fields : fields_of<ko_audio_decode_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/decode.def>
    };
};

struct re_fields : fields_of<ko_relay_election_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/re.def>
    };
};

struct xor_cipher_fields : fields_of<ko_voip_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/xor_cipher.def>
    };
};

struct bwe_fields : fields_of<ko_bwe_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/bwe.def>
    };
};

struct sfu_fields : fields_of<ko_sfu_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/sfu.def>
    };
};

struct aec_fields : fields_of<ko_aec_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/aec.def>
    };
};

struct agc_fields : fields_of<ko_agc_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/agc.def>
    };
};

struct ns_fields : fields_of<ko_ns_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/ns.def>
    };
};

struct vid_driver_fields : fields_of<ko_vid_driver_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_driver.def>
    };
};

struct rc_fields : fields_of<ko_rc_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/rc.def>
    };
};

struct rc_dyn_conditions_fields : fields_of<ko_rc_dyn_conditions> {
    static constexpr table_row ROWS[] = {
#include <ko/params/rc_dyn_conditions.def>
    };
};

struct vid_rc_fields : fields_of<ko_vid_rc_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_rc.def>
    };
};

struct vid_rc_dyn_conditions_fields : fields_of<ko_vid_rc_dyn_conditions> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_rc_dyn_conditions.def>
    };
};

constexpr size_t MOST = 1500;

/// Puts the rows of one object, which may stand in several tables, behind those that are there, by their numbers.
template <size_t SIZE = MOST>
struct registry_table {
    std::array<voip_param_descriptor, SIZE> fields;
    size_t count = 0;

    /// Numbers that are missing or stand twice leave gaps.
    consteval bool is_gapless() const
    {
        return std::all_of(fields.begin(), fields.begin() + count, [](const auto& field) { return field.size > 0; });
    }

    template <class... FIELDS>
    consteval void add(const char* section, std::array<size_t, sizeof...(FIELDS)> offsets)
    {
        const size_t first = count;
        const size_t* offset = offsets.data();
        (add_rows(section, FIELDS::ROWS, first, *offset++), ...);
    }

    template <size_t ROWS>
    consteval void add_rows(const char* section, const table_row (&rows)[ROWS], size_t first, size_t offset)
    {
        for (const table_row& row : rows) {
            if (row.number == 0)
                continue;
            voip_param_descriptor& field = fields[first + row.number - 1];
            field = row.field;
            field.section = section;
            field.offset += static_cast<uint32_t>(offset);
            count++;
        }
    }
};

consteval auto main_table()
{
    registry_table table;
    table.add<test_fields>("test", {0});
    table.add<options_fields, media_fields, tp_fields>(
        "options", {0, offsetof(ko_voip_params, media), offsetof(ko_voip_params, media.tp)});
    table.add<traffic_shaper_fields>("traffic_shaper", {offsetof(ko_voip_params, media.traffic_shaper)});
    table.add<transport_splitter_fields>("transport_splitter", {offsetof(ko_voip_params, media.transport_splitter)});
    table.add<transport_srtp_fields>("transport_srtp", {offsetof(ko_voip_params, media.transport_srtp)});
    table.add<init_bwe_fields>("init_bwe", {offsetof(ko_voip_params, media.init_bwe)});
    table.add<history_based_bwe_fields>("history_based_bwe", {offsetof(ko_voip_params, history_based_bwe)});
    table.add<history_storage_fields>("history_storage", {offsetof(ko_voip_params, media.history_storage)});
    table.add<fs_fields>("fs", {offsetof(ko_voip_params, fs_config)});
    table.add<encode_fields>("encode", {offsetof(ko_voip_params, media.encode)});
    table.add<decode_fields>("decode", {offsetof(ko_voip_params, media.decode)});
    table.add<re_fields>("re", {offsetof(ko_voip_params, re)});
    table.add<xor_cipher_fields>("xor_cipher", {0});
    table.add<bwe_fields>("bwe", {offsetof(ko_voip_params, media.bwe)});
    table.add<sfu_fields>("sfu", {offsetof(ko_voip_params, media.sfu)});
    table.add<aec_fields>("aec", {offsetof(ko_voip_params, media.aec)});
    table.add<agc_fields>("agc", {offsetof(ko_voip_params, media.agc)});
    table.add<ns_fields>("ns", {offsetof(ko_voip_params, media.ns)});
    table.add<vid_driver_fields>("vid_driver", {offsetof(ko_voip_params, media.vid_driver)});
    return table;
}

template <class FIELDS>
consteval auto table_of(const char* section)
{
    registry_table table;
    table.add<FIELDS>(section, {0});
    return table;
}

/// With as many places as rows.
template <size_t SIZE>
consteval auto trimmed(const registry_table<>& table)
{
    registry_table<SIZE> result;
    std::copy_n(table.fields.begin(), SIZE, result.fields.begin());
    result.count = SIZE;
    return result;
}

// Dynamic rules name the fields that they set by their places.
#define TABLE(name, table)                               \
    constexpr auto name = trimmed<(table).count>(table); \
    static_assert(name.is_gapless(), "A new row has the next free number. Options, media and tp share theirs.")
TABLE(MAIN, main_table());
TABLE(RC, table_of<rc_fields>("rc"));
TABLE(RC_CONDITIONS, table_of<rc_dyn_conditions_fields>("rc"));
TABLE(VID_RC, table_of<vid_rc_fields>("vid_rc"));
TABLE(VID_RC_CONDITIONS, table_of<vid_rc_dyn_conditions_fields>("vid_rc"));
#undef TABLE

/// A rule has four bytes for a value.
consteval bool fit_rules(std::span<const voip_param_descriptor> fields)
{
    return std::ranges::all_of(fields, [](const auto& field) { return !field.dynamic || field.size <= 4; });
}
static_assert(fit_rules(RC.fields) && fit_rules(VID_RC.fields));
static_assert(std::max(RC.count, VID_RC.count) <= voip_param_evaluation().written.size());

constexpr voip_param_registry REGISTRY{.main = MAIN.fields,
                                       .rc = RC.fields,
                                       .rc_conditions = RC_CONDITIONS.fields,
                                       .vid_rc = VID_RC.fields,
                                       .vid_rc_conditions = VID_RC_CONDITIONS.fields};

}  // namespace

const voip_param_registry* get_voip_param_registry()
{
    return &REGISTRY;
}
