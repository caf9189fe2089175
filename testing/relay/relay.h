#pragma once

/// What a relay does with the datagrams of its clients. Sockets, time and networks are others' matter.

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "testing/relay/disguise.h"
#include "testing/relay/messages.h"
#include "testing/relay/report_channel.h"

/// What is told about a client.
struct client_counts {
    uint32_t allocates = 0;
    uint32_t pings = 0;
    uint32_t packets_in = 0;  ///< media, their reports, and probes
    uint32_t packets_out = 0;
    uint64_t bytes_in = 0;
    uint64_t bytes_out = 0;
    uint32_t refused = 0;  ///< wrong digests and tags
    uint32_t missed = 0;   ///< packets that it was asked for again
};

/// How a client's packets come since it was told last.
class uplink_watch {
public:
    void take(const media_control& message, size_t size, uint64_t now_ms);
    /// What there is to tell. The next interval begins.
    uplink_report finish(uint64_t now_ms);

private:
    uplink_report told_;
    std::optional<uint64_t> report_came_ms_;
    uint64_t began_ms_ = 0;
    uint64_t bytes_ = 0;
    std::optional<uint16_t> highest_;
    uint32_t expected_ = 0;
    uint32_t received_ = 0;
};

struct relay_client {
    std::string call;
    std::string device;
    uint32_t pid = 0;  ///< the number by which others name it
    bytes key;         ///< for the digests of requests and answers; none without
    bytes tag_key;     ///< for the tags of media control; none without
    size_t tag_size = 0;
    std::shared_ptr<report_channel> reports;  ///< none without a key for it

    endpoint where;  ///< where its newest allocate came from
    bool is_scrambling = false;
    uint32_t scrambler_value = 1;
    std::vector<stream_recipients> recipients;  ///< of its streams; what isn't here goes to all
    bool has_chosen_videos = false;
    std::vector<uint32_t> wanted_videos;
    std::map<const relay_client*, uint16_t> next_numbers;  ///< of the packets from each other client to this one
    std::optional<uplink_watch> uplink;                    ///< of those who send media control
    gap_finder gaps;
    client_counts counts;
};

/// What it answers to requests. A mute one answers nothing, and still passes packets on; a silent one does neither.
enum class relay_mood { NORMAL, SILENT, MUTE, REFUSING, TALKING_RUBBISH };

class relay {
public:
    struct surroundings {
        std::function<void(const relay_client& client, const endpoint& to, bytes datagram)> send;
        std::function<uint64_t()> time_ms;  ///< since 1970
        /// The bandwidth of a client's way to the relay, in kbit/s.
        std::function<uint16_t(const relay_client& client)> uplink_kbps;
    };
    relay(surroundings around, const scrambler_rule& rule) : around_(std::move(around)), rule_(rule) {}

    void receive(const endpoint& from, byte_view datagram);
    /// The client that is reached there, or is about to be; none for strangers.
    const relay_client* find_client(const endpoint& from, byte_view datagram) const;
    const std::map<std::string, relay_client>& clients() const { return clients_; }
    void set_mood(relay_mood mood) { mood_ = mood; }
    /// Tells the clients how it receives them; once a second.
    void report_uplinks();
    /// Sends the device RTCP of the relay's own. False when it has no key for that.
    bool send_report(const std::string& device, byte_view report);

private:
    void handle_request(const endpoint& from, byte_view datagram, const request& message, bool is_scrambled);
    void allocate(const endpoint& from, byte_view datagram, const request& message, bool is_scrambled);
    void answer_ping(relay_client& client, const endpoint& from, byte_view datagram, const request& message);
    void handle_media_control(relay_client& sender, byte_view datagram);
    void forward(relay_client& sender, byte_view packet, const media_control* control);
    void ask_again(relay_client& sender, byte_view packet);
    void send_media_control(relay_client& receiver, media_control message);
    void send(relay_client& client, const endpoint& to, byte_view datagram);
    relay_client* client_at(const endpoint& from);

    surroundings around_;
    scrambler_rule rule_;
    relay_mood mood_ = relay_mood::NORMAL;
    std::map<std::string, relay_client> clients_;  ///< by call and device
    std::map<endpoint, relay_client*> places_;
};
