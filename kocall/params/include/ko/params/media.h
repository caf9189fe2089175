/*
 * Joins the records that media code needs into one, all held by value. Filling first writes the
 * single fields, then brings dependent ones in line and bounds some numbers, and reads the two
 * lists of rules last.
 */
#pragma once

#include <ko/params/aec.h>
#include <ko/params/agc.h>
#include <ko/params/aqs.h>
#include <ko/params/audio_level_history.h>
#include <ko/params/bwe.h>
#include <ko/params/decode.h>
#include <ko/params/dyn_rules.h>
#include <ko/params/encode.h>
#include <ko/params/fields.h>
#include <ko/params/history_storage.h>
#include <ko/params/init_bwe.h>
#include <ko/params/ns.h>
#include <ko/params/rc.h>
#include <ko/params/rtcp.h>
#include <ko/params/sfu.h>
#include <ko/params/tp.h>
#include <ko/params/traffic_shaper.h>
#include <ko/params/transport_splitter.h>
#include <ko/params/transport_srtp.h>
#include <ko/params/vid_driver.h>
#include <ko/params/vid_rc.h>

/// What media code reads.
struct ko_media_params {
    ko_audio_decode_params decode;
    ko_audio_encode_params encode;
    ko_vid_rc_params vid_rc;
    // Room for the largest number of rules lies inside the record, which keeps it trivially
    // copyable but makes it large.
    vid_rc_dyn_rule vid_rc_dyn[KO_MAX_VID_RC_DYN_RULES];
    // Entries from this place on are not in use. A longer list is cut to 128 rules, which a
    // uint8_t still holds.
    uint8_t vid_rc_dyn_count = 0;
    ko_rc_params rc;
    rc_dyn_rule rc_dyn[KO_MAX_RC_DYN_RULES];
    uint8_t rc_dyn_count = 0;
    ko_sfu_params sfu;
    ko_transport_params tp;
    ko_vid_driver_params vid_driver;
    ko_history_storage_params history_storage;
    ko_bwe_params bwe;
    ko_traffic_shaper_params traffic_shaper;
    ko_transport_splitter_params transport_splitter;
    ko_transport_srtp_params transport_srtp;
    ko_init_bwe_params init_bwe;
    ko_aec_params aec;
    ko_ns_params ns;
    ko_agc_params agc;
    ko_rtcp_params rtcp;
    ko_audio_level_history_params audio_level_history_param;
    ko_aqs_params aqs_config;

    // The audio devices of a call; -1: the default one. No key sets them.
    int32_t capture_dev_id = -1;
    int32_t playback_dev_id = -1;
#include <ko/params/media.def>
};
