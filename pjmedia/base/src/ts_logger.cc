/// The time-series log of a call: halves of few samples that their owners fill, and the files that "ev_thread" makes of
/// them.
///
/// A file is a segment of the call. It begins with who wrote it and the names of the events. Then come blocks of three
/// lines: event and participant, values, times in milliseconds since the relay told its clock. It ends with a line
/// "field_stats".

#include <pjmedia/ts_logger.h>

#include <algorithm>
#include <atomic>
#include <cinttypes>
#include <climits>
#include <memory>
#include <mutex>
#include <string>

#include <pj/disk.h>
#include <pj/file.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>
#include <pj/string.h>
#include <pj/sync.h>
#include <pj/thread.h>
#include <pj/time.h>
#include <pjmedia/event.h>

namespace {

// Collects samples in pairs of halves, one pair for each event and register, and has "ev_thread"
// write them to text files. Logging fills the current half without a lock; the sample that fills
// it swaps the halves and posts the full one, which on_event() formats. An update may end the
// current segment and open the next. Finishing posts the last end, waits a limited time,
// unsubscribes and then writes what is still left itself. Loggers and writers meet in the position
// word, while the mutex covers the chain of segments, their ids and the server's time.
constexpr char SENDER[] = "ko_ts_logger";
constexpr int32_t SOURCES = 32;  ///< registers of an event
// Must stay below 256, because a fill_position keeps the count in the low 8 bits of its word.
constexpr uint32_t HALF_SIZE = 20;
constexpr uint64_t LOG_CALLS_PER_TRACE = 1000;
constexpr size_t IDS_SIZE = 512;
constexpr size_t SUBDIRECTORY_LENGTH = 6;
constexpr uint32_t LONGEST_WAIT_MS = 100;  ///< for the disk when a call begins

// Indexed by the event's number, which is also what the blocks of a file carry, so the order here
// has to be that of ko_ts_event.
constexpr const char* EVENT_NAMES[] = {
#define KO_TS_EVENT(constant, name) name,
#include <pjmedia/ts_logger_events.def>
#undef KO_TS_EVENT
};

// Filled by the register's owner and read by the writing thread with no lock between them. Atomic
// elements keep an overlap from being a data race; which samples count is told by the position
// alone.
struct sample_half {
    std::atomic<int32_t> values[HALF_SIZE];
    std::atomic<uint32_t> times[HALF_SIZE];
};

/// Which half is being filled, and how far. In one word, so that whoever empties a half and whoever fills it agree.
struct fill_position {
    uint32_t half;
    uint32_t count;

    // Half 1 with 5 samples is the word 1 << 8 | 5 = 261, and 261 gives back 261 >> 8 = 1 and 261
    // & 0xFF = 5. Adding 1 to the word therefore adds one sample.
    static fill_position from_word(uint32_t word) { return {word >> 8, word & 0xFF}; }
    uint32_t word() const { return half << 8 | count; }
    // Switches between 0 and 1 and starts empty, so what the other half held before is overwritten
    // from its first slot.
    fill_position next_half() const { return {1 - half, 0}; }
};

struct sample_register {
    // Claimed and given back with an atomic exchange, so two threads that register at once can't
    // get the same register.
    std::atomic<bool> in_use{false};
    std::atomic<int32_t> pid{0};
    std::atomic<int32_t> last_value{INT32_MIN};  ///< INT32_MIN: none
    std::atomic<uint32_t> position{0};           ///< a fill_position
    sample_half halves[2];
};

/// Who logs, as the header of a segment tells it.
struct log_ids {
    char uuid[17] = {};
    char participant_uuid[9] = {};
    int32_t self_pid = -1;
    int32_t transaction_id = 0;
    int32_t connected_count = 0;
};

/// Written by one thread at a time: "ev_thread", and at the end whoever finishes the log.
struct log_segment {
    // Null once the segment is closed. Requests for samples that arrive later see this and are
    // skipped.
    pj_disk_file* file = nullptr;
    int32_t number = 0;
    bool has_header = false;
    log_ids ids;  ///< under the logger's mutex
    // Leads back to the first segment, so that finishing can close whichever files are still open.
    log_segment* previous = nullptr;
};

}  // namespace

/// What is posted to "ev_thread".
struct ko_ts_flush_request {
    // Fixed when the request is posted, so a half taken before a change of segment still goes to
    // the old file.
    log_segment* segment;
    ko_ts_event event;  ///< KO_TS_EVENT_COUNT: all of them
    int32_t register_id;
    // Copied with the request, as the register may belong to another participant by the time it is
    // handled.
    int32_t pid;
    // The position at the moment the half was taken: which half to read and how many of its
    // samples are valid.
    fill_position filled;
};

struct ko_ts_logger {
    // The logger, its segments and its paths are allocated from this pool, so it has to outlive
    // them.
    pj_pool_t* pool = nullptr;  ///< the call's
    const char* directory = nullptr;
    char call_id[64] = {};
    char unique_participant_id[33] = {};

    std::atomic<bool> is_enabled{true};
    std::atomic<bool> is_accepting{true};  ///< false while all events are written
    std::atomic<uint64_t> log_calls{0};
    // Stays 0 until then, so no sample is too old before the time is known.
    std::atomic<uint64_t> origin{0};  ///< when the relay's time came: samples count from here
    // Null while no file is open; halves are then not handed over.
    std::atomic<log_segment*> segment{nullptr};

    std::mutex mutex;  ///< nothing is waited for under it
    log_segment* last_segment PJ_GUARDED_BY(mutex) = nullptr;
    uint64_t server_time_ms PJ_GUARDED_BY(mutex) = 0;  ///< 0: unknown
    int32_t server_rtt_ms PJ_GUARDED_BY(mutex) = 0;

    std::atomic<log_segment*> finishing{nullptr};  ///< whose end is waited for
    pj_event_t* closed = nullptr;                  ///< "ev_thread" has closed that one's file
    // Given to the subscription; finishing waits until it is 0 before it touches the files itself.
    std::atomic<int32_t> in_callback{0};
    sample_register registers[KO_TS_EVENT_COUNT][SOURCES];
};

namespace {

// KO_TS_EVENT_COUNT is refused too, so a caller can't pass the value that means all events in a
// request.
bool is_register(ko_ts_event event, int32_t register_id)
{
    return event >= 0 && event < KO_TS_EVENT_COUNT && register_id >= 0 && register_id < SOURCES;
}

// ---- files ----

void write_text(pj_disk_file* file, std::string_view text)
{
    pj_disk_file_write(file, text.data(), text.size());
}

std::string make_ids_line(ko_ts_logger* logger, const log_segment& segment)
{
    char line[IDS_SIZE];
    // An update may replace the ids and the server's time may arrive while "ev_thread" builds the
    // line. The text is a copy, so the file is written after the lock is gone.
    const std::lock_guard lock(logger->mutex);
    const log_ids& ids = segment.ids;
    pj_ansi_snprintf(line, sizeof line,
                     "global_call_id:%s;uuid:%s;segment_num:%d;pid:%d;unique_participant_id:%s;server_ts:%" PRIu64
                     ";init_rtt:%d;transaction_id:%d;num_connected_participants:%d;self_participant_uuid:%s",
                     logger->call_id, ids.uuid, segment.number, ids.self_pid, logger->unique_participant_id,
                     logger->server_time_ms, logger->server_rtt_ms, ids.transaction_id, ids.connected_count,
                     ids.participant_uuid);
    return line;
}

// Called before the first write to a segment instead of when the file is opened, so ids and a
// server time that arrive in between still get into the header.
void write_header_once(ko_ts_logger* logger, log_segment* segment)
{
    if (std::exchange(segment->has_header, true))
        return;
    const std::string ids = make_ids_line(logger, *segment);
    PJ_LOG(3, SENDER, "ts_logger ids: %s", ids.c_str());
    std::string text = "version:1\naggregation_data\n" + ids + "\nevent_mapping\n";
    // Gives pairs such as "name,0;" that let a reader turn the event numbers of the blocks back
    // into names.
    for (int event = 0; event < KO_TS_EVENT_COUNT; event++)
        text += std::string(EVENT_NAMES[event]) + ',' + std::to_string(event) + ';';
    text += "\nlog_payload";
    text += '\0';  // readers expect it
    text += '\n';
    write_text(segment->file, text);
}

// Writes one block. For event 3 of participant 7 with the values 5 and 6 at 100 and 120 ms, the
// lines are "3 7", "5 6" and "100 120".
void write_half(log_segment* segment, const ko_ts_flush_request& request, const sample_half& half)
{
    // Otherwise a block would have its first line but no values and times, and the groups of three
    // lines would be broken.
    if (request.filled.count == 0)
        return;
    std::string values, times;
    for (uint32_t i = 0; i < request.filled.count; i++) {
        const char end = i + 1 < request.filled.count ? ' ' : '\n';
        values += std::to_string(half.values[i].load(std::memory_order_relaxed)) + end;
        times += std::to_string(half.times[i].load(std::memory_order_relaxed)) + end;
    }
    write_text(segment->file,
               std::to_string(request.event) + ' ' + std::to_string(request.pid) + '\n' + values + times);
}

void write_register(ko_ts_logger* logger, const ko_ts_flush_request& request)
{
    // The half was taken from its owner when the request was posted, so normally the owner is now
    // filling the other one. If the position names this half again after the write, the halves
    // were swapped once more meanwhile and new samples may have mixed with the old. That is only
    // reported.
    const sample_register& source = logger->registers[request.event][request.register_id];
    write_half(request.segment, request, source.halves[request.filled.half]);
    if (fill_position::from_word(source.position).half == request.filled.half)
        PJ_LOG(2, SENDER, "Detected race condition when flushing ko_ts_logger buffer");
}

/// Samples that come meanwhile are dropped.
void write_all_registers(ko_ts_logger* logger, log_segment* segment)
{
    // ko_ts_logger_log_event() looks at this flag before it stores anything, so the registers come
    // to rest while they are emptied.
    logger->is_accepting = false;
    for (int event = 0; event < KO_TS_EVENT_COUNT; event++) {
        for (int32_t id = 0; id < SOURCES; id++) {
            sample_register& source = logger->registers[event][id];
            const auto filled = fill_position::from_word(source.position);
            if (filled.count == 0)
                continue;
            // The count comes from the exchange and not from the earlier reading: a sample stored
            // between the two, say the eighth after 7 were seen, is then written as well.
            const auto taken = fill_position::from_word(source.position.exchange(filled.next_half().word()));
            write_half(segment, {segment, static_cast<ko_ts_event>(event), id, source.pid, taken},
                       source.halves[taken.half]);
        }
    }
    logger->is_accepting = true;
}

// A second call finds no file and returns, so finishing may run this over each segment, closed or
// not.
void close_segment(ko_ts_logger* logger, log_segment* segment)
{
    if (!segment->file)
        return;
    // A segment that got no samples still needs its header before the last line.
    write_header_once(logger, segment);
    write_text(segment->file, "field_stats\n");
    pj_disk_file_close(std::exchange(segment->file, nullptr));
}

// Makes the file "segment_<number>" in the logger's directory. The current segment changes only
// when the file is open; on failure the logger keeps what it had.
pj_status_t open_segment(ko_ts_logger* logger, int32_t number, const log_ids& ids)
{
    auto* const segment = pj_pool_new<log_segment>(logger->pool);
    const char* const path =
        pj_str_util_path_join(logger->pool, logger->directory, ("segment_" + std::to_string(number)).c_str());
    if (!segment || !path)
        return PJ_ENOMEM;
    // The old file of a log that was off for a while may still be written.
    segment->file = pj_disk_file_open(path, false);
    if (!segment->file)
        return PJ_ETOOMANY;
    PJ_LOG(3, SENDER, "Created logger file with path: %s", path);
    segment->number = number;
    segment->ids = ids;
    {
        const std::lock_guard lock(logger->mutex);
        segment->previous = std::exchange(logger->last_segment, segment);
    }
    // Comes last: from here on other threads can post requests for the segment, and handling them
    // needs its file, number and ids.
    logger->segment = segment;
    return PJ_SUCCESS;
}

// ---- requests to "ev_thread" ----

pj_status_t on_event(const pjmedia_event* event, void* user_data)
{
    auto* const logger = static_cast<ko_ts_logger*>(user_data);
    const auto request = pjmedia_event_get_data<PJMEDIA_EVENT_FLUSH_EVENT_BUFFER>(event);
    if (event->type == PJMEDIA_EVENT_FLUSH_FIELD_STATS) {
        // The samples of the segment were posted before this request, so they are in the file by
        // now if their requests got through.
        close_segment(logger, request.segment);
        // Ends of earlier segments pass here as well and must not wake the thread that waits for
        // the last one.
        if (request.segment == logger->finishing)
            pj_event_set(logger->closed);
    } else if (event->type == PJMEDIA_EVENT_FLUSH_EVENT_BUFFER && request.segment->file) {
        write_header_once(logger, request.segment);
        if (request.event == KO_TS_EVENT_COUNT)
            write_all_registers(logger, request.segment);
        else
            write_register(logger, request);
    }
    return PJ_SUCCESS;
}

// Only queues the request, so the caller, often a thread that logs, doesn't write to the file
// itself. The logger is also the publisher that on_event() subscribed to, which keeps the requests
// of several loggers apart.
template <pjmedia_event_type TYPE>
pj_status_t post(ko_ts_logger* logger, const ko_ts_flush_request& request)
{
    pjmedia_event event;
    pjmedia_event_init(&event, TYPE, nullptr, logger);
    pjmedia_event_set_data<TYPE>(&event, request);
    return pjmedia_event_publish(nullptr, logger, &event, PJMEDIA_EVENT_PUBLISH_POST);
}

/// The owner goes on in the other half while this one is written.
void request_flush(ko_ts_logger* logger, ko_ts_event event, int32_t register_id)
{
    log_segment* const segment = logger->segment;
    // Without a file the half isn't taken away. It keeps its samples, and once it is full further
    // ones are refused.
    if (!logger->is_enabled || !segment)
        return;
    sample_register& source = logger->registers[event][register_id];
    const auto filled = fill_position::from_word(source.position);
    // One atomic step both takes the half and sends the owner to the other, empty one. The
    // returned word has the final count, including a sample added since the reading above.
    const auto taken = fill_position::from_word(source.position.exchange(filled.next_half().word()));
    post<PJMEDIA_EVENT_FLUSH_EVENT_BUFFER>(logger, {segment, event, register_id, source.pid, taken});
}

/// Everything that is kept goes into the current file, which is then closed.
void request_end_of_segment(ko_ts_logger* logger)
{
    // Whoever gets the pointer posts the end; a second caller finds null and does nothing. Halves
    // that fill up after this aren't posted until another segment is open.
    log_segment* const segment = logger->segment.exchange(nullptr);
    if (!segment)
        return;
    // The order matters: the second request closes the file, and samples handled after it would be
    // skipped.
    post<PJMEDIA_EVENT_FLUSH_EVENT_BUFFER>(logger, {segment, KO_TS_EVENT_COUNT, 0, 0, {}});
    post<PJMEDIA_EVENT_FLUSH_FIELD_STATS>(logger, {segment, KO_TS_EVENT_COUNT, 0, 0, {}});
}

// ---- making one ----

log_ids ids_of(const ko_ts_logger_config& config)
{
    log_ids ids;
    pj_strncpy_status(ids.uuid, sizeof ids.uuid, config.uuid);
    pj_strncpy_status(ids.participant_uuid, sizeof ids.participant_uuid, config.participant_uuid);
    ids.self_pid = static_cast<int16_t>(config.self_pid);  // 0xFFFF is none: -1
    ids.transaction_id = static_cast<int32_t>(config.relay_transaction_id);
    ids.connected_count = static_cast<int32_t>(config.connected_count);
    return ids;
}

pj_status_t make_directory(ko_ts_logger* logger, const char* parent)
{
    char name[SUBDIRECTORY_LENGTH + 1] = {};
    // A random name of six characters gives each logger its own directory, as the files inside
    // have the same names in each, starting with "segment_0".
    pj_create_random_string(name, SUBDIRECTORY_LENGTH);
    logger->directory = pj_str_util_path_join(logger->pool, parent, name);
    if (!logger->directory)
        return PJ_ENOMEM;
    // On a slow disk it is there before the files come.
    const pj_status_t status = pj_disk_run(LONGEST_WAIT_MS, [path = std::string(logger->directory)] {
        // Works on its own copy of the path, because the wait may have ended before this runs to
        // its end.
        return pj_directory_exists(path.c_str()) ? PJ_SUCCESS : pj_directory_create(path.c_str());
    });
    // Running out of time counts as success, so a slow disk delays a call by no more than the 100
    // ms; only a failure reported in time stops the creation.
    if (status != PJ_SUCCESS && status != PJ_ETIMEDOUT) {
        PJ_LOG(3, SENDER, "Failed to open ts_logger directory %s", logger->directory);
        return PJ_ENOTFOUND;
    }
    PJ_LOG(3, SENDER, "Created sub-directory for time-series logger %s", logger->directory);
    return PJ_SUCCESS;
}

}  // namespace

// Builds the parts in the order in which they need each other: directory, event, first file,
// subscription. The caller's pointer is set only when all have succeeded.
pj_status_t ko_ts_logger_create(pj_pool_t* pool, const ko_ts_logger_config& config, ko_ts_logger** out)
{
    if (!pool || !out || !config.directory[0])
        return pj_invalid_arg();
    auto* const logger = pj_pool_new<ko_ts_logger>(pool);
    if (!logger)
        return PJ_ENOMEM;
    logger->pool = pool;
    pj_strncpy_status(logger->call_id, sizeof logger->call_id, config.call_id);
    pj_create_random_string(logger->unique_participant_id, sizeof logger->unique_participant_id - 1);
    if (const pj_status_t status = make_directory(logger, config.directory))
        return status;
    if (const pj_status_t status = pj_event_create(pool, "ts_logger", false, false, &logger->closed))
        return status;
    if (const pj_status_t status = open_segment(logger, 0, ids_of(config)))
        return status;
    // Subscribing comes last because on_event() may run from then on and uses the event and the
    // segment.
    if (const pj_status_t status =
            pjmedia_event_subscribe_with_flag(nullptr, on_event, logger, logger, &logger->in_callback)) {
        // No callback will ever close this file, so it is closed here.
        close_segment(logger, logger->segment);
        return status;
    }
    PJ_LOG(3, SENDER, "Created time-series logger with UUID %s, self_PID: %d, transaction_id %u", config.uuid,
           config.self_pid, config.relay_transaction_id);
    *out = logger;
    return PJ_SUCCESS;
}

// Either changes the ids and the switch of the running log, or ends the segment and, if enabled,
// begins another. The second happens for a new segment and when a log that was off is turned on.
pj_status_t ko_ts_logger_update(ko_ts_logger* logger, const ko_ts_logger_config& config, bool is_new_segment)
{
    if (!logger)
        return pj_invalid_arg();
    PJ_LOG(3, SENDER, "TS logger updated: New UUID %s, self_PID: %d, is_new_segment: %d, enabled: %d", config.uuid,
           config.self_pid, is_new_segment, config.is_enabled);
    const bool begins = is_new_segment || (config.is_enabled && !logger->is_enabled);
    int32_t number = 0;
    {
        const std::lock_guard lock(logger->mutex);
        if (log_segment* const last = logger->last_segment) {
            number = last->number;
            // Reaches the file only if its header hasn't been written yet.
            if (!begins)
                last->ids = ids_of(config);
        }
    }
    if (!begins) {
        logger->is_enabled = config.is_enabled;
        return PJ_SUCCESS;
    }

    request_end_of_segment(logger);
    // Each register's first value in the new file must be kept, even if it repeats the last one of
    // the old file.
    for (auto& sources : logger->registers)
        for (sample_register& source : sources)
            source.last_value = INT32_MIN;
    // After segment 2 a new segment gets the number 3, while a log that is merely turned on again
    // uses 2 once more.
    const pj_status_t status =
        config.is_enabled ? open_segment(logger, number + is_new_segment, ids_of(config)) : PJ_SUCCESS;
    logger->is_enabled = config.is_enabled && status == PJ_SUCCESS;
    return status;
}

void ko_ts_logger_set_server_ts(ko_ts_logger* logger, const ko_server_time& time)
{
    const std::lock_guard lock(logger->mutex);
    // The first answer stays. A later one would move the origin, and times within one file would
    // no longer count from the same moment.
    if (logger->server_time_ms != 0)
        return;
    logger->server_time_ms = time.ms;
    logger->server_rtt_ms = time.rtt_ms;
    logger->origin = time.received.u64;
    PJ_LOG(3, SENDER, "Server TS %" PRIu64 ", RTT %d", time.ms, time.rtt_ms);
}

const char* ko_ts_logger_get_uuid(const ko_ts_logger* logger)
{
    return logger->call_id;
}

// ---- registers and samples ----

pj_status_t ko_ts_logger_register_event(ko_ts_logger* logger, ko_ts_event event, int32_t participant_id,
                                        int32_t* register_id)
{
    if (!register_id)
        return pj_invalid_arg();
    *register_id = -1;
    // Register 0 is valid for each event, so this call checks the event alone. A participant of -1
    // is allowed. After a refusal the caller holds -1, which logging and flushing ignore quietly.
    if (!logger || !is_register(event, 0) || participant_id < -1)
        return pj_invalid_arg();
    for (int32_t id = 0; id < SOURCES; id++) {
        sample_register& source = logger->registers[event][id];
        if (source.in_use.exchange(true))
            continue;
        // What the last owner left is still that one's.
        if (fill_position::from_word(source.position).count > 0)
            request_flush(logger, event, id);
        // Set only after the flush, whose request has to carry the previous owner's participant.
        source.pid = participant_id;
        source.last_value = INT32_MIN;
        *register_id = id;
        PJ_LOG(4, SENDER, "Assigned register_id %d to pid %d with event_id %d", id, participant_id, event);
        return PJ_SUCCESS;
    }
    PJ_LOG(1, SENDER, "No free register_id for event_id: %d, pid: %d, max_sources %d", event, participant_id, SOURCES);
    return PJ_EINVAL;
}

// Writes the sample into the slot behind the last one and then makes it count by raising the
// position. A register needs a single logging thread: two would write the same slot before either
// raises the position.
pj_status_t ko_ts_logger_log_event(ko_ts_logger* logger, ko_ts_event event, int32_t register_id, pj_timestamp time,
                                   int32_t value, bool ignore_duplicate)
{
    if (register_id == -1)
        return PJ_EIGNORED;
    if (!logger || !is_register(event, register_id))
        return pj_invalid_arg();
    // The counter gives its old value, so calls 0, 1000, 2000 and so on are traced.
    if (logger->log_calls.fetch_add(1, std::memory_order_relaxed) % LOG_CALLS_PER_TRACE == 0)
        PJ_LOG(3, SENDER, "Logging eventID: %d, reg_id: %d, val: %d, ignore_dupe: %d", event, register_id, value,
               ignore_duplicate);
    // Read once, so that the check and the subtraction below use the same origin even if the
    // server's time arrives in between.
    const pj_timestamp origin{logger->origin};
    // A sample older than the origin would have a negative time. Samples dropped here still give
    // success.
    if (!logger->is_enabled || !logger->is_accepting || time.u64 < origin.u64)
        return PJ_SUCCESS;

    sample_register& source = logger->registers[event][register_id];
    if (!source.in_use) {
        PJ_LOG(2, SENDER, "register_id %d has been released for event_id %d", register_id, event);
        return PJ_EIGNORED;
    }
    if (ignore_duplicate && value == source.last_value)
        return PJ_SUCCESS;

    // Kept as it was read, because the exchange below succeeds only if the position is still this
    // one.
    uint32_t word = source.position;
    const auto at = fill_position::from_word(word);
    if (at.count >= HALF_SIZE)  // there was no file to write it to
        return PJ_EINVAL;
    // Relaxed stores are enough: the exchange that raises the count follows them and publishes
    // both.
    source.halves[at.half].values[at.count].store(value, std::memory_order_relaxed);
    source.halves[at.half].times[at.count].store(pj_elapsed_msec(&origin, &time), std::memory_order_relaxed);
    // When the half was taken away meanwhile, this one sample is lost.
    if (!source.position.compare_exchange_strong(word, word + 1))
        return PJ_SUCCESS;
    // Set only for a sample that was kept, so a lost one doesn't cause its repetition to be
    // dropped as a duplicate.
    source.last_value = value;
    // With 19 samples before this one, the half now has its 20 and is handed over at once, leaving
    // the next sample an empty half.
    if (at.count + 1 == HALF_SIZE)
        request_flush(logger, event, register_id);
    return PJ_SUCCESS;
}

// Only gives the register back; no request is posted here and the position stays as it is.
void ko_ts_logger_flush_event(ko_ts_logger* logger, ko_ts_event event, int32_t register_id)
{
    if (register_id == -1)
        return;
    if (!logger || !is_register(event, register_id)) {
        pj_invalid_arg();
        return;
    }
    // What it holds is written with the segment, or when the next owner comes.
    if (logger->registers[event][register_id].in_use.exchange(false))
        PJ_LOG(4, SENDER, "Deregistered register_id %d from event_id %d", register_id, event);
}

// ---- the end ----

void ko_ts_logger_finish(ko_ts_logger* logger, uint32_t msec, char* directory, size_t size) PJ_UNCHECKED
{
    if (!logger) {
        pj_invalid_arg();
        return;
    }
    log_segment* const last = logger->segment;
    if (last) {
        // Must be set before the end is posted, as "ev_thread" may handle it immediately and would
        // otherwise not signal.
        logger->finishing = last;
        request_end_of_segment(logger);
        // Whether the wait succeeded isn't asked, because the steps below do whatever is still
        // undone.
        pj_event_timed_wait(logger->closed, msec);
    }
    logger->is_enabled = false;
    pjmedia_event_unsubscribe(nullptr, on_event, logger, logger);
    // A callback that began before the unsubscription may still be writing. Once none runs, this
    // thread alone uses the files.
    for (int32_t running = logger->in_callback; running != 0; running = logger->in_callback)
        pj_thread_sleep(1);

    // A request that found the queue of events full is lost.
    if (last && last->file) {
        // An open file means that its end wasn't handled, so the registers may still hold samples
        // for it.
        write_header_once(logger, last);
        write_all_registers(logger, last);
    }
    // Covers earlier segments too, whose end may have been lost in the same way.
    for (log_segment* segment = logger->last_segment; segment; segment = segment->previous)
        close_segment(logger, segment);
    pj_disk_run(msec, [] { return PJ_SUCCESS; });
    if (directory)
        pj_strncpy_status(directory, size, logger->directory);
}
