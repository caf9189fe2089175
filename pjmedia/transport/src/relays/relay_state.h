#pragma once

/// What only the files about relays keep. Under `relay_api_mutex`, but where another one is named.

#include <memory>

#include <pjmedia/transport_stats.h>

#include "relays.h"

/// A message about latencies that came before the relays that it is about.
struct queued_latencies {
    char jid_text[80] = {};
    transport_relay_latency entries[KO_MAX_RELAYS];
    size_t count = 0;
};

/// Of `transport_latency_batch::report_type`.
enum relay_report_type : int32_t {
    kReportClientElection = 0,
    kReportServerElection = 1,
    kReportServerElectionAfterFailover = 4,
};

/// Why relays that need no election were refused.
enum relay_xpop_error : uint32_t {
    kXpopInGroup = 0x4,
    kXpopTooMany = 0x8,
};

/// How far binding has come.
struct relay_binding {
    moment started;
    bool has_tcp_started = false;  ///< beside UDP, which stays silent
    bool has_left_udp = false;     ///< for TCP, just now: it had worked before
    moment left_tcp;               ///< for UDP, which answers
    bool has_told_failure = false;
    moment last_failover;
    moment last_no_socket_event;
    bool has_answer_here = false;               ///< a relay has answered since the sockets were made
    std::atomic<bool> has_first_answer{false};  ///< a relay has answered since the last reset
};

/// Who chooses the relay. Changes under the first four mutexes.
struct relay_election {
    int32_t recommended = -1;
    bool is_by_server = false;
    bool uses_xpop = false;
};

/// What the two sides tell each other about how far relays are.
struct relay_latency_reports {
    static constexpr size_t QUEUE = 32;

    uint8_t round = 0;  ///< 6 bits: rises when this client's standing with the relays was reset
    bounded_list<queued_latencies, QUEUE> queue;
    int32_t queue_transaction_id = -1;
    transport_latency_batch batch;
    moment batch_started;
    bool was_failover = false;  ///< since the last batch
    pj_sockaddr failed_relay;   ///< the elected one at that time
};

/// For the statistics.
struct relay_figures {
    moment first_binds_started;
    moment first_bound;           ///< a relay let this client in for the first time
    moment first_latencies_told;  ///< to the peers
    moment first_elected;
    moment elected;
    moment recommended;  ///< the service named a relay
    moment first_other_family_answer;
    uint32_t other_family_pings = 0;
    uint32_t family_choices[2] = {};  ///< how often IPv4 and IPv6 were chosen
    uint32_t subscriptions_sent = 0;
    uint32_t other_elections = 0;  ///< than those that the service had recommended
    moment last_rebind;
    uint32_t failovers = 0;
    uint32_t changes_to_udp = 0;
    ko_relay_silence_stats rebinds;
    ko_relay_silence_stats resets;
    uint32_t alloc_errors = 0;  ///< a bit for each code with which a relay refused this client
    uint32_t anomalies = 0;     ///< ko_transport_anomaly, ko_transport_relay_error
    uint32_t xpop_errors = 0;   ///< relay_xpop_error
};

struct ko_relay_state {
    relay_binding binding;
    relay_election election;
    relay_latency_reports latencies;
    relay_figures figures;
};

/// For records that can't be copied.
template <class T>
void start_anew(T& record)
{
    std::destroy_at(&record);
    std::construct_at(&record);
}

// Under `relay_api_mutex`.

/// For so long nothing may come before relays are asked in other ways.
constexpr uint32_t KO_SILENCE_MS = 3500;

/// Neither packets nor an answer come. The protocol in use may be blocked now, the relay dead, or this client's address
/// another one.
bool transport_is_way_silent(const transport_p2p* transport, const transport_relay& relay);
/// Latencies that waited for their relays count now.
void transport_apply_queued_latencies(transport_p2p* transport);
/// The own latency to a relay is there: the peers are told, once.
void transport_report_latency(transport_p2p* transport, int32_t relay, int32_t protocol);
/// `check`: only when it was heard once, but not for a minute.
pj_status_t transport_rebind_relay(transport_p2p* transport, int32_t relay, bool check, bool force);
/// The service chose it, or it is the only one of its kind.
void transport_elect_by_server(transport_p2p* transport, int32_t relay);
/// For who gets to know this client's address at the relay in use.
void store_server_reflexive_ip(transport_p2p* transport, int32_t relay, const pj_sockaddr& address);
