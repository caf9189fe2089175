/// Parameter sets, plain and compressed.

#include <ko/voip_param_set.h>

#include <memory>
#include <string>

#include <gtest/gtest.h>
#include <zlib.h>

#include <ko/voip_params.h>
#include <pj/status.h>
#include <testing/test_pool.h>

namespace {

// Added to the window bits that deflateInit2 gets: zlib takes MAX_WBITS (15) as a request for a
// zlib header, and 15 + 16 = 31 as one for gzip.
enum header_type { ZLIB = 0, GZIP = 16 };

std::string compressed(std::string text, header_type header = ZLIB)
{
    // The spare 100 bytes hold header and trailer even when the text hardly shrinks, so that a
    // single deflate call with Z_FINISH can reach Z_STREAM_END.
    std::string data(text.size() + 100, 0);
    z_stream stream{};
    deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, MAX_WBITS + header, MAX_MEM_LEVEL, Z_DEFAULT_STRATEGY);
    stream.next_in = reinterpret_cast<Bytef*>(text.data());
    stream.avail_in = static_cast<uInt>(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(data.data());
    stream.avail_out = static_cast<uInt>(data.size());
    EXPECT_EQ(deflate(&stream, Z_FINISH), Z_STREAM_END);
    data.resize(stream.total_out);
    deflateEnd(&stream);
    return data;
}

/// A set of this size.
std::string padded_set(size_t size)
{
    // These are 20 characters, so a size below 20 would make the subtraction wrap around. The
    // first 19 lack just the last brace, which is the case "half a text".
    const std::string set = R"({"rc": {"fpp": "2"}})";
    return set + std::string(size - set.size(), ' ');
}

TEST(VoipParamSet, ReadsTextsAndCompressedTexts)
{
    const test_pool pool;
    std::string damaged = compressed(padded_set(100));
    // The last byte belongs to the checksum behind the zlib data, so the text still unpacks and
    // only the comparison of checksums can tell the damage.
    damaged.back() ^= 1;

    struct {
        const char* what;
        std::string data;
        bool is_compressed;
        pj_status_t status;
        int32_t text_size;
    } const cases[] = {
        {"text", padded_set(40), false, PJ_SUCCESS, 40},
        {"no text", "", false, PJ_EINVAL, 0},
        {"half a text", padded_set(40).substr(0, 19), false, PJ_EINVAL, 19},
        {"too deep", std::string(100'000, '['), false, PJ_EINVAL, 100'000},
        {"zlib", compressed(padded_set(16'383)), true, PJ_SUCCESS, 16'383},
        {"gzip", compressed(padded_set(40), GZIP), true, PJ_SUCCESS, 40},
        {"too long", compressed(padded_set(16'384)), true, PJ_EINVAL, 0},
        {"cut short", compressed(padded_set(40)).substr(0, 20), true, PJ_EINVAL, 0},
        {"damaged", damaged, true, PJ_EINVAL, 0},
        {"not compressed", padded_set(40), true, PJ_EINVAL, 0},
        {"no data", "", true, PJ_EINVAL, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const auto params = std::make_unique<ko_voip_params>();
        // Read from a fresh object before the call: a refused text has to leave the default as it
        // was.
        const int8_t frames_by_default = params->media.rc.frames_per_packet;
        const pj_status_t status = c.is_compressed
                                       ? voip_params_read_compressed(pool, c.data.data(), c.data.size(), params.get())
                                       : voip_params_read_text(pool, c.data, params.get());
        EXPECT_EQ(status, c.status);
        EXPECT_EQ(params->text_size, c.text_size);
        // The size of compressed input is kept even when that input is refused, while text_size is
        // then 0.
        EXPECT_EQ(params->compressed_size, c.is_compressed ? static_cast<int32_t>(c.data.size()) : 0);
        EXPECT_EQ(params->media.rc.frames_per_packet, status == PJ_SUCCESS ? 2 : frames_by_default);
    }
}

}  // namespace
