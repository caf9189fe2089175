#pragma once

/// What an estimator tells the time-series logger of its call: each value at most once a second, but for turning
/// points.

#include <span>

#include <pjmedia/ts_logger.h>

class tfrc_time_series {
public:
    void attach(ko_ts_logger* logger, int32_t participant_id);
    void log(ko_ts_event event, int32_t value, const pj_timestamp& now);
    /// Gives the registers back; nothing is logged any more.
    void flush();

private:
    struct series {
        ko_ts_event event;
        bool drops_repeated = false;
        int32_t register_id = -1;
        pj_timestamp last_time = {};
    };
    ko_ts_logger* logger_ = nullptr;
    series series_[10] = {
        {KO_TS_SBWE_KBPS, true},      {KO_TS_SBWE_TURNING_POINT, true}, {KO_TS_SBWE_ML_PLR},
        {KO_TS_SBWE_ML_RTT},          {KO_TS_SBWE_ML_REMB_KBPS},        {KO_TS_SBWE_ML_KBPS},
        {KO_TS_SBWE_ML_PLR_TYPE},     {KO_TS_SBWE_ML_AUDIO_RTT},        {KO_TS_SBWE_ML_AUDIO_JITTER},
        {KO_TS_SBWE_ML_VIDEO_JITTER},
    };
};
