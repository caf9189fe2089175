/*
 * Keeps a copy of the sampling parameters in a heap object that the caller's slot owns. Creating
 * replaces what the slot held; destroying sets it to null, so a second destroy does nothing.
 */
#include <ko/field_stats_manager.h>

#include <pj/log.h>
#include <pj/status.h>

struct field_stats_manager {
    ko_field_stats_params config;
};

pj_status_t field_stats_manager_create(const ko_field_stats_params& config, field_stats_manager** slot)
{
    if (!slot)
        return pj_invalid_arg(PJ_EINVALIDOP);

    // Reads the slot and frees an earlier manager, so the slot must start as null.
    field_stats_manager_destroy(slot);
    PJ_LOG(3, "field_stats_manager",
           "Creating field_stats_manager with config: participants %d, self_sampling: %d, peer_sampling: %d, "
           "ids_to_sample: %s",
           config.min_connected_participants, config.self_row_sampling_rate, config.peer_row_sampling_rate,
           config.allowed_column_ids_csv);
    *slot = new field_stats_manager{.config = config};
    return PJ_SUCCESS;
}

void field_stats_manager_destroy(field_stats_manager** slot)
{
    if (!slot || !*slot)
        return;
    PJ_LOG(3, "field_stats_manager", "Destroying field_stats_manager");
    delete *slot;
    *slot = nullptr;
}
