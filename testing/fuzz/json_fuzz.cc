/// JSON texts.

#include <cstdlib>
#include <string>
#include <vector>

#include <pjlib-util/json.h>

#include "testing/test_pool.h"

/// Whatever the reader accepts, the writer writes as a text that the reader accepts again.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    test_pool pool;
    std::vector<char> text(data, data + size);
    const pj_json_elem* root = pj_json_parse(pool, text.data(), &size, nullptr);
    if (!root)
        return 0;

    std::string written;
    const auto append = [](const char* piece, size_t length, void* user_data) -> pj_status_t {
        static_cast<std::string*>(user_data)->append(piece, length);
        return PJ_SUCCESS;
    };
    pj_json_writef(root, append, &written);
    size = written.size();
    if (!pj_json_parse(pool, written.data(), &size, nullptr) || size != 0)
        std::abort();
    return 0;
}
