#pragma once

/// Dynamic rules at work.
///
/// A rate control tests the conditions of the rules in their order, time and again. Those that hold change its own copy
/// of the parameters; then it logs what became of them.

#include <bitset>
#include <span>

#include <ko/params/dyn_rules.h>

struct ko_rc_params;
struct ko_vid_rc_params;

/// What the rules have done so far. Each evaluation begins with a new one.
struct voip_param_evaluation {
    std::bitset<KO_MAX_VID_RC_DYN_RULES> applied;  ///< rules, by their places
    std::bitset<512> written;                      ///< parameters, by their places in the registry
};

/// Writes the values of a rule that holds. The first rule that sets a parameter decides.
void rc_dyn_apply_rule_values(std::span<const rc_dyn_rule> rules, size_t rule, ko_rc_params* params,
                              voip_param_evaluation* evaluation);
void vid_rc_dyn_apply_rule_values(std::span<const vid_rc_dyn_rule> rules, size_t rule, ko_vid_rc_params* params,
                                  voip_param_evaluation* evaluation);

/// True when any parameter differs. Logs those.
bool rc_dyn_log_param_changes(const ko_rc_params& before, const ko_rc_params& after);
bool vid_rc_dyn_log_param_changes(const ko_vid_rc_params& before, const ko_vid_rc_params& after);

/// Logs the rules that were applied, with their conditions. The label tells whose they are.
void rc_dyn_log_applied_rules(std::span<const rc_dyn_rule> rules, const voip_param_evaluation& evaluation,
                              const char* label);
void vid_rc_dyn_log_applied_rules(std::span<const vid_rc_dyn_rule> rules, const voip_param_evaluation& evaluation,
                                  const char* label);
