/// A module for the tests: windows in the host's process, each with a script of its own.

#include <node.h>

/// show(script): the window is gone again as soon as the script has run.
static void show(const v8::FunctionCallbackInfo<v8::Value>& info)
{
    v8::Isolate* isolate = info.GetIsolate();
    const v8::HandleScope scope(isolate);
    const v8::String::Utf8Value script(isolate, info[0]);
    auto* platform = node::GetMultiIsolatePlatform(node::GetCurrentEnvironment(isolate->GetCurrentContext()));
    node::IsolateData* data = node::CreateIsolateData(isolate, node::GetCurrentEventLoop(isolate), platform);
    const v8::Local<v8::Context> context = node::NewContext(isolate);
    const v8::Context::Scope context_scope(context);
    node::Environment* window =
        node::CreateEnvironment(data, context, {"window"}, {}, node::EnvironmentFlags::kNoFlags);
    node::LoadEnvironment(window, *script);
    node::FreeEnvironment(window);
    node::FreeIsolateData(data);
}

NODE_MODULE_INIT()
{
    NODE_SET_METHOD(exports, "show", show);
}
