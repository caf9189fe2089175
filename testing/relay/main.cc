/// The test relay: a program that calls go through in tests. It listens on ports of its own, and script or a test tells
/// it on standard input how the network is. relay.js starts it.
///
///     test_relay [ipv6|everywhere] [plain|scrambled|tls] [seed=N]
///
/// It is reached at the loopback interface's address, or everywhere at all addresses of the computer.
///
/// It writes a line of JSON with its ports, then one as the answer to each line that it reads:
///
///     in|out|wires [DEVICE] NAME=VALUE...   the way to the relay, from it, or along wires: loss, burst, reordered,
///                                           doubled, delay, jitter (ms), rate (bits per second), queue (ms)
///     mood normal|silent|mute|refusing|rubbish
///     late MS                               answers and packets leave so much later
///     wire ADDRESS:PORT ADDRESS:PORT        two ports that stand for these places: who sends to one reaches that
///                                           place, and seems to be at the other
///     report DEVICE BYTES [MS]              RTCP of the relay's own for a device, in hexadecimal; with a time it
///                                           goes out again and again, until there is another one or none ("-")
///     counts                                what came and went, for each device
///
/// It ends with its input.

#include <iostream>
#include <sstream>

#include <arpa/inet.h>
#include <unistd.h>

#include "testing/relay/relay.h"
#include "testing/relay/sockets.h"

namespace {

/// How the network is in one direction, and the way of each device through it.
struct direction {
    network_conditions usual;
    std::map<std::string, network_conditions> of_device;
    std::map<std::string, bad_network> ways;

    const network_conditions& conditions(const std::string& device) const
    {
        const auto found = of_device.find(device);
        return found == of_device.end() ? usual : found->second;
    }
};

/// A direct path between two places, each with a port that stands for it.
struct wire {
    struct end {
        std::unique_ptr<udp_socket> socket;
        endpoint place;  ///< which the socket stands for
        bad_network way;
    };
    end ends[2];
};

class test_relay {
public:
    test_relay(reach where, tcp_framing framing, uint32_t seed)
        : reach_(where),
          random_(seed),
          relay_({.send = [this](const auto& client, const auto& to, bytes data) { send(client, to, std::move(data)); },
                  .time_ms = [] { return wall_clock_ms(); },
                  .uplink_kbps = [this](const auto& client) { return uplink_kbps(client); }},
                 {}),
          udp_(loop_, where, [this](const endpoint& from, byte_view data) { receive(from, data); }),
          tcp_(loop_, where, framing, [this](const endpoint& from, byte_view data) { receive(from, data); })
    {
        loop_.when_readable(STDIN_FILENO, [this] { read_input(); });
        report_uplinks();
    }

    void run()
    {
        std::cout << "{\"udp\":" << udp_.port() << ",\"tcp\":" << tcp_.port() << "}" << std::endl;
        loop_.run();
    }

private:
    static uint64_t wall_clock_ms()
    {
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        return static_cast<uint64_t>(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
    }

    void report_uplinks()
    {
        relay_.report_uplinks();
        loop_.at(event_loop::now() + std::chrono::seconds(1), [this] { report_uplinks(); });
    }

    uint16_t uplink_kbps(const relay_client& client) const
    {
        constexpr double MOST = 10'000;
        const double rate = in_.conditions(client.device).rate;
        return static_cast<uint16_t>(rate == 0 ? MOST : std::min(rate / 1000, MOST));
    }

    /// Does it when the datagram has made its way.
    void carry(bad_network& way, const network_conditions& conditions, const endpoint& place, byte_view datagram,
               sim_time later, const std::function<void(byte_view)>& arrive)
    {
        const sim_time now = event_loop::now();
        const bytes copy(datagram.begin(), datagram.end());
        for (const sim_time time : way.carry(now + later, copy.size(), place.connection != 0, conditions, random_)) {
            if (time <= now)
                arrive(copy);
            else
                loop_.at(time, [arrive, copy] { arrive(copy); });
        }
    }

    void receive(const endpoint& from, byte_view datagram)
    {
        const relay_client* const client = relay_.find_client(from, datagram);
        const std::string device = client ? client->device : "";
        carry(in_.ways[device], in_.conditions(device), from, datagram, {},
              [this, from](byte_view data) { relay_.receive(from, data); });
    }

    void send(const relay_client& client, const endpoint& to, const bytes& datagram)
    {
        carry(out_.ways[client.device], out_.conditions(client.device), to, datagram, late_,
              [this, to](byte_view data) {
                  if (to.connection != 0)
                      tcp_.send(to, data);
                  else
                      udp_.send(to, data);
              });
    }

    // ---- what the test says ----

    void read_input()
    {
        char buffer[4096];
        const ssize_t length = read(STDIN_FILENO, buffer, sizeof buffer);
        if (length <= 0)
            return loop_.stop();
        input_.append(buffer, static_cast<size_t>(length));
        for (size_t end; (end = input_.find('\n')) != std::string::npos; input_.erase(0, end + 1)) {
            std::istringstream words(input_.substr(0, end));
            std::cout << obey(words) << std::endl;
        }
    }

    /// The answer in JSON.
    std::string obey(std::istringstream& words)
    {
        const std::string failure = "{\"error\":\"what?\"}", success = "{}";
        std::string command;
        words >> command;
        if (command == "in" || command == "out" || command == "wires")
            return set_conditions(command == "in"    ? in_
                                  : command == "out" ? out_
                                                     : wires_conditions_,
                                  words)
                       ? success
                       : failure;
        if (command == "mood")
            return set_mood(words) ? success : failure;
        if (command == "counts")
            return counts();
        if (command == "report")
            return send_report(words) ? success : failure;
        if (command == "wire")
            return add_wire(words);
        if (double ms; command == "late" && words >> ms) {
            late_ = sim_time(static_cast<int64_t>(ms * 1000));
            return success;
        }
        return failure;
    }

    static bool set_conditions(direction& way, std::istringstream& words)
    {
        network_conditions conditions;
        std::string device;
        for (std::string word; words >> word;) {
            const size_t equals = word.find('=');
            if (equals == std::string::npos)
                device = word;
            else if (!conditions.set(word.substr(0, equals), std::atof(word.c_str() + equals + 1)))
                return false;
        }
        if (device.empty())
            way.usual = conditions;
        else
            way.of_device[device] = conditions;
        return true;
    }

    bool set_mood(std::istringstream& words)
    {
        const std::map<std::string, relay_mood> moods = {{"normal", relay_mood::NORMAL},
                                                         {"silent", relay_mood::SILENT},
                                                         {"mute", relay_mood::MUTE},
                                                         {"refusing", relay_mood::REFUSING},
                                                         {"rubbish", relay_mood::TALKING_RUBBISH}};
        std::string name;
        words >> name;
        const auto found = moods.find(name);
        if (found == moods.end())
            return false;
        relay_.set_mood(found->second);
        return true;
    }

    bool send_report(std::istringstream& words)
    {
        std::string device, text;
        int64_t interval_ms = 0;
        words >> device >> text >> interval_ms;
        const uint32_t number = ++reports_[device];
        return text == "-" || repeat_report(device, from_hex(text), interval_ms, number);
    }
    bool repeat_report(const std::string& device, const bytes& report, int64_t interval_ms, uint32_t number)
    {
        if (reports_[device] != number)
            return true;
        if (interval_ms > 0)
            loop_.at(event_loop::now() + std::chrono::milliseconds(interval_ms),
                     [=, this] { repeat_report(device, report, interval_ms, number); });
        return relay_.send_report(device, report);
    }

    std::string add_wire(std::istringstream& words)
    {
        const bool is_ipv6 = reach_ == reach::IPV6;
        auto& added = *wires_.emplace_back(std::make_unique<wire>());
        for (int i = 0; i < 2; ++i) {
            std::string place;
            words >> place;
            const size_t colon = place.rfind(':');
            if (colon == std::string::npos)
                return "{\"error\":\"no address\"}";
            wire::end& end = added.ends[i];
            end.place.is_ipv6 = is_ipv6;
            end.place.port = static_cast<uint16_t>(std::atoi(place.c_str() + colon + 1));
            inet_pton(is_ipv6 ? AF_INET6 : AF_INET, place.substr(0, colon).c_str(), end.place.ip.data());
            end.socket =
                std::make_unique<udp_socket>(loop_, reach_, [this, &added, i](const endpoint&, byte_view data) {
                    wire::end &from = added.ends[i], &to = added.ends[1 - i];
                    carry(from.way, wires_conditions_.usual, to.place, data, {},
                          [&to, &from](byte_view arrived) { to.socket->send(from.place, arrived); });
                });
        }
        return "{\"ports\":[" + std::to_string(added.ends[0].socket->port()) + "," +
               std::to_string(added.ends[1].socket->port()) + "]}";
    }

    std::string counts()
    {
        std::ostringstream out;
        out << "{";
        for (const char* separator = ""; const auto& [name, client] : relay_.clients()) {
            const client_counts& each = client.counts;
            const bad_network &in = in_.ways[client.device], &back = out_.ways[client.device];
            out << separator << "\"" << client.device << "\":{\"allocates\":" << each.allocates
                << ",\"pings\":" << each.pings << ",\"packetsIn\":" << each.packets_in
                << ",\"packetsOut\":" << each.packets_out << ",\"bytesIn\":" << each.bytes_in
                << ",\"bytesOut\":" << each.bytes_out << ",\"refused\":" << each.refused
                << ",\"missed\":" << each.missed << ",\"lostIn\":" << in.lost() + in.overflowed()
                << ",\"lostOut\":" << back.lost() + back.overflowed()
                << ",\"queueOutMs\":" << back.queue(event_loop::now()) / std::chrono::milliseconds(1)
                << ",\"tcp\":" << (client.where.connection != 0 ? "true" : "false") << "}";
            separator = ",";
        }
        out << "}";
        return out.str();
    }

    reach reach_;
    std::mt19937 random_;
    event_loop loop_;
    relay relay_;
    udp_socket udp_;
    tcp_server tcp_;
    direction in_, out_, wires_conditions_;
    std::map<std::string, uint32_t> reports_;  ///< the last one's number, by device
    sim_time late_{0};
    std::vector<std::unique_ptr<wire>> wires_;
    std::string input_;
};

}  // namespace

int main(int argc, char** argv)
{
    reach where = reach::IPV4;
    uint32_t seed = 1;
    tcp_framing framing = tcp_framing::PLAIN;
    for (int i = 1; i < argc; ++i) {
        const std::string_view word = argv[i];
        if (word == "ipv6")
            where = reach::IPV6;
        else if (word == "everywhere")
            where = reach::EVERYWHERE;
        else if (word.starts_with("seed="))
            seed = static_cast<uint32_t>(std::atoi(argv[i] + 5));
        else if (const auto named = tcp_framing_of(word))
            framing = *named;
        else
            return std::cerr << "What is " << word << "?\n", 2;
    }
    test_relay(where, framing, seed).run();
}
