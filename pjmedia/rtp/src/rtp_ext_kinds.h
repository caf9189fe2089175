#pragma once

/// What the kinds of header extensions share: how their extenders are made, and the table in which their readers are
/// found.

#include <pj/pool.h>
#include <pj/status.h>
#include <pjmedia/rtp_ext.h>

// ---- extenders: each kind has a record with its table as `OP` ----

/// PJ_ENOMEM when the pool has no room.
template <class Record>
pj_status_t rtp_extender_create(pj_pool_t* pool, const Record& record, pjmedia_rtp_extender** out)
{
    auto* ext = pj_pool_new<Record>(pool, record);
    if (!ext)
        return PJ_ENOMEM;
    ext->op = &Record::OP;
    *out = ext;
    return PJ_SUCCESS;
}

/// None when it is of another kind.
template <class Record>
Record* rtp_extender_as(pjmedia_rtp_extender* ext)
{
    return ext && ext->op == &Record::OP ? static_cast<Record*>(ext) : nullptr;
}

/// For kinds whose data always have the same length.
template <size_t LENGTH>
pj_status_t rtp_extender_len(pjmedia_rtp_extender*, size_t* length)
{
    *length = LENGTH;
    return PJ_SUCCESS;
}
template <size_t LENGTH>
pj_status_t rtp_extender_len_if_enabled(pjmedia_rtp_extender* ext, size_t* length)
{
    *length = LENGTH;
    return ext->enabled ? PJ_SUCCESS : PJ_EIGNORED;
}

// ---- readers ----

/// Reads the data of one kind. PJ_EIGNORED when the stream doesn't accept it: then others with its id are tried.
using pjmedia_rtp_ext_parser = pj_status_t (*)(byte_cursor* data, pjmedia_rtp_ext_info* info);

/// Adds a kind to the table, for good. Nothing changes when it is there already.
pj_status_t rtp_ext_register_parser(uint16_t signature, uint8_t id, pjmedia_rtp_ext_parser parse);

constexpr uint16_t RTP_SIG_AUDIO_LEVEL = pjmedia_rtp_ext_signature('A', 'L');
constexpr uint16_t RTP_SIG_TIME_OFFSET = pjmedia_rtp_ext_signature('T', 'O');
constexpr uint16_t RTP_SIG_FRAME_INFO = pjmedia_rtp_ext_signature('V', 'O');
constexpr uint16_t RTP_SIG_INITIAL_BANDWIDTH = pjmedia_rtp_ext_signature('I', 'B');
constexpr uint16_t RTP_SIG_SHORT_OFFSET = pjmedia_rtp_ext_signature('t', 'o');
constexpr uint16_t RTP_SIG_AUDIO_PIGGYBACK = pjmedia_rtp_ext_signature('A', 'P');
constexpr uint16_t RTP_SIG_LTR_INDEX = pjmedia_rtp_ext_signature('L', 'I');
constexpr uint16_t RTP_SIG_PROBING = pjmedia_rtp_ext_signature('P', 'B');
constexpr uint16_t RTP_SIG_FAST_RAMP = pjmedia_rtp_ext_signature('F', 'R');
constexpr uint16_t RTP_SIG_CRC = pjmedia_rtp_ext_signature('C', 'R');
constexpr uint16_t RTP_SIG_LOSS_INFO = pjmedia_rtp_ext_signature('L', 'S');
constexpr uint16_t RTP_SIG_TRANSPORT_SEQ_NUM = PJMEDIA_RTP_SIG_RFC8285;
constexpr uint16_t RTP_SIG_FAST_FEEDBACK = pjmedia_rtp_ext_signature('f', 'r');  ///< REMB and receiver reports
constexpr uint16_t RTP_SIG_STREAM_SUBSCRIPTION = pjmedia_rtp_ext_signature('S', 'S');

// Those that are always known.

pj_status_t rtp_ext_parse_audio_level(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t rtp_ext_parse_time_offset(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t rtp_ext_parse_frame_info(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t rtp_ext_parse_initial_bandwidth(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t rtp_ext_parse_short_offset(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t rtp_ext_parse_audio_piggyback(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t rtp_ext_parse_ltr_index(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t rtp_ext_parse_crc(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t rtp_ext_parse_loss_info(byte_cursor* data, pjmedia_rtp_ext_info* info);
pj_status_t rtp_ext_parse_stream_subscription(byte_cursor* data, pjmedia_rtp_ext_info* info);
