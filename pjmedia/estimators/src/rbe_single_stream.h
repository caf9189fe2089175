#pragma once

/// Estimates what the path from a peer gives: by how the delay of each of its streams changes, with one rate control
/// for all of them. The owner serialises its use.

#include <map>
#include <optional>

#include <pjmedia/bitrate_window.h>

#include "aimd_rate_control.h"
#include "packet_groups.h"

struct rbe_options {
    bool reset_forgets_rate = false;     ///< also when no stream is left
    bool reset_keeps_detectors = false;  ///< only the grouping of packets begins anew
    bool combines_streams = false;       ///< one judgement from all streams, in place of the worst
    bool new_stream_forgets_rate = false;
};

class rbe_single_stream {
public:
    /// `sampling_frequency` is that of the timestamps, in Hz.
    rbe_single_stream(uint32_t sampling_frequency, const rbe_options& options);
    /// The one that is in use: some others can't be.
    uint32_t sampling_frequency() const { return sampling_frequency_; }

    /// A packet of `size` bytes of payload. Times are in ms: when it came, and now.
    void add_packet(uint32_t ssrc, uint32_t timestamp, uint32_t size, bool is_audio, int64_t arrival_ms,
                    int64_t now_ms);
    void remove_stream(uint32_t ssrc) { streams_.erase(ssrc); }
    /// Does what is due.
    void process(int64_t now_ms);
    int64_t time_until_next_process(int64_t now_ms) const;

    /// In bits per second.
    std::optional<uint32_t> latest_estimate() const;
    void set_estimate(uint32_t bitrate, int64_t now_ms) { rate_control_.set_estimate(bitrate, now_ms); }
    bool set_min_max(uint32_t min, uint32_t max) { return rate_control_.set_min_max(min, max); }
    void set_rtt(int64_t rtt_ms) { rate_control_.set_rtt(rtt_ms); }
    void reset();
    void reset_timestamps();
    /// None for a stream that isn't there.
    std::optional<bwe_usage> state_of(uint32_t ssrc) const;

private:
    struct stream {
        int64_t last_packet_ms = -1;
        inter_arrival groups;
        overuse_estimator estimator;
        overuse_detector detector;
        double delay_ms = 0;        ///< against the first group
        double free_delay_ms = 0;   ///< when the path is free
        double full_delay_ms = 0;   ///< when a queue was found last
        double least_delay_ms = 0;  ///< since then
    };
    void measure_incoming(uint32_t size, int64_t now_ms);
    void update_estimate(int64_t now_ms);
    aimd_input judge_together(int64_t now_ms);
    void follow_queue(stream* from, double arrived_ms, double sent_ms);
    bool finds_lasting_queue();
    void remove_silent_streams(int64_t now_ms);

    uint32_t sampling_frequency_;
    rbe_options options_;
    std::map<uint32_t, stream> streams_;  ///< by SSRC
    bitrate_window incoming_;
    bool had_incoming_rate_ = false;
    aimd_rate_control rate_control_;
    overuse_detector combined_detector_;
    int32_t late_groups_ = 0;       ///< in a row, of all streams; below 0 while a queue is given time to empty
    int32_t times_no_shorter_ = 0;  ///< how often in a row a queue got no shorter in that time
    int64_t last_process_ms_ = -1;
    int64_t process_interval_ms_ = 160;
};
