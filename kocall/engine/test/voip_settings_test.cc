/// Which parameters hold for a call.

#include <ko/voip_settings.h>

#include <climits>
#include <memory>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <ko/call_ctx.h>
#include <ko/field_stats_manager.h>
#include <ko/jid.h>
#include <ko/voip_params.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pjmedia/endpoint.h>
#include <pjmedia/participant_media.h>
#include <pjmedia/transport_p2p.h>
#include <testing/test_pool.h>

namespace {

// The position matters: the test of the store marks each set with its index here. The first entry
// is for the set that devices without one of their own get, and the next two are also the
// participants of the call. There is one entry more than the store takes.
constexpr const char* DEVICES[] = {"", "100:1@lid", "100:2@lid", "200:1@lid", "200:2@lid", "300:1@lid", "300:2@lid"};

/// A call between two, with a transport and an empty store.
class VoipSettings : public testing::Test {
protected:
    // The endpoint has to exist before the transport that is made on it. The participants get the
    // second and third of DEVICES, and the first participant is this side.
    VoipSettings()
    {
        voip_settings_store_init(&store_, pool_);
        ctx_->pool = pool_;
        ctx_->voip_settings = &store_;
        ctx_->group_call = &group_;
        pjmedia_endpt_create(pool_.factory(), nullptr, 0, &endpoint_);
        EXPECT_EQ(ko_transport_p2p_create({.endpoint = endpoint_}, &ctx_->media.transport), PJ_SUCCESS);
        group_.slot_count = 2;
        for (int i = 0; i < 2; i++) {
            group_.slots[i] = &participants_[i];
            participants_[i].media = &media_[i];
            pj_strncpy_status(participants_[i].info.device_raw_jid, KO_JID_TEXT_SIZE, DEVICES[i + 1]);
            participants_[i].info.state = kParticipantStateConnected;
        }
        group_.self = &participants_[0];
    }
    ~VoipSettings() override
    {
        // The transport goes before the endpoint on which it was created. A test that takes the
        // transport out of the context has to put it back, or it would not be destroyed here.
        ko_transport_p2p_destroy(ctx_->media.transport);
        pjmedia_endpt_destroy(endpoint_);
        field_stats_manager_destroy(&ctx_->field_stats);
    }

    /// Stores the settings of the test for that kind of call and puts them into use.
    pj_status_t activate(bool video, bool* recreate_audio = nullptr, bool* recreate_video = nullptr)
    {
        // The last argument lets the settings replace those already stored, so a test can call
        // this again and again. Without it the second time would give PJ_EEXISTS.
        EXPECT_EQ(store_raw_voip_params_for_role(&store_, video, settings_.get(), true), PJ_SUCCESS);
        return update_voip_params_in_use(ctx_.get(), video, true, recreate_audio, recreate_video);
    }

    // The result belongs to the pool and may be used until the end of the test.
    const ko_jid* device(const char* text)
    {
        const ko_jid* jid = nullptr;
        EXPECT_EQ(ko_jid_create_device_from_raw(pool_, &jid, text), PJ_SUCCESS);
        return jid;
    }

    // Declared first and hence destroyed last, after the members that were given memory from it.
    test_pool pool_;
    pjmedia_endpt* endpoint_ = nullptr;
    voip_settings_store store_;
    ko_group_call group_;
    participant_media media_[2];
    ko_call_participant participants_[2];
    std::unique_ptr<ko_call_ctx> ctx_ = std::make_unique<ko_call_ctx>();
    std::unique_ptr<ko_voip_params> settings_ = std::make_unique<ko_voip_params>();
    // Bound to the record inside the context, so it must be declared after ctx_. Each activation
    // writes into that same record, and the tests read the outcome through this reference.
    ko_media_params& used_ = ctx_->voip_params->media;
};

TEST_F(VoipSettings, ADeviceGetsTheSetThatIsMeantForIt)
{
    // An empty store has not even a set for everybody to fall back on.
    EXPECT_EQ(voip_settings_store_select(&store_, false, nullptr), PJ_ENOTFOUND);

    std::vector<ko_voip_params> sets(7);
    for (size_t i = 0; i < sets.size(); i++) {
        // The field serves only as a mark here, by which the tests recognize a set after it was
        // stored and selected.
        sets[i].text_size = static_cast<int32_t>(i);
        pj_strncpy_status(sets[i].device_jid_text, sizeof sets[i].device_jid_text, DEVICES[i]);
    }
    // Six sets are the most that the store takes at once. Seven are refused as a whole with an
    // error rather than cut to six.
    EXPECT_EQ(store_multiple_voip_settings(&store_, sets.data(), 7), PJ_ETOOMANY);
    ASSERT_EQ(store_multiple_voip_settings(&store_, sets.data(), 6), PJ_SUCCESS);

    // A device with its own set gets that one: 200:1@lid stands at index 3. A device that is not
    // listed gets set 0, as does a call without a device.
    const struct {
        const ko_jid* device;
        int32_t set;
    } cases[] = {{nullptr, 0}, {device("200:1@lid"), 3}, {device("999:1@lid"), 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(voip_settings_store_select(&store_, true, c.device), PJ_SUCCESS);
        EXPECT_EQ(voip_settings_store_get_active(&store_, true)->text_size, c.set);
    }
    // Selection is made for each kind of call by itself, and so far only video was selected.
    EXPECT_EQ(voip_settings_store_get_active(&store_, false), nullptr);

    // Fewer sets replace them all.
    ASSERT_EQ(store_multiple_voip_settings(&store_, sets.data(), 1), PJ_SUCCESS);
    // The device that had set 3 a moment ago now falls back to set 0, so nothing of the earlier
    // six is left over.
    EXPECT_EQ(voip_settings_store_select(&store_, true, device("200:1@lid")), PJ_SUCCESS);
    EXPECT_EQ(voip_settings_store_get_active(&store_, true)->text_size, 0);

    voip_settings_store_clear(&store_, true);
    EXPECT_EQ(voip_settings_store_get_active(&store_, true), nullptr);
    EXPECT_EQ(voip_settings_store_select(&store_, true, nullptr), PJ_ENOTFOUND);
}

TEST_F(VoipSettings, ARecordOfOneKindOfCallLeavesOthersAlone)
{
    // One set is in force for both kinds of call. Its texts go with the message that brought it.
    std::string text = "{\"delay\":100}";
    settings_->text_size = 1;
    settings_->tx_net_cond_params_in_json = text.c_str();
    ASSERT_EQ(store_multiple_voip_settings(&store_, settings_.get(), 1), PJ_SUCCESS);
    // Overwrites the text after it was stored and before it is selected. If the store had kept
    // only the pointer, the comparison at the end would find a row of x.
    text.assign(text.size(), 'x');
    voip_settings_store_select(&store_, false, nullptr);
    voip_settings_store_select(&store_, true, nullptr);

    // Without leave to replace, the stored record stays as it was and the call reports PJ_EEXISTS.
    // With it, the new record is active at once, without another selection.
    settings_->text_size = 2;
    EXPECT_EQ(store_raw_voip_params_for_role(&store_, true, settings_.get(), false), PJ_EEXISTS);
    EXPECT_EQ(voip_settings_store_get_active(&store_, true)->text_size, 1);
    EXPECT_EQ(store_raw_voip_params_for_role(&store_, true, settings_.get(), true), PJ_SUCCESS);
    EXPECT_EQ(voip_settings_store_get_active(&store_, true)->text_size, 2);

    // Both kinds began with the same set, so replacing the one for video must not have written
    // into a record that they share.
    const ko_voip_params* audio = voip_settings_store_get_active(&store_, false);
    EXPECT_EQ(audio->text_size, 1);
    EXPECT_STREQ(audio->tx_net_cond_params_in_json, "{\"delay\":100}");
}

TEST_F(VoipSettings, ActivationNeedsSettingsATransportAndSelf)
{
    // Nothing is stored yet, which is no error but leaves nothing to do.
    EXPECT_EQ(apply_voip_settings(ctx_.get(), false, false), PJ_EIGNORED);

    store_raw_voip_params_for_role(&store_, false, settings_.get(), false);
    // The pointer is kept aside and put back, because the later steps and the destructor need the
    // transport.
    transport_p2p* transport = std::exchange(ctx_->media.transport, nullptr);
    EXPECT_EQ(apply_voip_settings(ctx_.get(), false, false), PJ_EBUG);
    ctx_->media.transport = transport;

    group_.self = nullptr;
    EXPECT_EQ(apply_voip_settings(ctx_.get(), false, false), PJ_EBUG);
    // Checked after all three failures: none of them may leave the call marked as having its
    // parameters.
    EXPECT_EQ(ctx_->voip_params_type, kMediaTypeNone);
    group_.self = &participants_[0];

    // Settings are applied once for a kind of call. A repetition is refused unless the last
    // argument asks for it.
    EXPECT_EQ(apply_voip_settings(ctx_.get(), false, false), PJ_SUCCESS);
    EXPECT_EQ(ctx_->voip_params_type, kMediaTypeAudio);
    EXPECT_EQ(apply_voip_settings(ctx_.get(), false, false), PJ_EEXISTS);
    EXPECT_EQ(apply_voip_settings(ctx_.get(), false, true), PJ_SUCCESS);
}

TEST_F(VoipSettings, TheRecordInUseFitsTheCall)
{
    settings_->media.bwe.enable_transport_seq_num_ext = true;
    settings_->media.rc.enable_fast_remb = true;
    settings_->media.vid_rc.enable_fast_remb = true;
    settings_->media.vid_rc.enable_fast_rr = true;
    settings_->media.enable_rx_subscription = true;
    // The call has two participants, one too few for this limit. The video call below therefore
    // loses the subscription, while the voice call afterwards keeps it with the same two.
    settings_->min_num_participants_to_enable_rx_sub = 3;
    // Two rates are offered, and only 16000 remains in use.
    settings_->audio_rate_mask = KO_AUDIO_RATE_16000 | KO_AUDIO_RATE_48000;
    settings_->media.tp.enable_endpt_event_for_graceful_exit = true;
    ctx_->app_settings.option_bits = KO_APP_PAUSE_MEDIA_WORKERS;
    ctx_->app_settings.low_data_usage = true;
    // All four low bits are set, so that the masks can only shrink. H265 then remains for decoding
    // but not for encoding, as the two switches below say.
    ctx_->media.codec_mask = ctx_->media.dec_codec_mask = 0xF;
    settings_->media.vid_rc.decoder_param.enable_h265_dec = true;
    settings_->media.vid_rc.encoder_param.enable_h265_enc = false;

    ASSERT_EQ(activate(true), PJ_SUCCESS);
    // The settings asked for all of these. Sent together with transport sequence numbers, the fast
    // kinds of feedback are off in the record that is used.
    EXPECT_FALSE(used_.rc.enable_fast_remb || used_.vid_rc.enable_fast_remb || used_.vid_rc.enable_fast_rr);
    EXPECT_FALSE(used_.enable_rx_subscription);
    EXPECT_FALSE(used_.tp.enable_endpt_event_for_graceful_exit);
    EXPECT_TRUE(used_.video.lock_video_orientation);  // no device told that it can rotate pictures
    EXPECT_TRUE(used_.rc.low_data_usage);
    // The settings name neither a mode nor an implementation, so these numbers are what a video
    // call gets by itself.
    EXPECT_EQ(used_.bwe.webrtc.bwe_mode, 4);
    EXPECT_TRUE(used_.bwe.reset_bwe_on_stream_active);
    EXPECT_EQ(used_.bwe.bwe_impl, 2);
    EXPECT_EQ(ctx_->audio.rates, KO_AUDIO_RATE_16000);
    EXPECT_EQ(ctx_->media.codec_mask, KO_VIDEO_CODEC_H264 | KO_VIDEO_CODEC_VP8);
    EXPECT_EQ(ctx_->media.dec_codec_mask, KO_VIDEO_CODEC_H264 | KO_VIDEO_CODEC_VP8 | KO_VIDEO_CODEC_H265);

    // For voice the mode that was sent gives way to 0, while the implementation is taken over as
    // it is.
    settings_->media.bwe.bwe_impl = 8;
    settings_->media.bwe.webrtc.bwe_mode = 3;
    ASSERT_EQ(activate(false), PJ_SUCCESS);
    EXPECT_TRUE(used_.enable_rx_subscription);
    EXPECT_EQ(used_.bwe.webrtc.bwe_mode, 0);
    EXPECT_FALSE(used_.bwe.reset_bwe_on_stream_active);
    EXPECT_EQ(used_.bwe.bwe_impl, 8);
}

TEST_F(VoipSettings, OnlyTheServiceAllowsDirectPathsAgain)
{
    settings_->media.tp.disable_p2p_transport = true;
    ASSERT_EQ(activate(false), PJ_SUCCESS);
    settings_->media.tp.disable_p2p_transport = false;
    // The peer's settings are stored and applied anew, but they cannot lift the ban. It falls only
    // when this side's own settings come without it.
    ASSERT_EQ(store_voip_params_of_peer(&store_, false, settings_.get()), PJ_SUCCESS);
    ASSERT_EQ(apply_voip_settings(ctx_.get(), false, true), PJ_SUCCESS);
    EXPECT_TRUE(used_.tp.disable_p2p_transport) << "he would learn this side's address";
    ASSERT_EQ(activate(false), PJ_SUCCESS);
    EXPECT_FALSE(used_.tp.disable_p2p_transport);
}

TEST_F(VoipSettings, InitialVideoBitrate)
{
    // A negative number counts by its size: -300000 becomes 300000, and -20000 becomes 20000,
    // which is below 25000 and so gives way to 128000. The limit itself is kept. INT_MIN has no
    // positive counterpart in 32 bits and ends at INT_MAX.
    const struct {
        int32_t sent, used;
    } cases[] = {{-300000, 300000}, {INT_MIN, INT_MAX}, {-20000, 128000}, {0, 128000}, {24999, 128000}, {25000, 25000}};
    for (const auto& c : cases) {
        settings_->media.vid_rc.init_bitrate = c.sent;
        ASSERT_EQ(activate(true), PJ_SUCCESS);
        EXPECT_EQ(used_.vid_rc.init_bitrate, c.used) << c.sent;
    }
}

TEST_F(VoipSettings, SomeChangesNeedNewStreams)
{
    // Each change is made on top of the defaults, and the two flags tell which streams it makes
    // necessary. Not every new value does: a bwe_impl of 6 needs new streams, whereas 4 means the
    // same as the default.
    const struct {
        const char* name;
        void (*change)(ko_voip_params&);
        bool audio, video;
    } cases[] = {
        {"nothing", [](ko_voip_params&) {}, false, false},
        {"bwe_impl", [](ko_voip_params& p) { p.media.bwe.bwe_impl = 6; }, true, true},
        {"a bwe_impl that stands for the same", [](ko_voip_params& p) { p.media.bwe.bwe_impl = 4; }, false, false},
        {"fast REMB of audio", [](ko_voip_params& p) { p.media.rc.enable_fast_remb = true; }, true, false},
        {"fast ramp", [](ko_voip_params& p) { p.media.vid_rc.strm_param.fr.enable_fast_ramp_feature = true; }, true,
         true},
        {"frame length", [](ko_voip_params& p) { p.media.encode.frame_length_ms = 20; }, true, false},
        {"force_swb", [](ko_voip_params& p) { p.media.force_swb = true; }, true, false},
        {"fast REMB of video", [](ko_voip_params& p) { p.media.vid_rc.enable_fast_remb = true; }, false, true},
        {"fast RR", [](ko_voip_params& p) { p.media.vid_rc.enable_fast_rr = true; }, false, true},
        {"two are left of a group", [](ko_voip_params& p) { p.recreate_vid_stream_for_downgraded_call = true; }, false,
         true},
    };
    // Three were connected at some time and two are now, which is what the last case needs. The
    // other cases run under the same condition.
    ctx_->group.max_connected = 3;
    const ko_voip_params defaults = *settings_;
    for (const auto& c : cases) {
        for (const bool video : {false, true}) {
            *settings_ = defaults;
            // Puts the defaults into use first, so that the second activation differs from them by
            // this one change and not by that of the case before.
            ASSERT_EQ(activate(video), PJ_SUCCESS);
            c.change(*settings_);
            bool recreate_audio = false, recreate_video = false;
            ASSERT_EQ(activate(video, &recreate_audio, &recreate_video), PJ_SUCCESS);
            EXPECT_EQ(recreate_audio, c.audio) << c.name;
            // A voice call has no video streams to make anew, so there the flag stays false
            // whatever has changed.
            EXPECT_EQ(recreate_video, c.video && video) << c.name;
        }
    }
}

TEST_F(VoipSettings, SwitchesAreNotedForStatistics)
{
    const auto activate_with = [this](bool sfu, const char* bucket) {
        settings_->media.sfu.enable_trov_sfu = sfu;
        settings_->media.sfu.enable_trov_sfu_simulcast = sfu;
        pj_strncpy_status(settings_->abtest_bucket, sizeof settings_->abtest_bucket, bucket);
        EXPECT_EQ(activate(false), PJ_SUCCESS);
    };
    activate_with(true, "first");
    // The first settings are the beginning and not a switch, although they turn the SFU on.
    EXPECT_EQ(ctx_->sfu_switches.to_sfu, 0);  // so the call began
    EXPECT_TRUE(used_.always_update_audio_stream);

    // From here on changes count. The SFU goes off, on and off again, which makes one switch to it
    // and two away from it.
    ctx_->group.is_first_segment = false;
    activate_with(false, "second");
    activate_with(true, "third");
    activate_with(false, "fourth");
    EXPECT_EQ(ctx_->sfu_switches.to_sfu, 1);
    EXPECT_EQ(ctx_->sfu_switches.from_sfu, 2);
    EXPECT_EQ(ctx_->sfu_switches.to_simulcast, 1);
    // Simulcast was turned off at the same two moments as the SFU, yet only one of them is
    // expected here. The two pairs of counters do not follow the same rule.
    EXPECT_EQ(ctx_->sfu_switches.from_simulcast, 1);
    // Only the bucket just before the present one is kept; the first two are forgotten.
    EXPECT_STREQ(ctx_->previous_test_bucket, "third");
    EXPECT_STREQ(ctx_->test_bucket, "fourth");
}

}  // namespace
