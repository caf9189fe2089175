/// Video ports: pictures on their way from the stream to the renderer, in step with the peer's sound.

#include "vid_port_state.h"

#include <algorithm>
#include <array>
#include <cstring>

#include <ko/ids.h>
#include <ko/participant_snapshot.h>
#include <ko/system_context.h>
#include <pj/log.h>
#include <pj/time.h>
#include <pjmedia/errors.h>
#include <pjmedia/port.h>

namespace {

// Brings the stream's pictures to the renderer, one clock tick at a time. A tick reads how far the
// peer's sound has played, lets av_sync_next decide whether to wait, play or discard, pulls from
// the stream, checks and converts the picture, and hands it to the device. The same thread may
// change the port's format on the way, when a picture tells another one. Locks are taken in the
// order client_lock, client port, device_lock; the stream mutex is held only briefly between the
// first two.
constexpr char SENDER[] = "vid_port.c";
constexpr uint32_t SYNC_LOG_INTERVAL_MS = 2000;

/// True once in two seconds, so that a long deviation doesn't fill the log.
bool may_log_sync(pjmedia_vid_port* port)
{
    // A stored time of 0 means that nothing was logged yet, so the first call succeeds. Each
    // success uses up the interval for both callers: a message about missing sound also silences
    // the synchronization messages for two seconds.
    const pj_timestamp now = pj_now();
    if (port->rendering.last_sync_log.u64 &&
        pj_elapsed_msec(&port->rendering.last_sync_log, &now) < SYNC_LOG_INTERVAL_MS)
        return false;
    port->rendering.last_sync_log = now;
    return true;
}

// ---- the peer's sound ----

/// Under the stream mutex.
const pjmedia_port* find_peer_sound(pjmedia_vid_port* port)
{
    ko_group_call* group = ko_system_context_get_group_call(&port->context);
    for (uint32_t i = 0; i < group_call_slot_count_h(group); ++i) {
        const ko_participant_snapshot participant = group_call_snapshot_by_index(group, i);
        // The first valid participant with sound whose name equals the port's wins; the comparison
        // ends at the size of the port's name field.
        if (participant.valid && participant.sound &&
            std::strncmp(participant.jid_text, port->name, sizeof port->name) == 0)
            return participant.sound;
    }
    if (may_log_sync(port))
        PJ_LOG(1, SENDER, "aud_stream_info failed, no active remote stream for %s", ko_jid_short_for_log(port->name));
    return nullptr;
}

pjmedia_playout ask_peer_sound(pjmedia_vid_port* port)
{
    // Whoever holds the mutex may be waiting for this thread. Then this picture doesn't mind the sound.
    if (!port->context.call_ctx || !ko_system_context_try_lock_stream_mutex())
        return {};
    const pjmedia_port* peer = ko_system_context_is_call_ending(&port->context) ? nullptr : find_peer_sound(port);
    // The peer's port is used only under the mutex, but the playout is a value and outlives it.
    // Without a peer it stays empty, and its position of 0 is what the later steps take as "no
    // sound known".
    const pjmedia_playout sound = peer && peer->get_playout ? peer->get_playout(peer) : pjmedia_playout{};
    ko_system_context_unlock_stream_mutex();
    return sound;
}

/// How far the picture is ahead of the sound. Its time has only 32 bits: within a day it starts anew.
int32_t ahead_of_sound_ms(const pjmedia_vid_port* port, uint64_t timestamp, const pjmedia_playout& sound)
{
    // Milliseconds become ticks of the video clock. At a clock rate of 90000, sound at 2000 ms is
    // tick 180000; a picture stamped 189000 is 9000 ticks, or 100 ms, ahead.
    const uint64_t playing = uint64_t{sound.position_ms} * port->clock_rate / 1000;
    // Cutting the difference to signed 32 bits carries it over the restart: a picture at 0x100
    // against sound at 0xFFFFFF00 is 0x200 ticks ahead, not billions behind. This works while the
    // two are less than 2^31 ticks apart. The product with 1000 needs the 64 bits.
    return static_cast<int32_t>(int64_t{static_cast<int32_t>(timestamp - playing)} * 1000 / port->clock_rate);
}

int64_t since_last_render(pjmedia_vid_port* port)
{
    const pj_timestamp now = pj_now();
    // last_render is written under this lock when a picture is shown or counted.
    const std::lock_guard lock(port->figures.lock);
    return vid_port_moment(port, now) - port->figures.history.last_render;
}

bool follows_sound(const pjmedia_vid_port* port, const pjmedia_playout& sound)
{
    // Silence alone doesn't end the synchronization. It counts if checks_dtx is set, or if
    // checks_dtx_paused is set and the sound is paused as well.
    const bool is_silent =
        sound.is_silent && (port->rendering.checks_dtx || (port->rendering.checks_dtx_paused && sound.is_paused));
    return port->rendering.last_pulled != 0 && !port->is_first_pending && !is_silent && !port->rendering.shows_screen;
}

av_sync_step next_sync_step(pjmedia_vid_port* port, const pjmedia_playout& sound)
{
    vid_port_rendering& rendering = port->rendering;
    // Without synchronization a begun correction is dropped. In contrast, a position of 0, as
    // after one tick in which the stream mutex was busy, leaves `pending` alone, so the correction
    // can go on in the next tick.
    if (!follows_sound(port, sound)) {
        rendering.sync.pending = 0;
        return {};
    }
    if (sound.position_ms == 0)
        return {};
    // Copied anew for each step, so that changed settings of the port count from the next tick on.
    rendering.sync.threshold_ms = rendering.av_sync_threshold_ms;
    rendering.sync.delay_ms = rendering.av_sync_delay_ms;
    // Measured on the picture pulled last, because the next one is still with the stream.
    return av_sync_next(&rendering.sync, ahead_of_sound_ms(port, rendering.last_pulled, sound),
                        since_last_render(port));
}

void log_sync_step(pjmedia_vid_port* port, const av_sync_step& step)
{
    // `play` is tested first so that an ordinary tick doesn't use up the log interval.
    if (step.action == av_sync_action::play || !may_log_sync(port))
        return;
    const int32_t distance = std::abs(step.offset_ms);
    switch (step.action) {
        case av_sync_action::play_late:
            PJ_LOG(3, SENDER, "%s synchronization: late by %d ms, freeze alert", port->label, distance);
            break;
        case av_sync_action::discard:
            PJ_LOG(3, SENDER, "%s synchronization: late by %d ms, discarding %d frame(s)", port->label, distance,
                   step.discard);
            break;
        case av_sync_action::wait:
            PJ_LOG(4, SENDER, "%s synchronization: early by %d ms, skip", port->label, distance);
            break;
        default:
            PJ_LOG(4, SENDER, "%s synchronization: early by %d ms, play", port->label, distance);
    }
}

// ---- from the stream ----

/// While pictures are so far ahead of the sound, they wait for it: the stream shouldn't hurry to the newest.
pj_timestamp ahead_of_sound(const pjmedia_vid_port* port, const pjmedia_playout& sound)
{
    if (sound.position_ms == 0 || !follows_sound(port, sound))
        return {};
    // With sound at 2000 ms, a threshold of 200 ms and a clock rate of 90000 this is 2100 ms, tick
    // 189000. An empty result stands for no time at all.
    return {.u64 = uint64_t{sound.position_ms + port->rendering.av_sync_threshold_ms / 2} * port->clock_rate / 1000};
}

/// None when the stream has no picture; the one before stays as it is. The stream leaves none out that comes after
/// `unhurried`, if that is a time.
picture* pull_picture(pjmedia_vid_port* port, pj_timestamp unhurried)
{
    vid_port_rendering& rendering = port->rendering;
    const pjmedia_format format = vid_port_get_formats(port).client;
    const auto size = static_cast<size_t>(pjmedia_format_get_video_frame_size(&format));
    // Slots are used in turn, and the count moves on only after a success. With 3 slots and a
    // count of 4 the picture goes to slot 1; if the stream has none, the next pull tries slot 1
    // again. A returned picture stays intact until its slot comes round, so pull_latest, which
    // keeps one while it pulls another, needs at least two slots.
    picture* next = &rendering.pulled[rendering.pull_count % rendering.pulled_size];
    if (next->capacity < size && !make_room(next, size))
        return nullptr;
    pjmedia_frame frame;
    frame.buf = next->bytes.get();
    frame.size = frame.capacity = next->capacity;
    // Goes in as the limit for the stream's hurry and is read back below as the time of the
    // picture.
    frame.timestamp = unhurried;
    const pj_status_t status = pjmedia_port_get_frame(port->client, &frame);
    if (status != PJ_SUCCESS || frame.type == PJMEDIA_FRAME_NONE || frame.size == 0)
        return nullptr;
    next->frame = frame;
    rendering.pull_count++;
    rendering.last_pulled = frame.timestamp.u64;
    return next;
}

void render_coded(pjmedia_vid_port* port, const pjmedia_frame& frame)
{
    const pj_status_t status = pjmedia_vid_dev_stream_put_frame(port->device, &frame);
    // Counted here because these pictures don't pass through show_picture, where dec_clock_cb
    // counts the others.
    if (status == PJ_SUCCESS)
        count(port, &pjmedia_vid_port_stat::rendered);
    else
        PJ_LOG(4, SENDER, "Failed to put frame to dev stream, status %d", status);
}

/// Leaves out so many pictures that are late, but never the last one there is: nothing would come sooner.
picture* pull_latest(pjmedia_vid_port* port, uint32_t late, pj_timestamp unhurried)
{
    const bool is_device_coded = is_coded(vid_port_get_formats(port).device.id);
    picture* latest = pull_picture(port, unhurried);
    // With `late` at 3 up to four pictures are pulled, three are counted as skipped and the fourth
    // is returned. If the stream has only two, the second is returned and one skip is counted.
    for (; latest && late > 0; --late) {
        if (is_device_coded)  // a renderer that decodes by itself needs every picture
            render_coded(port, latest->frame);
        picture* later = pull_picture(port, unhurried);
        // A coded picture has gone to the device already in this round; returning it would put it
        // there twice.
        if (!later)
            return is_device_coded ? nullptr : latest;
        count(port, &pjmedia_vid_port_stat::late_skips);
        latest = later;
    }
    return latest;
}

void note_av_offset(pjmedia_vid_port* port, const pjmedia_frame& frame, const pjmedia_playout& sound)
{
    // A time of 0 on either side means unknown and would spoil the averages.
    if (frame.timestamp.u64 == 0 || sound.position_ms == 0)
        return;
    const int32_t offset = std::abs(ahead_of_sound_ms(port, frame.timestamp.u64, sound));
    const std::lock_guard lock(port->figures.lock);
    running_stat_add(&port->figures.stat.av_offset, offset);
    running_stat_add(&port->figures.stat.av_offset_now, offset);
}

/// The picture tells its own format: the port follows.
void follow_picture(pjmedia_vid_port* port, const pjmedia_frame& frame)
{
    pjmedia_format format = vid_port_get_formats(port).client;
    // Only what the picture really tells is taken over: an id of 0, or a size with one side 0,
    // leaves the client's value. The frame rate always stays the client's.
    if (frame.format_id)
        format.id = frame.format_id;
    if (frame.width && frame.height) {
        format.vid.width = frame.width;
        format.vid.height = frame.height;
    }
    if (vid_port_update_render_fmt(port, format) != PJ_SUCCESS)
        PJ_LOG(3, SENDER, "vidstream_render_cb, failed to update render port input format");
}

bool has_expected_format(pjmedia_vid_port* port, const pjmedia_frame& frame)
{
    // Has to come before the expected format is read, otherwise the first picture after a change
    // would be compared with the old format and dropped.
    if (port->rendering.checks_size)
        follow_picture(port, frame);
    const pjmedia_format expected = vid_port_get_formats(port).client;
    const int32_t size = pjmedia_format_get_video_frame_size(&expected);
    // The format's size is signed and the picture's is not. std::cmp_not_equal compares the true
    // values, so a negative size can't turn into a huge one and match.
    if (std::cmp_not_equal(frame.size, size)) {
        PJ_LOG(4, SENDER, "vidstream_render_cb, size mismatch: %zu, expected %d", frame.size, size);
        return false;
    }
    if (frame.format_id != expected.id) {
        PJ_LOG(4, SENDER, "vidstream_render_cb, format mismatch: %d, expected %d", frame.format_id, expected.id);
        return false;
    }
    return true;
}

bool is_green(pjmedia_vid_port* port, const pjmedia_frame& frame)
{
    // The picture is converted by now, so the device's format tells its layout. Both orders have
    // four bytes per pixel with green as the second, which is_all_green relies on.
    const uint32_t format_id = vid_port_get_formats(port).device.id;
    if ((format_id != PJMEDIA_FORMAT_BGRA && format_id != PJMEDIA_FORMAT_RGBA) ||
        !is_all_green(static_cast<const uint8_t*>(frame.buf), frame.size))
        return false;
    PJ_LOG(4, SENDER, "vidstream_render_cb %s ignore all green frame with size %zu", port->label, frame.size);
    count(port, &pjmedia_vid_port_stat::green_skips);
    return true;
}

/// What the renderer is to show in this tick, or none.
picture* vidstream_render_cb(pjmedia_vid_port* port, const pjmedia_playout& sound)
{
    count(port, &pjmedia_vid_port_stat::device_callbacks);
    // Decided before anything is pulled, so that while waiting the picture stays with the stream
    // instead of being lost.
    const av_sync_step step = next_sync_step(port, sound);
    log_sync_step(port, step);
    if (step.action == av_sync_action::wait) {
        count(port, &pjmedia_vid_port_stat::early_skips);
        return nullptr;
    }
    picture* pulled = pull_latest(port, step.discard, ahead_of_sound(port, sound));
    if (!pulled) {
        count(port, &pjmedia_vid_port_stat::get_empty);
        return nullptr;
    }
    note_av_offset(port, pulled->frame, sound);
    // A renderer that decodes by itself gets coded pictures, whose size varies, so only pictures
    // for other renderers are held against the expected size.
    if (!is_coded(vid_port_get_formats(port).device.id) && !has_expected_format(port, pulled->frame))
        return nullptr;
    picture* out = vid_port_convert(port, pulled);
    return out && !is_green(port, out->frame) ? out : nullptr;
}

// ---- to the renderer ----

void hold_picture(pjmedia_vid_port* port, const pjmedia_frame& frame)
{
    if (make_room(&port->rendering.held, frame.size))
        pjmedia_frame_buf_copy(&port->rendering.held.frame, &frame);
}

void follow_rotation(pjmedia_vid_port* port, const pjmedia_frame& frame)
{
    const auto rotation = static_cast<int32_t>(frame.bit_info & PJMEDIA_VIDEO_FRAME_ROTATION);
    // The exchange runs only for a valid rotation. It stores and compares in one step, so the
    // event is posted once per change rather than once per picture.
    if (!(frame.bit_info & PJMEDIA_VIDEO_FRAME_ROTATION_VALID) || port->orientation.exchange(rotation) == rotation)
        return;
    PJ_LOG(4, SENDER, "vidstream_render_cb %s PJMEDIA_EVENT_FMT_CHANGED", port->label);
    vid_port_post_event(port, PJMEDIA_EVENT_FMT_CHANGED, &port->conversion.client_format);
}

void show_picture(pjmedia_vid_port* port, const pjmedia_frame& frame)
{
    // Held before the device gets it, so a picture that the device refuses can still be offered
    // again by pjmedia_vid_port_render_last_frame.
    hold_picture(port, frame);
    if (pjmedia_vid_dev_stream_put_frame(port->device, &frame) != PJ_SUCCESS)
        return;
    // A repeated picture doesn't end a freeze, so it isn't counted as rendered.
    if (!frame.not_new_picture)
        dec_clock_cb(port, true);
    follow_rotation(port, frame);
    // Reached only after the device took a picture; if the first one is refused, the start is
    // announced with a later one.
    if (port->is_first_pending.exchange(false)) {
        PJ_LOG(4, SENDER, "vidstream_render_cb %s PJMEDIA_EVENT_VIDEO_RENDER_STARTED", port->label);
        vid_port_post_event(port, PJMEDIA_EVENT_VIDEO_RENDER_STARTED);
    }
}

}  // namespace

bool is_all_green(const uint8_t* picture, size_t size)
{
    const size_t pixels = size / 4;
    // Large pictures are sampled. 640x480 has 1228800 bytes, which gives a step of 1200 pixels and
    // 256 samples. Below 1024 bytes each pixel is looked at.
    const size_t step = size < 1024 ? 1 : size / 1024;
    std::array<size_t, 16> red_and_blue = {};
    std::array<size_t, 16> green = {};
    size_t samples = 0;
    for (size_t i = 0; i < pixels; i += step, ++samples) {
        const uint8_t* pixel = picture + i * 4;
        red_and_blue[pixel[0] / 16]++;
        red_and_blue[pixel[2] / 16]++;
        green[pixel[1] / 16]++;
    }
    // Pictures that a decoder never filled: in YUV everything is 0.
    return red_and_blue[0] * 10 > samples * 16 && (green[7] + green[8] + green[9]) * 10 > samples * 8;
}

void vid_port_render_clock_cb(const pj_timestamp*, void* user_data)
{
    auto* port = static_cast<pjmedia_vid_port*>(user_data);
    count(port, &pjmedia_vid_port_stat::clock_ticks);
    const std::lock_guard lock(port->client_lock);
    if (!port->client)
        return;
    // Asked before the client port is locked, so that this tick never holds the stream mutex and
    // the port together.
    const pjmedia_playout sound = ask_peer_sound(port);
    const client_port_guard client_lock(port->client);
    if (const picture* next = vidstream_render_cb(port, sound))
        show_picture(port, next->frame);
}

pj_status_t pjmedia_vid_port_render_last_frame(pjmedia_vid_port* port)
{
    if (!port)
        return pj_invalid_arg();
    const std::lock_guard lock(port->client_lock);
    if (!port->client)
        return PJ_ENOTFOUND;
    const client_port_guard client_lock(port->client);
    // Nothing is held before the first picture and after a change of the device's format. Coded
    // pictures aren't repeated, as a decoder depends on their sequence.
    if (port->rendering.held.frame.size == 0 || is_coded(vid_port_get_formats(port).device.id))
        return PJ_EIGNORED;
    return pjmedia_vid_dev_stream_put_frame(port->device, &port->rendering.held.frame);
}

// ---- changes of the format ----

namespace {

pjmedia_format device_format_for(const pjmedia_format& client, const pjmedia_format& device)
{
    if (is_coded(client.id) || is_coded(device.id))
        return find_closest_default_fmt(client, PJMEDIA_VID_DEFAULT_RENDER_DEV);
    // Between raw formats the device keeps its order of bytes and its rate and takes only the
    // size. For a client of I420 1280x720, a BGRA device at 640x480 becomes BGRA 1280x720, so
    // nothing needs scaling.
    pjmedia_format format = device;
    format.vid.width = client.vid.width;
    format.vid.height = client.vid.height;
    return format;
}

/// A device that refuses the new format goes on with the old one, and the pictures are converted to that.
pj_status_t change_pictures(pjmedia_vid_port* port, const vid_port_formats& old, const pjmedia_format& client)
{
    constexpr char REASON[] = "vid_port_update_render_fmt";
    const std::lock_guard lock(port->device_lock);
    const device_pause pause(port->device);
    const pjmedia_format device = device_format_for(client, old.device);
    // The converter comes first: if it can't be made, the device hasn't been asked for anything
    // yet.
    if (const pj_status_t status = vid_port_set_formats(port, {.client = client, .device = device}, REASON)) {
        PJ_PERROR(4, SENDER, status, "Error recreating converter");
        return status;
    }
    if (has_same_pictures(device, old.device))
        return PJ_SUCCESS;
    // Held in the device's old format, so it mustn't be shown after the change. It is gone even if
    // the device then refuses.
    port->rendering.held.frame = {};
    const pj_status_t status = vid_port_set_device_format(port, device);
    if (status == PJ_SUCCESS)
        return PJ_SUCCESS;
    PJ_LOG(3, SENDER, "failure in changing the format of the video device");
    PJ_LOG(3, SENDER, "reverting to its original format: %s", status == PJMEDIA_EVID_ERR ? "failure" : "success");
    // The caller learns whether going back worked, not that the device refused; with a working
    // conversion the change counts as a success.
    return vid_port_set_formats(port, {.client = client, .device = old.device}, REASON);
}

}  // namespace

pj_status_t vid_port_update_render_fmt(pjmedia_vid_port* port, const pjmedia_format& wanted)
{
    const vid_port_formats old = vid_port_get_formats(port);
    pjmedia_format format = wanted;
    // Stands before the comparison, so that a format without a rate doesn't look like a change of
    // rate.
    if (format.vid.fps.num <= 0 || format.vid.fps.den <= 0)
        format.vid.fps = old.client.vid.fps;
    const bool has_rate = has_same_rate(format, old.client);
    const bool has_pictures = has_same_pictures(format, old.client);
    // The usual way out: with checks_size set, follow_picture comes here for each picture.
    if (has_rate && has_pictures)
        return PJ_SUCCESS;
    if (!is_usable(format))
        return PJMEDIA_EBADFMT;

    if (!has_pictures) {
        char before[160];
        char after[160];
        PJ_LOG(3, SENDER, "%s change fmt. OLD %s, NEW %s. dir %d", port->label,
               pjmedia_format_dump(&old.client, before, sizeof before),
               pjmedia_format_dump(&format, after, sizeof after), port->dir);
        if (const pj_status_t status = change_pictures(port, old, format))
            return status;
    } else if (const pj_status_t status = vid_port_set_formats(port, {.client = format, .device = old.device}, "")) {
        return status;
    }
    // Clock and synchronization change only once the formats are set. `pending` belongs to the old
    // length of a frame and starts again from 0.
    if (!has_rate) {
        vid_port_set_clock_rate(port, format);
        port->rendering.sync.frame_usec = frame_usec(format);
        port->rendering.sync.pending = 0;
    }
    // Subscribers hear only of other pictures; a mere change of rate stays inside the port.
    if (!has_pictures) {
        pjmedia_event event;
        pjmedia_event_init_with_name(&event, PJMEDIA_EVENT_FMT_CHANGED, port->name, nullptr, port);
        pjmedia_event_set_data<PJMEDIA_EVENT_FMT_CHANGED>(&event, {.dir = PJMEDIA_DIR_RENDER, .new_fmt = format});
        pjmedia_event_publish(nullptr, port, &event, PJMEDIA_EVENT_PUBLISH_POST);
    }
    return PJ_SUCCESS;
}
