#pragma once

/// Shares the bandwidth of a group call among the streams of its participants.

struct ko_trov_sfu_bitrate_controller;

/// The server has just taken over the sharing: the time after which this client does it again begins anew.
void ko_trov_sfu_bitrate_controller_reset_server_clock(ko_trov_sfu_bitrate_controller* controller);
