/// The client's own allocation in a large group call. It runs some sixty times a second there.

#include "../src/video_allocation.h"
#include "testing/bench/bench.h"

// Measures one whole round of the sharing for a made-up call of 32: first the reservation for the
// voices, then the choice of the picture rates that builds on it. Both outputs are fresh in each
// run, so no run leans on the one before.
BENCH(sharing_bandwidth)
{
    constexpr double RUNS_PER_SECOND = 60;
    sfu_participants all;
    all.self_pid = 1;
    all.count = 32;
    for (size_t i = 0; i < all.count; i++) {
        sfu_participant& participant = all.list[i];
        participant.pid = static_cast<uint16_t>(i + 1);
        participant.uplink_kbps = static_cast<uint32_t>(500 + i * 37 % 1000);
        participant.downlink_kbps = static_cast<uint32_t>(1000 + i * 331 % 4000);
    }
    sfu_allocation_params params;
    params.video_bwa_params.simulcast_enabled = true;
    const double each = bench_nanoseconds(
        [&] {
            sfu_audio_reservations audio;
            ko_trov_sfu_reserve_audio_bandwidth(all, params, {}, &audio);
            sfu_allocation out;
            ko_allocate_vid_encode_bitrate(
                {.participants = all, .audio = audio, .params = params, .is_simulcast_allowed = true}, &out);
            bench_keep(out);
        },
        10'000);
    // At 100,000 nanoseconds a run, sixty runs take 6 ms of each second, which comes out as 0.6
    // percent.
    bench_report("sharing out the bandwidth of 32, share of a core", each * RUNS_PER_SECOND / 1e7, bench_at_most, 1,
                 "%");
}
