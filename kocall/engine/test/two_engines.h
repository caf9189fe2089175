#pragma once

/// Two whole engines that call each other over the test relay. Each test needs a process of its own, as ctest gives it:
/// threads of an engine that runs already would not reach the second process.

#include <chrono>
#include <cstring>
#include <memory>
#include <utility>

#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <pjmedia/sfu_kdf.h>
#include <testing/relay/relay_process.h>

#include "engine_fixture.h"

/// Makes the second process, before the engine starts in either, and the relay between them.
struct two_processes {
    two_processes()
    {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends), 0);
        callee_process = fork();
        to_peer = ends[is_caller() ? 0 : 1];
        close(ends[is_caller() ? 1 : 0]);
        if (is_caller()) {
            relay = std::make_unique<relay_process>();
            relay_port = relay->udp_port;
            EXPECT_EQ(send(to_peer, &relay_port, sizeof relay_port, 0), ssize_t{sizeof relay_port});
        } else {
            EXPECT_EQ(recv(to_peer, &relay_port, sizeof relay_port, 0), ssize_t{sizeof relay_port});
        }
    }
    bool is_caller() const { return callee_process != 0; }

    pid_t callee_process = 0;  ///< 0 in that process itself
    int to_peer = -1;
    std::unique_ptr<relay_process> relay;  ///< of the caller's process
    uint16_t relay_port = 0;
};

/// Two engines, each in a process of its own, on the two ends of a socket. Every test runs in both.
///
/// Each process plays the service for what its own engine sends: it hands the stanza over, with what the service adds,
/// and acknowledges it.
class TwoEngines : two_processes, public engine_fixture {
protected:
    using two_processes::is_caller;
    using two_processes::relay;

    TwoEngines()
    {
        if (!is_caller())
            set_text(settings.self_device_raw_jid, PEER);
        settings.audio_video_switch = true;
        ko_call_register_feature_query_callback([](ko_platform_features* features) { features->vpx = true; });
    }
    /// The callee's process ends with its test; the caller's tells how that one went.
    ~TwoEngines() override
    {
        if (!is_caller()) {
            ko_call_end(0);
            _exit(HasFailure());
        }
        shutdown(to_peer, SHUT_WR);
        for (char rest[8192]; recv(to_peer, rest, sizeof rest, 0) > 0;) {
            // until the callee is through, too
        }
        close(to_peer);
        int status = 0;
        waitpid(callee_process, &status, 0);
        EXPECT_EQ(status, 0) << "the callee's side failed";
    }

    /// Both sides of a call that is answered.
    testing::AssertionResult begin_call(bool with_video = false)
    {
        if (is_caller()) {
            EXPECT_EQ(start_call(call_id.c_str(), {PEER}, with_video), PJ_SUCCESS);
        } else {
            EXPECT_TRUE(carry_until(kCallStateReceivedCall));
            EXPECT_EQ(ko_call_accept(), PJ_SUCCESS);
        }
        return carry_until(kCallStateCallActive);
    }

    /// The callee ends it when the caller has seen enough.
    testing::AssertionResult end_call()
    {
        if (is_caller()) {
            EXPECT_EQ(ko_call_mute(true), PJ_SUCCESS);  // so the callee hears of it
        } else {
            EXPECT_TRUE(carry_until([] { return count_events(KO_EVENT_MUTE_STATE_CHANGED) == 1; }));
            EXPECT_EQ(ko_call_end(1), PJ_SUCCESS);
        }
        return carry_until(kCallStateNone);
    }

    /// Carries stanzas both ways until that is so. False when the peer has nothing more to say.
    testing::AssertionResult carry_until(const std::function<bool()>& is_done)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        for (;;) {
            serve();
            if (is_done())
                return testing::AssertionSuccess();
            pollfd incoming = {to_peer, POLLIN, 0};
            if (poll(&incoming, 1, 20) == 0 && std::chrono::steady_clock::now() < end)
                continue;  // the engine's own threads go on meanwhile
            char text[8192];
            const ssize_t length = recv(to_peer, text, sizeof text, MSG_DONTWAIT);
            if (length < 0 && errno == ECONNRESET)
                continue;  // the peer left without reading everything; what it sent before still comes
            if (length <= 0)
                return testing::AssertionFailure() << "in state " << call_state_name(ko_call_get_call_state());
            deliver({text, static_cast<size_t>(length)});
        }
    }
    testing::AssertionResult carry_until(ko_call_state state)
    {
        return carry_until([state] { return ko_call_get_call_state() == state; });
    }

    bool stays_on_relay = false;
    std::string further_settings;  ///< of the service: ", " and a section each
    std::string call_id = "A";     ///< the callee learns it from the offer

private:
    static constexpr char KEY[] = "30313233343536373839616263646566";
    std::string settings_stanza() const
    {
        return std::string(R"(<voip_settings uncompressed='1'>"{"options": {"disable_p2p": ")") +
               (stays_on_relay ? "1" : "0") + REST_OF_SETTINGS + further_settings + R"(}"</voip_settings>)";
    }
    static constexpr char REST_OF_SETTINGS[] =
        R"(", "enable_client_ts_logger": "1", "ko_log_time_series": "1"}, "sfu": {"enable_hbh_srtp": "1"}, )"
        R"("history_storage": {"enabled": "1", "min_duration_to_save_call_transport_record": "0"})";
    static std::string hexadecimal(std::string_view bytes)
    {
        std::string text;
        for (const char byte : bytes) {
            text += "0123456789ABCDEF"[byte >> 4 & 15];
            text += "0123456789ABCDEF"[byte & 15];
        }
        return text;
    }
    /// Of the reports between the relay and a client.
    static constexpr std::string_view REPORT_SECRET = "a salt of it..a key, 16 bytes.";
    static constexpr std::string_view REPORT_SECRET_IN_BASE64 = "YSBzYWx0IG9mIGl0Li5hIGtleSwgMTYgYnl0ZXMu";
    static std::string report_key()
    {
        const auto* secret = reinterpret_cast<const uint8_t*>(REPORT_SECRET.data());
        uint8_t key[KO_SFU_SRTP_KEY_SIZE];
        EXPECT_EQ(ko_sfu_kdf(KO_SFU_KEY_HBH_SRTCP, {secret, 14}, {secret + 14, 16}, key), PJ_SUCCESS);
        std::string text = hexadecimal({reinterpret_cast<const char*>(key), sizeof key});
        std::ranges::transform(text, text.begin(), [](char digit) { return static_cast<char>(std::tolower(digit)); });
        return text;
    }

    /// What the service adds for a device, whose token tells the relay who it is.
    std::string equipment(const char* device) const
    {
        const std::string token = relay_client_token(call_id, with_user_domain(device), 0, KEY, "-", 0, report_key());
        const char address[] = {127, 0, 0, 1, static_cast<char>(relay_port >> 8), static_cast<char>(relay_port)};
        return "<relay call-id='" + call_id + "' transaction-id='0' self_pid='1' uuid='log'><token>" +
               hexadecimal(token) + "</token><key>" + KEY + "</key><te2 relay_id='0' token_id='0'>" +
               hexadecimal({address, sizeof address}) + "</te2><hbh_key>" + hexadecimal(REPORT_SECRET_IN_BASE64) +
               "</hbh_key></relay>" + settings_stanza();
    }

    void serve()
    {
        for (; served_ < sent().size(); served_++) {
            std::string text = sent()[served_].text;
            const std::string tag = sent_tags()[served_];
            if (tag == "offer")
                text.insert(text.rfind("</offer>"), equipment(peer()));
            if (text.find(" voip_settings='") != text.npos)  // it asks for them
                text.replace(text.rfind("/>"), text.npos, ">" + settings_stanza() + "</" + tag + ">");
            const ssize_t sent_size = send(to_peer, text.data(), text.size(), MSG_NOSIGNAL);
            ASSERT_TRUE(std::cmp_equal(sent_size, text.size()) || errno == EPIPE || errno == ECONNRESET)
                << "the peer is there, but " << strerror(errno);
            acknowledge(tag, text);
        }
    }
    /// The service repeats what it was told of pictures.
    static std::string video_in(const std::string& text)
    {
        const size_t start = text.find("<video ");
        return start == std::string::npos ? "" : text.substr(start, text.find("/>", start) + 2 - start);
    }
    void acknowledge(const std::string& tag, const std::string& text)
    {
        const std::string relays = equipment(is_caller() ? SELF : PEER);
        const std::string ack = tag == "offer" ? relays
                                : tag == "accept"
                                    ? "<accept call-id='" + call_id + "'>" + video_in(text) + "</accept>" + relays
                                    : "";
        if (!ack.empty()) {
            EXPECT_EQ(receive_ack(tag, "<ack>" + ack + "</ack>", 0, peer()), PJ_SUCCESS);
        }
    }
    void deliver(std::string_view text)
    {
        SCOPED_TRACE(text);
        constexpr std::string_view ID = "call-id='";
        if (text.starts_with("<offer"))
            call_id = text.substr(text.find(ID) + ID.size(),
                                  text.find('\'', text.find(ID) + ID.size()) - text.find(ID) - ID.size());
        EXPECT_EQ(text.starts_with("<offer") ? receive_offer(text, peer()) : receive_message(text, peer()), PJ_SUCCESS);
    }
    const char* peer() const { return is_caller() ? PEER : SELF; }

    size_t served_ = 0;
};
