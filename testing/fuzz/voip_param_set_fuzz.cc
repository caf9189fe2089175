/// Parameter sets of the service.

#include <memory>
#include <span>
#include <string>

#include <ko/voip_param_registry.h>
#include <ko/voip_param_set.h>
#include <ko/voip_params.h>
#include <pj/log.h>

#include "testing/test_pool.h"

namespace {

/// A set in which every parameter has this text: broken input by itself hardly ever hits on a key.
std::string set_with_all_keys(const std::string& text)
{
    const auto members = [&](std::span<const voip_param_descriptor> fields) {
        std::string result;
        for (const voip_param_descriptor& field : fields)
            result += std::string("\"") + field.key + "\": \"" + text + "\", ";
        return result;
    };
    const voip_param_registry& registry = *get_voip_param_registry();
    const std::string rc = members(registry.rc);
    const std::string vid_rc = members(registry.vid_rc);
    std::string set = "{\"rc_dyn\": [{" + members(registry.rc_conditions) + rc + "}], \"vid_rc_dyn\": [{" +
                      members(registry.vid_rc_conditions) + vid_rc + "}], \"rc\": {" + rc + "}, \"vid_rc\": {" + vid_rc;
    std::string section;
    for (const voip_param_descriptor& field : registry.main) {
        if (section != field.section) {
            section = field.section;
            set += "}, \"" + section + "\": {";
        }
        set += members({&field, 1});
    }
    return set + "}}";
}

}  // namespace

/// Any bytes may come as a parameter set, plain or compressed, and any text for a parameter.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    pj_log_set_level(0);
    const test_pool pool;
    const auto params = std::make_unique<ko_voip_params>();
    const std::string text(reinterpret_cast<const char*>(data), size);
    voip_params_read_text(pool, text, params.get());
    voip_params_read_compressed(pool, data, size, params.get());
    voip_params_read_text(pool, set_with_all_keys(text), params.get());
    return 0;
}
