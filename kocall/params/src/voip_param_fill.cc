/// Fills the parameter record from a set.

#include "voip_param_fill.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include <ko/voip_param_registry.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/string.h>

#include "voip_param_reader.h"

namespace {

constexpr char SENDER[] = "ko_voip_param_filler";

using param_fields = std::span<const voip_param_descriptor>;

/// As the service writes it: many fields of different sections have the same name.
std::string name_in_set(const voip_param_descriptor& field)
{
    return std::string(field.section) + "." + field.key;
}

/// Reads the field's key into the record that the field lies in.
void fill_field(const voip_param_descriptor& field, const voip_param_node& object, void* record)
{
    const voip_param_node& value = object.member(field.key);
    if (!value.is_empty())
        convert_voip_param(field.kind, value, static_cast<char*>(record) + field.offset, name_in_set(field).c_str());
}

void fill_fields(param_fields fields, const voip_param_node& object, void* record)
{
    for (const voip_param_descriptor& field : fields)
        if (*field.key)
            fill_field(field, object, record);
}

/// All objects but "rc" and "vid_rc".
void fill_main_fields(const voip_param_node& root, ko_voip_params* params)
{
    param_fields fields = get_voip_param_registry()->main;
    while (!fields.empty()) {
        const std::string_view section = fields.front().section;
        const auto end =
            std::ranges::find_if(fields, [&](const voip_param_descriptor& field) { return field.section != section; });
        const size_t count = end - fields.begin();
        fill_fields(fields.first(count), root.member(section), params);
        fields = fields.subspan(count);
    }
}

/// A text of any length. An object in its place makes it empty.
void copy_text(pj_pool_t* pool, const voip_param_node& value, const char** text)
{
    if (value.is_empty())
        return;
    pj_str_t copy;
    pj_strdup2_with_null(pool, &copy, value.text().c_str());
    *text = copy.ptr;
}

/// Unpacks a table that comes as one number, its first entry in the lowest bits.
template <class T>
void read_packed_table(const voip_param_node& options, const char* key, int entry_bits, T unit, std::span<T> table)
{
    uint32_t packed = 0;
    if (!convert_voip_param(voip_param_kind::UNSIGNED, options.member(key), &packed, key))
        return;
    for (T& entry : table) {
        entry = static_cast<T>(packed & ((1U << entry_bits) - 1)) * unit;
        packed >>= entry_bits;
    }
}

void read_net_health_tables(const voip_param_node& options, ko_transport_params* tp)
{
    // Bounds tell "poor" (3) and what is better; the states below need none.
    const auto bounds = [](auto& table) { return std::span(table).template subspan<3>(); };

    read_packed_table<float>(options, "net_health_max_ping_loss_1_packed", 8, 1 / 256.0f,
                             bounds(tp->net_health_max_ping_loss_1));
    read_packed_table<float>(options, "net_health_max_ping_loss_2_packed", 8, 1 / 256.0f,
                             bounds(tp->net_health_max_ping_loss_2));
    read_packed_table<int32_t>(options, "net_health_max_ping_latency_1_packed", 8, 8,
                               bounds(tp->net_health_max_ping_latency_1));
    read_packed_table<int32_t>(options, "net_health_max_ping_latency_2_packed", 8, 8,
                               bounds(tp->net_health_max_ping_latency_2));
    read_packed_table<uint32_t>(options, "net_health_stay_time_ms_packed", 4, 512, tp->net_health_stay_time_ms);
}

/// A smaller factor would hardly ever follow the measured value. 0 switches smoothing off.
void bound_smoothing_factor(float* alpha)
{
    if (*alpha != 0)
        *alpha = std::fmax(*alpha, 0.01f);  // also when it is not a number
}

/// What the service sends never hangs a call, silences it or takes the memory of its application. The limits lie where
/// no sensible setting comes.
void bound_numbers(ko_voip_params* params)
{
    constexpr uint32_t MOST_BINDS = 10;
    constexpr uint32_t MOST_CACHED_PACKETS = 2000;
    constexpr uint16_t LEAST_STREAMS = 2;  // the own microphone, and somebody
    constexpr int32_t LEAST_BITRATE = 6000;
    constexpr uint32_t MOST_PREFETCH_MS = 1500;  // of the two seconds that a voice may wait

    ko_media_params& media = params->media;
    for (ko_relay_bind_params& binds : params->re.relay_bind_params)
        binds.num_binds_in_a_burst = std::min(binds.num_binds_in_a_burst, MOST_BINDS);
    media.tp.tx_cache_size_pkts = std::min(media.tp.tx_cache_size_pkts, MOST_CACHED_PACKETS);
    media.max_streams_to_mix_grp_call = std::max(media.max_streams_to_mix_grp_call, LEAST_STREAMS);
    media.jb.jb_prefetch_delay = std::min(media.jb.jb_prefetch_delay, MOST_PREFETCH_MS);
    for (int32_t* bitrate : {&media.encode.bitrate, &media.encode.min_bitrate})
        if (*bitrate > 0)  // else it isn't set
            *bitrate = std::max(*bitrate, LEAST_BITRATE);
    bound_vid_rc_params(&media.vid_rc);
}

/// Brings the fields of "sfu" in line with each other.
void reconcile_sfu_params(const voip_param_node& object, ko_sfu_params* sfu)
{
    bool reserve_trov = true;
    convert_voip_param(voip_param_kind::BOOL, object.member("reserve_trov_in_vid_enc_mtu"), &reserve_trov, nullptr);
    sfu->reserve_trov_in_vid_enc_mtu = sfu->enable_trov_sfu && reserve_trov;
    sfu->enable_trov_sfu_simulcast = sfu->enable_trov_sfu && sfu->enable_trov_sfu_simulcast;

    auto& disabling = sfu->brc_params.video_bwa_params.video_disabling_params;
    disabling.enable_uplink_video_disabling |= disabling.enable_downlink_video_disabling;

    sfu->rx_pkt_cache_capacity =
        std::max({sfu->rx_pkt_cache_capacity, sfu->probation_min_sequential, sfu->min_passive_rx_pkt_to_flip});
}

// ---- echo cancelling ----

enum echo_canceller : int32_t {
    EC_NONE = 0,
    EC_AECM = 5,
    EC_AEC = 6,
    EC_AEC_V3 = 7,
    EC_AECM_M89 = 8,
};

int32_t echo_canceller_of(const std::string& algorithm)
{
    constexpr struct {
        std::string_view name;
        echo_canceller type;
    } ALGORITHMS[] = {{"aecm", EC_AECM}, {"aecm_m89", EC_AECM_M89}, {"aec", EC_AEC}, {"aec_v3", EC_AEC_V3}};

    const auto found = std::ranges::find(ALGORITHMS, algorithm, [](const auto& known) { return known.name; });
    if (found == std::end(ALGORITHMS)) {
        PJ_LOG(1, SENDER, "unrecognized aec algorithm: %s; defaulting to none", algorithm.c_str());
        return EC_NONE;
    }
    if (found->type == EC_AECM || found->type == EC_AECM_M89) {
        pj_invalid_arg();
        PJ_LOG(1, SENDER, "webrtc %s aecm is selected but is not supported.", found->type == EC_AECM ? "v2" : "m89");
        return EC_NONE;
    }
    return found->type;
}

/// Echo cancelling that goes on and off by itself goes off at no larger value than it goes on at.
void read_off_threshold(const voip_param_node& object, const char* key, uint32_t on_threshold, int32_t* off_threshold)
{
    int32_t threshold = 0;
    if (convert_voip_param(voip_param_kind::INT, object.member(key), &threshold, key) &&
        (on_threshold == 0 || std::cmp_greater_equal(on_threshold, threshold)))
        *off_threshold = threshold;
}

void fill_aec_params(const voip_param_node& object, ko_aec_params* aec)
{
    const std::string& algorithm = object.member("algorithm").text();
    if (!algorithm.empty())
        aec->ec_type = echo_canceller_of(algorithm);
    if (aec->ec_type == EC_AEC)
        convert_voip_param(voip_param_kind::CODE, object.member("mode"), &aec->aec_nlp_mode, "aec_nlp_mode");

    read_off_threshold(object, "ec_off_threshold_sw_only", aec->echo_on_threshold_sw_only,
                       &aec->echo_off_threshold_sw_only);
    read_off_threshold(object, "ec_off_threshold", aec->echo_on_threshold, &aec->echo_off_threshold);

    if (aec->ec_type == EC_NONE)
        return;
    aec->enable = 1;
    if (aec->echo_on_threshold > 0)
        PJ_LOG(3, SENDER, "echo kSoftwareOnDemand with threshold set to %d", aec->echo_on_threshold);
    else
        PJ_LOG(3, SENDER, "echo software aec kSoftwareEnabled");
}

/// The newer gain control and noise suppression can't be had; whoever asks for them gets the others.
void refuse_webrtc_m89(const char* what, uint8_t* use_webrtc_m89)
{
    if (*use_webrtc_m89 != 1)
        return;
    *use_webrtc_m89 = 0;
    PJ_LOG(1, SENDER, "%s : webrtc m89 aecm is selected but is not supported.", what);
}

// ---- rules ----

/// Adds a value that the rule sets. Those beyond the limit are dropped.
template <class RULE>
void add_rule_item(const voip_param_descriptor& param, size_t place, const voip_param_node& element, RULE* rule)
{
    alignas(4) uint8_t value[4] = {};
    const voip_param_node& text = element.member(param.key);
    if (text.is_empty() || !convert_voip_param(param.kind, text, value, name_in_set(param).c_str()))
        return;
    if (rule->item_count == KO_MAX_RULE_ITEMS) {
        pj_invalid_arg();
        return;
    }
    voip_param_rule_item& item = rule->items[rule->item_count++];
    item.index = static_cast<uint16_t>(place);
    item.size = static_cast<uint8_t>(param.size);
    std::ranges::copy(value, item.value);
}

/// Finds fields by their keys: a rule has few of the many that it may have.
class field_index {
public:
    explicit field_index(param_fields fields)
    {
        for (const voip_param_descriptor& field : fields)
            by_key_.push_back(&field);
        std::ranges::sort(by_key_, {}, key_of);
    }

    /// The fields whose keys the element has, in the order of their table.
    std::set<const voip_param_descriptor*> find_keys_of(const voip_param_node& element) const
    {
        std::set<const voip_param_descriptor*> found;
        for (const voip_param_node& member : element.members()) {
            const auto fields = std::ranges::equal_range(by_key_, member.key(), {}, key_of);
            found.insert(fields.begin(), fields.end());
        }
        return found;
    }

private:
    static std::string_view key_of(const voip_param_descriptor* field) { return field->key; }

    std::vector<const voip_param_descriptor*> by_key_;
};

template <class RULE, size_t MAX_RULES>
uint8_t fill_rules(const voip_param_deserializer& set, const char* key, param_fields conditions, param_fields params,
                   RULE (&rules)[MAX_RULES])
{
    const size_t count = std::min(set.member_count(key), MAX_RULES);
    if (count == 0)
        return 0;

    const field_index condition_index(conditions);
    const field_index param_index(params);
    for (size_t i = 0; i < count; i++) {
        const voip_param_node& element = set.member(key, i);
        for (const voip_param_descriptor* condition : condition_index.find_keys_of(element))
            fill_field(*condition, element, &rules[i].conds);
        for (const voip_param_descriptor* param : param_index.find_keys_of(element))
            if (param->dynamic)
                add_rule_item(*param, param - params.data(), element, &rules[i]);
    }
    return static_cast<uint8_t>(count);
}

}  // namespace

void bound_vid_rc_params(ko_vid_rc_params* params)
{
    constexpr uint32_t MOST_PACKETS = 2000;
    constexpr uint32_t MOST_PACKETS_WANTED = 16;
    uint32_t& capacity = params->strm_param.vid_strm_max_packet_count;
    capacity = std::min(capacity, MOST_PACKETS);
    uint32_t& least = params->encoder_param.min_packets_per_frame;
    least = std::min(least, MOST_PACKETS_WANTED);
}

void fill_voip_params(pj_pool_t* pool, const voip_param_deserializer& set, ko_voip_params* params)
{
    const voip_param_registry& registry = *get_voip_param_registry();
    ko_media_params& media = params->media;

    fill_main_fields(set, params);

    const voip_param_node& options = set.member("options");
    read_net_health_tables(options, &media.tp);
    copy_text(pool, options.member("tx_net_cond_params_in_json"), &params->tx_net_cond_params_in_json);
    copy_text(pool, options.member("rx_net_cond_params_in_json"), &params->rx_net_cond_params_in_json);
    bound_smoothing_factor(&media.rtcp.rtt_min_ema_alpha);
    bound_smoothing_factor(&media.sfu.mcs_params.rtt_min_ema_alpha);
    reconcile_sfu_params(set.member("sfu"), &media.sfu);
    fill_aec_params(set.member("aec"), &media.aec);
    refuse_webrtc_m89("AGC", &media.agc.use_webrtc_m89);
    refuse_webrtc_m89("NS", &media.ns.use_webrtc_m89);

    fill_fields(registry.rc, set.member("rc"), &media.rc);
    const voip_param_node& vid_rc = set.member("vid_rc");
    fill_fields(registry.vid_rc, vid_rc, &media.vid_rc);
    copy_text(pool, vid_rc.member("openh264_param_configs"),
              &media.vid_rc.encoder_param.openh264.openh264_param_configs);
    bound_numbers(params);

    media.rc_dyn_count = fill_rules(set, "rc_dyn", registry.rc_conditions, registry.rc, media.rc_dyn);
    media.vid_rc_dyn_count =
        fill_rules(set, "vid_rc_dyn", registry.vid_rc_conditions, registry.vid_rc, media.vid_rc_dyn);
}
