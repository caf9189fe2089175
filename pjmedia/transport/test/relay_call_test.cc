/// The network transport over relays that run beside the test.

#include <algorithm>
#include <span>

#include <pj/big_endian.h>
#include <pj/status.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/transport_stats.h>
#include <testing/happens.h>
#include <testing/test_clock.h>

#include "call_over_relays.h"
#include "packets/receiving.h"
#include "packets/relay_messages.h"
#include "paths/alt_network_state.h"
#include "relays/relay_state.h"
#include "transport_p2p_state.h"

namespace {

// Lets two transports call each other over relay processes, disturbs the relays with text commands
// and watches how the call goes on. Most tests follow one path: set options, meet, wait for a
// connection or a settled election, start media, then change the mood, loss or delay of a relay.
// Nothing is expected at a fixed moment; happens() polls a condition, and conditions that need
// traffic send it themselves. Options have to be set before the ends meet, and a relay is known by
// its place in the list given to meet().
struct two_ends : call_over_relays {
    transport_end a{endpoint, "a@@", true};
    transport_end b{endpoint, "b@@", false};

    // Both ends stop before either is destroyed; the members alone would go one after the other, b
    // first.
    ~two_ends()
    {
        a.stop();
        b.stop();
    }
    void meet(const std::vector<relay_process*>& relays)
    {
        a.meet(relays, b, 1);
        b.meet(relays, a, 2);
    }
    /// They meet, and media start once each has a relay.
    testing::AssertionResult begin_call(const std::vector<relay_process*>& relays)
    {
        meet(relays);
        // Media start even if this fails. The result goes back to the test, which decides whether
        // to go on.
        const testing::AssertionResult result = happens([&] { return are_connected(); });
        a.start_media();
        b.start_media();
        return result;
    }
    bool are_connected() const { return a.count(kRelayConnectionCreated) > 0 && b.count(kRelayConnectionCreated) > 0; }
    /// Both know all ways, and no other relay will be elected.
    bool are_settled() const
    {
        return std::ranges::all_of(std::initializer_list{&a, &b}, [](const transport_end* end) {
            const ko_mutex_guard lock(end->transport->relay_api_mutex);
            const auto& relays = end->transport->relays;
            // Without relays this would be true of an empty list, so a relay in use is asked for
            // first. Each relay then needs a latency measured here and one told by the peer, since
            // a missing one could still change the election.
            return end->relay_in_use() >= 0 && std::ranges::all_of(relays, [](const transport_relay& relay) {
                       return relay.own_latencies[0].is_valid() && relay.peer_latencies[0][0].is_valid();
                   });
        });
    }
    /// Packets go both ways until some arrive.
    testing::AssertionResult packets_arrive()
    {
        const int a_before = a.received, b_before = b.received;
        // Each look sends another pair, so single losses don't matter. Four new packets at each
        // end are enough; earlier ones are left out by the counts taken before.
        return happens([&] {
            a.send(seq_);
            b.send(seq_++);
            return a.received > a_before + 3 && b.received > b_before + 3;
        });
    }

private:
    // Goes on over several calls of packets_arrive(), so that later packets don't look like
    // repeats of earlier ones.
    uint16_t seq_ = 0;
};

std::string counts_of(relay_process& relay)
{
    return relay.tell("counts");
}

TEST(RelayCall, TheNearestRelayCarriesTheCall)
{
    relay_process far, near, farther;
    far.tell("in delay=500");
    farther.tell("in delay=700");
    two_ends ends;
    ends.meet({&far, &near, &farther});
    ASSERT_TRUE(happens([&] { return ends.are_connected(); }));
    // The first connection may be over another relay. The near one is second in the list, so both
    // ends must come to index 1.
    ASSERT_TRUE(happens([&] { return ends.a.relay_in_use() == 1 && ends.b.relay_in_use() == 1; }))
        << ends.a.relay_in_use() << ends.b.relay_in_use() << counts_of(near);
    ends.a.start_media();
    ends.b.start_media();
    EXPECT_TRUE(ends.packets_arrive()) << counts_of(near);
}

TEST(RelayCall, ClientsAndTheServerTellEachOtherHowTheyReceive)
{
    relay_process relay;
    relay.tell("in a@@ delay=20 rate=500000");
    two_ends ends;
    ko_trov_mcs* sessions[2];
    for (int i = 0; transport_end * end : {&ends.a, &ends.b}) {
        end->options.sfu.enable_trov_sfu = true;
        // Ten reports a second, so that the figures below come soon.
        end->options.sfu.participant_report_interval_ms = 100;
        // Applied by hand, so that the options hold before the session is created.
        ko_transport_p2p_apply_options(end->transport, end->options);
        ASSERT_EQ(ko_transport_create_trov_mcs(end->transport), PJ_SUCCESS);
        sessions[i++] = ko_transport_get_trov_mcs(end->transport);
    }
    ASSERT_TRUE(ends.begin_call({&relay}));
    ASSERT_TRUE(ends.packets_arrive());
    // The loss begins after the call has been running, and concerns only what a@@ sends. Delay and
    // rate are given again because both are checked below.
    relay.tell("in a@@ delay=20 rate=500000 loss=0.5");

    ko_trov_mcs_stats own;
    trov_peer_network_stat of_a;
    EXPECT_TRUE(happens([&] {
        // Loss shows only while packets flow, so each look sends more. The limit of 0.2 lies well
        // below the real 0.5 and leaves room for chance.
        ends.packets_arrive();
        ko_trov_mcs_get_stats(sessions[0], &own);
        return own.rtt.all.last >= 20 && own.uplink.loss > 0.2f &&
               ko_trov_sfu_get_peer_network_conn_stat(sessions[1], "a@@", &of_a) && of_a.e2e_rtt.all.count > 0;
    })) << own.rtt.all.last
        << " ms, " << own.uplink.loss;
    EXPECT_EQ(own.reported_uplink, 500'000u);
    // Brings the downlink loss up to date before it is read.
    ko_trov_mcs_calc_dl_plr(sessions[1]);
    ko_trov_mcs_get_stats(sessions[1], &own);
    EXPECT_EQ(own.downlink.loss, 0) << "what is lost on the way to the server isn't lost on the way from it";
    EXPECT_EQ(own.rx_errors + own.tx_errors, 0u);
}

TEST(RelayCall, TellsHowOftenPacketsWereNumberedAnew)
{
    relay_process relay;
    two_ends ends;
    for (transport_end* end : {&ends.a, &ends.b})
        end->options.sfu.enable_trov_sfu = end->options.sfu.enable_trov_roc_attr = true;
    ASSERT_TRUE(ends.begin_call({&relay}));
    ASSERT_TRUE(ends.packets_arrive());
    EXPECT_EQ(ends.b.heard_rollovers, 0u);
    // Changed in mid-call: the peer has to learn of it from the packets and not from the start of
    // the call.
    ends.a.rollovers = 3;
    EXPECT_TRUE(happens([&] {
        ends.a.send(1, 100, transport_end::PICTURE);
        return ends.b.heard_rollovers == 3;
    })) << counts_of(relay);
}

TEST(RelayCall, PicturesWaitForTheStreamsAndNobodyWaitsForThem)
{
    relay_process relay;
    two_ends ends;
    ends.meet({&relay});
    ASSERT_TRUE(happens([&] { return ends.are_connected(); }));
    ends.a.start_media();
    // This end can't take pictures yet, though its sound already runs.
    ends.b.start_media(false);
    constexpr int pictures = 20;
    for (uint16_t i = 0; i < pictures; i++)
        ends.a.send(i, 1000, transport_end::PICTURE);
    // Sound has to pass while twenty pictures wait in front of it.
    ASSERT_TRUE(ends.packets_arrive()) << counts_of(relay);
    EXPECT_EQ(ends.b.received_pictures, 0);

    ko_transport_set_media_pipeline_ready(ends.b.transport);
    ASSERT_TRUE(ends.packets_arrive());
    // All twenty come out once the streams are ready; none was dropped for waiting.
    EXPECT_EQ(ends.b.received_pictures, pictures);
}

TEST(RelayCall, AnotherRelayTakesOverFromASilentOne)
{
    relay_process relays[2];
    two_ends ends;
    for (transport_end* end : {&ends.a, &ends.b}) {
        end->leaves_silent_relays_soon();
        end->options.sfu.enable_hbh_srtp = true;
    }
    ends.meet({&relays[0], &relays[1]});
    // Media begin after the election is settled. Otherwise a late latency could move the call, and
    // the change below wouldn't prove that silence did it.
    ASSERT_TRUE(happens([&] { return ends.are_settled(); }));
    const int32_t first = ends.a.relay_in_use();
    // With two relays, 1 - first is the other one: 0 gives 1, and 1 gives 0.
    relay_process& next = relays[1 - first];
    ends.a.start_media();
    ends.b.start_media();
    ASSERT_TRUE(ends.packets_arrive());
    relays[first].tell("mood silent");
    ASSERT_TRUE(happens([&] { return ends.a.relay_in_use() == 1 - first && ends.b.relay_in_use() == 1 - first; }));
    EXPECT_TRUE(ends.packets_arrive()) << counts_of(next);
    next.tell("report a@@ 80c9000100000001");
    EXPECT_TRUE(happens([&] { return ends.a.count(kRelayKeysOutdated) == 1; }))
        << "the old keys were for the other relay";

    const ko_transport_stats stats = ko_transport_get_stats(ends.a.transport);
    EXPECT_TRUE(stats.relays.is_bound && stats.relays.bound_ms && stats.relays.told_to_elected_ms);
    // Either end may notice the silence first and take the other along, so failovers and resets
    // are added up over both.
    const ko_transport_relay_stats of_b = ko_transport_get_stats(ends.b.transport).relays;
    EXPECT_GT(stats.relays.failovers + of_b.failovers, 0);
    EXPECT_GT(stats.relays.resets.own_packets.count + stats.relays.resets.both.count + of_b.resets.own_packets.count +
                  of_b.resets.both.count,
              0)
        << "how long it was silent";
    EXPECT_EQ(pj_sockaddr_get_port(&stats.relays.elected), next.udp_port);
}

TEST(RelayCall, AnotherRelayTakesOverFromOneThatRefusesItsClients)
{
    relay_process relays[2];
    two_ends ends;
    for (transport_end* end : {&ends.a, &ends.b}) {
        end->leaves_silent_relays_soon();
        end->options.re.relay_bind_params[0].bind_timeout_in_msec = 100;
    }
    ends.meet({&relays[0], &relays[1]});
    ASSERT_TRUE(happens([&] { return ends.are_settled(); }));
    const int32_t first = ends.a.relay_in_use();
    ends.a.start_media();
    ends.b.start_media();
    ASSERT_TRUE(ends.packets_arrive());
    relays[first].tell("mood silent");
    // The silence has to last until the allocation is lost. Then the client asks anew, and it is
    // this question that the relay refuses.
    ASSERT_TRUE(happens([&] { return !ends.a.transport->relays[first].is_allocated; }));
    relays[first].tell("mood refusing");
    EXPECT_TRUE(happens([&] { return ends.a.relay_in_use() == 1 - first && ends.b.relay_in_use() == 1 - first; }));
    EXPECT_TRUE(ends.packets_arrive()) << counts_of(relays[1 - first]);
}

/// The service chose the relay. It chooses another one when it learns that this one failed.
TEST(RelayCall, TheServiceLearnsThatItsRelayFailed)
{
    relay_process relays[2];
    two_ends ends;
    ends.a.leaves_silent_relays_soon();
    ends.a.options.tp.relay_latency_batch_params.send_batched_relay_latencies = true;
    ends.meet({&relays[0], &relays[1]});
    transport_p2p* const transport = ends.a.transport;
    {
        const ko_mutex_guard lock(transport->relay_api_mutex);
        // Set under the lock that guards the relays, before the service's choice is handed in.
        transport->relay_state->election.is_by_server = true;
    }
    // The choice names a relay by its address. The test waits until that relay is allocated, so
    // that the election can take effect.
    ASSERT_TRUE(happens([&] { return transport->relays[0].is_allocated.load(); }));
    ASSERT_EQ(ko_transport_p2p_handle_server_elected_relay(transport, transport->relays[0].addresses[0].primary),
              PJ_SUCCESS);
    ends.a.start_media();
    transport_latency_batch batch;
    // Takes the first batch out before the relay falls silent; what comes later then belongs to
    // the failover.
    ko_transport_take_batched_relay_latencies(transport, &batch);
    EXPECT_EQ(batch.report_type, kReportServerElection);
    relays[0].tell("mood silent");
    ASSERT_TRUE(happens([&] { return ko_transport_get_stats(transport).relays.failovers > 0; }));
    // Asked until there is something to report, as the latencies come in after the failover.
    ASSERT_TRUE(happens([&] { return ko_transport_prepare_batched_relay_latencies(transport, true); }));
    ko_transport_take_batched_relay_latencies(transport, &batch);
    EXPECT_EQ(batch.report_type, kReportServerElectionAfterFailover);
}

TEST(RelayCall, TellsWhenAPeerComesThroughAnotherRelay)
{
    relay_process relays[2];
    two_ends ends;
    ends.meet({&relays[0], &relays[1]});
    ASSERT_TRUE(happens([&] { return ends.are_settled(); }));
    ends.a.start_media();
    ends.b.start_media();
    ASSERT_TRUE(ends.packets_arrive());
    const int32_t first = ends.b.relay_in_use();
    // Goes through the other relay first and then back, so both changes of the flag are seen.
    for (const int32_t relay : {1 - first, first}) {
        // Just the port in the route of a changes. Nobody elects anything, so b can learn of it
        // only from where the packets come.
        transport_update_route(ends.a.transport, [&](transport_route& route) {
            pj_sockaddr_set_port(&route.relay_address, relays[relay].udp_port);
        });
        EXPECT_TRUE(happens([&] {
            ends.a.send(1);
            return ends.b.hears_through_relay == (relay == first);
        }));
    }
}

TEST(RelayCall, GoesOverTcpWhereUdpIsBlocked)
{
    for (const char* framing : {"plain", "scrambled", "tls"}) {
        // Each round has its own two relays, both with the framing that the clients are set to
        // below.
        relay_process relay({framing}), next({framing});
        two_ends ends;
        for (transport_end* end : {&ends.a, &ends.b}) {
            end->options.tp.transport_protocol_policy = 3;
            // UDP gets a tenth of a second to answer before TCP is tried.
            end->options.re.udp_bind_timeout_for_tcp_in_msec = 100;
            end->options.tp.ko_asock_cfg.enable_tls_connection = std::string(framing) == "tls";
            end->options.tp.ko_asock_cfg.tcp_xor_params.enabled = std::string(framing) == "scrambled";
        }
        relay.tell("in loss=1");  // TCP is not lost, only later
        ASSERT_TRUE(ends.begin_call({&relay})) << framing << counts_of(relay);
        EXPECT_EQ(ends.a.transport->protocol, kTransportProtocolTCP);
        EXPECT_TRUE(ends.packets_arrive()) << framing << counts_of(relay);

        next.tell("in loss=1");
        // A second meeting in mid-call. The new list has one relay, so both ends must come to
        // index 0, again over TCP.
        ends.meet({&next});
        EXPECT_TRUE(happens([&] { return ends.a.relay_in_use() == 0 && ends.b.relay_in_use() == 0; }))
            << framing << counts_of(next);
        EXPECT_TRUE(ends.packets_arrive()) << framing << counts_of(next);

        relay.tell("mood silent");
        // All sets of parameters are changed, whichever of them the binds go by. Two retries make
        // the failure come soon.
        for (ko_relay_bind_params& params : ends.a.options.re.relay_bind_params)
            params.max_bind_retries = 2;
        ends.meet({&relay});
        EXPECT_TRUE(happens([&] { return ends.a.count(kRelayBindsFailed) > 0; })) << framing;
    }
}

TEST(RelayCall, GoesOnOverTheOldRelayUntilNewOnesAnswer)
{
    relay_process old, silent;
    silent.tell("mood silent");
    two_ends ends;
    ASSERT_TRUE(ends.begin_call({&old}));
    ASSERT_TRUE(ends.packets_arrive());
    // Only a gets the new list, and its relay never answers. Packets that still reach b must have
    // gone over the old one.
    ends.a.meet({&silent}, ends.b, 1);
    const int before = ends.b.received;
    EXPECT_TRUE(happens([&] {
        ends.a.send(1000);
        return ends.b.received > before + 3;
    })) << counts_of(old);
}

TEST(RelayCall, StrangersDontHideThatNothingComes)
{
    relay_process relay;
    two_ends ends;
    ASSERT_TRUE(ends.begin_call({&relay}));
    ASSERT_TRUE(ends.packets_arrive());
    ASSERT_TRUE(happens([&] { return ends.b.count(kRxTrafficStarted) == 1; }));
    // From here on only the stranger's datagrams reach b.
    relay.tell("mood silent");

    ko_candidate place;
    // The stranger needs an address at which b listens, and takes its first local candidate.
    ASSERT_EQ(ko_transport_p2p_get_local_candidates(ends.b.transport, &place, 1), 1u);
    pj_sock_t stranger;
    ASSERT_EQ(pj_sock_socket(PJ_AF_INET, PJ_SOCK_DGRAM, 0, &stranger), PJ_SUCCESS);
    // Sends one datagram and waits until b has counted it as coming from an unknown source.
    // Otherwise a lost datagram would let the test pass without a stranger.
    const auto bother = [&] {
        const uint64_t before = ends.b.transport->traffic.rx_unknown_source;
        const uint8_t sound[100] = {0x80, 120};
        int64_t size = sizeof sound;
        pj_sock_sendto(stranger, sound, &size, 0, &place.address, pj_sockaddr_get_len(&place.address));
        return happens([&] { return ends.b.transport->traffic.rx_unknown_source > before; });
    };
    // Two rounds of 3 s pass the five seconds after which silence is told, with a stranger's
    // packet in each.
    for (int i = 0; i < 2; i++) {
        let_time_pass(std::chrono::seconds(3));
        ASSERT_TRUE(bother());
    }
    EXPECT_TRUE(happens([&] {
        // Silence is looked for when something is sent, so b has to keep sending.
        ends.b.send(1);
        return bother() && ends.b.count(kRxTrafficStopped) == 1;
    }));
    pj_sock_close(stranger);
}

/// The first packets come just when the application tells of the network, too.
TEST(RelayCall, TellsThatPacketsComeWhenItStartsAnewAtThatMoment)
{
    relay_process relay;
    two_ends ends;
    ASSERT_TRUE(ends.begin_call({&relay}));
    // The application misses the event for the first packets, which is only noted in
    // last_unheeded.
    ends.b.heeds_events = false;
    ASSERT_TRUE(ends.packets_arrive());
    ASSERT_TRUE(happens([&] { return ends.b.last_unheeded == kRxTrafficStarted; }));
    ends.b.leave_network();
    ends.b.heeds_events = true;
    ends.b.meet({&relay}, ends.a, 2);
    ends.b.start_media();
    // The start was reported once already, to nobody. After the new meeting it must be reported
    // again, and once.
    EXPECT_TRUE(happens([&] { return ends.b.count(kRxTrafficStarted) == 1; }));
}

TEST(RelayCall, ARelayThatOnlyPassesPacketsOnSilencesNobody)
{
    relay_process relay;
    two_ends ends;
    for (transport_end* end : {&ends.a, &ends.b})
        end->leaves_silent_relays_soon();
    ASSERT_TRUE(ends.begin_call({&relay}));
    ASSERT_TRUE(ends.packets_arrive());
    relay.tell("mood mute");
    // With its questions unanswered the allocation is lost, although packets still pass.
    ASSERT_TRUE(happens([&] { return !ends.b.transport->relays[0].is_allocated; }));
    // Nine seconds in all, more than the five that count as silence, with packets coming in every
    // round.
    for (int i = 0; i < 3; i++) {
        let_time_pass(std::chrono::seconds(3));
        ASSERT_TRUE(ends.packets_arrive()) << counts_of(relay);
    }
    EXPECT_EQ(ends.b.count(kRxTrafficStopped), 0);
}

/// Anybody can write the relay's address on a datagram.
TEST(RelayCall, UnsignedAnswersToSizedPingsAreRefused)
{
    relay_process relay;
    two_ends ends;
    ASSERT_TRUE(ends.begin_call({&relay}));
    transport_p2p* const transport = ends.a.transport;
    // The state in which answers to sized pings are awaited; pongs counts those that are accepted.
    ko_transport_alt_network_set_state(transport, kAltNetworkTesting);
    constexpr uint8_t other_key[16] = {7};
    // No key, a wrong one and the right one, in this order: the first two must leave the count at
    // 0 before the last raises it to 1.
    for (const std::span<const uint8_t> key : {std::span<const uint8_t>(), {other_key}, transport->requests.mi_key()}) {
        uint8_t answer[128];
        byte_cursor message;
        byte_cursor_init(&message, answer, sizeof answer);
        const uint8_t server_time[8] = {};
        // One byte for the kind of payload and eight for the time, written from the second byte
        // on. With the present time in it, the answer isn't refused for its age.
        uint8_t own_time[9] = {KO_PING_PAYLOAD_TIME};
        write_be64(&own_time[1], pj_now().u64);
        ASSERT_TRUE(ko_stun_write_header(&message, KO_STUN_SIZED_PING_RESPONSE, KO_STUN_COOKIE, {}) &&
                    ko_stun_add_binary_attr(&message, KO_STUN_SERVER_TIME, server_time) &&
                    ko_stun_add_binary_attr(&message, KO_STUN_REFLEXIVE_PAYLOAD, own_time) &&
                    ko_stun_add_xor_relayed_address_and_integrity(&message, nullptr, key));
        // Given straight to the transport with the relay's own address as its source, so the three
        // answers differ only in their signature.
        ko_transport_on_data(transport->connections[0].sockets[0], answer, message.position,
                             transport->relays[0].addresses[0].primary);
        // Compares where the keys lie, not their bytes. This is true for the third round alone,
        // and true counts as 1.
        EXPECT_EQ(transport->alt_network->pongs[0], key.data() == transport->requests.key);
    }
}

TEST(RelayCall, PacketsWithWrongTagsAreNotHeard)
{
    // The round with equal keys shows that packets do come when the tags are right; without it,
    // the silence of the other round would prove little.
    for (const char digit : {'7', '8'}) {
        relay_process relay;
        two_ends ends;
        for (transport_end* end : {&ends.a, &ends.b}) {
            end->options.sfu.enable_trov_sfu = true;
            end->relay_tag_key = std::string(64, '7');
        }
        ends.a.relay_tag_key = std::string(64, digit);
        ASSERT_TRUE(ends.begin_call({&relay}));
        if (digit == '7') {
            EXPECT_TRUE(ends.packets_arrive()) << counts_of(relay);
            continue;
        }
        EXPECT_TRUE(happens([&] {
            ends.a.send(1);
            ends.b.send(1);
            // Waits for several refused packets, so that the zero below means refused and not
            // merely late.
            return ends.a.transport->traffic.tag_failures > 3;
        })) << counts_of(relay);
        EXPECT_EQ(ends.a.received + ends.b.received, 0);
    }
}

TEST(RelayCall, TcpTakesOverWhereUdpGetsBlockedInMidCall)
{
    relay_process relay;
    two_ends ends;
    for (transport_end* end : {&ends.a, &ends.b}) {
        end->options.tp.transport_protocol_policy = 3;
        // Frequent pings let the ends notice soon that UDP no longer gets through.
        end->options.tp.relay_ping_interval = 100;
    }
    ASSERT_TRUE(ends.begin_call({&relay}));
    ASSERT_TRUE(ends.packets_arrive());
    // Without this check a call that began over TCP would pass as well.
    ASSERT_EQ(ends.a.transport->protocol, kTransportProtocolUDP);
    relay.tell("in loss=1");  // TCP is not lost, only later
    EXPECT_TRUE(happens([&] {
        return ends.a.transport->protocol == kTransportProtocolTCP &&
               ends.b.transport->protocol == kTransportProtocolTCP;
    })) << counts_of(relay);
    EXPECT_TRUE(ends.packets_arrive()) << counts_of(relay);
}

/// The peer's packets still come, and a relay that nobody uses hasn't been asked since.
TEST(RelayCall, TcpTakesOverWhereOnlyOwnPacketsGetBlocked)
{
    relay_process relay, other;
    two_ends ends;
    for (transport_end* end : {&ends.a, &ends.b}) {
        end->leaves_silent_relays_soon();
        // Comes after leaves_silent_relays_soon(), so that this minute stands whatever was set
        // there.
        end->options.tp.relay_unresponsive_reset_timeout = 60'000;
        end->options.tp.transport_protocol_policy = 3;
    }
    ASSERT_TRUE(ends.begin_call({&relay, &other}));
    ASSERT_TRUE(happens([&] { return ends.are_settled(); }));
    for (relay_process* each : {&relay, &other})
        each->tell("in a@@ loss=1");  // TCP is not lost, only later
    // At b packets arrive only if a has gone over to TCP, as both relays drop its datagrams.
    EXPECT_TRUE(ends.packets_arrive()) << counts_of(relay);
}

/// A relay sends to where it was asked from last. Here another socket stands for the connection that was closed.
TEST(RelayCall, ALateQuestionOverTcpCostsNoSoundWhenUdpIsFreeAgain)
{
    relay_process relay;
    two_ends ends;
    for (transport_end* end : {&ends.a, &ends.b}) {
        end->options.tp.transport_protocol_policy = 3;
        end->options.re.udp_bind_timeout_for_tcp_in_msec = 100;
    }
    relay.tell("in loss=1");  // TCP is not lost, only later
    ASSERT_TRUE(ends.begin_call({&relay}));
    ASSERT_TRUE(ends.packets_arrive());
    transport_p2p* const transport = ends.a.transport;
    ASSERT_EQ(transport->protocol, kTransportProtocolTCP);
    relay.tell("in loss=0");
    // The call began over TCP and has to find its way back to UDP first; only then is a question
    // over TCP a late one.
    ASSERT_TRUE(happens([&] { return transport->protocol == kTransportProtocolUDP; }));

    const transport_relay& of_a = transport->relays[0];
    const pj_sockaddr& place = of_a.addresses[0].primary;
    // Carries the token and key of a, so the relay takes it for a question from a and notes the
    // other socket as the place to send to.
    const ko_relay_request request = {
        .relay = place, .token = {of_a.token.data, of_a.token.length}, .integrity_key = transport->requests.mi_key()};
    uint8_t question[512];
    auto size = static_cast<int64_t>(ko_transport_build_relay_request(request, question));
    pj_sock_t elsewhere;
    ASSERT_EQ(pj_sock_socket(PJ_AF_INET, PJ_SOCK_DGRAM, 0, &elsewhere), PJ_SUCCESS);
    ASSERT_EQ(pj_sock_sendto(elsewhere, question, &size, 0, &place, pj_sockaddr_get_len(&place)), PJ_SUCCESS);
    // Packets must reach a as well, so the relay has to learn the right place again.
    EXPECT_TRUE(ends.packets_arrive()) << counts_of(relay);
    pj_sock_close(elsewhere);
}

TEST(RelayCall, TellsOnceThatNoRelayAnswersAndGoesOnAsking)
{
    relay_process relay;
    relay.tell("mood silent");
    two_ends ends;
    ends.a.options.re.relay_bind_params[0].max_bind_retries = 2;
    ends.meet({&relay});
    ASSERT_TRUE(happens([&] { return ends.a.count(kRelayBindsFailed) == 1; }));
    EXPECT_EQ(ends.a.count(kRelayConnectionCreated), 0);
    ASSERT_TRUE(happens([&] {
        const ko_mutex_guard lock(ends.a.transport->relay_api_mutex);
        // More than the two retries after which the failure was told: asking goes on beyond that
        // limit.
        return ends.a.transport->relays[0].binds[0].retries > 5;
    }));
    relay.tell("mood normal");
    EXPECT_TRUE(happens([&] { return ends.are_connected(); }));
    // Neither the further retries nor the late connection has told the failure a second time.
    EXPECT_EQ(ends.a.count(kRelayBindsFailed), 1);
}

TEST(RelayCall, FindsTheDirectPathAndComesBackFromIt)
{
    relay_process relay;
    two_ends ends;
    for (transport_end* end : {&ends.a, &ends.b})
        end->options.tp.disable_p2p_transport = false;
    const uint8_t a_key[16] = {1}, b_key[16] = {2};
    // The keys are set crosswise: what one end has as its key, the other has as the key of its
    // peer.
    ko_transport_set_p2p_key(ends.a.transport, b_key, sizeof b_key);
    ko_transport_set_p2p_peer_key(ends.a.transport, a_key, sizeof a_key);
    ko_transport_set_p2p_key(ends.b.transport, a_key, sizeof a_key);
    ko_transport_set_p2p_peer_key(ends.b.transport, b_key, sizeof b_key);
    ASSERT_TRUE(ends.begin_call({&relay}));
    // Stands in for the signalling: the addresses of one end are handed to the other, in both
    // directions.
    const auto tell_candidates = [](transport_end& from, transport_end& to) {
        ko_candidate candidates[KO_MAX_CANDIDATES];
        const size_t count = ko_transport_p2p_get_local_candidates(from.transport, candidates, KO_MAX_CANDIDATES);
        ko_transport_p2p_add_remote_candidates(to.transport, candidates, count);
    };
    tell_candidates(ends.a, ends.b);
    tell_candidates(ends.b, ends.a);
    ASSERT_TRUE(happens([&] {
        return ko_transport_has_selected_pair(ends.a.transport) && ko_transport_has_selected_pair(ends.b.transport);
    }));
    EXPECT_TRUE(ends.packets_arrive());
    EXPECT_GT(ends.a.transport->traffic.tx_p2p_packets, 0U);

    // Nothing comes back any more: the relay is still there.
    ko_transport_p2p_clear_local_candidates(ends.b.transport);
    // Longer than five seconds without an answer. The sending below then makes a give up the
    // direct pair.
    let_time_pass(std::chrono::seconds(6));
    EXPECT_TRUE(happens([&] {
        ends.a.send(1);
        return !ko_transport_has_selected_pair(ends.a.transport);
    }));
    const ko_transport_path_stats paths = ko_transport_get_stats(ends.a.transport).paths;
    EXPECT_EQ(paths.p2p_successes, 1);
    // One success and one failover: the path was left once, and a didn't go back and forth.
    EXPECT_EQ(paths.p2p_failovers, 1);
}

}  // namespace
