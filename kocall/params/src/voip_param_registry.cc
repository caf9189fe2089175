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
// Same value as FIXED, so a descriptor doesn't tell the two apart. The word itself still matters,
// because the macros below paste it into the name of another macro.
constexpr bool UNREAD = false;

/// A row of the tables as it stands there. Number 0: the field is not in the registry.
struct table_row {
    size_t number;
    voip_param_descriptor field;
};

// The size comes from the type that belongs to the kind, not from the field, so kind and field
// have to agree in the tables. The section is left out here, since a row doesn't know its object;
// field_list::add fills it in.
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

#undef KO_PARAM
#undef KO_PARAM_IN
#undef KO_PARAM_SET
#undef KO_PARAM_LAYOUT
// OFFSET and owner are looked up in the struct that includes the table, so one macro serves all of
// them. A row of tp_table, for example, gets the offset of media.tp in ko_voip_params plus the
// offset of its field in ko_transport_params. The comma at the end makes each row an element of
// ROWS.
#define KO_PARAM_ROW(number, key, kind, use, place, field) \
    row<ko_param::kind>(number, key, voip_param_kind::kind, use, OFFSET + offsetof(owner, place), #field),
// Only the place goes through the macro chosen by the use; the name that is logged stays the plain
// field.
#define KO_PARAM(number, key, kind, use, field, ...) KO_PARAM_ROW(number, key, kind, use, KO_PARAM_##use(field), field)
// The record is part of the place but not of the name, so equal field names in two records look
// the same in a log.
#define KO_PARAM_IN(number, key, kind, use, record, field, ...) \
    KO_PARAM_ROW(number, key, kind, use, record.KO_PARAM_##use(field), field)
// Here the use decides only whether the row is dynamic; the place is always the field itself.
#define KO_PARAM_SET(number, key, kind, use, record, field, ...) \
    KO_PARAM_ROW(number, key, kind, use, record.field, field)
// Expands to nothing, so such lines in a table add no row.
#define KO_PARAM_LAYOUT(...)

/// The record that a table makes, and where it lies in the one that the registry describes.
template <class RECORD, size_t PLACE = 0>
struct table_of {
    using owner = RECORD;
    // Counted from the start of the record that is handed in with the registry's list, not from
    // the nearest enclosing record. It is 0 when the table's owner is that record.
    static constexpr size_t OFFSET = PLACE;
};

struct test_table : table_of<ko_voip_params> {
    // The included rows set the length of the array. A table without any row would not compile, as
    // an array of unknown bound can't have an empty initializer.
    static constexpr table_row ROWS[] = {
#include <ko/params/test.def>
    };
};

struct options_table : table_of<ko_voip_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/options.def>
    };
};

struct tp_table : table_of<ko_transport_params, offsetof(ko_voip_params, media.tp)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/tp.def>
    };
};

// Lies inside the record of tp_table, yet its place is given from ko_voip_params, because offsets
// of nested tables are not added up.
struct socket_table : table_of<ko_socket_params, offsetof(ko_voip_params, media.tp.ko_asock_cfg)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/socket.def>
    };
};

struct media_table : table_of<ko_media_params, offsetof(ko_voip_params, media)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/media.def>
    };
};

struct rtcp_table : table_of<ko_rtcp_params, offsetof(ko_voip_params, media.rtcp)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/rtcp.def>
    };
};

struct aqs_table : table_of<ko_aqs_params, offsetof(ko_voip_params, media.aqs_config)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/aqs.def>
    };
};

struct audio_level_history_table
    : table_of<ko_audio_level_history_params, offsetof(ko_voip_params, media.audio_level_history_param)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/audio_level_history.def>
    };
};

struct traffic_shaper_table : table_of<ko_traffic_shaper_params, offsetof(ko_voip_params, media.traffic_shaper)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/traffic_shaper.def>
    };
};

struct transport_splitter_table
    : table_of<ko_transport_splitter_params, offsetof(ko_voip_params, media.transport_splitter)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/transport_splitter.def>
    };
};

struct transport_srtp_table : table_of<ko_transport_srtp_params, offsetof(ko_voip_params, media.transport_srtp)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/transport_srtp.def>
    };
};

struct init_bwe_table : table_of<ko_init_bwe_params, offsetof(ko_voip_params, media.init_bwe)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/init_bwe.def>
    };
};

// Lies directly in ko_voip_params and not under media like most of its neighbours.
struct history_based_bwe_table : table_of<ko_history_based_bwe_params, offsetof(ko_voip_params, history_based_bwe)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/history_based_bwe.def>
    };
};

struct history_storage_table : table_of<ko_history_storage_params, offsetof(ko_voip_params, media.history_storage)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/history_storage.def>
    };
};

struct fs_table : table_of<ko_field_stats_params, offsetof(ko_voip_params, fs_config)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/fs.def>
    };
};

struct encode_table : table_of<ko_audio_encode_params, offsetof(ko_voip_params, media.encode)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/encode.def>
    };
};

struct decode_table : table_of<ko_audio_decode_params, offsetof(ko_voip_params, media.decode)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/decode.def>
    };
};

struct re_table : table_of<ko_relay_election_params, offsetof(ko_voip_params, re)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/re.def>
    };
};

// Has the whole record as its owner, so its rows name their places from the top.
struct xor_cipher_table : table_of<ko_voip_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/xor_cipher.def>
    };
};

struct bwe_table : table_of<ko_bwe_params, offsetof(ko_voip_params, media.bwe)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/bwe.def>
    };
};

// A part of the record of bwe_table. Both go into one object and so share one run of numbers.
struct sender_bwe_table : table_of<ko_sender_bwe_params, offsetof(ko_voip_params, media.bwe.sender_bwe_params)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/sender_bwe.def>
    };
};

struct sfu_table : table_of<ko_sfu_params, offsetof(ko_voip_params, media.sfu)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/sfu.def>
    };
};

struct media_control_table : table_of<ko_media_control_params, offsetof(ko_voip_params, media.sfu.mcs_params)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/media_control.def>
    };
};

struct aec_table : table_of<ko_aec_params, offsetof(ko_voip_params, media.aec)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/aec.def>
    };
};

struct agc_table : table_of<ko_agc_params, offsetof(ko_voip_params, media.agc)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/agc.def>
    };
};

struct ns_table : table_of<ko_ns_params, offsetof(ko_voip_params, media.ns)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/ns.def>
    };
};

struct vid_driver_table : table_of<ko_vid_driver_params, offsetof(ko_voip_params, media.vid_driver)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_driver.def>
    };
};

// From here on the offsets count from a rate control record of its own, not from ko_voip_params.
// Using them with a pointer to the main record would hit the wrong bytes.
struct rc_table : table_of<ko_rc_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/rc.def>
    };
};

// The conditions have their own record and list, so their numbers are independent of those in
// rc_table.
struct rc_dyn_conditions_table : table_of<ko_rc_dyn_conditions> {
    static constexpr table_row ROWS[] = {
#include <ko/params/rc_dyn_conditions.def>
    };
};

struct vid_rc_table : table_of<ko_vid_rc_params> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_rc.def>
    };
};

// This and the next tables describe parts of ko_vid_rc_params, and their rows are numbered
// together with those of vid_rc_table.
struct vid_codec_table : table_of<ko_vid_codec_params, offsetof(ko_vid_rc_params, common_param)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_codec.def>
    };
};

struct vid_decoder_table : table_of<ko_vid_decoder_params, offsetof(ko_vid_rc_params, decoder_param)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_decoder.def>
    };
};

struct vid_encoder_table : table_of<ko_vid_encoder_params, offsetof(ko_vid_rc_params, encoder_param)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_encoder.def>
    };
};

struct vid_stream_table : table_of<ko_vid_stream_params, offsetof(ko_vid_rc_params, strm_param)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_stream.def>
    };
};

// Two levels down, inside the record of vid_stream_table.
struct fast_ramp_table : table_of<ko_fast_ramp_params, offsetof(ko_vid_rc_params, strm_param.fr)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/fast_ramp.def>
    };
};

struct loss_history_table : table_of<ko_plrh_config, offsetof(ko_vid_rc_params, plrh_config)> {
    static constexpr table_row ROWS[] = {
#include <ko/params/loss_history.def>
    };
};

struct vid_rc_dyn_conditions_table : table_of<ko_vid_rc_dyn_conditions> {
    static constexpr table_row ROWS[] = {
#include <ko/params/vid_rc_dyn_conditions.def>
    };
};

/// Of an object's rows: the first number between 1 and their count that none has. 0 when each has its own.
template <class... TABLES>
consteval size_t missing_number()
{
    // One place more than there are rows, because numbers start at 1. Place 0 takes the rows
    // without a number and is never looked at.
    std::array<bool, (std::size(TABLES::ROWS) + ...) + 1> taken = {};
    size_t count = 0;
    const auto take = [&](const table_row& row) {
        // Rows with number 0 don't count, so they leave no gap to be filled.
        count += row.number > 0;
        // A number beyond the array is not noted but has been counted, so it shows up as a gap
        // below.
        if (row.number < taken.size())
            taken[row.number] = true;
    };
    (std::ranges::for_each(TABLES::ROWS, take), ...);
    // With as many numbers as places, a duplicate or a number that is too high must leave a gap.
    // Numbers 1, 2, 2 give a count of 3 and the result 3; numbers 1, 2, 4 give 3 as well.
    for (size_t number = 1; number <= count; number++) {
        if (!taken[number])
            return number;
    }
    return 0;
}

// Room while the lists are being built. More fields than this stop the build, since an index past
// the end is no constant expression.
constexpr size_t MOST_FIELDS = 1500;

// Only the first `count` places hold fields; trimmed() drops the rest.
template <size_t SIZE = MOST_FIELDS>
struct field_list {
    std::array<voip_param_descriptor, SIZE> fields;
    size_t count = 0;

    /// Adds the rows of an object, which may stand in several tables, by their numbers.
    template <class... TABLES>
    consteval void add(const char* section)
    {
        // Numbers without gaps or duplicates are what lets add_row use them as places: every place
        // from `first` up to the new count is filled exactly once.
        static_assert(missing_number<TABLES...>() == 0,
                      "A new row gets the next free number of its object, which the note below tells");
        // Taken before any row is added, because add_row raises the count while it still needs the
        // old one.
        const size_t first = count;
        const auto add_row = [&](const table_row& row) {
            if (row.number == 0)
                return;
            // The number decides the place, not the order of the rows, so a row can move within
            // its object's tables without changing its index. With 10 fields before this object,
            // number 3 goes to place 12.
            fields[first + row.number - 1] = row.field;
            // Has to follow the line above, which overwrites the whole descriptor.
            fields[first + row.number - 1].section = section;
            count++;
        };
        (std::ranges::for_each(TABLES::ROWS, add_row), ...);
    }
};

consteval auto main_fields()
{
    field_list list;
    list.add<test_table>("test");
    // All tables of an object must be in one call. Their numbers form a single run, and split over
    // two calls each part would have to start at 1 again.
    list.add<options_table, media_table, rtcp_table, aqs_table, audio_level_history_table, tp_table, socket_table>(
        "options");
    list.add<traffic_shaper_table>("traffic_shaper");
    list.add<transport_splitter_table>("transport_splitter");
    list.add<transport_srtp_table>("transport_srtp");
    list.add<init_bwe_table>("init_bwe");
    list.add<history_based_bwe_table>("history_based_bwe");
    list.add<history_storage_table>("history_storage");
    list.add<fs_table>("fs");
    list.add<encode_table>("encode");
    list.add<decode_table>("decode");
    list.add<re_table>("re");
    list.add<xor_cipher_table>("xor_cipher");
    list.add<bwe_table, sender_bwe_table>("bwe");
    list.add<sfu_table, media_control_table>("sfu");
    list.add<aec_table>("aec");
    list.add<agc_table>("agc");
    list.add<ns_table>("ns");
    list.add<vid_driver_table>("vid_driver");
    return list;
}

// For a list with a single object, so a field's place is its number less 1.
template <class... TABLES>
consteval auto fields_of(const char* section)
{
    field_list list;
    list.add<TABLES...>(section);
    return list;
}

/// With as many places as rows.
template <size_t SIZE>
consteval auto trimmed(const field_list<>& list)
{
    // SIZE must not exceed the fields in the list. Callers pass the list's own count, so no
    // unfilled place is copied.
    field_list<SIZE> result;
    std::copy_n(list.fields.begin(), SIZE, result.fields.begin());
    result.count = SIZE;
    return result;
}

// Dynamic rules name the fields that they set by their places.
#define TRIMMED(...) trimmed<(__VA_ARGS__).count>(__VA_ARGS__)
// The list is built twice, once for its count and once for its fields: the size is a template
// argument, and a function parameter can't supply that, not even in a consteval function.
constexpr auto MAIN = TRIMMED(main_fields());
// A rule that sets field number 5 carries index 4. Giving a row another number therefore makes
// existing rules set a different field.
constexpr auto RC = TRIMMED(fields_of<rc_table>("rc"));
constexpr auto RC_CONDITIONS = TRIMMED(fields_of<rc_dyn_conditions_table>("rc"));
// All seven tables share one run of numbers, so a new row in any of them takes the next number
// after the highest of them all.
constexpr auto VID_RC = TRIMMED(fields_of<vid_rc_table, vid_codec_table, vid_decoder_table, vid_encoder_table,
                                          vid_stream_table, fast_ramp_table, loss_history_table>("vid_rc"));
constexpr auto VID_RC_CONDITIONS = TRIMMED(fields_of<vid_rc_dyn_conditions_table>("vid_rc"));
#undef TRIMMED

/// A rule has four bytes for a value.
consteval bool fit_rules(std::span<const voip_param_descriptor> fields)
{
    // Fixed fields may be larger, as no rule is meant to set them.
    return std::ranges::all_of(fields, [](const auto& field) { return !field.dynamic || field.size <= 4; });
}
// Only these two lists are checked, because rules write to their fields; the lists of conditions
// are not written through apply_values().
static_assert(fit_rules(RC.fields) && fit_rules(VID_RC.fields));
// An evaluation keeps one bit for each field and serves both lists, so the longer one has to fit.
static_assert(std::max(RC.count, VID_RC.count) <= voip_param_evaluation().written.size());

// The spans point into the constants above, which have static storage, so they stay valid for as
// long as the program runs.
constexpr voip_param_registry REGISTRY{.main = MAIN.fields,
                                       .rc = RC.fields,
                                       .rc_conditions = RC_CONDITIONS.fields,
                                       .vid_rc = VID_RC.fields,
                                       .vid_rc_conditions = VID_RC_CONDITIONS.fields};

}  // namespace

const voip_param_registry* get_voip_param_registry()
{
    // Never null, and ready before any code runs, since all of it is built at compile time.
    // Threads can read it without a lock.
    return &REGISTRY;
}
