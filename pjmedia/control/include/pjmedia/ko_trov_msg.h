#pragma once

/// Media-control messages between a client and the server of a group call. One travels in front of each RTP packet in
/// the same datagram, or alone.
///
/// Rates are in kbit/s, times in milliseconds, losses in 1/256.

#include <pjmedia/utils/byte_cursor.h>

/// What a message holds.
enum trov_attribute : uint16_t {
    TROV_SEQ = 0x0001,
    TROV_BANDWIDTH = 0x0002,
    TROV_PARTICIPANT_ID = 0x0004,  ///< only from the server
    TROV_UPLINK_REPORT = 0x0010,   ///< only from the server
    TROV_PARTICIPANT_REPORT = 0x0020,
    TROV_ROLLOVER_COUNTER = 0x0040,
    TROV_BWE_CONFIG = 0x0100,  ///< only to the server, in a message of its own
};

enum trov_report_flags : uint8_t {
    TROV_REPORT_TO_OTHER_RELAY = 0x1,  ///< the message travels alone to a relay that is not elected
    TROV_REPORT_SCREEN_SHARING = 0x2,
    TROV_REPORT_CAMERA_OFF = 0x4,
};

/// How a participant receives; the server hands it on to the others.
struct trov_participant_report {
    uint16_t uplink = 0;
    uint16_t downlink = 0;
    uint8_t downlink_loss = 0;
    uint16_t rtt = 0;
    uint8_t flags = 0;  ///< trov_report_flags
};

constexpr uint16_t TROV_NO_DELAY = 0xFFFF;
constexpr uint8_t TROV_NO_BWE_CONFIG = 255;

/// How the server receives this client.
struct trov_uplink_report {
    uint16_t last_report_timestamp = 0;  ///< of the last participant report that it got
    uint16_t delay = 0;                  ///< since then; may be TROV_NO_DELAY
    uint8_t loss = 0;
    uint16_t bitrate = 0;
    uint8_t bwe_config_index = TROV_NO_BWE_CONFIG;  ///< the last one that it took over
};

struct trov_bwe_config {
    uint8_t index = 0;
    uint16_t min_remote_bwe = 0;
};

struct trov_msg {
    uint16_t timestamp = 0;  ///< the sender's clock
    uint16_t flags = 0;      ///< trov_attribute: which of the following count
    uint16_t seq = 0;
    uint16_t bandwidth = 0;
    uint16_t participant_id = 0;
    uint32_t rollover_counter = 0;  ///< of the packet behind the message
    trov_bwe_config bwe_config;
    trov_participant_report participant_report;
    trov_uplink_report uplink_report;
};

/// Afterwards the cursor stands at the packet behind the message. PJ_EIGNORED when there is no such message.
pj_status_t ko_trov_msg_read(byte_cursor* cursor, trov_msg* msg);

/// Both go behind what they write, and write nothing on failure: PJ_ETOOSMALL without room, PJ_EINVAL for attributes
/// that don't travel this way. The packet is not empty.
pj_status_t ko_trov_msg_write_piggyback(byte_cursor* out, const trov_msg& msg, const void* packet, size_t length);
/// Either a participant report or an estimator configuration.
pj_status_t ko_trov_msg_write_standalone(byte_cursor* out, const trov_msg& msg);
