/// Sets up the channel between a call and its relay.

#include <algorithm>

#include <ko/call_status.h>
#include <ko/params/sfu.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/media_api.h>
#include <pjmedia/transport_srtp.h>

namespace {

constexpr char SENDER[] = "media_api";
constexpr char SIGNALING_SENDER[] = "ko_call_signaling";

bool has_master_key(const call_media_state& media)
{
    if (media.hbh_keys.master_key_len == sizeof media.hbh_keys.master_key)
        return true;
    PJ_LOG(4, SENDER, "HBH master key is not set yet, create_and_setup_hbh_srtp skipped");
    return false;
}

pj_status_t attach_session(call_media_state* media)
{
    const pj_status_t status = create_and_attach_hbh_srtp_rtcp_session(media->transport_top, &media->hbh_relay);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error creating and attaching hbh srtp rtcp: %d", status);
    return status;
}

pj_status_t replace_keys(call_media_state* media, bool outgoing)
{
    if (const pj_status_t status = derive_hbh_srtp_key(&media->hbh_keys)) {
        PJ_LOG(1, SENDER, "Error while derive srtp key for hbh srtp reset: %d", status);
        return status;
    }
    const pj_status_t status = pjmedia_transport_srtp_reset_contexts_for_hbh_srtcp(
        media->transport_srtp, hbh_srtp_crypto_setting_init(media->hbh_keys), true, outgoing);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error while reset hbh srtp contexts: %d", status);
    return status;
}

void log_elapsed(const char* operation, const pj_timestamp& start)
{
    PJ_LOG(4, SENDER, "%s elapsed %u ms", operation, pj_msec_since(start));
}

}  // namespace

bool take_relay_key(ko_system_context* context, std::span<const uint8_t> key)
{
    ko_hbh_keys& keys = media_of(context).hbh_keys;
    constexpr size_t SALT_SIZE = sizeof keys.master_salt;
    constexpr size_t KEY_SIZE = sizeof keys.master_key;
    if (key.size() != SALT_SIZE + KEY_SIZE) {
        pj_wipe(&keys, sizeof keys);
        return true;
    }
    const auto salt = key.first<SALT_SIZE>();
    const auto master = key.last<KEY_SIZE>();
    bool is_same = true;
    if (keys.master_key_len > 0) {
        PJ_LOG(4, SIGNALING_SENDER, "copy_relay_info: hbh master key has been received before");
        is_same = std::ranges::equal(salt, keys.master_salt) && std::ranges::equal(master, keys.master_key);
        PJ_LOG(4, SIGNALING_SENDER, "copy_relay_info: the hbh key is %s", is_same ? "the same" : "inconsistent");
    }
    std::ranges::copy(salt, keys.master_salt);
    std::ranges::copy(master, keys.master_key);
    keys.master_salt_len = SALT_SIZE;
    keys.master_key_len = KEY_SIZE;
    return is_same;
}

pj_status_t create_and_setup_hbh_srtp(ko_system_context* context)
{
    const ko_stream_mutex_guard lock;
    const ko_call_info_view call = call_info_of(context);
    if (call.is_idle || ko_system_context_is_call_ending(context))
        return KO_ECALL_NOT_ACTIVE;
    const pj_timestamp start = pj_now();
    PJ_LOG(4, SENDER, "create_and_setup_hbh_srtp Enter");
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!has_master_key(*media))
        return PJ_SUCCESS;
    pj_status_t status = create_srtp_context_for_hbh_srtcp(media->transport_srtp, &media->hbh_keys);
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "Error while creating srtp context for hbh srtp: %d", status);
    else
        status = attach_session(media);
    log_elapsed("create_and_setup_hbh_srtp", start);
    return status;
}

pj_status_t recreate_and_setup_hbh_srtp(ko_system_context* context)
{
    PJ_LOG(4, SENDER, "recreate_and_setup_hbh_srtp Enter");
    if (!ko_system_context_get_call_ctx(context))
        return PJ_EINVAL;
    const ko_stream_mutex_guard lock;
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!media->transport_srtp || ko_system_context_is_call_ending(context)) {
        PJ_LOG(4, SENDER, "recreate_and_setup_hbh_srtp skipped %s",
               media->transport_srtp ? "on call ending" : "if transport_srtp is not created");
        return PJ_EIGNORED;
    }
    if (!has_master_key(*media))
        return PJ_SUCCESS;
    const pj_timestamp start = pj_now();
    pj_status_t status = replace_keys(media, sfu_params_of(context).reset_hbh_tx_srtp);
    if (status == PJ_SUCCESS)
        status = attach_session(media);
    log_elapsed("recreate_and_setup_hbh_srtp", start);
    return status;
}
