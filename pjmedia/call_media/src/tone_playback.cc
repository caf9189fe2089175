/// Chooses and plays the tones of a call.

#include <pjmedia/tone_playback.h>

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <optional>
#include <span>

#include <ko/call_status.h>
#include <ko/system_context.h>
#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/time.h>
#include <pjmedia/call_media_state.h>
#include <pjmedia/conference.h>
#include <pjmedia/port.h>
#include <pjmedia/tonegen.h>

// Keeps the wanted tones as bits in requested and plays the one with the highest bit, through a
// single tone generator port on the conference bridge. Starting a tone sets its bit and stopping
// it clears the bit; then play_most_important picks the top bit, get_sequence turns it into a list
// of beeps, and start_playback hands the list to the port and connects that to the sound slot.
// What plays is kept in current, apart from what is wanted. The short tone ends through
// tone_playback_manager_check_expired, which has to be called repeatedly. The ringback port must
// be destroyed while the bridge still exists, and no tone can start afterwards.
struct tone_playback_manager {
    pj_pool_t* pool = nullptr;
    tone_playback_setting setting;  ///< its bridge is none after the end of the call
    uint32_t requested = 0;         ///< bits of ko_tone_type

    // Under the conference mutex.

    ko_tone_type current = kToneTypeNone;
    // Has a meaning only while current is the short tone; start_playback sets it for no other
    // type.
    pj_timestamp short_tone_end;
    pjmedia_port* port = nullptr;  ///< made for the first tone
    // Kept apart from port, because a port can exist without having reached the bridge yet.
    int32_t slot = -1;             ///< on the bridge; -1: not there
};

namespace {

constexpr char SENDER[] = "ko_call";
// Used where the ringback table gives an on time of 0. With an off time of 0 the looped ten-second
// pieces join into one lasting tone.
constexpr int16_t ENDLESS_TONE_MS = 10000;
// Equals the length of the short tone's two beeps in get_sequence: 150 + 50 + 250 + 50 ms. Change
// both together, or the tone is cut off or followed by silence that still counts as playing.
constexpr uint32_t SHORT_TONE_MS = 500;

struct tone_sequence {
    static constexpr size_t CAPACITY = 32;  ///< what the generator takes

    // Entries from count onwards are left unset and must not be read.
    std::array<pjmedia_tone_desc, CAPACITY> tones;
    size_t count = 0;
    uint32_t options = 0;  ///< pjmedia_tonegen_options

    tone_sequence() = default;
    // The list may hold at most CAPACITY tones, since the copy does not check the room; the
    // longest list used here has six.
    tone_sequence(std::initializer_list<pjmedia_tone_desc> list, uint32_t play_options)
        : count(list.size()), options(play_options)
    {
        std::ranges::copy(list, tones.begin());
    }
};

const char* tone_type_name(ko_tone_type type)
{
    // There is no default, so a compiler can warn about a tone without a name. A value that
    // matches no single type, such as several bits together, gets the empty string.
    switch (type) {
        case kToneTypeNone:
            return "kToneTypeNone";
        case kToneTypeGroupCallEventShortTone:
            return "kToneTypeGroupCallEventShortTone";
        case kToneTypeReconnecting:
            return "kToneTypeReconnecting";
        case kToneTypeInterruption:
            return "kToneTypeInterruption";
        case kToneTypeVideoUpgradeRequest:
            return "kToneTypeVideoUpgradeRequest";
        case kToneTypeOfferSent:
            return "kToneTypeOfferSent";
        case kToneTypeRingback:
            return "kToneTypeRingback";
        case kToneTypeConnecting:
            return "kToneTypeConnecting";
        case kToneTypeBusy:
            return "kToneTypeBusy";
        case kToneTypeIncomingPendingCall:
            return "kToneTypeIncomingPendingCall";
    }
    return "";
}

// ---- what is heard ----

/// Reads tones of five numbers each: two frequencies, on and off time, volume. Whatever stands between the numbers is
/// skipped.
pj_status_t parse_tone_desc(std::string_view text, tone_sequence* out)
{
    constexpr size_t values_per_tone = 5;
    constexpr size_t max_values = tone_sequence::CAPACITY * values_per_tone;
    constexpr char digits[] = "0123456789";

    int16_t values[max_values] = {};
    size_t count = 0;
    // Each round cuts the text off up to the next digit, reads one number and cuts that off too.
    // As everything but digits is a separator, "480, 0, 200" gives 480, 0 and 200, a minus sign is
    // dropped, and "1.5" counts as the two numbers 1 and 5.
    for (size_t start; (start = text.find_first_of(digits)) != text.npos;) {
        text.remove_prefix(start);
        // Tested before the number is stored, so the array cannot overrun: 32 tones of five
        // numbers make 160 values, and a 161st number rejects the whole text.
        if (count == max_values) {
            PJ_LOG(1, SENDER, "connecting_tone_desc string has too many values: expected at most %zu", max_values);
            return PJ_EINVAL;
        }
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), values[count]);
        // A number above 32767 does not fit int16_t and ends up here.
        if (error != std::errc())
            return PJ_EINVAL;
        text.remove_prefix(static_cast<size_t>(end - text.data()));
        count++;
    }
    if (count == 0) {
        PJ_LOG(1, SENDER, "connecting_tone_desc string does not describe any tones.");
        return PJ_EINVAL;
    }
    if (count % values_per_tone != 0) {
        PJ_LOG(1, SENDER,
               "number of values parsed from connecting_tone_desc should be a multiple of %zu, got %zu instead",
               values_per_tone, count);
        return PJ_EINVAL;
    }

    // out is written only from here on, after all checks, so a failed parse leaves the caller's
    // sequence as it was. Ten numbers, for example, become two tones.
    out->count = count / values_per_tone;
    for (size_t i = 0; i < out->count; i++) {
        const int16_t* v = &values[i * values_per_tone];
        out->tones[i] = {v[0], v[1], v[2], v[3], v[4]};
    }
    out->options = PJMEDIA_TONEGEN_LOOP;
    return PJ_SUCCESS;
}

// Turns the table's on and off times into tones, a pair at a time, all with the same two
// frequencies. Times of 400, 200, 400 and 2000 give two tones: 400 ms on and 200 off, then 400 on
// and 2000 off.
tone_sequence ringback_of(std::string_view number)
{
    const tonegen_ringback_entry& entry = tonegen_ringback_lookup(number);
    tone_sequence sequence;
    // Half the number of times, rounded down, but at least one, so that an entry with fewer than
    // two times still yields a tone.
    sequence.count = std::max(entry.duration_count / 2, 1);
    for (size_t i = 0; i < sequence.count; i++) {
        const int16_t on_ms = entry.durations_ms[2 * i];
        sequence.tones[i] = {entry.frequency_1, entry.frequency_2, on_ms != 0 ? on_ms : ENDLESS_TONE_MS,
                             entry.durations_ms[2 * i + 1], 0};
    }
    sequence.options = PJMEDIA_TONEGEN_LOOP;
    if (entry.is_modulated)
        sequence.options |= PJMEDIA_TONEGEN_MULTIPLY;
    return sequence;
}

// Fills in the beeps for one single type, never for a mix of bits. kToneTypeConnecting has no
// case, because play_most_important replaces it beforehand; it would get the invalid argument
// error here.
pj_status_t get_sequence(const tone_playback_manager* manager, ko_tone_type type, tone_sequence* out)
{
    const ko_media_params& params = manager->setting.params->media;
    switch (type) {
        case kToneTypeGroupCallEventShortTone:
            *out = {{{400, 0, 150, 50, 0}, {400, 0, 250, 50, 0}}, 0};
            return PJ_SUCCESS;
        case kToneTypeReconnecting:
        case kToneTypeInterruption:
            *out = {{{480, 0, 200, 200, 0}, {480, 0, 200, 3000, 0}}, PJMEDIA_TONEGEN_LOOP};
            return PJ_SUCCESS;
        case kToneTypeVideoUpgradeRequest:
            // An absent or malformed description falls back to the built-in beeps, so this tone
            // does not fail.
            if (parse_tone_desc(params.video_upgrade_requestee_tone_desc, out) != PJ_SUCCESS)
                *out = {{{600, 0, 150, 50, 6000}, {600, 0, 150, 3000, 6000}}, PJMEDIA_TONEGEN_LOOP};
            return PJ_SUCCESS;
        case kToneTypeOfferSent:
            // Unlike the video upgrade request there is no fallback: without a usable description
            // the error goes up and no new tone starts.
            return parse_tone_desc(params.connecting_tone_desc, out);
        case kToneTypeRingback:
            *out = ringback_of(manager->setting.peer_number);
            return PJ_SUCCESS;
        case kToneTypeBusy:
            *out = {{{480, 620, 500, 500, 0}}, PJMEDIA_TONEGEN_LOOP};
            return PJ_SUCCESS;
        case kToneTypeIncomingPendingCall: {
            constexpr pjmedia_tone_desc first = {600, 0, 150, 50, 5000};
            // The three pairs are not looped: each lasts 150 + 50 + 150 + 3000 = 3350 ms, so the
            // tone falls silent after about ten seconds by itself.
            constexpr pjmedia_tone_desc second = {600, 0, 150, 3000, 5000};
            *out = {{first, second, first, second, first, second}, 0};
            return PJ_SUCCESS;
        }
        default:
            return pj_invalid_arg();
    }
}

// ---- playing; under the conference mutex ----

pj_status_t logged(pj_status_t status, const char* what)
{
    if (status != PJ_SUCCESS)
        PJ_LOG(1, SENDER, "%s error: %d", what, status);
    return status;
}

// Makes sure that the port exists and sits on the bridge. The two steps are tested separately: if
// adding to the bridge failed, the next tone retries that alone and uses the port already made.
pj_status_t create_port(tone_playback_manager* manager)
{
    const tone_playback_setting& setting = manager->setting;
    if (!manager->port) {
        const pjmedia_tonegen_setting tonegen = {
            .name = "ringback", .clock_rate = setting.clock_rate, .samples_per_frame = setting.samples_per_frame};
        if (const pj_status_t status =
                logged(pjmedia_tonegen_create(manager->pool, tonegen, &manager->port), "ringback port create"))
            return status;
    }
    if (manager->slot >= 0)
        return PJ_SUCCESS;
    const pj_status_t status =
        logged(pjmedia_conf_add_port(setting.bridge, manager->pool, manager->port, "ringback", &manager->slot),
               "conf add port");
    if (status == PJ_SUCCESS)
        PJ_LOG(4, SENDER, "Ringback port created");
    return status;
}

pj_status_t start_playback(tone_playback_manager* manager, ko_tone_type type, const tone_sequence& sequence)
{
    const ko_conf_mutex_guard lock;
    // Asking again for the tone that plays neither restarts it nor, for the short tone, moves its
    // end.
    if (manager->current == type)
        return PJ_SUCCESS;
    pjmedia_conf* bridge = manager->setting.bridge;
    // The bridge is cleared by tone_playback_manager_destroy_ringback_port, so a late request
    // stops here before it touches the port.
    if (!bridge) {
        PJ_LOG(1, SENDER, "start_playback_tone, conf bridge is not created yet");
        return PJ_EBUG;
    }
    if (const pj_status_t status = create_port(manager))
        return status;
    pjmedia_tonegen_rewind(manager->port);
    // A change from one tone to another comes here without stop_playback. The old type is
    // forgotten first and the new one recorded only after both calls succeed, so current does not
    // name a tone that failed to start.
    manager->current = kToneTypeNone;
    if (const pj_status_t status =
            logged(pjmedia_tonegen_play(manager->port, sequence.tones.data(), sequence.count, sequence.options),
                   "tonegen play"))
        return status;
    if (const pj_status_t status =
            logged(pjmedia_conf_connect_port(bridge, manager->slot, PJMEDIA_CONF_SOUND_SLOT, 0), "conf port connect"))
        return status;
    manager->current = type;
    if (type == kToneTypeGroupCallEventShortTone) {
        manager->short_tone_end = pj_now();
        pj_timestamp_add_msec(&manager->short_tone_end, SHORT_TONE_MS);
    }
    PJ_LOG(4, SENDER, "start_playback_tone type %s", tone_type_name(type));
    return PJ_SUCCESS;
}

void stop_playback(tone_playback_manager* manager, ko_tone_type type)
{
    const ko_conf_mutex_guard lock;
    // Stopping a tone that is wanted but outranked must not silence the one being heard.
    if (manager->current != type) {
        PJ_LOG(4, SENDER, "stop_playback_tone type %d not match current playback tone type %d", type, manager->current);
        return;
    }
    // Nothing plays, and the port may not exist yet, so the calls below must not be reached. With
    // any other type in current, port, slot and bridge are set.
    if (type == kToneTypeNone)
        return;
    pjmedia_tonegen_rewind(manager->port);
    pjmedia_conf_disconnect_port(manager->setting.bridge, manager->slot, PJMEDIA_CONF_SOUND_SLOT);
    manager->current = kToneTypeNone;
    PJ_LOG(4, SENDER, "stop_playback_tone type %d", type);
}

/// When nothing is asked for, what plays goes on.
pj_status_t play_most_important(tone_playback_manager* manager)
{
    // The numeric order of the types is their priority: bit_floor keeps just the highest bit, so
    // 0x4 and 0x10 together, 0x14, select 0x10. With no bits set it gives 0.
    auto type = static_cast<ko_tone_type>(std::bit_floor(manager->requested));
    PJ_LOG(4, SENDER, "tone_playback_manager_play_next_top_priority_tone Selected %s as next priority tone ",
           tone_type_name(type));
    if (type == kToneTypeNone) {
        PJ_LOG(3, SENDER, "tone_playback_manager_play_next_top_priority_tone Nothing to be played");
        return PJ_SUCCESS;
    }
    if (type == kToneTypeConnecting)
        type = kToneTypeReconnecting;  // they sound alike
    tone_sequence sequence;
    if (const pj_status_t status = get_sequence(manager, type, &sequence))
        return status;
    return start_playback(manager, type, sequence);
}

}  // namespace

// The manager lives in the pool and is not freed on its own. It keeps a copy of the setting but
// reads params and the peer number anew for the tones that need them, so what they refer to must
// outlast the manager.
pj_status_t tone_playback_manager_create(pj_pool_t* pool, const tone_playback_setting& setting,
                                         tone_playback_manager** out)
{
    if (!pool || !setting.bridge || !setting.params || !setting.peer_number || !out)
        return pj_invalid_arg();
    auto* manager = pj_pool_new<tone_playback_manager>(pool);
    if (!manager)
        return PJ_ENOMEM;
    manager->pool = pool;
    manager->setting = setting;
    *out = manager;
    return PJ_SUCCESS;
}

// Needs the conference bridge to be there already, since creation refuses a setting without one.
// The port takes over the conference's clock rate and frame size.
pj_status_t ko_system_context_create_tone_playback_manager(ko_system_context* context)
{
    call_media_state* media = ko_system_context_get_call_media(context);
    if (!media)
        return PJ_EINVAL;
    const ko_call_info_view call = call_info_of(context);
    const tone_playback_setting setting = {
        .bridge = media->conf_bridge,
        .params = ko_system_context_get_voip_params(context),
        .peer_number = call.peer_jid_text,
        .clock_rate = media->sound_rates.conf_clock_rate,
        .samples_per_frame = media->sound_rates.conf_samples_per_frame,
    };
    return tone_playback_manager_create(ko_system_context_get_call_pool(context), setting, &media->tones);
}

pj_status_t tone_playback_manager_start_tone(tone_playback_manager* manager, ko_tone_type type)
{
    if (!manager)
        return PJ_EINVAL;
    if (type == kToneTypeNone) {
        // A request for no tone ends only a ringback that is being heard. Other tones go on, and
        // the answer is PJ_EIGNORED in either case.
        if (manager->current == kToneTypeRingback)
            tone_playback_manager_stop_tone(manager, kToneTypeRingback);
        return PJ_EIGNORED;
    }
    PJ_LOG(3, SENDER, "tone_playback_manager_start_tone Attempting to start %s", tone_type_name(type));
    ko_system_context_stream_mutex_is_held();
    // The status returned belongs to the most important tone, which need not be the one asked for;
    // an outranked tone just waits with its bit set.
    manager->requested |= type;
    const pj_status_t status = play_most_important(manager);
    if (type == kToneTypeGroupCallEventShortTone)
        manager->requested &= ~type;  // it plays now or never
    return status;
}

pj_status_t tone_playback_manager_stop_tone(tone_playback_manager* manager, ko_tone_type type)
{
    if (!manager)
        return PJ_EINVAL;
    PJ_LOG(3, SENDER, "tone_playback_manager_stop_tone Stopping %s ", tone_type_name(type));
    ko_system_context_stream_mutex_is_held();
    // Cleared before the next choice, or the tone just stopped would be picked again at once.
    manager->requested &= ~type;
    stop_playback(manager, type);
    return play_most_important(manager);
}

bool tone_playback_manager_is_playing(const tone_playback_manager* manager, ko_tone_type type)
{
    // Tells whether the tone is wanted, not whether it is heard: true for an outranked tone, and
    // false for the short tone even while it sounds, as its bit is dropped right after the start.
    return manager && (manager->requested & type) != 0;
}

void tone_playback_manager_check_expired(tone_playback_manager* manager)
{
    if (!manager || manager->current != kToneTypeGroupCallEventShortTone)
        return;
    const pj_timestamp now = pj_now();
    if (manager->short_tone_end.u64 < now.u64)
        stop_playback(manager, kToneTypeGroupCallEventShortTone);
}

pj_status_t tone_playback_manager_destroy_ringback_port(tone_playback_manager* manager)
{
    if (!manager)
        return PJ_EINVAL;
    const ko_conf_mutex_guard lock;
    PJ_LOG(4, SENDER, "Removing ringback port");
    if (manager->slot >= 0)
        logged(pjmedia_conf_remove_port(manager->setting.bridge, manager->slot), "conf remove port");
    // The port leaves the bridge before it is destroyed, since the bridge would otherwise go on
    // reading from it. With slot, bridge and current reset, a second call finds nothing left to do
    // and succeeds.
    manager->slot = -1;
    manager->setting.bridge = nullptr;
    manager->current = kToneTypeNone;
    if (!manager->port)
        return PJ_SUCCESS;
    PJ_LOG(4, SENDER, "Destroying ringback port");
    // The pointer is cleared even if the destruction fails, so the port is not destroyed twice.
    return logged(pjmedia_port_destroy(std::exchange(manager->port, nullptr)), "destroying ringback port");
}
