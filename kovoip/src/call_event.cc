/// Copies the engine's events, and makes JavaScript values of them.

#include "call_event.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include <ko/call_events.h>
#include <ko/field_stats.h>

#include "device_manager.h"
#include "to_js.h"

namespace {

// Turns an engine event, given as an id and an untyped pointer, into a closure that owns what
// script will need, and later runs that closure to build the value. copy_event_payload picks the
// copier by id, and the copier captures by value while the event's data can still be read. Plain
// members travel with the captured struct, but a JID behind a pointer has to go through copy_of,
// and statistics are flattened into lists of names and values. V8 values are made only inside the
// closures.
ko_jid_copy copy_of(const ko_jid* jid)
{
    ko_jid_copy copy;
    ko_jid_copy_from(&copy, jid);
    return copy;
}

call_event_payload copy_call_state(const ko_call_info& info)
{
    return [state = info.call_state, call_id = std::string(info.call_id)] {
        return object_to_js({{"call_state", state}, {"call_id", call_id}});
    };
}

call_event_payload copy_offer_errors(const offer_ack_error_list& list)
{
    return [list] {
        return object_to_js({{"errors", list_to_js(list.entries, list.count, [](const offer_ack_error_entry& error) {
                                  return object_to_js({{"code", error.code}, {"error_raw_jid", error.raw_jid}});
                              })}});
    };
}

call_event_payload copy_call_ending(const ko_call_ending_event& event)
{
    char call_id[KO_CALL_ID_SIZE] = {};
    // Asked for now and not inside the closure: by the time that runs, the engine may have gone on
    // to another call. The buffer is zeroed first, so it reads as an empty string if nothing is
    // written to it.
    ko_call_get_call_id(call_id, sizeof call_id);
    return [log = event.log, rating_interval = event.user_rating_interval, call_id = std::string(call_id)] {
        return object_to_js({{"call_id", call_id},
                             {"call_log_info", call_log_info_to_js(log)},
                             {"user_rating_interval", rating_interval}});
    };
}

call_event_payload copy_call_switch(const ko_call_switch_event& event)
{
    return [event] {
        return object_to_js({{"old_call_id", event.old_call_id}, {"current_call_id", event.new_call_id}});
    };
}

call_event_payload copy_offer_retry(const ko_offer_retry_event& event)
{
    // Copying the event copies only the address in peer_device, so the JID behind it is copied
    // beside it. Inside the closure use device, never event.peer_device.
    return [event, device = copy_of(event.peer_device)] {
        return object_to_js({{"call_id", event.call_id},
                             {"peer_raw_jid", event.peer_raw_jid},
                             {"peer_device_jid", jid_to_js(device)},
                             {"registration", bytes_to_js_array(event.registration)},
                             {"retry_count", event.retry_count}});
    };
}

call_event_payload copy_sync_devices(const ko_sync_devices_event& event)
{
    return [event] {
        return object_to_js(
            {{"users", list_to_js(event.entries, event.count, [](const ko_sync_devices_event::entry& user) {
                  return object_to_js({{"user_raw_jid", user.user_raw_jid}, {"phash", user.phash}});
              })}});
    };
}

// ---- missed calls ----

struct group_participant {
    ko_jid_copy jid;
    ko_participant_state state = kParticipantStateInvalid;
};

v8::Local<v8::Value> group_participant_to_js(const group_participant& participant)
{
    return object_to_js({{"jid", user_jid_to_js(participant.jid)}, {"state", participant.state}});
}

/// The JIDs in the copy of the event itself are gone when script gets it.
call_event_payload copy_missed_call(const ko_call_missed_event& event)
{
    // Calling first(count) beyond the end of a span is undefined, so the count is capped: three
    // more than KO_MAX_PARTICIPANTS still gives KO_MAX_PARTICIPANTS entries.
    const size_t count = std::min<size_t>(event.participants.count, KO_MAX_PARTICIPANTS);
    std::vector<group_participant> participants;
    for (const ko_participant_entry& entry : std::span(event.participants.entries).first(count))
        participants.push_back({copy_of(entry.jid), entry.state});

    // The participants have to be gathered before this, as the entries inside the captured event
    // still hold the engine's pointers.
    return [event, caller = copy_of(event.caller), participants = std::move(participants)] {
        const v8::Local<v8::Value> group_info =
            object_to_js({{"transaction_id", event.participants.transaction_id},
                          {"count", event.participants.count},
                          {"participants", list_to_js(std::span(participants), group_participant_to_js)}});
        return object_to_js({{"call_id", event.call_id},
                             {"peer_user_jid", user_jid_to_js(caller)},
                             {"peer_platform", event.peer_platform},
                             {"peer_app_version", event.peer_app_version},
                             {"is_video_call", event.is_video_call},
                             {"call_wakeup_source", event.call_wakeup_source},
                             {"time_elapsed_since_call_offer", event.elapsed_since_offer},
                             {"group_info", group_info},
                             {"abtest_bucket", event.test_bucket}});
    };
}

// ---- statistics ----

struct statistics {
    // The names are bare pointers and are not copied, so add only names that outlive the closure,
    // such as literals or those in the FIELD_STATS tables.
    std::vector<std::pair<const char*, double>> numbers;
    std::vector<std::pair<const char*, std::string>> texts;
};

/// Columns of numbers without a fraction are cut to whole ones.
double number_for_js(field_stat_type type, double value)
{
    // The value must not be NaN: as a flag it would come out as 1, since NaN differs from 0.
    // copy_statistics leaves such columns out beforehand.
    switch (type) {
        case kFsTypeFlag:
            return value != 0.0;
        case kFsTypeEnum:
        case kFsTypeCount:
        case kFsTypeDurationMs:
            // Truncation goes towards zero: 12.9 becomes 12, and -0.4 becomes -0, which adding 0.0
            // turns into 0.
            return std::trunc(value) + 0.0;  // never -0, which script tells from 0
        default:
            return value;
    }
}

/// Of the devices that the call has used.
void add_device_figures(statistics* copy)
{
    const auto add = [copy](const char* name, uint64_t value) {
        // Figures up to 2147483647 pass unchanged. Of a larger one only the low 32 bits are kept
        // and read as signed, so 4294967295 comes out as -1.
        copy->numbers.emplace_back(name, static_cast<int32_t>(value));
    };
    // The shared pointer keeps the statistics alive while they are read. Without one the keys are
    // left out altogether instead of being 0.
    if (const std::shared_ptr<mic_speaker_stats> stats = audio_stats_handle()) {
        const mic_speaker_figures audio = stats->figures();
        add("audio_device_issues", audio.issues);
        add("audio_device_last_issue", audio.last_issue);
        add("audio_device_switch_count", audio.switch_count);
        add("audio_device_switch_duration", audio.switch_duration);
        add("mic_permission", audio.permission);
        add("mic_start_duration", audio.mic_start_duration);
        add("mic_stop_duration", audio.mic_stop_duration);
        add("speaker_start_duration", audio.speaker_start_duration);
        add("speaker_stop_duration", audio.speaker_stop_duration);
        add("speaker_start_to_first_callback_t", audio.first_output_duration);
    }
    // There is a handle only if the manager was created with use_virtual_video_driver; otherwise
    // none of the camera keys is added.
    if (const std::shared_ptr<camera_stats> stats = camera_stats_handle()) {
        const camera_figures camera = stats->figures();
        add("camera_issues", camera.issues);
        add("camera_last_issue", camera.last_issue);
        add("camera_permission", camera.permission);
        add("camera_start_duration", camera.start_duration);
        add("camera_start_failure_duration", camera.start_failure_duration);
        add("camera_stop_duration", camera.stop_duration);
        add("camera_stop_failure_count", camera.stop_failure_count);
        add("camera_switch_count", camera.switch_count);
        add("camera_switch_duration", camera.switch_duration);
        add("camera_switch_failure_duration", camera.switch_failure_duration);
    }
}

statistics copy_statistics(const field_stats_report& report)
{
    // The report only points to its record, so everything needed has to be taken out before this
    // returns. The pointer is followed untested and must not be null.
    const field_stats_record& record = *report.record;
    statistics copy;
    for (size_t i = 0; i < FIELD_STAT_COUNT; i++) {
        // NaN marks a column that has no value. FIELD_STATS and the record's values share one
        // index, so the name and type at i belong to the value at i.
        if (!std::isnan(record.values[i]))
            copy.numbers.emplace_back(FIELD_STATS[i].name, number_for_js(FIELD_STATS[i].type, record.values[i]));
    }
    for (size_t i = 0; i < FIELD_STAT_TEXT_COUNT; i++) {
        if (record.texts[i].is_set)
            copy.texts.emplace_back(FIELD_STAT_TEXTS[i].name, record.texts[i].text);
    }
    // A row on a joinable call has none of these: they would hide its own columns.
    if (report.data_type != kFieldStatsJoinableCall) {
        // These come from members of the record and not from its columns, so they skip
        // number_for_js and keep any fraction.
        const std::pair<const char*, double> of_the_call[] = {{"call_side", record.call_side},
                                                              {"call_result", record.call_result},
                                                              {"call_term_reason", record.call_term_reason},
                                                              {"call_t", record.call_t}};
        std::ranges::copy_if(of_the_call, std::back_inserter(copy.numbers),
                             [](const auto& each) { return !std::isnan(each.second); });
        copy.texts.emplace_back("call_random_id", record.owner.call_random_id);
        copy.texts.emplace_back("abtest_bucket", record.owner.test_bucket);
    }
    // Done for joinable calls as well. The figures are read now, as the statistics may be released
    // before the closure runs.
    add_device_figures(&copy);
    return copy;
}

v8::Local<v8::Value> statistics_to_js(const statistics& copy)
{
    std::vector<js_property> properties;
    for (const auto& [name, value] : copy.numbers)
        properties.emplace_back(name, value);
    for (const auto& [name, value] : copy.texts)
        properties.emplace_back(name, value);
    return object_to_js(properties);
}

call_event_payload copy_field_stats(const field_stats_report& report)
{
    // The capture's initializer runs copy_statistics at once. The report itself is not captured,
    // because its record pointer could be stale later.
    return [type = report.data_type, is_last = report.is_last, copy = copy_statistics(report)] {
        return object_to_js({{"data_type", type},
                             {"is_last_field_stats_report", is_last},
                             {"call_ended_stats", statistics_to_js(copy)}});
    };
}

}  // namespace

call_event_payload copy_event_payload(uint32_t id, const void* data)
{
    // The id given to ko_call_event_data decides how the untyped data is read, so it has to agree
    // with the case label.
    switch (id) {
        case KO_EVENT_CALL_OFFER_NACK_RECEIVED:
            return copy_offer_errors(*ko_call_event_data<KO_EVENT_CALL_OFFER_NACK_RECEIVED>(data));
        case KO_EVENT_CALL_STATE_CHANGED:
            return copy_call_state(*ko_call_event_data<KO_EVENT_CALL_STATE_CHANGED>(data));
        case KO_EVENT_CALL_IS_ENDING:
            return copy_call_ending(*ko_call_event_data<KO_EVENT_CALL_IS_ENDING>(data));
        // Both events are read as the peer's type of state, and script gets the bare value, not an
        // object.
        case KO_EVENT_SELF_VIDEO_STATE_CHANGED:
        case KO_EVENT_PEER_VIDEO_STATE_CHANGED:
            return
                [state = *ko_call_event_data<KO_EVENT_PEER_VIDEO_STATE_CHANGED>(data)] { return value_to_js(state); };
        case KO_EVENT_FIELD_STATS_READY:
            return copy_field_stats(*ko_call_event_data<KO_EVENT_FIELD_STATS_READY>(data));
        case KO_EVENT_CALL_MISSED:
            return copy_missed_call(*ko_call_event_data<KO_EVENT_CALL_MISSED>(data));
        case KO_EVENT_AUTO_SWITCHED_TO_NEW_CALL:
            return copy_call_switch(*ko_call_event_data<KO_EVENT_AUTO_SWITCHED_TO_NEW_CALL>(data));
        case KO_EVENT_CALL_REJECTED_DECRYPTION_FAILURE:
            return copy_offer_retry(*ko_call_event_data<KO_EVENT_CALL_REJECTED_DECRYPTION_FAILURE>(data));
        case KO_EVENT_SYNC_DEVICES:
            return copy_sync_devices(*ko_call_event_data<KO_EVENT_SYNC_DEVICES>(data));
        default:
            // An empty function; data is not looked at, so it may be null for these ids.
            return {};
    }
}

v8::Local<v8::Value> event_payload_to_js(const call_event_payload& payload)
{
    // Calling an empty std::function throws, so it is tested first.
    if (!payload)
        return Nan::Null();
    return payload();
}
