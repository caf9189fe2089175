#pragma once

#include <span>

#include <ko/voip_param_registry.h>

#include "buffered_log_writer.h"

struct rc_dyn_rule;
struct vid_rc_dyn_rule;

/// Appends the value of a field that lies at `value`.
void write_value(buffered_log_writer& writer, const voip_param_descriptor& field, const void* value);
/// Appends "NAME: VALUE, ".
void write_named_value(buffered_log_writer& writer, const voip_param_descriptor& field, const void* value);

/// Appends a rule: its conditions, then the values that it sets.
void write_rule(buffered_log_writer& writer, const rc_dyn_rule& rule);
void write_rule(buffered_log_writer& writer, const vid_rc_dyn_rule& rule);
