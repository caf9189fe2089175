/// Keeps the parameter sets that came with a call, and chooses the one that holds.

#include <ko/voip_settings.h>

#include <algorithm>

#include <ko/jid.h>
#include <ko/voip_param_records.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

namespace {

// Holds a list of stored parameter sets and one active pointer each for audio and video calls,
// with the records in the store's pool. A set becomes active directly through
// store_raw_voip_params_for_role, or by store_multiple_voip_settings and then
// voip_settings_store_select. The second way makes `active` point into the list, which later
// writes have to respect. voip_settings_store_init comes first, as the storing functions refuse to
// work without a pool.
constexpr char SENDER[] = "ko_voip_params_internal";

/// Makes the record in an empty slot.
pj_status_t store_raw_voip_params(pj_pool_t* pool, const ko_voip_params& params, ko_voip_params** slot, bool overwrite)
{
    // A filled slot keeps its record and is overwritten in place, so other pointers to that record
    // see the new values.
    if (!*slot) {
        *slot = pj_pool_new<ko_voip_params>(pool);
        if (!*slot) {
            PJ_LOG(1, SENDER, "store_raw_voip_params, not enough memory");
            return PJ_ENOMEM;
        }
    } else if (!overwrite) {
        PJ_LOG(4, SENDER, "store_raw_voip_params, params already exists");
        return PJ_EEXISTS;
    }
    return voip_params_copy(pool, params, *slot);
}

}  // namespace

pj_status_t voip_settings_store_init(voip_settings_store* store, pj_pool_t* pool)
{
    if (!store || !pool)
        return pj_invalid_arg();
    *store = {.pool = pool};
    return PJ_SUCCESS;
}

const ko_voip_params* voip_settings_store_get_active(const voip_settings_store* store, bool video)
{
    if (!store) {
        pj_invalid_arg();
        return nullptr;
    }
    return store->active[video];
}

void voip_settings_store_clear(voip_settings_store* store, bool video)
{
    if (!store) {
        pj_invalid_arg();
        return;
    }
    // Only this kind of call loses its active set, while the list is emptied for both. The records
    // themselves stay in the pool, so the other kind's pointer still holds.
    store->active[video] = nullptr;
    std::ranges::fill(store->stored, nullptr);
    store->count = 0;
}

pj_status_t store_raw_voip_params_for_role(voip_settings_store* store, bool video, const ko_voip_params* params,
                                           bool overwrite)
{
    if (!store || !store->pool || !params)
        return pj_invalid_arg();

    // A selected record stays as it came: it may be in force for the other kind of call too.
    ko_voip_params* record = store->active[video];
    // An empty slot makes store_raw_voip_params create a new record. Without `overwrite` the
    // selected one stays in the slot and leads to PJ_EEXISTS.
    if (overwrite && std::ranges::count(store->stored, record))
        record = nullptr;

    const pj_status_t status = store_raw_voip_params(store->pool, *params, &record, overwrite);
    if (status == PJ_SUCCESS)
        store->active[video] = record;
    return status;
}

pj_status_t store_voip_params_of_peer(voip_settings_store* store, bool video, const ko_voip_params* params)
{
    const pj_status_t status = store_raw_voip_params_for_role(store, video, params, true);
    // Success means that `active` points to a record, so it can be marked.
    if (status == PJ_SUCCESS)
        store->active[video]->is_from_peer = true;
    return status;
}

pj_status_t store_multiple_voip_settings(voip_settings_store* store, const ko_voip_params* params, size_t count)
{
    if (!store || !store->pool || (!params && count > 0))
        return pj_invalid_arg();
    // Too many sets are refused as a whole, before any slot is written.
    if (count > KO_MAX_VOIP_SETTINGS)
        return pj_invalid_arg(PJ_ETOOMANY);

    for (size_t i = 0; i < count; i++) {
        const pj_status_t status = store_raw_voip_params(store->pool, params[i], &store->stored[i], true);
        if (status != PJ_SUCCESS) {
            PJ_LOG(1, SENDER, "Failed to handle multiple voip settings. %d at %zu", status, i);
            return status;
        }
        ko_voip_params& stored = *store->stored[i];
        // Made from the text in the stored copy; voip_settings_store_select compares against it.
        ko_jid_create_device_from_raw(store->pool, &stored.device_jid, stored.device_jid_text);
    }
    // Set last: after a failure part way the former count stays.
    store->count = count;
    return PJ_SUCCESS;
}

pj_status_t voip_settings_store_select(voip_settings_store* store, bool video, const ko_jid* device)
{
    if (!store)
        return pj_invalid_arg();
    if (store->count == 0) {
        PJ_LOG(2, SENDER, "cannot find any raw voip params");
        return PJ_ENOTFOUND;
    }

    ko_voip_params** const end = store->stored + store->count;
    ko_voip_params** const match = std::find_if(store->stored, end, [device](const ko_voip_params* params) {
        return device && params->device_jid && ko_jid_equal(params->device_jid, device);
    });
    // Without a device or a match the first set holds: of three sets for other devices, stored[0]
    // is taken. It exists because a count of 0 was turned away above.
    store->active[video] = match != end ? *match : store->stored[0];
    return PJ_SUCCESS;
}
