#pragma once

/// The packets that were asked for again, for as long as an answer may come.
///
/// Its stream guards it.

#include <span>

#include <pj/types.h>

struct nack_req_history {
    struct request {
        uint32_t seq = 0;
        pj_timestamp time = {};
        pj_timestamp earliest_answer = {};
        pj_timestamp deadline = {};
    };
    std::span<request> requests;  ///< a ring
    size_t first = 0;             ///< the oldest
    size_t count = 0;
};

pj_status_t nack_req_history_create(pj_pool_t* pool, uint32_t capacity, nack_req_history** out);
/// The answer may take `wait_us`, at least a quarter of a second. `rtt_us` is how long answers took last; 0: not known.
/// PJ_ETOOSMALL when too many answers are awaited.
pj_status_t nack_req_history_add(nack_req_history* history, uint32_t seq, const pj_timestamp& now, uint32_t rtt_us,
                                 int32_t wait_us);
/// Whether that packet was asked for. Without an output: and whether it can be the answer already, or is only late.
bool nack_req_history_find(nack_req_history* history, uint32_t seq, pj_timestamp* request_time);
