#include <memory>

#include <ko/voip_param_set.h>
#include <ko/voip_params.h>
#include <pj/log.h>

#include "testing/test_pool.h"

/// Any bytes may come as a parameter set, plain or compressed.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_log_func([](int, const char*, int) {});
    const test_pool pool;
    const auto params = std::make_unique<ko_voip_params>();
    voip_params_read_text(pool, {reinterpret_cast<const char*>(data), size}, params.get());
    voip_params_read_compressed(pool, data, size, params.get());
    return 0;
}
