/// Passes log lines on to the file and to script.

#include "log_writer.h"

#include "binding_state.h"
#include "to_js.h"

// Hands each log line to the log file and to the channel for script, and drops it for both while
// script has no callback.
void binding_log_writer(int level, const char* text, int length)
{
    kovoip_binding_state& state = binding_state();
    if (!state.log.has_callback())
        return;
    state.log_file.write(text);
    state.log.post({level, std::string(text, length)});
}

void flush_log_lines(uv_async_t*)
{
    js_channel<log_line>& log = binding_state().log;
    // The size is read once, so lines logged during delivery wait for the next wake-up and can't
    // keep this loop going.
    log.deliver(log.size(), [&](const log_line& line) {
        const Nan::HandleScope scope;
        v8::Local<v8::Value> arguments[] = {Nan::New(line.level), string_to_js(line.text.c_str())};
        log.call(2, arguments);
    });
}
