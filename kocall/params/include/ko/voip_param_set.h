#pragma once

/// Reading of the parameter sets that the service sends with a call: JSON texts, plain or compressed.

#include <string_view>

#include <pj/types.h>

struct ko_voip_params;

/// Fills a record that holds the defaults. What the set doesn't tell, or tells in a way that can't be read, keeps its
/// default. Texts that the record points at go into the pool.
///
/// PJ_EINVAL when the text as a whole can't be read: the record then has all defaults, and a call can go on with them.
pj_status_t voip_params_read_text(pj_pool_t* pool, std::string_view text, ko_voip_params* params);

/// The same for a set that came compressed, with a zlib or gzip header. PJ_EINVAL also when it is damaged, or larger
/// than sets may be.
pj_status_t voip_params_read_compressed(pj_pool_t* pool, const void* data, size_t size, ko_voip_params* params);
