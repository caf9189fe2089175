/// HKDF (RFC 5869) and HMAC with SHA-256, also while the process ends.

#include "hkdf.h"
#include "trace.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>
#include <vector>

#include <openssl/hmac.h>

#include <pj/time_limit.h>
#include <pjlib-util/wipe.h>

namespace {

constexpr size_t DIGEST_SIZE = 32;
constexpr size_t MAX_OUTPUT = 255 * DIGEST_SIZE;

using digest = std::array<uint8_t, DIGEST_SIZE>;

// The library cleans up when the process ends, while threads of the engine may still need it.
std::atomic<bool> library_ended = false;
std::atomic<int> library_users = 0;

void end_library_use()
{
    library_ended = true;
    const pj_time_limit limit{std::chrono::seconds(1)};
    while (library_users > 0 && limit.stretch().count() > 0)
        std::this_thread::yield();
}

/// Before there are threads: those that use the library for the first time at once may block each other for good.
bool start_library_use()
{
    uint8_t out[DIGEST_SIZE];
    // Exit handlers run last first, and the first use registers the library's own.
    return HMAC(EVP_sha256(), "", 0, out, 0, out, nullptr) && std::atexit(end_library_use) == 0;
}
const bool LIBRARY_STARTED = start_library_use();

/// Keeps the library, when there still is one.
class library_use {
public:
    library_use() { library_users++; }
    ~library_use() { library_users--; }
    library_use(const library_use&) = delete;
    library_use& operator=(const library_use&) = delete;

    explicit operator bool() const { return LIBRARY_STARTED && !library_ended; }
};

bool make_digest(std::span<const uint8_t> key, std::span<const uint8_t> message, std::span<uint8_t, DIGEST_SIZE> out)
{
    // Without a key the library would go on with the one it had last.
    const void* key_bytes = key.empty() ? "" : static_cast<const void*>(key.data());
    return HMAC(EVP_sha256(), key_bytes, static_cast<int>(key.size()), message.data(), message.size(), out.data(),
                nullptr) != nullptr;
}

}  // namespace

bool hmac_sha256(std::span<const uint8_t> key, std::span<const uint8_t> message, std::span<uint8_t, DIGEST_SIZE> out)
{
    const library_use library;
    return library && make_digest(key, message, out);
}

bool hkdf_sha256(std::span<const uint8_t> input, std::span<const uint8_t> info, std::span<const uint8_t> salt,
                 std::span<uint8_t> out)
{
    if (out.size() > MAX_OUTPUT)
        return false;
    const library_use library;
    if (!library)
        return false;

    digest pseudo_random_key;
    if (!make_digest(salt, input, pseudo_random_key)) {
        trace_output() << "Error computing hash for inputKeyMaterial." << std::endl;
        return false;
    }

    // Each block is made from the one before it, the info, and its number.
    digest block;
    std::vector<uint8_t> message(DIGEST_SIZE + info.size() + 1);
    std::copy(info.begin(), info.end(), message.begin() + DIGEST_SIZE);
    bool succeeded = true;
    for (size_t offset = 0; succeeded && offset < out.size(); offset += DIGEST_SIZE) {
        message.back()++;
        const std::span<const uint8_t> whole = message;
        succeeded = make_digest(pseudo_random_key, offset == 0 ? whole.subspan(DIGEST_SIZE) : whole, block);
        std::copy_n(block.begin(), std::min(DIGEST_SIZE, out.size() - offset), out.begin() + offset);
        std::copy(block.begin(), block.end(), message.begin());
    }
    if (!succeeded)
        trace_output() << "Error finish computing hash." << std::endl;

    pj_wipe(pseudo_random_key.data(), DIGEST_SIZE);
    pj_wipe(block.data(), DIGEST_SIZE);
    pj_wipe(message.data(), message.size());
    return succeeded;
}
