#pragma once

/// The call in one record, as the application sees it.

#include <ko/call_info.h>

/// The call as it is. With `full_query` a call must exist: else KO_ECALL_NOT_ACTIVE. Takes the stream mutex first.
pj_status_t ko_call_get_call_info_internal(ko_call_info* info, bool full_query);

/// The same for the application. It is kept, for questions that can't wait for the stream mutex.
pj_status_t tell_call_info(ko_call_info* info);
/// What was told last.
pj_status_t get_told_call_info(ko_call_info* info);
