/*
 * Puts two transports into one process and lets them call each other over relays on loopback, with
 * no signalling service between them. A call_over_relays comes first: it installs the process-wide
 * callbacks and makes the endpoint on which the ends are built, so it has to outlive them. Each
 * end then runs meet() with the same relay list, and start_media(). What send() puts into one
 * transport is counted by on_packet() of the other end. Transport events reach on_event(), which
 * hands relay latencies straight to the peer's transport and counts the events it has dealt with.
 */
#pragma once

/// Two network transports in one process that call each other over test relays.

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include <ko/callbacks.h>
#include <ko/os.h>
#include <openssl/hmac.h>
#include <pj/random.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/transport.h>
#include <pjmedia/transport_options.h>
#include <pjmedia/transport_p2p.h>
#include <testing/relay/relay_process.h>
#include <testing/test_pool.h>

#include "packets/sending.h"

/// One end of the call. What it tells its peer goes there at once, as the service would carry it.
class transport_end {
public:
    // The text is kept as a pointer and this becomes the callback's user data, so the text must
    // outlive the end, and the end must stay where it was built.
    transport_end(pjmedia_endpt* endpoint, const char* jid_text, bool is_caller) : jid_text_(jid_text)
    {
        const transport_p2p_setting setting = {
            .endpoint = endpoint,
            .callback = [](transport_p2p_event event, const void* data,
                           void* self) { return static_cast<transport_end*>(self)->on_event(event, data); },
            .callback_user_data = this,
            .is_caller = is_caller,
        };
        EXPECT_EQ(ko_transport_p2p_create(setting, &transport), PJ_SUCCESS);
        options.tp.disable_p2p_transport = true;
        options.tp.enable_client_stats_attr = true;
        options.re.relay_bind_params[0].bind_timeout_in_msec = 200;
        options.re.relay_bind_params[1].bind_timeout_in_msec = 200;
        // Whatever is read here is dropped on purpose. Left in place, it would be found by the
        // check in ~call_over_relays().
        ko_os_take_first_error();  // the other end has the places where mutexes are known
    }
    ~transport_end()
    {
        // Media stops before the relays are unbound, and the transport goes last because base is
        // reached through it. After leave_network() the stop and base->op->destroy() run here a
        // second time, so both have to bear being repeated.
        stop();
        pjmedia_transport* base = ko_transport_p2p_base(transport);
        ko_transport_unbind_relays(transport);
        base->op->destroy(base);
        ko_transport_p2p_destroy(transport);
    }
    /// The network is another one, and nobody is known there yet.
    void leave_network()
    {
        stop();
        pjmedia_transport* base = ko_transport_p2p_base(transport);
        // This doesn't end the life of the transport itself: the destructor still works with the
        // pointer.
        base->op->destroy(base);
    }
    /// It tells its peer nothing any more.
    void stop()
    {
        pjmedia_transport* base = ko_transport_p2p_base(transport);
        base->op->media_stop(base);
    }

    /// The relays' order is the same at both ends.
    void meet(const std::vector<relay_process*>& relays, transport_end& peer, int pid)
    {
        // Set before any call that may raise an event, because on_event() follows peer_ without a
        // null check.
        peer_ = &peer;
        // The only place in this class where the options are handed over, so change them, also
        // through leaves_silent_relays_soon(), before meet().
        ko_transport_p2p_apply_options(transport, options);
        relay_access access;
        access.transaction_id = 0;
        // The same size goes into the access record and into each token, so that the transport and
        // the relay agree on whether packets carry tags: none with "-", 8 bytes with any other
        // key.
        const int tag_size = relay_tag_key == "-" ? 0 : 8;
        access.trov_mi_tag_len = tag_size;
        for (relay_process* relay : relays) {
            // One token is added per relay, so both lists grow in step and one index serves for
            // both. The third relay gets relay_id 2 and token_index 2, and its token lands in
            // tokens[2]. An id means the same relay at both ends only if they pass the same order.
            const auto index = access.relays.count++;
            relay_entry& entry = access.relays.entries[index];
            entry.relay_id = entry.token_index = index;
            entry.endpoints[0] = {.ipv4 = pj_htonl(0x7F000001), .ipv4_port = pj_htons(relay->udp_port)};
            entry.endpoints[1] = {.ipv4 = pj_htonl(0x7F000001), .ipv4_port = pj_htons(relay->tcp_port)};
            const std::string text =
                relay_client_token("call", jid_text_, pid, KEY_TEXT, relay_tag_key, tag_size, std::string(60, 'a'));
            relay_token& token = access.tokens[access.token_count++];
            // copy() writes no more than the buffer holds, adds no terminator and returns what it
            // wrote, so length can't exceed the stored bytes.
            token.length = static_cast<uint32_t>(text.copy(reinterpret_cast<char*>(token.data), sizeof token.data));
        }
        access.mi_key_length =
            static_cast<uint32_t>(std::string_view(KEY).copy(reinterpret_cast<char*>(access.mi_key), 16));
        const transport_peer_info info = {
            .jid_text = peer.jid_text_, .pid = 0, .ssrcs = {.audio = {.media = SSRC}, .video = {}}};
        const uint8_t secret[16] = {};
        // A failed ASSERT leaves only meet(), not the test that called it. The relay info has to
        // be in place before the binds are started below, since they use its entries and tokens.
        ASSERT_EQ(ko_transport_set_relay_info(transport, {.access = &access,
                                                          .peers = &info,
                                                          .peer_count = 1,
                                                          .hbh_master_key = secret,
                                                          .hbh_master_salt = secret}),
                  PJ_SUCCESS);
        ko_transport_set_connected_peers(transport, &peer.jid_text_, 1, false);
        ASSERT_EQ(ko_transport_p2p_gather_local_candidates(transport), PJ_SUCCESS);
        ASSERT_EQ(ko_transport_p2p_start_relay_binds(transport), PJ_SUCCESS);
    }

    /// Within a second, not after those of real calls.
    void leaves_silent_relays_soon()
    {
        // Six ping intervals fit into the timeout (600 / 100), so a single lost answer doesn't
        // make a relay count as silent.
        options.tp.relay_unresponsive_timeout = 600;
        options.tp.relay_unresponsive_reset_timeout = 300;
        options.tp.relay_ping_interval = 100;
    }

    // With has_streams false the media starts but the pipeline is never reported ready, which
    // gives a test the state before the streams exist.
    void start_media(bool has_streams = true)
    {
        pjmedia_transport* base = ko_transport_p2p_base(transport);
        const pjmedia_transport_user user = {
            .user_data = this,
            .rtp_cb = [](void* self, uint8_t* packet, size_t size, uint8_t,
                         uint32_t) { static_cast<transport_end*>(self)->on_packet(packet, size); },
            .rollover_cb = [](void* self, uint32_t,
                              uint32_t counter) { static_cast<transport_end*>(self)->heard_rollovers = counter; },
            .get_rollover_cb =
                [](void* self, uint32_t, uint32_t* counter) {
                    *counter = static_cast<transport_end*>(self)->rollovers;
                    // The SSRC that is asked about is ignored, since send() gives its packets a
                    // single one.
                    return true;
                },
        };
        // Attached before media_start(), so that the first packet to arrive already finds its
        // callback.
        EXPECT_EQ(base->op->attach(base, &user, 0, 0, nullptr), PJ_SUCCESS);
        EXPECT_EQ(base->op->media_start(base), PJ_SUCCESS);
        if (has_streams)
            ko_transport_set_media_pipeline_ready(transport);
    }

    /// An RTP packet, of sound unless told otherwise.
    pj_status_t send(uint16_t seq, size_t size = 100, uint8_t payload_type = 120)
    {
        // The filling also makes bytes 8 to 11, the SSRC of an RTP header, equal to SSRC, which
        // meet() announces for the peer. Another filling would need another SSRC. The size must be
        // at least 4 for the writes below, and 12 for a whole header.
        std::vector<uint8_t> packet(size, 0x55);
        // RTP version 2 without padding, extension or contributing sources.
        packet[0] = 0x80;
        // Stay below 128: the top bit of this byte is the marker, and on_packet() compares the
        // whole byte with PICTURE.
        packet[1] = payload_type;
        packet[2] = static_cast<uint8_t>(seq >> 8);
        packet[3] = static_cast<uint8_t>(seq);
        pjmedia_transport* base = ko_transport_p2p_base(transport);
        return base->op->send_rtp(base, packet.data(), packet.size(), 0);
    }

    int count(transport_p2p_event event) const { return events_[event]; }
    int32_t relay_in_use() const { return transport_get_route(transport).relay; }

    static constexpr uint8_t PICTURE = 97;        ///< payload type
    static constexpr uint32_t SSRC = 0x55555555;  ///< of all packets
    static constexpr char KEY[] = "0123456789abcdef";
    // KEY in hexadecimal ('0' is 30, 'f' is 66). The tokens are made from this spelling and the
    // transport gets the raw bytes, so the two must change together.
    static constexpr char KEY_TEXT[] = "30313233343536373839616263646566";

    transport_p2p* transport = nullptr;
    transport_p2p_options options;
    std::string relay_tag_key = "-";  ///< with which the relay signs for it and checks what it sends; "-": no tags
    std::atomic<int> received{0};
    std::atomic<int> received_pictures{0};  ///< of these
    // A callback reads it without a lock, so set it while no packets are under way.
    uint32_t rollovers = 0;                 ///< of its packets
    std::atomic<uint32_t> heard_rollovers{0};
    std::atomic<bool> hears_through_relay{true};  ///< the one in use
    std::atomic<bool> heeds_events{true};         ///< as a call does, unless it waits for the transport
    std::atomic<transport_p2p_event> last_unheeded{};

private:
    // Returns whether the event was dealt with. While heeds_events is false an event is neither
    // counted nor acted on, only remembered in last_unheeded.
    bool on_event(transport_p2p_event event, const void* data)
    {
        if (!heeds_events) {
            last_unheeded = event;
            return false;
        }
        if (event == kSendRelayLatencyInfo) {
            const auto& info = transport_event_data<kSendRelayLatencyInfo>(data);
            ko_transport_note_latencies_told(transport);
            // The peer gets this end's own jid, because from there this end is the remote one.
            set_remote_relay_latencies(peer_->transport, jid_text_, info.transaction_id, &info.relay, 1);
        }
        if (event == kPeerPathChanged)
            hears_through_relay = transport_event_data<kPeerPathChanged>(data).is_through_relay;
        // Counted after its effects, so a test that has waited for the count also sees
        // hears_through_relay up to date.
        events_[event]++;
        return true;
    }
    void on_packet(const uint8_t* packet, size_t)
    {
        // Raised before received, so whoever sees a packet in the total finds it among the
        // pictures too.
        received_pictures += packet[1] == PICTURE;
        received++;
    }

    const char* jid_text_;
    transport_end* peer_ = nullptr;

// Each entry of the included list expands to +1, so three entries give 1 + 3 = 4 slots. The extra
// slot keeps events_[3] in range when the numbers run from 1 to 3; a gap in the numbering would
// need more room.
#define KO_TRANSPORT_EVENT(number, name, record) +1
    static constexpr size_t EVENT_KINDS = 1
#include <pjmedia/transport_events.def>
        ;
#undef KO_TRANSPORT_EVENT
    std::atomic<int> events_[EVENT_KINDS] = {};
};

class call_over_relays {
public:
    call_over_relays()
    {
        foundation_callbacks callbacks;
        callbacks.random_bytes = [](void* bytes, size_t size, void*) {
            for (size_t i = 0; i < size; i++)
                static_cast<uint8_t*>(bytes)[i] = static_cast<uint8_t>(pj_rand());
            return pj_status_t{PJ_SUCCESS};
        };
        callbacks.hmac_sha256 = [](const uint8_t* data, size_t length, const uint8_t* key, size_t key_length,
                                   uint8_t out[32], void*) {
            // HMAC() returns null when it fails, so the pointer alone decides the status. SHA-256
            // fills exactly the 32 bytes of out.
            return HMAC(EVP_sha256(), key, static_cast<int>(key_length), data, length, out, nullptr)
                       ? pj_status_t{PJ_SUCCESS}
                       : pj_status_t{PJ_EUNKNOWN};
        };
        // The inputs are ignored, so both ends derive the same keys and a test can work them out
        // from KEY_BYTE.
        callbacks.derive_sfu_key = [](const uint8_t*, size_t, const uint8_t*, size_t, const char*, size_t, uint8_t* out,
                                      size_t length, void*) {
            std::fill_n(out, length, KEY_BYTE);
            return pj_status_t{PJ_SUCCESS};
        };
        foundation_set_callbacks(&callbacks);
        // Without an ioqueue of ours the endpoint makes its own, served by two worker threads.
        // Callbacks run on them, which is why the counters of transport_end are atomic.
        pjmedia_endpt_create(pool_.factory(), nullptr, 2, &endpoint);
    }
    ~call_over_relays()
    {
        // The endpoint goes while the callbacks are still installed, since its threads may need
        // them until they end. The mutex check comes last to cover the teardown as well.
        pjmedia_endpt_destroy(endpoint);
        const foundation_callbacks none;
        foundation_set_callbacks(&none);
        EXPECT_EQ(ko_os_take_first_error(), 0) << "a mutex was taken in the wrong order";
    }
    static constexpr uint8_t KEY_BYTE = 0x77;  ///< all derived keys are made of it
    pjmedia_endpt* endpoint = nullptr;

private:
    // Destroyed after the destructor's body has run, thus after the endpoint that was made from
    // its factory.
    test_pool pool_;
};
