/// What converting a picture costs.

#include <vector>

#include <libyuv.h>

#include <pj/pool.h>
#include <pjmedia/converter.h>

#include "testing/bench/bench.h"

/// What a camera's picture costs on its way to the encoder, beside the bare routines.
BENCH(picture_conversion)
{
    constexpr int WIDTH = 1280, HEIGHT = 720, SMALL_WIDTH = 640, SMALL_HEIGHT = 360;
    constexpr int64_t ROUNDS = 10;
    constexpr int RUNS = 100;  // short ones: some are not disturbed by the rest of the machine
    pj_caching_pool factory;
    pj_caching_pool_init(&factory, PJ_POOL_POLICY_MALLOC, 0);
    pj_pool_t* pool = pj_pool_create(&factory, "bench", 4096, 4096);
    pjmedia_video_format_mgr* formats = nullptr;
    pjmedia_converter_mgr* converters = nullptr;
    pjmedia_video_format_mgr_create(pool, 64, 0, &formats);
    pjmedia_converter_mgr_create(pool, &converters);

    pjmedia_conversion_param param;
    pjmedia_format_init_video(&param.src, PJMEDIA_FORMAT_YUY2, WIDTH, HEIGHT, 30, 1);
    pjmedia_format_init_video(&param.dst, PJMEDIA_FORMAT_I420, SMALL_WIDTH, SMALL_HEIGHT, 30, 1);
    // The same filter as in the bare scaling below; with another one the two times could not be
    // compared.
    param.filter_mode = libyuv::kFilterBilinear;
    pjmedia_converter* converter = nullptr;
    pjmedia_converter_create(converters, pool, &param, &converter);

    // YUY2 takes 2 bytes a pixel and I420 one and a half: 1,843,200 bytes for the camera's
    // picture, 345,600 for the small one.
    std::vector<uint8_t> camera(WIDTH * HEIGHT * 2, 100), encoder(SMALL_WIDTH * SMALL_HEIGHT * 3 / 2);
    pjmedia_frame src, dst;
    src.buf = camera.data();
    src.size = camera.size();
    dst.buf = encoder.data();
    dst.capacity = encoder.size();
    const double ours = bench_nanoseconds([&] { pjmedia_converter_convert(converter, &src, &dst); }, ROUNDS, RUNS);

    std::vector<uint8_t> planar(WIDTH * HEIGHT * 3 / 2);
    // The planes lie one after the other. The two for colour have half the width and half the
    // height, so U begins at byte 921,600 and V 230,400 bytes later.
    uint8_t *y = planar.data(), *u = y + WIDTH * HEIGHT, *v = u + WIDTH * HEIGHT / 4;
    uint8_t *small_y = encoder.data(), *small_u = small_y + SMALL_WIDTH * SMALL_HEIGHT,
            *small_v = small_u + SMALL_WIDTH * SMALL_HEIGHT / 4;
    // Does the work in two passes, first to I420 at full size and then down to the small size, and
    // writes into the same buffer as the converter, whose time has been taken by then.
    const auto bare = [&] {
        libyuv::YUY2ToI420(camera.data(), WIDTH * 2, y, WIDTH, u, WIDTH / 2, v, WIDTH / 2, WIDTH, HEIGHT);
        libyuv::I420Scale(y, WIDTH, u, WIDTH / 2, v, WIDTH / 2, WIDTH, HEIGHT, small_y, SMALL_WIDTH, small_u,
                          SMALL_WIDTH / 2, small_v, SMALL_WIDTH / 2, SMALL_WIDTH, SMALL_HEIGHT,
                          libyuv::kFilterBilinear);
    };
    // The limit is relative, so it moves with the speed of the machine: if the bare routines take
    // 500 us, the converter may take 550. Both are measured with the same rounds and runs, and
    // dividing by 1000 turns nanoseconds into microseconds.
    bench_report("1280 x 720 YUY2 to 640 x 360 I420", ours / 1000, bench_at_most,
                 1.1 * bench_nanoseconds(bare, ROUNDS, RUNS) / 1000, "us");

    pj_pool_release(pool);
    pj_caching_pool_destroy(&factory);
}
