/// What is measured while a video stream runs: pictures a second, and how long each codec, size and target held.

#include "video/video_meters.h"

#include <algorithm>
#include <iterator>
#include <utility>

void vid_stat_update_frame_rate(pjmedia_vid_rate_meter* meter)
{
    constexpr uint32_t WINDOW_MS = 1000;
    meter->last = pj_now();
    // The first call only opens the window; the rate isn't touched until a full window has passed.
    if (meter->since.u64 == 0) {
        meter->since = meter->last;
        meter->base = meter->count;
        return;
    }
    const uint32_t elapsed = pj_elapsed_msec(&meter->since, &meter->last);
    if (elapsed < WINDOW_MS)
        return;
    // Divided by the real length, not by the nominal second: 30 pictures in 1200 ms give 30000 /
    // 1200 = 25.
    meter->rate = static_cast<float>((meter->count - meter->base) * 1000 / elapsed);
    meter->since = meter->last;
    meter->base = meter->count;
}

// ---- sending ----

void video_camera_rate::add_picture()
{
    // A ring: the count keeps growing, and its remainder tells the slot, so the oldest time is
    // overwritten.
    times_[count_++ % std::size(times_)] = pj_now();
}

float video_camera_rate::per_second() const
{
    constexpr uint32_t LATELY_MS = 1000;
    const auto size = static_cast<uint32_t>(std::size(times_));
    const uint32_t count = std::min(count_, size);
    if (count < 2)
        return 1;
    const pj_timestamp now = pj_now();
    uint32_t recent = 0, elapsed = 0;
    // Goes back from the newest picture. The one that ends the loop isn't counted, but its age is
    // the divisor: 10 recent pictures and one 1100 ms old give 10000 / 1100, about 9.1.
    for (uint32_t i = 1; i <= count; i++) {
        elapsed = pj_elapsed_msec(&times_[(count_ - i) % size], &now);
        if (elapsed > LATELY_MS)
            break;
        recent++;
    }
    return elapsed ? static_cast<float>(recent) * 1000 / static_cast<float>(elapsed) : 0;
}

void video_codec_times::use(uint32_t fmt_id)
{
    if (since_.u64 && fmt_id == fmt_id_)
        return;
    // Settles the time before the format changes, so that it goes to the old codec. On the first
    // use it only starts the clock.
    until_now();
    fmt_id_ = fmt_id;
}

std::span<const uint32_t, KO_VIDEO_CODECS> video_codec_times::until_now()
{
    const pj_timestamp now = pj_now();
    const int32_t index = vid_codec_fourcc_to_index(fmt_id_);
    // The time of a format without an index is dropped, not added to the next codec, as the clock
    // moves on below in any case.
    if (since_.u64 && index >= 0)
        msec_[index] += pj_elapsed_msec(&since_, &now);
    since_ = now;
    return msec_;
}

void video_size_times::begin(uint32_t width)
{
    width_ = width;
    stat_.changed_at = pj_now();
}

bool video_size_times::set(uint32_t width, uint32_t height)
{
    if (width == width_ && height == height_)
        return false;
    // A height of 0 means that no full size was set before, so the first one isn't a change.
    stat_.changes += height_ != 0;
    until_now();
    width_ = width;
    height_ = height;
    return true;
}

const pjmedia_vid_resolution_stat& video_size_times::until_now()
{
    const pj_timestamp now = pj_now();
    stat_.msec[index_of(width_)] += pj_elapsed_msec(&stat_.changed_at, &now);
    stat_.changed_at = now;
    return stat_;
}

void video_size_times::begin_anew()
{
    stat_ = {.changed_at = pj_now()};
}

size_t video_size_times::index_of(uint32_t width)
{
    constexpr uint32_t WIDTHS[] = {160, 240, 320, 480, 640, 1280};
    // Only exact widths match. Any other gives 6, one past the list, so the msec array needs a
    // slot for it behind the six.
    return static_cast<size_t>(std::ranges::find(WIDTHS, width) - WIDTHS);
}

void video_target_times::set(const pjmedia_vid_codec_param& param)
{
    // The time so far belongs to the old target, so it is added up before the fields change.
    until_now();
    const pjmedia_video_format_detail& video = param.enc_fmt.vid;
    bitrate_ = video.avg_bps;
    fps_ = video.fps.den > 0 ? static_cast<uint32_t>(video.fps.num / video.fps.den) : 0;
    fmt_id_ = param.enc_fmt.id;
    effort_ = fmt_id_ == PJMEDIA_FORMAT_H264 ? param.encoder_param.openh264.complexity : param.encoder_param.vpx_cpu;
}

void video_target_times::pause()
{
    until_now();
    since_ = {};
}

const pjmedia_vid_target_stat& video_target_times::until_now()
{
    const pj_timestamp now = pj_now();
    const uint64_t msec = since_.u64 ? pj_elapsed_msec64(&since_, &now) : 0;
    // Less than a millisecond has passed: the clock stays where it was, so that frequent calls
    // don't lose these fractions.
    if (msec == 0)
        return stat_;
    since_ = now;
    // While no time is counted the minimum isn't valid yet, so the first target sets it.
    stat_.min_bitrate = stat_.msec ? std::min(stat_.min_bitrate, bitrate_) : bitrate_;
    stat_.max_bitrate = std::max(stat_.max_bitrate, bitrate_);
    stat_.msec += msec;
    // Weighted by time, for an average: 1000 ms at 300000 and 3000 ms at 500000 give 1800000000 /
    // 4000 = 450000.
    stat_.bitrate_msec += msec * bitrate_;
    stat_.fps_msec += msec * fps_;
    if (uint32_t* effort = find_effort())
        *effort += static_cast<uint32_t>(msec);
    return stat_;
}

void video_target_times::begin_anew()
{
    // Moves the clock on, so that earlier time doesn't slip into the new statistics.
    until_now();
    stat_ = {};
}

/// None when the codec has no such setting, or another one.
uint32_t* video_target_times::find_effort()
{
    // Even speeds from -4 down to -12 fill slots 0 to 4: -6 gives (-4 + 6) / 2 = 1.
    if (fmt_id_ == PJMEDIA_FORMAT_VP8 && effort_ <= -4 && effort_ >= -12 && effort_ % 2 == 0)
        return &stat_.vp8_speed_msec[(-4 - effort_) / 2];
    if (fmt_id_ == PJMEDIA_FORMAT_H264 && effort_ >= 0 && effort_ < 4)
        return &stat_.h264_complexity_msec[effort_];
    return nullptr;
}

// ---- receiving ----

void video_received_rate::add_picture(uint32_t rtp_ts)
{
    constexpr uint32_t LONGEST_STEP = VIDEO_CLOCK_KHZ * 1000;
    const size_t size = std::size(times_);
    // A pause between them doesn't count.
    if (count_ > 0 && rtp_ts - times_[(count_ - 1) % size] > LONGEST_STEP) {
        count_ = 0;
        since_ = pj_now();
    }
    times_[count_++ % size] = rtp_ts;
}

bool video_received_rate::update()
{
    constexpr uint32_t INTERVAL_MS = 500;
    constexpr int32_t LEAST = 5, MOST = 33;
    constexpr uint32_t CLOCK = VIDEO_CLOCK_KHZ * 1000;
    const pj_timestamp now = pj_now();
    const auto size = static_cast<uint32_t>(std::size(times_));
    const uint32_t count = std::min(count_, size);
    if (count < 2 || pj_elapsed_msec(&since_, &now) < INTERVAL_MS)
        return false;
    since_ = now;
    const uint32_t newest = times_[(count_ - 1) % size];
    const uint32_t oldest = times_[(count_ - count) % size];
    // The mean step: there is one step fewer than pictures.
    const uint32_t step = (newest - oldest) / (count - 1);
    if (step == 0 || step > CLOCK)
        return false;
    const pjmedia_fraction old = fps_;
    // Rounded to the nearest: on a 90 kHz clock a step of 3000 gives (90000 + 1500) / 3000 = 30. A
    // step of 45000 gives 2, which is raised to 5.
    fps_ = {std::clamp(static_cast<int32_t>((CLOCK + step / 2) / step), LEAST, MOST), 1};
    return fps_.num != old.num || fps_.den != old.den;
}
