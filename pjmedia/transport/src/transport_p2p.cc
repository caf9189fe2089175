/// The network transport: its life and its settings.

#include <pjmedia/transport_p2p.h>

#include <algorithm>
#include <utility>

#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjlib-util/wipe.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/ko_trov_mcs.h>
#include <pjmedia/transport_options.h>

#include "packets/early_pictures.h"
#include "packets/ko_xor_cipher.h"
#include "packets/receiving.h"
#include "packets/sending.h"
#include "paths/checklist.h"
#include "paths/local_candidates.h"
#include "relays/relay_state.h"
#include "transport_p2p_state.h"
#include "transport_worker.h"

namespace {

// Builds a transport from one memory pool, takes it down again, and spreads its settings to the
// parts that need them. Creation runs through mutexes, worker and helpers, and a failure at any
// step goes to the same release function that ends a normal life, so release has to cope with a
// half-built transport. Destruction stops the worker and closes the sockets, then waits for the
// endpoint to finish before anything is freed. Options are stored under the state mutexes, and
// senders get a copy of their share under the send mutex, so that sending never waits for the
// others.
constexpr char SENDER[] = "ko_transport.cc";
constexpr char NAME[] = "transport_p2p";
// Bounds the range that options may ask for: 250 becomes 100 and -5 becomes 0.
constexpr int32_t MAX_PORT_PREDICTING_RANGE = 100;

// Ties a mutex to its name and priority by pointer to member, so one table serves to create, to
// release and to destroy them for any transport.
struct ordered_mutex {
    const char* name;
    ko_mutex* transport_p2p::*mutex;
    ko_mutex_priority priority;
};
// The rows follow the order in which the mutexes are taken. A new recursive mutex needs a row
// here, or it is neither created nor destroyed.
constexpr ordered_mutex MUTEXES[] = {
    {"tp_p2p-rrx-mutex", &transport_p2p::rx_mutex, KO_MUTEX_TRANSPORT_RX},
    {"tp_p2p-list-mutex", &transport_p2p::list_mutex, KO_MUTEX_TRANSPORT_LIST},
    {"tp_p2p-rapi-mutex", &transport_p2p::relay_api_mutex, KO_MUTEX_TRANSPORT_RELAY_API},
    {"tp_p2p-rc-mutex", &transport_p2p::relay_context_mutex, KO_MUTEX_TRANSPORT_RELAY_CONTEXT},
    {"tp_p2p-altnet-mutex", &transport_p2p::alt_network_mutex, KO_MUTEX_TRANSPORT_ALT_NETWORK},
};

// Hands the status back unchanged, so a call can be logged and tested in one expression.
pj_status_t logged(pj_status_t status, const char* what)
{
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "%s error: %d", what, status);
    return status;
}

// Stops at the first failure and leaves what was created in the transport, where transport_release
// finds it. The last two are simple mutexes and not recursive: a thread that holds one must not
// take it again.
pj_status_t create_mutexes(transport_p2p* transport)
{
    for (const auto& [name, mutex, priority] : MUTEXES)
        if (const pj_status_t status = logged(
                ko_mutex_create_recursive(transport->pool, name, priority, &(transport->*mutex)), "pj_mutex_create"))
            return status;
    if (const pj_status_t status = logged(
            pj_mutex_create_simple(transport->pool, "tp_p2p-stats-mutex", &transport->stats_mutex), "pj_mutex_create"))
        return status;
    return logged(pj_mutex_create_simple(transport->pool, "tp_p2p-send-mutex", &transport->send_mutex),
                  "pj_mutex_create");
}

// Gives worker creation the same shape as the other steps, so that ko_transport_p2p_create can run
// them in one loop.
pj_status_t create_worker(transport_p2p* transport)
{
    return logged(ko_transport_worker_create(transport, &transport->worker), "ko_transport_worker_create");
}

// Each helper is stored in the transport as soon as it exists, so an early return loses nothing.
// The slots and the relay state are plain pool memory; they need no destroy call and vanish with
// the pool.
pj_status_t create_helpers(transport_p2p* transport)
{
    if (const pj_status_t status =
            logged(pj_initial_bwe_create(transport, &transport->initial_bwe), "pj_initial_bwe_create"))
        return status;
    if (const pj_status_t status =
            logged(ko_packet_cache_create(transport->pool, &transport->sending.cache), "ko_packet_cache_create"))
        return status;
    if (const pj_status_t status = logged(ko_early_pictures_create(transport), "ko_early_pictures_create"))
        return status;
    if (const pj_status_t status =
            logged(ko_direct_paths_create(transport, &transport->direct_paths), "ko_direct_paths_create"))
        return status;
    if (const pj_status_t status =
            logged(ko_alt_network_create(transport, &transport->alt_network), "ko_alt_network_create"))
        return status;
    if (const pj_status_t status =
            logged(ko_network_state_create(transport, &transport->network_state), "ko_network_state_create"))
        return status;
    transport->sending.slots = pj_pool_new<ko_send_slots>(transport->pool);
    transport->relay_state = pj_pool_new<ko_relay_state>(transport->pool);
    if (!transport->sending.slots || !transport->relay_state)
        return PJ_ENOMEM;
    return logged(ko_one_side_bwe_create(transport, &transport->one_side_bwe), "ko_one_side_bwe_create");
}

/// Group calls disable them. One that has become a call between two may look for them again if the parameters say so.
bool may_use_direct_paths(const transport_p2p* transport)
{
    // The policy is a set of bits, and only the lowest counts here: policies 1 and 3 permit direct
    // paths, policy 2 does not, as 2 & 1 is 0.
    constexpr uint32_t over_udp = 1;
    const ko_transport_params& tp = transport->options->tp;
    if (tp.disable_p2p_transport || !(tp.transport_protocol_policy & over_udp))
        return false;
    return !transport_is_group_call(transport) || tp.restart_p2p_negotiation_upon_group_call_downgrade;
}

/// What senders need of the options, since they wait for none of the mutexes that guard them.
void hand_to_senders(transport_p2p* transport, uint32_t scrambler_value)
{
    // The names are bound by position, not by name. A member added to transport_p2p_options or
    // moved within it has to be followed here; two swapped members of like type would compile and
    // mix up settings.
    const auto& [tp, re, xor_cipher, sfu, keep_early_rtcp, max_p2p_failover_attempts] = *transport->options;
    // The copy is put together before the send mutex is taken, from options that the caller's
    // locks keep still. The cellular limit is widened before it is multiplied: 5,000,000 kilobytes
    // make 5,120,000,000 bytes, which would overflow 32 bits.
    const transport_send_options options = {
        .scrambler = xor_cipher,
        .scrambler_value = scrambler_value,
        .fails_without_relay = tp.enable_relay_send_failure_fix,
        .checks_rtcp_length = tp.enable_check_sender_rtcp_length,
        .is_half_duplex = tp.enable_p2p_half_duplex,
        .has_trov = sfu.enable_trov_sfu,
        .reserves_trov = sfu.reserve_trov_in_vid_enc_mtu || sfu.skip_trov_piggyback_mtu_check,
        .reports_on_audio = sfu.tx_participant_report_on_audio,
        .trov_seq_scheme = sfu.trov_seq_num_scheme,
        .report_interval_ms = sfu.participant_report_interval_ms,
        .fast_report_interval_ms = sfu.fast_participant_report_interval_ms,
        .sends_rollover_counter = sfu.enable_trov_roc_attr,
        .tracks_bitrate = tp.tx_bitrate_tracking,
        .bitrate_log_interval_ms = tp.tx_bitrate_logging_interval_ms,
        .cellular_limit_bytes = uint64_t{tp.non_def_cell_data_limit_in_kbytes} * 1024,
    };
    // Held just for the assignment, so a sender sees either the old options or the new ones, never
    // a mixture.
    const pj_mutex_guard lock(transport->send_mutex);
    transport->sending.options = options;
}

// The field is an array reference of fixed size, so a key field of another length does not
// compile.
void set_key(transport_p2p* transport, uint8_t (&field)[KO_P2P_KEY_SIZE], const uint8_t* key, size_t length)
{
    // A missing or short key leaves the former one in place, and the caller learns of it only
    // through the log. Of a longer key just the first KO_P2P_KEY_SIZE bytes are used.
    if (!key || length < KO_P2P_KEY_SIZE) {
        PJ_LOG(1, SENDER, "Error: invalid p2p keylen: %zu", length);
        return;
    }
    const ko_mutex_guard lock(transport->list_mutex);
    std::copy_n(key, KO_P2P_KEY_SIZE, field);
}

}  // namespace

// ---- life ----

void transport_release(transport_p2p* transport)
{
    // Also runs for a transport whose creation stopped halfway, so members may still be null. The
    // mutexes go after the helpers and the worker, which may need them until their own end.
    if (transport->trov_mcs)
        ko_trov_mcs_destroy(transport->trov_mcs);
    ko_one_side_bwe_destroy(transport->one_side_bwe);
    pj_initial_bwe_destroy(transport->initial_bwe);
    ko_packet_cache_destroy(transport->sending.cache);
    if (transport->worker)
        ko_transport_worker_destroy(transport->worker);
    for (pj_mutex_t* mutex : {transport->stats_mutex, transport->send_mutex})
        if (mutex)
            pj_mutex_destroy(mutex);
    for (const ordered_mutex& entry : MUTEXES)
        if (ko_mutex* mutex = transport->*entry.mutex)
            ko_mutex_destroy(mutex);

    // The transport lies in this pool, so the pointer is saved before the wipe clears it.
    // Releasing the pool frees the transport itself, and nothing may touch it afterwards.
    pj_pool_t* pool = transport->pool;
    pj_wipe(transport, sizeof *transport);  // it holds keys
    pj_pool_release(pool);
}

// On success the caller owns the transport and ends it with ko_transport_p2p_destroy. On failure
// everything is released again and the output is left as it was.
pj_status_t ko_transport_p2p_create(const transport_p2p_setting& setting, transport_p2p** out)
{
    if (!setting.endpoint || !out)
        return pj_invalid_arg();
    pj_pool_t* pool = pjmedia_endpt_create_pool(setting.endpoint, NAME, 1000, 1000);
    if (!pool)
        return PJ_ENOMEM;
    auto* transport = pj_pool_new<transport_p2p>(pool);
    auto* options = pj_pool_new<transport_p2p_options>(pool);
    // Only the pool exists so far, so releasing it undoes everything; transport_release would need
    // a transport.
    if (!transport || !options) {
        pj_pool_release(pool);
        return PJ_ENOMEM;
    }
    pj_strncpy_status(transport->name, sizeof transport->name, NAME);
    transport->op = &TRANSPORT_P2P_OPERATIONS;
    transport->user_data = setting.system_context;
    transport->pool = pool;
    transport->setting = setting;
    // Set before the steps below, because the helpers receive the whole transport and may look at
    // its options.
    transport->options = options;
    transport->payload_types = setting.payload_types;
    transport->socket_callbacks = {.on_data_recvfrom = ko_transport_on_data,
                                   .on_data_sent = on_tx_data,
                                   .on_connect_complete = ko_transport_on_tcp_connected};
    // Both numbers begin at the same random value, so the distance of a later id from the base
    // tells how many were given out.
    transport->requests.last_id = transport->requests.base_id = ko_stun_random_tid();

    // Mutexes come first since the later steps are handed the transport and may lock it. A status
    // other than PJ_SUCCESS, which is 0, ends the loop.
    for (const auto step : {create_mutexes, create_worker, create_helpers}) {
        if (const pj_status_t status = step(transport)) {
            transport_release(transport);
            return status;
        }
    }
    *out = transport;
    return PJ_SUCCESS;
}

// The flag goes up first, then worker and sockets stop, so no new work begins while the endpoint
// finishes what is under way. The mutexes have to last until that wait is over, because a late
// callback may still take them.
pj_status_t ko_transport_p2p_destroy(transport_p2p* transport)
{
    if (!transport)
        return pj_invalid_arg();
    PJ_LOG(4, SENDER, "Destroying transport p2p");
    transport->is_destroying = true;
    stop_worker_thread_and_timer(transport);
    transport_close_sockets(transport);
    const uint32_t timeout = transport->options->tp.endpt_event_waiting_timeout_msec;
    PJ_LOG(4, SENDER, "Waiting endpoint event");
    // After a timeout the transport stays allocated, mutexes included, with its worker stopped and
    // its sockets closed.
    if (const pj_status_t status = pjmedia_endpt_wait_graceful_exit(transport->setting.endpoint, timeout)) {
        pj_invalid_arg();
        PJ_LOG(1, SENDER, "Timeout for waiting event for graceful exit (%u)", timeout);
        return status;  // somebody may still use it: better lost memory than used memory
    }
    PJ_LOG(4, SENDER, "Waiting endpoint event done");
    // The next call needs their places at once.
    for (const ordered_mutex& entry : MUTEXES)
        ko_mutex_destroy(std::exchange(transport->*entry.mutex, nullptr));
    // The call may come from a callback on the worker thread, which cannot wait for its own end or
    // free the state it runs on. Release is then left to the worker. The mutexes are already null
    // in either case, so transport_release passes over them.
    if (transport_is_on_worker(transport))
        transport_leave_to_worker(transport);
    else
        transport_release(transport);
    return PJ_SUCCESS;
}

pjmedia_transport* ko_transport_p2p_base(transport_p2p* transport)
{
    // The conversion to the base lets the compiler adjust the address, and null stays null.
    // Callers should use this and not a cast of their own.
    return transport;
}

// ---- options ----

void ko_transport_p2p_apply_options(transport_p2p* transport, const transport_p2p_options& options)
{
    if (!transport) {
        pj_invalid_arg();
        return;
    }
    {
        // All four state mutexes are taken because the options are read under different ones.
        // Holding them keeps a reader from seeing half of the new values.
        const transport_lock_all locks(transport);
        *transport->options = options;
        ko_transport_params& tp = transport->options->tp;
        // The stored copy is clamped, not the caller's. Each call overwrites the whole copy, so
        // the clamp has to be repeated each time.
        tp.port_predicting_range = std::clamp(tp.port_predicting_range, 0, MAX_PORT_PREDICTING_RANGE);

        uint32_t scrambler_value = 0;
        if (ko_xor_cipher_init_state(&scrambler_value) != PJ_SUCCESS)
            return;
        // Takes the send mutex while the others are held, which the order allows as that one comes
        // last.
        hand_to_senders(transport, scrambler_value);
        transport->delivery.early_pictures->wait_ms = tp.media_pipeline_setup_wait_threshold_in_msec;
        // Decided afresh at each call from the new options and the present kind of call. A change
        // of the call between two and a group does not alter it by itself here.
        transport->direct_paths->is_allowed = may_use_direct_paths(transport);
        if (!transport->direct_paths->is_allowed)
            PJ_LOG(2, SENDER, "Warning: ko_transport_p2p_apply_options: P2P negotiation disabled");
        if (tp.discard_peer_packets_for_non_contact)
            PJ_LOG(2, SENDER,
                   "Warning: ko_transport_p2p_apply_options: caller is not in callee's address book, discard incoming "
                   "packets before call is accepted.");
    }
    // These two run after the locks are released, so they can take what they need without regard
    // to the order above.
    transport_keep_early_report(transport, options.keep_early_rtcp);
    ko_packet_cache_configure(transport->sending.cache, options.tp);
}

void ko_transport_set_payload_types(transport_p2p* transport, uint32_t payload_types)
{
    // Replaces the value given at creation; the copy kept in the setting still holds the first
    // one.
    transport->payload_types = payload_types;
}

void ko_transport_set_call_state(transport_p2p* transport, const ko_transport_call_state& state)
{
    {
        // The state is part of the route that senders read, hence the send mutex. It is released
        // before the session is told, so the session's own work does not hold up sending.
        const pj_mutex_guard lock(transport->send_mutex);
        transport->sending.route.call = state;
    }
    if (ko_trov_mcs* session = transport->trov_mcs)
        ko_trov_mcs_set_call_state(session, state.connected_at, state.is_video_call);
}

void ko_transport_set_media_pipeline_ready(transport_p2p* transport)
{
    // Only raises the flag and delivers nothing itself. Destroying through the operation table
    // raises it too.
    transport->delivery.early_pictures->are_streams_ready = true;
}

void ko_transport_set_traffic_shaper(transport_p2p* transport, ko_traffic_shaper* shaper)
{
    // Only the pointer is kept, and transport_release does not destroy it. The shaper belongs to
    // the caller and has to outlive its use by senders.
    transport->sending.shaper = shaper;
}

void ko_transport_set_p2p_key(transport_p2p* transport, const uint8_t* key, size_t length)
{
    set_key(transport, transport->p2p_keys.of_peer, key, length);
}

void ko_transport_set_p2p_peer_key(transport_p2p* transport, const uint8_t* key, size_t length)
{
    set_key(transport, transport->p2p_keys.own, key, length);
}

void ko_transport_set_rte_address(transport_p2p* transport, const pj_sockaddr& address)
{
    // The address is copied under the mutex that guards the candidates, so the caller's may go
    // away after the call.
    const ko_mutex_guard lock(transport->list_mutex);
    transport->candidates.rte_address = address;
}
