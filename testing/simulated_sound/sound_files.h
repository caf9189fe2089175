#pragma once

/// What a microphone is to hear comes from files, and what a speaker plays goes into one. All are WAV files with 16-bit
/// samples of one channel.

#include <chrono>
#include <cstdint>
#include <fstream>
#include <random>
#include <span>
#include <string>
#include <vector>

/// Writes sound as it comes, each part where it belongs in time: files of several programs that began at the same
/// moment can be laid side by side.
class sound_recorder {
public:
    using clock = std::chrono::system_clock;

    /// Nothing happens without a name.
    sound_recorder(std::string path, clock::time_point began);

    /// Sound that begins at that time. The first one decides the rate.
    void write(std::span<const int16_t> samples, uint32_t clock_rate, clock::time_point time);

private:
    void write_header();

    const std::string path_;
    const clock::time_point began_;
    std::ofstream file_;
    uint32_t clock_rate_ = 0;
    size_t count_ = 0;  ///< samples
};

/// Says what lies in a file as soon as somebody puts it there, and takes the file away. Then it waits for the next one.
class sound_teller {
public:
    explicit sound_teller(std::string path) : path_(std::move(path)) {}

    /// Goes on; a quiet room while there is nothing to say.
    void speak(std::span<int16_t> samples, uint32_t clock_rate);

private:
    bool take_file();

    const std::string path_;
    std::vector<int16_t> samples_;
    uint32_t recorded_at_ = 0;  ///< Hz
    double position_ = 0;       ///< in them
    std::minstd_rand noise_;
};
