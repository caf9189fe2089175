#pragma once

#include <pj/types.h>

/// What a public operation does first that starts the engine when need be. Others use ko_call_enter_api().
pj_status_t ko_call_start_and_enter_api();
