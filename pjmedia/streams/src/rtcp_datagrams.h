#pragma once

/// RTCP that a stream sends at once.

#include <cstddef>
#include <cstdint>
#include <span>

#include <pj/log.h>
#include <pj/status.h>

constexpr size_t MAX_RTCP_DATAGRAM = 1420;

/// Collects packets in up to two datagrams: reports about many peers leave no room for the rest.
class rtcp_datagrams {
public:
    /// `sender` stands in front of log lines.
    explicit rtcp_datagrams(const char* sender) : sender_(sender) {}

    /// `build` writes into a buffer, and tells the size.
    template <class Build>
    void add(const char* what, Build build)
    {
        pj_status_t status = append(build);
        if (status == PJ_ETOOSMALL && sizes_[current_] > 0 && current_ == 0) {
            current_++;
            status = append(build);
        }
        if (status != PJ_SUCCESS && status != PJ_EIGNORED)
            PJ_PERROR(3, sender_, status, "Error generating RTCP %s", what);
    }
    /// Calls `send` with each datagram, until it fails. `nothing` is the result when there are none.
    template <class Send>
    pj_status_t send_all(pj_status_t nothing, Send send) const
    {
        pj_status_t result = nothing;
        for (size_t i = 0; i < COUNT && sizes_[i] > 0; i++)
            if (result = send(std::span(data_[i], sizes_[i])); result != PJ_SUCCESS)
                break;
        return result;
    }

private:
    static constexpr size_t COUNT = 2;

    template <class Build>
    pj_status_t append(Build build)
    {
        size_t& used = sizes_[current_];
        size_t size = MAX_RTCP_DATAGRAM - used;
        const pj_status_t status = build(data_[current_] + used, &size);
        if (status == PJ_SUCCESS)
            used += size;
        return status;
    }

    const char* sender_;
    alignas(4) uint8_t data_[COUNT][MAX_RTCP_DATAGRAM];
    size_t sizes_[COUNT] = {};
    size_t current_ = 0;
};
