/*
 * Joins two transports in memory, each of which sends through its own network into the queue of
 * its peer. A packet that is sent gets a number, may be lost, and otherwise waits in the peer
 * under its time of arrival until the test calls receive there. Nothing arrives by itself, so both
 * the clock and receive have to be driven. The peer pointers must be set before anything is sent
 * or received. Sent RTP packets are kept so that they can be sent again on demand.
 */
#pragma once

/// The way between two people for tests of streams, as bad as a test wants it.

#include <algorithm>
#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/rtp.h>
#include <pjmedia/transport.h>

/// One way of the network. Packets are numbered from 0 in the order in which they are sent.
struct test_network {
    // Asked once for each number. RTP, RTCP and packets that are sent again share one count, so
    // the number is not that of the RTP header.
    std::function<bool(int packet)> loses = [](int) { return false; };
    // Asked only for packets that are not lost. A packet with a shorter delay than the one before
    // may overtake it.
    std::function<int(int packet)> delay_ms = [](int) { return 20; };
    // Lost packets count too, but not those that loses_first took, because these never reach send.
    std::atomic<int> packets{0};
    size_t largest = 0;  ///< bytes of a packet
    /// Also asked for each RTP packet when it is sent for the first time.
    std::function<bool(const pjmedia_rtp_header* packet)> loses_first = [](const pjmedia_rtp_header*) { return false; };
    /// What a server on the way does to RTP packets.
    std::function<void(pjmedia_rtp_header* packet)> rewrite = [](pjmedia_rtp_header*) {};
    /// Other members of a group get RTCP, too.
    std::function<void(std::vector<uint8_t> rtcp)> overhear = [](const std::vector<uint8_t>&) {};
};

/// What the streams of one side attach to.
class test_transport : public pjmedia_transport {
public:
    test_transport() { op = &OPERATIONS; }
    test_network network;
    test_transport* peer = nullptr;
    // Makes sending RTP fail before the stream's callback is called and before a copy is kept.
    // RTCP and packets that are sent again still go out.
    bool is_refusing = false;
    std::function<void(bool begins)> on_use;  ///< around everything that it does for streams that send

    /// Hands over what has arrived by now.
    void receive()
    {
        const pj_timestamp now = pj_now();
        std::unique_lock lock(mutex_);
        // Packets with the same time of arrival leave in the order in which they were sent, since
        // a multimap keeps equal keys in order of insertion.
        while (!arriving_.empty() && arriving_.begin()->first <= now.u64) {
            datagram packet = std::move(arriving_.extract(arriving_.begin()).mapped());
            // The packet is out of the queue already, so the lock isn't needed for it. A callback
            // may want to send a packet again, and resend_rtp locks this same mutex.
            lock.unlock();
            if (packet.is_rtcp) {
                receive_rtcp(&packet.bytes);
            } else {
                // The rewriting belongs to the way on which the packet came, which is the network
                // of the sender.
                peer->network.rewrite(reinterpret_cast<pjmedia_rtp_header*>(packet.bytes.data()));
                receive_rtp(&packet.bytes);
            }
            lock.lock();
        }
    }

private:
    struct datagram {
        std::vector<uint8_t> bytes;
        bool is_rtcp = false;
    };
    struct attachment {
        pjmedia_transport_user user;
        uint8_t pt;
        uint32_t ssrc;
    };
    // Tells on_use of the begin and, on whatever path the function is left, of the end.
    struct usage {
        explicit usage(test_transport* transport) : transport_(transport) { tell(true); }
        ~usage() { tell(false); }
        void tell(bool begins) const
        {
            if (transport_->on_use)
                transport_->on_use(begins);
        }
        test_transport* transport_;
    };
    static test_transport* self(pjmedia_transport* transport) { return static_cast<test_transport*>(transport); }

    pjmedia_transport_user find_user(int token)
    {
        // Held only for the copy, so that send_rtp calls tx_cb without it. A token that isn't
        // attached makes at() throw.
        const std::lock_guard lock(attachments_mutex_);
        return attachments_.at(token).user;
    }
    pj_status_t send_rtp(uint8_t* packet, size_t size, uint32_t flags, int token)
    {
        if (is_refusing)
            return PJ_EUNKNOWN;
        const usage use(this);
        const pjmedia_transport_user user = find_user(token);
        const auto* header = reinterpret_cast<const pjmedia_rtp_header*>(packet);
        user.tx_cb(user.user_data, packet, size, pjmedia_rtp_payload_type(header));
        // Kept before the network is asked, so that a packet that gets lost can still be sent
        // again.
        if (!(flags & PJMEDIA_SEND_NO_CACHE)) {
            const std::lock_guard lock(mutex_);
            sent_[{pjmedia_rtp_ssrc(header), pjmedia_rtp_seq(header)}].assign(packet, packet + size);
        }
        if (!network.loses_first(header))
            send(packet, size, false);
        return PJ_SUCCESS;
    }
    void send(const void* data, size_t size, bool is_rtcp)
    {
        const auto* bytes = static_cast<const uint8_t*>(data);
        // The queue belongs to the peer, so its mutex is the one to hold. It also keeps numbers
        // and queue entries in step when several threads send.
        const std::lock_guard lock(peer->mutex_);
        const int number = network.packets++;
        network.largest = std::max(network.largest, size);
        if (network.loses(number))
            return;
        pj_timestamp arrival = pj_now();
        pj_timestamp_add_msec(&arrival, static_cast<uint32_t>(network.delay_ms(number)));
        peer->arriving_.emplace(arrival.u64, datagram{{bytes, bytes + size}, is_rtcp});
    }
    void receive_rtp(std::vector<uint8_t>* bytes)
    {
        // Held during the callback, so that a detach in another thread returns only when the
        // callback is done. It is recursive because the callback may itself attach, detach or
        // send.
        const std::lock_guard lock(attachments_mutex_);
        const auto* header = reinterpret_cast<const pjmedia_rtp_header*>(bytes->data());
        const uint8_t pt = pjmedia_rtp_payload_type(header);
        const uint32_t ssrc = pjmedia_rtp_ssrc(header);
        // Payload type and SSRC must both match. A packet that nobody is attached for is dropped
        // without a word.
        for (const auto& [token, each] : attachments_) {
            if (each.user.rtp_cb && each.pt == pt && each.ssrc == ssrc)
                return each.user.rtp_cb(each.user.user_data, bytes->data(), bytes->size(), pt, ssrc);
        }
    }
    // RTCP goes only to the attachment with the lowest token that has a callback for it, together
    // with the SSRC of that attachment and not of the packet.
    void receive_rtcp(std::vector<uint8_t>* bytes)
    {
        const std::lock_guard lock(attachments_mutex_);
        for (const auto& [token, each] : attachments_) {
            if (each.user.rtcp_cb) {
                each.user.rtcp_cb(each.user.user_data, bytes->data(), bytes->size(), false, each.ssrc);
                return;
            }
        }
    }

    static constexpr pjmedia_transport_op make_operations()
    {
        pjmedia_transport_op op;
        // Tokens start at 1 and aren't used again after a detach, so an old token can't reach a
        // newer stream.
        op.attach = [](pjmedia_transport* transport, const pjmedia_transport_user* user, uint8_t pt, uint32_t ssrc,
                       int* token) -> pj_status_t {
            const std::lock_guard lock(self(transport)->attachments_mutex_);
            *token = ++self(transport)->last_token_;
            self(transport)->attachments_[*token] = {*user, pt, ssrc};
            return PJ_SUCCESS;
        };
        op.detach = [](pjmedia_transport* transport, void*, uint8_t, int token) {
            const std::lock_guard lock(self(transport)->attachments_mutex_);
            self(transport)->attachments_.erase(token);
        };
        op.send_rtp = [](pjmedia_transport* transport, uint8_t* packet, size_t size, int token) -> pj_status_t {
            return self(transport)->send_rtp(packet, size, 0, token);
        };
        op.send_rtp2 = [](pjmedia_transport* transport, uint8_t* packet, size_t size, uint32_t flags,
                          int token) -> pj_status_t { return self(transport)->send_rtp(packet, size, flags, token); };
        op.send_rtcp = [](pjmedia_transport* transport, const void* packet, size_t size) -> pj_status_t {
            const usage use(self(transport));
            const auto* bytes = static_cast<const uint8_t*>(packet);
            // Told before the packet is sent, so the others hear even what gets lost on the way to
            // the peer.
            self(transport)->network.overhear({bytes, bytes + size});
            self(transport)->send(packet, size, true);
            return PJ_SUCCESS;
        };
        op.resend_rtp = [](pjmedia_transport* transport, ko_media_type, uint16_t seq, uint32_t, size_t* size,
                           uint32_t ssrc) -> pj_status_t {
            std::vector<uint8_t> packet;
            {
                const std::lock_guard lock(self(transport)->mutex_);
                // Looking up an unknown number creates an empty entry, which is how a packet that
                // was never kept is recognized below.
                packet = self(transport)->sent_[{ssrc, seq}];
            }
            if (packet.empty())
                return PJ_ENOTFOUND;
            *size = packet.size();
            // Sent from a copy after the lock is released. Two sides that sent again at the same
            // time would otherwise each hold their own mutex and wait for the other's.
            self(transport)->send(packet.data(), *size, false);
            return PJ_SUCCESS;
        };
        return op;
    }
    static const pjmedia_transport_op OPERATIONS;

    std::mutex mutex_;                        ///< guards what arrives and what was sent
    std::recursive_mutex attachments_mutex_;  ///< held while they are called
    std::map<int, attachment> attachments_;
    int last_token_ = 0;
    std::multimap<uint64_t, datagram> arriving_;                          ///< by their time
    std::map<std::pair<uint32_t, uint16_t>, std::vector<uint8_t>> sent_;  ///< by SSRC and number
};
inline const pjmedia_transport_op test_transport::OPERATIONS = make_operations();
