#include "binding_state.h"

#include <pj/pool.h>

queued_stanza::queued_stanza(queued_stanza&& other) noexcept
{
    *this = std::move(other);
}

queued_stanza& queued_stanza::operator=(queued_stanza&& other) noexcept
{
    std::swap(call_id, other.call_id);
    std::swap(target, other.target);
    std::swap(stanza, other.stanza);
    std::swap(pool, other.pool);
    return *this;
}

queued_stanza::~queued_stanza()
{
    if (stanza)
        ko_xmpp_element_wipe_data(stanza);
    pj_pool_safe_release(&pool);
}

kovoip_binding_state& binding_state()
{
    static kovoip_binding_state& state = *new kovoip_binding_state;
    return state;
}
