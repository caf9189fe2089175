#pragma once

/// A group call of one whole engine and a choir of others, who know the call's keys from it.

#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include <pjmedia/participant_media.h>
#include <pjmedia/vid_stream.h>
#include <testing/relay/relay_process.h>

#include "choir.h"
#include "engine_fixture.h"

class large_call : relay_process, choir, public engine_fixture {
public:
    using choir::singer;

    /// `service_settings` is the JSON text of the service's settings for calls.
    large_call(int people, bool has_video, const std::string& service_settings = "{}")
        : people_(people),
          has_video_(has_video),
          settings_("<voip_settings uncompressed='1'>\"" + service_settings + "\"</voip_settings>")
    {
        ko_call_register_feature_query_callback([](ko_platform_features* features) { features->vpx = true; });
        headset().has_a_clock = true;
    }
    ~large_call() override
    {
        end_calls();
        headset().microphone = nullptr;
    }

    /// The engine comes into the call, in which all others are. It is active when they sing.
    void come_in(const std::string& call_id = "A")
    {
        call_id_ = call_id;
        const std::string video = has_video_ ? "<video enc='vp8' dec='VP8'/>" : "";
        receive_offer("<offer call-id='" + call_id_ + "' call-creator='200@@'><audio enc='opus' rate='16000'/>" +
                      video + group_info(0, "receipt") + settings_ + "</offer>");
        ko_call_accept();
        update();
    }
    /// The service tells anew who is in the call, and which relays it has. The engine renews the key.
    void update()
    {
        changes_++;
        receive_message("<group_update call-id='" + call_id_ + "'>" + group_info(changes_, "connected") + relays() +
                            "</group_update>",
                        call_id_ + "@call");
    }

    /// Somebody else comes or leaves, who knows nothing of what newer clients can do.
    void set_older_client(bool is_there)
    {
        has_older_client_ = is_there;
        update();
    }

    std::vector<singer> others() const
    {
        std::vector<singer> all;
        const ko_stream_mutex_guard lock;
        for (const ko_call_participant* each : ko_participants(ctx()->group_call)) {
            if (each->info.is_self)
                continue;
            singer& next = all.emplace_back();
            next.voice = each->device.ssrcs.audio.media;
            next.video = each->device.ssrcs.video[0].media;
            std::copy_n(each->keys.e2e_key, sizeof next.key, next.key);
        }
        return all;
    }
    /// What they send goes to the second port, too.
    void let_sing(const std::vector<singer>& singers, uint16_t second_port = 0)
    {
        song all = {
            .count = singers.size(), .has_pictures = has_video_, .relay_port = udp_port, .second_port = second_port};
        std::ranges::copy(singers, all.singers);
        std::snprintf(all.token, sizeof all.token, "%s", relay_client_token(call_id_, "choir", people_ - 1).c_str());
        sing(all);
        if (!happens([] { return ko_call_get_call_state() == kCallStateCallActive; }))
            std::abort();
    }
    void let_sing() { let_sing(others()); }

    /// So many pictures of each, since the last segment of the call began.
    static bool sees_everybody(uint32_t pictures = 1)
    {
        const ko_stream_mutex_guard lock;
        for (const ko_call_participant* each : ko_participants(ctx()->group_call)) {
            pjmedia_vid_stream_stat stat;
            pjmedia_vid_stream* const stream = each->media->vid_stream_slot[0].vid_stream;
            if (!each->info.is_self &&
                (pjmedia_vid_stream_get_stream_stat(stream, &stat) != PJ_SUCCESS || stat.dec.decoded.count < pictures))
                return false;
        }
        return true;
    }

private:
    void TestBody() override {}

    std::string group_info(int transaction_id, const std::string& own_state) const
    {
        std::string text = "<group_info media='" + std::string(has_video_ ? "video" : "audio") + "' transaction-id='" +
                           std::to_string(transaction_id) + "' rekey='" + (transaction_id > 0 ? "1" : "0") + "'>";
        for (int i = 0; i < people_; i++) {
            const std::string user = std::to_string((i + 1) * 100);
            text += "<user jid='" + user + "@@' state='" + (i == 0 ? own_state : "connected") + "'><device jid='" +
                    user + (i == 0 ? ".0:1" : "") + "@@' pid='" + std::to_string(i) + "'/></user>";
        }
        if (has_older_client_)
            text +=
                "<user jid='99@@' state='connected'><device jid='99@@' pid='99'><capability ver='1'>010101"
                "</capability></device></user>";
        return text + "</group_info>";
    }
    std::string relays() const
    {
        char address[13];
        std::snprintf(address, sizeof address, "7F000001%04X", udp_port);
        return "<relay call-id='" + call_id_ + "' transaction-id='" + std::to_string(changes_) +
               "' self_pid='0'><token>\"" + relay_client_token(call_id_, "self", 0) +
               "\"</token><te2 relay_id='0' token_id='0'>" + address + "</te2></relay>" + settings_;
    }

    int people_;
    bool has_video_;
    std::string settings_;
    std::string call_id_;
    int changes_ = 0;
    bool has_older_client_ = false;
};
