/// Keeps the host's cryptographic services, and calls them.

#include <ko/callbacks.h>

#include <pj/status.h>
#include <pjlib-util/wipe.h>

namespace {

// One process-wide table: the setter overwrites it whole, and readers get its address, so a
// pointer fetched earlier shows the new services too.
foundation_callbacks registered;

}  // namespace

foundation_srtp_keys::~foundation_srtp_keys()
{
    // Wipes the whole array, whatever e2e_key_length says.
    pj_wipe(e2e_key, sizeof e2e_key);
    pj_wipe(p2p_key, sizeof p2p_key);
}

pj_status_t foundation_set_callbacks(const foundation_callbacks* callbacks)
{
    if (!callbacks)
        return pj_invalid_arg();
    registered = *callbacks;
    return PJ_SUCCESS;
}

const foundation_callbacks* foundation_get_callbacks()
{
    return &registered;
}
