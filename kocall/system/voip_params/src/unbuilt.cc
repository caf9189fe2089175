#include <ko/voip_param_set.h>

// What is declared but not built yet. Whoever builds one of these deletes its body here.

pj_status_t voip_params_read_text(pj_pool_t*, std::string_view, ko_voip_params*)
{
    return PJ_SUCCESS;
}

pj_status_t voip_params_read_compressed(pj_pool_t*, const void*, size_t, ko_voip_params*)
{
    return PJ_SUCCESS;
}
