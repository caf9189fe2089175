/// Logs the parameters of a call, without its secrets.

#include <string>
#include <string_view>

#include <ko/voip_params.h>
#include <pj/log.h>

#include "voip_param_writer.h"

namespace {

// Writes the record to the log at level 4: the main fields bracketed by section, the rc and vid_rc
// defaults, a separator, an entry for each dynamic rule and last the two network condition texts.
// Descriptor tables from the registry drive the walk, giving names and offsets, so the code here
// names few fields itself. One writer gathers the fields and is flushed before its header changes;
// rules get a writer apiece.
constexpr char SENDER[] = "ko_voip_params_internal";

/// Whoever knows the numbers that scramble datagrams can read those.
bool is_secret(const voip_param_descriptor& field)
{
    const std::string_view name = field.name;
    return name == "p1" || name == "p2";
}

void write_fields(buffered_log_writer& writer, std::span<const voip_param_descriptor> fields, const void* record)
{
    for (const voip_param_descriptor& field : fields) {
        if (!is_secret(field))
            write_named_value(writer, field, static_cast<const char*>(record) + field.offset);
    }
}

/// The fields of each object of a parameter set between brackets.
void write_objects(buffered_log_writer& writer, std::span<const voip_param_descriptor> fields, const void* record)
{
    // Only neighbours with the same section are grouped, so a section whose fields lie apart in
    // the table would get several brackets.
    while (!fields.empty()) {
        const std::string_view section = fields.front().section;
        size_t count = 1;
        while (count < fields.size() && fields[count].section == section)
            count++;
        writer.append("%s: [", section.data());
        write_fields(writer, fields.first(count), record);
        writer.append("], ");
        fields = fields.subspan(count);
    }
}

template <class RULE>
void write_rules(std::span<const RULE> rules, const char* label, const char* name)
{
    for (size_t i = 0; i < rules.size(); i++) {
        // The writer sends its text when it goes out of scope, so each rule starts a new line
        // under its own header.
        buffered_log_writer writer;
        writer.set_header("%s - %s (%2zu/%2zu)", label, name, i, rules.size());
        write_rule(writer, rules[i]);
    }
}

void log_separator(const char* label)
{
    std::string line = std::string(label) + " : ";
    // This pads a short label and cuts a long one: 252 characters plus " : " make 255 and leave no
    // underscore.
    line.resize(255, '_');
    pj_log_with_level(SENDER, 4, "%s", line.c_str());
}

}  // namespace

void voip_params_dump(const char* label, const ko_voip_params& params)
{
    if (pj_log_get_level() < 4)
        return;
    const voip_param_registry* registry = get_voip_param_registry();
    const ko_media_params& media = params.media;

    buffered_log_writer writer;
    writer.set_header("%s", label);
    write_objects(writer, registry->main, &params);
    writer.flush();
    writer.set_header("%s - rc default: ", label);
    write_fields(writer, registry->rc, &media.rc);
    writer.flush();
    writer.set_header("%s - vid_rc default: ", label);
    write_fields(writer, registry->vid_rc, &media.vid_rc);
    writer.flush();

    log_separator(label);
    write_rules(std::span(media.rc_dyn, media.rc_dyn_count), label, "rc_dyn");
    write_rules(std::span(media.vid_rc_dyn, media.vid_rc_dyn_count), label, "vid_rc_dyn");

    // Passing null to "%s" is undefined in the printf family.
    const auto text = [](const char* json) { return json ? json : "(null)"; };
    PJ_LOG(4, SENDER, "%s (tx_net_cond_params_in_json): '%s'", label, text(params.tx_net_cond_params_in_json));
    PJ_LOG(4, SENDER, "%s (rx_net_cond_params_in_json): '%s'", label, text(params.rx_net_cond_params_in_json));
}
