/// Capability masks: reading, writing and comparing them.

#include <ko/capability.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

#include <ko/call_ctx.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pjmedia/participant_media.h>

namespace {

// Describes what a device can do as bits of a mask, exchanges masks in messages and fits the
// call's parameters to them. The own mask comes from a fixed list and the settings, and is
// serialized without its empty end; a received one is unpacked into the same form. Parameters are
// then compared with each participant whose mask is known, and those that need a missing ability
// fall back to a value that does without it. The same pass stores some abilities with the
// participants and logs a table of the outcome.
constexpr char SENDER[] = "voip_capabilities";
// The newest layout that can be read, and the one that is written.
constexpr int32_t KNOWN_VERSION = 1;

/// Bits of the mask.
enum ability : size_t {
    // The numbers are positions in the mask as it is sent, so changing one would make other
    // devices read a different ability.
    kAbilityFrameLength = 0,  ///< audio frames of other lengths than 60 ms
    kAbilityAudioOobFec = 1,
    kAbilityAudioPiggyback = 2,
    kAbilityAudioVideoSwitch = 4,
    kAbility5 = 5,
    kAbilitySamplingRate = 6,  ///< others than 16,000 Hz
    kAbilityZeroRateSignal = 7,
    kAbility8 = 8,
    kAbilityAudioVideoSwitchEnabled = 11,
    kAbilityAudioFecMode = 18,
    kAbility22 = 22,
    kAbilityVideoOrientation = 23,  ///< may change during the call
    kAbilityVideoRotation = 24,
    kAbilitySfu = 25,
    kAbilityWebrtcCompatibility = 26,
    kAbility27 = 27,
    kAbilityHbhNack = 28,
    kAbilityRemoval = 29,
};

// Claimed whatever the settings say. kAbilityWebrtcCompatibility is neither here nor added later,
// so it can come only from somebody else's mask.
constexpr ability ALWAYS_OWN[] = {
    kAbilityFrameLength,
    kAbilityAudioOobFec,
    kAbilityAudioPiggyback,
    kAbilityAudioVideoSwitch,
    kAbility5,
    kAbilitySamplingRate,
    kAbilityZeroRateSignal,
    kAbility8,
    kAbilityAudioFecMode,
    kAbility22,
    kAbilityVideoOrientation,
    kAbilityVideoRotation,
    kAbilitySfu,
    kAbilityHbhNack,
};

void add(ko_voip_capability* capability, ability bit)
{
    // Bit 11 is bit 3 of byte 1, so it adds 8 to that byte.
    capability->mask[bit / 8] |= static_cast<uint8_t>(1 << bit % 8);
}

bool has(const ko_voip_capability& capability, ability bit)
{
    // A mask of version 0 has no abilities, whatever its bytes hold.
    return capability.version >= KNOWN_VERSION && (capability.mask[bit / 8] >> bit % 8 & 1);
}

/// The participants that parameters have to suit and whose abilities are known.
std::vector<ko_call_participant*> participants_to_suit(const ko_call_ctx* ctx, const char* caller)
{
    std::vector<ko_call_participant*> found;
    for (ko_call_participant* participant : ko_participants(ctx->group_call)) {
        // In a group call created on the server, those who haven't connected yet must not hold the
        // parameters down. In other calls everybody counts.
        if (ctx->group.is_created_on_server && participant->info.state != kParticipantStateConnected)
            continue;
        // A mask that isn't set differs from an empty one: the participant is left out, not
        // treated as lacking every ability.
        if (participant->device.capability)
            found.push_back(participant);
        else
            PJ_LOG(3, SENDER, "%s participant %s's capability is not set", caller, participant->log_text);
    }
    return found;
}

// ---- the table in the log: a line for each participant, a column for each ability ----

constexpr ability COLUMNS[] = {
    kAbilityFrameLength,
    kAbilityAudioOobFec,
    kAbilityAudioPiggyback,
    kAbilityAudioVideoSwitch,
    kAbilitySamplingRate,
    kAbilityZeroRateSignal,
    kAbilityAudioVideoSwitchEnabled,
    kAbilityAudioFecMode,
    kAbilityVideoOrientation,
    kAbilitySfu,
    kAbility27,
    kAbilityHbhNack,
    kAbilityRemoval,
};

struct table_row {
    std::string name;
    // Indexed by ability, so the length follows from the highest one. An ability numbered above
    // kAbilityRemoval would need a longer string.
    std::string cells = std::string(kAbilityRemoval + 1, 'x');  ///< by ability: 1 there, 0 missing, x without effect
};

void log_table(std::vector<table_row> rows)
{
    std::ranges::stable_sort(rows, {}, &table_row::name);
    size_t width = 0;
    for (const table_row& row : rows)
        width = std::max(width, row.name.size());

    const auto log_line = [&](std::string line, auto cell) {
        // Names are padded to the longest one, so that the bars stand below each other.
        line.resize(width, ' ');
        for (const ability column : COLUMNS) {
            line += '|';
            line += cell(column);
        }
        PJ_LOG(3, SENDER, "%s|", line.c_str());
    };
    // The number of an ability is written downwards in two lines: 18 is a 1 above an 8, and 4 is a
    // blank above a 4.
    log_line("", [](ability column) { return static_cast<char>(column < 10 ? ' ' : '0' + column / 10); });
    log_line("", [](ability column) { return static_cast<char>('0' + column % 10); });
    // Two characters for each column and one for the closing bar: a width of 10 with the 13
    // columns gives 37 dashes.
    PJ_LOG(3, SENDER, "%s", std::string(width + 2 * std::size(COLUMNS) + 1, '-').c_str());
    for (const table_row& row : rows)
        log_line(row.name, [&](ability column) { return row.cells[column]; });
}

}  // namespace

ko_voip_capability voip_capabilities_of_self(const ko_app_settings& settings)
{
    ko_voip_capability own{.version = KNOWN_VERSION};
    for (const ability bit : ALWAYS_OWN)
        add(&own, bit);
    if (settings.audio_video_switch)
        add(&own, kAbilityAudioVideoSwitchEnabled);
    if (settings.has_capability_27)
        add(&own, kAbility27);
    if (settings.enable_removal)
        add(&own, kAbilityRemoval);
    return own;
}

voip_capability voip_capabilities_serialize(const ko_voip_capability& capability)
{
    // Empty bytes at the end aren't sent; the reader takes them as zero. The own mask always has
    // bit 28, in byte 3, so it uses 4 bytes.
    size_t used = sizeof capability.mask;
    while (used > 0 && capability.mask[used - 1] == 0)
        used--;
    voip_capability message;
    // A mask without abilities, or one that doesn't fit behind the two leading bytes, leaves the
    // message as it was constructed.
    if (capability.version < KNOWN_VERSION || used == 0 || used + 2 > sizeof message.bit_mask)
        return message;

    message.version = KNOWN_VERSION;
    // Counts the version and the length byte as well: 4 bytes of mask make 6.
    message.length = static_cast<int32_t>(used + 2);
    message.bit_mask[0] = KNOWN_VERSION;
    message.bit_mask[1] = static_cast<uint8_t>(used);
    std::memcpy(message.bit_mask + 2, capability.mask, used);
    return message;
}

bool voip_capabilities_deserialize(ko_voip_capability* out, const voip_capability& message)
{
    // The version byte is read in any case, so a length of 0 is refused, as is one beyond the
    // array.
    if (message.length < 1 || static_cast<size_t>(message.length) > sizeof message.bit_mask)
        return false;

    std::span<const uint8_t> rest(message.bit_mask + 1, static_cast<size_t>(message.length) - 1);
    // The first byte is the newest version in the message; a block for each version follows,
    // newest first, each led by its length. With the bytes 2, 1, A, 3, B, C, D, the block A of
    // version 2 is skipped and B, C, D are read as version 1.
    for (int32_t version = message.bit_mask[0]; version > 0 && !rest.empty(); version--) {
        const size_t length = rest[0];
        rest = rest.subspan(1);
        // A block that claims more than is left makes the message unreadable, and `out` stays as
        // it was.
        if (length > rest.size())
            return false;
        if (version <= KNOWN_VERSION) {
            *out = {.version = version};
            std::ranges::copy(rest.first(length), out->mask);
            return true;
        }
        rest = rest.subspan(length);
    }
    return false;
}

void pjmedia_voip_capabilities_set_voip_params_from_capability(const ko_call_ctx* ctx, ko_voip_params* params)
{
    bool can_rotate = false;
    bool is_webrtc = false;
    for (const ko_call_participant* participant : participants_to_suit(ctx, __func__)) {
        can_rotate |= has(*participant->device.capability, kAbilityVideoRotation);
        is_webrtc |= has(*participant->device.capability, kAbilityWebrtcCompatibility);
    }
    // Both settings can only be switched on here, never off. One participant who can rotate is
    // enough to avoid the lock; if no mask is known, `can_rotate` stays false and the orientation
    // is locked.
    params->media.video.lock_video_orientation |= !can_rotate;
    params->enable_webrtc_compatibility |= is_webrtc;
    PJ_LOG(4, SENDER, "Applied has_enable_video_rotation = %d, p->video.lock_video_orientation = %d", can_rotate,
           params->media.video.lock_video_orientation);
}

void pjmedia_voip_capabilities_reset_voip_params_if_no_capability(ko_call_ctx* ctx, ko_voip_params* params)
{
    std::vector<table_row> rows;
    for (ko_call_participant* participant : participants_to_suit(ctx, __func__)) {
        const ko_voip_capability& capability = *participant->device.capability;
        table_row& row = rows.emplace_back(table_row{participant->log_text});

        // type_identity_t leaves the type to `value` alone, so a plain 16000 or 0 converts to the
        // type of the field and doesn't clash with it.
        const auto need = [&]<class T>(ability bit, T& value, std::type_identity_t<T> without) {
            if (has(capability, bit)) {
                row.cells[bit] = '1';
            } else if (value != without) {
                // Marks whoever caused the change. The value now equals `without`, so the next
                // participant who lacks the ability keeps an x.
                row.cells[bit] = '0';
                value = without;
            }
        };
        ko_media_params& media = params->media;
        need(kAbilitySamplingRate, media.encode.sampling_rate, 16000);
        // Shares its bit with the line above. If the rate was changed and the bitrate is 20000
        // already, the 0 in the table stays.
        need(kAbilitySamplingRate, media.rc.target_bitrate, 20000);
        need(kAbilityFrameLength, media.encode.frame_length_ms, 60);
        need(kAbilityAudioOobFec, media.rc.enable_audio_oob_fec_feature, false);
        need(kAbilityAudioPiggyback, media.rc.enable_audio_piggyback_feature, false);
        need(kAbilityZeroRateSignal, media.ko_zero_rate_sig, 2);
        // Here the fallback switches something on: without the ability the orientation is locked.
        need(kAbilityVideoOrientation, media.video.lock_video_orientation, true);
        need(kAbilityAudioFecMode, media.rc.fec_mode, 0);
        need(kAbilitySfu, media.sfu.enable_trov_sfu, false);
        need(kAbilitySfu, media.sfu.enable_trov_sfu_simulcast, false);
        // The parameters have to suit this device too, but the notes below are about the others.
        if (participant->info.is_self)
            continue;

        // Unlike `need`, this writes the flag both ways, so a later mask without the ability
        // clears it again.
        const auto note = [&](ability bit, bool& flag) {
            flag = has(capability, bit);
            row.cells[bit] = flag ? '1' : '0';
        };
        note(kAbilityAudioVideoSwitch, participant->info.is_audio_video_switch_supported);
        note(kAbilityAudioVideoSwitchEnabled, participant->info.is_audio_video_switch_enabled);
        note(kAbility27, participant->info.has_capability_27);
        note(kAbilityHbhNack, participant->media->hbh_nack_capable);
        note(kAbilityRemoval, participant->info.is_removable);
    }
    if (!rows.empty())
        log_table(std::move(rows));
}
