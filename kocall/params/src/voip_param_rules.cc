/// Finds the dynamic rules that hold, and applies what they change.

#include <ko/voip_param_rules.h>

#include <cstring>

#include <ko/ids.h>
#include <pj/status.h>

#include "voip_param_fill.h"
#include "voip_param_writer.h"

namespace {

using param_fields = std::span<const voip_param_descriptor>;

// The first rule to set a field wins, as long as the same evaluation is passed along: if one rule
// sets a field to 30 and a later one to 40, it stays 30. Callers thus apply rules in order of
// priority. The record must be the one that `fields` describes.
template <class RULE>
void apply_values(param_fields fields, std::span<const RULE> rules, size_t rule, void* params,
                  voip_param_evaluation* evaluation)
{
    // Marks the rule even if none of its items changes anything.
    evaluation->applied.set(rule);
    for (const voip_param_rule_item& item : std::span(rules[rule].items, rules[rule].item_count)) {
        // Checked before the index is used on the bits or the list; the rule's other items still
        // apply.
        if (item.index >= fields.size()) {
            pj_invalid_arg();
            continue;
        }
        // All bits set stand for "no value".
        if (ko_id_is_unset(item.value, item.size) || evaluation->written[item.index])
            continue;
        std::memcpy(static_cast<char*>(params) + fields[item.index].offset, item.value, item.size);
        // An item without a value doesn't get here, so a later rule can still set that field.
        evaluation->written.set(item.index);
    }
}

bool log_changes(param_fields fields, const void* before, const void* after)
{
    buffered_log_writer writer;
    writer.set_header("Dyn param updated");
    bool differs = false;
    for (const voip_param_descriptor& field : fields) {
        const char* old_value = static_cast<const char*>(before) + field.offset;
        const char* new_value = static_cast<const char*>(after) + field.offset;
        // Compares bytes, not values: 0.0 and -0.0 count as a change. Fields without a row in the
        // registry go unnoticed.
        if (std::memcmp(old_value, new_value, field.size) == 0)
            continue;
        differs = true;
        writer.append("(%s):", field.name);
        write_value(writer, field, old_value);
        writer.append(" -> ");
        write_value(writer, field, new_value);
        writer.append(";");
    }
    return differs;
}

template <class RULE>
void log_applied(std::span<const RULE> rules, const voip_param_evaluation& evaluation, const char* label)
{
    buffered_log_writer writer(3);
    writer.set_header("%s applied rule:", label);
    for (size_t i = 0; i < rules.size(); i++) {
        // Bits go by position, so the rules must be the same list, in the same order, as when they
        // were applied.
        if (!evaluation.applied[i])
            continue;
        writer.append("(%2zu):", i);
        write_rule(writer, rules[i]);
        writer.append("; ");
    }
}

}  // namespace

void rc_dyn_apply_rule_values(std::span<const rc_dyn_rule> rules, size_t rule, ko_rc_params* params,
                              voip_param_evaluation* evaluation)
{
    // Item indexes are places in this list, so it must match the kind of rule.
    apply_values(get_voip_param_registry()->rc, rules, rule, params, evaluation);
}

void vid_rc_dyn_apply_rule_values(std::span<const vid_rc_dyn_rule> rules, size_t rule, ko_vid_rc_params* params,
                                  voip_param_evaluation* evaluation)
{
    apply_values(get_voip_param_registry()->vid_rc, rules, rule, params, evaluation);
    // Runs after every rule, as values from several rules meet in one record. It can change fields
    // that this rule left alone, and doesn't mark them as written.
    bound_vid_rc_params(params);
}

bool rc_dyn_log_param_changes(const ko_rc_params& before, const ko_rc_params& after)
{
    return log_changes(get_voip_param_registry()->rc, &before, &after);
}

bool vid_rc_dyn_log_param_changes(const ko_vid_rc_params& before, const ko_vid_rc_params& after)
{
    return log_changes(get_voip_param_registry()->vid_rc, &before, &after);
}

void rc_dyn_log_applied_rules(std::span<const rc_dyn_rule> rules, const voip_param_evaluation& evaluation,
                              const char* label)
{
    log_applied(rules, evaluation, label);
}

void vid_rc_dyn_log_applied_rules(std::span<const vid_rc_dyn_rule> rules, const voip_param_evaluation& evaluation,
                                  const char* label)
{
    log_applied(rules, evaluation, label);
}
