#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include <pj/pool.h>
#include <pj/random.h>
#include <pj/status.h>

namespace {

/// Number of forks that led to this process.
std::atomic<uint32_t> fork_count{0};

/// Random words of one thread: one system call for many.
struct random_words {
    uint32_t words[64] = {};
    size_t used = std::size(words);
    uint32_t forks = 0;

    uint32_t next()
    {
        // A child process must not hand out what its parent hands out too.
        const uint32_t forks_now = fork_count.load(std::memory_order_relaxed);
        if (used == std::size(words) || forks != forks_now) {
            // Numbers that could be guessed would be worse than no process.
            if (getentropy(words, sizeof words) != 0)
                std::abort();
            used = 0;
            forks = forks_now;
        }
        return words[used++];
    }
};

uint32_t random_word()
{
    [[maybe_unused]] static const int watch_forks = pthread_atfork(nullptr, nullptr, [] { ++fork_count; });
    thread_local random_words source;
    return source.next();
}

}  // namespace

void pj_srand(uint32_t) {}

uint32_t pj_rand()
{
    return random_word() >> 1;
}

void pj_generate_unique_string(pj_str_t* str)
{
    if (!str || !str->ptr) {
        pj_invalid_arg();
        return;
    }

    // A random (version 4) id in the order in which such ids are written.
    uint8_t id[16];
    for (size_t i = 0; i < sizeof id; i += 4) {
        const uint32_t word = random_word();
        std::memcpy(id + i, &word, 4);
    }
    id[6] = static_cast<uint8_t>((id[6] & 0x0F) | 0x40);
    id[8] = static_cast<uint8_t>((id[8] & 0x3F) | 0x80);

    char* out = str->ptr;
    for (const uint8_t byte : id) {
        *out++ = "0123456789abcdef"[byte >> 4];
        *out++ = "0123456789abcdef"[byte & 15];
    }
    str->slen = 2 * sizeof id;
}

void pj_create_unique_string(pj_pool_t* pool, pj_str_t* str)
{
    *str = {static_cast<char*>(pj_pool_alloc(pool, 32)), 0};
    if (str->ptr)
        pj_generate_unique_string(str);
}
