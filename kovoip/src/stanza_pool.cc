/// The pool in which a stanza lives on its way into the engine.

#include "stanza_pool.h"

#include <ko/engine.h>

std::shared_ptr<stanza_pool> stanza_pool::create(const char* name)
{
    pj_pool_t* pool = nullptr;
    if (ko_call_create_pool(&pool, name, 1000, 1000) != PJ_SUCCESS)
        return nullptr;
    return std::make_shared<stanza_pool>(pool);
}

stanza_pool::~stanza_pool()
{
    if (stanza_)
        ko_xmpp_element_wipe_data(stanza_);
    pj_pool_release(pool_);
}
