#pragma once

/// Failures of the SRTP library: those that its users tell apart, and the texts of all.

constexpr int SRTP_ERR_REPLAY_FAIL = 9;  ///< the packet came before
constexpr int SRTP_ERR_REPLAY_OLD = 10;  ///< the packet is too old to tell

constexpr bool srtp_err_is_replay(int srtp_status)
{
    return srtp_status == SRTP_ERR_REPLAY_FAIL || srtp_status == SRTP_ERR_REPLAY_OLD;
}

/// Valid until the calling thread asks again.
const char* pjmedia_srtp_strerror(int srtp_status);
