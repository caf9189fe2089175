/// What mixing costs.

#include <vector>

#include <pj/log.h>
#include <pj/pool.h>
#include <pjmedia/conference.h>
#include <pjmedia/port.h>

#include "testing/bench/bench.h"

/// One frame of a large group call in which everybody speaks.
BENCH(conference_mix)
{
    // 16,000 / 50 gives 320 samples, the 20 ms that FRAME_NANOSECONDS stands for; the three have
    // to change together.
    constexpr uint32_t CLOCK_RATE = 16000;
    constexpr uint32_t SAMPLES = CLOCK_RATE / 50;
    constexpr double FRAME_NANOSECONDS = 20e6;
    const int32_t level_before = pj_log_get_level();
    pj_log_set_level(3);
    pj_caching_pool factory;
    pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
    pj_pool_t* pool = pj_pool_create(&factory, "bench", 4096, 4096);
    pjmedia_conf* conf = nullptr;
    // The 34 ports hold the 32 streams beside the sound slot, and max_streams equals the number of
    // streams, so that the limit leaves no speaker out.
    pjmedia_conf_create(pool, 34, CLOCK_RATE, 1, SAMPLES, 16, PJMEDIA_CONF_NO_DEVICE | PJMEDIA_CONF_DIRECT_CAPTURE,
                        {.max_streams = 32}, &conf);

    // Sized once and not grown afterwards, because the bridge is given the address of each port.
    std::vector<pjmedia_port> streams(32);
    for (pjmedia_port& stream : streams) {
        const pj_str_t name = pj_str_of("stream");
        pjmedia_port_info_init(&stream.info, &name, 0, CLOCK_RATE, 1, 16, SAMPLES);
        stream.get_frame = [](pjmedia_port*, pjmedia_frame* frame) {
            frame->type = PJMEDIA_FRAME_AUDIO;
            auto* samples = static_cast<int16_t*>(frame->buf);
            // A ramp up to 319 * 100 = 31,900, which still fits 16 bits, so no stream is silent.
            for (uint32_t i = 0; i < SAMPLES; i++)
                samples[i] = static_cast<int16_t>(i * 100);
            return PJ_SUCCESS;
        };
        int32_t slot = 0;
        pjmedia_conf_add_port(conf, pool, &stream, nullptr, &slot);
        pjmedia_conf_connect_port(conf, slot, PJMEDIA_CONF_SOUND_SLOT, 0);
    }

    int16_t played[SAMPLES];
    const auto mix = [&] {
        pjmedia_frame frame;
        frame.buf = played;
        frame.capacity = sizeof played;
        // No device drives the bridge here, so pulling one frame from the master port is what
        // makes it fetch and mix the streams.
        pjmedia_port_get_frame(pjmedia_conf_get_master_port(conf), &frame);
        bench_keep(played[0]);
    };
    // The limit is a hundredth of the frame's duration: 200,000 ns for 20 ms.
    bench_report("mixing a frame of 20 ms of 32 who all speak", bench_nanoseconds(mix, 10'000), bench_at_most,
                 FRAME_NANOSECONDS / 100, "ns");
    // The bridge goes before the pool that it was made from, and the pool before its factory.
    pjmedia_conf_destroy(conf);
    pj_pool_release(pool);
    pj_caching_pool_destroy(&factory);
    pj_log_set_level(level_before);
}
