/// Writes log lines to the file, and passes them on to script.

#include "log_writer.h"

#include "binding_state.h"
#include "to_js.h"
#include "trace.h"

#include <fcntl.h>
#include <unistd.h>

namespace {

/// It has the addresses of both sides: only this user may read it.
void open_log_file(kovoip_binding_state& state, std::ios::openmode mode)
{
    if (const int file = open(state.log_path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600); file >= 0)
        close(file);
    state.log_file.clear();
    state.log_file.open(state.log_path, mode);
}

}  // namespace

void binding_log_writer(int level, const char* text, int length)
{
    kovoip_binding_state& state = binding_state();
    if (!state.log.has_callback())
        return;
    {
        std::lock_guard lock(state.log_file_mutex);
        if (!state.log_file.is_open()) {
            trace_output() << "Open voip log file " << std::endl;
            open_log_file(state, std::ios::app);
        }
        // The line has its own end already: lines stand apart in the file.
        state.log_file << text << std::endl;
    }
    state.log.post({level, std::string(text, length)});
}

void flush_log_lines(uv_async_t*)
{
    js_channel<log_line>& log = binding_state().log;
    log.deliver(log.size(), [&](const log_line& line) {
        const Nan::HandleScope scope;
        v8::Local<v8::Value> arguments[] = {Nan::New(line.level), string_to_js(line.text.c_str())};
        log.call(2, arguments);
    });
}

void set_log_file_path(std::string path)
{
    kovoip_binding_state& state = binding_state();
    std::lock_guard lock(state.log_file_mutex);
    state.log_path = std::move(path);
}

void restart_log_file()
{
    trace_output() << "Clean up voip log file " << std::endl;
    kovoip_binding_state& state = binding_state();
    std::lock_guard lock(state.log_file_mutex);
    state.log_file.close();
    open_log_file(state, std::ios::trunc);
}
