#pragma once

#include <ko/jid.h>

/// A JID as log lines may show it, for "%.*s".
#define SHOWN(jid) static_cast<int>(ko_jid_get_redacted(jid).size()), ko_jid_get_redacted(jid).data()
