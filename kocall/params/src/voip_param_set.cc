/// Reads the parameter sets of the service, plain and compressed.

#include <ko/voip_param_set.h>

#include <string>

#include <zlib.h>

#include <ko/voip_params.h>
#include <pj/log.h>
#include <pj/pool.h>
#include <pj/status.h>

#include "voip_param_fill.h"
#include "voip_param_reader.h"

namespace {

// Turns a parameter set, JSON text that may come compressed, into a filled record. The compressed
// entry point inflates the bytes into a string and hands it to the text entry point, so both ways
// share one parse and one fill. The size that an entry point was given goes into the record before
// the steps that can fail, so it stands there after an error too.
constexpr char SENDER[] = "ko_voip_params_internal";

/// Nobody sends longer sets, and a few compressed bytes could otherwise fill the memory.
constexpr size_t MAX_INFLATED_SIZE = 16383;

pj_status_t inflate_set(const void* data, size_t size, std::string* text)
{
    constexpr int ZLIB_OR_GZIP_HEADER = 32;

    z_stream stream{};
    int result = inflateInit2(&stream, MAX_WBITS + ZLIB_OR_GZIP_HEADER);
    if (result == Z_OK) {
        text->resize(MAX_INFLATED_SIZE);
        stream.next_in = static_cast<Bytef*>(const_cast<void*>(data));
        stream.avail_in = static_cast<uInt>(size);
        stream.next_out = reinterpret_cast<Bytef*>(text->data());
        stream.avail_out = static_cast<uInt>(text->size());
        // The buffer is the limit: a set that inflates to more than 16383 bytes stops short of
        // Z_STREAM_END and is refused whole, as cut-off input is.
        result = inflate(&stream, Z_FINISH);
        // Without this cut the parser would also get the zeros that fill the rest of the buffer.
        text->resize(stream.total_out);
        inflateEnd(&stream);
    }
    if (result == Z_STREAM_END)
        return PJ_SUCCESS;
    PJ_LOG(1, SENDER, "Voip parameter uncompressing error, err code = %d", result);
    return PJ_EINVAL;
}

}  // namespace

pj_status_t voip_params_read_text(pj_pool_t* pool, std::string_view text, ko_voip_params* params)
{
    if (!pool || !params)
        return pj_invalid_arg();

    params->text_size = static_cast<int32_t>(text.size());
    voip_param_deserializer set;
    if (!set.parse(pool->factory, text)) {
        PJ_LOG(1, SENDER, "Failed to parse voip parameters !!!");
        return PJ_EINVAL;
    }
    fill_voip_params(pool, set, params);
    return PJ_SUCCESS;
}

pj_status_t voip_params_read_compressed(pj_pool_t* pool, const void* data, size_t size, ko_voip_params* params)
{
    if (!pool || !params)
        return pj_invalid_arg();

    params->compressed_size = static_cast<int32_t>(size);
    std::string text;
    const pj_status_t status = inflate_set(data, size, &text);
    return status == PJ_SUCCESS ? voip_params_read_text(pool, text, params) : status;
}
