#pragma once

/// RTCP between the relay and one client, under a key that only the two have.

#include <map>
#include <vector>

#include "testing/relay/bytes.h"

struct srtp_ctx_t_;

/// The SSRC under which both ends of the channel report.
constexpr uint32_t REPORT_CHANNEL_SSRC = 1;

class report_channel {
public:
    /// Key and salt in one, 30 bytes.
    explicit report_channel(bytes key);
    ~report_channel();
    report_channel(const report_channel&) = delete;
    report_channel& operator=(const report_channel&) = delete;

    bytes protect(byte_view report);

private:
    bytes key_;
    srtp_ctx_t_* session_ = nullptr;
};

/// Finds out which packets of a client are missing.
class gap_finder {
public:
    /// The numbers between this packet and those before it, when some lack.
    std::vector<uint16_t> take(uint32_t ssrc, uint16_t number);

private:
    std::map<uint32_t, uint16_t> highest_;
};

/// Asks for packets of a stream again.
bytes write_nack(uint32_t ssrc, const std::vector<uint16_t>& missing);
