#pragma once

/// Where messages go that came in.

#include <ko/call_message.h>

struct ko_call_ctx;

/// Hands a message, whose length is that of its record, to whoever handles it. The record stays the caller's. Takes the
/// stream mutex. KO_ECALL_NOT_ACTIVE while a call ends: its end gives the mutexes up for a while.
pj_status_t dispatch_incoming_message(ko_call_ctx* ctx, const call_message_header* message, size_t length);
