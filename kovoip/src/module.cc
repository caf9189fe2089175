/// The functions that script sees, and the start of the add-on.

#include <node.h>

#include "api_task.h"
#include "binding_state.h"
#include "js_api.h"

static void set_function(v8::Local<v8::Object> exports, const char* name, Nan::FunctionCallback handler)
{
    const v8::Local<v8::Function> function = Nan::GetFunction(Nan::New<v8::FunctionTemplate>(handler)).ToLocalChecked();
    Nan::Set(exports, Nan::New(name).ToLocalChecked(), function);
}

static constexpr std::chrono::seconds LONGEST_WAIT_FOR_DISK{1};

static void binding_at_exit(void*)
{
    leave_script();
    binding_state().log_file.finish(LONGEST_WAIT_FOR_DISK);
}

static void binding_module_init(v8::Local<v8::Object> exports, v8::Local<v8::Value>, v8::Local<v8::Context>, void*)
{
    // A worker's memory and event loop go while the engine's threads still use them.
    if (Nan::GetCurrentEventLoop() != uv_default_loop())
        return Nan::ThrowError("The calling engine can only be loaded on the main thread");

#define KOVOIP_FUNCTION(name, handler) set_function(exports, #name, js_api::handler);
#include "exports.def"
#undef KOVOIP_FUNCTION
    node::AtExit(node::GetCurrentEnvironment(Nan::GetCurrentContext()), binding_at_exit, nullptr);
}

static node::node_module module_record = {NODE_MODULE_VERSION, 0,         nullptr, __FILE__, nullptr,
                                          binding_module_init, "binding", nullptr, nullptr};

static void register_binding()
{
    node_module_register(&module_record);
}

// The host finds the module through this: the loader runs it with the other initialisers of the file.
extern "C" {
[[gnu::visibility("default"), gnu::used, gnu::section(".init_array")]] void (*_register_binding_)() = register_binding;
}

// For every load after the first: then the host finds no registration.
extern "C" NODE_MODULE_EXPORT void NODE_MODULE_INITIALIZER(v8::Local<v8::Object> exports, v8::Local<v8::Value> module,
                                                           v8::Local<v8::Context> context)
{
    binding_module_init(exports, module, context, nullptr);
}
