/// The way from a call's context to its media.

#include <pjmedia/call_media_state.h>

#include <ko/system_context.h>
#include <ko/voip_params.h>

// Leads from a call's context to its media state and parameters. What the context returns is
// dereferenced unchecked, so a call must exist; the narrower records are references into those of
// params_of().
call_media_state& media_of(ko_system_context* context)
{
    return *ko_system_context_get_call_media(context);
}

const ko_media_params& params_of(ko_system_context* context)
{
    return ko_system_context_get_voip_params(context)->media;
}

const ko_sfu_params& sfu_params_of(ko_system_context* context)
{
    return params_of(context).sfu;
}

const ko_init_bwe_params& init_bwe_params_of(ko_system_context* context)
{
    return params_of(context).init_bwe;
}
