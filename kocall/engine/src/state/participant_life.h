#pragma once

/// Making and destroying the participants of a call.
///
/// Everything here runs under the stream mutex.

#include <ko/call_ctx.h>

pj_status_t group_call_create(pj_pool_t* pool, ko_call_ctx* ctx, ko_group_call** out);

/// `jid`, which may be none, brings the participant's devices and token. None when the user takes part already, or when
/// no slot is free.
ko_call_participant* ko_call_group_create_participant(ko_call_ctx* ctx, const ko_jid* device,
                                                      const ko_call_participant_jid* jid, ko_participant_state state);
/// Tears the participant's media down and wipes its keys. With `keep_record` the record stays in use: at the end of a
/// call it is still asked. KO_ECALL_NOT_ACTIVE when the call ended meanwhile: media workers may have to be waited for,
/// without the engine's mutexes. The caller stops then, for nothing of the call is left.
pj_status_t ko_call_group_destroy_participant(ko_call_ctx* ctx, ko_call_participant* participant, bool keep_record);

/// Makes the self participant when it is missing.
pj_status_t call_ensure_self_participant(ko_call_ctx* ctx);
/// `peer` may be none. Nothing happens when there are participants.
pj_status_t call_create_participants_for_1_to_1_call(ko_call_ctx* ctx, const ko_jid* peer_device,
                                                     const ko_call_participant_jid* peer);
pj_status_t call_create_participants_for_n_way_group_call(ko_call_ctx* ctx,
                                                          const ko_call_participant_jid* const* invitees, size_t count,
                                                          ko_participant_state state);
