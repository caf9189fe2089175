/*
 * Forks a child process that sends encrypted RTP for up to 32 participants to a relay on the
 * loopback address, so their encoding takes no time from the engine's process. Each song goes to
 * the child as one message over a socket pair, and one byte comes back when the child begins. It
 * encodes speech and pictures once, then repeats them until another song arrives or the pair is
 * closed. Sockets and SRTP sessions are made anew for each song, while sequence numbers and
 * timestamps continue for each SSRC.
 */
#pragma once

/// All others of a group call, in a process of their own: who speak, and show pictures. They don't listen.

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <opus/opus.h>

#include <pj/big_endian.h>
#include <testing/speech.h>

#include "pjmedia/codecs/test/video_codec.h"
#include "testing/bench/srtp_library.h"

class choir {
public:
    struct singer {
        uint32_t voice = 0;  ///< SSRC, like the next
        uint32_t video = 0;
        uint8_t key[PJMEDIA_SRTP_KEY_LENGTH] = {};
    };
    // Travels between the processes as raw bytes, so it must not hold pointers, strings or
    // containers. The count must be 1 to 32, since the intervals are divided by it. The token
    // needs a terminating zero, which leaves 199 characters.
    struct song {
        singer singers[32] = {};
        size_t count = 0;
        bool has_pictures = false;
        char token[200] = {};  ///< by which the relay knows them, as one client
        uint16_t relay_port = 0;
        uint16_t second_port = 0;  ///< gets every packet too; 0: nobody does
    };

    /// To be made before an engine starts in this process.
    choir()
    {
        int ends[2];
        // SOCK_SEQPACKET keeps the borders of messages: one recv takes exactly one song, and gives
        // 0 once the other side has closed.
        if (socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends) != 0)
            std::abort();
        process_ = fork();
        // Each process keeps one end only. If the child held the parent's end open too, it would
        // never notice that the parent has closed it, and the destructor would wait forever.
        close(ends[process_ ? 1 : 0]);
        conductor_ = ends[process_ ? 0 : 1];
        if (process_)
            return;
        for (song text; recv(conductor_, &text, sizeof text, 0) == ssize_t{sizeof text};)
            perform(text);
        // Leaves without running the exit handlers and destructors copied from the parent, and
        // keeps the child from returning into the code that made the choir.
        _exit(0);
    }
    ~choir()
    {
        // Closing is what ends the child's loop, so it has to come before the wait.
        close(conductor_);
        waitpid(process_, nullptr, 0);
    }
    choir(const choir&) = delete;

    /// Returns when they begin, in place of what they sang before.
    void sing(const song& text)
    {
        char is_ready;
        send(conductor_, &text, sizeof text, 0);
        // Waits for the byte that perform sends. If the child is gone nothing arrives, and the
        // test stops here instead of going on in silence.
        if (recv(conductor_, &is_ready, 1, 0) != 1)
            std::abort();
    }

private:
    // A voice frame is 16000 * 60 / 1000 = 960 samples, which is also its duration by the RTP
    // clock used here.
    static constexpr uint32_t VOICE_RATE = 16000, VOICE_FRAME = VOICE_RATE * 60 / 1000, VIDEO_CLOCK = 90'000, FPS = 15;
    static constexpr uint8_t VOICE_TYPE = 120;
    static constexpr size_t HEADER = 12;
    using payload = std::vector<uint8_t>;
    using coded_frame = std::vector<payload>;  ///< one for each packet

    /// One kind of media, the same for all.
    struct part {
        std::vector<coded_frame> frames = {};
        uint8_t type = 0;
        uint32_t duration = 0;  ///< of a frame, by the RTP clock
        std::chrono::microseconds interval{0};
    };
    // Only the SRTP session is replaced with a new song. The other members go on, so a receiver
    // sees one continuous stream for each SSRC.
    struct stream {
        srtp_t srtp = nullptr;
        size_t position = 0;  ///< the next frame
        uint16_t seq = 1;
        uint32_t time = 0;
    };

    static part make_words()
    {
        const std::vector<int16_t> speech = spoken_words(VOICE_RATE);
        int error = 0;
        OpusEncoder* const encoder = opus_encoder_create(VOICE_RATE, 1, OPUS_APPLICATION_VOIP, &error);
        opus_encoder_ctl(encoder, OPUS_SET_BITRATE(25000));
        part words = {.type = VOICE_TYPE, .duration = VOICE_FRAME, .interval = std::chrono::milliseconds(60)};
        // A rest shorter than a whole frame is left out, since the encoder takes full frames only.
        for (size_t at = 0; at + VOICE_FRAME <= speech.size(); at += VOICE_FRAME) {
            // Ample room: at 25000 bits per second, 60 ms take about 188 bytes. The buffer is then
            // cut to the length that the encoder returns.
            payload coded(1000);
            coded.resize(static_cast<size_t>(opus_encode(encoder, &speech[at], VOICE_FRAME, coded.data(), 1000)));
            words.frames.push_back({coded});
        }
        opus_encoder_destroy(encoder);
        return words;
    }
    static part make_film()
    {
        constexpr int WIDTH = 320, HEIGHT = 180, PICTURES = 2 * FPS;
        video_encoder encoder(PJMEDIA_FORMAT_VP8);
        encoder.param.enc_fmt.vid.width = WIDTH;
        encoder.param.enc_fmt.vid.height = HEIGHT;
        encoder.param.enc_fmt.vid.avg_bps = 150'000;
        if (encoder.open())
            std::abort();
        // A picture lasts 90'000 / 15 = 6000 ticks. Its interval starts as a whole second and is
        // divided in the next step, in microseconds: 1'000'000 / 15 = 66'666.
        part film = {.type = PJMEDIA_PT_VP8, .duration = VIDEO_CLOCK / FPS, .interval = std::chrono::seconds(1)};
        film.interval /= FPS;
        // Often a key frame: nobody answers requests for one, and a busy machine loses packets.
        for (int number = 0; number < PICTURES; number++) {
            coded_frame packets;
            for (const video_packet& each :
                 encoder.encode(moving_picture(WIDTH, HEIGHT, number), {.force_key_frame = number % 8 == 0}))
                packets.push_back(each.payload);
            // Pictures 0, 8, 16 and 24 are key frames. As the film starts again after 30, picture
            // 0 makes the jump from its end to its beginning decodable.
            film.frames.push_back(packets);
        }
        return film;
    }

    void perform(const song& text)
    {
        socket_ = socket(AF_INET, SOCK_DGRAM, 0);  // the relay takes them for somebody else than before
        relay_port_ = text.relay_port;
        second_port_ = text.second_port;
        static const srtp_err_status_t started = srtp_init();
        if (started)
            std::abort();
        come_in(text.token);
        const auto singers = std::span(text.singers).first(text.count);
        for (const singer& each : singers)
            for (const uint32_t ssrc : {each.voice, each.video})
                streams_[ssrc].srtp = bench_make_srtp_session(ssrc_any_outbound, each.key);
        // Encoded during the first song only, and before the byte that says they begin, so the
        // slow work delays sing() and not the rhythm of the packets.
        static const part words = make_words(), film = make_film();
        send(conductor_, "", 1, 0);
        auto next_words = std::chrono::steady_clock::now(), next_picture = next_words;
        size_t speaker = 0, actor = 0;
        // One after the other, so that each interval is filled evenly.
        while (!is_over(text.has_pictures ? std::min(next_words, next_picture) : next_words)) {
            const auto now = std::chrono::steady_clock::now();
            if (now >= next_words) {
                // The singers take turns: with three of them a voice frame leaves every 20 ms, and
                // each singer still has one every 60 ms. The next time is counted from the planned
                // one, not from now, so delays are caught up and don't add up.
                send_frame(words, singers[speaker++ % text.count].voice);
                next_words += words.interval / text.count;
            }
            if (text.has_pictures && now >= next_picture) {
                send_frame(film, singers[actor++ % text.count].video);
                next_picture += film.interval / text.count;
            }
        }
        // Frees the sessions but keeps the entries, whose sequence numbers and times the next song
        // needs.
        for (auto& [ssrc, each] : streams_)
            if (const srtp_t used = std::exchange(each.srtp, nullptr))
                srtp_dealloc(used);
        close(socket_);
    }
    /// Waits until then.
    bool is_over(std::chrono::steady_clock::time_point until) const
    {
        // A time already past becomes 0, so that ppoll just looks and returns at once. The upper
        // limit keeps the nanoseconds below a full second, as timespec demands.
        const auto left = std::max(until - std::chrono::steady_clock::now(), std::chrono::nanoseconds(0));
        const timespec timeout = {0, std::min<long>(left.count(), 999'999'999)};
        pollfd end = {conductor_, POLLIN, 0};
        // A waiting song isn't read here but by the loop in the constructor. A closed pair or an
        // error counts as over too.
        return ppoll(&end, 1, &timeout, nullptr) != 0;
    }

    /// Asks the relay to let them in.
    void come_in(std::string_view token)
    {
        constexpr size_t REQUEST_HEADER = 20, ATTRIBUTE_HEADER = 4;
        constexpr uint16_t ALLOCATE = 3, TOKEN = 0x4000;
        constexpr uint32_t COOKIE = 0x2112A442;
        // Attributes are filled up to a multiple of four bytes, while their own length field tells
        // the real size. A token of 10 bytes takes 12: the header says 4 + 12 = 16, the attribute
        // says 10, and the request has 36 bytes.
        const size_t padded = (token.size() + 3) / 4 * 4;
        payload request(REQUEST_HEADER + ATTRIBUTE_HEADER + padded);
        write_be16(&request[0], ALLOCATE);
        write_be16(&request[2], static_cast<uint16_t>(ATTRIBUTE_HEADER + padded));
        write_be32(&request[4], COOKIE);
        write_be16(&request[REQUEST_HEADER], TOKEN);
        write_be16(&request[REQUEST_HEADER + 2], static_cast<uint16_t>(token.size()));
        std::memcpy(&request[REQUEST_HEADER + ATTRIBUTE_HEADER], token.data(), token.size());
        send_to(relay_port_, request.data(), request.size());
    }
    void send_frame(const part& media, uint32_t ssrc)
    {
        stream& who = streams_[ssrc];
        const coded_frame& packets = media.frames[who.position++ % media.frames.size()];
        // Advances once for each frame, so all packets of a picture carry the same timestamp; the
        // sequence number grows with each packet and wraps after 65535.
        who.time += media.duration;
        for (const payload& each : packets) {
            uint8_t packet[1500] = {0x80};
            // The top bit is the RTP marker, set on the last packet of a frame. A voice frame is a
            // single packet and so always has it.
            packet[1] = static_cast<uint8_t>(media.type | (&each == &packets.back() ? 0x80 : 0));
            write_be16(packet + 2, who.seq++);
            write_be32(packet + 4, who.time);
            write_be32(packet + 8, ssrc);
            std::ranges::copy(each, packet + HEADER);
            int size = static_cast<int>(HEADER + each.size());
            // Encrypts in place and appends the authentication tag, so size grows and the buffer
            // needs room behind the payload. Both ports then get the same protected bytes.
            srtp_protect(who.srtp, packet, &size);
            for (const uint16_t port : {relay_port_, second_port_})
                send_to(port, packet, static_cast<size_t>(size));
        }
    }
    void send_to(uint16_t port, const uint8_t* data, size_t size) const
    {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons(port);
        // Port 0 stands for no receiver. The result of sendto is ignored: a lost packet is simply
        // lost, as on a network.
        if (port)
            sendto(socket_, data, size, 0, reinterpret_cast<sockaddr*>(&address), sizeof address);
    }

    pid_t process_ = 0;
    int conductor_ = -1;

    // In its own process

    int socket_ = -1;
    uint16_t relay_port_ = 0;
    uint16_t second_port_ = 0;
    std::map<uint32_t, stream> streams_;  ///< by SSRC; with another key they go on
};
