#pragma once

/// Identifiers: the addresses by which the messaging service names users, their devices, groups and calls.
///
/// A JID lives in the pool it was made in and never changes. Records refer to JIDs; whoever keeps one longer than its
/// pool clones it. Every creator writes `out` only on success. PJ_EINVAL for a user with a zero byte, or too long for
/// the records that hold texts: what they cut would be another JID.

#include <string_view>

#include <ko/ids.h>

enum ko_jid_type : int32_t {
    KO_JID_USER = 0,
    KO_JID_GROUP = 1,
    KO_JID_DEVICE = 5,
    KO_JID_CALL = 6,
    KO_JID_CALL_SERVER = 11,  ///< one shared record
};

/// The part of an address behind the "@".
enum ko_jid_server_kind : int32_t {
    KO_JID_SERVER_USER = 0,   ///< the service's user domain
    KO_JID_SERVER_GROUP = 1,  ///< the service's group domain
    KO_JID_SERVER_CALL = 3,   ///< "call"
    KO_JID_SERVER_LID = 5,    ///< "lid": users under their alternative identity
};

/// All texts are followed by a zero byte.
struct ko_jid {
    ko_jid_type type = KO_JID_USER;
    ko_jid_server_kind server_kind = KO_JID_SERVER_USER;
    pj_str_t user;       ///< a user; else the id of a group or call
    int32_t device = 0;  ///< devices only; 0 is the user's primary device
    pj_str_t text;       ///< USER@SERVER; USER:DEVICE@SERVER for a device
    pj_str_t raw_text;   ///< as stanzas carry it: the same, but for devices in the user domain. Those read
                         ///< USER.0:DEVICE@SERVER, or USER@SERVER for device 0
};

/// An identifier that outlives its pool.
struct ko_jid_copy {
    ko_jid_type type = KO_JID_USER;
    ko_jid_server_kind server_kind = KO_JID_SERVER_USER;
    char user[KO_JID_TEXT_SIZE] = {};  ///< empty: there is no JID
    int32_t device = 0;

    bool operator==(const ko_jid_copy&) const = default;
};

/// No JID gives an empty copy.
void ko_jid_copy_from(ko_jid_copy* copy, const ko_jid* jid);

/// None for a kind without a text.
const char* ko_jid_server_name(ko_jid_server_kind kind);

// ---- making JIDs; an empty user names the service itself, as attributes of stanzas may ----

pj_status_t ko_jid_create_user(pj_pool_t* pool, const ko_jid** out, std::string_view user);
pj_status_t ko_jid_create_user_ex(pj_pool_t* pool, const ko_jid** out, std::string_view user, bool is_lid);
pj_status_t ko_jid_create_device(pj_pool_t* pool, const ko_jid** out, std::string_view user, int32_t device);
pj_status_t ko_jid_create_device_ex(pj_pool_t* pool, const ko_jid** out, std::string_view user, int32_t device,
                                    bool is_lid);
/// Device 0 of a user, or of a device's user.
pj_status_t ko_jid_create_primary_device(pj_pool_t* pool, const ko_jid** out, const ko_jid* jid);
pj_status_t ko_jid_create_group(pj_pool_t* pool, const ko_jid** out, std::string_view id);
pj_status_t ko_jid_create_call(pj_pool_t* pool, const ko_jid** out, std::string_view call_id);
/// The user that a device belongs to.
pj_status_t ko_jid_user_from_device(pj_pool_t* pool, const ko_jid** out, const ko_jid* device);
const ko_jid* ko_jid_server_jid();

// ---- reading raw texts: those that stanzas and the application carry ----

/// PJ_EINVAL for a server that the engine does not know, and for users and groups without a name.
pj_status_t ko_jid_create_from_raw(pj_pool_t* pool, const ko_jid** out, std::string_view text);
pj_status_t ko_jid_create_group_from_raw(pj_pool_t* pool, const ko_jid** out, std::string_view text);
/// A text without a device names device 0. PJ_EIGNORED for the call server, here and in the next one.
pj_status_t ko_jid_create_device_from_raw(pj_pool_t* pool, const ko_jid** out, std::string_view text);
/// Drops the device.
pj_status_t ko_call_user_jid_from_string(pj_pool_t* pool, const ko_jid** out, std::string_view text);

// ---- copying ----

/// Copies a JID of any type.
pj_status_t ko_jid_clone(pj_pool_t* pool, const ko_jid** out, const ko_jid* jid);

// ---- asking ----

/// Compares the texts. Either may be missing.
bool ko_jid_equal(const ko_jid* a, const ko_jid* b);
bool ko_jid_equal_typed(const ko_jid* a, const ko_jid* b);
/// Whether a raw text means that user or device. A user's first device may be written with its number or without.
bool ko_jid_is_meant_by(const ko_jid* jid, std::string_view raw_text);

/// The JID itself when it is of that type, else none.
const ko_jid* ko_jid_as_user(const ko_jid* jid);
const ko_jid* ko_jid_as_device(const ko_jid* jid);
const ko_jid* ko_jid_as_call(const ko_jid* jid);

bool ko_jid_is_lid(const ko_jid* jid);
bool ko_jid_device_is_primary(const ko_jid* device);

/// The raw text; none without a JID.
const pj_str_t* ko_jid_get_user_jid_text(const ko_jid* jid);

/// The end of the text: all that log lines may show. Print it with "%.*s".
std::string_view ko_jid_get_redacted(const ko_jid* jid);

// ---- participants, as the application and group information name them ----

constexpr size_t KO_PRIVACY_TOKEN_SIZE = 60;
constexpr size_t KO_MAX_PARTICIPANT_DEVICES = 5;

/// Proof that the local user may call a participant.
struct ko_privacy_token {
    uint8_t data[KO_PRIVACY_TOKEN_SIZE] = {};
    uint8_t length = 0;  ///< 0: none
};

/// A user with the devices that are to ring.
struct ko_call_participant_jid {
    const ko_jid* user = nullptr;
    ko_privacy_token privacy_token;
    size_t device_count = 0;                                 ///< 1 to 5
    const ko_jid* devices[KO_MAX_PARTICIPANT_DEVICES] = {};  ///< the primary device first
};

/// Refers to the JIDs and copies the token, which may be none.
pj_status_t ko_call_participant_jid_create2(pj_pool_t* pool, ko_call_participant_jid** out, const ko_jid* user,
                                            const ko_privacy_token* token, size_t device_count,
                                            const ko_jid* const* devices);
/// Copies the JIDs too.
pj_status_t ko_call_participant_jid_clone(pj_pool_t* pool, ko_call_participant_jid** out,
                                          const ko_call_participant_jid* jid);
/// PJ_ETOOSMALL and an empty token when it is longer than 60 bytes.
pj_status_t ko_call_participant_jid_set_privacy_token(ko_privacy_token* token, const void* data, size_t length);
/// True when all are named by their alternative identity.
bool ko_call_participant_jid_array_all_lid(const ko_call_participant_jid* const* jids, size_t count);
