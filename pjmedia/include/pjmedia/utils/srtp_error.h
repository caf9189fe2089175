#pragma once

/// Failures of the SRTP library that its users tell apart.

constexpr int SRTP_ERR_REPLAY_FAIL = 9;  ///< the packet came before
constexpr int SRTP_ERR_REPLAY_OLD = 10;  ///< the packet is too old to tell

constexpr bool srtp_err_is_replay(int srtp_status)
{
    return srtp_status == SRTP_ERR_REPLAY_FAIL || srtp_status == SRTP_ERR_REPLAY_OLD;
}
