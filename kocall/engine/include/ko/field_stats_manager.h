#pragma once

/// Hands a call's rows of statistics to the application: in large calls only a sample of them, and only the columns
/// that the service asked for. One manager for each call; the engine serialises its use.

#include <pj/types.h>

struct field_stats_manager;
struct field_stats_report;
struct ko_call_ctx;
struct ko_field_stats_params;

/// Makes a manager and puts it into the slot, in the place of one that is there.
pj_status_t field_stats_manager_create(const ko_field_stats_params& config, field_stats_manager** slot);
/// Destroys the manager in the slot, if there is one, and clears the slot.
void field_stats_manager_destroy(field_stats_manager** slot);

/// Raises KO_EVENT_FIELD_STATS_READY with the row. False when the sample leaves it out. Without a manager every row
/// goes out as it is.
bool field_stats_manager_send_row(const field_stats_manager* manager, ko_call_ctx* call_ctx,
                                  const field_stats_report& report);
