/// The parameter record: its life, its defaults and its copies.

#include <ko/voip_params.h>

#include <ko/voip_param_records.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>

namespace {

// Most of the record, worked out by the compiler. Constructed in place it would be some 1,300 stores in every file that
// makes one. Not const: the compiler would turn the copy into those stores again.
constinit ko_media_params media_defaults;

}  // namespace

ko_voip_params::ko_voip_params() : media(media_defaults) {}

const ko_voip_params& default_voip_params()
{
    static const ko_voip_params defaults;
    return defaults;
}

void voip_params_deleter::operator()(ko_voip_params* params) const
{
    delete params;
}

owned_voip_params make_voip_params()
{
    return owned_voip_params(new ko_voip_params);
}

pj_status_t voip_params_copy(pj_pool_t* pool, const ko_voip_params& params, ko_voip_params* copy)
{
    if (!pool || !copy)
        return pj_invalid_arg();

    *copy = params;
    copy->device_jid = nullptr;
    pj_status_t status = PJ_SUCCESS;
    for (const char** text : {&copy->tx_net_cond_params_in_json, &copy->rx_net_cond_params_in_json,
                              &copy->media.vid_rc.encoder_param.openh264.openh264_param_configs}) {
        pj_str_t copied;
        if (*text && !pj_strdup_with_null(pool, &copied, *text))
            status = PJ_ENOMEM;
        *text = copied.ptr;
    }
    return status;
}
