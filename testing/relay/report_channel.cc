/// RTCP between the relay and one client.

#include "testing/relay/report_channel.h"

#include <srtp2/srtp.h>

namespace {

/// At once: on a busy computer it takes longer than the first client waits for an answer.
const srtp_err_status_t started = srtp_init();

}  // namespace

report_channel::report_channel(bytes key) : key_(std::move(key))
{
    srtp_policy_t policy = {};
    srtp_crypto_policy_set_rtp_default(&policy.rtp);
    srtp_crypto_policy_set_rtcp_default(&policy.rtcp);
    policy.ssrc = {ssrc_specific, REPORT_CHANNEL_SSRC};
    policy.key = key_.data();
    if (started == srtp_err_status_ok)
        srtp_create(&session_, &policy);
}

report_channel::~report_channel()
{
    if (session_)
        srtp_dealloc(session_);
}

bytes report_channel::protect(byte_view report)
{
    bytes out(report.begin(), report.end());
    out.resize(report.size() + SRTP_MAX_TRAILER_LEN + 4);
    auto size = static_cast<int>(report.size());
    if (!session_ || srtp_protect_rtcp(session_, out.data(), &size) != srtp_err_status_ok)
        return {};
    out.resize(static_cast<size_t>(size));
    return out;
}

std::vector<uint16_t> gap_finder::take(uint32_t ssrc, uint16_t number)
{
    constexpr int16_t LARGEST_GAP = 50;  // more is a new start
    const auto [known, is_new] = highest_.try_emplace(ssrc, number);
    const auto ahead = static_cast<int16_t>(number - known->second);
    std::vector<uint16_t> missing;
    if (!is_new && ahead <= 0 && ahead > -LARGEST_GAP)
        return missing;  // late, or sent again
    for (int16_t i = 1; i < ahead && ahead <= LARGEST_GAP; i++)
        missing.push_back(static_cast<uint16_t>(known->second + i));
    known->second = number;
    return missing;
}

bytes write_nack(uint32_t ssrc, const std::vector<uint16_t>& missing)
{
    // Each entry names a packet, and with a bit each up to 16 that follow it.
    bytes entries;
    for (size_t i = 0; i < missing.size();) {
        const uint16_t first = missing[i];
        uint32_t others = 0;
        for (i++; i < missing.size() && static_cast<uint16_t>(missing[i] - first) <= 16; i++)
            others |= 1u << (static_cast<uint16_t>(missing[i] - first) - 1);
        append_number(&entries, first, 2);
        append_number(&entries, others, 2);
    }
    bytes out = {0x81, 205};
    append_number(&out, 2 + entries.size() / 4, 2);
    append_number(&out, REPORT_CHANNEL_SSRC, 4);
    append_number(&out, ssrc, 4);
    append(&out, entries);
    return out;
}
