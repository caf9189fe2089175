/// Sound from files for simulated microphones, and files from what simulated speakers play.

#include "testing/simulated_sound/sound_files.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

namespace {

constexpr uint32_t HEADER_SIZE = 44;

struct wav_header {
    char riff[4] = {'R', 'I', 'F', 'F'};
    uint32_t rest = 0;  ///< bytes of the file behind this field
    char wave[4] = {'W', 'A', 'V', 'E'};
    char fmt[4] = {'f', 'm', 't', ' '};
    uint32_t fmt_size = 16;
    uint16_t coding = 1;  ///< plain samples
    uint16_t channels = 1;
    uint32_t clock_rate = 0;
    uint32_t bytes_per_sec = 0;
    uint16_t bytes_per_frame = 2;
    uint16_t bits = 16;
    char data[4] = {'d', 'a', 't', 'a'};
    uint32_t data_size = 0;
};
static_assert(sizeof(wav_header) == HEADER_SIZE);

}  // namespace

// ---- what was played ----

sound_recorder::sound_recorder(std::string path, clock::time_point began) : path_(std::move(path)), began_(began) {}

void sound_recorder::write(std::span<const int16_t> samples, uint32_t clock_rate, clock::time_point time)
{
    if (path_.empty() || samples.empty())
        return;
    if (clock_rate_ == 0) {
        clock_rate_ = clock_rate;
        file_.open(path_, std::ios::binary);
        file_.seekp(HEADER_SIZE);
    }
    if (clock_rate != clock_rate_)
        return;  // a device that was opened anew in another way

    const auto since = (time - began_) / std::chrono::microseconds(1);
    const auto place = static_cast<size_t>(std::max<int64_t>(since, 0)) * clock_rate / 1'000'000;
    file_.seekp(static_cast<std::streamoff>(HEADER_SIZE + 2 * place));  // what is left out is silence
    file_.write(reinterpret_cast<const char*>(samples.data()), static_cast<std::streamsize>(samples.size_bytes()));
    count_ = place + samples.size();
    write_header();
}

/// The file is whole at any time: its program may be ended.
void sound_recorder::write_header()
{
    wav_header header;
    header.clock_rate = clock_rate_;
    header.bytes_per_sec = 2 * clock_rate_;
    header.data_size = static_cast<uint32_t>(2 * count_);
    header.rest = header.data_size + HEADER_SIZE - 8;
    file_.seekp(0);
    file_.write(reinterpret_cast<const char*>(&header), sizeof(header));
    file_.seekp(0, std::ios::end);
    file_.flush();
}

// ---- what is said ----

void sound_teller::speak(std::span<int16_t> samples, uint32_t clock_rate)
{
    if (samples_.empty() && !take_file()) {
        // A room is never quite silent: a microphone that is counts as broken.
        for (int16_t& sample : samples)
            sample = static_cast<int16_t>(noise_() % 5) - 2;
        return;
    }
    const double step = static_cast<double>(recorded_at_) / clock_rate;
    for (int16_t& sample : samples) {
        const auto index = static_cast<size_t>(position_);
        const double share = position_ - static_cast<double>(index);
        sample = index + 1 >= samples_.size()
                     ? int16_t{0}
                     : static_cast<int16_t>((1 - share) * samples_[index] + share * samples_[index + 1]);
        position_ += step;
    }
    if (position_ >= static_cast<double>(samples_.size()))
        samples_.clear();
}

/// False when there is none, or one that this can't read.
bool sound_teller::take_file()
{
    std::ifstream file(path_, std::ios::binary);
    if (!file)
        return false;
    const std::vector<char> bytes(std::istreambuf_iterator<char>(file), {});
    std::remove(path_.c_str());

    wav_header header;
    if (bytes.size() < HEADER_SIZE)
        return false;
    std::memcpy(&header, bytes.data(), HEADER_SIZE);
    if (header.coding != 1 || header.bits != 16 || header.channels == 0 || header.clock_rate == 0)
        return false;
    for (size_t i = HEADER_SIZE; i + 2 * header.channels <= bytes.size(); i += 2 * header.channels) {
        int16_t sample;
        std::memcpy(&sample, &bytes[i], sizeof(sample));  // of the first channel
        samples_.push_back(sample);
    }
    recorded_at_ = header.clock_rate;
    position_ = 0;
    return !samples_.empty();
}
