#pragma once

/// The receive-side estimators of bandwidth; bwe.h tells how they are used. Their records stay in the pool that they
/// are made from, also after their destroy operation.

#include <pj/types.h>

struct ko_bwe_params;
struct rbwe;

/// For a call between two: goes by the RTP timestamps of the peer's streams. `sampling_frequency`, in Hz, is what they
/// are brought to. Estimates only with the parameter `bwe_impl` at 2.
rbwe* webrtc_bwe_create(pj_pool_t* pool, uint32_t sampling_frequency, const ko_bwe_params& params);

/// For the way from the server of a group call, and for feedback about sent packets: goes by the times of each packet,
/// whatever stream it belongs to. Never estimates below `min` bps.
rbwe* webrtc_bwe_local_create(pj_pool_t* pool, uint32_t min, const ko_bwe_params& params);
