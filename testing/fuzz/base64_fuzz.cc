/// Base64 from anywhere.

#include <vector>

#include <pjlib-util/base64.h>

/// Decodes into a buffer that is just large enough.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    std::vector<char> text(data, data + size);
    const pj_str_t input = {text.data(), static_cast<int64_t>(size)};
    std::vector<uint8_t> output(size * 3 / 4);
    size_t length = output.size();
    pj_base64_decode(&input, output.data(), &length);
    return 0;
}
