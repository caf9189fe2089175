/// What script is told at once. The engine guards its own data.

#include <memory>

#include <ko/call_events.h>

#include "binding_state.h"
#include "from_js.h"
#include "js_api.h"
#include "to_js.h"
#include "trace.h"

void js_api::get_call_info(const js_call_info& info)
{
    const function_trace_scope trace("get_call_info");
    // Without a call it still tells what there is: a call that waits, or nothing at all.
    const auto call_info = std::make_unique<ko_call_info>();
    ko_call_get_call_info_at_once(call_info.get());
    info.GetReturnValue().Set(call_info_to_js(*call_info));
}

void js_api::event_to_str(const js_call_info& info)
{
    info.GetReturnValue().Set(string_to_js(ko_call_event_name(to_uint32(info[0]))));
}

void js_api::debug_get_statistic_string(const js_call_info& info)
{
    char text[2048] = {};
    ko_call_get_overall_stats(text, sizeof text);
    info.GetReturnValue().Set(string_to_js(text));
}

void js_api::set_log_path(const js_call_info& info)
{
    binding_state().log_file.set_path(convert_to_std_string(info[0]));
}
