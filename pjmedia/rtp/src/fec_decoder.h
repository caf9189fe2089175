#pragma once

/// Rebuilds lost media packets from parity packets.

#include "fec_list.h"

namespace fec {

/// For one media stream and its parity. Takes no memory while it works.
class decoder {
public:
    struct media_packet : packet_data {
        uint16_t seq = 0;
        bool is_due = false;  ///< rebuilt, and not yet handed over
    };

    /// A whole RTP packet, its fixed header at least and MAX_PACKET_SIZE at most.
    void add_media(const void* packet, size_t size);
    /// The payload, of MAX_PACKET_SIZE at most, of the RTP packet with that number. Packets that are rebuilt from
    /// it get the SSRC.
    void add_parity(uint16_t seq, uint32_t media_ssrc, const uint8_t* payload, size_t size);

    /// The oldest packet that is due, or none. Whoever takes it over clears its mark.
    media_packet* first_due();

    void reset();

private:
    /// Parity that lacks some of the packets it protects.
    struct parity_packet {
        uint16_t seq = 0;
        uint32_t media_ssrc = 0;
        uint16_t base_seq = 0;  ///< where `missing` begins
        packet_mask missing = 0;
        packet_data sum;  ///< of the missing packets
    };

    void take_out(const media_packet& media);
    void rebuild();
    bool rebuild_from(const parity_packet& parity);

    packet_list<media_packet> media_;
    packet_list<parity_packet> parity_;
};

}  // namespace fec
