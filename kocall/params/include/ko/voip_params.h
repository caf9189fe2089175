#pragma once

/// The parameters of a call: everything that the service can tune, with the values that hold when it says nothing.
///
/// A new record has all defaults. The call keeps the record in use; whoever reads it holds the stream mutex. It is
/// large (85 KB, most of it room for rules): keep it off small stacks, and hold or hand it on by reference, for which
/// its name is enough. Whoever needs one record of it includes that record's header in ko/params.

#include <type_traits>

#include <ko/params/fs.h>
#include <ko/params/history_based_bwe.h>
#include <ko/params/media.h>
#include <ko/params/re.h>
#include <ko/params/scrambler.h>
#include <ko/service.h>
#include <pj/sockaddr.h>

struct ko_jid;

struct ko_voip_params {
    ko_voip_params();  ///< all defaults

    int32_t compressed_size = 0;    ///< bytes of the parameter set as it came; 0 when it was not compressed
    int32_t text_size = 0;          ///< bytes of its text
    uint32_t audio_rate_mask = 3;   ///< sampling rates that the call may use; 0: the default
    pj_sockaddr rte;                ///< this client's address as the service sees it; no family when it didn't tell
    char device_jid_text[80] = {};  ///< the device of the peer that the set is for; empty for any
    const ko_jid* device_jid = nullptr;  ///< the same, in the pool of whoever keeps the record
    bool is_from_peer = false;           ///< the set came with a message of his

    // Parameters of the test network, as the set brings them, in the pool of the record's owner.
    const char* tx_net_cond_params_in_json = nullptr;
    const char* rx_net_cond_params_in_json = nullptr;

    ko_relay_election_params re;
#include <ko/params/xor_cipher.def>
    ko_field_stats_params fs_config;
    ko_history_based_bwe_params history_based_bwe;
#include <ko/params/options.def>
#include <ko/params/test.def>

    ko_media_params media;
};
static_assert(std::is_trivially_copyable_v<ko_voip_params>);
