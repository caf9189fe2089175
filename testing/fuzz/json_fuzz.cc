#include <vector>

#include <pjlib-util/json.h>

#include "testing/test_pool.h"

/// Whatever the reader accepts, the writer must be able to write.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    test_pool pool;
    std::vector<char> text(data, data + size);
    if (const pj_json_elem* root = pj_json_parse(pool, text.data(), &size, nullptr))
        pj_json_writef(
            root, [](const char*, size_t, void*) -> pj_status_t { return 0; }, nullptr);
    return 0;
}
