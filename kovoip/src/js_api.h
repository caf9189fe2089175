#pragma once

/// The functions that script calls. Each runs on the JavaScript thread, and none throws.

#include <nan.h>

using js_call_info = Nan::FunctionCallbackInfo<v8::Value>;

namespace js_api {

#define KOVOIP_FUNCTION(name, handler) void handler(const js_call_info& info);
#include "exports.def"
#undef KOVOIP_FUNCTION

}  // namespace js_api
