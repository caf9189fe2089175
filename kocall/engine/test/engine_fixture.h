/*
 * Connects a test to the process-wide engine through the engine's own callbacks. Tests act by
 * calling the engine's entry points, with stanzas parsed from text. The engine answers through
 * record_event() and on_stanza(), which store copies in one static recorder under its mutex, and
 * events(), sent() and reports() hand out copies of that store. Settings and sampling rates go the
 * other way: the engine asks for them and reads what the recorder holds. The constructor registers
 * the callbacks and empties the recorder, and the destructor ends the calls before it takes the
 * settings away.
 */
#pragma once

/// A test of the whole engine: it plays the application, the service and the peers.
///
///     class Muting : public engine_fixture {};
///     TEST_F(Muting, PeersAreTold)
///     {
///         receive_offer("<offer call-id='A' call-creator='200@@'>...</offer>");
///         EXPECT_EQ(sent().back().text, "<preaccept .../>");
///     }
///
/// The process has one engine, so each test begins without a call, and one that it leaves is ended.

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include <ko/call_api.h>
#include <ko/engine.h>
#include <ko/field_stats.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/timer.h>
#include <pjmedia/sound_device.h>
#include <testing/happens.h>
#include <testing/simulated_devices/audio_devices.h>
#include <testing/simulated_devices/video_devices.h>
#include <testing/test_clock.h>
#include <testing/test_pool.h>

#include "signaling/transport_setup.h"
#include "stanza_text.h"
#include "state/call_media.h"
#include "state/engine_state.h"
#include "state/message_buffer.h"

/// What the engine did, in order. A test that looks for more than there is fails, and reads an empty entry.
template <class Entry>
struct recorded : std::vector<Entry> {
    // Hides the operator of std::vector, which doesn't check the index. It isn't virtual, so the
    // check is lost when the list is used through a reference to std::vector.
    const Entry& operator[](size_t index) const
    {
        if (index < this->size())
            return std::vector<Entry>::operator[](index);
        // This failure doesn't stop the test, so the caller still needs an entry to read. It has
        // to be static, because a reference to it is returned.
        ADD_FAILURE() << "there are only " << this->size();
        static const Entry nothing{};
        return nothing;
    }
    // With an empty list, size() - 1 wraps to the largest size_t. The index is then out of range,
    // and the test gets the failure above in place of undefined behaviour.
    const Entry& back() const { return (*this)[this->size() - 1]; }
};

// All but `settings` is static, so lambdas and the engine's plain function callbacks can use the
// helpers without a fixture at hand.
class engine_fixture : public testing::Test {
public:
    struct event {
        ko_call_event_id id = KO_EVENT_UNDEFINED;
        // Stays 0 for events that record_event() reads no number from, so a 0 alone doesn't prove
        // that one was carried.
        int32_t number = 0;  ///< the new state of the call or of its link, or the number that the event carries
    };
    /// Of the statistics that the application was told.
    struct report {
        field_stats_data_type data_type = kFieldStatsCall;
        bool is_last = false;
        // A copy of the engine's record, so it can be read after the callback has returned.
        field_stats_record row;
    };
    struct stanza {
        std::string target;  ///< raw text of the JID, with "@@" as in stanza_text.h
        std::string text;
    };

protected:
    static constexpr char SELF[] = "100.0:1@@";
    static constexpr char PEER[] = "200@@";

    // Registers the callbacks again for each test, so that one which another test replaced or set
    // to null is back. The recorder is emptied last, and what starting the engine and renewing the
    // message buffer may have recorded doesn't show up in the test.
    engine_fixture()
    {
        EXPECT_EQ(start_engine(), PJ_SUCCESS);
        forget_messages();
        set_text(settings.self_device_raw_jid, SELF);
        set_text(settings.self_alternative_device_raw_jid, "900:1@lid");
        const std::lock_guard lock(recorder().mutex);
        // A pointer, not a copy: what the test writes to `settings` later is what the engine gets
        // at its next question.
        recorder().settings = &settings;
        recorder().on_event = nullptr;
        recorder().sampling_rates = {16000};
        recorder().events.clear();
        recorder().stanzas.clear();
        recorder().reports.clear();
    }
    ~engine_fixture() override
    {
        // Comes before the lock, because the callbacks take the same mutex, which isn't recursive,
        // and events raised by the ending would block. It also comes before the settings go, so
        // the engine can still ask for them meanwhile.
        end_calls();
        const std::lock_guard lock(recorder().mutex);
        // The member dies with the fixture while the recorder lives on. From here until the next
        // test, fill_settings() answers PJ_EGONE and doesn't read a dangling pointer.
        recorder().settings = nullptr;
    }

    /// Plays the network, when relays are named that aren't there. Media start now; who skipped the acknowledgement of
    /// the offer has no sampling rates for them yet.
    static void reach_relay()
    {
        // A rate of 0 means that the audio pipeline wasn't configured yet. If it was, the rates
        // stay as they are.
        if (ctx()->media.sound_rates.conf_clock_rate == 0) {
            init_audio_device_sampling_rates(ctx(), 0);
            configure_audio_pipeline_sampling_rates(&ctx()->context);
        }
        // Calls the transport's callback directly, with the event of a relay that was connected,
        // so no socket has to reach anything.
        transport_p2p_cb(kRelayConnectionCreated, nullptr, ctx());
    }

    // ---- what the engine did ----

    static ko_call_ctx* ctx() { return ko_call_engine().ctx; }

    /// Since the test began, or since clear().
    static recorded<event> events()
    {
        const std::lock_guard lock(recorder().mutex);
        // The copy is complete before the lock is released. A test can walk through it while the
        // engine's threads go on recording, but it has to call events() again to see what is new.
        return {recorder().events};
    }
    static size_t count_events(ko_call_event_id id) { return std::ranges::count(events(), id, &event::id); }
    /// What the events of that kind carried, in order.
    static recorded<int32_t> numbers_of(ko_call_event_id id)
    {
        recorded<int32_t> numbers;
        for (const event& event : events())
            if (event.id == id)
                numbers.push_back(event.number);
        return numbers;
    }
    /// The states that the application was told, in order.
    static recorded<int32_t> told_states() { return numbers_of(KO_EVENT_CALL_STATE_CHANGED); }
    static recorded<report> reports()
    {
        const std::lock_guard lock(recorder().mutex);
        return {recorder().reports};
    }
    /// For events of other threads.
    static testing::AssertionResult wait_for_event(ko_call_event_id id, size_t count = 1)
    {
        // Events that are already recorded count too. If one came before, the default count of 1
        // is met at once; to wait for the next one, ask for 2 or call clear() first.
        if (happens([=] { return count_events(id) >= count; }))
            return testing::AssertionSuccess();
        testing::AssertionResult failure = testing::AssertionFailure()
                                           << ko_call_event_name(id) << " did not come, but";
        // Lists what came instead, with the numbers, and then the timers that are still pending,
        // which tells an event that is merely not due from one that nothing will raise.
        for (const event& event : events())
            failure << "\n  " << ko_call_event_name(event.id) << " " << event.number;
        char timers[2000];
        pj_timer_heap_describe(ko_call_engine().call_timer_heap, timers, sizeof timers);
        return failure << "\nand these timers run:\n" << timers;
    }
    /// Lets time pass, a minute at once, until the event comes.
    static testing::AssertionResult let_time_bring(ko_call_event_id id, size_t count = 1)
    {
        // Bounds the loop at 1000 simulated minutes, so an event that never comes ends in a
        // failure. Time moves in whole steps: a timer of 90 s is due after the second one, with
        // the clock at 120 s.
        constexpr int MINUTES = 1000;
        for (int i = 0; i < MINUTES && count_events(id) < count; i++) {
            let_time_pass(std::chrono::minutes(1));
            // Real time, in which the engine's threads can run the timers that became due. Without
            // it the clock could race on by many minutes before the event is recorded.
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        // Gives an event that is still on its way in another thread its chance, and writes the
        // failure's text if it doesn't come.
        return wait_for_event(id, count);
    }

    /// Runs on the engine's thread that raises the event, after it was recorded.
    static void set_on_event(std::function<void(ko_call_event_id)> on_event)
    {
        // The function stays set while the destructor ends the calls. What it captures by
        // reference must therefore outlive the test's body, or the test sets it to nullptr before
        // it returns.
        const std::lock_guard lock(recorder().mutex);
        recorder().on_event = std::move(on_event);
    }

    static recorded<stanza> sent()
    {
        const std::lock_guard lock(recorder().mutex);
        return {recorder().stanzas};
    }
    /// The tags of the stanzas.
    static recorded<std::string> sent_tags()
    {
        recorded<std::string> tags;
        for (const stanza& stanza : sent())
            tags.push_back(stanza.text.substr(1, stanza.text.find_first_of(" />", 1) - 1));
        // Cuts between the "<" and the first space, slash or ">". In "<preaccept call-id=...", the
        // space is at index 10, so 9 characters from index 1 give "preaccept"; "<preaccept/>"
        // gives the same.
        return tags;
    }
    // Empties only what was recorded. The function of set_on_event(), the settings and the
    // sampling rates stay.
    static void clear()
    {
        const std::lock_guard lock(recorder().mutex);
        recorder().events.clear();
        recorder().stanzas.clear();
        recorder().reports.clear();
    }

    /// What the engine knows of earlier calls, and the messages that it holds back.
    static void forget_messages()
    {
        // Held over both steps, because in between the engine's pointer refers to a buffer that
        // was destroyed.
        const ko_stream_mutex_guard lock;
        ko_engine& engine = ko_call_engine();
        message_buffer_destroy(engine.message_buffer);
        EXPECT_EQ(message_buffer_create(engine.pool_factory, &engine.message_buffer), PJ_SUCCESS);
    }

    static size_t used_memory()
    {
        size_t total = 0;
        ko_call_engine().pool_factory->get_used_capacity(ko_call_engine().pool_factory, &total);
        return total;
    }

    // ---- the application ----

    /// Read at the beginning of each call.
    ko_app_settings settings;

    /// The one that there is, and the one that waits for its end.
    static void end_calls()
    {
        // Each success ends one call, after which the waiting one can be ended in the next round.
        // The first other status, as when no call is left, stops the loop.
        while (ko_call_end(0) == PJ_SUCCESS) {
        }
    }

    static void set_sampling_rates(std::vector<int32_t> rates)
    {
        // The engine sees new rates only when it asks fill_sampling_rates() again. Each test
        // begins with 16000 alone.
        const std::lock_guard lock(recorder().mutex);
        recorder().sampling_rates = std::move(rates);
    }

    /// Calls these users, each through the one device that is named.
    static pj_status_t start_call(const char* call_id, const std::vector<const char*>& devices = {PEER},
                                  bool has_video = false)
    {
        // The participants are allocated here and the array of pointers is a local vector, so the
        // request is valid only until this function returns.
        test_pool pool;
        std::vector<const ko_call_participant_jid*> participants;
        // Makes a participant of each device: "200@@" and "300@@" are two users here, while
        // start_call_to_devices() would make them two devices of one user.
        for (const char* device : devices)
            participants.push_back(participant(pool, device));
        ko_call_start_request request;
        request.participants = participants.data();
        request.participant_count = participants.size();
        request.has_video = has_video;
        set_text(request.call_id, call_id);
        return ko_call_start(&request);
    }
    /// Calls one user through several devices, the primary one first.
    static pj_status_t start_call_to_devices(const char* call_id, const std::vector<const char*>& devices)
    {
        test_pool pool;
        // One participant that holds the whole list, hence the count of 1 below, however many
        // devices there are.
        const ko_call_participant_jid* invitees[] = {participant(pool, devices)};
        ko_call_start_request request;
        request.participants = invitees;
        request.participant_count = 1;
        set_text(request.call_id, call_id);
        return ko_call_start(&request);
    }
    static ko_call_participant_jid* participant(pj_pool_t* pool, const char* device)
    {
        return participant(pool, std::vector{device});
    }
    static ko_call_participant_jid* participant(pj_pool_t* pool, const std::vector<const char*>& devices)
    {
        std::vector<const ko_jid*> jids;
        for (const char* device : devices)
            jids.push_back(device_of(pool, device));
        const ko_jid* user = nullptr;
        ko_call_participant_jid* participant = nullptr;
        // The user is derived from the first device alone. The list must not be empty, and the
        // other devices should belong to the same user, since nothing here compares them.
        EXPECT_EQ(ko_jid_user_from_device(pool, &user, jids[0]), PJ_SUCCESS);
        EXPECT_EQ(ko_call_participant_jid_create2(pool, &participant, user, nullptr, jids.size(), jids.data()),
                  PJ_SUCCESS);
        return participant;
    }
    static const ko_jid* device_of(pj_pool_t* pool, std::string_view raw_text)
    {
        const ko_jid* jid = nullptr;
        // The short form is expanded first, so the engine parses a complete JID. If that fails,
        // the test is marked as failed and goes on with a null pointer.
        EXPECT_EQ(ko_jid_create_device_from_raw(pool, &jid, with_user_domain(raw_text)), PJ_SUCCESS);
        return jid;
    }

    // ---- the service and the peers; stanza_text.h reads the texts ----

    static pj_status_t receive_offer(std::string_view offer, std::string_view sender = PEER,
                                     const ko_xmpp_offer_extra& extra = {})
    {
        // The parsed stanza lives in this pool, so it must outlast the call of the engine below.
        // The other receive functions keep the same order.
        test_pool pool;
        const ko_xmpp_msg_args args = message_args(pool, offer, sender);
        return ko_call_handle_incoming_xmpp_offer(&args, &extra);
    }
    static pj_status_t receive_message(std::string_view message, std::string_view sender = PEER, uint64_t sent_msec = 0)
    {
        test_pool pool;
        ko_xmpp_msg_args args = message_args(pool, message, sender);
        // message_args() doesn't fill the time of sending, so it is set here; it is 0 unless the
        // test names one.
        args.epoch_msec = sent_msec;
        return ko_call_handle_incoming_xmpp_msg(&args);
    }
    static pj_status_t receive_receipt(std::string_view receipt, std::string_view sender = PEER)
    {
        test_pool pool;
        const ko_xmpp_msg_args args = message_args(pool, receipt, sender);
        return ko_call_handle_incoming_xmpp_receipt(&args);
    }
    /// `type` is the tag of the stanza that is acknowledged.
    static pj_status_t receive_ack(std::string_view type, std::string_view ack, uint32_t error = 0,
                                   std::string_view sender = PEER)
    {
        // Builds its arguments itself, because acknowledgements have a struct of their own, with
        // the acknowledged tag and an error code.
        test_pool pool;
        ko_xmpp_ack_args args;
        args.ack = stanza_from_text(pool, ack);
        args.error = error;
        set_text(args.type, type);
        set_text(args.peer_jid_text, sender);
        return ko_call_handle_incoming_xmpp_ack(&args);
    }

    // The size is deduced from the array, so the copy is bounded by the field itself, and a mere
    // char pointer doesn't compile.
    template <size_t N>
    static void set_text(char (&field)[N], std::string_view text)
    {
        pj_strncpy_status(field, N, with_user_domain(text).c_str());
    }

    /// The devices of every call.
    static simulated_audio& headset()
    {
        // Created at first use and kept until the process ends, as the engine may hold its address
        // between tests. What a test changes on it is therefore still changed in the next one.
        static simulated_audio audio;
        return audio;
    }

private:
    // The callbacks are registered without user data and can run on the engine's threads, so what
    // they share with the test is one static object. Code that holds the mutex must not call
    // events(), sent() or anything that can raise a callback, since it would wait for itself.
    struct engine_recorder {
        std::mutex mutex;  ///< guards the rest
        std::condition_variable changed;
        std::vector<event> events;
        std::vector<report> reports;
        std::function<void(ko_call_event_id)> on_event;
        std::vector<stanza> stanzas;
        const ko_app_settings* settings = nullptr;  ///< the running test's
        std::vector<int32_t> sampling_rates;
    };
    static engine_recorder& recorder()
    {
        static engine_recorder recorder;
        return recorder;
    }

    static ko_xmpp_msg_args message_args(pj_pool_t* pool, std::string_view text, std::string_view sender)
    {
        // The payload points into the caller's pool and is valid only as long as that pool.
        ko_xmpp_msg_args args;
        args.payload = stanza_from_text(pool, text);
        set_text(args.peer_jid_text, sender);
        return args;
    }

    // Everything is registered before voip_init(), which keeps it and can be called again for
    // every test: a repeated start succeeds and leaves the engine's context in place.
    static pj_status_t start_engine()
    {
        ko_call_register_event_callback(record_event, nullptr);
        ko_call_register_signaling_callback(on_stanza, false, nullptr);
        ko_call_register_app_settings_callback(fill_settings, nullptr);
        ko_call_register_sampling_rates_callback(fill_sampling_rates);
        const foundation_callbacks crypto = {random_bytes, derive_srtp_keys, derive_ssrc, hmac_sha256, derive_sfu_key};
        ko_call_register_crypto_callbacks(&crypto);
        pjmedia_aud_set_built_in_driver([](pj_pool_factory*) -> pjmedia_aud_dev_factory* { return &headset(); });
        constexpr pjmedia_vid_dev_factory_create_func VIDEO_DRIVERS[] = {simulated_video_driver::create_usual};
        pjmedia_vid_dev_set_built_in_drivers(VIDEO_DRIVERS);
        return voip_init();
    }

    // What `data` points to depends on the event, so each branch reads it as the type that belongs
    // to the id. A new event whose number matters to a test needs a branch here.
    static int record_event(ko_call_event_id id, void*, const void* data)
    {
        event event{id};
        if (id == KO_EVENT_CALL_STATE_CHANGED)
            event.number = ko_call_event_data<KO_EVENT_CALL_STATE_CHANGED>(data)->call_state;
        else if (id == KO_EVENT_CALL_LINK_STATE_CHANGED)
            event.number = ko_call_event_data<KO_EVENT_CALL_LINK_STATE_CHANGED>(data)->state;
        else if (id == KO_EVENT_SELF_VIDEO_STATE_CHANGED || id == KO_EVENT_PEER_VIDEO_STATE_CHANGED)
            event.number = *ko_call_event_data<KO_EVENT_PEER_VIDEO_STATE_CHANGED>(data);
        else if (id == KO_EVENT_CALL_WAITING_STATE_CHANGED || id == KO_EVENT_LONELY_STATE_TIMEOUT ||
                 id == KO_EVENT_PLAY_CALL_TONE)
            event.number = *static_cast<const int32_t*>(data);
        else if (id == KO_EVENT_GROUP_PARTICIPANT_LEFT)
            event.number = ko_call_event_data<KO_EVENT_GROUP_PARTICIPANT_LEFT>(data)->new_state;
        else if (id == KO_EVENT_MUTE_STATE_CHANGED)
            event.number = ko_call_event_data<KO_EVENT_MUTE_STATE_CHANGED>(data)->value;
        std::function<void(ko_call_event_id)> on_event;
        {
            // The event and its row of statistics are stored under one lock, so a test that sees
            // the event in events() also finds the row in reports().
            const std::lock_guard lock(recorder().mutex);
            recorder().events.push_back(event);
            if (id == KO_EVENT_FIELD_STATS_READY) {
                const auto& told = *ko_call_event_data<KO_EVENT_FIELD_STATS_READY>(data);
                recorder().reports.push_back({told.data_type, told.is_last, *told.record});
            }
            recorder().changed.notify_all();
            // Copied to be called after the lock is released. The function may then use events(),
            // sent() or the engine, which would deadlock under the mutex.
            on_event = recorder().on_event;
        }
        if (on_event)
            on_event(id);
        return 0;
    }
    static int on_stanza(pj_pool_t*, const char*, const ko_jid* target, ko_xmpp_element* element, void*)
    {
        const std::lock_guard lock(recorder().mutex);
        // Turned into text at once, as the element belongs to the engine and nothing here keeps
        // it. The JID is shortened to the form that tests write, so the two can be compared as
        // strings.
        recorder().stanzas.push_back({without_user_domain(pj_str_view(target->raw_text)), stanza_to_text(element)});
        return 0;
    }
    static pj_status_t fill_settings(ko_app_settings* out, const char*, void*)
    {
        // Guards the pointer, but not the test's writes to its settings, which take no lock.
        // Change them while no call is beginning.
        const std::lock_guard lock(recorder().mutex);
        if (!recorder().settings)
            return PJ_EGONE;
        *out = *recorder().settings;
        return PJ_SUCCESS;
    }
    static int fill_sampling_rates(int32_t* rates, int32_t* count, int32_t)
    {
        const std::lock_guard lock(recorder().mutex);
        *count = std::min(*count, static_cast<int32_t>(recorder().sampling_rates.size()));
        // The count goes both ways: it comes in as the capacity of `rates` and leaves as the
        // number copied. With rates {16000, 48000} and room for one, only 16000 is handed out.
        std::copy_n(recorder().sampling_rates.begin(), *count, rates);
        return 0;
    }

    // Simple stand-ins: the same input gives the same keys, and each participant and stream others.

    static uint32_t digest(std::string_view data, uint32_t seed = 0)
    {
        // The seed is appended as four bytes, so nested calls chain several inputs into one value.
        // std::hash need only agree with itself within one run of the program, so no test should
        // expect a fixed key.
        std::string whole(data);
        whole.append(reinterpret_cast<const char*>(&seed), sizeof seed);
        return static_cast<uint32_t>(std::hash<std::string>()(whole));
    }
    static void fill(void* out, size_t length, uint32_t value)
    {
        // Repeats the four bytes of the value, lowest first: 0x11223344 over 6 bytes gives 44 33
        // 22 11 44 33.
        for (size_t i = 0; i < length; i++)
            static_cast<uint8_t*>(out)[i] = static_cast<uint8_t>(value >> (i % 4 * 8));
    }
    static std::string_view view(const void* data, size_t length) { return {static_cast<const char*>(data), length}; }

    static pj_status_t random_bytes(void* buffer, size_t length, void*)
    {
        // The counter makes each call's bytes differ from the last, and is atomic because several
        // threads may ask at once. The same order of calls gives the same bytes within a run.
        static std::atomic<uint32_t> count = 0;
        fill(buffer, length, digest("random", ++count));
        return PJ_SUCCESS;
    }
    static pj_status_t derive_srtp_keys(const uint8_t* key, int32_t length, foundation_srtp_keys* out, void*,
                                        const char* info)
    {
        // Both the key and `info` go into the value, so one key yields other results for each
        // `info`.
        const uint32_t value = digest(view(key, static_cast<size_t>(length)), digest(info));
        out->e2e_key_length = 30;
        fill(out->e2e_key, 30, value);
        out->p2p_key_length = 16;
        // The complement differs from the value in every bit, so the two keys can't be mistaken
        // for each other.
        fill(out->p2p_key, 16, ~value);
        return PJ_SUCCESS;
    }
    static pj_status_t derive_ssrc(const char* call_id, const char* label, foundation_ssrc_kind kind, void*,
                                   uint32_t* out)
    {
        *out = digest(call_id, digest(label, static_cast<uint32_t>(kind)));
        return PJ_SUCCESS;
    }
    static pj_status_t hmac_sha256(const uint8_t* data, size_t length, const uint8_t* key, size_t key_length,
                                   uint8_t out[32], void*)
    {
        // Depends on key and data like a real HMAC, but repeats four bytes eight times, so it
        // can't be checked against published vectors.
        fill(out, 32, digest(view(data, length), digest(view(key, key_length))));
        return PJ_SUCCESS;
    }
    static pj_status_t derive_sfu_key(const uint8_t* salt, size_t salt_length, const uint8_t* input,
                                      size_t input_length, const char* label, size_t label_length, uint8_t* out,
                                      size_t out_length, void*)
    {
        // The caller decides the length, and the salt, the input and the label each change the
        // result.
        fill(out, out_length,
             digest(view(salt, salt_length), digest(view(input, input_length), digest(view(label, label_length)))));
        return PJ_SUCCESS;
    }
};
