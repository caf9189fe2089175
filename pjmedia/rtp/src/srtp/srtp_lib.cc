/// Starts the SRTP library, and makes its sessions.

#include "srtp/srtp_lib.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <mutex>

#include <pj/log.h>
#include <pjmedia/errors.h>
#include <pjmedia/utils/srtp_error.h>

namespace {

// Wraps the few library calls that need a policy: starting the library, making a session for one
// direction, and adding a single stream to it. A suite travels as its index in SUITES, found once
// by name and then handed to the functions that build policies. Initialization has to succeed
// before any other session is made.
constexpr char SENDER[] = "srtp_lib.c";

struct crypto_suite {
    std::string_view name;
    void (*set_rtp_policy)(srtp_crypto_policy_t*);
};

/// Both protect RTCP with the long tag.
constexpr crypto_suite SUITES[] = {
    {PJMEDIA_SRTP_SUITE_80, srtp_crypto_policy_set_rtp_default},
    {PJMEDIA_SRTP_SUITE_32, srtp_crypto_policy_set_aes_cm_128_hmac_sha1_32},
};
// The library reads this many bytes through a bare pointer, for either suite.
static_assert(PJMEDIA_SRTP_KEY_LENGTH == SRTP_AES_ICM_128_KEY_LEN_WSALT);

// `suite` is not checked, so a -1 from srtp_lib_find_suite must not get here. The policy only
// points at `key`, which has to outlive it.
srtp_policy_t make_policy(int suite, const uint8_t* key)
{
    // Zeroing also ends the library's linked list of policies after this one.
    srtp_policy_t policy = {};
    SUITES[suite].set_rtp_policy(&policy.rtp);
    srtp_crypto_policy_set_rtcp_default(&policy.rtcp);
    policy.key = const_cast<uint8_t*>(key);  // only read
    return policy;
}

void forward_log(srtp_log_level_t level, const char* message, void*)
{
    if (level == srtp_log_level_error)
        pj_log_with_level("libsrtp", 0, "%s", message);
}

}  // namespace

pj_status_t pjmedia_srtp_init()
{
    static std::mutex mutex;
    static srtp_t standing_session = nullptr;
    const std::lock_guard lock(mutex);
    // A session that exists marks success. After a failure it is null again, so the next call
    // starts over.
    if (standing_session)
        return PJ_SUCCESS;

    // Installed first, so that errors during srtp_init are logged too.
    srtp_install_log_handler(forward_log, nullptr);
    srtp_err_status_t status = srtp_init();
    constexpr uint8_t UNUSED_KEY[PJMEDIA_SRTP_KEY_LENGTH] = {};
    if (status == srtp_err_status_ok)
        status = srtp_lib_create_session(&standing_session, 0, SRTP_OUTGOING, UNUSED_KEY, false);
    if (status == srtp_err_status_ok)
        return PJ_SUCCESS;
    PJ_LOG(1, SENDER, "Failed to initialize libsrtp: %s", pjmedia_srtp_strerror(status));
    standing_session = nullptr;
    srtp_shutdown();
    return PJMEDIA_SRTP_ERRNO_START + status;
}

int srtp_lib_find_suite(std::string_view name)
{
    const auto* suite = std::ranges::find(SUITES, name, &crypto_suite::name);
    return suite == std::end(SUITES) ? -1 : static_cast<int>(suite - SUITES);
}

srtp_err_status_t srtp_lib_create_session(srtp_t* session, int suite, srtp_direction direction, const uint8_t* key,
                                          bool allow_repeated_tx)
{
    srtp_policy_t policy = make_policy(suite, key);
    // A wildcard: the library makes a stream for each SSRC when its first packet comes.
    policy.ssrc.type = direction == SRTP_OUTGOING ? ssrc_any_outbound : ssrc_any_inbound;
    policy.allow_repeat_tx = allow_repeated_tx;
    return srtp_create(session, &policy);
}

srtp_err_status_t srtp_lib_add_stream(srtp_t session, int suite, const uint8_t* key, uint32_t ssrc)
{
    srtp_policy_t policy = make_policy(suite, key);
    policy.ssrc = {ssrc_specific, ssrc};
    return srtp_add_stream(session, &policy);
}
