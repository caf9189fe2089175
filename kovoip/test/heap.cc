/// A module for the tests: what this process has taken from the heap and not given back.

#include <malloc.h>
#include <node_api.h>

static napi_value bytes_in_use(napi_env env, napi_callback_info)
{
    const struct mallinfo2 heap = mallinfo2();
    napi_value result = nullptr;
    napi_create_double(env, static_cast<double>(heap.uordblks + heap.hblkhd), &result);
    return result;
}

static napi_value init(napi_env env, napi_value exports)
{
    napi_value function = nullptr;
    napi_create_function(env, "bytesInUse", NAPI_AUTO_LENGTH, bytes_in_use, nullptr, &function);
    napi_set_named_property(env, exports, "bytesInUse", function);
    return exports;
}

NAPI_MODULE(heap, init)
