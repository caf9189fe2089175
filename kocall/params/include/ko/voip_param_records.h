#pragma once

/// Parameter records for those who keep them and hand them on. That takes no more than their name: what needs the
/// tables of ko/params is compiled anew for each change in them.

#include <memory>

#include <pj/types.h>

struct ko_voip_params;

/// What holds where nothing else was told.
const ko_voip_params& default_voip_params();

/// Copies a record, and the texts that it points at into the pool. The copy has no `device_jid`: that is for its keeper
/// to make. PJ_ENOMEM when memory is short.
pj_status_t voip_params_copy(pj_pool_t* pool, const ko_voip_params& params, ko_voip_params* copy);

struct voip_params_deleter {
    void operator()(ko_voip_params* params) const;
};
using owned_voip_params = std::unique_ptr<ko_voip_params, voip_params_deleter>;

/// A record with all defaults.
owned_voip_params make_voip_params();
