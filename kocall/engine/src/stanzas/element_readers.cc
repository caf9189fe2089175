/// Reads the elements that several messages have.

#include "element_readers.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstring>

#include <ko/net.h>
#include <ko/voip_param_set.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "message_terms.h"

// Logs at level 1 and counts the line among the errors. The result is a plain false, which also
// serves as the 0 of read_voip_settings(), where it is converted to a count.
bool refuse(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    pj_log(SENDER, 1, format, args);
    va_end(args);
    pj_error_counter_hit(PJ_COUNTER_ERROR_LINES, nullptr, -1);
    return false;
}

// ---- media ----

uint32_t audio_rate_bit(int32_t hz)
{
    // Looks the rate up by its `hz` in the table and returns the bit beside it.
    const auto* known = std::ranges::find(AUDIO_RATES, hz, &audio_rate::hz);
    return known == std::end(AUDIO_RATES) ? 0u : uint32_t{known->bit};
}

bool read_audio_child(const xmpp_node& message, uint32_t* rates)
{
    const xmpp_node audio = message.child("audio");
    // "enc" must be there, though its value is not looked at. A rate that is a number but not in
    // the table is no failure: the result is true with no bit set.
    int32_t hz = 0;
    if (!audio || !audio.has("enc") || audio.get("rate", &hz) != PJ_SUCCESS)
        return false;
    *rates = audio_rate_bit(hz);
    return true;
}

bool fill_video(const xmpp_node& video, bool needs_codec, signaling_video_info* out)
{
    // A value outside the known orientations leaves the field as it was, and the video is still
    // accepted.
    const int32_t orientation = video.number("device_orientation", 0);
    if (orientation >= kDeviceOrientationPortrait && orientation <= kDeviceOrientationLandscapeRight)
        out->device_orientation = static_cast<ko_device_orientation>(orientation);

    const std::string_view encoding = video.text("enc");
    const auto* scheme = std::ranges::find(VIDEO_CODEC_SCHEME_TEXTS, encoding);
    if (scheme == std::end(VIDEO_CODEC_SCHEME_TEXTS))
        return refuse("fill_video: unknown video encoding %s", encoding.data());
    // The position in the table is the value of the enum: the text at index 1 gives the scheme
    // with value 1. The table and ko_video_codec_scheme must therefore keep the same order.
    out->codec_scheme = static_cast<ko_video_codec_scheme>(scheme - VIDEO_CODEC_SCHEME_TEXTS);

    out->screen_width = video.number("screen_width", 0u);
    out->screen_height = video.number("screen_height", 0u);
    out->enc_supported = video.number("enc_supported", 0);

    const std::string_view decoders = video.text("dec");
    if (needs_codec && decoders.empty() && out->codec_scheme == kVideoCodecSchemeNone)
        return refuse("required attribute 'enc' or 'dec' is missing");
    // Set last, and only when the decoders fit the field, so that a refused element doesn't count
    // as present.
    out->is_present = copy_text_to_field(out->vid_dec, decoders);
    return out->is_present;
}

// ---- what a side tells about itself ----

bool read_capability_child(const xmpp_node& parent, voip_capability* out)
{
    // An absent element is fine and leaves `out` alone. An element without a readable version
    // makes the message fail.
    const xmpp_node capability = parent.child("capability");
    if (!capability)
        return true;

    int32_t version = 0;
    if (capability.get("ver", &version) != PJ_SUCCESS)
        return false;
    const std::span<const uint8_t> mask = capability.data();
    // A version below 1, or a mask that is empty or longer than the field, is passed over: the
    // result is still true, and `out` keeps what it had. The size has to be checked before the
    // copy, which has no limit of its own.
    if (version > 0 && !mask.empty() && mask.size() <= sizeof out->bit_mask) {
        out->version = version;
        out->length = static_cast<int32_t>(mask.size());
        std::ranges::copy(mask, out->bit_mask);
    }
    return true;
}

bool read_encopt_child(const xmpp_node& message, int32_t* e2e_key_version)
{
    const xmpp_node options = message.child("encopt");
    // The element may be missing, and the version then keeps its value; when it is there, "keygen"
    // must be a number.
    return !options || options.get("keygen", e2e_key_version) == PJ_SUCCESS;
}

bool read_net_child(const xmpp_node& message, ko_network_medium* out)
{
    const xmpp_node net = message.child("net");
    // Stands when there is no "net" element. `out` is written only once the number was read.
    int32_t medium = kNetworkMediumNone;
    if (net && net.get("medium", &medium) != PJ_SUCCESS)
        return false;
    *out = static_cast<ko_network_medium>(medium);
    return true;
}

uint16_t read_device_class(const xmpp_node& message)
{
    const std::string_view text = message.text("device_class");
    uint32_t value = 0;
    // Reading stops at the first character that is no digit, so "12a" gives 12. An empty or
    // non-numeric text leaves the 0 from above, and so does a number too large for 32 bits.
    std::from_chars(text.data(), text.data() + text.size(), value);
    return static_cast<uint16_t>(value);
}

bool read_enc_child(const xmpp_node& message, uint8_t (&key)[KO_E2E_KEY_SIZE], size_t* length)
{
    constexpr size_t SHORTEST_KEY = 16;  // engines make keys of 32 bytes
    const std::span<const uint8_t> data = message.child("enc").data();
    // 15 bytes are refused and 16 accepted, up to the size of the field. A shorter key leaves the
    // rest of the field untouched, so it must be used together with `length`.
    if (data.size() < SHORTEST_KEY || data.size() > sizeof key)
        return refuse("bad enc size %zu", data.size());
    std::ranges::copy(data, key);
    *length = data.size();
    return true;
}

bool read_peer_metadata(const xmpp_node& parent, peer_metadata* out)
{
    const xmpp_node metadata = parent.child("metadata");
    // Without the attribute this is a success, and `is_present` is not touched.
    if (!metadata || !metadata.has("peer_abtest_bucket"))
        return true;
    out->is_present = copy_text_to_field(out->test_bucket, metadata.text("peer_abtest_bucket"));
    return out->is_present;
}

// ---- what the service asks for ----

void read_fieldstat_upload_settings(const xmpp_node& message, fieldstat_upload_settings* out)
{
    out->upload_fieldstat = static_cast<bool>(message.child("uploadfieldstat"));
    // A missing element leaves the interval as it was; an element without a readable interval
    // gives 86400.
    if (const xmpp_node rating = message.child("userrate"))
        out->user_rating_interval = rating.number("interval", 86400);
    if (const xmpp_node client = message.child("client"))
        out->self_bad_asn = client.number("self_bad_asn", 0) != 0;
}

namespace {

/// This client's address as the service sees it.
void read_own_address(const xmpp_node& message, pj_sockaddr* out)
{
    const xmpp_node rte = message.child("rte");
    parsed_endpoint endpoint;
    // The address is optional: when it is missing or can't be read, `out` stays unchanged and
    // nobody is told.
    if (!rte || rte.data().empty() || !parse_endpoint_bytes(rte.data(), &endpoint))
        return;
    // With 24 bytes both families are there, and the IPv4 address is taken.
    if (endpoint.has_ipv4)
        ko_sockaddr_from_ipv4(out, endpoint.ipv4, endpoint.ipv4_port);
    else
        ko_sockaddr_from_ipv6(out, endpoint.ipv6, endpoint.ipv6_port);
}

}  // namespace

size_t read_voip_settings(pj_pool_t* pool, const xmpp_node& message, bool with_audio, const ko_voip_params** out,
                          size_t limit)
{
    const std::vector<xmpp_node> sets = message.children("voip_settings");
    if (sets.empty())
        return refuse("missing voip_settings");
    if (sets.size() > limit)
        return refuse("received %zu voip_settings, expected %zu", sets.size(), limit);
    // One block for all sets, so that the caller can go through them as an array from `*out`. It
    // lives as long as the pool.
    auto* records = static_cast<ko_voip_params*>(pj_pool_alloc(pool, sets.size() * sizeof(ko_voip_params)));
    if (!records)
        return refuse("cannot allocate memory for voip_settings");
    *out = records;

    const xmpp_node audio = with_audio ? message.child("audio") : xmpp_node();
    for (size_t i = 0; i < sets.size(); i++) {
        // The pool gives raw memory; the constructor has to run so that fields which the set
        // doesn't mention have their defaults.
        ko_voip_params& params = *new (&records[i]) ko_voip_params;
        const std::span<const uint8_t> data = sets[i].data();
        if (sets[i].text("uncompressed") == "1")
            voip_params_read_text(pool, {reinterpret_cast<const char*>(data.data()), data.size()}, &params);
        else
            voip_params_read_compressed(pool, data.data(), data.size(), &params);

        // A part of an identifier would name another device.
        if (!copy_text_to_field(params.device_jid_text, sets[i].text("jid")))
            params.device_jid_text[0] = '\0';
        // 8000 is the one rate that is told apart. Any other, such as 44100, and a missing one
        // count as 16000.
        if (audio)
            params.audio_rate_mask = audio.number("rate", 0) == 8000 ? KO_AUDIO_RATE_8000 : KO_AUDIO_RATE_16000;
        // The address belongs to the message and not to a set, so every record gets the same one.
        read_own_address(message, &params.rte);
    }
    return sets.size();
}

bool read_typed_voip_settings(pj_pool_t* pool, const xmpp_node& element, const xmpp_node& message, ko_media_type* type,
                              const ko_voip_params** out)
{
    *type = media_type_from_text(element.text("voip_settings"));
    // For a kind of none, `*out` is not touched and the result is true. Otherwise exactly one set
    // is accepted, by the default limit.
    return *type == kMediaTypeNone || read_voip_settings(pool, message, true, out) > 0;
}
