/*
 * Carries the audio of a call between simulated ends, with the test deciding when anything moves.
 * Sound from the simulated device or from a peer's voice is encoded, passes the splitter and SRTP,
 * and is queued by test_wire at each connected end until deliver() hands it to the transport
 * above. SoundOfACall sets up the own side; a peer has to be added and the own stream started
 * before join(), because test_peer copies the running stream's settings and reads the
 * participants' keys and SSRCs. After that talk() drives everything in rounds of 60 ms: device
 * ticks first, then the peers, then the wires.
 */
#pragma once

/// A call with sound: this side as the media code makes it, with a simulated device, and peers who are two bare streams
/// each. Between them are real SRTP transports and splitters, over a wire that the test serves.

#include <cmath>
#include <deque>
#include <functional>
#include <mutex>
#include <numbers>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include <ko/callbacks.h>
#include <ko/voip_params.h>
#include <pj/status.h>
#include <pjmedia/conference.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/event.h>
#include <pjmedia/media_api.h>
#include <pjmedia/media_context.h>
#include <pjmedia/port.h>
#include <pjmedia/rtcp.h>
#include <pjmedia/rtcp_registrar.h>
#include <pjmedia/rtp.h>
#include <pjmedia/snd_port.h>
#include <pjmedia/stream.h>
#include <pjmedia/stream_info.h>
#include <pjmedia/transport_splitter.h>
#include <pjmedia/transport_srtp.h>
#include <testing/happens.h>
#include <testing/simulated_call/simulated_call.h>
#include <testing/simulated_devices/audio_devices.h>
#include <testing/test_clock.h>

using samples = std::vector<int16_t>;

/// One end of the network. Packets wait until somebody delivers them.
class test_wire : public pjmedia_transport {
public:
    test_wire() { op = &OPERATIONS; }
    /// Whatever is sent here arrives there too.
    void connect(test_wire* other)
    {
        // A peer may join while the own stream is sending, and send() walks this list under the
        // same lock. The link goes one way; a conversation needs a second call from the other end.
        const std::lock_guard lock(others_mutex_);
        others_.push_back(other);
    }

    void deliver()
    {
        // Goes on until the queue is empty, including packets that arrive meanwhile. The queue's
        // lock is free again before the callback runs, so other threads can go on sending to this
        // end.
        for (packet next; take(&next);) {
            const std::lock_guard calls(calls_mutex_);
            // The packet just taken is dropped, while the rest wait for the next delivery.
            if (attached_ == 0)
                return;
            if (next.is_rtcp)
                user_.rtcp_cb(user_.user_data, next.bytes.data(), next.bytes.size(), false, 0);
            else
                deliver_rtp(&next.bytes);
        }
    }

private:
    struct packet {
        std::vector<uint8_t> bytes;
        bool is_rtcp = false;
    };
    static test_wire* self(pjmedia_transport* transport) { return static_cast<test_wire*>(transport); }

    void deliver_rtp(std::vector<uint8_t>* bytes) const
    {
        // SRTP encrypts the payload but leaves the RTP header readable, so payload type and SSRC
        // can be read before decryption.
        const auto* header = reinterpret_cast<const pjmedia_rtp_header*>(bytes->data());
        user_.rtp_cb(user_.user_data, bytes->data(), bytes->size(), pjmedia_rtp_payload_type(header),
                     pjmedia_rtp_ssrc(header));
    }
    bool take(packet* out)
    {
        const std::lock_guard lock(arriving_mutex_);
        if (arriving_.empty())
            return false;
        *out = std::move(arriving_.front());
        arriving_.pop_front();
        return true;
    }
    pj_status_t send(const void* data, size_t size, bool is_rtcp)
    {
        const auto* bytes = static_cast<const uint8_t*>(data);
        // Locks are taken in the order calls_mutex_, others_mutex_, arriving_mutex_, since a
        // callback under the first may send. Another order could make two threads wait for each
        // other.
        const std::lock_guard lock_others(others_mutex_);
        for (test_wire* other : others_) {
            const std::lock_guard lock(other->arriving_mutex_);
            // Each receiver gets a copy of its own: the sender can reuse its buffer at once, and
            // deliver() hands the bytes over writable.
            other->arriving_.push_back({{bytes, bytes + size}, is_rtcp});
        }
        return PJ_SUCCESS;
    }

    static constexpr pjmedia_transport_op make_operations()
    {
        pjmedia_transport_op op;
        op.attach = [](pjmedia_transport* wire, const pjmedia_transport_user* user, uint8_t, uint32_t, int*) {
            const std::lock_guard calls(self(wire)->calls_mutex_);
            // The latest user replaces the one before and gets all packets; the count only tells
            // whether anybody is left.
            self(wire)->user_ = *user;
            self(wire)->attached_++;
            return PJ_SUCCESS;
        };
        op.detach = [](pjmedia_transport* wire, void*, uint8_t, int) {
            // The thread that detaches may hold the stream mutex while a callback under
            // calls_mutex_ waits for it. Keeping it here would leave both waiting for ever.
            const ko_stream_mutex_release released;  // a callback may want it
            // This waits for a callback that is under way, so none is running any more when the
            // last user has gone.
            const std::lock_guard calls(self(wire)->calls_mutex_);
            self(wire)->attached_--;
        };
        op.send_rtp2 = [](pjmedia_transport* wire, uint8_t* data, size_t size, uint32_t, int) {
            return self(wire)->send(data, size, false);
        };
        op.send_rtcp = [](pjmedia_transport* wire, const void* data, size_t size) {
            return self(wire)->send(data, size, true);
        };
        op.send_rtcp2 = [](pjmedia_transport* wire, const pj_sockaddr*, const void* data, size_t size) {
            return self(wire)->send(data, size, true);
        };
        // The wire is a member of test_transports and goes with it, so there is nothing to free.
        op.destroy = [](pjmedia_transport*) { return PJ_SUCCESS; };
        return op;
    }
    // Defined after the class, because make_operations() can't be evaluated at compile time until
    // the class is complete.
    static const pjmedia_transport_op OPERATIONS;

    std::mutex others_mutex_;  ///< guards the next
    std::vector<test_wire*> others_;
    std::mutex calls_mutex_;  ///< held while the user is called
    pjmedia_transport_user user_;
    int attached_ = 0;
    std::mutex arriving_mutex_;
    std::deque<packet> arriving_;
};
inline const pjmedia_transport_op test_wire::OPERATIONS = make_operations();

/// What one side's streams attach to.
struct test_transports {
    test_wire wire;
    pjmedia_transport* srtp = nullptr;
    pjmedia_transport* splitter = nullptr;

    void create()
    {
        // Built from the bottom up, as each layer is given the one below it. The global endpoint
        // must exist by now, which the fixture sees to before it calls this.
        pjmedia_endpt* endpoint = ko_global_media_context_get_endpt();
        ASSERT_EQ(pjmedia_transport_srtp_create(endpoint, &wire, nullptr, {}, &srtp, nullptr), PJ_SUCCESS);
        ASSERT_EQ(pjmedia_transport_srtp_start(srtp, {}), PJ_SUCCESS);
        ASSERT_EQ(pjmedia_transport_splitter_create(endpoint, "splitter", srtp, true, nullptr, {}, &splitter),
                  PJ_SUCCESS);
    }
    void destroy() const { splitter->op->destroy(splitter); }
    void add_key(srtp_direction direction, const ko_participant_snapshot& participant) const
    {
        // The key is registered for all three of the participant's audio SSRCs, so that packets
        // for error correction and repeats can be decrypted like the media itself.
        const ko_ssrc_set& ssrcs = participant.ssrcs->audio;
        const srtp_crypto crypto = {.direction = direction,
                                    .key = {participant.keys->e2e_key, PJMEDIA_SRTP_KEY_LENGTH},
                                    .participant = participant.jid_text,
                                    .ssrcs = {ssrcs.media, ssrcs.fec, ssrcs.nack},
                                    .ssrc_count = 3};
        EXPECT_EQ(pjmedia_transport_srtp_add(srtp, crypto), PJ_SUCCESS);
    }
};

/// Somebody on the other side.
class test_peer {
public:
    simulated_audio::source voice;  ///< none: silence
    samples heard;

    /// `self` and `peer` as the call sees them: here it is the other way round.
    test_peer(test_wire* wire, const ko_participant_snapshot& self, const ko_participant_snapshot& peer)
    {
        transports_.create();
        transports_.wire.connect(wire);
        // Both links are needed: the first carries the peer's packets to the own side, this one
        // the own side's packets to the peer.
        wire->connect(&transports_.wire);
        transports_.add_key(SRTP_INCOMING, self);
        transports_.add_key(SRTP_OUTGOING, peer);

        pjmedia_stream_info info;
        // Taking the settings of the own stream makes both ends agree on the codec; only the SSRCs
        // are swapped afterwards. The own stream must therefore exist.
        pjmedia_stream_copy_info(self.media->audio_stream, &info);
        info.tx_ssrc = peer.ssrcs->audio;
        info.rx_ssrc = self.ssrcs->audio;
        create(&info, PJMEDIA_DIR_ENCODING, &mouth_);
        create(&info, PJMEDIA_DIR_DECODING, &ear_);
        pjmedia_rtcp_setting setting;
        pjmedia_stream_get_rtcp_setting(mouth_, &setting);
        // Both streams share one RTCP session, and it is in place before either of them starts.
        pjmedia_rtcp_sender_init(&rtcp_sender_, &setting);
        pjmedia_rtcp_session_setup(&session_, &setting, &rtcp_sender_, false);
        pjmedia_stream_associate_rtcp_session(ear_, &session_, nullptr);
        pjmedia_stream_associate_rtcp_session(mouth_, &session_, ear_);
        pjmedia_stream_start(ear_);
        pjmedia_stream_start(mouth_);
    }
    ~test_peer()
    {
        // The streams are attached to the splitter and detach from it as they go, so the
        // transports have to outlast them.
        pjmedia_stream_destroy(ear_);
        pjmedia_stream_destroy(mouth_);
        transports_.destroy();
    }
    // Other wires and the RTCP session keep the addresses of members, so a peer must stay where it
    // was made.
    test_peer(const test_peer&) = delete;

    /// 60 ms of the call, at 16 kHz.
    void take_part()
    {
        // At 16 samples a millisecond, 60 ms are 960 samples and 20 ms are 320: the mouth is given
        // one long frame, and the ear is read in three short ones.
        constexpr size_t FRAME = 960, PLAYED = 320;
        // The samples start as zeros, which is the silence of a peer without a voice.
        samples sound(FRAME);
        if (voice)
            voice(sound, 16000);
        pjmedia_frame frame;
        frame.type = PJMEDIA_FRAME_AUDIO;
        frame.buf = sound.data();
        frame.size = frame.capacity = FRAME * sizeof(int16_t);
        pjmedia_port* port = nullptr;
        pjmedia_stream_get_port(mouth_, &port);
        pjmedia_port_put_frame(port, &frame);
        pjmedia_stream_get_port(ear_, &port);
        for (size_t at = 0; at < FRAME; at += PLAYED) {
            frame.buf = &sound[at];
            frame.capacity = PLAYED * sizeof(int16_t);
            pjmedia_port_get_frame(port, &frame);
        }
        heard.insert(heard.end(), sound.begin(), sound.end());
    }
    void deliver() { transports_.wire.deliver(); }

private:
    void create(pjmedia_stream_info* info, pjmedia_dir dir, pjmedia_stream** out) const
    {
        info->dir = dir;
        EXPECT_EQ(pjmedia_stream_create(ko_global_media_context_get_endpt(), nullptr, *info, transports_.splitter, out),
                  PJ_SUCCESS);
    }

    test_transports transports_;
    pjmedia_rtcp_sender rtcp_sender_;
    pjmedia_rtcp_session session_;
    pjmedia_stream* mouth_ = nullptr;
    pjmedia_stream* ear_ = nullptr;
};

/// Amplitude of a tone in the second half of what was heard.
inline double amplitude(const samples& heard, double frequency, double clock_rate = 16000)
{
    // Correlating with both sine and cosine makes the result independent of the tone's phase. A
    // tone of amplitude 8000 over 16000 samples gives a hypotenuse of about 64'000'000, and twice
    // that divided by 16000 is 8000 again.
    double sine = 0, cosine = 0;
    // The first half is left out, so that the start of the streams doesn't blur the result.
    const size_t from = heard.size() / 2;
    for (size_t i = from; i < heard.size(); i++) {
        const double angle = 2 * std::numbers::pi * frequency * static_cast<double>(i) / clock_rate;
        sine += heard[i] * std::sin(angle);
        cosine += heard[i] * std::cos(angle);
    }
    // With nothing heard the sums are 0 and the divisor is 1, so the result is 0 and not a
    // division by zero.
    return 2 * std::hypot(sine, cosine) / static_cast<double>(std::max<size_t>(heard.size() - from, 1));
}

class SoundOfACall : public testing::Test {
protected:
    SoundOfACall()
    {
        // The endpoint comes first, since the transports below are created from it. A constructor
        // can't use fatal assertions, hence EXPECT.
        EXPECT_EQ(setup_media_endpt(call_.pool.factory()), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_event_mgr_create(call_.pool, 0, nullptr), PJ_SUCCESS);
        EXPECT_EQ(pjmedia_rtcp_registrar_init(call_.pool), PJ_SUCCESS);
        EXPECT_EQ(audio_.plug_in(), PJ_SUCCESS);
        transports_.create();
        call_.media.transport_srtp = transports_.srtp;
        call_.media.transport_top = transports_.splitter;

        call_.info.audio_rates = KO_AUDIO_RATE_16000;
        ko_sound_rates& rates = call_.media.sound_rates;
        // 320 samples at 16000 a second are 20 ms, the step by which talk() moves the time. Device
        // and bridge run at the same rate, so nothing has to be resampled between them.
        rates.conf_clock_rate = rates.device_clock_rate = 16000;
        rates.conf_samples_per_frame = rates.device_samples_per_frame = 320;
        call_.info.key_length = 32;
        ko_media_params& params = call_.params->media;
        params.audio_encode_offload = false;       // the test is the clock
        params.agc.enable = params.ns.enable = 0;  // tones are no voices
        // Participant 0 is the own side; join() relies on that.
        add("100@@", 0);
    }
    ~SoundOfACall() override
    {
        // The own streams go first: their wire keeps plain pointers to the wires of the peers, and
        // sending after peers_ is cleared would write to freed memory. The transports follow once
        // nobody is attached, and the endpoint goes last.
        end_call();
        peers_.clear();
        transports_.destroy();
        pjmedia_rtcp_registrar_destroy();
        pjmedia_event_mgr_destroy(nullptr);
        ko_global_media_context_destroy_endpt();
    }

    simulated_participant& add(const char* jid_text, uint16_t pid)
    {
        simulated_participant& participant = call_.add(jid_text, pid);
        foundation_srtp_keys& keys = keys_.emplace_back();
        keys.e2e_key_length = PJMEDIA_SRTP_KEY_LENGTH;
        // The number in the key differs between participants, 1 for pid 0 and 2 for pid 1, so a
        // packet decrypted with somebody else's key doesn't pass SRTP's authentication.
        std::fill_n(keys.e2e_key, PJMEDIA_SRTP_KEY_LENGTH, static_cast<uint8_t>(pid + 1));
        participant.seen.keys = &keys;
        ko_system_context_generate_device_ssrc(&call_.context, snapshot(pid));
        return participant;
    }
    ko_participant_snapshot snapshot(uint16_t pid) { return group_call_snapshot_by_pid(&call_.group, pid); }

    pj_status_t start() { return create_and_connect_audio_stream(&call_.context); }

    /// The other side of a participant. The own stream runs.
    test_peer& join(uint16_t pid) { return peers_.emplace_back(&transports_.wire, snapshot(0), snapshot(pid)); }

    /// Everybody speaks and listens for so many frames of 60 ms.
    void talk(int frames)
    {
        for (int i = 0; i < frames; i++) {
            // Three device ticks of 20 ms make up the one frame of 60 ms that a peer speaks in
            // take_part(). Thus talk(10) covers 600 ms.
            for (int step = 0; step < 3; step++) {
                audio_.tick();
                let_time_pass(std::chrono::milliseconds(20));
            }
            run_network();
        }
    }
    void run_network()
    {
        // A peer plays before its wire is emptied, so it hears what came in earlier rounds. The
        // own wire is served last and so brings in what all peers said in this round.
        for (test_peer& peer : peers_) {
            peer.take_part();
            peer.deliver();
        }
        transports_.wire.deliver();
    }

    /// As the engine does it.
    void end_call()
    {
        // Tests may call this themselves before the destructor does, so it has to cope with
        // streams and ports that are already gone.
        const ko_stream_mutex_guard lock;
        for (simulated_participant& participant : call_.group.participants)
            disconnect_and_destroy_audio_stream_for_participant(&call_.context, snapshot(participant.seen.pid));
        call_media_state& media = call_.media;
        // The sound port goes before the bridge that it exchanges frames with. Clearing the
        // pointers keeps a second call from destroying either again.
        if (media.snd_port)
            pjmedia_snd_port_destroy(std::exchange(media.snd_port, nullptr));
        if (media.conf_bridge)
            pjmedia_conf_destroy(std::exchange(media.conf_bridge, nullptr));
        call_.has_ended = true;
    }

    simulated_call call_;
    simulated_audio audio_;
    test_transports transports_;
    // A deque doesn't move its elements when it grows at the end. Participants point to their keys
    // here, and wires point into the peers below.
    std::deque<foundation_srtp_keys> keys_;
    std::deque<test_peer> peers_;
};
