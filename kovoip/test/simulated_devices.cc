/// An add-on with this file has a camera that sees a clock, a microphone that hears a voice, and a speaker.
///
/// Which of the voices that is, the variable VOICE tells. Into the file that HEARD names, the speaker writes a line
/// each half second: the numbers of the voices that it played.
///
/// With SOUND it is otherwise: a folder where the microphone says what lies in "says.wav", and where "said.wav" and
/// "heard.wav" keep what it said and what the speaker played. Both begin at the moment BEGAN, in ms since 1970.
///
/// HABITS has pairs of names and numbers that make its sound devices worse than perfect: those of device_habits, and
/// "echo", the ms after which its microphone hears its speaker.
///
/// With LEAVES there is so much to see that the pictures take all the bitrate that they get.
///
/// With SERVER_KEYS the host derives keys for the server of a group call, as native hosts do.

#include <cstdlib>
#include <fstream>
#include <map>
#include <sstream>

#include <ko/callbacks.h>
#include <pj/status.h>

#include "hkdf.h"
#include "platform_devices.h"

#include "testing/simulated_cameras/simulated_cameras.h"
#include "testing/simulated_sound/room.h"
#include "testing/simulated_sound/simulated_sound.h"
#include "testing/simulated_sound/sound_files.h"
#include "testing/simulated_sound/voices.h"

namespace {

void use_voices(simulated_sound& sound)
{
    const char* number = std::getenv("VOICE");
    sound.microphone = [own = voice(number ? std::atoi(number) : 0)](std::span<int16_t> samples,
                                                                     const audio_format& format) mutable {
        own.speak(samples, format.clock_rate);
    };
    const char* heard = std::getenv("HEARD");
    sound.listener = [ear = listener(), file = std::make_shared<std::ofstream>(heard ? heard : "/dev/null")](
                         std::span<const int16_t> samples, const audio_format& format) mutable {
        std::vector<int> voices;
        if (!ear.hear(samples, format.clock_rate * format.channel_count, &voices))
            return;
        for (const int each : voices)
            *file << each << ' ';
        *file << std::endl;
    };
}

void use_files(simulated_sound& sound, const std::string& folder)
{
    using clock = sound_recorder::clock;
    const char* began = std::getenv("BEGAN");
    const clock::time_point start(std::chrono::milliseconds(began ? std::atoll(began) : 0));

    sound.microphone = [&sound, teller = std::make_shared<sound_teller>(folder + "/says.wav"),
                        recorder = std::make_shared<sound_recorder>(folder + "/said.wav", start)](
                           std::span<int16_t> samples, const audio_format& format) {
        const uint32_t rate = format.clock_rate * format.channel_count;
        teller->speak(samples, rate);
        recorder->write(samples, rate, sound.frame_time - std::chrono::milliseconds(format.frame_msec()));
    };
    sound.listener = [&sound, recorder = std::make_shared<sound_recorder>(folder + "/heard.wav", start)](
                         std::span<const int16_t> samples, const audio_format& format) {
        recorder->write(samples, format.clock_rate * format.channel_count, sound.frame_time);
    };
}

void use_habits(simulated_sound& sound, const std::string& text)
{
    std::map<std::string, double> values;
    std::istringstream words(text);
    for (std::string name; words >> name;)
        words >> values[name];
    const auto msec = [&](const char* name) { return std::chrono::milliseconds(static_cast<int64_t>(values[name])); };
    sound.habits = {.clock_error = values["clock_error"],
                    .opening = msec("opening"),
                    .failing_starts = static_cast<int>(values["failing_starts"]),
                    .stall_period = msec("stall_period"),
                    .stall = msec("stall"),
                    .lost_period = static_cast<int>(values["lost_period"])};
    if (values["echo"] == 0)
        return;
    // Both devices run on one thread.
    constexpr uint32_t CLOCK_RATE = 16000;
    const auto room = std::make_shared<simulated_room>(CLOCK_RATE, static_cast<uint32_t>(values["echo"]), 0.5);
    sound.microphone = [room, speak = sound.microphone](std::span<int16_t> samples, const audio_format& format) {
        speak(samples, format);
        room->capture(samples);
    };
    sound.listener = [room, listen = sound.listener](std::span<const int16_t> samples, const audio_format& format) {
        room->play(samples);
        listen(samples, format);
    };
}

pj_status_t make_tag(const uint8_t* data, size_t length, const uint8_t* key, size_t key_length, uint8_t digest[32],
                     void*)
{
    return hmac_sha256({key, key_length}, {data, length}, std::span<uint8_t, 32>(digest, 32)) ? PJ_SUCCESS
                                                                                              : PJ_EUNKNOWN;
}

pj_status_t derive_sfu_key(const uint8_t* salt, size_t salt_length, const uint8_t* input, size_t input_length,
                           const char* label, size_t label_length, uint8_t* out, size_t out_length, void*)
{
    const std::span info(reinterpret_cast<const uint8_t*>(label), label_length);
    return hkdf_sha256({input, input_length}, info, {salt, salt_length}, {out, out_length}) ? PJ_SUCCESS : PJ_EUNKNOWN;
}

void derive_server_keys()
{
    foundation_callbacks host = *foundation_get_callbacks();
    host.hmac_sha256 = make_tag;
    host.derive_sfu_key = derive_sfu_key;
    foundation_set_callbacks(&host);
}

}  // namespace

std::shared_ptr<sound_system> create_platform_sound()
{
    if (std::getenv("SERVER_KEYS"))
        derive_server_keys();
    auto sound = std::make_shared<simulated_sound>();
    if (const char* folder = std::getenv("SOUND"))
        use_files(*sound, folder);
    else
        use_voices(*sound);
    if (const char* habits = std::getenv("HABITS"))
        use_habits(*sound, habits);
    sound->list->plug_in(DEVICE_AUDIO_CAPTURE, "microphone");
    sound->list->plug_in(DEVICE_AUDIO_PLAYBACK, "speaker");
    sound->run_by_itself();
    return sound;
}

std::shared_ptr<camera_system> create_platform_cameras()
{
    auto cameras = std::make_shared<simulated_cameras>();
    cameras->plug_in({.id = "camera",
                      .name = "Kamera für Tests",
                      .formats = {{640, 480, 30, VIDEO_TYPE_NV12}, {640, 360, 30, VIDEO_TYPE_NV12}},
                      .runs_by_itself = true,
                      .sees_clock = true,
                      .sees_leaves = std::getenv("LEAVES") != nullptr});
    return cameras;
}
