/// What devices tell about their abilities.

#include <ko/capability.h>

#include <algorithm>
#include <memory>
#include <vector>

#include <gtest/gtest.h>

#include <ko/call_ctx.h>
#include <ko/voip_params.h>
#include <pjmedia/participant_media.h>

TEST(Capability, TravelsAsItsNewestMask)
{
    ko_app_settings settings;
    // The bytes are a version, the length of the mask, and the mask itself. The two rows differ in
    // the mask bits 11, 27 and 29: 0x01 becomes 0x09, and 0x13 becomes 0x3B.
    const std::vector<uint8_t> plain = {1, 4, 0xF7, 0x01, 0xC4, 0x13};
    const std::vector<uint8_t> full = {1, 4, 0xF7, 0x09, 0xC4, 0x3B};
    for (const std::vector<uint8_t>& expected : {plain, full}) {
        const ko_voip_capability own = voip_capabilities_of_self(settings);
        const voip_capability message = voip_capabilities_serialize(own);
        EXPECT_EQ(message.version, 1);
        EXPECT_EQ(std::vector<uint8_t>(message.bit_mask, message.bit_mask + message.length), expected);

        ko_voip_capability read;
        ASSERT_TRUE(voip_capabilities_deserialize(&read, message));
        EXPECT_EQ(read.version, 1);
        EXPECT_TRUE(std::ranges::equal(read.mask, own.mask));

        // Prepares the second round: these three settings add the three bits by which full differs
        // from plain.
        settings.audio_video_switch = settings.has_capability_27 = settings.enable_removal = true;
    }
    // A capability that was never filled has nothing to send, which the version -1 shows.
    EXPECT_EQ(voip_capabilities_serialize(ko_voip_capability{}).version, -1);
}

TEST(Capability, TakesTheFirstMaskThatItKnows)
{
    // The first byte is the newest version in the message. Masks follow from that version
    // downwards, each behind its length. In the second case version 3 has one byte, version 2 has
    // two, and version 1 has the 0x05 that is read; the newer masks are skipped by their lengths.
    const struct {
        std::vector<uint8_t> bytes;
        bool is_ok;
        uint8_t mask = 0;
    } cases[] = {
        {{1, 1, 0x05}, true, 0x05},
        {{3, 1, 0xFF, 2, 0xFF, 0xFF, 1, 0x05}, true, 0x05},
        {{1, 0}, true, 0},
        {{}, false},
        {{1}, false},
        {{0, 1, 0x05}, false},
        {{1, 2, 0x05}, false},            // cut short
        {{2, 1, 0xFF}, false},            // nothing for this version
        {{2, 1, 0xFF, 255, 0x05}, false}  // longer than any mask
    };
    for (const auto& c : cases) {
        voip_capability message{.version = 1, .length = static_cast<int32_t>(c.bytes.size())};
        std::ranges::copy(c.bytes, message.bit_mask);
        ko_voip_capability read;
        EXPECT_EQ(voip_capabilities_deserialize(&read, message), c.is_ok) << testing::PrintToString(c.bytes);
        // A failed read leaves the version at -1 and the mask at zero, so nothing half read
        // remains.
        EXPECT_EQ(read.version, c.is_ok ? 1 : -1);
        EXPECT_EQ(read.mask[0], c.mask);
    }
    // The bytes would read well, as in the first case above; the length alone makes these fail.
    for (const int32_t length : {-1, 65}) {
        ko_voip_capability read;
        EXPECT_FALSE(voip_capabilities_deserialize(&read, {.version = 1, .length = length, .bit_mask = {1, 1, 5}}));
    }
}

TEST(Capability, ParametersSuitEverybodyInTheCall)
{
    const auto ctx = std::make_unique<ko_call_ctx>();
    const auto params = std::make_unique<ko_voip_params>();
    ko_media_params& media = params->media;
    ko_group_call group;
    participant_media peer_media;
    ko_call_participant self;
    ko_call_participant peer;
    peer.media = &peer_media;
    ctx->group_call = &group;
    group.slots[0] = &self;
    group.slots[1] = &peer;
    group.slot_count = 2;
    self.info.device_raw_jid[0] = peer.info.device_raw_jid[0] = 'x';
    self.info.is_self = true;
    self.device.capability = voip_capabilities_of_self(ctx->app_settings);

    // The functions change the parameters in place, so each round starts from the same values
    // again. Otherwise a rate lowered in one round would still be low in the next.
    const auto adapt = [&] {
        media.encode.sampling_rate = 24000;
        media.encode.frame_length_ms = 20;
        media.rc.enable_audio_oob_fec_feature = true;
        media.video.lock_video_orientation = false;
        params->enable_webrtc_compatibility = false;
        pjmedia_voip_capabilities_set_voip_params_from_capability(ctx.get(), params.get());
        pjmedia_voip_capabilities_reset_voip_params_if_no_capability(ctx.get(), params.get());
    };

    // Nothing is known of the peer yet.
    adapt();
    EXPECT_EQ(media.encode.sampling_rate, 24000u);
    EXPECT_EQ(media.encode.frame_length_ms, 20);
    EXPECT_FALSE(media.video.lock_video_orientation);

    // It is able to send frames of other lengths, and little else: bits 0, 4, 26 and 28.
    peer.device.capability = {.version = 1, .mask = {0x11, 0, 0, 0x14}};
    adapt();
    EXPECT_EQ(media.encode.sampling_rate, 16000u);
    EXPECT_EQ(media.encode.frame_length_ms, 20);
    EXPECT_FALSE(media.rc.enable_audio_oob_fec_feature);
    EXPECT_TRUE(media.video.lock_video_orientation);
    EXPECT_TRUE(params->enable_webrtc_compatibility);
    EXPECT_TRUE(peer.info.is_audio_video_switch_supported);
    // What the peer supports isn't enabled by that alone; the settings of this side are still at
    // their defaults.
    EXPECT_FALSE(peer.info.is_audio_video_switch_enabled);
    EXPECT_TRUE(peer.media->hbh_nack_capable);

    // In a call that the service made, only those who are connected count.
    ctx->group.is_created_on_server = true;
    // Only self becomes connected. The peer keeps its weak mask but no longer counts, so the rate
    // stays at 24000 instead of falling to 16000.
    self.info.state = kParticipantStateConnected;
    adapt();
    EXPECT_EQ(media.encode.sampling_rate, 24000u);
}
