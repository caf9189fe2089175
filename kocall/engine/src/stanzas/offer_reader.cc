/// Reads offers.

#include <algorithm>

#include <pj/log.h>
#include <pj/status.h>

#include "element_readers.h"
#include "incoming_stanza.h"
#include "message_header.h"

namespace {

/// An offer names all rates that the caller's side knows, each in an element of its own.
uint32_t read_audio_rates(const xmpp_node& offer)
{
    // Rates are ORed into one set of bits, so a rate that comes twice counts once and the order of
    // the elements is lost. An element without the attribute goes in as rate 0.
    uint32_t rates = 0;
    for (const xmpp_node& audio : offer.children("audio"))
        rates |= audio_rate_bit(audio.number("rate", 0));
    return rates;
}

/// The same for the families of video codecs.
bool read_videos(const xmpp_node& offer, offer_message* out)
{
    const std::vector<xmpp_node> videos = offer.children("video");
    // Refusing here bounds the writes below: the record's count starts at zero and grows by at
    // most one for an element, so it can't pass the end of the array.
    if (videos.size() > std::size(out->video))
        return refuse("video_encoding length %zu is too long", videos.size());

    for (size_t i = 0; i < videos.size(); i++) {
        signaling_video_info video;
        // An unreadable element leaves no gap. If the second of three fails, the first and third
        // land in video[0] and video[1], and the count is 2.
        if (fill_video(videos[i], false, &video))
            out->video[out->video_count++] = video;
        else
            PJ_LOG(2, SENDER, "error during parsing video_encoding at index %zu, ignoring", i);
    }
    const std::span read(out->video, out->video_count);
    // An offer with videos needs a codec scheme in at least one of them or, failing that, decoder
    // text in the first. An audio offer has no videos and passes.
    const bool has_codec = std::ranges::any_of(
        read, [](const signaling_video_info& video) { return video.codec_scheme != kVideoCodecSchemeNone; });
    if (!read.empty() && !has_codec && read.front().vid_dec[0] == '\0')
        return refuse("required attribute 'enc' or 'dec' missing for offer");
    return true;
}

// Without a silence element the field keeps the value it had. An element with an empty reason
// refuses the offer, while an unknown reason is logged and leaves the field as it was.
bool read_silence_reason(const xmpp_node& offer, ko_silence_reason* out)
{
    const xmpp_node silence = offer.child("silence");
    if (!silence)
        return true;

    const std::string_view reason = silence.text("reason");
    if (reason.empty())
        return refuse("error filling silence reason, cannot be empty!");
    if (reason == "scheduled")
        *out = kSilenceReasonScheduled;
    else if (reason == "privacy")
        *out = kSilenceReasonPrivacy;
    else
        PJ_LOG(2, SENDER, "error filling unknown silence reason: %s", reason.data());
    return true;
}

// Fills the record step by step and stops at the first refusal, so after a failure it is partly
// filled and must not be used as an offer.
bool read_offer(pj_pool_t* pool, const ko_xmpp_msg_args& args, bool read_keys, offer_message* out)
{
    const xmpp_node offer = args.payload;
    read_fieldstat_upload_settings(offer, &out->fieldstat);
    if (!read_voip_settings(pool, offer, false, &out->voip_params))
        return refuse("error during parsing voip params");

    out->peer_platform = platform_from_text(args.peer_platform);
    copy_text_to_field(out->peer_app_version, field_text(args.peer_app_version));
    out->device_class = read_device_class(offer);
    out->epoch_msec = args.epoch_msec;
    out->elapsed_msec = args.elapsed_msec;
    out->is_joinable = offer.text("joinable") == "1";

    out->audio_rates = read_audio_rates(offer);
    // The order matters on failure: a bad candidate list ends the reading before network, videos
    // or relays are touched.
    if (!read_candidates(offer, &out->candidates) || !read_net_child(offer, &out->network_medium) ||
        !read_videos(offer, out) || !read_relay_child(offer, &out->relay_info))
        return false;

    if (!read_encopt_child(offer, &out->e2e_key_version))
        return false;
    // The key goes into the first destination slot. Its absence is no error here, and with
    // read_keys off an offer that carries one is still accepted, with no key stored.
    if (read_keys && offer.child("enc") && !read_enc_child(offer, out->destinations[0].e2e_key, &out->e2e_key_length))
        return false;
    if (!read_capability_child(offer, &out->capability))
        return false;

    if (const xmpp_node group_info = offer.child("group_info");
        group_info && !read_group_info(pool, group_info, &out->group_info))
        return refuse("error converting group info");
    // Metadata is optional: a failure is logged and the offer stands, unlike the group and
    // scheduling fields around it.
    if (!read_peer_metadata(offer, &out->metadata))
        PJ_LOG(3, SENDER, "Failed to get peer metadata from offer");
    // An absent or empty group-jid leaves the field unset. One that is given but can't be
    // converted refuses the offer.
    if (const std::string_view group = offer.text("group-jid");
        !group.empty() && ko_jid_create_group_from_raw(pool, &out->group_jid, group) != PJ_SUCCESS)
        return refuse("error converting group_jid");
    if (!copy_text_to_field(out->scheduled_id, offer.text("scheduled-id")))
        return refuse("error filling scheduled_id");
    return read_silence_reason(offer, &out->silence_reason);
}

}  // namespace

pj_status_t convert_xmpp_offer_to_msg(pj_pool_t* pool, const ko_xmpp_msg_args* args, bool read_keys, offer_message* out)
{
    if (!pool || !args || !args->payload || !out)
        return pj_invalid_arg();

    const xmpp_node offer = args->payload;
    const std::string_view call_id = offer.text("call-id");
    // The header is filled first, and an empty call id stops before that, so a record without a
    // call id is refused before its content is read.
    if (call_id.empty() ||
        !call_message_header_init_from_jid(pool, out, kCallMessageOffer, call_id, field_text(args->peer_jid_text),
                                           args->peer_jid, offer.text("call-creator")))
        return pj_invalid_arg();
    return read_offer(pool, *args, read_keys, out) ? PJ_SUCCESS : PJ_EINVAL;
}
