/*
 * Does the audio work of a call over a loopback socket and adds up the time that its three threads
 * worked. The microphone thread sends speech through the echo canceller, Opus and SRTP to the
 * object's own port. The network thread matches what arrives to a voice by its SSRC, decrypts it
 * and keeps the newest packet of each voice. From these the speaker thread decodes and mixes what
 * the echo canceller is told was played. The constructor makes codecs and socket, so that `port()`
 * can be given to other senders before `run()` starts the threads and joins them.
 */
#pragma once

/// The least that one side of a voice call can do: Opus, the echo canceller and SRTP, on the threads of a speaker, a
/// microphone and a socket, each of which wakes up when a real one does. What a whole engine takes is compared with it.

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <vector>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <opus/opus.h>

#include <pj/big_endian.h>
#include <pjmedia/echo.h>
#include <testing/test_pool.h>

#include "pjmedia/codecs/bench/turns.h"
#include "testing/bench/bench.h"
#include "testing/bench/srtp_library.h"

class bare_call {
public:
    // 320 samples, which are 20 ms. Three of them fill one FRAME of 960 samples, and
    // `DEVICE_FRAMES` has to follow if either length changes.
    static constexpr uint32_t RATE = 16000, DEVICE_FRAME = RATE / 50;
    static constexpr int FRAME = RATE * 60 / 1000;  ///< of the codec

    /// Somebody whose packets come to `port()`.
    struct peer {
        uint32_t ssrc = 0;
        // Only the pointer is kept until `run()` makes the sessions, so the bytes have to live
        // that long.
        const uint8_t* key = nullptr;  ///< PJMEDIA_SRTP_KEY_LENGTH bytes
    };
    /// Without peers it talks to itself.
    explicit bare_call(const std::vector<int16_t>& speech, std::vector<peer> peers = {{BENCH_SSRC, BENCH_SRTP_KEY}})
        : speech_(speech), voices_(peers.size())
    {
        int error = 0;
        encoder_ = opus_encoder_create(RATE, 1, OPUS_APPLICATION_VOIP, &error);
        opus_encoder_ctl(encoder_, OPUS_SET_SIGNAL(OPUS_SIGNAL_VOICE));
        opus_encoder_ctl(encoder_, OPUS_SET_INBAND_FEC(1));
        opus_encoder_ctl(encoder_, OPUS_SET_COMPLEXITY(1));
        opus_encoder_ctl(encoder_, OPUS_SET_BITRATE(25000));
        for (size_t i = 0; i < peers.size(); i++) {
            voices_[i].peer = peers[i];
            voices_[i].decoder = opus_decoder_create(RATE, 1, &error);
        }
        const pjmedia_echo_settings settings = {.options = PJMEDIA_ECHO_USE_SW_ECHO | PJMEDIA_ECHO_SUPPORTED,
                                                .algorithm = PJMEDIA_ECHO_CLASSIC,
                                                .noise_suppression = true,
                                                .gain_control = true};
        pjmedia_echo_create2(pool_, RATE, 1, DEVICE_FRAME, 200, &settings, &echo_);

        address_.sin_family = AF_INET;
        address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t length = sizeof address_;
        // `address_` still has port 0 here, for which the system picks a free one. getsockname()
        // writes that port back for `port()` and `send_to_itself()`.
        if (bind(socket_, reinterpret_cast<sockaddr*>(&address_), length) != 0 ||
            getsockname(socket_, reinterpret_cast<sockaddr*>(&address_), &length) != 0)
            std::abort();
    }
    ~bare_call()
    {
        // `run()` joins its threads before it returns, so none of them uses these any more. The
        // echo canceller goes before `pool_`, which it was made from.
        close(socket_);
        opus_encoder_destroy(encoder_);
        pjmedia_echo_destroy(echo_);
        srtp_dealloc(sending_);
        for (const voice& each : voices_) {
            opus_decoder_destroy(each.decoder);
            srtp_dealloc(each.srtp);
        }
    }
    bare_call(const bare_call&) = delete;

    uint16_t port() const { return ntohs(address_.sin_port); }

    /// The microseconds that its threads worked. Once, while an engine is in a call, since that sets the SRTP library
    /// up.
    double run(std::chrono::seconds duration)
    {
        sending_ = bench_make_srtp_session(ssrc_any_outbound);
        for (voice& each : voices_)
            each.srtp = bench_make_srtp_session(ssrc_any_inbound, each.peer.key);
        // Atomic, since three threads add to it as they finish.
        std::atomic<double> total = 0;
        const auto measured = [&](auto work) {
            return std::thread([&total, work] {
                const double start = thread_microseconds();
                work();
                total += thread_microseconds() - start;
            });
        };
        const auto end = std::chrono::steady_clock::now() + duration;
        const auto each_frame = [end](auto work) {
            int frame = 0;
            // Each tick is reckoned from the one before and not from the time of waking, so a late
            // wake-up doesn't shift those that follow.
            for (auto next = std::chrono::steady_clock::now(); next < end; next += std::chrono::milliseconds(20)) {
                std::this_thread::sleep_until(next);
                work(frame++ % DEVICE_FRAMES);
            }
        };
        // Set before the network thread starts, which would otherwise leave at its first packet.
        is_running_ = true;
        std::thread speaker = measured([&] { each_frame([this](int part) { play(part); }); });
        std::thread microphone = measured([&] { each_frame([this](int part) { capture(part); }); });
        std::thread network = measured([this] { receive(); });
        speaker.join();
        microphone.join();
        // Cleared before the last packet goes out. `receive()` looks at it only after recv() has
        // returned, so in the other order it could pass over that packet and then block for good.
        is_running_ = false;
        send_to_itself(packet{.size = 1});  // wakes the last one up
        network.join();
        return total;
    }

private:
    static constexpr int DEVICE_FRAMES = 3, HEADER = 12, SSRC_OFFSET = 8;
    struct packet {
        uint8_t bytes[1500] = {};
        int size = 0;
    };
    struct voice {
        bare_call::peer peer;
        srtp_t srtp = nullptr;
        OpusDecoder* decoder = nullptr;
        packet arrived;  ///< the last one; guarded by `mutex_`
    };

    // Part 0 mixes the next 60 ms of all voices; each of the three parts then plays its own 20 ms
    // of them.
    void play(int part)
    {
        if (part == 0) {
            std::ranges::fill(heard_, int16_t{0});
            for (voice& each : voices_)
                add(each);
        }
        pjmedia_echo_playback(echo_, heard_ + part * DEVICE_FRAME);
    }
    void add(voice& each)
    {
        int16_t samples[FRAME] = {};
        {
            // Held while decoding, since `payload` points into the packet that the network thread
            // may replace.
            const std::lock_guard lock(mutex_);
            const packet& arrived = each.arrived;
            // Before a voice's first packet the size is 0, and a null payload makes Opus fill the
            // gap by itself. A packet stays after it was decoded, so it is decoded again if no
            // newer one has come 60 ms later.
            const uint8_t* payload = arrived.size > HEADER ? arrived.bytes + HEADER : nullptr;
            bench_keep(opus_decode(each.decoder, payload, payload ? arrived.size - HEADER : 0, samples, FRAME, 0));
        }
        // The sum is an int, so it can't wrap before it is clamped: 30000 + 10000 becomes 32767.
        for (int i = 0; i < FRAME; i++)
            heard_[i] = static_cast<int16_t>(std::clamp(heard_[i] + samples[i], -32768, 32767));
    }
    void capture(int part)
    {
        bool flag = false;
        std::copy_n(&speech_[position_], DEVICE_FRAME, said_ + part * DEVICE_FRAME);
        // Wraps early enough that a whole device frame can still be copied: with 16000 samples,
        // 15360 + 320 = 15680 becomes 0. The speech has to be longer than one device frame.
        position_ = (position_ + DEVICE_FRAME) % (speech_.size() - DEVICE_FRAME);
        pjmedia_echo_capture(echo_, said_ + part * DEVICE_FRAME, &flag);
        // The codec takes 60 ms at once, so only the third part encodes and sends.
        if (part < DEVICE_FRAMES - 1)
            return;
        packet out;
        bench_make_packet(out.bytes);
        out.size = HEADER + opus_encode(encoder_, said_, FRAME, out.bytes + HEADER, BENCH_PACKET_SIZE);
        // Encrypts in place and adds the authentication tag to `out.size`, for which `bytes` needs
        // room behind the payload.
        srtp_protect(sending_, out.bytes, &out.size);
        send_to_itself(out);
    }
    void send_to_itself(const packet& out)
    {
        sendto(socket_, out.bytes, static_cast<size_t>(out.size), 0, reinterpret_cast<const sockaddr*>(&address_),
               sizeof address_);
    }
    void receive()
    {
        packet in;
        while ((in.size = static_cast<int>(recv(socket_, in.bytes, sizeof in.bytes, 0))) > 0 && is_running_) {
            const uint32_t ssrc = read_be32(in.bytes + SSRC_OFFSET);
            const auto sender =
                std::ranges::find_if(voices_, [&](const voice& each) { return each.peer.ssrc == ssrc; });
            // Anything but 0 from srtp_unprotect() is a failure, and the voice keeps its older
            // packet. Decryption comes before the lock, so that the speaker waits for no more than
            // a copy.
            if (sender == voices_.end() || srtp_unprotect(sender->srtp, in.bytes, &in.size))
                continue;
            const std::lock_guard lock(mutex_);
            sender->arrived = in;
        }
    }

    // Not a copy: the caller's samples have to outlive this object.
    const std::vector<int16_t>& speech_;
    size_t position_ = 0;
    test_pool pool_;
    OpusEncoder* encoder_ = nullptr;
    pjmedia_echo_state* echo_ = nullptr;
    srtp_t sending_ = nullptr;
    const int socket_ = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in address_ = {};
    // `said_` and `position_` belong to the microphone thread and `heard_` to the speaker thread,
    // so they need no lock.
    int16_t said_[FRAME] = {}, heard_[FRAME] = {};
    std::atomic<bool> is_running_ = false;
    std::mutex mutex_;
    std::vector<voice> voices_;
};
