#pragma once

/// Readers of the elements that several messages have.
///
/// They fill parts of a new record. Those that return false have logged why: the message is to be refused. Where a
/// reader takes the message, or another parent, the element that it reads may be absent.

#include <span>

#include <ko/call_message.h>

#include "xmpp_node.h"

inline constexpr char SENDER[] = "ko_call_signaling_xml";

/// Logs an error, and is false: return refuse("bad size %zu", size);
[[gnu::format(printf, 1, 2)]] bool refuse(const char* format, ...);

// ---- addresses and relays ----

/// An IPv4 address and port in 6 bytes, an IPv6 address and port in 18, or both in 24.
bool parse_endpoint_bytes(std::span<const uint8_t> data, parsed_endpoint* out);

bool read_candidates(const xmpp_node& message, signaling_candidate_list* out);

/// The element must exist.
bool read_relay_element(const xmpp_node& relay, signaling_relay_info* out);
/// In a message of a user. A second element could only be the user's own, beside the one of the service.
bool read_relay_child(const xmpp_node& message, signaling_relay_info* out);

/// PJ_EINVAL without a latency. PJ_EIGNORED, and nothing read, when the address is of no known form.
pj_status_t read_relay_latency_te(const xmpp_node& te, relay_latency_entry* out);

// ---- media ----

/// Bits of ko_audio_rate; 0 for another rate.
uint32_t audio_rate_bit(int32_t hz);

/// The only rate of the "audio" element, which must exist.
bool read_audio_child(const xmpp_node& message, uint32_t* rates);

/// The element must exist. With `needs_codec`, it names what the sender encodes or decodes.
bool fill_video(const xmpp_node& video, bool needs_codec, signaling_video_info* out);

// ---- what a side tells about itself ----

bool read_capability_child(const xmpp_node& parent, voip_capability* out);
bool read_encopt_child(const xmpp_node& message, int32_t* e2e_key_version);
bool read_net_child(const xmpp_node& message, ko_network_medium* out);

uint16_t read_device_class(const xmpp_node& message);

/// The key of a call, for the device that the message came to.
bool read_enc_child(const xmpp_node& message, uint8_t (&key)[KO_E2E_KEY_SIZE], size_t* length);

/// False when a text doesn't fit.
bool read_peer_metadata(const xmpp_node& parent, peer_metadata* out);

// ---- what the service asks for ----

void read_fieldstat_upload_settings(const xmpp_node& message, fieldstat_upload_settings* out);

/// Reads the parameter sets of a message into records in the pool, with the audio rate that they are for when
/// `with_audio` is set. Returns their number, and 0 when there is none, or more than `limit`.
size_t read_voip_settings(pj_pool_t* pool, const xmpp_node& message, bool with_audio, const ko_voip_params** out,
                          size_t limit = 1);

/// `element` tells whether the message has parameters, and for which kind of call.
bool read_typed_voip_settings(pj_pool_t* pool, const xmpp_node& element, const xmpp_node& message, ko_media_type* type,
                              const ko_voip_params** out);

// ---- who is in a call; JIDs are made in the pool ----

/// The element must exist.
bool read_group_info(pj_pool_t* pool, const xmpp_node& group_info, call_group_info* out);
bool fill_user_info_from_user_node(pj_pool_t* pool, const xmpp_node& user, group_participant_info* out);
/// A user with the primary device only.
bool fill_participant_from_jid(pj_pool_t* pool, const ko_jid* user, uint32_t error_code, group_participant_info* out);
