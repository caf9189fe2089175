/*
 * Runs single steps of the video rate control on inputs that a test can change one by one. The
 * constructor prepares a call between two over Wi-Fi with H.264; a test then changes the fields or
 * adds values to a rule, and run() packs them all into a step. The new format is written back, so
 * runs in a row build on each other, while the other inputs stay as the test left them.
 */
#pragma once

/// One step of a video rate control, with whatever call and reports a test wants.

#include <cstring>
#include <string_view>

#include <gtest/gtest.h>

#include <ko/voip_params.h>
#include <testing/simulated_call/simulated_call.h>

#include "vrc_step.h"

struct test_vid_step {
    test_vid_step()
    {
        EXPECT_EQ(ko_vid_rate_control_create(call.pool, 0, &control), PJ_SUCCESS);
        vrc_copy_config(control, params.vid_rc);
        vrc_apply_params(control, params);
        state.is_video_call = state.has_h264 = state.is_one_to_one = true;
        state.network_medium = state.peer_network_medium = kNetworkMediumWifi;
        state.connected_count = 2;
        // Same shape as the first format below: 1280 by 720 is four times 320 by 180.
        state.capture_format.vid.width = 1280;
        state.capture_format.vid.height = 720;
        state.codec_mask = KO_VIDEO_CODEC_H264 | KO_VIDEO_CODEC_VP8;
        format.id = PJMEDIA_FORMAT_H264;
        format.vid.width = 320;
        format.vid.height = 180;
        format.vid.fps = {15, 1};
    }

    /// The rule sets a parameter, too.
    void add_value(size_t rule, std::string_view name, int32_t value)
    {
        vid_rc_dyn_rule& changed = params.vid_rc_dyn[rule];
        const auto fields = get_voip_param_registry()->vid_rc;
        for (uint16_t i = 0; i < fields.size(); i++) {
            if (fields[i].name != name)
                continue;
            voip_param_rule_item& item = changed.items[changed.item_count++];
            // A rule names its parameter by the position in the registry, so the item fits only
            // the registry it was looked up in.
            item.index = i;
            item.size = static_cast<uint8_t>(fields[i].size);
            // The field may have at most the four bytes of the value. A smaller one gets the bytes
            // that come first in memory, which are the low ones on a little-endian machine.
            std::memcpy(item.value, &value, fields[i].size);
            return;
        }
        ADD_FAILURE() << "no parameter " << name;
    }

    /// Takes over the encoder's new format.
    const pjmedia_video_format_detail& run(int32_t target)
    {
        vrc_step step;
        step.rate_control = control;
        step.params = &params;
        step.report = has_report ? &report : nullptr;
        step.state = &state;
        step.max_fps = max_fps;
        step.max_width = max_width;
        step.format = format;
        step.target = target;
        vrc_update_encoder_settings(&step);
        format = step.format;
        encoder_param = step.encoder_param;
        signals = step.signals;
        // Refers to the member that the next run overwrites; copy it to compare two runs.
        return format.vid;
    }

    simulated_call call;
    // Bound to the call above, which has to be declared first.
    ko_media_params& params = call.params->media;
    ko_vid_rate_control* control = nullptr;
    rc_call_state state;
    bool has_report = true;
    rc_rtcp_report report;
    pjmedia_format format;
    uint32_t max_fps = 0;
    uint32_t max_width = 0;
    ko_vid_encoder_params encoder_param;
    vrc_rule_signals signals;
};
