/// Who is in a group call, how his links are, and what the voices take of them.

#include "sfu_participants.h"

#include <algorithm>

#include <ko/participant_list.h>
#include <pj/status.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/stream.h>
#include <pjmedia/transport_p2p.h>

#include "sfu_bitrate_controller.h"
#include "sfu_rates.h"

// The pointer leads into the list itself, so it holds only until the list is built anew. Null when
// nobody has this pid.
const sfu_participant* sfu_participants::find(uint16_t pid) const
{
    const std::span all = get();
    const auto found = std::ranges::find(all, pid, &sfu_participant::pid);
    return found == all.end() ? nullptr : &*found;
}

namespace {

// Fills in what the links do not tell. The entry must have been cleared before, because without an
// audio stream the voice's bitrate and the mark for speaker detection are not written.
void describe(const ko_participant_snapshot& participant, sfu_participant* out)
{
    const participant_media& media = *participant.media;
    out->is_video_paused = participant_snapshot_video_paused_or_stopped(participant);
    out->is_muted = participant.is_muted;
    out->shares_screen = participant.is_sharing_screen;
    // Whoever cannot be judged counts as speaking, so that a voice is not given too little for
    // want of detection. Only a stream with detection turned on can change this, and there a
    // status of 0 means speaking.
    out->is_speaking = true;
    if (const pjmedia_stream* stream = media.audio_stream) {
        out->has_speaker_detection = pjmedia_stream_is_speaker_detection_enabled(stream);
        out->is_speaking = !out->has_speaker_detection || pjmedia_stream_get_speaker_status(stream) == 0;
        // For this client the rate sent counts, for the others the rate received from them; the
        // video below follows the same rule.
        out->audio_bitrate = participant.is_self ? get_cur_tx_bitrate(stream) : get_cur_rx_bitrate(stream);
    }
    out->video_bitrate =
        participant.is_self ? participant_media_video_tx_bitrate_sum(&media) : sfu_get_video_rx_bitrate(participant);
}

}  // namespace

// The session's links decide who is in the list and in which order; the snapshots of the group
// then add the details. The output is cleared first, so a failure leaves an empty list: PJ_EBUG
// without a session, PJ_EINVAL without a valid snapshot of this client.
pj_status_t ko_trov_sfu_build_participant_info(ko_system_context* context, sfu_participants* out)
{
    *out = {};
    const call_media_state* media = ko_system_context_get_call_media(context);
    ko_trov_mcs* session = media && media->transport ? ko_transport_get_trov_mcs(media->transport) : nullptr;
    if (!session)
        return PJ_EBUG;
    ko_group_call* group = ko_system_context_get_group_call(context);
    const ko_participant_snapshot self = group_call_snapshot_self(group);
    if (!self.valid)
        return PJ_EINVAL;

    trov_participant_links links;
    ko_trov_mcs_get_link_stats_for_bwa(session, &links);
    out->count = links.count;
    out->self_pid = self.pid;
    for (size_t i = 0; i < links.count; i++) {
        const trov_participant_link& link = links.links[i];
        sfu_participant& participant = out->list[i];
        // The first link is that of this client. Its pid is taken from the snapshot, so that find
        // succeeds with self_pid.
        participant.pid = i == 0 ? self.pid : link.pid;
        participant.uplink_kbps = link.uplink_kbps;
        participant.downlink_kbps = link.downlink_kbps;
        participant.uplink_loss = link.uplink_loss;
        participant.downlink_loss = link.downlink_loss;
    }
    // A participant without a link is passed over. A link without a participant keeps its rates
    // and losses, with the other fields as they were cleared.
    for (const ko_participant_snapshot& participant : ko_participants_of(group)) {
        const auto found = std::ranges::find(out->get(), participant.pid, &sfu_participant::pid);
        if (found != out->get().end())
            describe(participant, &out->list[found - out->get().begin()]);
    }
    return PJ_SUCCESS;
}

// ---- what the voices take ----

namespace {

/// How the parameters let the reservation be made.
enum reserve_scheme : int32_t {
    RESERVE_FIXED = 0,
    RESERVE_BY_VIDEO = 1,  ///< who sends better pictures gets a better voice
    RESERVE_ACTUAL = 2,
    RESERVE_BY_SPEAKING = 3,
};

// Someone who sends no video gets the fixed reserve. The thresholds belong to the step above them:
// with 300000 as the middle one, 299 kbps gets the low reserve and 300 kbps the middle one.
int32_t reserve_by_video(uint16_t pid, const sfu_allocation_params& params, const sfu_sender_videos& videos)
{
    const std::span all(videos.list, videos.count);
    const auto found = std::ranges::find(all, pid, &sfu_sender_video::pid);
    if (found == all.end())
        return params.audio_bitrate_reserve;
    const uint32_t bitrate = found->kbps * 1000;
    if (bitrate < params.med_audio_reserve_br_thres)
        return params.low_audio_reserve_br;
    return bitrate < params.high_audio_reserve_br_thres ? params.med_audio_reserve_br : params.high_audio_reserve_br;
}

/// Bits per second.
uint32_t reserve_for(const sfu_participant& participant, const sfu_allocation_params& params,
                     const sfu_sender_videos& videos)
{
    // The fixed reserve stands unless a case below replaces it, so an unknown scheme, or the one
    // by speaking without detection, ends up with it. Being muted is tested first and outranks the
    // scheme.
    int32_t bitrate = params.audio_bitrate_reserve;
    if (params.set_muted_participant_audio_reserve && participant.is_muted)
        bitrate = params.audio_reserve_for_muted_participant;
    else if (params.audio_reserve_scheme == RESERVE_BY_VIDEO)
        bitrate = reserve_by_video(participant.pid, params, videos);
    else if (params.audio_reserve_scheme == RESERVE_ACTUAL)
        return participant.audio_bitrate;
    else if (params.audio_reserve_scheme == RESERVE_BY_SPEAKING && participant.has_speaker_detection)
        bitrate =
            participant.is_speaking ? params.speaker_audio_bitrate_reserve : params.non_speaker_audio_bitrate_reserve;
    // A negative parameter counts as zero; the cast alone would turn it into a huge reservation.
    return static_cast<uint32_t>(std::max(bitrate, 0));
}

}  // namespace

// Goes over the list twice, since a downlink carries the voices of all others and their sum must
// be known first. Say three want 32 kbps and their uplinks are 1000, 20 and 500: the sum is 84,
// the first reserves 32 up and 52 down, the second 20 up and 64 down.
void ko_trov_sfu_reserve_audio_bandwidth(const sfu_participants& participants, const sfu_allocation_params& params,
                                         const sfu_sender_videos& videos, sfu_audio_reservations* out)
{
    *out = {};
    uint32_t total = 0;
    uint32_t wanted[KO_MAX_TROV_PEERS];
    for (size_t i = 0; i < participants.count; i++) {
        wanted[i] = reserve_for(participants.list[i], params, videos);
        // Nobody can send more than his uplink carries, so only that much burdens the others. The
        // sum is in bits per second, the links in kilobits.
        total += std::min(participants.list[i].uplink_kbps * 1000, wanted[i]);
    }
    for (size_t i = 0; i < participants.count; i++) {
        const sfu_participant& participant = participants.list[i];
        const uint32_t uplink = std::min(wanted[i] / 1000, participant.uplink_kbps);
        // The own voice does not come back down, so it is taken off the sum. The comparison keeps
        // the unsigned difference from wrapping.
        const uint32_t others = total / 1000 > uplink ? total / 1000 - uplink : 0;
        out->list[i] = {uplink, std::min(others, participant.downlink_kbps)};
        // Stays zero if this client is not in the list.
        if (participant.pid == participants.self_pid)
            out->self_uplink_kbps = uplink;
    }
}

// ---- the own voice in a call without pictures ----

namespace {

/// What bounds the own voice: the weakest of the peers' downlinks, on which all voices travel together.
enum audio_scheme : int32_t {
    AUDIO_WEAKEST = 0,
    AUDIO_LESS_SILENT_ONES = 1,  ///< the others are taken for silent
    AUDIO_EQUAL_SHARES = 2,
    AUDIO_BY_BITRATE = 3,         ///< as large a share as the own one of the bitrates
    AUDIO_WEIGHT_BY_BITRATE = 4,  ///< who sends much counts more
    AUDIO_WEIGHT_BY_SPEAKING = 5,
};

using audio_params = sfu_allocation_params::audio_allocation_settings;

// A plain voice weighs 1, any other the weight from the parameters. A bitrate exactly at the
// threshold is still plain.
double weight_of(const sfu_participant& participant, const audio_params& params)
{
    const bool is_plain = params.audio_bwa_scheme == AUDIO_WEIGHT_BY_BITRATE
                              ? participant.audio_bitrate <= params.audio_bitrate_threshold_bps
                              : !participant.is_speaking;
    return is_plain ? 1.0 : static_cast<double>(params.weight_for_speaking);
}

double load_of(const sfu_participant& participant, const audio_params& params)
{
    return params.audio_bwa_scheme == AUDIO_BY_BITRATE ? participant.audio_bitrate : weight_of(participant, params);
}

/// The lowest share of a peer's downlink, which carries all voices but its own.
uint32_t find_lowest_share(const sfu_participants& participants, const sfu_participant& self,
                           const audio_params& params)
{
    double total = 0;
    for (const sfu_participant& participant : participants.get())
        total += load_of(participant, params);
    const double own = load_of(self, params);

    uint32_t lowest = 0;
    for (const sfu_participant& peer : participants.get()) {
        // Compares addresses, so self has to be an element of this very list, as find returns it;
        // a copy would be counted as a peer.
        if (&peer == &self)
            continue;
        // Nobody else sends anything that counts: all of the link is free for the own voice.
        const double others = total - load_of(peer, params);
        const double share = others > 0 ? own / others : 1.0;
        const auto kbps = static_cast<uint32_t>(share * peer.downlink_kbps);
        // Zero means both an unknown downlink and nothing found yet, so such peers do not pull the
        // result down. Zero is returned only when no peer gave a usable figure.
        if (kbps != 0 && (lowest == 0 || kbps < lowest))
            lowest = kbps;
    }
    return lowest;
}

uint32_t find_weakest_downlink(const sfu_participants& participants, const sfu_participant& self)
{
    uint32_t weakest = 0;
    for (const sfu_participant& peer : participants.get()) {
        // Downlinks of zero are skipped here too, as not yet known.
        if (&peer != &self && peer.downlink_kbps != 0 && (weakest == 0 || peer.downlink_kbps < weakest))
            weakest = peer.downlink_kbps;
    }
    return weakest;
}

uint32_t find_room_for_voice(const sfu_participants& participants, const sfu_participant& self,
                             const audio_params& params)
{
    const uint32_t weakest = find_weakest_downlink(participants, self);
    const auto count = static_cast<uint32_t>(participants.count);
    switch (params.audio_bwa_scheme) {
        case AUDIO_LESS_SILENT_ONES: {
            // Neither this client nor the peer at the end of the link counts among the silent
            // ones, hence minus two. With five participants, a weakest link of 200 kbps and 10000
            // bps for each silent one, 200 - 3 * 10 = 170 remain. Fewer than two participants
            // would make the count wrap.
            const uint32_t others = (count - 2) * (params.min_audio_bw_non_speaking / 1000);
            return weakest > others ? weakest - others : 0;
        }
        case AUDIO_EQUAL_SHARES:
            // The link carries all voices but that of its owner: 200 kbps among five participants
            // give 50 each. The caller rules out a count of one, which would divide by zero.
            return weakest / (count - 1);
        case AUDIO_BY_BITRATE:
        case AUDIO_WEIGHT_BY_BITRATE:
        case AUDIO_WEIGHT_BY_SPEAKING:
            return find_lowest_share(participants, self, params);
        // Takes in AUDIO_WEAKEST and any value the enumeration does not have.
        default:
            return weakest;
    }
}

}  // namespace

// The result is the room on the peers' downlinks, bounded by the own uplink and then raised to the
// minimum for speaking. The minimum wins: with room for 50 and an uplink of 20 the result is 20,
// but with a minimum of 24 it is 24. On failure the output is left untouched.
pj_status_t ko_trov_sfu_audio_bwa(const sfu_participants& participants, const audio_params& params, uint32_t* kbps)
{
    if (participants.count < 2)
        return PJ_EINVAL;
    const sfu_participant* self = participants.find(participants.self_pid);
    if (!self)
        return PJ_ENOTFOUND;
    uint32_t room = find_room_for_voice(participants, *self, params);
    // A coefficient of zero or less turns the scaling off instead of silencing the voice.
    if (params.audio_bitrate_dl_coeff > 0)
        room = static_cast<uint32_t>(static_cast<float>(room) * params.audio_bitrate_dl_coeff);
    *kbps = std::max(params.min_audio_bw_speaking / 1000, std::min(self->uplink_kbps, room));
    return PJ_SUCCESS;
}
