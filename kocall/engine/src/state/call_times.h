#pragma once

/// How long the call and its parts took. Under the call-info mutex where the values must fit together.

#include <ko/call_ctx.h>

constexpr uint32_t KO_LONGEST_DURATION = 0x0FFFFFFF;  ///< ms; beyond it the duration of a call begins anew

/// Of the current period; 0 in another state.
uint32_t get_call_active_elapsed_ms(const ko_call_ctx* ctx);
uint32_t get_connected_lonely_elapsed_ms(const ko_call_ctx* ctx);
/// All periods.
uint32_t get_total_active_call_duration_ms(const ko_call_ctx* ctx);
uint32_t get_total_connected_lonely_duration_ms(const ko_call_ctx* ctx);
/// Active and lonely.
uint32_t get_call_duration_ms(const ko_call_ctx* ctx);

/// A new segment of statistics begins.
void reset_call_timestamps(ko_call_ctx* ctx);
