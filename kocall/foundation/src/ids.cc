/// Identifiers that were never set, and short forms for logs.

#include <ko/ids.h>

#include <algorithm>
#include <cstring>
#include <string_view>

#include <ko/service.h>
#include <pj/status.h>

bool ko_id_is_unset(const void* id, size_t length)
{
    const auto* bytes = static_cast<const uint8_t*>(id);
    return std::all_of(bytes, bytes + length, [](uint8_t byte) { return byte == 0xFF; });
}

void ko_id_set_unset(void* id, size_t length)
{
    std::memset(id, 0xFF, length);
}

const char* ko_jid_short_for_log(const char* jid)
{
    constexpr size_t SHOWN = 4;
    if (!jid) {
        pj_invalid_arg();
        return "";
    }
    const std::string_view text(jid);
    const size_t at = text.find('@');
    const std::string_view domain = at == text.npos ? "" : text.substr(at + 1);
    if (domain != KO_SERVICE_USER_DOMAIN && domain != "lid")
        return jid;
    // A user may be followed by agent and device: "user.0:7".
    const size_t user_end = std::min(text.find_first_of(".:"), at);
    return user_end > SHOWN ? jid + user_end - SHOWN : jid;
}
